/*
 * Makes the file browser's pictures on worker threads that share one queue. A request goes through
 * next() to handle(), where answer_job() tries the cache, then ffprobe, then ffmpeg, and the
 * answer leaves through the channel unless it was cancelled meanwhile. One mutex guards the queue,
 * the location, the failures and the counters. Each thread holds the shared Workers too, so
 * closing the service only tells them to stop and does not wait for them.
 */
#include "core/media/thumbs.h"

#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/thread.h"
#include "core/ffmpeg/run/job.h"
#include "core/files.h"
#include "core/media/thumbs/picture_run.h"

#include <deque>
#include <utility>

namespace aiselkwin_core::media::thumbs {

namespace fs = std::filesystem;
using ffmpeg::locate::FfmpegLocation;

namespace {

constexpr log::Logger logger{"aiselkwin_core::media::thumbs"};
constexpr int worker_count = 2;

// Two missing locations count as different too, which at most clears the remembered failures once
// more.
bool same_programs(std::optional<FfmpegLocation> const& a, std::optional<FfmpegLocation> const& b) {
    return a && b && path_parts::same(a->ffmpeg, b->ffmpeg) && path_parts::same(a->ffprobe, b->ffprobe);
}

} // namespace

// What the handle and its two threads share. The lock is held only for short looks at the fields: never while
// a child runs, or while the cache is trimmed.
class PictureService::Workers {
public:
    Workers(PictureSettings settings, Sender<PictureAnswer> answers)
        : settings_(std::move(settings)), answers_(std::move(answers)) {}

    void request(fs::path path) {
        {
            std::lock_guard const lock(mutex_);
            // A path that still waits is not queued again. One that a worker has already taken is
            // no longer in the set, so asking for it then makes a new job.
            if (!waiting_.insert(path).second) return;
            queue_.push_back({.path = std::move(path), .cancel = asked_now_.get_token()});
        }
        changed_.notify_one();
    }

    void clear() {
        std::lock_guard const lock(mutex_);
        queue_.clear();
        waiting_.clear();
        // Jobs in work hold tokens of the old flag and see the stop; later requests take theirs
        // from the new one.
        std::exchange(asked_now_, CancelFlag()).request_stop();
        HandedOutPictures::all().remove(id_);
    }

    void set_location(std::optional<FfmpegLocation> location) {
        std::lock_guard const lock(mutex_);
        if (!same_programs(location_, location)) failed_.clear();
        location_ = std::move(location);
    }

    void close() {
        // clear() locks the mutex itself, so it has to come before the lock here.
        clear();
        std::lock_guard const lock(mutex_);
        closed_ = true;
        changed_.notify_all();
    }

    void work() {
        while (auto const job = next()) {
            auto answer = handle(*job);
            // A job may be cancelled after its last step, when nothing throws any more.
            if (answer && !job->cancel.stop_requested()) answers_.send(*std::move(answer));
        }
    }

private:
    struct Job {
        fs::path path;
        CancelToken cancel;
    };

    // Ends a job, also one that an exception cut short: the last to end trims the cache.
    struct Finish {
        Workers& workers;
        std::optional<fs::path> picture;
        ~Finish() { workers.finish(picture); }
    };

    std::optional<Job> next() { // none: closed
        std::unique_lock lock(mutex_);
        // The condition is tested before sleeping as well, so a request made while both workers
        // were busy is not missed.
        changed_.wait(lock, [this] { return closed_ || !queue_.empty(); });
        if (closed_) return std::nullopt;
        auto job = std::move(queue_.front());
        queue_.pop_front();
        waiting_.erase(job.path);
        // Counted under the lock that takes the job from the queue: otherwise the other worker
        // could find the queue empty and nobody busy, and trim too early.
        ++busy_;
        return job;
    }

