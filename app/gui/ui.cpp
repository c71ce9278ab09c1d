/*
 * Lays out the controls of an area and tells each what happened to it in this frame. Placing moves
 * a cursor along the flow, from which the remaining room and the used size follow. Input goes
 * through the context's state, which all areas share: sense() looks up hits and focus by the
 * control's id, takes key presses, and records the control for the frame. Events are kept by
 * layer, and one that is taken is gone for every area on it.
 */
#include "app/gui/ui.h"

#include "app/gui/context_state.h"
#include "app/gui/keys.h"

namespace AiSelkwin::gui {

namespace {

// Enter and Space press a focused control, except where they mean something else: in a text, or on a value.
bool pressed_by_keyboard(Role role) {
    return role != Role::Edit && role != Role::Slider;
}

} // namespace

Ui::Ui(Context& context, Id id, Rect rect, Painter painter, int layer)
    : context_(&context), id_(id), rect_(rect), painter_(painter.of(id)), layer_(layer) {}

// The child starts with a cursor and gap of its own, and this area's cursor does not move: whoever
// wants the room reserved must call place() as well, as framed() does.
Ui Ui::child(Rect rect, Salt salt, Flow flow) const {
    Ui child(*context_, id(salt), rect, painter_, layer_);
    child.whole_ = whole_;
    child.heir_ = heir_;
    child.enabled_ = enabled_;
    child.flow_ = flow;
    return child;
}

// The copy takes the cursor along, but what is placed in it afterwards does not move the
// original's.
Ui Ui::clipped(Rect to) const {
    Ui clipped = *this;
    clipped.painter_ = painter_.clipped(to);
    return clipped;
}

Ui Ui::disabled(bool disabled) const {
    Ui ui = *this;
    // disabled(false) cannot wake controls in an area that is already disabled.
    ui.enabled_ = enabled_ && !disabled;
    return ui;
}

Ui Ui::part_of(Response const& whole) const {
    Ui ui = *this;
    ui.whole_ = whole.id;
    return ui;
}

Ui Ui::with_heir(Id heir) const {
    Ui ui = *this;
    ui.heir_ = heir;
    return ui;
}

void Ui::leave_to_heir() const {
    if (heir_) context_->focus(heir_);
}

// Two heights of 20 and 30 with the gap of 8 land at 0 and 28. `used_` then ends at 58, without
// the gap after the last one, while the cursor stands at 66.
Rect Ui::place(Size size) {
    Rect rect;
    if (flow_ == Flow::Down) {
        rect = Rect::at({rect_.left, rect_.top + next_}, size);
        used_ = {std::max(used_.width, size.width), next_ + size.height};
        next_ += size.height + gap_;
        return rect;
    }
    // Sideways, each rectangle is centred on the area's height. Flow::Left counts from the right
    // edge: with that at 200, widths of 30 and 40 start at 170 and 122.
    float const top = rect_.centre().y - size.height / 2;
    rect = flow_ == Flow::Right ? Rect::at({rect_.left + next_, top}, size)
                                : Rect::at({rect_.right - next_ - size.width, top}, size);
    used_ = {next_ + size.width, std::max(used_.height, size.height)};
    next_ += size.width + gap_;
    return rect;
}

void Ui::space(float length) {
    // Does not count as used until something is placed behind it.
    next_ += length;
}

// An area may hold more than its own height: scrolled content and dialogs grow.
Rect Ui::rest() const {
    // Past the end of the area the rest is empty, not inverted: with the cursor at 120 and the
    // bottom at 100, both edges are 120.
    switch (flow_) {
    case Flow::Down: {
        float const top = rect_.top + next_;
        return {rect_.left, top, rect_.right, std::max(top, rect_.bottom)};
    }
    case Flow::Right: {
        float const left = rect_.left + next_;
        return {left, rect_.top, std::max(left, rect_.right), rect_.bottom};
    }
    case Flow::Left: {
        float const right = rect_.right - next_;
        return {std::min(rect_.left, right), rect_.top, right, rect_.bottom};
    }
    }
    return rect_;
}

Size Ui::used() const {
    return used_;
}

Response Ui::label(std::string_view text, TextStyle const& style, Colour colour, Wrap wrap) {
    // Replaces the caller's width; at least 1, so that a full area still gives a width to wrap at.
    wrap.width = std::max(rest().width(), 1.f);
    TextLayout const shown = layout(text, style, wrap);
    Rect const rect = place(shown.size());
    painter_.text(rect.corner(), shown, colour);
    // The cursor tells equal texts in one area apart. A label that moves along the flow or changes
    // its text thereby gets another id.
    return sense(rect, Salt(text, static_cast<int>(next_)), Senses::Nothing,
                 {Role::Label, std::string(text)});
}

Rect Ui::framed(Salt salt, Insets const& margin, FunctionRef<void(Painter const&, Rect)> ground,
                FunctionRef<void(Ui&)> content) {
    Rect box = rest();
    // The content has to run first, as its height sets the bottom of `box`, which the ground then
    // reads. Margins of 10 around content 50 high make 70.
    painter_.under(
        [&] {
            Ui inside = child(box.without(margin), salt);
            content(inside);
            box.bottom = box.top + margin.top + inside.used().height + margin.bottom;
        },
        [&] { ground(painter_, box); });
    return place(box.size());
}

// Hits, holding and focus are found by id, so a control needs the same salt in each frame and one
// that no other control in its area has.
Response Ui::sense(Rect rect, Salt salt, Senses senses, Access access) const {
    Context::State& state = context_->state();
    Response response{.id = id(salt), .rect = rect, .enabled = enabled_};
    auto const hit = state.hits.find(response.id);
    response.at = state.pointer.value_or(Point{});
    // While one control is held, no other is pointed at, even if the pointer is dragged across it.
    response.pointed =
        (!state.held || state.held == response.id) &&
        std::find(state.pointed.begin(), state.pointed.end(), response.id) != state.pointed.end();
    if (enabled_) {
        response.hovered = response.pointed;
        response.held = state.held == response.id;
        response.focused = has(senses, Senses::Focus) && state.focus == response.id;
        // Noted while the control still has the focus, because once it is gone nothing calls this
        // for it.
        if (response.focused && heir_) state.heirs[response.id] = heir_;
        if (hit != state.hits.end()) {
            Hit const& h = hit->second;
            response.pressed = h.pressed;
            response.clicked = h.clicked && has(senses, Senses::Clicks);
            response.double_clicked = h.double_clicked && response.clicked;
            response.second_half = h.second_half && response.clicked;
            response.by_keyboard = h.by_keyboard;
            response.secondary_clicked = h.secondary_clicked;
            response.dragged = h.dragged;
            response.modifiers = h.modifiers;
            response.wanted_value = h.wanted_value;
            if (h.released || h.clicked || h.secondary_clicked) response.at = h.at;
        }
        if (response.focused && has(senses, Senses::Clicks) && pressed_by_keyboard(access.role))
            take<KeyPressed>([&](KeyPressed const& press) {
                // Repeats are left in the queue, so holding Enter clicks once. Several presses in
                // one frame merge into one click, and the first click decides `second_half`.
                if (press.repeated || (press.key != Key::Enter && press.key != Key::Space)) return false;
                if (!response.clicked) response.second_half = press.second_half;
                response.clicked = response.by_keyboard = state.pressed_by_key = true;
                response.modifiers = press.modifiers;
                response.at = rect.centre();
                return true;
            });
        // `focus_seen` limits gained_focus to one frame. It is cleared below when nothing has the
        // focus, so that a return to the same control is reported again.
        if (response.focused && state.focus_seen != response.id) {
            response.gained_focus = true;
            state.focus_seen = response.id;
            if (state.focus_by_keyboard) reveal(rect);
        }
    }
    if (!state.focus) state.focus_seen = {};
    // Disabled controls are recorded too. `access` is moved away here, so its role must be read
    // before.
    state.record.controls.push_back({.id = response.id,
                                     .parent = whole_,
                                     .access = std::move(access),
                                     .senses = senses,
                                     .rect = rect,
                                     .clip = painter_.clip(),
                                     .layer = layer_,
                                     .enabled = enabled_,
                                     .focused = response.focused});
    return response;
}

// The span looks into the layer's own list: taking events shifts what it shows, so fetch it again
// afterwards.
std::span<Event const> Ui::events() const {
    auto const found = context_->state().events.find(layer_);
    if (found == context_->state().events.end()) return {};
    return found->second;
}

int Ui::take_events(FunctionRef<bool(Event const&)> which) const {
    auto const found = context_->state().events.find(layer_);
    if (found == context_->state().events.end()) return 0;
    // `which` may act on an event as well as judge it, as sense() does; returning true removes the
    // event.
    return static_cast<int>(std::erase_if(found->second, which));
}

int Ui::take(Key key, Modifiers modifiers, Match match) const {
    return take_events([&](Event const& event) { return is_press(event, key, modifiers, match); });
}

} // namespace AiSelkwin::gui
