/*
 * Takes new content for a texture and keeps it, with its size and a fresh stamp, in the data that
 * all copies share, until it is sent to the graphics card. Only a Picture has its pixels converted
 * here.
 */
#include "app/gui/texture_data.h"

#include "app/gui/colour.h"
#include "core/base/result.h"

namespace AiSelkwin::gui {

namespace {

void premultiply(std::vector<std::uint8_t>& pixels) {
    for (std::size_t i = 0; i + 3 < pixels.size(); i += 4) {
        // Opaque pixels stay as they are when scaled by alpha, which spares most pictures the
        // work.
        if (pixels[i + 3] == 255) continue;
        Colour const c = Colour::straight(pixels[i], pixels[i + 1], pixels[i + 2], pixels[i + 3]);
        pixels[i] = c.red;
        pixels[i + 1] = c.green;
        pixels[i + 2] = c.blue;
    }
}

} // namespace

void Texture::replace(TextureContent content) {
    if (!data_) return;
    aiselkwin_core::match(
        content,
        [&](Picture& picture) {
            // Missing bytes become zeros and surplus ones are cut: 2 by 2 pixels always make 16
            // bytes. Widening the first factor keeps the product out of 32 bits.
            picture.pixels.resize(std::size_t{picture.width} * picture.height * 4);
            premultiply(picture.pixels);
            data_->width = picture.width;
            data_->height = picture.height;
        },
        [&](SharedPicture const& picture) {
            data_->width = picture.rgba.width;
            data_->height = picture.rgba.height;
        },
        [&](VideoPicture const& picture) {
            data_->width = picture.y.width;
            data_->height = picture.y.height;
        });
    // Moved only now, since the branches above still read and change it.
    data_->content = std::move(content);
    static std::uint64_t contents = 0;
    data_->stamp = ++contents;
}

std::string const& Texture::name() const {
    static std::string const none;
    return data_ ? data_->name : none;
}
std::uint32_t Texture::width() const {
    return data_ ? data_->width : 0;
}
std::uint32_t Texture::height() const {
    return data_ ? data_->height : 0;
}

} // namespace AiSelkwin::gui
