/*
 * Gets thumbnails and details for the videos in the list, a few at a time. want() asks the service
 * for rows near the view and notes them in entries_ by path; take_in() collects the answers and
 * has the picture files decoded by a task. A request holds one of the few places counted in
 * awaited_ until arrived() frees it, so without regular calls of take_in() the requests come to a
 * halt.
 */
#include "app/ui/files/pictures.h"

#include "core/base/path_parts.h"
#include "core/files.h"
#include "core/media/png.h"

#include <algorithm>
#include <span>
#include <string_view>
#include <unordered_set>
#include <utility>

namespace AiSelkwin::ui::files {

namespace {

namespace thumbs = core::media::thumbs;
using core::path_parts::same;

constexpr std::size_t most_awaited = 4; // twice as many as are made at a time
constexpr std::size_t most_kept = 400;

// A file that cannot be read or decoded gives a picture of width 0, which decode() does not show.
gui::Picture read_picture(std::filesystem::path const& path) {
    auto const file = core::files::read_file(path);
    if (!file) return {};
    auto pixels = core::media::png::decode(std::as_bytes(std::span(*file)));
    if (!pixels) return {};
    return {pixels->width, pixels->height, std::move(pixels->rgba)};
}

} // namespace

void Pictures::use(Location const& ffmpeg) {
    if (ffmpeg_ && same(ffmpeg_->ffmpeg, ffmpeg.ffmpeg) && same(ffmpeg_->ffprobe, ffmpeg.ffprobe)) return;
    ffmpeg_ = ffmpeg;
    if (service_) service_->set_ffmpeg_location(ffmpeg);
    // What has no picture yet gets another chance with the new programs.
    for (auto& [path, entry] : entries_)
        if (!entry.shown.picture) entry.asked = false;
}

void Pictures::want(Rows const& rows, std::size_t first, std::size_t end) {
    // Twice the visible rows on either side. For rows 10 to 20 of 100 that is 0 to 40; the minimum
    // keeps the unsigned subtraction from going below zero.
    std::size_t const around = 2 * (end - first);
    std::size_t const from = first - std::min(first, around), to = std::min(rows.size(), end + around);
    if (entries_.size() > most_kept) {
        std::unordered_set<std::string_view> near;
        for (std::size_t i = from; i < to; ++i)
            near.insert(rows[i].entry.path.native());
        // Awaited entries stay even when far away, because arrived() needs them to free their
        // place.
        std::erase_if(entries_, [&](auto const& entry) {
            return !entry.second.awaited && !near.contains(entry.first);
        });
    }
    // Places are few, so the order matters: the visible rows, those below, then those above from
    // the nearest upwards.
    for (std::size_t i = first; i < to; ++i)
        want(rows[i]);
    for (std::size_t i = first; i > from; --i)
        want(rows[i - 1]);
}

void Pictures::want(Row const& row) {
    // A row passed over for lack of a place is not marked, so a later call can ask for it.
    if (awaited_ == most_awaited || !row.is(core::media::MediaKind::Video)) return;
    auto& entry = entries_[row.entry.path.native()];
    if (entry.asked || entry.awaited) return;
    if (!service_) {
        service_.emplace(thumbs::PictureSettings{}, wake_);
        if (ffmpeg_) service_->set_ffmpeg_location(ffmpeg_);
    }
    // awaited ends with the answer, but asked stays, or a video without a picture would be asked
    // for again and again.
    entry.asked = entry.awaited = true;
    ++awaited_;
    service_->request_picture(row.entry.path);
}

void Pictures::take_in(gui::Context& context) {
    if (!service_) return;
    while (auto answer = service_->answers.try_receive()) {
        auto const found = entries_.find(answer->path.native());
        if (found == entries_.end()) continue; // of a folder that was left
        auto& entry = found->second;
        entry.shown.details = answer->details ? thumbs::details_summary(*answer->details) : std::string();
        // With a picture the place stays taken until it is decoded; without one it is free at
        // once.
        if (answer->picture)
            decode(context, found->first, *std::move(answer->picture));
        else
            arrived(entry);
    }
    decoding_.take_in();
}

void Pictures::decode(gui::Context& context, std::string const& path, std::filesystem::path picture) {
    decoding_.start(
        "slk-picture " + path,
        [picture = std::move(picture)](core::CancelToken const&) { return read_picture(picture); },
        [this, &context, path](std::optional<gui::Picture> decoded) {
            // Looked up anew, since forget() may have removed the entry during the decoding.
            auto const found = entries_.find(path);
            if (found == entries_.end()) return;
            if (decoded && decoded->width > 0)
                found->second.shown.picture = context.texture("file-thumbnail", *std::move(decoded));
            arrived(found->second);
        });
}

void Pictures::arrived(Entry& entry) {
    // The flag makes each request count down only once.
    if (std::exchange(entry.awaited, false)) --awaited_;
}

Pictures::Shown const* Pictures::find(Row const& row) const {
    auto const found = entries_.find(row.entry.path.native());
    return found == entries_.end() ? nullptr : &found->second.shown;
}

// Pictures already there stay in view until new ones replace them.
void Pictures::ask_again() {
    for (auto& [path, entry] : entries_)
        entry.asked = false;
}

void Pictures::forget() {
    if (service_) service_->clear_pending();
    entries_.clear();
    // The entries that held places are gone, and answers that still come for them find nothing to
    // count down.
    awaited_ = 0;
}

} // namespace AiSelkwin::ui::files
