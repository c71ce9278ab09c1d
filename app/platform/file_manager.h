#pragma once

// Shows files and folders in the desktop's own file manager, without waiting for it.

#include <cstdint>
#include <filesystem>

namespace AiSelkwin::platform {

enum class ExplorerMode : std::uint8_t {
    Open,   // the path itself: a folder is shown, a file is opened by its program
    Reveal, // the folder that holds it, with the path selected
};

// False where the desktop has no program for the file. Other failures are only logged: nothing opens.
[[nodiscard]] bool open_with_program(std::filesystem::path const& file);
void open_in_explorer(ExplorerMode mode, std::filesystem::path const& path);
void open_path(std::filesystem::path const& path);

} // namespace AiSelkwin::platform
