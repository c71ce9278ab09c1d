#pragma once

// Files that could not be read, kept beside the new ones under names that say when they were moved aside.

#include "core/files.h"

#include <expected>
#include <filesystem>
#include <optional>
#include <vector>

namespace aiselkwin_core::chat::history_store {

// The new path; none when there was no file.
[[nodiscard]] std::expected<std::optional<std::filesystem::path>, files::IoError>
set_aside_unreadable(std::filesystem::path const& file);

// The newest first.
[[nodiscard]] std::expected<std::vector<std::filesystem::path>, files::IoError>
list_unreadable_copies(std::filesystem::path const& file);

// Deletes all but the one just made and the two newest of the others.
void prune_unreadable_copies(std::filesystem::path const& file, std::filesystem::path const& just_made);

} // namespace aiselkwin_core::chat::history_store
