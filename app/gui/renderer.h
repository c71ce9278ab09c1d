#pragma once

// Shows a Canvas with OpenGL 3.3. Used only while the window's OpenGL context is current. Without a graphics
// card the last frame is kept, and only what changed is painted into it.

#include "app/gui/canvas.h"
#include "app/gui/kept_frame.h"
#include "app/gui/texture_data.h"

#include <expected>

class QOpenGLExtraFunctions;

namespace AiSelkwin::gui {

class Renderer {
public:
    // Fails with the graphics card's own words.
    static std::expected<std::unique_ptr<Renderer>, std::string> start(QOpenGLExtraFunctions& gl);

    // `area` in points fills `width` times `height` pixels.
    void draw(Canvas& canvas, Size area, int width, int height);
    void discard_textures(); // after the frame that may still have shown them
    [[nodiscard]] Picture read_back(int width, int height);

    [[nodiscard]] std::uint32_t largest_texture() const { return largest_texture_; }
    [[nodiscard]] std::string const& graphics_card() const { return graphics_card_; }

private:
    struct Program {
        std::uint32_t name = 0;
        int points_to_screen = -1;
        int upwards = -1;
        int texture_scale = -1;
        int to_rgb = -1;
    };
    struct Frame {
        Size area;
        float density;
        int height;
        std::optional<Cover> cover;
    };
    struct Run { // what one call draws
        DrawCommand const* command;
        bool plain; // shapes without a picture, so large that looking into the atlas is worth avoiding
        std::uint32_t first, indices;
    };
    explicit Renderer(QOpenGLExtraFunctions& gl) : gl_(gl) {}
    std::expected<Program, std::string> build(char const* fragment_source);
    void make_buffers();
    void upload_glyphs(Fonts& fonts);
    void paint(Frame const& frame, int layer, DrawList const& list, Part const& part);
    std::vector<Run> gather(Frame const& frame, DrawList const& list, std::size_t first,
                            PixelRect const& part);
    void cut(Frame const& frame, PixelRect const& to);
    void upload(Texture::Data& texture);
    void upload_plane(Texture::Data& texture, std::size_t plane, Plane const& pixels, std::uint32_t order);
    void use(Program const& program, Texture::Data const* texture, Size area);

    QOpenGLExtraFunctions& gl_;
    Program pictures_, videos_, plain_;
    std::vector<std::uint32_t> gathered_; // indices of the part that is painted
    std::uint32_t vertex_array_ = 0, vertices_ = 0, indices_ = 0, atlas_ = 0;
    std::optional<KeptFrame> kept_; // where no graphics card draws
    Changes changes_;
    std::uint32_t largest_texture_ = 0;
    std::string graphics_card_;
    std::shared_ptr<Discarded> discarded_ = std::make_shared<Discarded>();
};

} // namespace AiSelkwin::gui
