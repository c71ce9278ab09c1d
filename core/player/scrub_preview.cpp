/*
 * Gets the sheet of small pictures for a film on a worker thread and sends it back through a
 * channel. The worker takes one request at a time: a sheet in the cache is read back, and
 * otherwise ffmpeg makes one, unless a marker file beside it rules that out. Each new request
 * stops the one before it through newest_, and a stopped request is skipped or leaves the maker as
 * Cancelled, without an answer.
 */
#include "core/player/scrub_preview.h"

#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/thread.h"
#include "core/ffmpeg/locate.h"
#include "core/files.h"
#include "core/media/thumbs/picture_run.h"

#include <cerrno>
#include <fcntl.h>

namespace aiselkwin_core::player::scrub_preview {

namespace fs = std::filesystem;
namespace thumbs = media::thumbs;

namespace {

constexpr log::Logger logger{"aiselkwin_core::player::scrub_preview"};
constexpr std::uint64_t shortest_film = 10; // seconds
constexpr std::chrono::hours time_between_attempts(24);

using FileTime = fs::file_time_type;

// An empty file whose date is what it says.
void touch_marker(fs::path const& path, FileTime time) {
    platform::Descriptor const file(open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    // A lost marker costs no more than another attempt later, so a failure is only logged.
    std::error_code error(file ? 0 : errno, std::generic_category());
    if (file) fs::last_write_time(path, time, error);
    if (error) logger.debug("{} could not be written: {}", path_parts::display(path), error.message());
}

void remove_file(fs::path const& path) {
    std::error_code ignored;
    fs::remove(path, ignored);
}

// Key frames only: a sheet of a long film takes seconds instead of minutes, and a third of them with one thread,
// since several hand every skipped picture around. The last one, which may be the only one, counts although
// nothing follows it, and stands for all the rest: the film's end would be black.
thumbs::PictureRun run_for(fs::path const& ffmpeg, fs::path const& video, Duration duration,
                           std::chrono::steady_clock::duration limit) {
    // For a film of 200 seconds the rate is 0.5, one picture every two seconds and 100 in all.
    // tpad repeats the last picture up to 100 times, so that the 10 by 10 tile fills even when the
    // key frames end early. Each picture is fitted into 160 by 90 and centred, which makes the
    // sheet 1600 by 900.
    return {.ffmpeg = ffmpeg,
            .input_options = {"-threads", "1", "-skip_frame", "nokey"},
            .video = video,
            .filter = fmt::format("fps={}:eof_action=pass,tpad=stop=100:stop_mode=clone,"
                                  "scale=160:90:force_original_aspect_ratio=decrease,"
                                  "pad=160:90:(ow-iw)/2:(oh-ih)/2,tile=10x10",
                                  numbers::fixed(100 / duration.seconds(), 6)),
            .limit = limit,
            .background = true};
}

} // namespace

// Lives on the worker's thread.
class PlancheWorker::Maker {
public:
    explicit Maker(PlancheSettings settings) : settings_(std::move(settings)) {}

    // Throws Cancelled when the request is.
    std::optional<Planche> planche(Request const& request) {
        // The lower limit also keeps run_for from dividing by a duration of zero.
        if (request.duration < seconds(shortest_film) || !settings_.cache_folder) return std::nullopt;
        auto const key = thumbs::cache_key(request.video);
        if (!key) return std::nullopt;
        auto const sheet = *settings_.cache_folder / (*key + ".sprite2.png");
        if (files::is_plain_file(sheet)) {
            if (auto cached = read(sheet, request.duration)) return cached;
            logger.debug("{} cannot be read back: it is taken again", path_parts::display(sheet));
            // If it stayed and no new sheet could be made, every later request would try to decode
            // it again.
            remove_file(sheet);
        }
        // Asked only after the cache, so a readable sheet counts whatever markers lie beside it.
        // For a hopeless film ffmpeg is not even searched for.
        auto const ffmpeg = is_hopeless(*key) ? std::nullopt : locate_ffmpeg();
        if (!ffmpeg) return std::nullopt;
        throw_if_cancelled(request.cancel);
        if (!make(*ffmpeg, request, *key, sheet)) return std::nullopt;
        thumbs::prune_cache(*settings_.cache_folder, settings_.cache_budget, sheet);
        auto made = read(sheet, request.duration);
        if (!made)
            logger.info("{} has no planche: it cannot be read back", path_parts::display(request.video));
        return made;
    }

private:
    static std::optional<Planche> read(fs::path const& sheet, Duration duration) {
        auto const file = files::read_file(sheet);
        if (!file) return std::nullopt;
        auto picture = media::png::decode(std::as_bytes(std::span(*file)));
        if (!picture) return std::nullopt;
        thumbs::mark_used(sheet);
        return Planche{.sheet = sheet, .picture = *std::move(picture), .duration = duration};
    }

