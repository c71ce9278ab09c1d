/*
 * Runs one subtitle job at a time and passes its words back through a channel. start first stops
 * the job before it, dropping its receiver, so words of an earlier track cannot come out of poll.
 * poll gives nothing while the thread is busy, then one result, and the job is gone.
 */
#include "app/ui/player/subtitle_loading.h"

#include "core/base/thread.h"

namespace AiSelkwin::ui {

using namespace aiselkwin_core;

void SubtitleLoading::start(std::size_t track, player::TrackSource source, std::filesystem::path ffmpeg,
                            std::filesystem::path video, Wake wake) {
    stop();
    auto [sender, receiver] = channel<Words>(std::move(wake));
    job_ = Job{.track = track, .words = std::move(receiver)};
    auto const thread = start_thread("subtitles", [source = std::move(source), ffmpeg = std::move(ffmpeg),
                                                   video = std::move(video), sender = std::move(sender),
                                                   cancel = job_->cancel.get_token()] {
        try {
            sender.send(player::tracks::extract_subtitle_track(source, ffmpeg, video, cancel));
        } catch (Cancelled const&) { // another track was chosen, or another video
        }
    });
    // The job is kept although nothing runs, so that the next poll can report this text as its
    // error.
    if (!thread) job_->no_thread = "no subtitle thread: " + thread.error().detail;
}

void SubtitleLoading::stop() {
    if (job_) job_->cancel.request_stop();
    job_.reset();
}

std::optional<SubtitleLoading::Result> SubtitleLoading::poll() {
    if (!job_) return std::nullopt;
    auto words = job_->words.try_receive();
    if (!words && words.error() == Nothing::Yet) return std::nullopt;
    // The result is built before the reset, because it takes both track and error from the job.
    Result result{.track = job_->track,
                  .words =
                      words ? *std::move(words)
                            : std::unexpected(job_->no_thread.empty() ? "the subtitle thread gave no answer"
                                                                      : job_->no_thread)};
    job_.reset();
    return result;
}

} // namespace AiSelkwin::ui
