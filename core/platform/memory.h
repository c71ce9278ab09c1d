#pragma once

// The memory of the machine.

#include <cstdint>

namespace aiselkwin_core::platform {

std::uint64_t memory_size(); // in bytes

} // namespace aiselkwin_core::platform
