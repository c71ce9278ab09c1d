#pragma once

// What the palette offers, and which of it fits what was typed.

#include "core/chat/ui_command.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace AiSelkwin::ui::palette {

namespace core = aiselkwin_core;

struct PaletteEntry {
    std::string label; // in the interface's language
    core::chat::UiCommand command;
};

// Every command that needs no further word, and one entry for each choice where a word is needed.
std::vector<PaletteEntry> entries();

// How well the typed letters fit the label, which must have them in that order: letters side by side and those
// at the start of a word count more, gaps count less.
std::optional<std::int32_t> score(std::string_view label, std::string_view query);

// The best first.
std::vector<PaletteEntry> fuzzy_filter(std::vector<PaletteEntry> entries, std::string_view query);

} // namespace AiSelkwin::ui::palette
