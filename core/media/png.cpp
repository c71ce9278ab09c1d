#include "core/media/png.h"

#include <png.h>

namespace aiselkwin_core::media::png {

std::expected<Pixels, Unreadable> decode(std::span<std::byte const> file) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, file.data(), file.size()))
        return std::unexpected(Unreadable{image.message});
    image.format = PNG_FORMAT_RGBA;
    Pixels pixels{image.width, image.height, std::vector<std::uint8_t>(PNG_IMAGE_SIZE(image))};
    if (!png_image_finish_read(&image, nullptr, pixels.rgba.data(), 0, nullptr))
        return std::unexpected(Unreadable{image.message});
    return pixels;
}

} // namespace aiselkwin_core::media::png
