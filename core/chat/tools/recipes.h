#pragma once

// Tested ffmpeg commands for common jobs. The model reads one before it writes a command of its own, which
// then goes the way of every command: a recipe never runs by itself.

#include "core/ffmpeg/catalog.h"

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::chat::tools {

struct Anything {};
struct Range {
    int minimum, maximum; // both allowed
};
struct Choices {
    std::vector<std::string_view> texts;
};
struct RecipeParam {
    std::string_view name; // {name} in the variants
    std::variant<Anything, Range, Choices> values;
    std::optional<std::string_view> fallback; // without one the parameter is required
    std::string_view description;
};

enum class Capability : std::uint8_t { Encoder, Filter, Muxer };
struct Requirement {
    Capability kind;
    std::string_view name;
};
struct RecipeVariant {
    std::vector<Requirement> requirements;
    std::string arguments; // with {placeholders}, and without the output
};

struct Recipe {
    std::string_view id;        // its category, a dot and a name: "audio.loudnorm"
    std::string_view extension; // the output's, without its dot; empty: as the loaded video's
    std::string_view title;
    std::vector<RecipeParam> parameters; // the last is the output's name
    std::vector<RecipeVariant> variants; // the best first
};

std::span<Recipe const> recipes();

// Per variant, what the installed ffmpeg lacks.
struct CannotRun {
    std::string_view id;
    std::vector<std::string> missing;
};
std::string text_of(Requirement const& requirement); // "encoder libx264"
std::string text_of(CannotRun const& error);

[[nodiscard]] std::expected<RecipeVariant const*, CannotRun>
select_variant(Recipe const& recipe, ffmpeg::catalog::Catalog const& catalog);

// The answer to the model that asked for a recipe, also when there is none of that name.
std::string render_recipe(std::string_view id, ffmpeg::catalog::Catalog const& catalog);

} // namespace aiselkwin_core::chat::tools
