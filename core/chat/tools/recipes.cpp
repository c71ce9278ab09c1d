/*
 * Answers a request for a recipe by id with text the model can act on: the output's ending, the
 * parameters, the variants and which of them the ffmpeg catalog can run. render_recipe looks the
 * id up in recipes(); a hit goes through select_variant, which tests the variants' requirements
 * against the catalog, and a miss gets the three ids nearest by edit distance. Nothing here starts
 * ffmpeg or keeps state. The variant pointer and the id in a refusal point into the recipe, which
 * must outlive them.
 */
#include "core/chat/tools/recipes.h"

#include "core/base/result.h"
#include "core/base/text.h"

#include <algorithm>
#include <array>
#include <fmt/ranges.h>

namespace aiselkwin_core::chat::tools {

namespace {

bool has(ffmpeg::catalog::Catalog const& catalog, Requirement const& requirement) {
    switch (requirement.kind) {
    case Capability::Encoder:
        return holds(catalog.encoders, requirement.name);
    case Capability::Filter:
        return holds(catalog.filters, requirement.name);
    case Capability::Muxer:
        // The last kind leaves the switch so that the function ends in a return. A new Capability
        // without a case of its own would be looked up among the muxers.
        break;
    }
    return holds(catalog.muxers, requirement.name);
}

// Joins the requirements that wanted picks, as in "encoder a + filter b". An empty result means
// that none was picked, since text_of never gives an empty text; select_variant relies on this.
template <class Wanted>
std::string texts_of(std::vector<Requirement> const& requirements, Wanted const& wanted) {
    std::vector<std::string> texts;
    for (Requirement const& requirement : requirements)
        if (wanted(requirement)) texts.push_back(text_of(requirement));
    return fmt::format("{}", fmt::join(texts, " + "));
}

std::string allowed_values(RecipeParam const& parameter) {
    return match(
        parameter.values, [](Anything) { return std::string(); },
        [](Range range) { return fmt::format(" ({} to {})", range.minimum, range.maximum); },
        [](Choices const& choices) { return fmt::format(" (one of {})", fmt::join(choices.texts, ", ")); });
}

// Splits into whole characters, so that the edit distance counts a changed letter of several bytes
// as one edit. The view shrinks from the front until character_at reports a length of zero.
std::u32string characters(std::string_view text) {
    std::u32string all;
    for (auto next = text::character_at(text, 0); next.length > 0; next = text::character_at(text, 0)) {
        all += next.value;
        text.remove_prefix(next.length);
    }
    return all;
}

// Levenshtein's.
std::size_t edit_distance(std::string_view a, std::string_view b) {
    auto const from = characters(a), to = characters(b);
    // One row stands for the whole table: before round i, row[j] is the distance from the first i
    // characters of a to the first j of b. It starts as 0, 1, 2 and so on, the insertions needed
    // from nothing.
    std::vector<std::size_t> row(to.size() + 1);
    for (std::size_t j = 0; j < row.size(); j++)
        row[j] = j;
    for (std::size_t i = 0; i < from.size(); i++) {
        // Keeps the upper-left cell, which the writes to the row would otherwise lose. From "ab"
        // to "b" the row goes [0, 1], [1, 1], [2, 1], so the distance is 1.
        std::size_t diagonal = std::exchange(row[0], i + 1);
        for (std::size_t j = 0; j < to.size(); j++) {
            std::size_t const replaced = diagonal + (from[i] != to[j]);
            diagonal = row[j + 1];
            row[j + 1] = std::min({replaced, row[j] + 1, row[j + 1] + 1});
        }
    }
    return row.back();
}

// The model wrote the id, and what it reads may speak through it: only a plain one is repeated.
bool is_plain(std::string_view id) {
    return !id.empty() && id.size() <= 48 && std::ranges::all_of(id, [](char c) {
        return text::is_ascii_letter(c) || text::is_ascii_digit(c) || c == '.' || c == '_' || c == '-';
    });
}

std::string no_such_recipe(std::string_view id) {
    std::vector<std::pair<std::size_t, std::string_view>> closest;
    for (Recipe const& recipe : recipes())
        closest.emplace_back(edit_distance(recipe.id, id), recipe.id);
    // Pairs sort by distance and then by id, so ties have a fixed order. There must be at least
    // three recipes, for begin() + 3 and for the three reads below.
    std::ranges::partial_sort(closest, closest.begin() + 3);
    return fmt::format("error: no recipe is named \"{}\": the closest recipes are {}, {}, {}",
                       is_plain(id) ? id : "(unreadable id)", closest[0].second, closest[1].second,
                       closest[2].second);
}

} // namespace

std::string text_of(Requirement const& requirement) {
    // Indexed by the enum's value, so the order must stay that of Capability.
    static constexpr std::array<std::string_view, 3> kinds{"encoder", "filter", "muxer"};
    return fmt::format("{} {}", kinds[static_cast<std::size_t>(requirement.kind)], requirement.name);
}

std::string text_of(CannotRun const& error) {
    return fmt::format("the installed ffmpeg cannot run the recipe '{}': it lacks {}", error.id,
                       fmt::join(error.missing, " / "));
}

std::expected<RecipeVariant const*, CannotRun> select_variant(Recipe const& recipe,
                                                              ffmpeg::catalog::Catalog const& catalog) {
    CannotRun refusal{recipe.id, {}};
    // The first variant with nothing missing wins, hence the best-first order. If none does,
    // refusal.missing holds one text per variant, in the same order.
    for (RecipeVariant const& variant : recipe.variants) {
        auto missing = texts_of(variant.requirements,
                                [&](Requirement const& requirement) { return !has(catalog, requirement); });
        if (missing.empty()) return &variant;
        refusal.missing.push_back(std::move(missing));
    }
    return std::unexpected(std::move(refusal));
}

std::string render_recipe(std::string_view id, ffmpeg::catalog::Catalog const& catalog) {
    auto const found = std::ranges::find(recipes(), id, &Recipe::id);
    if (found == recipes().end()) return no_such_recipe(id);
    Recipe const& recipe = *found;

    auto const ending = recipe.extension.empty() ? ".mp4 or .mov if the loaded video does, else in .mkv"
                                                 : fmt::format(".{}", recipe.extension);
    // The id equals recipe.id here, so the part before its dot is the category: "audio" for
    // "audio.loudnorm".
    std::string answer = fmt::format("{} — {}\nCategory: {}\nOutput: a file ending in {}\nParameters:\n", id,
                                     recipe.title, id.substr(0, id.find('.')), ending);
    for (RecipeParam const& parameter : recipe.parameters)
        answer += fmt::format(
            "  {} ({}): {}{}\n", parameter.name,
            parameter.fallback ? fmt::format("optional, default \"{}\"", *parameter.fallback) : "required",
            parameter.description, allowed_values(parameter));

    answer +=
        "Variants, as arguments without the output; the loaded video's -i only where {video} is written:\n";
    if (std::ranges::any_of(recipe.variants, [](RecipeVariant const& variant) {
            return variant.arguments.find("{video}") != std::string::npos;
        }))
        answer += "  {video} is the loaded video's file name, written between double quotes (-i \"my "
                  "video.mkv\").\n";
    auto const chosen = select_variant(recipe, catalog);
    // Compared by address, which works because select_variant went over the same vector by
    // reference. Only the chosen variant is marked available: a later one that could run as well
    // still lists all its requirements.
    for (RecipeVariant const& variant : recipe.variants)
        answer += fmt::format(
            "  {}: {}\n",
            chosen && *chosen == &variant
                ? "available now"
                : "needs " + texts_of(variant.requirements, [](Requirement const&) { return true; }),
            variant.arguments);
    if (!chosen) answer += "error: " + text_of(chosen.error()) + "\n";
    return answer + "Write these arguments in an ffmpeg action, every {name} replaced by its value and the "
                    "output named "
                    "after the source.\n";
}

} // namespace aiselkwin_core::chat::tools
