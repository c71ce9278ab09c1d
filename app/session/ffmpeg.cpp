/*
 * Looks for ffmpeg through a queue of searches and fetches it with at most one download, both as
 * background tasks. The search at the front of the queue is the one that runs; its answer is
 * settled in finish(), and then the next one starts. A finished download does not set the location
 * itself: it queues a search of the folder it was installed to. take_in() has to be called each
 * frame, as it also decides whether the download starts by itself.
 */
#include "app/session/ffmpeg.h"

#include "core/base/log.h"
#include "core/i18n.h"
#include "core/paths.h"

#include <utility>

namespace AiSelkwin::session {

namespace {

constexpr core::log::Logger logger{"AiSelkwin::ui::ffmpeg_setup"};

} // namespace

void Ffmpeg::start_locate(core::ffmpeg::locate::FfmpegSearch search,
                          std::optional<std::filesystem::path> folder,
                          std::optional<std::string> failure_message) {
    searches_.push_back({std::move(search), std::move(folder), std::move(failure_message)});
    // The running search stays in the queue until its answer comes, so a size of one means that
    // nothing was running. A second search makes it two and waits for start_next() in the answer's
    // handler.
    if (searches_.size() == 1) start_next();
}

void Ffmpeg::start_next() {
    search_started_ = std::chrono::steady_clock::now();
    tasks_.start(
        "ffmpeg-locate",
        [where = searches_.front().where](core::CancelToken const&) {
            auto found = core::ffmpeg::locate::find_ffmpeg(where);
            if (!found) logger.info("ffmpeg not found ({})", core::ffmpeg::locate::text_of(found.error()));
            return found ? std::optional(*std::move(found)) : std::nullopt;
        },
        [this](std::optional<std::optional<Location>> answer) {
            // Moved out before the pop destroys it, and popped before finish(), so that the front
            // is then the next search.
            auto const search = std::move(searches_.front());
            searches_.pop_front();
            // A task that ended without an answer counts as a search that found nothing.
            finish(search, answer.value_or(std::nullopt));
            if (!searches_.empty()) start_next();
        });
}

void Ffmpeg::finish(Search const& search, std::optional<Location> location) {
    if (!location) {
        not_found();
        // A search without a message of its own clears the one before it.
        message_ = search.failure_message;
        // Whoever has chosen a folder is looking after it.
        if (search.folder_to_save || search.failure_message) downloads_itself_ = false;
        return;
    }
    if (search.folder_to_save) wishes_->push(wish::KeepFfmpegFolder{*search.folder_to_save});
    found(*std::move(location));
}

std::optional<std::chrono::steady_clock::time_point> Ffmpeg::searching_since() const {
    return searches_.empty() ? std::nullopt : std::optional(search_started_);
}

std::optional<double> Ffmpeg::downloaded() const {
    return tasks_.running(getting) ? std::optional(downloaded_) : std::nullopt;
}

void Ffmpeg::take_in() {
    tasks_.take_in();
    bool const missing = absent() && searches_.empty() && !downloaded();
    // The flag is taken back only once ffmpeg is really missing, and before the offer is asked:
    // this happens once, even when there is no build for the system.
    if (missing && std::exchange(downloads_itself_, false) && offer_()) {
        logger.info("ffmpeg was not found: its pinned build downloads by itself");
        download();
    }
}

void Ffmpeg::found(Location location) {
    if (downloaded()) {
        logger.info("ffmpeg was found: the running download is cancelled");
        tasks_.drop(getting);
    }
    presence_ = std::move(location);
    message_.reset();
}

void Ffmpeg::not_found() {
    // A failed search does not take away a location that is already known.
    if (!location()) presence_ = NotFound{};
}

void Ffmpeg::download() {
    // A search that still runs may make the download needless, so it has to end first.
    if (downloaded() || !searches_.empty()) return;
    message_.reset();
    auto const build = offer_();
    auto const data = core::paths::data_folder();
    if (!build || !data) {
        logger.warn("ffmpeg cannot be downloaded ({})",
                    build ? "the system names no data folder" : text_of(build.error()));
        message_ = core::i18n::tr(build ? "FfmpegSetup.DownloadFailed" : "FfmpegSetup.NoBuild");
        return;
    }
    downloaded_ = 0;
    tasks_.start<double>(
        getting,
        [build = *build, folder = *data / "ffmpeg"](core::CancelToken const& token,
                                                    core::Sender<double> const& progress) {
            return core::ffmpeg::download::download_and_install(
                folder, build, [&](double done) { progress.send(done); }, token);
        },
        [this](double done) { downloaded_ = done; },
        [this](std::optional<Downloaded> done) { finish_download(std::move(done)); });
}

// What was installed has to answer like any other.
void Ffmpeg::finish_download(std::optional<Downloaded> done) {
    std::string failure(core::i18n::tr("FfmpegSetup.DownloadFailed"));
    // Two layers: the outer one is empty when the task gave no answer, the inner one holds the
    // download's error.
    if (!done || !*done) {
        logger.warn("ffmpeg could not be downloaded ({})", done ? text_of(done->error()) : "no answer");
        message_ = std::move(failure);
        return;
    }
    core::ffmpeg::locate::FfmpegSearch search;
    search.installed_folder = (*done)->ffmpeg.parent_path();
    start_locate(std::move(search), {}, std::move(failure));
}

void Ffmpeg::cancel_download() {
    logger.info("the ffmpeg download was cancelled");
    tasks_.drop(getting);
    // Else take_in() could start the download again while ffmpeg is absent.
    downloads_itself_ = false;
}

} // namespace AiSelkwin::session
