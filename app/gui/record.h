#pragma once

// What one frame showed: every text that was painted and every control. Tests and scripted runs read it,
// screen readers hear it, and the next frame's input is matched with it, since it is what the user saw.

#include "app/gui/geometry.h"
#include "app/gui/id.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace AiSelkwin::gui {

enum class Role : std::uint8_t {
    None, // only takes the pointer's place: a shade, the ground of a dialog
    Label,
    Notice, // a label that is announced when it appears or changes: notices, errors
    Picture,
    Link,
    Button,
    Toggle,
    RadioGroup,
    RadioButton,
    TabList,
    Tab,
    Choice, // a drop-down's button
    Edit,
    Slider,
    Progress,
    List,
    Row,
    Menu,
    MenuItem,
    Dialog,
    Area, // scrolled content
};

// What a control reacts to. One that senses nothing still knows whether the pointer is over it.
enum class Senses : std::uint8_t {
    Nothing = 0,
    Clicks = 1,
    Drags = 2,
    Focus = 4,   // Tab reaches it; Enter and Space click it
    Arrows = 8,  // keeps the arrow keys, which otherwise lead the focus to a neighbour
    Escape = 16, // keeps Escape, which otherwise lets go of the focus
    Button = Clicks | Focus,
};
constexpr Senses operator|(Senses a, Senses b) {
    return static_cast<Senses>(static_cast<std::uint8_t>(a) | static_cast<std::uint8_t>(b));
}
constexpr bool has(Senses all, Senses one) {
    return (static_cast<std::uint8_t>(all) & static_cast<std::uint8_t>(one)) != 0;
}

struct Range {
    double value = 0;
    double minimum = 0;
    double maximum = 1;
    double step = 0;
};

// How a control presents itself to those who do not see it.
struct Access {
    Role role = Role::None;
    std::string name{};
    std::string value{};          // "80 %"; what an edit field holds
    std::optional<bool> on{};     // switched on, chosen, selected, open
    std::optional<Range> range{}; // sliders and progress bars
};

struct Control {
    Id id;
    Id parent; // the list, menu, bar of tabs or dialog that it belongs to
    Access access;
    Senses senses = Senses::Nothing;
    Rect rect;
    Rect clip;     // what of the window its area may use
    int layer = 0; // 0 is the window itself; menus, dialogs and notices lie above
    bool enabled = true;
    bool focused = false;
    bool secret = false; // an edit field whose text nobody else learns
    // In an edit field's value, by bytes; what lies between them is selected.
    std::size_t caret = 0;
    std::size_t anchor = 0;
};

struct PaintedText {
    std::string text;
    Rect rect;
    Rect clip;
    int layer = 0;
    std::size_t controls_before = 0; // how many the frame had when it was painted
    Id area{};                       // that painted it
};

struct Record {
    std::vector<PaintedText> texts;
    std::vector<Control> controls; // in painting order

    Control const* find(Id id) const;
    Control const* named(std::string_view name) const; // the first one
    bool shows(std::string_view text) const;           // the whole of a painted text
    // The topmost control there that reacts to the pointer, or lies in its way.
    Control const* under(Point point) const;
};

} // namespace AiSelkwin::gui
