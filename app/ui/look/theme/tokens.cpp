/*
 * Reads theme palettes out of the design token JSON that is built into the program. The tree is
 * parsed once, and a palette is filled by walking a table that ties each JSON path to a palette
 * field, with the theme's name as the last step of the path. The two named palettes share that
 * tree and are built on first use, then kept for the rest of the run, so references to them stay
 * valid. A missing or malformed token throws std::logic_error instead of leaving a field at a
 * default.
 */
#include "app/ui/look/theme.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "gui_assets_files.h"

#include <cmath>
#include <fmt/format.h>
#include <nlohmann/json.hpp>
#include <stdexcept>
#include <variant>

namespace AiSelkwin::ui::theme {

namespace json = aiselkwin_core::json;
namespace numbers = aiselkwin_core::numbers;
namespace text = aiselkwin_core::text;

namespace {

// Ties one token to the palette field it fills. Section and key are the first two steps of the
// path in the JSON; the theme comes from the caller, so one row serves every theme.
struct Entry {
    char const* section;
    char const* key;
    // The type held here also picks the parser: a Colour member is read as colour text, a float
    // member as a number.
    std::variant<Colour ThemePalette::*, float ThemePalette::*> field;
};

// Keys must match the JSON letter for letter, including the mix of hyphens and underscores. Each
// row is required of each theme that is loaded, so a row added here needs a value for both pearl
// and graphite. The order of rows only decides which missing token is reported first. A float row
// has to be in "relief", since its parser looks there whatever section the row names.
constexpr Entry entries[] = {
    {"colors", "bg", &ThemePalette::bg},
    {"gradients", "bg-top", &ThemePalette::bg_top},
    {"gradients", "bg-bottom", &ThemePalette::bg_bottom},
    {"colors", "panel", &ThemePalette::panel},
    {"gradients", "panel-top", &ThemePalette::panel_top},
    {"gradients", "panel-bottom", &ThemePalette::panel_bottom},
    {"colors", "panel-raised", &ThemePalette::panel_raised},
    {"gradients", "panel-raised-top", &ThemePalette::panel_raised_top},
    {"gradients", "panel-raised-bottom", &ThemePalette::panel_raised_bottom},
    {"colors", "panel-raised-hover", &ThemePalette::panel_raised_hover},
    {"gradients", "panel-raised-hover-top", &ThemePalette::panel_raised_hover_top},
    {"gradients", "panel-raised-hover-bottom", &ThemePalette::panel_raised_hover_bottom},
    {"colors", "shade", &ThemePalette::shade},
    {"colors", "glow", &ThemePalette::glow},
    {"colors", "contact", &ThemePalette::contact},
    {"colors", "lip", &ThemePalette::lip},
    {"colors", "rim", &ThemePalette::rim},
    {"colors", "brand-shade", &ThemePalette::brand_shade},
    {"colors", "inset-shade", &ThemePalette::inset_shade},
    {"colors", "inset-light", &ThemePalette::inset_light},
    {"colors", "engrave", &ThemePalette::engrave},
    {"relief", "engrave_dy", &ThemePalette::engrave_dy},
    {"relief", "sheen", &ThemePalette::sheen},
    {"relief", "dusk", &ThemePalette::dusk},
    {"colors", "well", &ThemePalette::well},
    {"gradients", "well-top", &ThemePalette::well_top},
    {"gradients", "well-bottom", &ThemePalette::well_bottom},
    {"gradients", "screen-top", &ThemePalette::screen_top},
    {"gradients", "screen-bottom", &ThemePalette::screen_bottom},
    {"colors", "line", &ThemePalette::line},
    {"colors", "ink-1", &ThemePalette::ink_1},
    {"colors", "ink-2", &ThemePalette::ink_2},
    {"colors", "ink-3", &ThemePalette::ink_3},
    {"colors", "brand", &ThemePalette::brand},
    {"colors", "brand-strong", &ThemePalette::brand_strong},
    {"colors", "brand-hover", &ThemePalette::brand_hover},
    {"colors", "brand-pressed", &ThemePalette::brand_pressed},
    {"colors", "on-brand", &ThemePalette::on_brand},
    {"colors", "control-on", &ThemePalette::control_on},
    {"gradients", "control-on-top", &ThemePalette::control_on_top},
    {"gradients", "control-on-bottom", &ThemePalette::control_on_bottom},
    {"gradients", "control-on-hollow-bottom", &ThemePalette::control_on_hollow_bottom},
    {"colors", "on-control", &ThemePalette::on_control},
    {"colors", "on-edge", &ThemePalette::on_edge},
    {"colors", "track-edge", &ThemePalette::track_edge},
    {"colors", "brand-ink", &ThemePalette::brand_ink},
    {"colors", "screen-ink", &ThemePalette::screen_ink},
    {"colors", "focus-ring", &ThemePalette::focus_ring},
    {"colors", "info", &ThemePalette::info},
    {"colors", "info-soft", &ThemePalette::info_soft},
    {"gradients", "info-soft-top", &ThemePalette::info_soft_top},
    {"gradients", "info-soft-bottom", &ThemePalette::info_soft_bottom},
    {"colors", "danger", &ThemePalette::danger},
    {"colors", "danger-soft", &ThemePalette::danger_soft},
    {"gradients", "danger-soft-top", &ThemePalette::danger_soft_top},
    {"gradients", "danger-soft-bottom", &ThemePalette::danger_soft_bottom},
    {"colors", "danger-soft-hover", &ThemePalette::danger_soft_hover},
    {"gradients", "danger-soft-hover-top", &ThemePalette::danger_soft_hover_top},
    {"gradients", "danger-soft-hover-bottom", &ThemePalette::danger_soft_hover_bottom},
    {"colors", "success", &ThemePalette::success},
    {"colors", "success-soft", &ThemePalette::success_soft},
    {"gradients", "success-soft-top", &ThemePalette::success_soft_top},
    {"gradients", "success-soft-bottom", &ThemePalette::success_soft_bottom},
    {"colors", "success-soft-hover", &ThemePalette::success_soft_hover},
    {"gradients", "success-soft-hover-top", &ThemePalette::success_soft_hover_top},
    {"gradients", "success-soft-hover-bottom", &ThemePalette::success_soft_hover_bottom},
    {"colors", "gauge-edge", &ThemePalette::gauge_edge},
    {"colors", "trough-top", &ThemePalette::trough_top},
    {"colors", "trough-bottom", &ThemePalette::trough_bottom},
    {"colors", "water-top", &ThemePalette::water_top},
    {"colors", "water-bottom", &ThemePalette::water_bottom},
    {"colors", "gauge-halo", &ThemePalette::gauge_halo},
};

// Takes the digits after the '#': six are red, green, blue, and eight add alpha at the end. Other
// lengths give no colour, so the three-digit short form is refused even though it is a valid
// number.
std::optional<Colour> colour_from_digits(std::string_view digits) {
    auto const value = numbers::parse<std::uint32_t>(digits, 16);
    if (!value) return std::nullopt;
    // The cast keeps the low eight bits, so no mask is needed. For "336699cc", a shift by 24 gives
    // 0x33 and a shift by 0 gives 0xcc.
    auto const byte = [&](int shift) { return static_cast<std::uint8_t>(*value >> shift); };
    // Without an alpha pair, red sits one byte lower in the number, hence the smaller shifts, and
    // the colour is opaque.
    if (digits.size() == 6) return Colour::straight(byte(16), byte(8), byte(0), 255);
    if (digits.size() == 8) return Colour::straight(byte(24), byte(16), byte(8), byte(0));
    return std::nullopt;
}

// Takes what stands between the brackets of rgba(): three whole numbers that fit a byte, then
// alpha as a fraction from 0 to 1.
std::optional<Colour> colour_from_parts(std::string_view list) {
    auto parts = text::split(list, ',');
    if (parts.size() != 4) return std::nullopt;
    for (auto& part : parts) {
        part = text::trim(part);
        // Drops a single plus sign, after the trimming so that one behind a space is found too.
        if (part.starts_with('+')) part.remove_prefix(1);
    }
    auto const red = numbers::parse<std::uint8_t>(parts[0]);
    auto const green = numbers::parse<std::uint8_t>(parts[1]);
    auto const blue = numbers::parse<std::uint8_t>(parts[2]);
    auto const alpha = numbers::parse<double>(parts[3]);
    // The range test is written as a negation so that NaN, which fails both comparisons, is
    // refused as well. It must come before the conversion below, where a larger alpha would not
    // fit the byte.
    if (!red || !green || !blue || !alpha || !(*alpha >= 0 && *alpha <= 1)) return std::nullopt;
    // Rounds to the nearest step: 0.5 * 255 is 127.5 and becomes 128, where a bare cast would give
    // 127.
    return Colour::straight(*red, *green, *blue, static_cast<std::uint8_t>(std::lround(*alpha * 255)));
}

// The theme is the innermost level, as in colors → bg → pearl, so the values of one token for all
// themes lie side by side.
DesignTokens const* find(DesignTokens const& tokens, std::string_view section, std::string_view key,
                         std::string_view theme) {
    return json::member(json::member(json::member(tokens, section), key), theme);
}

// Keeps two failures apart: no text at that path, and text that is no colour. Both messages name
// the full path, and the second quotes the text.
Colour parse_colour(DesignTokens const& tokens, std::string_view section, std::string_view key,
                    std::string_view theme) {
    auto const written = json::as_text(find(tokens, section, key, theme));
    if (!written) throw std::logic_error(fmt::format("tokens.json: no {}.{}.{}", section, key, theme));
    auto const colour = colour_from_text(*written);
    if (!colour)
        throw std::logic_error(
            fmt::format("tokens.json: {}.{}.{} is not a colour: « {} »", section, key, theme, *written));
    return *colour;
}

// Relief values are plain numbers, read at the tree's precision and narrowed to the palette's
// float.
float parse_relief(DesignTokens const& tokens, std::string_view key, std::string_view theme) {
    auto const number = json::as_number(find(tokens, "relief", key, theme));
    if (!number) throw std::logic_error(fmt::format("tokens.json: no relief.{}.{}", key, theme));
    return static_cast<float>(*number);
}

} // namespace

// Accepts '#' with hex digits, or "rgba(...)" in lower case with no space before the bracket or
// around the whole. "rgba(10, 20, 30, 0.5)" passes "10, 20, 30, 0.5" on and yields alpha 128.
std::optional<Colour> colour_from_text(std::string_view written) {
    if (written.starts_with('#')) return colour_from_digits(written.substr(1));
    constexpr std::string_view opening = "rgba(";
    if (!written.starts_with(opening) || !written.ends_with(')')) return std::nullopt;
    written.remove_prefix(opening.size());
    written.remove_suffix(1);
    return colour_from_parts(written);
}

// A theme name that the JSON lacks throws at the first row, so no half-filled palette is ever
// returned.
ThemePalette palette_from_tokens(DesignTokens const& tokens, std::string_view theme) {
    ThemePalette palette;
    for (auto const& [section, key, field] : entries) {
        // `colour` points to a pointer to member, so one star fetches that and `.*` applies it to
        // the palette.
        if (auto const* colour = std::get_if<Colour ThemePalette::*>(&field))
            palette.** colour = parse_colour(tokens, section, key, theme);
        else
            palette.*std::get<float ThemePalette::*>(field) = parse_relief(tokens, key, theme);
    }
    return palette;
}

// The first caller pays for the parsing. If it throws, the static stays unset and the next call
// tries again.
DesignTokens const& tokens() {
    static DesignTokens const tree = [] {
        auto const file = gui_assets::tokens_json();
        // The asset is raw bytes, so its length is passed along rather than relying on a closing
        // zero.
        auto parsed = json::parse({reinterpret_cast<char const*>(file.data()), file.size()});
        if (!parsed) throw std::logic_error("assets/design/tokens.json parses: " + parsed.error().detail);
        // Moves the tree out of the parse result; returning `*parsed` as it is would copy all of
        // it.
        return std::move(*parsed);
    }();
    return tree;
}

ThemePalette const& pearl() {
    static ThemePalette const palette = palette_from_tokens(tokens(), "pearl");
    return palette;
}

ThemePalette const& graphite() {
    static ThemePalette const palette = palette_from_tokens(tokens(), "graphite");
    return palette;
}

} // namespace AiSelkwin::ui::theme
