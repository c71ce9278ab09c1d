#pragma once

// What is made of a film shows what is in it. So in the cache, too, only the user may read it, whatever others may do
// with the film itself, and however the system sets up new files.

#include "core/platform/child.h"

#include <expected>
#include <filesystem>

namespace aiselkwin_core::media::thumbs {

// Makes an empty file, or empties it, before somebody else writes to it.
[[nodiscard]] std::expected<void, platform::SystemError>
begin_private_file(std::filesystem::path const& path);

} // namespace aiselkwin_core::media::thumbs
