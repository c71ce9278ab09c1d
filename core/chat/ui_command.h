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
    std::string value; // "auto", "light" or "dark"
};
struct SetLanguage {
    std::string value; // the code of one of the interface's
};
struct SetProvider {
    std::string id; // of the catalogue
};
struct SetModel {
    std::string id;
};
struct OpenFolder {
    std::optional<std::filesystem::path> path; // none: the user chooses
};
struct OpenVideo {
    std::optional<std::filesystem::path> path;
};
struct RefreshFiles {};
struct PlayPause {};
struct SeekForward {};
struct SeekBack {};
struct StopPlayback {};
struct OpenSettings {
    SettingsTab tab = SettingsTab::General;
};
struct CloseSettings {};
struct ClearConversation {};
struct UndoLast {};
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
