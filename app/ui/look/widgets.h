#pragma once

// The controls that every view uses: buttons, the switch, the text field and the labels of rows and sections.
// Each places itself in the given area, paints itself in the current theme and returns the kit's response.

#include "app/ui/look/relief.h"

#include <span>
#include <string>
#include <string_view>

namespace AiSelkwin::ui::widgets {

enum class ButtonKind { Primary, Secondary, Danger };

// A control keeps its focus and its movement under its label. One whose label changes while it is in use, or
// that shares its label with a neighbour, needs a salt of its own.
using OwnSalt = std::optional<gui::Salt>;

gui::Response relief_button(gui::Ui&, std::string_view label, ButtonKind, float minimum_width = 0,
                            OwnSalt = {});
// One of several answers to a question: the chosen one stands out.
gui::Response answer_button(gui::Ui&, std::string_view label, bool chosen, float width);
gui::Response menu_item(gui::Ui&, std::string_view label, float width); // of a gui::Ui::context_menu
// What `relief_button` will take, so that a view can place a row of buttons before it draws them.
float button_width(gui::Context&, std::string_view label, float minimum_width = 0);
// The common width of the segments of a choice or of the tabs of a bar.
float measure_items(gui::Context&, std::span<std::string const> labels, float minimum_width = 0);

// A button with a drawn glyph in place of its name. `glyph` is given the middle of the face and the ink.
struct IconButton {
    std::string_view name;
    ButtonKind kind = ButtonKind::Secondary;
    float radius = 10;
    std::string_view hint = name; // the tooltip
};
gui::Response
icon_button(gui::Ui const&, gui::Rect, IconButton const&,
            gui::FunctionRef<void(gui::Painter const&, gui::Point middle, gui::Colour ink)> glyph,
            OwnSalt = {});

// For raised controls of a view's own: paints the body, the focus ring and the pointing hand for a response,
// and says where the content goes and in which ink.
struct ButtonFace {
    gui::Rect rect;
    gui::Colour ink;
    float opacity = 1; // already in the ink
};
ButtonFace paint_button(gui::Ui const&, gui::Response const&, ButtonKind, float radius);
Gradient domed(ThemePalette const&, float hover); // a raised grey body, lit from above
void paint_centred(gui::Ui const&, gui::Rect, gui::TextLayout const&, gui::Colour ink);

// A switch with its text beside it, in as many lines as the area's width asks for. A click on either makes it
// "changed"; the caller turns its own value over.
gui::Response switch_with_text(gui::Ui&, std::string_view text, bool on, gui::TextStyle const&,
                               gui::Colour ink, OwnSalt = {});
void paint_switch(gui::Ui const&, gui::Response const&, bool on);

// As wide as the area. `hint` shows while the text is empty and names the field. `select_first` is as in
// gui::EditOptions.
gui::Response text_field(gui::Ui&, std::string& text, std::string_view hint, OwnSalt = {},
                         std::size_t select_first = 0);
gui::Response text_field(gui::Ui&, aiselkwin_core::SecretText& text, std::string_view hint, OwnSalt = {},
                         bool masked = true);

void themed_label(gui::Ui&, std::string_view text, float width); // names a row
void section_title(gui::Ui&, std::string_view text);
gui::Response add_small_widget(gui::Ui&, std::string_view text, gui::Colour); // a line of detail

} // namespace AiSelkwin::ui::widgets
