/*
 * Turns a canvas into OpenGL calls. A frame first sends changed glyph rows and new pictures to the
 * card, then clears and paints the layers in order, with the shapes of each layer gathered into
 * runs that share a command and a program. With a software renderer `kept_` is set, and the same
 * path paints only the parts that changed into a kept frame, which is then shown. That one choice
 * also decides which way is up, how video is converted and which shader fills large shapes.
 * Replaced textures wait in a shared list until discard_textures.
 */
#include "app/gui/renderer.h"

#include "core/base/log.h"
#include "core/base/result.h"

#include <QOpenGLExtraFunctions>
#include <cstddef>

namespace AiSelkwin::gui {

namespace {

constexpr aiselkwin_core::log::Logger logger{"AiSelkwin::gui::renderer"};

// The tint comes before the place: where a stretched picture fills whole tiles, Mesa 22's software renderer
// may take the first of the two for the tint.
constexpr char const* vertex_shader = R"(#version 330 core
layout(location = 0) in vec2 at;
layout(location = 1) in vec2 texture_at;
layout(location = 2) in vec4 colour;
uniform vec2 points_to_screen;
uniform float upwards;
uniform float texture_scale;
out vec4 tint;
out vec2 place;
void main() {
    place = texture_at * texture_scale;
    tint = colour;
    gl_Position = vec4(at.x * points_to_screen.x - 1, upwards * (1 - at.y * points_to_screen.y), 0, 1);
})";

// Also draws glyphs and shapes without a picture: they read the atlas, whose single channel stands
// in for all four.
constexpr char const* picture_shader = R"(#version 330 core
in vec4 tint;
in vec2 place;
uniform sampler2D plane_0;
out vec4 pixel;
void main() { pixel = tint * texture(plane_0, place); })";

constexpr char const* plain_shader = R"(#version 330 core
in vec4 tint;
out vec4 pixel;
void main() { pixel = tint; })";

// The fourth component of `yuv` is 1, so the last number of each row in `to_rgb` is a constant
// that is added to that colour.
constexpr char const* video_shader = R"(#version 330 core
in vec4 tint;
in vec2 place;
uniform sampler2D plane_0, plane_1, plane_2;
uniform vec4 to_rgb[3];
out vec4 pixel;
void main() {
    vec4 yuv = vec4(texture(plane_0, place).r, texture(plane_1, place).r, texture(plane_2, place).r, 1);
    vec3 rgb = vec3(dot(yuv, to_rgb[0]), dot(yuv, to_rgb[1]), dot(yuv, to_rgb[2]));
    pixel = tint * vec4(clamp(rgb, 0, 1), 1);
})";

// With a buffer bound, OpenGL takes byte offsets into it through parameters that are typed as
// pointers.
void const* offset(std::size_t bytes) {
    return reinterpret_cast<void const*>(bytes);
}

} // namespace

// The first program that does not link ends the start, and its log becomes the error. The buffers
// and the atlas are made last, once all three programs exist.
std::expected<std::unique_ptr<Renderer>, std::string> Renderer::start(QOpenGLExtraFunctions& gl) {
    std::unique_ptr<Renderer> renderer(new Renderer(gl));
    renderer->pictures_ = TRY(renderer->build(picture_shader));
    renderer->videos_ = TRY(renderer->build(video_shader));
    renderer->plain_ = TRY(renderer->build(plain_shader));
    renderer->make_buffers();
    return renderer;
}

