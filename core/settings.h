#pragma once

// Everything a person chooses that outlives a session, and the file that keeps it. API keys are never part of
// it. Values outside their rules are repaired one by one. A damaged file, be it by one value of the wrong
// type, is not guessed at: it is set aside whole under another name, and the defaults are used.

#include "core/base/json.h"
#include "core/files.h"

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace aiselkwin_core::settings {

namespace fs = std::filesystem;

struct WindowSize { // in logical points
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    friend bool operator==(WindowSize const&, WindowSize const&) = default;
};

struct WindowPosition {
    std::int32_t x = 0;
    std::int32_t y = 0;
    friend bool operator==(WindowPosition const&, WindowPosition const&) = default;
};

struct LastVideo {
    fs::path path;
    std::uint64_t position_ms = 0;
    friend bool operator==(LastVideo const&, LastVideo const&) = default;
};

// A command that the user saved from an action card.
struct Preset {
    std::string name;
    std::string command;
    friend bool operator==(Preset const&, Preset const&) = default;
};

struct Settings {
    std::string language = "en";
    std::string theme = "auto"; // or "light", "dark"
    std::string active_provider = "openai";
    std::map<std::string, std::string> provider_models; // the model chosen for each provider
    std::optional<fs::path> last_browsed_path;
    std::uint8_t volume = 80; // in percent
    std::string whisper_model_name = "ggml-base.bin";
    std::string ollama_base_url = "http://localhost:11434";
    std::optional<fs::path> ffmpeg_folder;
    std::optional<fs::path> whisper_folder;
    std::optional<std::string> transcribe_language;       // absent: detected
    std::optional<std::string> cloud_transcribe_provider; // to whom the user agreed to send sound
    std::uint8_t max_ffmpeg_retries = 3;
    bool legacy_imported = false;
    bool legacy_keys_imported = false;
    bool onboarding_seen = false;
    std::optional<std::string> update_dismissed_version;
    std::optional<std::string> update_last_checked; // a date, "2026-01-31"
    std::optional<WindowSize> window_size;
    std::optional<WindowPosition> window_position;
    std::optional<WindowPosition> window_position_px; // the same place in physical pixels
    bool reopen_last_video = true;
    std::optional<LastVideo> last_video;
    std::vector<Preset> presets;
    friend bool operator==(Settings const&, Settings const&) = default;
};

Settings default_settings();

// Brings every field back within its rule.
void normalise(Settings& settings);

// The trimmed name, when a preset may have it.
std::optional<std::string> check_preset_name(std::string_view name);
// Adds a preset or replaces the command of the one with that name. False when either text is unusable.
bool upsert_preset(Settings& settings, std::string_view name, std::string_view command);

struct LanguageCode {
    std::string text; // two or three lower-case letters
};
struct AutomaticLanguage {};
struct InvalidLanguage {};
using LanguageChoice = std::variant<LanguageCode, AutomaticLanguage, InvalidLanguage>;
LanguageChoice normalise_language_code(std::string_view code);

struct Fresh {}; // there was no file
struct Loaded {};
struct SetAside {
    std::optional<fs::path> kept_as; // none: the unusable file is still in place and must not be overwritten
};
using SettingsLoad = std::variant<Fresh, Loaded, SetAside>;

std::optional<fs::path> settings_file_path(); // none when the system names no folder for it
std::pair<Settings, SettingsLoad> load(fs::path const& path);
[[nodiscard]] std::expected<void, files::IoError> save(Settings const& settings, fs::path const& path);

// For whoever must save what an unusable file still holds: moves it to a new name beside the old one.
SetAside set_aside_corrupt(fs::path const& path);
// One preset as the file writes it.
std::optional<Preset> read_preset(Json const& value);

} // namespace aiselkwin_core::settings
