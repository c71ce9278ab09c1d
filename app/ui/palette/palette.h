#pragma once

// Ctrl+K and a few letters run any of the program's commands. The palette lies over whatever page fills the
// window, and forgets everything when it closes.
//
//   palette.take_keys(context);                       // before the page, which has keys of its own
//   if (auto command = palette.show(window)) run(*command);

#include "app/gui/ui.h"
#include "core/chat/ui_command.h"

#include <cstddef>
#include <optional>
#include <string>

namespace AiSelkwin::ui::palette {

class Palette {
public:
    void take_keys(gui::Context& context);
    // The command that was chosen: the palette has gone by then, and what the command opens finds room.
    [[nodiscard]] std::optional<aiselkwin_core::chat::UiCommand> show(gui::Ui const& window);

private:
    struct Search {
        std::string query{};
        std::size_t selected = 0;
    };
    std::optional<aiselkwin_core::chat::UiCommand> show_search(gui::Ui& dialog);

    std::optional<Search> open_;
};

} // namespace AiSelkwin::ui::palette
