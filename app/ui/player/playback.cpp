#include "app/ui/player/playback.h"

#include "core/base/numbers.h"

#include <algorithm>
#include <cmath>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;
using gui::Rect;

void show_frame(gui::Context& context, gui::Texture& texture, std::string name,
                std::shared_ptr<player::VideoFrame const> const& frame) {
    auto const planes = player::video_frame::planes_of(*frame);
    if (!planes) return;
    auto const plane = [&](player::video_frame::Plane const& from) {
        return gui::Plane{.pixels = reinterpret_cast<std::uint8_t const*>(from.bytes.data()),
                          .width = from.width,
                          .height = from.height,
                          .row_length = from.width};
    };
    gui::VideoPicture picture{.y = plane((*planes)[0]),
                              .u = plane((*planes)[1]),
                              .v = plane((*planes)[2]),
                              .to_rgb = player::video_frame::colour_rows(frame->matrix),
                              .owner = frame};
    if (texture)
        texture.replace(std::move(picture));
    else
        texture = context.texture(std::move(name), std::move(picture));
}

Playback::Playback(Film film, std::optional<player::SoundLink> sound, std::uint64_t generation_floor,
                   Wake wake)
    : controller_(std::move(film.media), std::move(sound), generation_floor, wake),
      request_(std::move(film.pictures)), is_plain_(film.is_plain), ahead_(std::move(film.ahead)),
      wake_(std::move(wake)) {
    obey(controller_.start());
}

void Playback::burn_in(std::optional<std::uint32_t> subtitle_stream) {
    if (subtitle_stream == request_.overlay_subtitle) return;
    request_.overlay_subtitle = subtitle_stream;
    spare_.reset();
    ahead_.reset();
    obey(controller_.restart());
}

void Playback::obey(player::PictureOrder const& order) {
    if (std::holds_alternative<player::KeepPictures>(order)) return;
    pipe_.reset();
    pipe_over_ = false;
    awaits_size_.reset();
    auto const* const start = std::get_if<player::StartPictures>(&order);
    if (!start) return;
    if (!size_) {
        awaits_size_ = *start;
        return;
    }
    request_.start = start->from;
    request_.tag = start->generation;
    if (auto spare = std::exchange(spare_, std::nullopt)) {
        spare->go(request_);
        pipe_ = std::move(*spare);
    } else if (auto pipe = player::VideoPipe::start(request_, player::PictureFormat::Yuv420p, wake_)) {
        pipe_ = std::move(*pipe);
    } else {
        failure_ = Unreadable{pipe.error().detail};
    }
}

// Once a picture is there: whoever waits for one needs the machine more.
void Playback::stand_by() {
    if (spare_ || !is_plain_ || request_.overlay_subtitle || !size_ || failure_) return;
    if (!controller_.shown() || controller_.is<player::Seeking>()) return;
    if (auto pipe = player::VideoPipe::stand_by(request_, wake_)) spare_ = std::move(*pipe);
}

// In pixels, within what the graphics card can show, and even, since two points share a colour.
std::optional<Playback::PixelSize> Playback::wanted_size(gui::Context const& context,
                                                         std::optional<Rect> place) {
    if (!place) return std::nullopt;
    double const largest = context.window().largest_texture;
    double const width = place->width() * double(context.density());
    double const height = place->height() * double(context.density());
    double const scale = std::min(1.0, largest / std::max(width, height));
    auto const even = [&](double side) {
        return numbers::saturate<std::uint32_t>(std::min(std::round(side * scale), largest)) / 2 * 2;
    };
    PixelSize const size{even(width), even(height)};
    return size.width >= 2 && size.height >= 2 ? std::optional(size) : std::nullopt;
}

bool Playback::differs(PixelSize from, PixelSize to) {
    auto const far = [](std::uint32_t one, std::uint32_t other) {
        auto const apart = one > other ? one - other : other - one;
        return apart >= 16 && apart * 20ull >= one;
    };
    return far(from.width, to.width) || far(from.height, to.height);
}

void Playback::use(PixelSize size) {
    size_ = size;
    request_.width = size.width;
    request_.height = size.height;
}

