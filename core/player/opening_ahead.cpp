#include "core/player/opening_ahead.h"

#include "core/base/thread.h"

#include <algorithm>
#include <cmath>

namespace aiselkwin_core::player {

namespace {

std::optional<FirstPictures> start_pictures(OpenedVideo const& film, Duration from, OpeningAhead::Area area) {
    auto const shape = ffmpeg::probe::display_size(film.media);
    if (shape.width == 0 || shape.height == 0) return std::nullopt;
    double const scale = std::min(1. * area.width / shape.width, 1. * area.height / shape.height);
    auto const even = [&](std::uint32_t side) { return static_cast<std::uint32_t>(side * scale) / 2 * 2; };
    auto request = pictures_of(film.media, film.ffmpeg.ffmpeg);
    request.width = even(shape.width);
    request.height = even(shape.height);
    auto const first = video_frame::first_from(from, request.frame_rate);
    request.start = milliseconds(video_frame::start_of(first, request.frame_rate).milliseconds());
    auto pipe = VideoPipe::start(request, PictureFormat::Yuv420p);
    if (!pipe) return std::nullopt;
    return FirstPictures{.request = std::move(request), .pipe = std::move(*pipe)};
}

} // namespace

OpeningAhead::OpeningAhead(opening::Question question, Duration from, Area area)
    : question_(std::move(question)) {
    auto [progress, is_there] = channel<opening::IsThere>();
    auto [answer, found] = channel<Found>();
    is_there_ = std::move(is_there);
    found_ = std::move(found);
    // Without this thread the film opens as any other.
    (void)start_thread("player-ahead", [question = question_, from, area, progress = std::move(progress),
                                        answer = std::move(answer)] {
        Found result{.answer = opening::open(question, progress)};
        if (auto const* const film = std::get_if<std::shared_ptr<OpenedVideo const>>(&result.answer))
            result.pictures = start_pictures(**film, from, area);
        answer.send(std::move(result));
    });
}

opening::Answer OpeningAhead::answer(Sender<opening::IsThere> const& progress, CancelToken const& cancel) {
    if (is_there_.receive(cancel)) progress.send({});
    auto found = found_.receive(cancel);
    if (!found) return opening::open(question_, progress);
    pictures_ = std::move(found->pictures);
    return std::move(found->answer);
}

} // namespace aiselkwin_core::player
