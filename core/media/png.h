#pragma once

// Reads PNG pictures of every kind as plain red, green, blue and alpha.

#include <cstddef>
#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <vector>

namespace aiselkwin_core::media::png {

struct Pixels { // four bytes each, row by row from the top, not scaled by alpha
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::vector<std::uint8_t> rgba;
};

struct Unreadable {
    std::string reason; // the decoder's own words
};

[[nodiscard]] std::expected<Pixels, Unreadable> decode(std::span<std::byte const> file);

} // namespace aiselkwin_core::media::png
