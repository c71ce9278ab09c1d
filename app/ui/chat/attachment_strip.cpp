/*
 * Shows the attached pictures as square tiles, row by row, in an area that scrolls. The caller
 * asks height for the room that is wanted and then passes show the place it could spare, which may
 * be lower and makes the tiles smaller. A click on a remove button is only noted while the tiles
 * are drawn and carried out afterwards. Textures are made on first use, kept by picture id between
 * frames, and dropped once their picture has left the list.
 */
#include "app/ui/chat/attachment_strip.h"

#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <optional>
#include <string>
#include <string_view>

namespace AiSelkwin::ui::chat {

namespace {

namespace core = aiselkwin_core;
using gui::Point;
using gui::Rect;
using gui::Ui;

constexpr float usual_side = 56;
constexpr float gap = 8;
constexpr std::size_t most_rows = 2; // in view
constexpr float corner = 8;

// The last tile needs no gap after it, so one gap is added to the width: 248 wide with tiles of 56
// gives 256 / 64 = 4. The result is at least 1, because it is used as a divisor.
std::size_t in_a_row(float width, float side) {
    return static_cast<std::size_t>(std::max((width + gap) / (side + gap), 1.f));
}
std::size_t rows_of(std::size_t images, float width, float side) {
    // Rounded up: five pictures with four in a row give (5 + 3) / 4 = 2 rows, and no pictures give
    // 0.
    return (images + in_a_row(width, side) - 1) / in_a_row(width, side);
}
float height_of(std::size_t rows, float side) {
    // Two rows of 56 are 2 * 64 - 8 = 120 high. Without the test, no rows would give a negative
    // height.
    return rows == 0 ? 0 : static_cast<float>(rows) * (side + gap) - gap;
}

// "image/jpeg" is shown as JPEG.
std::string kind_of(std::string_view media_type) {
    constexpr std::string_view image = "image/";
    if (media_type.starts_with(image)) media_type.remove_prefix(image.size());
    return core::text::to_upper(media_type);
}

// As large as fits, on whole pixels.
Rect place_in(Rect tile, gui::Texture const& picture, float density) {
    gui::Size const size{static_cast<float>(picture.width()), static_cast<float>(picture.height())};
    Rect const place = fitted(size, tile).value_or(tile);
    // Rounds in device pixels and converts back: at a density of 1.5 an edge at 10.3 is 15.45
    // pixels, becomes 15 and returns as 10.
    auto const snapped = [&](float at) { return std::round(at * density) / density; };
    return {snapped(place.left), snapped(place.top), snapped(place.right), snapped(place.bottom)};
}

bool show_remove_button(Ui const& panel, Rect tile, std::uint64_t id) {
    constexpr float diameter = 18, inset = 3, arm = 3.6f;
    auto const& palette = theme::palette_for(panel.context());
    Rect const place = Rect::at({tile.right - inset - diameter, tile.top + inset}, {diameter, diameter});
    // The picture's id is part of the key, so a button stays the same one when a tile before it
    // goes away.
    auto const response = panel.sense(
        place, {"remove", id}, gui::Senses::Button,
        {.role = gui::Role::Button, .name = std::string(core::i18n::tr("Chat.RemoveAttachment"))});
    gui::Painter const& painter = panel.painter();
    painter.fill(place, diameter / 2, response.hovered ? palette.danger : palette.panel_raised);
    gui::Colour const ink = response.hovered ? palette.on_brand : palette.ink_1;
    Point const middle = place.centre();
    painter.line({middle + Point{-arm, -arm}, middle + Point{arm, arm}}, 1.5f, ink);
    painter.line({middle + Point{-arm, arm}, middle + Point{arm, -arm}}, 1.5f, ink);
    if (response.focused) widgets::paint_focus_ring(panel, place, diameter / 2);
    return response.clicked;
}

} // namespace

float AttachmentStrip::height(std::size_t images, float width) {
    // Always reckoned with tiles of the usual size, and capped at two rows however many pictures
    // there are.
    return height_of(std::min(rows_of(images, width, usual_side), most_rows), usual_side);
}

void AttachmentStrip::show(Ui const& panel, Rect place, std::vector<session::ComposerImage>& images) {
    std::optional<std::uint64_t> removed;
    // Smaller tiles also mean more of them in a row, so the rows are counted again with this side.
    float const side = std::min(usual_side, place.height());
    float const content = height_of(rows_of(images.size(), place.width(), side), side);
    panel.scroll(
        "attachments", place, {.content = content, .stick_to_end = true}, [&](Ui& strip, gui::Visible) {
            std::size_t const columns = in_a_row(place.width(), side);
            for (std::size_t i = 0; i < images.size(); ++i) {
                gui::Point const at{static_cast<float>(i % columns), static_cast<float>(i / columns)};
                Rect const tile =
                    Rect::at(strip.rect().corner() + gui::Point{at.x * (side + gap), at.y * (side + gap)},
                             {side, side});
                show_tile(strip, tile, images[i]);
                // Erasing here would shift the list under the loop, so only the id is kept.
                if (show_remove_button(strip, tile, images[i].id)) removed = images[i].id;
            }
        });
    if (removed) {
        std::erase_if(images, [&](auto const& image) { return image.id == removed; });
        // The removed tile has already been drawn in this frame.
        panel.context().repaint();
    }
    // Compares with the list itself, so pictures that left it in some other way lose their
    // textures too.
    std::erase_if(textures_, [&](auto const& known) {
        return std::ranges::find(images, known.first, &session::ComposerImage::id) == images.end();
    });
}

void AttachmentStrip::show_tile(Ui const& panel, Rect tile, session::ComposerImage const& image) {
    auto const& palette = theme::palette_for(panel.context());
    gui::Painter const& painter = panel.painter();
    painter.fill(tile, corner, palette.well);
    if (image.thumbnail) {
        // The first access creates an empty entry, which is filled once and reused afterwards. A
        // thumbnail that changed under the same id would not be loaded again.
        gui::Texture& texture = textures_[image.id];
        if (!texture)
            texture = panel.context().texture(
                fmt::format("chat-attachment-{}", image.id),
                gui::Picture{image.thumbnail->width, image.thumbnail->height, image.thumbnail->rgba});
        painter.image(texture, place_in(tile, texture, painter.density()), corner);
    } else {
        widgets::paint_centred(panel, tile, panel.layout(kind_of(image.image.media_type), gui::strong(12)),
                               palette.ink_3);
    }
    // Drawn last, so that the picture does not cover the border.
    painter.stroke(tile, corner, 1, palette.line);
}

} // namespace AiSelkwin::ui::chat
