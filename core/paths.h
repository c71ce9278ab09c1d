#pragma once

// Where the program keeps its own files, and where a person's files are. Everything is computed from the
// environment at each call; nothing is created, and a folder that the environment does not name is absent.

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace aiselkwin_core::paths {

namespace fs = std::filesystem;

enum class OsKind : std::uint8_t { Windows, MacOs, Other };

// Whose rules apply is a value, not a compile-time choice, so that all three are tested on any machine.
struct EnvSnapshot {
    std::optional<std::string> home;
    std::optional<std::string> xdg_config_home;
    std::optional<std::string> xdg_data_home;
    std::optional<std::string> appdata;
    std::optional<std::string> localappdata;
    OsKind os = OsKind::Other;
};
EnvSnapshot read_environment();

std::optional<fs::path> config_folder(EnvSnapshot const& environment = read_environment()); // the settings
std::optional<fs::path> data_folder(EnvSnapshot const& environment = read_environment());   // all the rest
// Where the older desktop edition kept its settings, in the order to try.
std::vector<fs::path> old_version_folders(EnvSnapshot const& environment = read_environment());
std::optional<fs::path> home_folder(EnvSnapshot const& environment = read_environment());
std::optional<fs::path> videos_folder(EnvSnapshot const& environment = read_environment());

std::vector<fs::path> program_folders(); // where the system looks for programs, but for relative ones

} // namespace aiselkwin_core::paths
