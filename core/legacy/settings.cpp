/*
 * Maps an old config.json onto the present settings and saves the result as the new settings file.
 * map_old_settings starts from the defaults and replaces a field only when the old value passes
 * its reader, so that a bad value costs no more than its own setting. import_on_first_start works
 * only where no settings file exists, while reimport_settings replaces an existing one and first
 * rescues what Kept holds. Both use import_settings for the steps that follow the mapping. A
 * failed save is logged, and the imported settings are returned all the same.
 */
#include "core/legacy/settings.h"

#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/providers/catalog.h"

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::legacy {

namespace {

using settings::Settings;

constexpr log::Logger logger{"aiselkwin_core::legacy"};
constexpr char const* old_file_name = "config.json";

// What is no JSON has no members, and every setting then keeps its default.
Json parse_leniently(std::string_view file) {
    return json::parse(text::without_byte_order_mark(file), json::DuplicateKeys::LastWins).value_or(Json());
}

// Gives the first member whose name matches apart from ASCII case, or null, which the readers
// below take as "not set". The pointer leads into the object and must not outlive it.
Json const* old_member(Json const& object, std::string_view name) {
    if (!object.is_object()) return nullptr;
    for (auto const& [key, value] : object.items())
        if (text::equal_ignoring_ascii_case(key, name)) return &value;
    return nullptr;
}

std::optional<std::string> trimmed_text(Json const* value) {
    auto const text = json::as_text(value);
    if (!text) return std::nullopt;
    std::string trimmed(text::trim(*text));
    return trimmed.empty() ? std::nullopt : std::optional(std::move(trimmed));
}

// The older edition wrote a provider as its name or as its number.
std::optional<std::string> provider_id(std::string_view value) {
    // "+3" and "3" are both looked up as the number 3, anything that is not all digits as an id.
    // An entry without an old index is skipped first, so it is not found by its id either.
    value = text::trim(value);
    auto const digits = value.substr(value.starts_with('+') ? 1 : 0);
    bool const is_number = !digits.empty() && std::ranges::all_of(digits, text::is_ascii_digit);
    auto const number = numbers::parse<unsigned>(digits);
    for (auto const& entry : providers::catalog::entries()) {
        if (!entry.legacy_index) continue;
        if (is_number ? number == entry.legacy_index : text::equal_ignoring_ascii_case(value, entry.id))
            return std::string(entry.id);
    }
    return std::nullopt;
}

std::optional<std::string> active_provider(Json const* value) {
    // A JSON number is written out as digits, so that 2 and "2" take the same way through
    // provider_id.
    if (auto const number = json::as_unsigned(value)) return provider_id(std::to_string(*number));
    auto const name = json::as_text(value);
    return name ? provider_id(*name) : std::nullopt;
}

// Anything but an object keeps the default. An object replaces the whole map, even when none of
// its members is usable.
std::optional<std::map<std::string, std::string>> provider_models(Json const* value) {
    if (!value || !value->is_object()) return std::nullopt;
    std::map<std::string, std::string> models;
    for (auto const& [key, each] : value->items()) {
        auto const provider = provider_id(key);
        auto model = trimmed_text(&each);
        // Two keys can mean the same provider, one by number and one by name; the later one then
        // wins.
        if (provider && model) models.insert_or_assign(*provider, *std::move(model));
    }
    return models;
}

std::optional<std::uint8_t> volume(Json const* value) {
    auto const number = json::as_number(value);
    // The sign is checked before rounding, so -0.3 is refused and does not become 0. The upper
    // limit is checked after it: 100.4 becomes 100, while 100.5 rounds to 101 and is refused.
    if (!number || *number < 0) return std::nullopt;
    double const rounded = std::round(*number);
    return rounded <= 100 ? std::optional(static_cast<std::uint8_t>(rounded)) : std::nullopt;
}

std::optional<std::string> model_name(Json const* value) {
    auto name = trimmed_text(value);
    // With a separator of either kind it would be a path and not a name.
    return name && name->find_first_of("/\\") == std::string::npos ? name : std::nullopt;
}

std::optional<std::string> web_address(Json const* value) {
    auto address = trimmed_text(value);
    if (!address) return std::nullopt;
    auto const lower = text::ascii_lower(*address);
    std::size_t const scheme = lower.starts_with("http://") ? 7 : lower.starts_with("https://") ? 8 : 0;
    if (scheme == 0 || address->size() == scheme || (*address)[scheme] == '/') return std::nullopt;
    // Goes by characters and not by bytes, because white space outside ASCII takes more than one
    // byte.
    for (std::size_t byte = 0; byte < address->size();) {
        auto const c = text::character_at(*address, byte);
        if (text::is_space(c.value)) return std::nullopt;
        byte += c.length;
    }
    return address;
}

std::optional<fs::path> absolute_folder(Json const* value) {
    // A missing value becomes an empty path, which is not absolute and so gives nothing. Whether
    // the folder exists is asked later, by drop_missing_folder.
    fs::path const path = trimmed_text(value).value_or("");
    return path.is_absolute() ? std::optional(path) : std::nullopt;
}

std::optional<std::uint8_t> retries(Json const* value) {
    auto const number = json::as_unsigned(value);
    // 255 is the most that the field can hold; 256 would turn into 0 in the cast.
    return number && *number <= 255 ? std::optional(static_cast<std::uint8_t>(*number)) : std::nullopt;
}

// What is found replaces the default.
template <class Value, class Field> void take(std::optional<Value> found, Field& field) {
    if (found) field = *std::move(found);
}

void drop_missing_folder(std::optional<fs::path>& folder) {
    // With an error code the check does not throw, and a folder that cannot be looked at counts as
    // missing.
    std::error_code error;
    if (folder && !fs::is_directory(*folder, error)) folder.reset();
}

std::optional<std::string> read_old_file(fs::path const& path) {
    auto file = files::read_file(path);
    if (file) {
        logger.info("settings of the .NET version imported from {}", path_parts::display(path));
        return *std::move(file);
    }
    // A missing file is normal while the folders are searched, so only other errors are worth a
    // warning.
    if (file.error().code != ENOENT)
        logger.warn("settings of the .NET version at {} not readable ({}), not imported",
                    path_parts::display(path), file.error().text());
    return std::nullopt;
}

// What a new import does not take away.
struct Kept {
    std::vector<settings::Preset> presets;
    bool onboarding_seen = false;
    bool legacy_keys_imported = false;
};

Kept kept_values(Json const& current) {
    Kept kept;
    // Presets are read one by one, so one that cannot be read is left out without costing the
    // others.
    if (auto const* const presets = json::member(current, "presets"); presets && presets->is_array())
        for (auto const& each : *presets)
            if (auto preset = settings::read_preset(each)) kept.presets.push_back(*std::move(preset));
    kept.onboarding_seen = json::as_boolean(json::member(current, "onboarding_seen")).value_or(false);
    kept.legacy_keys_imported =
        json::as_boolean(json::member(current, "legacy_keys_imported")).value_or(false);
    return kept;
}

Settings import_settings(std::string_view old_file, Kept kept) {
    auto result = map_old_settings(old_file);
    drop_missing_folder(result.ffmpeg_folder);
    drop_missing_folder(result.whisper_folder);
    result.presets = std::move(kept.presets);
    result.onboarding_seen = kept.onboarding_seen;
    result.legacy_keys_imported = kept.legacy_keys_imported;
    // map_old_settings has normalised already, but the folders, presets and flags were changed
    // after that.
    settings::normalise(result);
    return result;
}

void save_imported(Settings const& imported, fs::path const& settings_file) {
    auto const saved = settings::save(imported, settings_file);
    if (!saved)
        logger.warn("imported settings not written to {} ({})", path_parts::display(settings_file),
                    saved.error().text());
}

} // namespace

Settings map_old_settings(std::string_view old_file) {
    auto const old = parse_leniently(old_file);
    auto result = settings::default_settings();
    take(json::as_text(old_member(old, "Language")), result.language);
    take(active_provider(old_member(old, "ActiveProvider")), result.active_provider);
    take(provider_models(old_member(old, "ProviderModels")), result.provider_models);
    take(trimmed_text(old_member(old, "LastBrowsedPath")), result.last_browsed_path);
    take(volume(old_member(old, "Volume")), result.volume);
    take(model_name(old_member(old, "WhisperModelName")), result.whisper_model_name);
    take(web_address(old_member(old, "OllamaBaseUrl")), result.ollama_base_url);
    take(absolute_folder(old_member(old, "FfmpegBinaryFolder")), result.ffmpeg_folder);
    take(absolute_folder(old_member(old, "WhisperModelFolder")), result.whisper_folder);
    take(retries(old_member(old, "MaxFfmpegRetries")), result.max_ffmpeg_retries);
    // Set even if the old file held nothing usable, and even if it was no JSON at all.
    result.legacy_imported = true;
    settings::normalise(result);
    return result;
}

std::optional<Settings> import_on_first_start(fs::path const& settings_file,
                                              std::span<fs::path const> folders) {
    // Also a link that leads nowhere, or a folder that may not be looked into, is somebody's settings.
    std::error_code error;
    // symlink_status looks at the link itself, and a failed look gives another type than
    // not_found, so both cases stop the import.
    if (fs::symlink_status(settings_file, error).type() != fs::file_type::not_found) return std::nullopt;
    for (auto const& folder : folders) {
        auto const old_file = read_old_file(folder / old_file_name);
        if (!old_file) continue;
        // The empty Kept means no presets and both flags false, as there are no present settings
        // to keep anything from.
        auto imported = import_settings(*old_file, {});
        save_imported(imported, settings_file);
        return imported;
    }
    return std::nullopt;
}

std::optional<Settings> reimport_settings(fs::path const& old_file, fs::path const& settings_file) {
    // Read before the present settings are touched: if this fails, they stay as they are.
    auto const old = read_old_file(old_file);
    if (!old) return std::nullopt;

    // A file that cannot be used may still hold presets that somebody wants back: it is never overwritten.
    Kept kept;
    bool may_save = true;
    auto const current = files::read_file(settings_file);
    // A file that was not read becomes an error like one that does not parse; the branches below
    // tell them apart by looking at current.
    auto const parsed =
        current ? json::parse(text::without_byte_order_mark(*current), json::DuplicateKeys::LastWins)
                : std::unexpected(json::ParseError{});
    // A file that parses hands over its presets and flags and may be overwritten. A missing one
    // has nothing to keep and may be created. Any other is written over only if it could be set
    // aside under another name; if not, the import is returned without being saved.
    if (parsed)
        kept = kept_values(*parsed);
    else if (current || current.error().code != ENOENT)
        may_save = settings::set_aside_corrupt(settings_file).kept_as.has_value();

    auto imported = import_settings(*old, std::move(kept));
    if (may_save) save_imported(imported, settings_file);
    return imported;
}

std::optional<fs::path> find_old_config(std::span<fs::path const> folders) {
    for (auto const& folder : folders) {
        std::error_code error;
        // Only asks whether the file is there. Reading it can still fail, and reimport_settings
        // then gives none.
        if (auto path = folder / old_file_name; fs::is_regular_file(path, error)) return path;
    }
    return std::nullopt;
}

} // namespace aiselkwin_core::legacy
