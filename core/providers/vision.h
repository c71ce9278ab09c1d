#pragma once

// Whether a model can look at pictures, guessed from its name: no provider answers that question in a way
// that all share.

#include <cstdint>
#include <string_view>

namespace aiselkwin_core::providers::catalog {

enum class VisionSupport : std::uint8_t { Yes, No, Unknown };

VisionSupport model_supports_vision(std::string_view provider_id, std::string_view model);
// For a turn, which has to decide: the large providers' unknown models are taken to be new ones that can.
bool active_model_supports_vision(std::string_view provider_id, std::string_view model);

} // namespace aiselkwin_core::providers::catalog
