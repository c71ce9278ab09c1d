#pragma once

// Reads PNG pictures of every kind as plain red, green, blue and alpha, and writes such pixels as PNG.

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

struct Unwritable {
    std::string reason;
};

[[nodiscard]] std::expected<Pixels, Unreadable> decode(std::span<std::byte const> file);

// `rgba` holds width * height pixels as above. Fails only for sizes that no PNG can have.
[[nodiscard]] std::expected<std::vector<std::byte>, Unwritable>
encode(std::uint32_t width, std::uint32_t height, std::span<std::uint8_t const> rgba);

} // namespace aiselkwin_core::media::png
