/*
 * Turns the entries of a folder into rows and sorts them. make_rows() works out the texts and the
 * lower-case name once for each row, and sort_rows() later compares only what the rows already
 * hold, so another order needs no new rows.
 */
#include "app/ui/files/rows.h"

#include "core/base/text.h"

#include <algorithm>
#include <array>
#include <compare>
#include <fmt/format.h>
#include <string_view>
#include <utility>

namespace AiSelkwin::ui::files {

namespace {

// Equal sizes or dates fall back to the name.
std::strong_ordering by_key(Row const& a, Row const& b, Sort::Key key) {
    auto order = std::strong_ordering::equal;
    if (key == Sort::Key::Size) order = a.entry.size <=> b.entry.size;
    if (key == Sort::Key::Modified) order = a.entry.modified <=> b.entry.modified; // undated ones first
    return order != 0 ? order : a.lower_name <=> b.lower_name;
}

// Descending turns the whole order round, the names among equal sizes too, but leaves folders on
// top and ascending.
bool comes_before(Row const& a, Row const& b, Sort sort) {
    if (a.is_folder() != b.is_folder()) return a.is_folder();
    if (a.is_folder()) return a.lower_name < b.lower_name;
    auto const order = by_key(a, b, sort.key);
    return sort.ascending ? order < 0 : order > 0;
}

} // namespace

// 1536 bytes give "1.5 KB", 20480 give "20 KB"; beyond TB the number just grows.
std::string size_text(std::uint64_t bytes) {
    constexpr std::array<std::string_view, 4> units = {"KB", "MB", "GB", "TB"};
    if (bytes < 1024) return fmt::format("{} B", bytes);
    double size = static_cast<double>(bytes) / 1024;
    std::size_t unit = 0;
    for (; size >= 1024 && unit + 1 < units.size(); ++unit)
        size /= 1024;
    return size < 10 ? fmt::format("{:.1f} {}", size, units[unit])
                     : fmt::format("{:.0f} {}", size, units[unit]);
}

Rows make_rows(std::vector<core::files::BrowserEntry> entries) {
    Rows rows;
    rows.reserve(entries.size());
    for (auto& entry : entries) {
        Row row{.lower_name = core::text::to_lower(entry.name)};
        if (entry.kind) row.size = size_text(entry.size);
        if (entry.modified) row.date = core::files::format_file_date(*entry.modified);
        // Moved last, because the texts above are read from it.
        row.entry = std::move(entry);
        rows.push_back(std::move(row));
    }
    return rows;
}

void sort_rows(Rows& rows, Sort sort) {
    std::ranges::stable_sort(rows, [sort](Row const& a, Row const& b) { return comes_before(a, b, sort); });
}

} // namespace AiSelkwin::ui::files
