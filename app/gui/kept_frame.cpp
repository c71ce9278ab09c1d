/*
 * Keeps the window's picture in a texture and fills it by copying blocks of pixels. begin binds
 * its framebuffer for whatever is painted next, copy brings in a picture through a second
 * framebuffer, and show sends the whole to the window. Video planes become BGRA bytes on the
 * processor, by sums of whole numbers. begin has to come first: it makes the storage, and copy and
 * show count on the bindings that it leaves.
 */
#include "app/gui/kept_frame.h"

#include <QOpenGLExtraFunctions>
#include <array>
#include <cmath>

namespace AiSelkwin::gui {

namespace {

constexpr int fraction_bits = 13;
using Factors = std::array<std::array<int, 4>, 3>; // as in VideoPicture, for samples from 0 to 255

// The fourth factor is added without a sample, so it is scaled to bytes here: -0.5 becomes -0.5 *
// 255 * 8192 = -1044480.
Factors factors_of(VideoPicture const& picture) {
    Factors factors{};
    for (std::size_t channel = 0; channel < 3; channel++)
        for (std::size_t i = 0; i < 4; i++)
            factors[channel][i] = static_cast<int>(
                std::lround(picture.to_rgb[channel][i] * (i == 3 ? 255 : 1) * (1 << fraction_bits)));
    return factors;
}

// Many pixels at a time, which the compiler sees only at this level.
[[gnu::optimize("O3")]] void convert_row(std::uint8_t const* __restrict y, std::uint8_t const* __restrict u,
                                         std::uint8_t const* __restrict v, std::uint8_t* __restrict bgra,
                                         std::size_t pairs, Factors const& factors) {
    auto const [red, green, blue] = factors;
    auto const channel = [](int value) {
        return static_cast<std::uint8_t>(std::clamp(value >> fraction_bits, 0, 255));
    };
    // Two pixels share one u and one v, so their part is summed once. Pair 3 reads y[6] and y[7]
    // with u[3] and v[3], and writes bytes 24 to 31.
    for (std::size_t i = 0; i < pairs; i++) {
        int const of_red = red[1] * u[i] + red[2] * v[i] + red[3];
        int const of_green = green[1] * u[i] + green[2] * v[i] + green[3];
        int const of_blue = blue[1] * u[i] + blue[2] * v[i] + blue[3];
        for (std::size_t k = 0; k < 2; k++) {
            int const light = y[2 * i + k];
            bgra[8 * i + 4 * k] = channel(blue[0] * light + of_blue);
            bgra[8 * i + 4 * k + 1] = channel(green[0] * light + of_green);
            bgra[8 * i + 4 * k + 2] = channel(red[0] * light + of_red);
            bgra[8 * i + 4 * k + 3] = 255;
        }
    }
}

} // namespace

KeptFrame::KeptFrame(QOpenGLExtraFunctions& gl) : gl_(gl) {
    gl_.glGenFramebuffers(1, &frame_);
    gl_.glGenFramebuffers(1, &source_);
    gl_.glGenTextures(1, &pixels_);
}

GLenum KeptFrame::memory_for(GLenum order_of_pixels) {
    if (order_of_pixels == order) return GL_RGBA;
    return order_of_pixels == GL_RED ? GL_R8 : GL_RGBA8;
}

// At an unchanged size the pixels of the last frame stay. New storage has undefined contents, so
// after true the whole window must be painted.
bool KeptFrame::begin(int width, int height) {
    gl_.glBindFramebuffer(GL_FRAMEBUFFER, frame_);
    if (width == width_ && height == height_) return false;
    width_ = width;
    height_ = height;
    gl_.glActiveTexture(GL_TEXTURE0);
    gl_.glBindTexture(GL_TEXTURE_2D, pixels_);
    gl_.glTexImage2D(GL_TEXTURE_2D, 0, static_cast<GLint>(memory_for(order)), width, height, 0, order,
                     GL_UNSIGNED_BYTE, nullptr);
    gl_.glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, pixels_, 0);
    return true;
}

void KeptFrame::show() {
    gl_.glDisable(GL_SCISSOR_TEST);
    gl_.glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    // Top and bottom are swapped because a window's rows count from below: row 0 goes to the upper
    // edge.
    gl_.glBlitFramebuffer(0, 0, width_, height_, 0, height_, width_, 0, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    gl_.glBindFramebuffer(GL_FRAMEBUFFER, 0);
}

void KeptFrame::copy(Texture::Data const& picture, Cover const& cover, PixelRect const& part) {
    PixelRect const to = part.common(cover.place);
    if (to.empty()) return;
    gl_.glDisable(GL_SCISSOR_TEST);
    gl_.glBindFramebuffer(GL_READ_FRAMEBUFFER, source_);
    gl_.glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, picture.names[0], 0);
    // Window places become places in the picture: with cover.left 100, column 130 is read from
    // column 30. Both sides have the same size, so nothing is scaled.
    gl_.glBlitFramebuffer(to.left - cover.left, to.top - cover.top, to.right - cover.left,
                          to.bottom - cover.top, to.left, to.top, to.right, to.bottom, GL_COLOR_BUFFER_BIT,
                          GL_NEAREST);
    gl_.glBindFramebuffer(GL_READ_FRAMEBUFFER, frame_);
    gl_.glEnable(GL_SCISSOR_TEST);
}

Plane KeptFrame::converted(VideoPicture const& picture) {
    std::size_t const width = picture.y.width;
    Factors const factors = factors_of(picture);
    converted_.resize(width * picture.y.height * 4);
    // Rows 6 and 7 both take row 3 of u and v.
    for (std::size_t row = 0; row < picture.y.height; row++)
        convert_row(picture.y.pixels + row * picture.y.row_length,
                    picture.u.pixels + row / 2 * picture.u.row_length,
                    picture.v.pixels + row / 2 * picture.v.row_length, &converted_[row * width * 4],
                    width / 2, factors);
    return {converted_.data(), picture.y.width, picture.y.height, width * 4};
}

} // namespace AiSelkwin::gui
