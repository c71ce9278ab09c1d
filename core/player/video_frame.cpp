#include "core/player/video_frame.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace aiselkwin_core::player {

PixelBuffer::PixelBuffer(std::size_t size)
    : bytes_(std::make_unique_for_overwrite<std::byte[]>(size)), size_(size) {}

namespace video_frame {

// By the rate's continued fraction, whose every step is the nearest one with so small a denominator.
FrameRate exact_rate(std::optional<double> rate) {
    constexpr double same = 1e-9; // not a picture apart in a year
    if (!rate || !(*rate > 0.001 && *rate < 1000)) return {};
    struct Fraction {
        double over, under;
    } before{1, 0}, found{std::floor(*rate), 1};
    for (double rest = *rate; std::abs(found.over / found.under / *rate - 1) > same;) {
        rest = 1 / (rest - std::floor(rest));
        auto const whole = std::floor(rest);
        before = std::exchange(found, {whole * found.over + before.over, whole * found.under + before.under});
    }
    return {.numerator = static_cast<std::uint32_t>(found.over),
            .denominator = static_cast<std::uint32_t>(found.under)};
}

Duration start_of(std::uint64_t number, FrameRate rate) {
    if (number > std::numeric_limits<std::uint64_t>::max() / rate.denominator) return Duration::longest();
    auto const ticks = number * rate.denominator;
    return {ticks / rate.numerator,
            static_cast<std::uint32_t>(ticks % rate.numerator * 1'000'000'000 / rate.numerator)};
}

namespace {

// The position in pictures, and so many eighths of one more, cut to a whole number.
std::uint64_t number_with(std::uint64_t eighths, Duration position, FrameRate rate) {
    constexpr auto largest = std::numeric_limits<std::uint64_t>::max();
    if (position.whole_seconds() > largest / rate.numerator) return largest;
    // Whole seconds first: what is left then fits, and nothing is lost to rounding.
    auto const ticks = position.whole_seconds() * rate.numerator;
    auto const second = std::uint64_t(rate.denominator) * 1'000'000'000;
    auto const rest = ticks % rate.denominator * 1'000'000'000 +
                      std::uint64_t(position.subsecond_nanoseconds()) * rate.numerator + second / 8 * eighths;
    return ticks / rate.denominator + rest / second;
}

} // namespace

std::uint64_t number_at(Duration position, FrameRate rate) {
    return number_with(4, position, rate);
}

// Times are cut or rounded to milliseconds on their way: a little after its start still belongs to a picture.
std::uint64_t first_from(Duration position, FrameRate rate) {
    return number_with(7, position, rate);
}

std::uint64_t count_until(Duration end, FrameRate rate) {
    return number_with(1, end, rate);
}

ColourMatrix matrix_of(std::optional<std::string_view> color_space, std::uint32_t stored_height) {
    // RGB films are converted with the older matrix by default.
    constexpr std::string_view older[] = {"smpte170m", "bt470bg", "fcc", "gbr"};
    constexpr std::string_view newer[] = {"bt709", "smpte240m", "bt2020nc", "bt2020c"};
    if (color_space && std::ranges::count(older, *color_space) > 0) return ColourMatrix::Bt601;
    if (color_space && std::ranges::count(newer, *color_space) > 0) return ColourMatrix::Bt709;
    return stored_height >= 720 ? ColourMatrix::Bt709 : ColourMatrix::Bt601;
}

std::optional<std::array<Plane, 3>> planes_of(VideoFrame const& frame) {
    auto const bytes = frame.pixels.bytes();
    auto const luma = std::size_t(frame.width) * frame.height;
    auto const chroma = luma / 4;
    if (frame.format != PictureFormat::Yuv420p || bytes.size() != luma + 2 * chroma) return std::nullopt;
    auto const width = frame.width / 2;
    auto const height = frame.height / 2;
    return std::array<Plane, 3>{Plane{bytes.first(luma), frame.width, frame.height},
                                Plane{bytes.subspan(luma, chroma), width, height},
                                Plane{bytes.last(chroma), width, height}};
}

ColourRows colour_rows(ColourMatrix matrix) {
    // Brightness reaches from 16 to 235 of 255; the colour planes are centred on 128.
    constexpr float gain = 255.0f / 219;
    constexpr float black = gain * 16 / 255;
    constexpr float centre = 128.0f / 255;
    struct Factors {
        float red, green_of_blue, green_of_red, blue;
    };
    auto const f = matrix == ColourMatrix::Bt709 ? Factors{1.792741f, -0.213249f, -0.532909f, 2.112402f}
                                                 : Factors{1.596027f, -0.391762f, -0.812968f, 2.017232f};
    auto const row = [](float of_blue, float of_red) {
        return std::array<float, 4>{gain, of_blue, of_red, -black - centre * (of_blue + of_red)};
    };
    return {row(0, f.red), row(f.green_of_blue, f.green_of_red), row(f.blue, 0)};
}

} // namespace video_frame

} // namespace aiselkwin_core::player
