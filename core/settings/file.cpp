/*
 * Turns Settings into JSON text and back, and moves a file that cannot be used out of the way.
 * Each record has one table of keys, for_each_field; Reader, Writer and has_key() walk it with a
 * visitor, so a new field of a known type needs one new line there. load() reads, parses and then
 * normalises; every failure but a missing file goes through set_aside_corrupt() and yields the
 * defaults. save() writes a cleaned copy and does not ask whether an unusable file is still in
 * place, so the caller has to know that from load().
 */
#include "core/base/local_time.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/paths.h"
#include "core/settings.h"

#include <algorithm>
#include <cerrno>
#include <nlohmann/json.hpp>
#include <type_traits>

namespace aiselkwin_core::settings {

namespace {

constexpr log::Logger logger{"aiselkwin_core::settings"};

// Some fields came later than the first files; they are written only where they say something.
enum class Written { Always, UnlessDefault };

// The keys of the file in their order. Reading, writing and the list of known keys all come from here.
template <class Visit> void for_each_field(std::type_identity<Settings>, Visit const& visit) {
    // Reader matches the values of an array by place, so a key that is moved or put in between
    // would shift all values after it. A new key belongs at the end.
    visit("language", &Settings::language, Written::Always);
    visit("theme", &Settings::theme, Written::Always);
    visit("active_provider", &Settings::active_provider, Written::Always);
    visit("provider_models", &Settings::provider_models, Written::Always);
    visit("last_browsed_path", &Settings::last_browsed_path, Written::Always);
    visit("volume", &Settings::volume, Written::Always);
    visit("whisper_model_name", &Settings::whisper_model_name, Written::Always);
    visit("ollama_base_url", &Settings::ollama_base_url, Written::Always);
    visit("ffmpeg_folder", &Settings::ffmpeg_folder, Written::Always);
    visit("whisper_folder", &Settings::whisper_folder, Written::Always);
    visit("transcribe_language", &Settings::transcribe_language, Written::Always);
    visit("cloud_transcribe_provider", &Settings::cloud_transcribe_provider, Written::UnlessDefault);
    visit("max_ffmpeg_retries", &Settings::max_ffmpeg_retries, Written::Always);
    visit("legacy_imported", &Settings::legacy_imported, Written::Always);
    visit("legacy_keys_imported", &Settings::legacy_keys_imported, Written::Always);
    visit("onboarding_seen", &Settings::onboarding_seen, Written::UnlessDefault);
    visit("update_dismissed_version", &Settings::update_dismissed_version, Written::Always);
    visit("update_last_checked", &Settings::update_last_checked, Written::Always);
    visit("window_size", &Settings::window_size, Written::Always);
    visit("window_position", &Settings::window_position, Written::Always);
    visit("window_position_px", &Settings::window_position_px, Written::UnlessDefault);
    visit("reopen_last_video", &Settings::reopen_last_video, Written::UnlessDefault);
    visit("last_video", &Settings::last_video, Written::UnlessDefault);
    visit("presets", &Settings::presets, Written::UnlessDefault);
}

// Reader wants both keys here: a last_video with a path but no position_ms makes the whole file
// unusable.
template <class Visit> void for_each_field(std::type_identity<LastVideo>, Visit const& visit) {
    visit("path", &LastVideo::path, Written::Always);
    visit("position_ms", &LastVideo::position_ms, Written::Always);
}

template <class Visit> void for_each_field(std::type_identity<Preset>, Visit const& visit) {
    visit("name", &Preset::name, Written::Always);
    visit("command", &Preset::command, Written::Always);
}

template <class Record> bool has_key(std::string_view key) {
    // The visitor cannot stop the walk, so a hit is gathered over all keys instead of being
    // returned at once.
    bool found = false;
    for_each_field(std::type_identity<Record>(),
                   [&](std::string_view each, auto, Written) { found |= each == key; });
    return found;
}

// Takes JSON values into fields; false when a value has another form than its field's.
class Reader {
public:
    // The values may also stand in an array, in the order of the keys. What is missing keeps its default,
    // unless the record must be complete.
    template <class Record> bool read_record(Json const& value, Record& record, bool complete) {
        if (!value.is_object() && !value.is_array()) return false;
        std::size_t count = 0;
        bool good = true;
        // For an array the key only marks the place: the first value goes to the first key of the
        // table, and keys past the end of the array count as missing.
        for_each_field(std::type_identity<Record>(), [&](std::string_view key, auto field, Written) {
            Json const* found = json::member(value, key);
            if (value.is_array() && count < value.size()) found = &value[count];
            // Counted before the early return, because count has to end as the number of fields
            // for the length check below.
            ++count;
            if (!good) return;
            good = found ? read(*found, record.*field) : !complete;
            // The first key to fail is kept, and that is the innermost one: a bad number inside
            // last_video is reported as "position_ms", not as "last_video".
            if (!good && fault_.empty()) fault_ = key;
        });
        // An array with more values than keys is refused, while unknown keys in an object are
        // passed over.
        return good && (value.is_object() || value.size() <= count);
    }
    [[nodiscard]] std::string_view fault() const { return fault_; } // the key whose value was refused

private:
    // On failure the field keeps what it had; the result only says whether there was a value.
    template <class Value, class Field> static bool take(std::optional<Value> value, Field& field) {
        if (value) field = *std::move(value);
        return value.has_value();
    }
    static bool read(Json const& value, bool& field) { return take(json::as_boolean(&value), field); }
    static bool read(Json const& value, std::string& field) { return take(json::as_text(&value), field); }
    static bool read(Json const& value, fs::path& field) { return take(json::as_text(&value), field); }
    // The range is tested before the cast. For volume, 300 is refused instead of wrapping to 44,
    // and the file is set aside; 200 fits into the byte and is left to normalise(). The signed
    // attempt is there for negative numbers, such as window positions. A bool field goes to its
    // own overload, which wins over this template.
    template <std::integral Number> static bool read(Json const& value, Number& field) {
        auto const positive = json::as_unsigned(&value);
        auto const any = json::as_integer(&value);
        if (positive && std::in_range<Number>(*positive))
            field = static_cast<Number>(*positive);
        else if (any && std::in_range<Number>(*any))
            field = static_cast<Number>(*any);
        else
            return false;
        return true;
    }
    // The order of the pair is part of the format: [1280, 720] is width, then height. One number
    // or three are refused.
    template <class Number> static bool read_two(Json const& value, Number& first, Number& second) {
        return value.is_array() && value.size() == 2 && read(value[0], first) && read(value[1], second);
    }
    static bool read(Json const& value, WindowSize& field) {
        return read_two(value, field.width, field.height);
    }
    static bool read(Json const& value, WindowPosition& field) { return read_two(value, field.x, field.y); }
    static bool read(Json const& value, std::map<std::string, std::string>& field) {
        if (!value.is_object()) return false;
        // One model that is not a text refuses the whole map, and with it the file.
        return std::ranges::all_of(
            value.items(), [&](auto const& member) { return read(member.value(), field[member.key()]); });
    }
    bool read(Json const& value, LastVideo& field) { return read_record(value, field, true); }
    bool read(Json const& value, Preset& field) { return read_record(value, field, true); }
    bool read(Json const& value, std::vector<Preset>& field) {
        if (!value.is_array()) return false;
        // Each preset is added first and then read in place. After a bad one the list is left half
        // filled, and parse_settings() drops the whole Settings.
        return std::ranges::all_of(value, [&](Json const& each) { return read(each, field.emplace_back()); });
    }
    // null leaves the field alone, which in a new record means empty. Anything else creates the
    // value first and reads into it with the overload for its type.
    template <class Field> bool read(Json const& value, std::optional<Field>& field) {
        return value.is_null() || read(value, field.emplace());
    }

