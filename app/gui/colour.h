#pragma once

// Colours are premultiplied: red, green and blue are already scaled by alpha, so mixing, fading and blending
// treat the four channels alike.

#include <algorithm>
#include <cstdint>

namespace AiSelkwin::gui {

struct Colour {
    std::uint8_t red = 0;
    std::uint8_t green = 0;
    std::uint8_t blue = 0;
    std::uint8_t alpha = 0;

    // From channels that are not yet scaled, as designers write them.
    static constexpr Colour straight(int red, int green, int blue, int alpha = 255) {
        auto const scaled = [alpha](int channel) {
            int const t = channel * alpha + 128;
            return static_cast<std::uint8_t>((t + t / 256) / 256);
        };
        return {scaled(red), scaled(green), scaled(blue), static_cast<std::uint8_t>(alpha)};
    }

    friend constexpr bool operator==(Colour, Colour) = default;
};

inline constexpr Colour white{255, 255, 255, 255};
inline constexpr Colour black{0, 0, 0, 255};
inline constexpr Colour transparent{};

namespace detail {
constexpr std::uint8_t rounded_channel(float value) {
    return static_cast<std::uint8_t>(std::clamp(value + 0.5f, 0.f, 255.f));
}
} // namespace detail

// Faded: 0 is nothing, 1 the colour itself.
constexpr Colour operator*(Colour c, float factor) {
    using detail::rounded_channel;
    return {rounded_channel(c.red * factor), rounded_channel(c.green * factor),
            rounded_channel(c.blue * factor), rounded_channel(c.alpha * factor)};
}

// `from` at 0, `to` at 1.
constexpr Colour mix(Colour from, Colour to, float amount) {
    auto const channel = [amount](std::uint8_t a, std::uint8_t b) {
        return detail::rounded_channel(a * (1 - amount) + b * amount);
    };
    return {channel(from.red, to.red), channel(from.green, to.green), channel(from.blue, to.blue),
            channel(from.alpha, to.alpha)};
}

} // namespace AiSelkwin::gui
