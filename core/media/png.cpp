/*
 * Converts between PNG files and RGBA pixels in memory with libpng's simplified interface. Either
 * way a zeroed png_image gets its version first, and when a step fails, the message that libpng
 * left in it becomes the error.
 */
#include "core/media/png.h"

#include <png.h>

namespace aiselkwin_core::media::png {

std::expected<Pixels, Unreadable> decode(std::span<std::byte const> file) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&image, file.data(), file.size()))
        return std::unexpected(Unreadable{image.message});
    // This belongs between the two steps: the first has read width and height, and the format
    // decides what PNG_IMAGE_SIZE gives. At four bytes a pixel, 3 by 2 pixels take 24.
    image.format = PNG_FORMAT_RGBA;
    Pixels pixels{image.width, image.height, std::vector<std::uint8_t>(PNG_IMAGE_SIZE(image))};
    if (!png_image_finish_read(&image, nullptr, pixels.rgba.data(), 0, nullptr))
        return std::unexpected(Unreadable{image.message});
    return pixels;
}

std::expected<std::vector<std::byte>, Unwritable> encode(std::uint32_t width, std::uint32_t height,
                                                         std::span<std::uint8_t const> rgba) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = width;
    image.height = height;
    image.format = PNG_FORMAT_RGBA;
    // A bound: compressing twice to learn it costs more.
    png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
    std::vector<std::byte> file(size);
    if (!png_image_write_to_memory(&image, file.data(), &size, 0, rgba.data(), 0, nullptr))
        return std::unexpected(Unwritable{image.message});
    // libpng has replaced the bound in `size` by the bytes it wrote.
    file.resize(size);
    return file;
}

} // namespace aiselkwin_core::media::png
