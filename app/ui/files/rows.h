#pragma once

// The rows of a folder as the file browser shows them: their texts are made once, when the folder is read, and
// so is the name that they are sorted by: see sort_rows().

#include "core/files.h"

#include <cstdint>
#include <string>
#include <vector>

namespace AiSelkwin::ui::files {

namespace core = aiselkwin_core;

struct Row {
    core::files::BrowserEntry entry;
    std::string lower_name;
    std::string size; // "1.5 MB"; empty for a folder
    std::string date;

    [[nodiscard]] bool is(core::media::MediaKind kind) const { return entry.kind == kind; }
    [[nodiscard]] bool is_folder() const { return !entry.kind; }
};
using Rows = std::vector<Row>;

struct Sort {
    enum class Key : std::uint8_t { Name, Size, Modified } key = Key::Name;
    bool ascending = true;

    friend bool operator==(Sort, Sort) = default;
};

Rows make_rows(std::vector<core::files::BrowserEntry> entries);
// Folders come first and always by name. What is equal keeps its order.
void sort_rows(Rows& rows, Sort sort);
std::string size_text(std::uint64_t bytes);

} // namespace AiSelkwin::ui::files
