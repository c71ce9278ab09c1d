/*
 * Prepares pictures for the message being written: each gets an id and, if it is a PNG of
 * reasonable size, a small preview. The size is read from the file's header before anything is
 * decoded, and the decoded picture is then scaled down. A picture without a preview is still a
 * valid attachment.
 */
#include "app/session/composer.h"

#include "core/base/text.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstddef>
#include <span>
#include <string_view>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace png = core::media::png;

constexpr float thumbnail_side = 112;
// 33,177,600 pixels, which at four bytes each come to about 133 MB once decoded.
constexpr std::uint64_t most_pixels = 7680ULL * 4320;

// A small file may unfold into a picture that no memory holds, so its size is read first. Every PNG file has
// it at the same place.
std::uint64_t pixels_in(std::string_view file) {
    // Width and height are the four bytes at 16 and at 20, so 24 are needed. Zero makes
    // thumbnail_of give up.
    if (file.size() < 24) return 0;
    auto const number_at = [&](std::size_t place) {
        std::uint64_t number = 0;
        // The highest byte comes first: 00 00 07 80 gives 1920. Without the cast, a byte from 0x80
        // up could turn negative and spoil the number.
        for (char const byte : file.substr(place, 4))
            number = number << 8U | static_cast<std::uint8_t>(byte);
        return number;
    };
    return number_at(16) * number_at(20);
}

png::Pixels shrunk(png::Pixels const& picture) {
    auto const width = static_cast<float>(picture.width);
    auto const height = static_cast<float>(picture.height);
    // 1920 x 1080 becomes 112 x 63. The 1.0 keeps small pictures from being enlarged.
    float const scale = std::min({thumbnail_side / width, thumbnail_side / height, 1.0F});
    auto const side = [&](float length) {
        // A 4000 x 10 picture would round to a height of 0, so a side is at least 1.
        return static_cast<std::uint32_t>(std::max(1.0F, std::round(length * scale)));
    };
    png::Pixels small{.width = side(width), .height = side(height), .rgba = {}};
    small.rgba.reserve(std::size_t{4} * small.width * small.height);
    for (std::size_t row = 0; row < small.height; ++row)
        for (std::size_t column = 0; column < small.width; ++column) {
            // Multiplying before dividing keeps the fraction in whole numbers, and the result
            // stays inside the source picture.
            auto const from =
                (row * picture.height / small.height * picture.width + column * picture.width / small.width) *
                4;
            auto const pixel = std::span(picture.rgba).subspan(from, 4);
            small.rgba.insert(small.rgba.end(), pixel.begin(), pixel.end());
        }
    return small;
}

} // namespace

bool Composer::empty() const {
    return core::text::trim(text).empty() && images.empty();
}

std::optional<png::Pixels> thumbnail_of(core::providers::ChatImage const& image) {
    if (image.media_type != "image/png") return std::nullopt;
    auto const pixels = pixels_in(image.data);
    if (pixels == 0 || pixels > most_pixels) return std::nullopt;
    auto const picture = png::decode(std::as_bytes(std::span(image.data)));
    return picture ? std::optional(shrunk(*picture)) : std::nullopt;
}

ComposerImage composer_image(core::providers::ChatImage image) {
    // Pictures are made on worker threads, so the counter is atomic.
    static std::atomic<std::uint64_t> last = 0;
    // Must come before the image is moved into the result.
    auto thumbnail = thumbnail_of(image);
    return {.id = ++last, .image = std::move(image), .thumbnail = std::move(thumbnail)};
}

} // namespace AiSelkwin::session
