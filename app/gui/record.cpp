/*
 * Answers questions about one recorded frame by walking its controls or texts from the front. The
 * pointers it hands out lead into the record's own vector, so they last only as long as that
 * vector stays unchanged; null means that nothing matched.
 */
#include "app/gui/record.h"

#include <algorithm>

namespace AiSelkwin::gui {

Control const* Record::find(Id id) const {
    auto const found =
        std::find_if(controls.begin(), controls.end(), [id](Control const& c) { return c.id == id; });
    return found == controls.end() ? nullptr : &*found;
}

Control const* Record::named(std::string_view name) const {
    auto const found = std::find_if(controls.begin(), controls.end(),
                                    [name](Control const& c) { return c.access.name == name; });
    return found == controls.end() ? nullptr : &*found;
}

bool Record::shows(std::string_view text) const {
    return std::any_of(texts.begin(), texts.end(),
                       [text](PaintedText const& t) { return t.text == text && t.rect.meets(t.clip); });
}

Control const* Record::under(Point point) const {
    Control const* top = nullptr;
    for (Control const& control : controls) {
        bool const solid =
            has(control.senses, Senses::Clicks | Senses::Drags) || control.access.role == Role::None;
        // Of two controls on the same layer the later one wins, since it was painted over the
        // other.
        if (solid && control.rect.contains(point) && control.clip.contains(point) &&
            (!top || control.layer >= top->layer))
            top = &control;
    }
    return top;
}

} // namespace AiSelkwin::gui
