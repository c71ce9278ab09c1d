#pragma once

// Checks the text of an input that is one of ffmpeg's own sources instead of a file.

#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/gate/refusal.h"

#include <expected>
#include <string>
#include <string_view>

namespace aiselkwin_core::ffmpeg::gate {

[[nodiscard]] std::expected<void, Refusal> check_generator(std::string_view text,
                                                           catalog::Catalog const& catalogue);

} // namespace aiselkwin_core::ffmpeg::gate
