#include "app/ui/settings/ffmpeg_setup.h"

#include "app/ui/look/progress_bar.h"
#include "app/ui/look/widgets.h"
#include "core/base/log.h"
#include "core/base/thread.h"
#include "core/i18n.h"
#include "core/paths.h"

#include <algorithm>
#include <cmath>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;
using gui::Rect;

namespace {

constexpr log::Logger logger{"AiSelkwin::ui::ffmpeg_setup"};
constexpr float gap = 14, button_height = 34;

} // namespace

void FfmpegSetup::start_locate(ffmpeg::locate::FfmpegSearch search,
                               std::optional<std::filesystem::path> folder,
                               std::optional<std::string> failure_message) {
    searches_.push_back({std::move(search), std::move(folder), std::move(failure_message)});
    if (searches_.size() == 1) start_next();
}

void FfmpegSetup::start_next() {
    tasks_.start(
        "ffmpeg-locate",
        [where = searches_.front().where](CancelToken const&) {
            auto found = ffmpeg::locate::find_ffmpeg(where);
            if (!found) logger.info("ffmpeg not found ({})", ffmpeg::locate::text_of(found.error()));
            return found ? std::optional(*std::move(found)) : std::nullopt;
        },
        [this](std::optional<std::optional<Location>> answer) {
            auto const search = std::move(searches_.front());
            searches_.pop_front();
            finish(search, answer.value_or(std::nullopt));
            if (!searches_.empty()) start_next();
        });
}

void FfmpegSetup::finish(Search const& search, std::optional<Location> location) {
    if (!location) {
        not_found();
        message_ = search.failure_message;
        // Whoever has chosen a folder is looking after it.
        if (search.folder_to_save || search.failure_message) downloads_itself_ = false;
        return;
    }
    if (search.folder_to_save) wishes_->push(session::wish::KeepFfmpegFolder{*search.folder_to_save});
    found(*std::move(location));
    just_found_ = true;
}

bool FfmpegSetup::poll() {
    tasks_.take_in();
    bool const missing = std::holds_alternative<NotFound>(presence_) && searches_.empty() && !downloading();
    if (missing && std::exchange(downloads_itself_, false) && offer_()) {
        logger.info("ffmpeg was not found: its pinned build downloads by itself");
        download();
    }
    return std::exchange(just_found_, false);
}

void FfmpegSetup::found(Location location) {
    if (downloading()) {
        logger.info("ffmpeg was found: the running download is cancelled");
        tasks_.drop(getting);
    }
    presence_ = std::move(location);
    message_.reset();
}

void FfmpegSetup::not_found() {
    if (!std::holds_alternative<Location>(presence_)) presence_ = NotFound{};
}

void FfmpegSetup::download() {
    if (downloading() || !searches_.empty()) return;
    message_.reset();
    auto const build = offer_();
    auto const data = paths::data_folder();
    if (!build || !data) {
        logger.warn("ffmpeg cannot be downloaded ({})",
                    build ? "the system names no data folder" : text_of(build.error()));
        message_ = i18n::tr(build ? "FfmpegSetup.DownloadFailed" : "FfmpegSetup.NoBuild");
        return;
    }
    downloaded_ = 0;
    tasks_.start<double>(
        getting,
        [build = *build, folder = *data / "ffmpeg"](CancelToken const& token,
                                                    Sender<double> const& progress) {
            return ffmpeg::download::download_and_install(
                folder, build, [&](double done) { progress.send(done); }, token);
        },
        [this](double done) { downloaded_ = done; },
        [this](std::optional<Downloaded> done) { finish_download(std::move(done)); });
}

// What was installed has to answer like any other.
void FfmpegSetup::finish_download(std::optional<Downloaded> done) {
    std::string failure(i18n::tr("FfmpegSetup.DownloadFailed"));
    if (!done || !*done) {
        logger.warn("ffmpeg could not be downloaded ({})", done ? text_of(done->error()) : "no answer");
        message_ = std::move(failure);
        return;
    }
    ffmpeg::locate::FfmpegSearch search;
    search.installed_folder = (*done)->ffmpeg.parent_path();
    start_locate(std::move(search), {}, std::move(failure));
}

void FfmpegSetup::cancel_download() {
    logger.info("the ffmpeg download was cancelled");
    tasks_.drop(getting);
    downloads_itself_ = false;
}

void FfmpegSetup::show(gui::Ui& ui) {
    auto const& palette = theme::palette_for(ui.context());
    Rect const area = ui.rect();
    gui::Wrap const wrap{.width = std::max(area.width() - 32, 80.f), .centred = true};
    auto const missing = ui.layout(i18n::tr("FfmpegSetup.Missing"), gui::body(15), wrap);
    bool const busy = downloading(), offered = busy || offer_();
    std::string const said = message_.value_or(offered ? "" : std::string(i18n::tr("FfmpegSetup.NoBuild")));
    auto const message = ui.layout(said, gui::body(13), wrap);
    auto const choose = ui.layout(i18n::tr("FfmpegSetup.ChooseFolder"), gui::body(13), wrap);
    auto const progress =
        ui.layout(i18n::tr_args("FfmpegSetup.Downloading", {std::to_string(std::lround(100 * downloaded_))}),
                  gui::body(13), wrap);

    float const height = missing.height() + gap + (busy ? progress.height() + 6 + 8 + gap : 0) +
                         (offered ? button_height + gap : 0) + (said.empty() ? 0 : message.height() + gap) +
                         choose.height();
    float top = area.centre().y - height / 2;
    auto const place = [&](gui::Size size, float below = gap) {
        Rect const row = Rect::at({area.centre().x - size.width / 2, top}, size);
        top = row.bottom + below;
        return row;
    };
    ui.painter().text(place(missing.size()).corner(), missing, palette.ink_2);
    if (busy) {
        ui.painter().text(place(progress.size(), 6).corner(), progress, palette.ink_2);
        progress_bar::show(ui, place({std::min(wrap.width, 260.f), 8}), i18n::tr("FfmpegSetup.Download"),
                           static_cast<float>(downloaded_));
    }

    if (offered) {
        auto const label = i18n::tr(busy ? "FfmpegSetup.Cancel" : "FfmpegSetup.Download");
        auto const room = place({widgets::button_width(ui.context(), label), button_height});
        gui::Ui button = ui.child(room, "download").disabled(!busy && !searches_.empty());
        auto const kind = busy ? widgets::ButtonKind::Secondary : widgets::ButtonKind::Primary;
        if (widgets::relief_button(button, label, kind, 0, "download").clicked)
            busy ? cancel_download() : download();
    }

    if (!said.empty()) {
        Rect const row = place(message.size());
        ui.sense(row, "message", gui::Senses::Nothing, {gui::Role::Notice, said});
        ui.painter().text(row.corner(), message, message_ ? palette.danger : palette.ink_2);
    }

    gui::Ui const choosing = ui.disabled(busy);
    Rect const link = place(choose.size());
    auto const response =
        choosing.sense(link, "ffmpeg-choose-folder", gui::Senses::Button, {gui::Role::Link, choose.text()});
    ui.painter().text(link.corner(), choose, busy ? palette.ink_3 : palette.brand_ink);
    if (response.hovered || response.focused)
        ui.painter().fill({link.left, link.bottom - 1, link.right, link.bottom}, 0, palette.brand_ink);
    if (response.hovered) ui.context().set_cursor(gui::Cursor::Hand);
    if (response.clicked) wishes_->push(session::wish::PickFfmpegFolder{});
}

} // namespace AiSelkwin::ui