    std::optional<PictureAnswer> handle(Job const& job) {
        Finish finish{.workers = *this, .picture = {}};
        try {
            auto answer = answer_job(job);
            finish.picture = answer.picture;
            // Recorded before the answer leaves and before `finish` trims, so the picture already
            // counts as on show by then.
            if (answer.picture) hand_out(job, *answer.picture);
            return answer;
        } catch (Cancelled const&) {
            return std::nullopt;
        }
    }

    void hand_out(Job const& job, fs::path const& picture) {
        std::lock_guard const lock(mutex_);
        // clear() stops the flag and removes the pictures under this same lock, so a cancelled job
        // cannot add one afterwards.
        if (!job.cancel.stop_requested()) HandedOutPictures::all().add(id_, picture);
    }

    void finish(std::optional<fs::path> const& picture) {
        {
            std::lock_guard const lock(mutex_);
            // The order matters: `made_some_` is reset only by the worker that really trims. With
            // two busy, the first to end counts down to 1 and leaves; the second reaches 0 and, if
            // nothing waits, trims.
            if (--busy_ > 0 || !queue_.empty() || !std::exchange(made_some_, false)) return;
        }
        // There is a cache folder here, because `made_some_` is set only after a picture was
        // stored in it.
        prune_cache(*settings_.cache_folder, settings_.cache_budget, picture);
    }

    // Throws Cancelled when nobody waits for it any more.
    PictureAnswer answer_job(Job const& job) {
        PictureAnswer answer{.path = job.path, .picture = {}, .details = {}};
        auto const key = settings_.cache_folder ? cache_key(job.path) : std::nullopt;
        // The key changes with the file's size and time, so a file that failed is tried again once
        // it has changed.
        if (!key || has_failed(*key)) return answer;
        auto const picture = *settings_.cache_folder / (*key + ".png");
        auto const details = *settings_.cache_folder / (*key + ".json");
        // A picture counts only together with its details; if either is missing or unreadable,
        // both are made again.
        if (files::is_plain_file(picture)) answer.details = read_details(details);
        if (answer.details) {
            // The two are trimmed as separate files, so both need the new time.
            mark_used(picture);
            mark_used(details);
            answer.picture = picture;
            return answer;
        }
        auto const location = find_location();
        // Not remembered as a failure: the file can be asked for again once ffmpeg is found.
        if (!location) return answer;
        answer.details = probe(*location, job, *key);
        if (!answer.details) return answer;
        // Narrow pictures keep their width and wide ones shrink in proportion: 1920 by 1080
        // becomes 128 by 72. The backslash keeps ffmpeg from taking the comma for the start of
        // another filter.
        PictureRun run{.ffmpeg = location->ffmpeg,
                       .video = job.path,
                       .filter = "scale=min(128\\,iw):-1",
                       .limit = std::chrono::seconds(20)};
        auto const duration = answer.details->duration;
        // A tenth of the way in: a film of 90 seconds is read from second 9.
        if (!duration.is_zero()) run.input_options = {"-ss", numbers::fixed(duration.seconds() * 0.1, 3)};
        auto made = make_picture(run, picture, *key, job.cancel);
        // Without a duration the first run began at the start already, so a second would only
        // repeat it.
        if (!made && !duration.is_zero() && std::holds_alternative<FfmpegFailed>(made.error())) {
            run.input_options.clear(); // a cover and a film of one frame have nothing later on
            made = make_picture(run, picture, *key, job.cancel);
        }
        if (!made) {
            logger.info("{} has no picture: {}", path_parts::display(job.path), text_of(made.error()));
            // Other errors say nothing lasting about the file, so the next request tries it again.
            if (std::holds_alternative<FfmpegFailed>(made.error())) remember_failure(*key);
            return answer;
        }
        // Written after the picture: if the program ends between the two, the missing details make
        // the next request start over.
        write_details(details, *answer.details);
        answer.picture = picture;
        std::lock_guard const lock(mutex_);
        made_some_ = true;
        return answer;
    }

