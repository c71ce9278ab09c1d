/*
 * Builds the palette's entries from the program's commands, and filters and ranks them by what was
 * typed. entries() makes one label for each command, or for each value the command can take;
 * fuzzy_filter() lets score() compare each label with the query and drops those without a score.
 * Both sides are compared as lower-case characters rather than bytes.
 */
#include "app/ui/palette/search.h"

#include "core/base/text.h"
#include "core/i18n.h"
#include "core/providers/catalog.h"

#include <algorithm>
#include <fmt/format.h>
#include <functional>
#include <utility>

namespace AiSelkwin::ui::palette {

namespace {

namespace app_commands = core::chat::app_commands;
using app_commands::AppCommandArg;
using core::i18n::tr;

struct Candidate {
    // Empty for a command that is offered without a value.
    std::optional<std::string_view> value{};
    std::string_view label{}; // of the value
};

std::vector<Candidate> candidates(app_commands::AppCommandSpec const& spec) {
    std::vector<Candidate> found;
    switch (spec.argument) {
    case AppCommandArg::Choice:
        for (auto const& choice : spec.choices)
            found.push_back({choice.value, tr(choice.label_key)});
        return found;
    case AppCommandArg::ProviderId:
        for (auto const& provider : core::providers::catalog::entries())
            found.push_back({provider.id, provider.name});
        return found;
    case AppCommandArg::ModelId:
        // An empty list, so such a command does not appear at all.
        return {}; // only the provider knows its models
    case AppCommandArg::None:
    case AppCommandArg::OptionalChoice:
    case AppCommandArg::FolderPath:
    case AppCommandArg::VideoPath:
        break;
    }
    // One candidate without a value, not an empty list. entries() then lets check_ui_action decide
    // whether the command can stand without one.
    return {{}};
}

// One letter at a time: in a whole word a letter's case may depend on its neighbours, which are not typed yet.
std::u32string match_chars(std::string_view label) {
    std::u32string letters;
    for (std::size_t byte = 0; byte < label.size();) {
        std::size_t const length = core::text::character_at(label, byte).length;
        // Lower-casing one character can give several, or one of another length in bytes, so the
        // result is walked through separately from the label.
        std::string const lower = core::text::to_lower(label.substr(byte, length));
        for (std::size_t part = 0; part < lower.size();) {
            auto const letter = core::text::character_at(lower, part);
            letters += letter.value;
            part += letter.length;
        }
        byte += length;
    }
    return letters;
}

bool starts_word(std::u32string const& label, std::size_t place) {
    return place == 0 ||
           !(core::text::is_letter(label[place - 1]) || core::text::is_number(label[place - 1]));
}

} // namespace

std::vector<PaletteEntry> entries() {
    std::vector<PaletteEntry> all;
    for (auto const& spec : app_commands::all())
        for (auto const& candidate : candidates(spec)) {
            auto command = core::chat::schema::check_ui_action(spec, candidate.value);
            // Commands that are not complete with this value, or without any, are left out.
            if (!command) continue;
            std::string label(tr(spec.palette_key));
            if (candidate.value) label += fmt::format(" — {}", candidate.label);
            all.push_back({std::move(label), *std::move(command)});
        }
    return all;
}

// Example with the label "Cut clip": for "cu", c gives 1 + 3 at the start of a word and u gives 5
// right behind it, 9 in all. For "cc", the second c gives 1 + 3 - 3 for the gap of three, 5 in
// all. An empty query scores 0 and fits every label.
std::optional<std::int32_t> score(std::string_view label, std::string_view query) {
    std::u32string const letters = match_chars(label);
    std::u32string typed = match_chars(query);
    // Spaces typed between words are ignored; those in the label stay and count as gaps.
    std::erase_if(typed, core::text::is_space);
    std::int32_t sum = 0;
    std::size_t next = 0;
    for (std::size_t i = 0; i < typed.size(); i++) {
        // Takes the earliest place, which leaves the most label for the remaining letters. So if
        // one is not found, no other choice would have fitted either.
        std::size_t const place = letters.find(typed[i], next);
        if (place == letters.npos) return std::nullopt;
        std::size_t const gap = place - next;
        sum += i > 0 && gap == 0 ? 5 : 1;
        if (starts_word(letters, place)) sum += 3;
        // Capped at 3, so that a match far along a long label does not lose more and more.
        sum -= static_cast<std::int32_t>(std::min<std::size_t>(gap, 3));
        next = place + 1;
    }
    return sum;
}

std::vector<PaletteEntry> fuzzy_filter(std::vector<PaletteEntry> entries, std::string_view query) {
    std::vector<std::pair<std::int32_t, PaletteEntry>> scored;
    for (auto& entry : entries)
        if (auto const points = score(entry.label, query)) scored.emplace_back(*points, std::move(entry));
    // Stable, so that equal scores keep the order of entries(); with an empty query that is the
    // whole list unchanged.
    std::ranges::stable_sort(scored, std::ranges::greater(), [](auto const& one) { return one.first; });
    std::vector<PaletteEntry> found;
    for (auto& one : scored)
        found.push_back(std::move(one.second));
    return found;
}

} // namespace AiSelkwin::ui::palette
