#include "app/gui/renderer.h"

#include "core/base/log.h"
#include "core/base/result.h"

#include <QOpenGLExtraFunctions>
#include <cstddef>

namespace AiSelkwin::gui {

namespace {

constexpr aiselkwin_core::log::Logger logger{"AiSelkwin::gui::renderer"};

constexpr char const* vertex_shader = R"(#version 330 core
layout(location = 0) in vec2 at;
layout(location = 1) in vec2 texture_at;
layout(location = 2) in vec4 colour;
uniform vec2 points_to_screen;
uniform float texture_scale;
out vec2 place;
out vec4 tint;
void main() {
    place = texture_at * texture_scale;
    tint = colour;
    gl_Position = vec4(at.x * points_to_screen.x - 1, 1 - at.y * points_to_screen.y, 0, 1);
})";

constexpr char const* picture_shader = R"(#version 330 core
in vec2 place;
in vec4 tint;
uniform sampler2D plane_0;
out vec4 pixel;
void main() { pixel = tint * texture(plane_0, place); })";

constexpr char const* video_shader = R"(#version 330 core
in vec2 place;
in vec4 tint;
uniform sampler2D plane_0, plane_1, plane_2;
uniform vec4 to_rgb[3];
out vec4 pixel;
void main() {
    vec4 yuv = vec4(texture(plane_0, place).r, texture(plane_1, place).r, texture(plane_2, place).r, 1);
    vec3 rgb = vec3(dot(yuv, to_rgb[0]), dot(yuv, to_rgb[1]), dot(yuv, to_rgb[2]));
    pixel = tint * vec4(clamp(rgb, 0, 1), 1);
})";

void const* offset(std::size_t bytes) {
    return reinterpret_cast<void const*>(bytes);
}

} // namespace

std::expected<std::unique_ptr<Renderer>, std::string> Renderer::start(QOpenGLExtraFunctions& gl) {
    std::unique_ptr<Renderer> renderer(new Renderer(gl));
    renderer->pictures_ = TRY(renderer->build(picture_shader));
    renderer->videos_ = TRY(renderer->build(video_shader));
    renderer->make_buffers();
    return renderer;
}

void Renderer::make_buffers() {
    gl_.glGenVertexArrays(1, &vertex_array_);
    gl_.glBindVertexArray(vertex_array_);
    gl_.glGenBuffers(1, &vertices_);
    gl_.glGenBuffers(1, &indices_);
    gl_.glBindBuffer(GL_ARRAY_BUFFER, vertices_);
    gl_.glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices_);
    for (GLuint attribute : {0u, 1u, 2u})
        gl_.glEnableVertexAttribArray(attribute);
    gl_.glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, sizeof(Vertex), offset(offsetof(Vertex, at)));
    gl_.glVertexAttribPointer(1, 2, GL_FLOAT, GL_FALSE, sizeof(Vertex), offset(offsetof(Vertex, u)));
    gl_.glVertexAttribPointer(2, 4, GL_UNSIGNED_BYTE, GL_TRUE, sizeof(Vertex),
                              offset(offsetof(Vertex, colour)));

    // Glyphs lie on whole pixels: the nearest one is the right one, and costs the least.
    gl_.glGenTextures(1, &atlas_);
    gl_.glBindTexture(GL_TEXTURE_2D, atlas_);
    for (GLenum channel :
         {GL_TEXTURE_SWIZZLE_R, GL_TEXTURE_SWIZZLE_G, GL_TEXTURE_SWIZZLE_B, GL_TEXTURE_SWIZZLE_A})
        gl_.glTexParameteri(GL_TEXTURE_2D, channel, GL_RED);
    gl_.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    gl_.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    gl_.glTexImage2D(GL_TEXTURE_2D, 0, GL_R8, Fonts::atlas_side, Fonts::atlas_side, 0, GL_RED,
                     GL_UNSIGNED_BYTE, nullptr);

    GLint largest = 0;
    gl_.glGetIntegerv(GL_MAX_TEXTURE_SIZE, &largest);
    largest_texture_ = static_cast<std::uint32_t>(largest);
    if (auto const* name = gl_.glGetString(GL_RENDERER)) graphics_card_ = reinterpret_cast<char const*>(name);
}