    std::string fault_;
};

// The counterpart of Reader: each form written here has to be one that Reader takes, such as pairs
// as arrays, records as objects and null for an empty optional.
struct Writer {
    template <class Record> static OrderedJson write_record(Record const& record) {
        OrderedJson result = OrderedJson::object();
        for_each_field(std::type_identity<Record>(), [&](char const* key, auto field, Written written) {
            // The default comes from a newly made Record, so it is stated only in the struct.
            // reopen_last_video is written only when false, and its absence reads as true again.
            // Changing such a default therefore changes what existing files mean.
            if (written == Written::Always || record.*field != Record().*field)
                result[key] = write(record.*field);
        });
        return result;
    }

private:
    template <class Plain> static OrderedJson write(Plain const& value) { return OrderedJson(value); }
    // The bytes of the path go out as they are; save() has omit_unwritable_paths() remove those
    // that are not UTF-8 beforehand.
    static OrderedJson write(fs::path const& value) { return OrderedJson(value.native()); }
    static OrderedJson write(WindowSize const& value) {
        return OrderedJson::array({value.width, value.height});
    }
    static OrderedJson write(WindowPosition const& value) { return OrderedJson::array({value.x, value.y}); }
    static OrderedJson write(LastVideo const& value) { return write_record(value); }
    static OrderedJson write(std::vector<Preset> const& values) {
        OrderedJson result = OrderedJson::array();
        for (auto const& value : values)
            result.push_back(write_record(value));
        return result;
    }
    template <class Value> static OrderedJson write(std::optional<Value> const& value) {
        return value ? write(*value) : OrderedJson(nullptr);
    }
};

// Keys that we don't know may hold anything, and of a model chosen twice the later choice counts.
bool allows_repeat(std::span<std::string const> keys) {
    // The keys lead from the outermost one to the repeated one. "volume" twice is not allowed, as
    // either value could be meant; "openai" twice under "provider_models" falls through to the
    // last line.
    if (keys.size() == 1) return !has_key<Settings>(keys[0]);
    if (keys.size() == 2 && keys[0] == "last_video") return !has_key<LastVideo>(keys[1]);
    if (keys.size() == 2 && keys[0] == "presets") return !has_key<Preset>(keys[1]);
    return true;
}

std::expected<Settings, json::ParseError> parse_settings(std::string_view file) {
    // A byte order mark, which some editors put before the text, is no part of the JSON.
    auto const value = TRY(json::parse(text::without_byte_order_mark(file), allows_repeat));
    Settings settings;
    Reader reader;
    // Not complete: a missing key, be it from an older file or left out by Writer, keeps its
    // default. Even {} is a valid file.
    if (reader.read_record(value, settings, false)) return settings;
    // No key is to blame when the text is neither an object nor an array, or is an array with more
    // values than there are keys.
    if (reader.fault().empty()) return std::unexpected(json::ParseError{"it holds no settings"});
    return std::unexpected(
        json::ParseError{fmt::format("the value of \"{}\" has the wrong form", reader.fault())});
}

// JSON is UTF-8, while a path may be any bytes.
void omit_unwritable_paths(Settings& settings) {
    auto const writable = [](fs::path const& path) { return text::is_valid_utf8(path.native()); };
    bool omitted = false;
    for (auto* const path :
         {&settings.last_browsed_path, &settings.ffmpeg_folder, &settings.whisper_folder}) {
        if (!*path || writable(**path)) continue;
        path->reset();
        omitted = true;
    }
    // The whole entry goes, not just its path: Reader demands a path in last_video, so an entry
    // without one would make the next load() refuse the file.
    if (settings.last_video && !writable(settings.last_video->path)) {
        settings.last_video.reset();
        omitted = true;
    }
    if (omitted) logger.warn("settings: a non-UTF-8 path was omitted from the file");
}

} // namespace

std::optional<fs::path> settings_file_path() {
    auto folder = paths::config_folder();
    if (folder) *folder /= "config.v2.json";
    return folder;
}

std::pair<Settings, SettingsLoad> load(fs::path const& path) {
    auto const file = files::read_file(path);
    if (!file) {
        // Only a missing file means a first start. Any other error, such as missing rights, may
        // hide real settings, so that file is treated like a damaged one.
        if (file.error().code == ENOENT) return {default_settings(), Fresh{}};
        logger.warn("settings {} not readable ({}), defaults used", path_parts::display(path),
                    file.error().text());
        return {default_settings(), set_aside_corrupt(path)};
    }
    auto settings = parse_settings(*file);
    if (!settings) {
        logger.warn("settings {} unparsable ({}), defaults used", path_parts::display(path),
                    settings.error().detail);
        return {default_settings(), set_aside_corrupt(path)};
    }
    // The types are right by now, but ranges and names are not checked until here.
    normalise(*settings);
    return {*std::move(settings), Loaded{}};
}

SetAside set_aside_corrupt(fs::path const& path) {
    // The suffix carries the local time to the second, as in ".corrupt-20260131-094500", so that
    // files set aside at different times can be told apart.
    auto const kept =
        files::set_aside(path, local_time(std::chrono::system_clock::now(), ".corrupt-%Y%m%d-%H%M%S"));
    if (!kept)
        logger.warn("unusable settings could not be kept aside ({}), left untouched", kept.error().text());
    else if (*kept)
        logger.warn("unusable settings kept as {}", path_parts::display(**kept));
    // A failed move and a move that yields no path both end as an empty kept_as.
    return {.kept_as = kept.value_or(std::nullopt)};
}

std::expected<void, files::IoError> save(Settings const& settings, fs::path const& path) {
    // Paths are dropped from a copy, so the running program keeps those that the file cannot hold.
    auto copy = settings;
    omit_unwritable_paths(copy);
    return files::write_atomic(path, json::to_text(Writer::write_record(copy), 2));
}

// Both keys must be there with texts as values. Whether the name and command are usable is not
// checked here; upsert_preset() does that.
std::optional<Preset> read_preset(Json const& value) {
    Preset preset;
    if (!Reader().read_record(value, preset, true)) return std::nullopt;
    return preset;
}

} // namespace aiselkwin_core::settings
