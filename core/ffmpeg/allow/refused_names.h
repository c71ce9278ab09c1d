#pragma once

// Names that models like to write and that are refused for a reason worth telling: options, file extensions
// and filters in one list, since each is asked for by the whole name.

#include <optional>
#include <string_view>

namespace aiselkwin_core::ffmpeg::allow {

std::optional<std::string_view> refusal_reason(std::string_view name);

} // namespace aiselkwin_core::ffmpeg::allow