std::expected<Renderer::Program, std::string> Renderer::build(char const* fragment_source) {
    Program program{.name = gl_.glCreateProgram()};
    for (auto [kind, source] :
         {std::pair(GL_VERTEX_SHADER, vertex_shader), {GL_FRAGMENT_SHADER, fragment_source}}) {
        GLuint const shader = gl_.glCreateShader(static_cast<GLenum>(kind));
        gl_.glShaderSource(shader, 1, &source, nullptr);
        gl_.glCompileShader(shader);
        gl_.glAttachShader(program.name, shader);
        gl_.glDeleteShader(shader);
    }
    gl_.glLinkProgram(program.name);
    GLint linked = 0;
    gl_.glGetProgramiv(program.name, GL_LINK_STATUS, &linked);
    if (!linked) {
        char text[1000] = "";
        gl_.glGetProgramInfoLog(program.name, sizeof text, nullptr, text);
        return std::unexpected(std::string(text));
    }
    gl_.glUseProgram(program.name);
    program.points_to_screen = gl_.glGetUniformLocation(program.name, "points_to_screen");
    program.texture_scale = gl_.glGetUniformLocation(program.name, "texture_scale");
    program.to_rgb = gl_.glGetUniformLocation(program.name, "to_rgb");
    for (int plane = 0; plane < 3; plane++) {
        char const name[] = {'p', 'l', 'a', 'n', 'e', '_', static_cast<char>('0' + plane), 0};
        gl_.glUniform1i(gl_.glGetUniformLocation(program.name, name), plane);
    }
    return program;
}

void Renderer::upload_glyphs(Fonts& fonts) {
    Fonts::ChangedRows const changed = fonts.take_changes();
    if (changed.end <= changed.first) return;
    gl_.glActiveTexture(GL_TEXTURE0);
    gl_.glBindTexture(GL_TEXTURE_2D, atlas_);
    gl_.glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    gl_.glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    gl_.glTexSubImage2D(GL_TEXTURE_2D, 0, 0, changed.first, Fonts::atlas_side, changed.end - changed.first,
                        GL_RED, GL_UNSIGNED_BYTE,
                        changed.pixels +
                            std::size_t{Fonts::atlas_side} * static_cast<std::size_t>(changed.first));
}

// The card keeps a picture's memory for as long as its size stays the same: a playing video only sends
// samples.
void Renderer::upload_plane(Texture::Data& texture, std::size_t plane, Plane const& pixels, bool colours) {
    GLenum const format = colours ? GL_RGBA : GL_RED;
    auto const width = static_cast<GLsizei>(pixels.width);
    auto const height = static_cast<GLsizei>(pixels.height);
    std::uint64_t const extent =
        std::uint64_t{pixels.width} << 33 | std::uint64_t{pixels.height} << 1 | colours;
    gl_.glBindTexture(GL_TEXTURE_2D, texture.names[plane]);
    gl_.glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    gl_.glPixelStorei(GL_UNPACK_ROW_LENGTH, static_cast<GLint>(pixels.row_length / (colours ? 4 : 1)));
    if (texture.extents[plane] != extent) {
        texture.extents[plane] = extent;
        gl_.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
        gl_.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
        gl_.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
        gl_.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
        gl_.glTexImage2D(GL_TEXTURE_2D, 0, colours ? GL_RGBA8 : GL_R8, width, height, 0, format,
                         GL_UNSIGNED_BYTE, pixels.pixels);
    } else {
        gl_.glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, format, GL_UNSIGNED_BYTE, pixels.pixels);
    }
}

void Renderer::upload(Texture::Data& texture) {
    if (!texture.content) return;
    TextureContent const content = *std::exchange(texture.content, std::nullopt);
    std::size_t const planes = std::holds_alternative<VideoPicture>(content) ? 3 : 1;
    if (texture.width == 0 || texture.height == 0 || texture.width > largest_texture_ ||
        texture.height > largest_texture_) {
        logger.warn("the picture \"{}\" of {} × {} pixels cannot be shown", texture.name, texture.width,
                    texture.height);
        return;
    }
    texture.discarded = discarded_;
    if (texture.names.size() != planes) {
        discarded_->insert(discarded_->end(), texture.names.begin(), texture.names.end());
        texture.names.assign(planes, 0);
        texture.extents.assign(planes, 0);
        gl_.glGenTextures(static_cast<GLsizei>(planes), texture.names.data());
    }
    gl_.glActiveTexture(GL_TEXTURE0);
    texture.to_rgb.reset();
    aiselkwin_core::match(
        content,
        [&](Picture const& picture) {
            upload_plane(
                texture, 0,
                {picture.pixels.data(), picture.width, picture.height, std::size_t{picture.width} * 4}, true);
        },
        [&](SharedPicture const& picture) { upload_plane(texture, 0, picture.rgba, true); },
        [&](VideoPicture const& picture) {
            upload_plane(texture, 0, picture.y, false);
            upload_plane(texture, 1, picture.u, false);
            upload_plane(texture, 2, picture.v, false);
            texture.to_rgb = picture.to_rgb;
        });
}

