#pragma once

// Checks a filter graph against the filters that are allowed and those that the installed ffmpeg carries.

#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/gate/refusal.h"

#include <expected>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg::gate {

// The graph for ffmpeg: as written, but with each file that a filter opens replaced by its confined path.
[[nodiscard]] std::expected<std::string, Refusal>
check_filter_graph(std::string_view graph, std::filesystem::path const& video,
                   std::vector<catalog::Entry> const& carried_filters);

// The graph once files that its filters open have other names.
std::string with_files_renamed(std::string_view graph, std::function<void(std::string&)> const& rename);

} // namespace aiselkwin_core::ffmpeg::gate