void Renderer::make_buffers() {
    gl_.glGenVertexArrays(1, &vertex_array_);
    gl_.glBindVertexArray(vertex_array_);
    gl_.glGenBuffers(1, &vertices_);
    gl_.glGenBuffers(1, &indices_);
    gl_.glBindBuffer(GL_ARRAY_BUFFER, vertices_);
    // The vertex array remembers this binding and the attribute layout below, so draw only binds
    // the array to get both back. It does not remember GL_ARRAY_BUFFER, which draw therefore binds
    // again before it fills it.
    gl_.glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices_);
    for (GLuint attribute : {0u, 1u, 2u})
        gl_.glEnableVertexAttribArray(attribute);
    gl_.glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, sizeof(Vertex), offset(offsetof(Vertex, at)));
    gl_.glVertexAttribPointer(1, 2, GL_FLOAT, GL_FALSE, sizeof(Vertex), offset(offsetof(Vertex, u)));
    // GL_TRUE maps the bytes to 0 to 1: a byte of 255 reaches the shader as 1.0.
    gl_.glVertexAttribPointer(2, 4, GL_UNSIGNED_BYTE, GL_TRUE, sizeof(Vertex),
                              offset(offsetof(Vertex, colour)));

    // Glyphs lie on whole pixels: the nearest one is the right one, and costs the least.
    gl_.glGenTextures(1, &atlas_);
    gl_.glBindTexture(GL_TEXTURE_2D, atlas_);
    // Every channel reads the red one, so coverage scales colour and alpha alike, as the blending
    // in draw expects. Half coverage of a tint (1, 1, 1, 1) gives (0.5, 0.5, 0.5, 0.5).
    for (GLenum channel :
         {GL_TEXTURE_SWIZZLE_R, GL_TEXTURE_SWIZZLE_G, GL_TEXTURE_SWIZZLE_B, GL_TEXTURE_SWIZZLE_A})
        gl_.glTexParameteri(GL_TEXTURE_2D, channel, GL_RED);
    gl_.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
    gl_.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    // This only reserves the memory; the glyphs arrive row by row in upload_glyphs.
    gl_.glTexImage2D(GL_TEXTURE_2D, 0, GL_R8, Fonts::atlas_side, Fonts::atlas_side, 0, GL_RED,
                     GL_UNSIGNED_BYTE, nullptr);

    GLint largest = 0;
    gl_.glGetIntegerv(GL_MAX_TEXTURE_SIZE, &largest);
    largest_texture_ = static_cast<std::uint32_t>(largest);
    if (auto const* name = gl_.glGetString(GL_RENDERER)) graphics_card_ = reinterpret_cast<char const*>(name);
    // Both names belong to Mesa's renderers that draw on the processor. If the driver gives no
    // name, the string stays empty and no frame is kept.
    if (graphics_card_.starts_with("llvmpipe") || graphics_card_.starts_with("softpipe")) kept_.emplace(gl_);
}

std::expected<Renderer::Program, std::string> Renderer::build(char const* fragment_source) {
    Program program{.name = gl_.glCreateProgram()};
    for (auto [kind, source] :
         {std::pair(GL_VERTEX_SHADER, vertex_shader), {GL_FRAGMENT_SHADER, fragment_source}}) {
        GLuint const shader = gl_.glCreateShader(static_cast<GLenum>(kind));
        gl_.glShaderSource(shader, 1, &source, nullptr);
        gl_.glCompileShader(shader);
        gl_.glAttachShader(program.name, shader);
        // An attached shader is only marked here and goes when its program lets go of it.
        gl_.glDeleteShader(shader);
    }
    // A shader that did not compile makes the link fail too, so the one check below covers both
    // stages.
    gl_.glLinkProgram(program.name);
    GLint linked = 0;
    gl_.glGetProgramiv(program.name, GL_LINK_STATUS, &linked);
    if (!linked) {
        char text[1000] = "";
        gl_.glGetProgramInfoLog(program.name, sizeof text, nullptr, text);
        return std::unexpected(std::string(text));
    }
    // glUniform1i writes to the program in use, so this must come before the samplers are set.
    gl_.glUseProgram(program.name);
    program.points_to_screen = gl_.glGetUniformLocation(program.name, "points_to_screen");
    program.upwards = gl_.glGetUniformLocation(program.name, "upwards");
    program.texture_scale = gl_.glGetUniformLocation(program.name, "texture_scale");
    program.to_rgb = gl_.glGetUniformLocation(program.name, "to_rgb");
    // Ties plane_0 to texture unit 0, plane_1 to unit 1 and plane_2 to unit 2, once for good. A
    // shader without one of them yields location -1, which OpenGL silently ignores; the same holds
    // for the uniforms above.
    for (int plane = 0; plane < 3; plane++) {
        char const name[] = {'p', 'l', 'a', 'n', 'e', '_', static_cast<char>('0' + plane), 0};
        gl_.glUniform1i(gl_.glGetUniformLocation(program.name, name), plane);
    }
    return program;
}

