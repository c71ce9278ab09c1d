// Who has the keyboard: what leads the focus from control to control, and what menus and dialogs do to it.

#include "app/gui/context_state.h"

#include <algorithm>
#include <iterator>

namespace AiSelkwin::gui {

namespace {

using Controls = std::vector<Control const*>;

// The nearest control in the direction of an arrow, where sideways distance counts double.
Control const* neighbour(Controls const& controls, Control const& from, Key arrow) {
    Control const* nearest = nullptr;
    float shortest = 0;
    for (Control const* control : controls) {
        Point const way = control->rect.centre() - from.rect.centre();
        float const along = arrow == Key::Left    ? -way.x
                            : arrow == Key::Right ? way.x
                            : arrow == Key::Up    ? -way.y
                                                  : way.y;
        float const aside = arrow == Key::Left || arrow == Key::Right ? way.y : way.x;
        if (control->id == from.id || along <= 0 || std::abs(aside) > 2 * along) continue;
        float const distance = along + 2 * std::abs(aside);
        if (!nearest || distance < shortest) {
            nearest = control;
            shortest = distance;
        }
    }
    return nearest;
}

// As they are read: a row that was filled from its right end is walked from its left one all the same.
void put_in_reading_order(Controls& controls) {
    auto const row_ends = [](Control const* one, Control const* next) {
        bool const beside = next->rect.top < one->rect.bottom && one->rect.top < next->rect.bottom;
        return !beside || next->rect.right > one->rect.left;
    };
    for (auto row = controls.begin(); row != controls.end();) {
        auto end = std::adjacent_find(row, controls.end(), row_ends);
        if (end != controls.end()) ++end;
        std::reverse(row, end);
        row = end;
    }
}

// The one before or after the current one, and around at the ends.
Control const* next_in_turn(Controls const& controls, Controls::const_iterator current, bool forwards) {
    if (current == controls.end()) return forwards ? controls.front() : controls.back();
    std::size_t const count = controls.size();
    auto const at = static_cast<std::size_t>(current - controls.begin());
    return controls[(forwards ? at + 1 : at + count - 1) % count];
}

bool is_arrow(Key key) {
    return key >= Key::Left && key <= Key::Down;
}

} // namespace

void Context::State::set_focus(Id id, bool by_keyboard) {
    if (focus != id) repaint_at(input.now);
    focus = id;
    focus_by_keyboard = by_keyboard;
    frames_without_focused = 0;
}

// Edit fields and lists take the focus from a click. Others do not: the keys of the window would be lost to a
// button. A menu acts for whoever opened it, who keeps the focus.
void Context::State::focus_by_press(Control const* pressed) {
    if (pressed && pressed->access.role == Role::Edit) return set_focus(pressed->id, false);
    Control const* const whole = pressed ? last.find(pressed->parent) : nullptr;
    if (whole && whole->access.role == Role::List && has(whole->senses, Senses::Focus))
        return set_focus(whole->id, false);
    Control const* const focused = focus ? last.find(focus) : nullptr;
    bool const in_menu_of_focused = pressed && focused && pressed->layer > focused->layer &&
                                    pressed->layer < focused->layer + layers::dialog;
    if (pressed && (pressed->id == focus || in_menu_of_focused)) return;
    set_focus({}, false);
    before_focus = {}; // Tab begins anew
}

void Context::State::move_focus() {
    OpenLayer const* top = nullptr;
    for (OpenLayer const& open : open_layers)
        if (!top || open.layer >= top->layer) top = &open;
    int const layer = top ? top->layer : layers::window;
    bool const in_menu = top && !top->modal;
    Controls reachable;
    for (Control const& control : record.controls)
        if (control.layer == layer && control.enabled && has(control.senses, Senses::Focus))
            reachable.push_back(&control);
    if (reachable.empty()) return;
    put_in_reading_order(reachable);

    auto const place_of = [&](Id id) { return std::ranges::find(reachable, id, &Control::id); };
    for (Event const& event : events[keyboard_layer()]) {
        auto const* key = std::get_if<KeyPressed>(&event);
        if (!key) continue;
        auto const current = place_of(focus);
        bool const has_focus = current != reachable.end();
        bool const arrow = is_arrow(key->key) && key->modifiers == Modifiers{} &&
                           !(has_focus && has((*current)->senses, Senses::Arrows));
        if (key->key == Key::Tab && !key->modifiers.ctrl) {
            bool const forwards = !key->modifiers.shift;
            auto const from = has_focus ? current : place_of(before_focus);
            bool const back_from_gap = !has_focus && !forwards && from != reachable.end();
            set_focus((back_from_gap ? *from : next_in_turn(reachable, from, forwards))->id, true);
        } else if (arrow && in_menu && (key->key == Key::Up || key->key == Key::Down)) {
            set_focus(next_in_turn(reachable, current, key->key == Key::Down)->id, true);
        } else if (has_focus && key->key == Key::Escape && !has((*current)->senses, Senses::Escape)) {
            set_focus({}, true);
        } else if (has_focus && arrow) {
            if (Control const* next = neighbour(reachable, **current, key->key)) set_focus(next->id, true);
        }
    }
    if (auto const current = place_of(focus); current != reachable.end())
        before_focus = current == reachable.begin() ? Id{} : (*std::prev(current))->id;
}

// A dialog takes the focus away from what lies under it. A menu leaves it there until an arrow leads into it.
void Context::State::open_layer(Id id, int layer, Rect rect, Id owner, bool modal) {
    bool const opened = std::none_of(last_open_layers.begin(), last_open_layers.end(),
                                     [id](OpenLayer const& open) { return open.id == id; });
    open_layers.push_back({id, layer, rect, owner, modal});
    if (!opened) return;
    covered_focus.push_back({id, layer, modal, focus, before_focus});
    if (modal) set_focus({}, false);
}

// What menus and dialogs took is given back when they close, unless somebody else has the focus by now. A
// control that is no longer shown leaves it to its heir; one frame of grace lets a view give the focus to what it
// will show next.
void Context::State::settle_focus() {
    for (std::size_t i = covered_focus.size(); i-- > 0;) {
        CoveredFocus const closed = covered_focus[i];
        if (std::any_of(open_layers.begin(), open_layers.end(),
                        [&](OpenLayer const& open) { return open.id == closed.layer_id; }))
            continue;
        covered_focus.erase(covered_focus.begin() + static_cast<std::ptrdiff_t>(i));
        if (i < covered_focus.size()) { // a menu that opened a dialog
            CoveredFocus& waiting = covered_focus[i];
            if (!record.find(waiting.focus)) {
                if (closed.focus) waiting.focus = closed.focus;
                waiting.before_focus = closed.before_focus;
            }
            continue;
        }
        Control const* const was = focus ? last.find(focus) : nullptr;
        bool const went_with_it = was ? was->layer >= closed.layer : closed.modal && !focus;
        if (!went_with_it || record.find(focus)) continue;
        before_focus = closed.before_focus;
        if (closed.focus) set_focus(closed.focus, true); // or else its heir gets it
    }

    Control const* const focused = focus ? record.find(focus) : nullptr;
    auto const dialog = std::find_if(covered_focus.rbegin(), covered_focus.rend(),
                                     [](CoveredFocus const& covered) { return covered.modal; });
    if (focused && dialog != covered_focus.rend() && focused->layer < dialog->layer) {
        dialog->focus = focus;
        set_focus({}, false);
    } else if (focus && !focused) {
        if (frames_without_focused++ == 0) return repaint_at(input.now);
        auto const heir = heirs.find(focus);
        set_focus(heir != heirs.end() && record.find(heir->second) ? heir->second : Id{}, false);
    }
}

} // namespace AiSelkwin::gui
