/*
 * Opens a film on a thread of its own and, at the same time, starts a decoder on a guess of what
 * the film will need. Once the film is open, the guess is kept if it fits; otherwise it is dropped
 * and a second decoder is started with the right request. Two channels lead back from the thread,
 * one for progress and one for the answer with its first pictures. answer() reads them in that
 * order and leaves the pictures for take_pictures().
 */
#include "core/player/opening_ahead.h"

#include "core/base/thread.h"

namespace aiselkwin_core::player {

namespace {

// Decodes while ffprobe looks into the film.
struct Early {
    VideoPipeRequest request;
    VideoPipe pipe;
};

std::optional<Early> start_early(opening::Question const& question, Duration from, PixelSize room) {
    auto const search = ffmpeg::locate::search_folders(question.ffmpeg_folder);
    auto const likely = ffmpeg::locate::likely_location(search);
    if (!likely) return std::nullopt;
    // Width and height are not known yet. start_pictures works them out from the opened film and
    // passes them on with go().
    VideoPipeRequest request{.ffmpeg = likely->ffmpeg,
                             .source = question.video,
                             .start = from,
                             .decoder_threads = video_pipe::threads_for(0, 0, {})};
    auto pipe = VideoPipe::start_unseen(request, room);
    if (!pipe) return std::nullopt;
    return Early{.request = std::move(request), .pipe = std::move(*pipe)};
}

// Compares what was already fixed when the early ffmpeg started; the size is left out because go()
// still brings it. The wanted start has been moved to the beginning of a picture, so a guess
// between two pictures is turned down: at 25 pictures a second they begin every 40 ms, and 1010 ms
// matches none of them.
bool serves(Early const& early, OpenedVideo const& film, VideoPipeRequest const& wanted) {
    auto const& [request, pipe] = early;
    // In an uneven film only the first picture is sure to begin where a place does.
    bool const is_placed = request.start.is_zero() || !film.media.uneven_rate;
    return film.is_plain && is_placed && request.ffmpeg == wanted.ffmpeg && request.start == wanted.start &&
           request.decoder_threads == wanted.decoder_threads;
}

std::optional<FirstPictures> start_pictures(OpenedVideo const& film, Duration from, PixelSize room,
                                            std::optional<Early> early) {
    auto const shape = ffmpeg::probe::display_size(film.media);
    if (shape.width == 0 || shape.height == 0) return std::nullopt;
    auto const size = video_pipe::size_within(room, {shape.width, shape.height});
    auto request = pictures_of(film.media, film.ffmpeg.ffmpeg);
    request.width = size.width;
    request.height = size.height;
    auto const first = video_frame::first_from(from, request.frame_rate);
    request.start = milliseconds(video_frame::start_of(first, request.frame_rate).milliseconds());
    if (early && serves(*early, film, request)) {
        early->pipe.go(request);
        return FirstPictures{.request = std::move(request), .pipe = std::move(early->pipe)};
    }
    early.reset(); // the machine is needed
    auto pipe = VideoPipe::start(request, PictureFormat::Yuv420p);
    if (!pipe) return std::nullopt;
    return FirstPictures{.request = std::move(request), .pipe = std::move(*pipe)};
}

} // namespace

OpeningAhead::OpeningAhead(opening::Question question, Duration from, PixelSize room)
    : question_(std::move(question)) {
    auto [progress, is_there] = channel<opening::IsThere>();
    auto [answer, found] = channel<Found>();
    is_there_ = std::move(is_there);
    found_ = std::move(found);
    // Without this thread the film opens as any other.
    (void)start_thread("player-ahead", [question = question_, from, room, progress = std::move(progress),
                                        answer = std::move(answer)] {
        // Must come before opening::open, which keeps this thread busy until the film has been
        // looked into. If the answer holds no film, the early decoder is dropped when this
        // function ends.
        auto early = start_early(question, from, room);
        Found result{.answer = opening::open(question, progress)};
        if (auto const* const film = std::get_if<std::shared_ptr<OpenedVideo const>>(&result.answer))
            result.pictures = start_pictures(**film, from, room, std::move(early));
        answer.send(std::move(result));
    });
}

opening::Answer OpeningAhead::answer(Sender<opening::IsThere> const& progress, CancelToken const& cancel) {
    if (is_there_.receive(cancel)) progress.send({});
    auto found = found_.receive(cancel);
    // Nothing arrives if the thread never started. The film is then opened on the caller's thread,
    // and pictures_ stays empty.
    if (!found) return opening::open(question_, progress);
    pictures_ = std::move(found->pictures);
    return std::move(found->answer);
}

} // namespace aiselkwin_core::player
