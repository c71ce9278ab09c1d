/*
 * Plays two films in step by giving the controller pairs to count instead of pictures to show.
 * Each step() takes a picture from either pipe, joins them in pairs_ and pushes a frame that
 * carries the pair's time and generation but neither picture; upload() later finds the pair by
 * those two values and gives its halves to the textures. Orders from the controller go through
 * follow(), which drops or restarts both pipes together, so a new call that returns an order has
 * to hand it on there too.
 */
#include "app/ui/player/comparison.h"

#include "app/ui/player/movement.h"
#include "app/ui/player/playback.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <span>
#include <string_view>
#include <utility>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;
using namespace transport;

namespace {

constexpr log::Logger logger{"AiSelkwin::ui::compare_view"};
constexpr std::uint32_t decoded_width = 640, decoded_height = 360;
constexpr std::size_t most_pairs = 64; // more than the controller goes back by

// Unscoped, so that the names index sides_ and Pair::pictures directly. The constructor fills
// sides_ in the same order.
enum : std::size_t { Before, After };

// Describes the row of pairs as if it were one film, with the result's length and the common rate.
// start() asks both decoders for that same rate.
player::PlayerMedia clock_of(Comparison::Films const& films) {
    return {.ffmpeg = films.after.pictures.ffmpeg,
            .source = {}, // both count
            .duration = films.length,
            .picture_end = {},
            .frame_rate = films.rate,
            .is_uneven = films.is_uneven};
}

// Of both pictures: a step goes on until one of them is another.
player::PixelBuffer look_of(std::span<std::shared_ptr<player::VideoFrame const> const> pictures) {
    std::size_t look = 0;
    for (auto const& picture : pictures) {
        auto const pixels = picture ? picture->pixels.bytes() : std::span<std::byte const>();
        std::string_view const text(reinterpret_cast<char const*>(pixels.data()), pixels.size());
        // The order counts: two hashes a and b give 31 * a + b, wrapping where it overflows. A
        // missing picture counts as an empty text.
        look = 31 * look + std::hash<std::string_view>()(text);
    }
    player::PixelBuffer result(sizeof look);
    std::memcpy(result.bytes().data(), &look, sizeof look);
    return result;
}

} // namespace

// Members are initialised as they are declared: controller_ has to read films before sides_ moves
// the halves out of it, and follow() needs both to be there.
Comparison::Comparison(Films films, Wake wake)
    : offset_(films.offset), left_at_(films.left_at), wake_(std::move(wake)),
      controller_(clock_of(films)), sides_{Side{std::move(films.before)}, Side{std::move(films.after)}} {
    follow(controller_.start());
}

// One command can ask for several things, in this order: Stop pauses and then seeks to zero.
void Comparison::obey(TransportCommand const& command) {
    auto const [plays, to, step] = movement_of(command, controller_);
    if (plays) *plays ? follow(controller_.play()) : controller_.pause();
    if (to) follow(controller_.seek(*to));
    if (step != 0) follow(controller_.step(step));
    if (std::holds_alternative<ClearMarkers>(command)) leave_ = true;
    wake_();
}

TransportSnapshot Comparison::snapshot() const {
    return {.position = controller_.position(),
            .duration = controller_.media().duration,
            .playing = controller_.wants_to_play()};
}

bool Comparison::shows(std::filesystem::path const& file) const {
    return std::ranges::any_of(
        sides_, [&](Side const& side) { return path_parts::is_inside(side.film.pictures.source, file); });
}

// KeepPictures leaves the pipes running. Other orders end both, and only StartPictures begins a
// new generation, with its pairs counted from zero.
void Comparison::follow(player::PictureOrder const& order) {
    if (std::holds_alternative<player::KeepPictures>(order)) return;
    for (auto& side : sides_)
        side.pipe.reset();
    auto const* const start_at = std::get_if<player::StartPictures>(&order);
    if (!start_at) return;
    pairs_.clear();
    count_ = 0;
    over_ = false;
    pairs_start_ = start_at->from;
    // Has to be set before the pipes start, because start() tags their requests with it.
    generation_ = start_at->generation;
    for (auto& side : sides_) {
        // These belong to the old place and must not be paired with new pictures. What is shown
        // stays until a new pair is uploaded.
        side.next = side.last = nullptr;
        bool const is_film = &side == &sides_[Before];
        // Only the film is shifted: with an offset of 60 s and an order from 5 s, its decoder
        // starts at 65 s and the result's at 5 s.
        side.pipe = start(side.film, pairs_start_ + (is_film ? offset_.value_or(Duration()) : Duration()));
    }
}

