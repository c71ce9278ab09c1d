#pragma once

// What every dialog of the program looks like: a shaded window with a raised box in its middle, and a text in
// it that scrolls when the window is too low for all of it. `confirm.h` has the usual question ready.

#include "app/gui/ui.h"

#include <optional>
#include <string>
#include <string_view>

namespace AiSelkwin::ui::message {

struct DialogOptions {
    std::string title{}; // announced when the dialog opens
    float width = 440;   // of the content; less in a narrow window
    float margin = 20;
    float corner = 18;
    std::optional<float> top{}; // else it stands in the middle
};
// Shown for as long as it is called. True when the shade beside it was clicked.
bool show_dialog(gui::Ui const& window, gui::Salt, DialogOptions const&,
                 gui::FunctionRef<void(gui::Ui&)> content);

// The text of a dialog with a row of buttons below. If it is too high for the window it scrolls, also by the
// arrow and page keys, under its first line if that is a short one. True when it scrolls.
bool show_dialog_text(gui::Ui& dialog, std::string_view text, bool reset_scroll);

} // namespace AiSelkwin::ui::message