    std::optional<Details> probe(FfmpegLocation const& location, Job const& job, std::string const& key) {
        auto const info = [&]() -> std::expected<ffmpeg::probe::MediaInfo, ffmpeg::probe::ProbeError> {
            auto const json = TRY(ffmpeg::probe::ffprobe_json(location.ffprobe, job.path, job.cancel));
            return ffmpeg::probe::parse_media_info(json, job.path);
        }();
        // Before the result is looked at, since a probe that was cut short would otherwise be
        // remembered as a failure of the file.
        throw_if_cancelled(job.cancel);
        if (info) return details_of(*info);
        logger.debug("{} has no picture: {}", path_parts::display(job.path),
                     ffmpeg::probe::text_of(info.error()));
        if (!std::holds_alternative<ffmpeg::probe::DidNotAnswer>(info.error())) remember_failure(key);
        return std::nullopt;
    }

    std::optional<FfmpegLocation> location() {
        std::lock_guard const lock(mutex_);
        // A copy, so that a job goes on with the programs it began with while set_location() names
        // others.
        return location_;
    }

    std::optional<FfmpegLocation> find_location() {
        if (auto known = location(); known || !settings_.search_allowed) return known;
        std::call_once(searched_, [this] { // the other thread waits for it: it needs the answer too
            auto found = ffmpeg::locate::find_ffmpeg(ffmpeg::locate::search_folders());
            if (!found)
                logger.info("no ffmpeg for the file browser's pictures: {}",
                            ffmpeg::locate::text_of(found.error()));
            std::lock_guard const lock(mutex_);
            // The search ran without the lock, and a location that was named meanwhile wins over
            // the one found.
            if (found && !location_) location_ = *std::move(found);
        });
        return location();
    }

    bool has_failed(std::string const& key) {
        std::lock_guard const lock(mutex_);
        return failed_.contains(key);
    }
    void remember_failure(std::string const& key) {
        std::lock_guard const lock(mutex_);
        failed_.insert(key);
    }

    // Tells the services of one process apart in HandedOutPictures, which they share.
    static std::uint64_t next_id() {
        static std::atomic<std::uint64_t> next = 0;
        return next++;
    }

    PictureSettings const settings_;
    Sender<PictureAnswer> const answers_;
    std::uint64_t const id_ = next_id();
    std::once_flag searched_;

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Job> queue_;
    std::set<fs::path> waiting_; // the queue's paths
    CancelFlag asked_now_;       // set when all that was asked for so far is no longer wanted
    std::optional<FfmpegLocation> location_;
    std::set<std::string> failed_; // keys of files that the installation cannot read
    // Jobs that next() has given out and finish() has not yet counted off.
    int busy_ = 0;
    bool made_some_ = false; // since the cache was last trimmed
    bool closed_ = false;
};

PictureService::PictureService(PictureSettings settings, Wake repaint) {
    auto [sender, receiver] = channel<PictureAnswer>(std::move(repaint));
    answers = std::move(receiver);
    workers_ = std::make_shared<Workers>(std::move(settings), std::move(sender));
    for (int i = 0; i < worker_count; ++i) {
        auto const thread =
            start_thread(fmt::format("thumbs-{}", i), [workers = workers_] { workers->work(); });
        // One worker is enough to empty the queue, so this is only worth a warning.
        if (!thread) logger.warn("the thumbnail worker {} could not start: {}", i, thread.error().detail);
    }
}

PictureService::~PictureService() {
    // A service that was moved from has no workers left to close.
    if (workers_) workers_->close();
}

void PictureService::request_picture(fs::path const& path) {
    // Absolute, so that one file asked for by different relative paths is recognised as waiting.
    workers_->request(path_parts::absolute(path));
}

void PictureService::clear_pending() {
    workers_->clear();
}

void PictureService::set_ffmpeg_location(std::optional<FfmpegLocation> location) {
    workers_->set_location(std::move(location));
}

} // namespace aiselkwin_core::media::thumbs
