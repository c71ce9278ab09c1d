#pragma once

// What the program was asked for when it was started. Reading it does nothing else, so that a wrong command
// line is refused before anything has happened.

#include "app/script/scenario.h"

#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <variant>

namespace AiSelkwin::command_line {

enum class ThemeName { Pearl, Graphite };

struct PrintVersion {};
struct QuitRunningCopy {};
struct RunWindow {
    std::optional<std::filesystem::path> video;
    std::optional<ThemeName> theme; // none: the settings decide
    struct Script {
        script::Scenario scenario;
        std::filesystem::path screenshots;
    };
    std::optional<Script> script;
    bool exit_after_first_frame = false;
};
using CommandLine = std::variant<PrintVersion, QuitRunningCopy, RunWindow>;

struct UsageError {
    std::string text;
};

// The arguments without the program's own name.
[[nodiscard]] std::expected<CommandLine, UsageError> parse(std::span<char const* const> arguments);

} // namespace AiSelkwin::command_line
