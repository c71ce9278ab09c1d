/*
 * Draws the maker's signature as one clickable line: a word, then a button with logo and name. The
 * logo is decoded once, shrunk to the exact number of pixels that the screen needs, and kept as a
 * texture for each such size. show_brand() measures the texts first, since their widths decide the
 * place, and then paints on the face that the button has at that moment.
 */
#include "app/ui/look/brand.h"

#include "app/ui/look/widgets.h"
#include "core/addresses.h"
#include "core/base/log.h"
#include "core/i18n.h"
#include "core/media/png.h"
#include "gui_assets_files.h"

#include <cmath>

namespace AiSelkwin::ui::brand {

using gui::Rect;
using gui::Size;

namespace {

constexpr aiselkwin_core::log::Logger logger{"AiSelkwin::ui::brand"};

constexpr std::string_view maker = "Quorbis";
constexpr float height = 30;
constexpr float logo_side = 24;

// Nothing when there is no logo.
gui::Texture const& logo_texture(gui::Context& context, std::uint32_t side) {
    struct Made {
        bool tried = false;
        gui::Texture texture;
    };
    // Remembered by side, so another screen density gets a texture of its own.
    Made& made = context.memory<Made>(gui::Salt("quorbis-logo", side).in({}));
    if (!made.tried && logo()) made.texture = context.texture("quorbis-logo", shrunk(*logo(), side));
    // Set even without a logo, so that later frames do not try again.
    made.tried = true;
    return made.texture;
}

void paint_logo(gui::Ui const& ui, gui::Point middle) {
    float const density = ui.painter().density();
    // The side in whole pixels, at least one. At a density of 1.1, 26.4 becomes 26, and the box is
    // 26 / 1.1 wide, so that one pixel of the texture meets one of the screen.
    float const pixels = std::max(std::round(logo_side * density), 1.f);
    Rect const box = Rect::around(middle, {pixels / density, pixels / density});
    // The corner is rounded to a pixel too; between two pixels the picture would blur despite its
    // exact size.
    gui::Point const on_pixel{std::round(box.left * density) / density,
                              std::round(box.top * density) / density};
    ui.painter().image(logo_texture(ui.context(), static_cast<std::uint32_t>(pixels)),
                       Rect::at(on_pixel, box.size()));
}

} // namespace

std::optional<gui::Picture> const& logo() {
    // The first call decodes, and its outcome stays, failure included.
    static std::optional<gui::Picture> const picture = []() -> std::optional<gui::Picture> {
        auto decoded = aiselkwin_core::media::png::decode(gui_assets::logo_128_png());
        if (!decoded) {
            logger.warn("embedded Quorbis logo unreadable ({})", decoded.error().reason);
            return {};
        }
        return gui::Picture{decoded->width, decoded->height, std::move(decoded->rgba)};
    }();
    return picture;
}

gui::Picture shrunk(gui::Picture const& from, std::uint32_t side) {
    gui::Picture to{side, side, {}};
    to.pixels.reserve(std::size_t{4} * side * side);
    struct Span {
        std::uint32_t first, end;
    };
    // The source pixels under one new pixel, the end excluded. From 128 to 24, the first three
    // spans are 0 to 5, 5 to 10 and 10 to 16. The span is never empty, even when enlarging, so the
    // division by the count below is sound: from 2 to 4, the indices 0, 0, 1, 1 are used.
    auto const covered = [side](std::uint32_t index, std::uint32_t length) {
        std::uint32_t const first = index * length / side;
        return Span{first, std::min(length, std::max(first + 1, (index + 1) * length / side))};
    };
    for (std::uint32_t y = 0; y < side; y++)
        for (std::uint32_t x = 0; x < side; x++) {
            Span const rows = covered(y, from.height), columns = covered(x, from.width);
            // Sums of colour times alpha. A pixel adds at most 255 * 255, so 32 bits hold 66051 of
            // them for each new pixel.
            std::array<std::uint32_t, 3> colour{};
            std::uint32_t alpha = 0;
            for (std::uint32_t row = rows.first; row < rows.end; row++)
                for (std::uint32_t column = columns.first; column < columns.end; column++) {
                    auto const* pixel = &from.pixels[std::size_t{4} * (row * from.width + column)];
                    for (std::size_t i = 0; i < colour.size(); i++)
                        colour[i] += std::uint32_t{pixel[i]} * pixel[3];
                    alpha += pixel[3];
                }
            // Dividing by the alpha sum undoes the weights. An opaque pixel of red 255 beside a
            // fully transparent one gives red 255 and alpha 127, not a darker red.
            for (std::uint32_t const sum : colour)
                to.pixels.push_back(static_cast<std::uint8_t>(alpha > 0 ? sum / alpha : 0));
            std::uint32_t const count = (rows.end - rows.first) * (columns.end - columns.first);
            to.pixels.push_back(static_cast<std::uint8_t>(alpha / count));
        }
    return to;
}

gui::Response show_brand(gui::Ui& ui) {
    constexpr float radius = 10, gap = 6;
    constexpr float before_logo = 9, before_name = before_logo + logo_side + 6, after_name = 13;
    auto const& palette = theme::palette_for(ui.context());
    std::string_view const by = aiselkwin_core::i18n::tr("Brand.By");
    auto const by_text = ui.layout(by, {.family = gui::Family::Strong, .size = 11, .spacing = 0.9f});
    auto const name = ui.layout(maker, gui::strong(13));
    float const button_width = std::ceil(before_name + name.width() + after_name);

    // Word, gap and button are one place with one response, so a click on the word counts as well.
    Rect const line = ui.place({std::ceil(by_text.width()) + gap + button_width, height});
    gui::Response const response =
        ui.sense(line, "brand", gui::Senses::Button, {gui::Role::Button, fmt::format("{} {}", by, maker)});
    // A copy that is narrowed to the right part, because only that is painted as a button. The
    // caller gets the response for the whole line.
    gui::Response button = response;
    button.rect.left = line.right - button_width;
    auto const face = widgets::paint_button(ui, button, widgets::ButtonKind::Primary, radius);

    // Placed from the face, not from the line, so that logo and name follow the button when it is
    // pressed.
    paint_logo(ui, {face.rect.left + before_logo + logo_side / 2, face.rect.centre().y});
    gui::Point const name_at{face.rect.left + before_name, face.rect.centre().y - name.height() / 2};
    ui.painter().text(name_at, name, face.ink);

    // On one line with the name, so it moves with the press too.
    gui::Point const by_at{line.left, name_at.y + name.baseline() - by_text.baseline()};
    // The engraving lies under the word, shifted by the theme's offset, so it has to be painted
    // first.
    ui.painter().text(by_at + gui::Point{0, palette.engrave_dy}, by_text, palette.engrave);
    ui.painter().text(by_at, by_text, palette.ink_3);

    if (response.clicked) ui.context().ask(gui::OpenLink{std::string(aiselkwin_core::addresses::maker_site)});
    return response;
}

} // namespace AiSelkwin::ui::brand
