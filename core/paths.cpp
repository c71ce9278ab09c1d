/*
 * Works out the folders the program uses from the values in an EnvSnapshot. read_environment()
 * fills the snapshot, and the folders are chosen by it, its `os` included, not by the system the
 * code runs on. A value that is missing or not absolute yields none, and below() passes that on
 * towards the caller. Two functions look beyond the snapshot: videos_folder() may read the
 * desktop's list of folders, and program_folders() reads PATH itself. Nothing here creates a
 * folder or checks that one exists.
 */
#include "core/paths.h"

#include "core/base/path_parts.h"
#include "core/base/text.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>

namespace aiselkwin_core::paths {

namespace {

constexpr char const* product_folder = "AiSelkwin";
constexpr char const* older_edition_folder = "IaSelkwin";

// A variable set to nothing gives an empty string, not none; absolute_env_path() drops it later,
// as it is not absolute.
std::optional<std::string> variable(char const* name) {
    char const* const value = std::getenv(name);
    return value ? std::optional<std::string>(value) : std::nullopt;
}

// Needed where the snapshot says Windows but fs::path follows other rules and calls "C:\Users"
// relative. "C:x" does not pass: it depends on the drive's current folder.
bool is_windows_absolute(std::string_view value) {
    if (value.starts_with("\\\\")) return true;
    return value.size() >= 3 && text::is_ascii_letter(value[0]) && value[1] == ':' &&
           (value[2] == '\\' || value[2] == '/');
}

// A relative value would put the program's files wherever it was started from: it counts as not set.
std::optional<fs::path> absolute_env_path(std::optional<std::string> const& value, OsKind os) {
    if (!value) return std::nullopt;
    fs::path path(*value);
    if (path.is_absolute() || (os == OsKind::Windows && is_windows_absolute(*value))) return path;
    return std::nullopt;
}

// `inner` must be relative: appending an absolute path with /= replaces the folder.
std::optional<fs::path> below(std::optional<fs::path> folder, fs::path const& inner) {
    if (folder) *folder /= inner;
    return folder;
}

std::optional<fs::path> xdg_config_base(EnvSnapshot const& environment) {
    if (auto folder = absolute_env_path(environment.xdg_config_home, environment.os)) return folder;
    return below(home_folder(environment), ".config");
}

std::optional<fs::path> config_base(EnvSnapshot const& environment) {
    switch (environment.os) {
    case OsKind::Windows:
        return absolute_env_path(environment.appdata, environment.os);
    case OsKind::MacOs:
        return below(home_folder(environment), "Library/Application Support");
    case OsKind::Other:
        break;
    }
    return xdg_config_base(environment);
}

// The desktop's own list of a person's folders. Only the first line about videos counts.
std::optional<fs::path> videos_folder_of_desktop(EnvSnapshot const& environment, fs::path const& home) {
    auto const list = below(xdg_config_base(environment), "user-dirs.dirs");
    if (!list) return std::nullopt;
    // A missing file reads as empty text, which has no matching line, so the caller falls back to
    // its default.
    std::ifstream file(*list, std::ios::binary);
    std::string const content(std::istreambuf_iterator<char>(file), {});
    if (!text::is_valid_utf8(content)) return std::nullopt;

    constexpr std::string_view key = "XDG_VIDEOS_DIR=";
    auto const lines = text::lines(content);
    auto const line =
        std::ranges::find_if(lines, [&](std::string_view each) { return text::trim(each).starts_with(key); });
    if (line == lines.end()) return std::nullopt;
    auto value = text::trim(text::trim(*line).substr(key.size()));
    while (value.starts_with('"'))
        value.remove_prefix(1);
    while (value.ends_with('"'))
        value.remove_suffix(1);

    fs::path folder(value);
    constexpr std::string_view home_variable = "$HOME";
    if (value.starts_with(home_variable)) {
        value.remove_prefix(home_variable.size());
        // "$HOMEPAGE/x" names another variable, so it is not taken for the home folder.
        if (!value.empty() && value.front() != '/') return std::nullopt;
        // Joined as text because the rest begins with "/", and the path operator would drop the
        // home folder: with /home/a, "$HOME/Clips" becomes /home/a/Clips.
        folder = home.native() + std::string(value);
    }
    // The home folder itself is how the desktop says that there is none.
    if (!folder.is_absolute() || path_parts::same(folder, home)) return std::nullopt;
    return folder;
}

} // namespace

EnvSnapshot read_environment() {
    auto home = variable("HOME");
    if (!home) home = variable("USERPROFILE");
#if defined(_WIN32)
    constexpr OsKind os = OsKind::Windows;
#elif defined(__APPLE__)
    constexpr OsKind os = OsKind::MacOs;
#else
    constexpr OsKind os = OsKind::Other;
#endif
    return {.home = std::move(home),
            .xdg_config_home = variable("XDG_CONFIG_HOME"),
            .xdg_data_home = variable("XDG_DATA_HOME"),
            .appdata = variable("APPDATA"),
            .localappdata = variable("LOCALAPPDATA"),
            .os = os};
}

std::optional<fs::path> config_folder(EnvSnapshot const& environment) {
    return below(config_base(environment), product_folder);
}

std::optional<fs::path> data_folder(EnvSnapshot const& environment) {
    switch (environment.os) {
    case OsKind::Windows:
        return below(absolute_env_path(environment.localappdata, environment.os), product_folder);
    case OsKind::MacOs:
        // Settings and data share one folder on macOS, so their file names must not collide.
        return config_folder(environment);
    case OsKind::Other:
        break;
    }
    auto base = absolute_env_path(environment.xdg_data_home, environment.os);
    if (!base) base = below(home_folder(environment), ".local/share");
    return below(std::move(base), product_folder);
}

std::vector<fs::path> old_version_folders(EnvSnapshot const& environment) {
    std::vector<fs::path> folders;
    if (auto folder = below(config_base(environment), older_edition_folder))
        folders.push_back(*std::move(folder));
    if (environment.os != OsKind::MacOs) return folders;
    auto second = below(xdg_config_base(environment), older_edition_folder);
    // On macOS the XDG folder is looked at too. XDG_CONFIG_HOME may point to the same place as the
    // first folder, which is then listed once.
    if (second && (folders.empty() || !path_parts::same(folders.front(), *second)))
        folders.push_back(*std::move(second));
    return folders;
}

std::optional<fs::path> home_folder(EnvSnapshot const& environment) {
    return absolute_env_path(environment.home, environment.os);
}

std::optional<fs::path> videos_folder(EnvSnapshot const& environment) {
    auto const home = home_folder(environment);
    if (!home) return std::nullopt;
    // Whatever goes wrong with the desktop's list, the fixed name below home is used.
    if (environment.os == OsKind::Other)
        if (auto folder = videos_folder_of_desktop(environment, *home)) return folder;
    return *home / (environment.os == OsKind::MacOs ? "Movies" : "Videos");
}

std::vector<fs::path> program_folders() {
    std::vector<fs::path> folders;
    // Order and duplicates stay as in PATH. Empty and relative entries are left out, since they
    // would depend on the folder the program was started in.
    auto const all = variable("PATH").value_or("");
    for (fs::path const folder : text::split(all, ':'))
        if (folder.is_absolute()) folders.push_back(folder);
    return folders;
}

} // namespace aiselkwin_core::paths