void Renderer::use(Texture::Data* texture, Size area) {
    Program const& program = texture && texture->to_rgb ? videos_ : pictures_;
    gl_.glUseProgram(program.name);
    gl_.glUniform2f(program.points_to_screen, 2 / area.width, 2 / area.height);
    gl_.glUniform1f(program.texture_scale, texture ? 1 : 1.f / Fonts::atlas_side);
    if (texture && texture->to_rgb) gl_.glUniform4fv(program.to_rgb, 3, texture->to_rgb->front().data());
    std::size_t const planes = texture ? texture->names.size() : 1;
    for (std::size_t i = planes; i-- > 0;) {
        gl_.glActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(i));
        gl_.glBindTexture(GL_TEXTURE_2D, texture ? texture->names[i] : atlas_);
    }
}

void Renderer::draw(Canvas& canvas, Size area, int width, int height) {
    upload_glyphs(canvas.fonts);
    gl_.glViewport(0, 0, width, height);
    gl_.glDisable(GL_SCISSOR_TEST);
    gl_.glClearColor(0, 0, 0, 1);
    gl_.glClear(GL_COLOR_BUFFER_BIT);
    gl_.glEnable(GL_SCISSOR_TEST);
    gl_.glEnable(GL_BLEND);
    gl_.glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    gl_.glBindVertexArray(vertex_array_);

    for (auto& [layer, list] : canvas.layers) {
        if (list.indices.empty()) continue;
        gl_.glBindBuffer(GL_ARRAY_BUFFER, vertices_);
        gl_.glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(list.vertices.size() * sizeof(Vertex)),
                         list.vertices.data(), GL_STREAM_DRAW);
        gl_.glBufferData(GL_ELEMENT_ARRAY_BUFFER,
                         static_cast<GLsizeiptr>(list.indices.size() * sizeof(std::uint32_t)),
                         list.indices.data(), GL_STREAM_DRAW);
        std::optional<Texture::Data*> in_use;
        for (DrawCommand const& command : list.commands) {
            auto const pixels = [&](float points) {
                return static_cast<GLint>(std::lround(points * canvas.density));
            };
            GLint const left = pixels(command.clip.left), right = pixels(command.clip.right);
            GLint const top = pixels(command.clip.top), bottom = pixels(command.clip.bottom);
            if (command.indices == 0 || right <= left || bottom <= top) continue;
            Texture::Data* const texture = command.texture.get();
            if (texture) {
                upload(*texture);
                if (texture->names.empty()) continue;
            }
            if (in_use != texture || texture) use(texture, area);
            in_use = texture;
            gl_.glScissor(left, height - bottom, right - left, bottom - top);
            gl_.glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(command.indices), GL_UNSIGNED_INT,
                               offset(std::size_t{command.first_index} * sizeof(std::uint32_t)));
        }
    }
}

void Renderer::discard_textures() {
    if (discarded_->empty()) return;
    gl_.glDeleteTextures(static_cast<GLsizei>(discarded_->size()), discarded_->data());
    discarded_->clear();
}

Picture Renderer::read_back(int width, int height) {
    Picture picture{static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height), {}};
    std::size_t const row = std::size_t{picture.width} * 4;
    std::vector<std::uint8_t> upside_down(row * picture.height);
    gl_.glPixelStorei(GL_PACK_ALIGNMENT, 1);
    gl_.glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, upside_down.data());
    picture.pixels.reserve(upside_down.size());
    for (std::uint32_t y = picture.height; y-- > 0;) {
        auto const start = upside_down.begin() + static_cast<std::ptrdiff_t>(row * y);
        picture.pixels.insert(picture.pixels.end(), start, start + static_cast<std::ptrdiff_t>(row));
    }
    return picture;
}

} // namespace AiSelkwin::gui
