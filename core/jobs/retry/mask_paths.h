#pragma once

// Takes the user's folders out of what ffmpeg printed, before a model reads it. The messages around the paths
// stay: they are what the model needs. Where a path ends is a guess, since paths hold spaces and are printed
// without quotes; when in doubt, more is hidden.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::jobs::retry {

// Absolute paths, of any system, become "<path>", except one that is exactly `folder`. `known` are paths that
// may stand in the text: they are recognised whole.
std::string mask_paths(std::string_view text, std::optional<std::string> const& folder,
                       std::vector<std::string> const& known);

// The same for a command's error output. What lies in `folder` keeps its name, relative to it.
std::string mask_output(std::string output, std::optional<std::string> const& folder,
                        std::vector<std::string> const& known);

bool is_absolute_path(std::string_view text); // "/a", "C:\a", "\\server", "file:/a"

} // namespace aiselkwin_core::jobs::retry
