#pragma once

// The commands with which the model drives the program itself: theme, language, provider, what is shown. They
// only ever open and choose things. An API key can neither be read nor set through them.

#include "core/chat/action_error.h"
#include "core/chat/app_commands.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <nlohmann/json_fwd.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::chat {

enum class SettingsTab : std::uint8_t { General, Provider, Transcription, About };

struct SetTheme {
    static constexpr std::string_view name = "set_theme";
    std::string value; // "auto", "light" or "dark"
};
struct SetLanguage {
    static constexpr std::string_view name = "set_language";
    std::string value; // the code of one of the interface's
};
struct SetProvider {
    static constexpr std::string_view name = "set_provider";
    std::string id; // of the catalogue
};
struct SetModel {
    static constexpr std::string_view name = "set_model";
    std::string id;
};
struct OpenFolder {
    static constexpr std::string_view name = "open_folder";
    std::optional<std::filesystem::path> path; // none: the user chooses
};
struct OpenVideo {
    static constexpr std::string_view name = "open_video";
    std::optional<std::filesystem::path> path;
};
struct RefreshFiles {
    static constexpr std::string_view name = "refresh_files";
};
struct PlayPause {
    static constexpr std::string_view name = "play_pause";
};
struct SeekForward {
    static constexpr std::string_view name = "seek_forward";
};
struct SeekBack {
    static constexpr std::string_view name = "seek_back";
};
struct StopPlayback {
    static constexpr std::string_view name = "stop_playback";
};
struct OpenSettings {
    static constexpr std::string_view name = "open_settings";
    SettingsTab tab = SettingsTab::General;
};
struct CloseSettings {
    static constexpr std::string_view name = "close_settings";
};
struct ClearConversation {
    static constexpr std::string_view name = "clear_conversation";
};
struct UndoLast {
    static constexpr std::string_view name = "undo_last";
};
using UiCommand = std::variant<SetTheme, SetLanguage, SetProvider, SetModel, OpenFolder, OpenVideo,
                               RefreshFiles, PlayPause, SeekForward, SeekBack, StopPlayback, OpenSettings,
                               CloseSettings, ClearConversation, UndoLast>;
std::string_view name_of(UiCommand const& command); // "set_theme"
std::string text_of(UiCommand const& command);      // "set_theme dark"

// What became of something the program was asked to do, with a text for the conversation.
struct ActionOutcome {
    bool done = false;
    std::string text;
};

} // namespace aiselkwin_core::chat

namespace aiselkwin_core::chat::schema {

// The error is the key of an interface text.
[[nodiscard]] std::expected<UiCommand, std::string_view>
check_ui_action(app_commands::AppCommandSpec const& spec, std::optional<std::string_view> value);
std::optional<SettingsTab> parse_settings_tab(std::string_view name);

} // namespace aiselkwin_core::chat::schema

namespace aiselkwin_core::chat::parser {

[[nodiscard]] std::expected<UiCommand, ActionError> parse_app_command(nlohmann::json const& action);

// The existing folder or video that the command is to open; nothing for the other commands. It may lie
// anywhere: opening changes nothing. The error is the key of an interface text.
[[nodiscard]] std::expected<std::vector<std::filesystem::path>, std::string_view>
check_path_argument(UiCommand const& command, std::optional<std::filesystem::path> const& video);

// Hands the command over with the path that was found for it. One that should open something but has no path
// fails without the handler.
using UiCommandHandler = std::function<ActionOutcome(UiCommand)>;
ActionOutcome run_ui_command(UiCommand command, std::vector<std::filesystem::path> const& paths,
                             UiCommandHandler const& handler);

} // namespace aiselkwin_core::chat::parser
