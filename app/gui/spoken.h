#pragma once

// What a frame offers to those who do not see it: its controls, and every painted text that none of them names,
// each under the list, menu or dialog that it belongs to.

#include "app/gui/record.h"

namespace AiSelkwin::gui {

class Spoken {
public:
    Spoken() = default;
    explicit Spoken(Record const& frame);

    [[nodiscard]] std::vector<Control> const& all() const { return controls_; } // in painting order
    [[nodiscard]] Control const* find(Id id) const;
    [[nodiscard]] std::vector<Id> children(Id parent) const; // Id{}: of the window itself
    [[nodiscard]] Id parent(Id id) const;                    // none: the window
    [[nodiscard]] Control const* at(Point place) const;      // the topmost one
    // Where the keyboard is: within a list, its row.
    [[nodiscard]] Control const* focused() const;

private:
    std::vector<Control> controls_;
};

} // namespace AiSelkwin::gui
