/*
 * Moves content within an area and remembers between frames where it stands. Keys, the wheel,
 * callers and reveal change a target, and the offset glides after it, asking for repaints until it
 * arrives; jumps and the bar set both at once. While the content runs, its area is on the
 * `scrolling` stack, which is how reveal finds the areas around a rectangle. Content height is
 * measured after painting, so a change takes effect in the next frame.
 */
#include "app/gui/context_state.h"

namespace AiSelkwin::gui {

namespace {

constexpr Seconds glide{0.05}; // a smooth movement covers two thirds of its way in this time

void glide_to_target(ScrollMemory& memory, Context& context) {
    // An empty `moved_at` means the area was at rest, so the time since then says nothing; the
    // first step counts as a sixtieth of a second.
    Seconds const frame = memory.moved_at == Instant{} ? Seconds(1 / 60.) : context.now() - memory.moved_at;
    // The share depends on the time passed, not on the number of frames: a sixtieth of a second
    // covers about 28 % of what is left.
    memory.offset += (memory.target - memory.offset) * static_cast<float>(1 - std::exp(-frame / glide));
    memory.moved_at = context.now();
    if (std::abs(memory.target - memory.offset) < 0.5f) {
        memory.offset = memory.target;
        memory.moved_at = {};
    } else {
        context.repaint();
    }
}

// How far the keys of a focused area lead.
float read_keys(Ui const& ui, float height, float content) {
    constexpr float row = 40;
    // A page leaves one row in view: 400 points of height lead 360 further. Home and End overshoot
    // on purpose, as scroll clamps the target.
    struct {
        Key key;
        float by;
    } const ways[] = {
        {Key::Up, -row},       {Key::Down, row},   {Key::PageUp, row - height}, {Key::PageDown, height - row},
        {Key::Home, -content}, {Key::End, content}};
    float way = 0;
    for (auto const& [key, by] : ways)
        way += by * static_cast<float>(ui.take(key, {}, Match::Exact));
    return way;
}

} // namespace

// Returns how far the content should move, not the bar. With 400 of 1000 points visible, the bar
// is 160 long and has 240 to travel for 600 of content, so dragging it by 24 yields 60.
float scroll_bar(Ui const& ui, Rect rect, Id area, float shown, float content) {
    constexpr float width = 6;
    constexpr float shortest = 24;
    float const room = content - rect.height();
    if (room <= 0) return 0;
    float const length = std::max(shortest, rect.height() * rect.height() / content);
    // At least 1, because an area shorter than the shortest bar would otherwise divide by zero or
    // less.
    float const way = std::max(1.f, rect.height() - length);
    Rect const bar = Rect::at({rect.right - width - 2, rect.top + way * shown / room}, {width, length});
    Response const held = ui.clipped(rect).sense(bar.grown(2), Salt("scroll bar", area), Senses::Drags, {});
    Visuals const& visuals = ui.context().visuals();
    ui.painter().fill(bar, width / 2,
                      held.hovered || held.held ? visuals.scroll_bar_held : visuals.scroll_bar);
    return held.dragged.y * room / way;
}

ScrollState Ui::scroll(Salt salt, Rect rect, ScrollOptions const& options,
                       FunctionRef<void(Ui&, Visible)> content) const {
    Context::State& state = context_->state();
    Id const area = id(salt);
    ScrollMemory& memory = state.scrolls[area];
    if (options.content) memory.content = *options.content;
    float room = std::max(0.f, memory.content - rect.height());

    Response keys;
    if (!options.name.empty()) {
        Senses const senses = room > 0 ? Senses::Focus | Senses::Arrows : Senses::Nothing;
        keys = sense(rect, {"keys", area}, senses, {Role::Area, options.name});
    }

    // Whoever has gone on to the very end stays there.
    float const end = std::min(room, std::max(options.keep.value_or(room), 0.f));
    // `at_end` dates from the frame before, while `room` may have grown since, so the offset
    // follows without gliding.
    if (options.stick_to_end && memory.at_end)
        memory.offset = memory.target = memory.past_kept && memory.target > end + 1 ? room : end;
    memory.target += options.scroll_by;
    if (keys.focused) memory.target += read_keys(*this, rect.height(), memory.content);
    if (auto const wheel = state.wheel.find(area); wheel != state.wheel.end()) memory.target += wheel->second;
    // A jump comes after the other movements and overrides them; the clamp below applies to it as
    // well.
    if (options.jump_to) memory.offset = memory.target = *options.jump_to;
    memory.target = std::clamp(memory.target, 0.f, room);
    memory.offset = std::clamp(memory.offset, 0.f, room);
    // As the user left it, before the content grows.
    memory.at_end = memory.target >= room - 1 || std::abs(memory.target - end) <= 1;
    memory.past_kept = memory.target > end + 1;
    glide_to_target(memory, *context_);

    state.scroll_areas.push_back({area, layer_, rect.intersected(painter_.clip()), room});
    // Keeps letters sharp.
    float const shown = std::round(memory.offset * context_->density()) / context_->density();
    float const height = std::max(memory.content, rect.height());
    Ui inside =
        clipped(rect).child({rect.left, rect.top - shown, rect.right, rect.top - shown + height}, salt);
    if (keys.id) inside = inside.part_of(keys);
    // Must be pushed after the area has entered `scroll_areas`, since reveal looks it up there
    // without checking that it was found.
    state.scrolling.push_back(area);
    content(inside, {shown, shown + rect.height()});
    state.scrolling.pop_back();

    if (!options.content && inside.used().height != memory.content) {
        memory.content = inside.used().height;
        room = std::max(0.f, memory.content - rect.height());
        context_->repaint();
    }
    // The content is already painted at `shown`, so a drag becomes visible with the repaint.
    if (float const dragged = scroll_bar(*this, rect, area, shown, memory.content); dragged != 0) {
        memory.offset = memory.target = std::clamp(memory.target + dragged, 0.f, room);
        memory.at_end = memory.target >= room - 1;
        context_->repaint();
    }
    return {shown, memory.content, memory.at_end, keys.focused};
}

void Ui::reveal(Rect rect, Reveal reveal) const {
    Context::State& state = context_->state();
    // From the innermost area outwards, as each may have to move for the rectangle to be seen.
    for (auto id = state.scrolling.rbegin(); id != state.scrolling.rend(); ++id) {
        auto const area = std::find_if(state.scroll_areas.begin(), state.scroll_areas.end(),
                                       [&](ScrollArea const& a) { return a.id == *id; });
        if (area->layer != layer_) break; // a menu lies over what opened it, wherever that is scrolled to
        Rect const view = area->rect;
        float way = 0;
        // The smaller of the two ways keeps the top in view when the rectangle is taller than the
        // area: if its bottom is 300 too low and its top 50 below the view's, it moves by 50.
        if (reveal == Reveal::Centre)
            way = rect.centre().y - view.centre().y;
        else if (rect.top < view.top)
            way = rect.top - view.top;
        else if (rect.bottom > view.bottom)
            way = std::min(rect.bottom - view.bottom, rect.top - view.top);
        if (way == 0) continue;
        ScrollMemory& memory = state.scrolls[*id];
        // Counted from the offset, because the rectangle was given where it is painted now, not
        // where a glide will take it.
        memory.target = memory.offset + way;
        memory.at_end = memory.target >= area->room - 1;
        context_->repaint();
        // The next area outwards must reckon with the place the rectangle will have after this
        // movement.
        rect = rect.moved({0, -way});
    }
}

} // namespace AiSelkwin::gui
