#pragma once

// Pictures for Painter::image. A Texture is made by Context::texture and may be given new content at any time
// on the window thread; the pixels go to the graphics card with the next frame. The last copy that goes away
// frees it, after the frame that may still show it.

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <variant>
#include <vector>

namespace AiSelkwin::gui {

// Four bytes a pixel (red, green, blue, alpha), row by row from the top, not scaled by alpha.
struct Picture {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::vector<std::uint8_t> pixels;
};

// Pixels that somebody else owns: they are sent from where they lie, and `owner` is let go of afterwards.
struct Plane {
    std::uint8_t const* pixels = nullptr;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    std::size_t row_length = 0; // in bytes
};
struct SharedPicture { // RGBA, opaque
    Plane rgba;
    std::shared_ptr<void const> owner;
};
struct VideoPicture { // one byte a sample
    Plane y, u, v;
    // Red, green and blue, each from (y, u, v, 1) with samples from 0 to 1.
    std::array<std::array<float, 4>, 3> to_rgb;
    std::shared_ptr<void const> owner;
};
using TextureContent = std::variant<Picture, SharedPicture, VideoPicture>;

class Texture {
public:
    struct Data;

    Texture() = default; // shows nothing
    explicit Texture(std::shared_ptr<Data> data) : data_(std::move(data)) {}

    void replace(TextureContent content);
    [[nodiscard]] std::string const& name() const;
    [[nodiscard]] std::uint32_t width() const;
    [[nodiscard]] std::uint32_t height() const;
    explicit operator bool() const { return data_ != nullptr; }
    [[nodiscard]] std::shared_ptr<Data> const& data() const { return data_; }

private:
    std::shared_ptr<Data> data_;
};

} // namespace AiSelkwin::gui
