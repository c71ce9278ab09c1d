#pragma once

// The window's last frame in the computer's own memory, where no graphics card draws. OpenGL is still what paints into
// it, but pictures are copied: to look each of their pixels up in a texture costs fifty times more.

#include "app/gui/changes.h"
#include "app/gui/texture_data.h"

class QOpenGLExtraFunctions;

namespace AiSelkwin::gui {

class KeptFrame {
public:
    explicit KeptFrame(QOpenGLExtraFunctions& gl);

    // OpenGL keeps pixels in the order in which they are first given, if it may choose. This one is the
    // window's: only between equals is a copy a copy.
    static constexpr std::uint32_t order = 0x80E1; // GL_BGRA
    static std::uint32_t memory_for(std::uint32_t order_of_pixels);

    // What is painted from now on goes into it. True when it is a new one, which is empty.
    bool begin(int width, int height);
    void show(); // on the window

    // Its row at the top is row 0, unlike a window's.
    void copy(Texture::Data const& picture, Cover const& cover, PixelRect const& part);
    // The same in the window's colours, until the next call.
    [[nodiscard]] Plane converted(VideoPicture const& picture);

private:
    QOpenGLExtraFunctions& gl_;
    std::uint32_t frame_ = 0, pixels_ = 0, source_ = 0;
    int width_ = 0, height_ = 0;
    std::vector<std::uint8_t> converted_;
};

} // namespace AiSelkwin::gui
