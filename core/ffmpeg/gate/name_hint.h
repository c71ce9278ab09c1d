#pragma once

// What a refusal says to a name that no allow-list holds.

#include <span>
#include <string>
#include <string_view>

namespace aiselkwin_core::ffmpeg::gate {

// Why the name is refused for good, or "did you mean 'scale'?" for the nearest of the allowed names, or
// nothing.
std::string name_hint(std::span<std::string_view const> allowed, std::string_view name);

} // namespace aiselkwin_core::ffmpeg::gate