    // ffmpeg could not read the file: it never will.
    [[nodiscard]] fs::path none_marker(std::string const& key) const {
        return *settings_.cache_folder / (key + ".sprite2.none");
    }
    // The last attempt took too long: the next one waits for a day.
    [[nodiscard]] fs::path late_marker(std::string const& key) const {
        return *settings_.cache_folder / (key + ".sprite2.late");
    }

    [[nodiscard]] bool is_hopeless(std::string const& key) const {
        if (files::is_plain_file(none_marker(key))) return true;
        std::error_code error;
        auto const attempt = fs::last_write_time(late_marker(key), error);
        auto const now = FileTime::clock::now();
        // Without a late marker the error is set and nothing holds the film back. A date in the
        // future, as after the clock was set back, is ignored, since it could otherwise block the
        // film for much longer than a day.
        return !error && attempt <= now && now - attempt < time_between_attempts;
    }

    // Each outcome leaves its own trace for is_hopeless: success removes the late marker, a
    // failure of ffmpeg itself sets the lasting one, and the remaining failures date the late
    // marker to now, except for a system error.
    bool make(fs::path const& ffmpeg, Request const& request, std::string const& key, fs::path const& sheet) {
        auto const late = late_marker(key);
        std::error_code never;
        auto const earlier_attempt = fs::last_write_time(late, never);
        // Only a marker that already exists is renewed before the run. A first attempt that is cut
        // short leaves none, so the film may be tried again at once.
        if (!never) touch_marker(late, FileTime::clock::now()); // also when this attempt is cut short
        auto const made =
            thumbs::make_picture(run_for(ffmpeg, request.video, request.duration, settings_.time_limit),
                                 sheet, key, request.cancel);
        if (made) {
            remove_file(late);
            return true;
        }
        logger.info("{} has no planche: {}", path_parts::display(request.video),
                    thumbs::text_of(made.error()));
        match(
            made.error(),
            [&](process::SystemError const&) { // says nothing about the film
                // Takes back the renewal from above: a marker that was 30 hours old is 30 hours
                // old again, and the next request may try at once instead of waiting another day.
                if (!never) touch_marker(late, earlier_attempt);
            },
            [&](thumbs::FfmpegFailed) { touch_marker(none_marker(key), FileTime::clock::now()); },
            [&](auto) { touch_marker(late, FileTime::clock::now()); });
        return false;
    }

    // A search that found nothing is remembered too, so an ffmpeg installed later is not noticed
    // by this worker. A path given in the settings is taken without a search.
    std::optional<fs::path> locate_ffmpeg() {
        if (settings_.ffmpeg || searched_) return settings_.ffmpeg;
        searched_ = true;
        auto const found = ffmpeg::locate::find_ffmpeg(ffmpeg::locate::search_folders());
        if (found)
            settings_.ffmpeg = found->ffmpeg;
        else
            logger.info("no ffmpeg for the position bar's planche: {}",
                        ffmpeg::locate::text_of(found.error()));
        return settings_.ffmpeg;
    }

    PlancheSettings settings_;
    bool searched_ = false;
};

PlancheWorker::PlancheWorker(PlancheSettings settings, Wake repaint) {
    auto [requests, incoming] = channel<Request>();
    auto [answers, received] = channel<PlancheResult>(std::move(repaint));
    requests_ = std::move(requests);
    results = std::move(received);
    auto const thread =
        start_thread("scrub-preview", [incoming = std::move(incoming), answers = std::move(answers),
                                       maker = Maker(std::move(settings))]() mutable {
            while (auto const request = incoming.receive()) {
                if (request->cancel.stop_requested()) continue;
                try {
                    auto planche = maker.planche(*request);
                    // Catches a stop that came too late to interrupt the maker. One that comes
                    // right after this check still lets the answer out, and its video then tells
                    // the receiver which film it belongs to.
                    throw_if_cancelled(request->cancel);
                    answers.send({.video = request->video, .planche = std::move(planche)});
                } catch (Cancelled const&) {
                    // The film was left: its answer would only be thrown away.
                }
            }
        });
    if (!thread) logger.warn("the planche worker could not start: {}", thread.error().detail);
}

PlancheWorker::~PlancheWorker() {
    // Otherwise a run of ffmpeg could go on in the background, up to its time limit, with nobody
    // left to take the sheet.
    cancel_pending();
}

void PlancheWorker::request(fs::path video, Duration duration) {
    cancel_pending();
    // A flag stays stopped once it was asked to, so each request needs a new one; the earlier
    // request keeps the token of the old.
    newest_ = CancelFlag();
    requests_.send({.video = std::move(video), .duration = duration, .cancel = newest_.get_token()});
}

void PlancheWorker::cancel_pending() {
    newest_.request_stop();
}

} // namespace aiselkwin_core::player::scrub_preview