// The size is known at last. What was decoded ahead serves if it was guessed well.
void Playback::begin(PixelSize size) {
    auto const order = std::exchange(awaits_size_, std::nullopt);
    auto ahead = std::exchange(ahead_, std::nullopt);
    use(size);
    if (!order) return;
    if (!ahead || ahead->request.start != order->from) return obey(*order);
    PixelSize const guessed{ahead->request.width, ahead->request.height};
    if (differs(size, guessed)) return obey(*order);
    use(guessed);
    request_.start = order->from;
    request_.tag = order->generation;
    pipe_ = std::move(ahead->pipe);
    pipe_->wake_instead(wake_);
}

// A window that is being resized would start a decoder for each size on the way: wait until it rests.
void Playback::adapt_size(gui::Context& context, std::optional<Rect> place) {
    constexpr gui::Seconds rest{0.25};
    if (!controller_.media().has_picture || failure_) return;
    auto const size = wanted_size(context, place);
    if (size && !size_) begin(*size);
    if (controller_.is<player::Ended>()) return;
    if (!size || !differs(*size_, *size)) {
        resize_.reset();
        return;
    }
    if (!resize_ || resize_->to != *size) resize_ = {.to = *size, .since = context.now()};
    auto const waited = gui::Seconds(context.now() - resize_->since);
    if (waited < rest) return context.repaint_after(rest - waited);
    resize_.reset();
    use(*size);
    spare_.reset();
    obey(controller_.restart());
}

void Playback::step(gui::Context& context, std::optional<Rect> place) {
    adapt_size(context, place);
    do { // where the window draws rarely, more pictures are due than can wait
        take_pictures();
        if (pipe_over_) take_end();
        obey(controller_.go_on());
        take_pictures(); // for what it goes on to; nothing else would wake the window for them
    } while (controller_.tick(context.now()));
    if (!controller_.media().has_picture && !failure_)
        if (auto const text = controller_.failure_text()) {
            failure_ = Unreadable{*text};
            may_be_gone_ = true;
        }
    stand_by();
    ask_for_next_frame(context);
}

bool Playback::show_newest(gui::Context& context) {
    auto const& newest = controller_.shown();
    if (!newest || newest == on_screen_) return false;
    on_screen_ = newest;
    show_frame(context, picture_, "player-frame", newest);
    return true;
}

void Playback::take_pictures() {
    if (pipe_) pipe_->skip_to(controller_.needed_from());
    while (pipe_ && controller_.wants_picture()) {
        auto picture = pipe_->next();
        if (!picture) {
            pipe_over_ = picture.error() == Nothing::Closed;
            return;
        }
        picture->tag = request_.tag; // a pipe that began before its order knows none
        controller_.push_frame(std::move(*picture));
    }
}

bool Playback::awaits_first_picture() const {
    return controller_.media().has_picture && !controller_.shown() && !pipe_over_ &&
           !controller_.is<player::Ended>();
}

// A file that never gave a picture cannot be played. One that breaks later plays on with what it has, and one
// that was opened past its last picture has its sound.
void Playback::take_end() {
    if (!pipe_) return;
    auto const text = pipe_->failure_text();
    if (pipe_->delivered_nothing() && text) may_be_gone_ = true;
    if (pipe_->delivered_nothing() && !controller_.shown() && (text || request_.start.is_zero())) {
        failure_ = text ? Failure(Unreadable{*text}) : Failure(NoPicture{});
        pipe_.reset();
    } else {
        obey(controller_.picture_ended());
    }
}

// When the next picture is due by the player's own clock: waiting for one interval from now would fall behind
// a little with every picture.
void Playback::ask_for_next_frame(gui::Context& context) const {
    if (!controller_.is<player::Playing>()) return;
    auto const interval = controller_.start_of_frame(1);
    auto const position = controller_.position();
    auto next = position + interval;
    if (auto const& shown = controller_.shown(); shown && shown->pts <= position)
        if (auto const due = shown->pts + interval; due > position) next = due;
    if (auto const& end = controller_.media().duration; !end.is_zero()) next = std::min(next, end);
    context.repaint_after(std::max(gui::Seconds((next - position).seconds()), gui::Seconds(0.001)));
}

} // namespace AiSelkwin::ui