void Renderer::upload_glyphs(Fonts& fonts) {
    Fonts::ChangedRows const changed = fonts.take_changes();
    if (changed.end <= changed.first) return;
    if (changed.first == 0 && changed.end == Fonts::atlas_side)
        changes_.forget(); // other glyphs, same places
    gl_.glActiveTexture(GL_TEXTURE0);
    gl_.glBindTexture(GL_TEXTURE_2D, atlas_);
    // These settings outlast the call, and upload_plane leaves the row length of its last picture
    // behind. Atlas rows are one byte per pixel without padding, so both are set again here.
    gl_.glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    gl_.glPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    gl_.glTexSubImage2D(GL_TEXTURE_2D, 0, 0, changed.first, Fonts::atlas_side, changed.end - changed.first,
                        GL_RED, GL_UNSIGNED_BYTE,
                        changed.pixels +
                            std::size_t{Fonts::atlas_side} * static_cast<std::size_t>(changed.first));
}

// The card keeps a picture's memory for as long as its size stays the same: a playing video only sends
// samples.
void Renderer::upload_plane(Texture::Data& texture, std::size_t plane, Plane const& pixels, GLenum order) {
    bool const colours = order != GL_RED;
    auto const width = static_cast<GLsizei>(pixels.width);
    auto const height = static_cast<GLsizei>(pixels.height);
    // Width, height and kind in one number, to compare at once: 2 × 3 pixels in colour give 2 <<
    // 33 | 3 << 1 | 1. A fresh texture holds 0, which no plane with pixels can match, so its
    // memory is allocated first.
    std::uint64_t const extent =
        std::uint64_t{pixels.width} << 33 | std::uint64_t{pixels.height} << 1 | colours;
    gl_.glBindTexture(GL_TEXTURE_2D, texture.names[plane]);
    gl_.glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    // OpenGL counts this in pixels, not bytes: a colour row of 7680 bytes is 1920 pixels long. It
    // lets rows with padding at their end be sent without copying them.
    gl_.glPixelStorei(GL_UNPACK_ROW_LENGTH, static_cast<GLint>(pixels.row_length / (colours ? 4 : 1)));
    if (texture.extents[plane] != extent) {
        texture.extents[plane] = extent;
        // The default filter for shrinking wants mipmaps, and without them the texture would not
        // be complete. Clamping keeps the opposite edge from bleeding in where the filter reaches
        // past the border.
        gl_.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
        gl_.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
        gl_.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE);
        gl_.glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE);
        gl_.glTexImage2D(GL_TEXTURE_2D, 0, static_cast<GLint>(KeptFrame::memory_for(order)), width, height, 0,
                         order, GL_UNSIGNED_BYTE, pixels.pixels);
    } else {
        gl_.glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, order, GL_UNSIGNED_BYTE, pixels.pixels);
    }
}

void Renderer::upload(Texture::Data& texture) {
    if (!texture.content) return;
    // Taking the content out means it is sent once, however many commands show the texture, and
    // that a picture of an impossible size is reported once rather than in every frame.
    TextureContent const content = *std::exchange(texture.content, std::nullopt);
    // On a graphics card the shader joins the three planes of a video; for a kept frame they are
    // converted beforehand into one.
    std::size_t const planes = std::holds_alternative<VideoPicture>(content) && !kept_ ? 3 : 1;
    if (texture.width == 0 || texture.height == 0 || texture.width > largest_texture_ ||
        texture.height > largest_texture_) {
        logger.warn("the picture \"{}\" of {} × {} pixels cannot be shown", texture.name, texture.width,
                    texture.height);
        return;
    }
    texture.discarded = discarded_;
    // Changing between picture and video changes the number of planes. The old names are put aside
    // rather than deleted at once, and extents of 0 make upload_plane allocate memory for the new
    // ones.
    if (texture.names.size() != planes) {
        discarded_->insert(discarded_->end(), texture.names.begin(), texture.names.end());
        texture.names.assign(planes, 0);
        texture.extents.assign(planes, 0);
        gl_.glGenTextures(static_cast<GLsizei>(planes), texture.names.data());
    }
    gl_.glActiveTexture(GL_TEXTURE0);
    // The texture may have held a video before. A matrix left over from it would make paint choose
    // the video program for an ordinary picture.
    texture.to_rgb.reset();
    texture.opaque = false;
    aiselkwin_core::match(
        content,
        [&](Picture const& picture) {
            upload_plane(
                texture, 0,
                {picture.pixels.data(), picture.width, picture.height, std::size_t{picture.width} * 4},
                GL_RGBA);
        },
        [&](SharedPicture const& picture) { upload_plane(texture, 0, picture.rgba, GL_RGBA); },
        [&](VideoPicture const& picture) {
            if (kept_) {
                texture.opaque = true;
                return upload_plane(texture, 0, kept_->converted(picture), KeptFrame::order);
            }
            upload_plane(texture, 0, picture.y, GL_RED);
            upload_plane(texture, 1, picture.u, GL_RED);
            upload_plane(texture, 2, picture.v, GL_RED);
            texture.to_rgb = picture.to_rgb;
        });
}

