/*
 * Repairs settings field by field and holds the rules for preset names and language codes.
 * normalise() works on the object it is given: a bad value gives way to its default, and a bad
 * optional value is emptied. Presets have their rules in check_preset_name() and upsert_preset();
 * normalise() rebuilds the list through the same two functions, so presets from a file and presets
 * added later meet the same limits. Nothing is kept between calls.
 */
#include "core/settings.h"

#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/i18n.h"
#include "core/whisper_models.h"

#include <algorithm>
#include <chrono>
#include <initializer_list>

namespace aiselkwin_core::settings {

namespace {

constexpr log::Logger logger{"aiselkwin_core::settings"};

constexpr std::size_t longest_preset_name = 40;

bool is_blank(std::string_view text) {
    return text::trim(text).empty();
}

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> known) {
    return std::ranges::find(known, text) != known.end();
}

// The lengths come first so that "2026-1-31" is refused, although its numbers would do. ok() then
// refuses days the calendar lacks, such as 2026-02-30.
bool is_date(std::string_view text) {
    auto const parts = text::split(text, '-');
    if (parts.size() != 3 || parts[0].size() != 4 || parts[1].size() != 2 || parts[2].size() != 2)
        return false;
    auto const year = numbers::parse<unsigned>(parts[0]);
    auto const month = numbers::parse<unsigned>(parts[1]);
    auto const day = numbers::parse<unsigned>(parts[2]);
    return year && month && day &&
           std::chrono::year_month_day(std::chrono::year(static_cast<int>(*year)), std::chrono::month(*month),
                                       std::chrono::day(*day))
               .ok();
}

template <class Number> bool is_within(Number value, Number lowest, Number highest) {
    return value >= lowest && value <= highest;
}

// Both ends belong to the range, and one bad coordinate drops the whole position: with 16384 as
// the limit, x = -16384 stays, while y = 16385 empties it.
void drop_position_outside(std::optional<WindowPosition>& position, int farthest) {
    if (position &&
        !(is_within(position->x, -farthest, farthest) && is_within(position->y, -farthest, farthest)))
        position.reset();
}

void normalise_transcription(Settings& settings) {
    if (!whisper::find_model(settings.whisper_model_name)) {
        logger.warn("settings: the chosen Whisper model is not in the catalogue, the default model is used");
        settings.whisper_model_name = default_settings().whisper_model_name;
    }
    // The trimmed name is what stays: " groq " becomes "groq". Any other name empties the field
    // instead of falling back to a default, because the user agreed to one provider only.
    if (auto& provider = settings.cloud_transcribe_provider) {
        provider = std::string(text::trim(*provider));
        if (!is_one_of(*provider, {"groq", "openai"})) {
            logger.warn("settings: the consented transcription provider has no audio endpoint, the consent "
                        "is dropped");
            provider.reset();
        }
    }
    if (auto& language = settings.transcribe_language) {
        // An empty field stands for detection, so "auto" and an invalid code both end there, while
        // " EN " becomes "en".
        auto choice = normalise_language_code(*language);
        auto* const code = std::get_if<LanguageCode>(&choice);
        language = code ? std::optional(std::move(code->text)) : std::nullopt;
    }
}

// Collects the presets in a scratch Settings, so that names are trimmed and equal ones merge. "a",
// "b" and then " a " give two presets: "a" in first place with the last command, then "b".
std::vector<Preset> usable_presets(std::vector<Preset> const& presets) {
    Settings result;
    for (auto const& preset : presets) {
        if (!check_preset_name(preset.name))
            logger.warn("settings: a preset with an unusable name was ignored");
        else if (!upsert_preset(result, preset.name, preset.command))
            logger.warn("settings: a preset with an empty command was ignored");
    }
    return std::move(result.presets);
}

} // namespace

Settings default_settings() {
    return {};
}

void normalise(Settings& settings) {
    auto const defaults = default_settings();
    if (std::ranges::count(i18n::languages, settings.language, &i18n::Language::code) == 0)
        settings.language = defaults.language;
    if (!is_one_of(settings.theme, {"light", "dark", "auto"})) settings.theme = defaults.theme;
    if (is_blank(settings.active_provider)) settings.active_provider = defaults.active_provider;
    // The field's type holds up to 255, so 101 to 255 can arrive here. They become the default 80,
    // not 100.
    if (settings.volume > 100) settings.volume = defaults.volume;
    if (settings.max_ffmpeg_retries > 10) settings.max_ffmpeg_retries = defaults.max_ffmpeg_retries;
    normalise_transcription(settings);
    if (settings.update_last_checked && !is_date(text::trim(*settings.update_last_checked)))
        settings.update_last_checked.reset();
    if (settings.update_dismissed_version && is_blank(*settings.update_dismissed_version))
        settings.update_dismissed_version.reset();
    // Width and height stand or fall together: a zero on one side drops the whole size.
    if (auto const& size = settings.window_size;
        size && !(is_within(size->width, 1u, 16384u) && is_within(size->height, 1u, 16384u)))
        settings.window_size.reset();
    drop_position_outside(settings.window_position, 16384);
    drop_position_outside(settings.window_position_px, 32767);
    if (settings.last_video && settings.last_video->path.empty()) settings.last_video.reset();
    settings.presets = usable_presets(settings.presets);
}

std::optional<std::string> check_preset_name(std::string_view name) {
    name = text::trim(name);
    // The limit is in characters after trimming, not in bytes: 40 letters of two bytes each still
    // fit.
    if (name.empty() || text::count_characters(name) > longest_preset_name) return std::nullopt;
    for (std::size_t byte = 0; byte < name.size();) {
        auto const c = text::character_at(name, byte);
        // U+2028 and U+2029 separate lines and paragraphs, but Unicode does not class them as
        // control characters, so they are named on their own.
        if (text::is_control(c.value) || c.value == 0x2028 || c.value == 0x2029) return std::nullopt;
        byte += c.length;
    }
    return std::string(name);
}

bool upsert_preset(Settings& settings, std::string_view name, std::string_view command) {
    auto const usable = check_preset_name(name);
    if (!usable || is_blank(command)) return false;
    // The search uses the trimmed name and compares exactly, so "Cut" and "cut" are two presets.
    // The command is stored as given, with any blanks around it.
    auto const same = std::ranges::find(settings.presets, *usable, &Preset::name);
    if (same == settings.presets.end())
        settings.presets.push_back({.name = *usable, .command = std::string(command)});
    else
        same->command = command;
    return true;
}

LanguageChoice normalise_language_code(std::string_view code) {
    auto lower = text::ascii_lower(text::trim(code));
    if (lower == "auto") return AutomaticLanguage{};
    // Only the form counts: "EN" and "xx" pass, "en-US" and "english" do not. "auto" has to be
    // caught before this, as its four letters would be invalid here.
    bool const is_code =
        is_within<std::size_t>(lower.size(), 2, 3) && std::ranges::all_of(lower, text::is_ascii_letter);
    if (!is_code) return InvalidLanguage{};
    return LanguageCode{std::move(lower)};
}

} // namespace aiselkwin_core::settings
