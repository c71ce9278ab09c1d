#include "app/ui/player/playback.h"

#include "core/base/numbers.h"

#include <algorithm>
#include <cmath>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;
using gui::Rect;

std::optional<Rect> fitted(gui::Size picture, Rect area) {
    if (area.empty() || !(picture.width > 0 && picture.height > 0)) return std::nullopt;
    float const scale = std::min(area.width() / picture.width, area.height() / picture.height);
    return Rect::around(area.centre(), {picture.width * scale, picture.height * scale});
}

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
    : controller_(std::move(film.media), std::move(sound), generation_floor), matrix_(film.matrix),
      decoder_threads_(film.decoder_threads), wake_(std::move(wake)) {
    obey(controller_.start());
}

void Playback::burn_in(std::optional<std::uint32_t> subtitle_stream) {
    if (subtitle_stream == burnt_in_) return;
    burnt_in_ = subtitle_stream;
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
    from_the_beginning_ = start->from.is_zero();
    auto pipe = player::VideoPipe::start({.ffmpeg = controller_.media().ffmpeg,
                                          .source = controller_.media().source,
                                          .overlay_subtitle = burnt_in_,
                                          .start = start->from,
                                          .frame_rate = controller_.media().frame_rate,
                                          .tag = start->generation,
                                          .width = size_->width,
                                          .height = size_->height,
                                          .matrix = matrix_,
                                          .decoder_threads = decoder_threads_,
                                          .has_sound = controller_.media().has_sound},
                                         player::PictureFormat::Yuv420p, wake_);
    if (pipe)
        pipe_ = std::move(*pipe);
    else
        failure_ = Unreadable{pipe.error().detail};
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

// A window that is being resized would start a decoder for each size on the way: wait until it rests.
void Playback::adapt_size(gui::Context& context, std::optional<Rect> place) {
    constexpr gui::Seconds rest{0.25};
    if (!controller_.media().has_picture || failure_) return;
    auto const size = wanted_size(context, place);
    if (size && !size_) {
        size_ = size;
        if (awaits_size_) obey(*std::exchange(awaits_size_, std::nullopt));
    }
    if (controller_.is<player::Ended>()) return;
    auto const differs = [](std::uint32_t from, std::uint32_t to) {
        auto const apart = from > to ? from - to : to - from;
        return apart >= 16 && apart * 20ull >= from;
    };
    if (!size || (!differs(size_->width, size->width) && !differs(size_->height, size->height))) {
        resize_.reset();
        return;
    }
    if (!resize_ || resize_->to != *size) resize_ = {.to = *size, .since = context.now()};
    auto const waited = gui::Seconds(context.now() - resize_->since);
    if (waited < rest) return context.repaint_after(rest - waited);
    resize_.reset();
    size_ = size;
    obey(controller_.restart());
}

void Playback::step(gui::Context& context, std::optional<Rect> place) {
    adapt_size(context, place);
    take_pictures();
    if (pipe_over_) take_end();
    obey(controller_.go_on());
    take_pictures(); // for what it goes on to; nothing else would wake the window for them
    controller_.tick(context.now());
    if (!controller_.media().has_picture && !failure_)
        if (auto const text = controller_.failure_text()) {
            failure_ = Unreadable{*text};
            may_be_gone_ = true;
        }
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
    while (pipe_ && controller_.wants_picture()) {
        auto picture = pipe_->next();
        if (!picture) {
            pipe_over_ = picture.error() == Nothing::Closed;
            return;
        }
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
    if (pipe_->delivered_nothing() && !controller_.shown() && (text || from_the_beginning_)) {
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
