#pragma once

// One decoded picture on its way from the decoder's pipe to the buffer that is uploaded: allocated once,
// filled by the read itself and only moved after that. Also what the painter needs to show its planes in the
// right colours.

#include "core/base/duration.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

namespace aiselkwin_core::player {

struct PixelSize {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    bool operator==(PixelSize const&) const = default;
};

struct FrameRate {
    std::uint32_t numerator = 25;
    std::uint32_t denominator = 1;
    bool operator==(FrameRate const&) const = default;
};

// Packed R, G, B, A in full range; or a plane of brightness and two of colour at half the size, in limited
// range, which is less than half the bytes.
enum class PictureFormat { Rgba, Yuv420p };

// How a film's colours were turned into brightness and colour difference. Scaling a picture keeps it, so it
// belongs to the film and not to the size that is decoded.
enum class ColourMatrix { Bt601, Bt709 };

class PixelBuffer {
public:
    PixelBuffer() = default;
    explicit PixelBuffer(std::size_t size); // not cleared: that would cost as much as a copy
    [[nodiscard]] std::span<std::byte> bytes() { return {bytes_.get(), size_}; }
    [[nodiscard]] std::span<std::byte const> bytes() const { return {bytes_.get(), size_}; }

private:
    std::unique_ptr<std::byte[]> bytes_;
    std::size_t size_ = 0;
};

struct VideoFrame {
    PixelBuffer pixels;
    PictureFormat format = PictureFormat::Yuv420p;
    ColourMatrix matrix = ColourMatrix::Bt709;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    Duration pts;          // its position in the media
    std::uint64_t tag = 0; // the seek that it was decoded for
};

namespace video_frame {

// As the fraction that it stands for: 23.976023976 is 24000/1001. 25/1 when it makes no sense.
FrameRate exact_rate(std::optional<double> rate);

// Pictures are counted from 0. A position belongs to the nearest one.
Duration start_of(std::uint64_t number, FrameRate rate);
std::uint64_t number_at(Duration position, FrameRate rate);
// The first one that a cut at this position would hold.
std::uint64_t first_from(Duration position, FrameRate rate);
// How many a stream of this length has.
std::uint64_t count_until(Duration end, FrameRate rate);

// From ffprobe's name for the matrix ("smpte170m") or, when the film does not say, from the height at which
// it is stored.
ColourMatrix matrix_of(std::optional<std::string_view> color_space, std::uint32_t stored_height);

// One byte for each point, rows without padding.
struct Plane {
    std::span<std::byte const> bytes;
    std::uint32_t width;
    std::uint32_t height;
};
// Brightness, blue and red difference; none for a packed picture.
std::optional<std::array<Plane, 3>> planes_of(VideoFrame const& frame);

// Red, green and blue, each as the factors of the three planes (0 to 1) and a constant.
using ColourRows = std::array<std::array<float, 4>, 3>;
ColourRows colour_rows(ColourMatrix matrix);

} // namespace video_frame

} // namespace aiselkwin_core::player