std::optional<player::VideoPipe> Comparison::start(Half const& film, Duration from) const {
    // A copy, since the half is started again from its own request after each seek.
    auto request = film.pictures;
    request.start = from;
    request.frame_rate = controller_.media().frame_rate;
    request.tag = generation_;
    request.width = decoded_width;
    request.height = decoded_height;
    auto pipe = player::VideoPipe::start(std::move(request), player::PictureFormat::Yuv420p, wake_);
    if (pipe) return *std::move(pipe);
    logger.warn("a half of the comparison could not start ({})", pipe.error().detail);
    return std::nullopt;
}

void Comparison::step(gui::Context& context) {
    do { // where the window draws rarely, more pictures are due than can wait
        take_pairs();
        if (over_) follow(controller_.picture_ended());
        follow(controller_.go_on());
        take_pairs(); // for what it goes on to: nothing else would wake the window for them
    } while (controller_.tick(context.now()));
    if (!controller_.is<player::Playing>()) return;
    double const interval = controller_.start_of_frame(1).seconds();
    // At 25 pictures a second and position 1.05 s, 0.01 s of the current interval has gone by, so
    // the next picture is due in 0.03 s.
    double const next = interval - std::fmod(controller_.position().seconds(), interval);
    context.repaint_after(gui::Seconds(std::max(next, 0.001)));
}

void Comparison::take_pairs() {
    while (!over_ && controller_.wants_picture()) {
        for (auto& side : sides_)
            take_next(side);
        // A running pipe without a picture holds the other half back, whose picture waits in next.
        // A half that has ended holds up nothing.
        if (std::ranges::any_of(sides_, [](Side const& side) { return side.pipe && !side.next; })) return;
        // Counted, not read from a picture: at 25 a second the third pair, with count_ at 2, lies
        // 0.08 s after the start.
        auto const at = pairs_start_ + controller_.start_of_frame(count_);
        if ((over_ = is_over(at))) return;
        // A half that has ended keeps its last picture, which is paired again with each new one of
        // the other half.
        for (auto& side : sides_)
            if (side.next) side.last = std::exchange(side.next, nullptr);
        ++count_;
        pairs_.push_back({at, generation_, {sides_[Before].last, sides_[After].last}});
        if (pairs_.size() > most_pairs) pairs_.pop_front();
        auto look = controller_.media().is_uneven ? look_of(pairs_.back().pictures) : player::PixelBuffer();
        controller_.push_frame({.pixels = std::move(look), .pts = at, .tag = generation_});
    }
}

void Comparison::take_next(Side& side) const {
    if (!side.pipe || side.next) return;
    // Only Closed ends the pipe; otherwise it is asked again at the next call.
    if (auto picture = side.pipe->next())
        side.next = std::make_shared<player::VideoFrame const>(*std::move(picture));
    else if (picture.error() == Nothing::Closed)
        side.pipe.reset();
}

// The result says when: the film goes on after the part that it was made of. Only where the result shows
// nothing at all the film is compared with its length.
bool Comparison::is_over(Duration next) const {
    // take_pairs() has already returned if a running pipe had no picture, so an empty next means
    // here that this half has ended.
    auto const& [before, after] = sides_;
    return after.failed() ? !before.next || next >= controller_.media().duration : !after.next;
}

void Comparison::upload(gui::Context& context) {
    auto const& now = controller_.shown();
    if (!now) return;
    auto const pair = std::ranges::find_if(
        pairs_, [&](Pair const& one) { return one.at == now->pts && one.generation == now->tag; });
    if (pair == pairs_.end()) return;
    for (std::size_t half = 0; half < sides_.size(); ++half) {
        auto& side = sides_[half];
        auto const& picture = pair->pictures[half];
        // The same pointer is already in the texture, as when a half stands on its last picture.
        if (!picture || picture == side.shown) continue;
        side.shown = picture;
        show_frame(context, side.texture, half == Before ? "compare-0" : "compare-1", picture);
    }
}

} // namespace AiSelkwin::ui