void Renderer::use(Program const& program, Texture::Data const* texture, Size area) {
    gl_.glUseProgram(program.name);
    // Maps points to the range from -1 to 1: in an area 800 wide, x = 400 becomes 400 * 2 / 800 -
    // 1 = 0.
    gl_.glUniform2f(program.points_to_screen, 2 / area.width, 2 / area.height);
    gl_.glUniform1f(program.upwards, kept_ ? -1 : 1);
    // Pictures bring texture coordinates that need no scaling; those of the atlas count its pixels
    // and are divided by its side.
    gl_.glUniform1f(program.texture_scale, texture ? 1 : 1.f / Fonts::atlas_side);
    if (texture && texture->to_rgb) gl_.glUniform4fv(program.to_rgb, 3, texture->to_rgb->front().data());
    std::size_t const planes = texture ? texture->names.size() : 1;
    // Counting down leaves unit 0 active at the end.
    for (std::size_t i = planes; i-- > 0;) {
        gl_.glActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(i));
        gl_.glBindTexture(GL_TEXTURE_2D, texture ? texture->names[i] : atlas_);
    }
}

void Renderer::draw(Canvas& canvas, Size area, int width, int height) {
    // Uploads come before the comparison below, because a wholly changed atlas makes `changes_`
    // forget the last frame, and before painting, because gather skips commands whose texture has
    // no names yet.
    upload_glyphs(canvas.fonts);
    for (auto const& [layer, list] : canvas.layers)
        for (DrawCommand const& command : list.commands)
            if (command.texture) upload(*command.texture);

    Frame frame{area, canvas.density, height, {}};
    // Without a kept frame there is this one part: the whole window, covered by nothing.
    std::vector<Part> parts{{{0, 0, width, height}}};
    if (kept_) {
        if (kept_->begin(width, height)) changes_.forget();
        frame.cover = find_cover(canvas);
        parts = divided(changes_.since_last(canvas, width, height), frame.cover);
    }
    gl_.glViewport(0, 0, width, height);
    gl_.glEnable(GL_SCISSOR_TEST);
    gl_.glEnable(GL_BLEND);
    // Colours must already be multiplied by their alpha, as the source is added in full:
    // half-transparent white is (0.5, 0.5, 0.5, 0.5).
    gl_.glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
    gl_.glClearColor(0, 0, 0, 1);
    // Covered parts need no clearing, since paint copies the covering picture into them. glClear
    // heeds the scissor, so cut keeps it within the part.
    for (Part const& part : parts)
        if (!part.covered) {
            cut(frame, part.place);
            gl_.glClear(GL_COLOR_BUFFER_BIT);
        }
    gl_.glBindVertexArray(vertex_array_);
    for (auto const& [layer, list] : canvas.layers) {
        if (list.indices.empty()) continue;
        gl_.glBindBuffer(GL_ARRAY_BUFFER, vertices_);
        // The vertices of a layer are sent once and serve all parts; paint sends only the indices
        // anew for each part.
        gl_.glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(list.vertices.size() * sizeof(Vertex)),
                         list.vertices.data(), GL_STREAM_DRAW);
        for (Part const& part : parts)
            paint(frame, layer, list, part);
    }
    if (kept_) kept_->show();
}

