/*
 * Builds the line of names by trying ever shorter forms: all names, the first two and a count, the
 * first one and a count, and at last the first name shortened in its middle. Lengths are counted
 * in characters, not bytes, and an empty list gives an empty text.
 */
#include "app/ui/drop.h"

#include "core/base/text.h"
#include "core/i18n.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace AiSelkwin::ui::drop {

namespace {

namespace text = aiselkwin_core::text;

constexpr std::size_t most_characters = 32;

std::string names_line(std::string_view language, std::span<std::string const> names, std::size_t shown) {
    std::string const joined = fmt::format("{}", fmt::join(names.first(shown), ", "));
    if (shown == names.size()) return joined;
    // The count first: a name that itself contains "{1}" is not touched.
    std::string const line =
        text::replace_all(aiselkwin_core::i18n::tr_for_code(language, "Drop.NamesAndOthers"), "{1}",
                          std::to_string(names.size() - shown));
    return text::replace_all(line, "{0}", joined);
}

// One character goes to the … and the beginning gets the odd one: "holiday.mp4" with a budget of 8
// keeps 4 and 3, as "holi…mp4".
std::string shortened(std::string_view name, std::size_t budget) {
    if (text::count_characters(name) <= budget) return std::string(name);
    std::size_t const kept = budget == 0 ? 0 : budget - 1;
    return fmt::format("{}…{}", text::first_characters(name, kept - kept / 2),
                       text::last_characters(name, kept / 2));
}

} // namespace

std::string dropped_names_text(std::string_view language, std::span<std::string const> names) {
    for (std::size_t const shown : {names.size(), std::size_t(2), std::size_t(1)}) {
        if (shown > names.size()) continue;
        std::string line = names_line(language, names, shown);
        if (text::count_characters(line) <= most_characters) return line;
    }
    std::string line = names_line(language, names, 1);
    std::string const& first = names.front();
    std::size_t const overhead = text::count_characters(line) - text::count_characters(first);
    // If the words around the name take 13 characters, 19 are left for it. The min keeps the
    // unsigned subtraction from wrapping where those words alone exceed 32.
    std::size_t const budget = most_characters - std::min(overhead, most_characters);
    return line.replace(line.find(first), first.size(), shortened(first, budget));
}

} // namespace AiSelkwin::ui::drop
