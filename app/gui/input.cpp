// Matches what the user did with what the user saw: the record of the last frame.

#include "app/gui/context_state.h"
#include "core/base/result.h"

namespace AiSelkwin::gui {

namespace {

constexpr float click_tolerance = 6; // points that a hand moves while it clicks

std::chrono::milliseconds time_of(auto const& press, FrameInput const& input) {
    return press.time.value_or(
        std::chrono::duration_cast<std::chrono::milliseconds>(input.now.time_since_epoch()));
}

bool is_soon(std::chrono::milliseconds time, std::chrono::milliseconds last, WindowState const& window) {
    return time >= last && time - last < window.double_click_time;
}

bool is_text(Event const& event) {
    return std::holds_alternative<Typed>(event) || std::holds_alternative<Composing>(event) ||
           std::holds_alternative<Paste>(event) || std::holds_alternative<KeyPressed>(event);
}

// Letters, digits, signs and blanks, which are nothing but shortcuts where nobody writes.
bool writes(Event const& event) {
    auto const* key = std::get_if<KeyPressed>(&event);
    if (!key) return is_text(event);
    return key->key == Key::Space || (key->key >= Key::Comma && key->key <= Key::Z);
}

// Keys that may send a text, open or close something, or lead the focus elsewhere.
bool may_change_scene(Event const& event) {
    auto const* key = std::get_if<KeyPressed>(&event);
    if (!key || key->repeated) return false; // a held key must not queue up
    bool const chord = key->modifiers.ctrl || key->modifiers.alt;
    return key->key == Key::Tab || key->key == Key::Enter || key->key == Key::Escape ||
           key->key == Key::Menu || key->key >= Key::F1 || (chord && key->key >= Key::Comma);
}

// Such keys get a frame of their own, so that what is typed right before or after them reaches the field or
// the dialog that the user meant, even when the window was slow. Presses of the pointer wait for what was typed
// before, and what is typed waits for them. What is written also waits while the keyboard goes from one control to
// another.
std::size_t share_of_one_frame(std::vector<Event> const& events, bool focus_moves) {
    bool text_before = false, press_before = false;
    for (std::size_t i = 0; i < events.size(); i++) {
        bool const press = std::holds_alternative<PointerPressed>(events[i]);
        if ((text_before && press) || (press_before && is_text(events[i])) ||
            (focus_moves && writes(events[i])))
            return i;
        if (may_change_scene(events[i])) return text_before ? i : i + 1;
        text_before = text_before || is_text(events[i]);
        press_before = press_before || press;
    }
    return events.size();
}

} // namespace

int Context::State::keyboard_layer() const {
    int top = layers::window;
    for (OpenLayer const& open : last_open_layers)
        top = std::max(top, open.layer);
    return top;
}

// No pointer and no key reaches it there.
bool Context::State::lies_under_dialog(Id control) const {
    Control const* const found = last.find(control);
    return found && std::any_of(last_open_layers.begin(), last_open_layers.end(), [&](OpenLayer const& open) {
               return open.modal && found->layer < open.layer;
           });
}

std::vector<Id> Context::State::controls_at(Point point) const {
    std::vector<Id> found;
    Control const* const top = last.under(point);
    bool behind = top != nullptr; // what was painted before the topmost solid control may lie behind it
    for (Control const& control : last.controls) {
        if (&control == top) behind = false;
        if (!control.rect.contains(point) || !control.clip.contains(point)) continue;
        bool const solid = has(control.senses, Senses::Clicks | Senses::Drags);
        bool const covered = behind && top->access.role == Role::None;
        if (&control == top || (!solid && !covered && (!top || control.layer >= top->layer)))
            found.push_back(control.id);
    }
    return found;
}

int Context::State::layer_at(Point point) const {
    int layer = layers::window;
    for (OpenLayer const& open : last_open_layers)
        if (open.layer > layer && open.rect.contains(point)) layer = open.layer;
    return layer;
}

void Context::State::read_input() {
    std::vector<Event>& incoming = input.events;
    if (filter) filter(incoming);
    if (!postponed.empty()) {
        incoming.insert(incoming.begin(), std::make_move_iterator(postponed.begin()),
                        std::make_move_iterator(postponed.end()));
        postponed.clear();
    }
    // What a pressed button has changed is shown by this frame, and may take the keyboard elsewhere.
    bool const focus_moves = std::exchange(pressed_by_key, false) || (focus && !last.find(focus));
    auto const end =
        incoming.begin() + static_cast<std::ptrdiff_t>(share_of_one_frame(incoming, focus_moves));
    postponed.assign(std::make_move_iterator(end), std::make_move_iterator(incoming.end()));
    incoming.erase(end, incoming.end());

    events.clear();
    hits.clear();
    wheel.clear();
    dismissed.clear();
    for (auto& [id, hit] : remote) {
        if (lies_under_dialog(id)) continue;
        std::vector<TextWish> wishes = std::move(hits[id].text_wishes);
        std::move(hit.text_wishes.begin(), hit.text_wishes.end(), std::back_inserter(wishes));
        hits[id] = std::move(hit);
        hits[id].text_wishes = std::move(wishes);
    }
    remote.clear();
    for (Event& event : incoming) {
        read_pointer(event);
        if (auto* const key = std::get_if<KeyPressed>(&event)) key->second_half = is_second_half(*key);
        deliver(std::move(event));
    }
    pointed = pointer ? controls_at(*pointer) : std::vector<Id>{};
}

void Context::State::read_pointer(Event const& event) {
    aiselkwin_core::match(
        event,
        [&](PointerMoved const& moved) {
            if (held && pointer) {
                Hit& hit = hits[held];
                hit.dragged = hit.dragged + (moved.at - *pointer);
                Point const way = moved.at - pressed_at;
                moved_far = moved_far || std::hypot(way.x, way.y) > click_tolerance;
            }
            if (!near_last_press(moved.at)) last_press.reset(); // the next click is the first of its place
            pointer = moved.at;
        },
        [&](PointerPressed const& pressed) { press(pressed); },
        [&](PointerReleased const& released) { release(released); }, [&](PointerGone) { pointer.reset(); },
        [&](Scrolled const& scrolled) { scroll(scrolled); },
        [&](FilesHovering const& files) {
            hovering_files = files.files;
            pointer = files.at;
        },
        [&](FilesLeft) { hovering_files.clear(); },
        [&](FilesDropped const& files) {
            hovering_files.clear();
            pointer = files.at;
        },
        [](auto const&) {});
}

void Context::State::press(PointerPressed const& pressed) {
    pointer = pressed.at;
    Control const* const control = last.under(pressed.at);
    bool const reacts = control && control->enabled && has(control->senses, Senses::Clicks | Senses::Drags);
    pressed_at = pressed.at;
    if (pressed.button == Button::Secondary) held_secondary = reacts ? control->id : Id{};
    if (pressed.button != Button::Primary) return;
    held = reacts ? control->id : Id{};
    moved_far = false;
    count_press(pressed);
    if (held) {
        Hit& hit = hits[held];
        hit.pressed = true;
        hit.presses = press_count;
        hit.pressed_at = pressed.at;
        hit.modifiers = pressed.modifiers;
    }
    focus_by_press(held ? control : nullptr);
}

bool Context::State::near_last_press(Point at) const {
    if (!last_press) return false;
    Point const way = at - last_press->at;
    float const distance = input.window.double_click_distance;
    return std::abs(way.x) <= distance && std::abs(way.y) <= distance;
}

void Context::State::count_press(PointerPressed const& pressed) {
    auto const time = time_of(pressed, input);
    second_half = near_last_press(pressed.at) && is_soon(time, last_press->time, input.window);
    press_count = second_half && last_press->control == held ? press_count % 3 + 1 : 1;
    last_press = {held, pressed.at, time};
}

// Who presses another key in between, such as Tab, means both.
bool Context::State::is_second_half(KeyPressed const& key) {
    if (key.repeated) return false;
    auto const before = std::exchange(last_press_by_key, std::nullopt);
    if (key.key != Key::Enter && key.key != Key::Space) return false;
    last_press_by_key = time_of(key, input);
    return before && is_soon(*last_press_by_key, *before, input.window);
}

void Context::State::release(PointerReleased const& released) {
    pointer = released.at;
    Control const* const control = last.under(released.at);
    for (OpenLayer const& open : last_open_layers) {
        Control const* const pressed = last.under(pressed_at);
        bool const on_owner = open.owner && pressed && pressed->id == open.owner;
        if (!on_owner && layer_at(pressed_at) < open.layer) dismissed.insert(open.id);
    }
    if (released.button == Button::Secondary) {
        if (Id const id = std::exchange(held_secondary, {}); id && control && control->id == id) {
            hits[id].secondary_clicked = true;
            hits[id].at = released.at;
        }
        return;
    }
    if (released.button != Button::Primary) return;
    Id const id = std::exchange(held, {});
    if (!id) return;
    hits[id].released = true;
    hits[id].at = released.at;
    if (!control || control->id != id) return;
    if (moved_far && has(control->senses, Senses::Drags)) return;
    Hit& hit = hits[id];
    // Both halves may come in one frame: it tells of the first.
    if (!std::exchange(hit.clicked, true)) hit.second_half = second_half;
    hit.modifiers = released.modifiers;
    hit.double_clicked = press_count == 2;
}

// The innermost area that still has somewhere to go in that direction moves.
void Context::State::scroll(Scrolled const& scrolled) {
    int const layer = layer_at(scrolled.at);
    for (auto area = last_scroll_areas.rbegin(); area != last_scroll_areas.rend(); ++area) {
        if (area->layer != layer || !area->rect.contains(scrolled.at)) continue;
        float const target = scrolls[area->id].target + wheel[area->id];
        if (scrolled.by.y > 0 ? target <= 0 : target >= area->room) continue;
        wheel[area->id] -= scrolled.by.y;
        return;
    }
}

// The keyboard belongs to the topmost menu or dialog, the pointer to what lies under it, and a held control
// keeps it.
void Context::State::deliver(Event event) {
    int layer = keyboard_layer();
    auto const by_place = [&](Point at) {
        Control const* const owner = held ? last.find(held) : nullptr;
        layer = owner ? owner->layer : layer_at(at);
    };
    aiselkwin_core::match(
        event, [&](PointerMoved const& e) { by_place(e.at); },
        [&](PointerPressed const& e) { by_place(e.at); }, [&](PointerReleased const& e) { by_place(e.at); },
        [&](Scrolled const& e) { by_place(e.at); },
        // No dialog and no menu takes files: they are for the views under it.
        [&](FilesHovering const&) { layer = layers::window; },
        [&](FilesDropped const&) { layer = layers::window; }, [](auto const&) {});
    events[layer].push_back(std::move(event));
}

} // namespace AiSelkwin::gui