void Renderer::paint(Frame const& frame, int layer, DrawList const& list, Part const& part) {
    // What lies below the cover cannot be seen in this part.
    if (part.covered && layer < frame.cover->layer) return;
    std::size_t first = 0;
    // The copy stands in for the cover's own command and everything before it in this layer: if
    // the cover is command 3, painting goes on with command 4.
    if (part.covered && layer == frame.cover->layer) {
        kept_->copy(*list.commands[frame.cover->command].texture, *frame.cover, part.place);
        first = frame.cover->command + 1;
    }
    auto const runs = gather(frame, list, first, part.place);
    gl_.glBufferData(GL_ELEMENT_ARRAY_BUFFER,
                     static_cast<GLsizeiptr>(gathered_.size() * sizeof(std::uint32_t)), gathered_.data(),
                     GL_STREAM_DRAW);
    Run const* before = nullptr;
    for (Run const& run : runs) {
        Texture::Data const* const texture = run.command->texture.get();
        // Neighbouring runs without a texture share the atlas, so they need a new setup only when
        // `plain` changes. A run with a texture sets up its own, and so does the run after it.
        if (!before || texture || before->command->texture || before->plain != run.plain)
            use(run.plain ? plain_ : texture && texture->to_rgb ? videos_ : pictures_, texture, frame.area);
        before = &run;
        cut(frame, pixels_of(run.command->clip, frame.density).common(part.place));
        // The offset is in bytes: a run that starts at index 6 begins at byte 24.
        gl_.glDrawElements(GL_TRIANGLES, static_cast<GLsizei>(run.indices), GL_UNSIGNED_INT,
                           offset(std::size_t{run.first} * sizeof(std::uint32_t)));
    }
}

// The shapes that leave a trace in this part, from a command on.
std::vector<Renderer::Run> Renderer::gather(Frame const& frame, DrawList const& list, std::size_t first,
                                            PixelRect const& part) {
    constexpr float large = 4000; // square points
    std::vector<Run> runs;
    gathered_.clear();
    for (std::size_t c = first; c < list.commands.size(); c++) {
        DrawCommand const& command = list.commands[c];
        if (command.texture && command.texture->names.empty()) continue; // it could not be uploaded
        for (std::uint32_t i = command.first_shape; i < command.first_shape + command.shapes; i++) {
            Shape const& shape = list.shapes[i];
            PixelRect const seen = pixels_of(shape, command, frame.density).common(part);
            if (seen.empty()) continue;
            // Checked only for the software renderer, where looking into a texture costs most. A
            // blank shape of 100 by 50 points, 5000 in all, is plain; one of 60 by 60, 3600 in
            // all, is not.
            bool const plain = kept_ && !command.texture &&
                               list.vertices[shape.first_vertex].u == white_spot &&
                               shape.bounds.width() * shape.bounds.height() > large;
            // Shapes that are skipped do not end a run, because the indices that remain still lie
            // side by side in `gathered_`. Painting order is kept, as a run never takes in shapes
            // from beyond a change.
            if (runs.empty() || runs.back().command != &command || runs.back().plain != plain)
                runs.push_back({&command, plain, static_cast<std::uint32_t>(gathered_.size()), 0});
            auto const indices = list.indices.begin() + shape.first_index;
            gathered_.insert(gathered_.end(), indices, indices + shape.indices);
            runs.back().indices += shape.indices;
        }
    }
    return runs;
}

// OpenGL counts rows from the bottom, except in the kept frame.
void Renderer::cut(Frame const& frame, PixelRect const& to) {
    // In a window 600 pixels high, a rectangle whose bottom is at 200 starts at row 400 when
    // counted from below.
    gl_.glScissor(to.left, kept_ ? to.top : frame.height - to.bottom, to.width(), to.height());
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
    // OpenGL delivers the bottom row first, so the rows are copied from the last to the first to
    // put the top one in front.
    for (std::uint32_t y = picture.height; y-- > 0;) {
        auto const start = upside_down.begin() + static_cast<std::ptrdiff_t>(row * y);
        picture.pixels.insert(picture.pixels.end(), start, start + static_cast<std::ptrdiff_t>(row));
    }
    return picture;
}

} // namespace AiSelkwin::gui
