// What the comparison looks like.

#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "app/ui/player/comparison.h"
#include "app/ui/player/playback.h"
#include "core/base/timecode.h"
#include "core/i18n.h"

#include <algorithm>
#include <fmt/format.h>

namespace AiSelkwin::ui {

using aiselkwin_core::i18n::tr;
using aiselkwin_core::i18n::tr_args;
using gui::Point;
using gui::Rect;
using gui::Ui;

namespace {

constexpr float margin = 12;
constexpr float corner = 10;
constexpr float button_height = 34;

// A text on a ground of its own, readable over any picture.
void show_tag(Ui const& ui, Point corner_of_text, gui::TextLayout const& text, gui::Colour ground,
              gui::Colour ink) {
    // The ground reaches 5 beyond the text on every side; the corner given is that of the text,
    // not of the ground.
    ui.painter().fill(Rect::at(corner_of_text, text.size()).grown(5), 8, ground);
    ui.painter().text(corner_of_text, text, ink);
}

} // namespace

// The upload comes first, so that both halves are drawn from the same pair. Labels, line and
// button follow the pictures because they lie on top of them. Escape, the button and obey() all
// leave through leave_.
bool Comparison::show(Ui& ui) {
    upload(ui.context());
    if (ui.take(gui::Key::Escape) > 0) leave_ = true;
    Rect const area = ui.rect();
    auto const& palette = theme::palette_for(ui.context());
    ui.painter().fill(area, corner, palette.well);
    // Read before show_line() can change split_, so a moved line shows in the next frame, for
    // which show_line() asks.
    float const line = area.left + split_ * area.width();
    show_half(ui, sides_[0], {area.left, area.top, line, area.bottom});
    show_half(ui, sides_[1], {line, area.top, area.right, area.bottom});
    show_labels(ui);
    show_line(ui);
    show_way_back(ui);
    return !leave_;
}

void Comparison::show_half(Ui const& ui, Side const& side, Rect part) const {
    auto const& palette = theme::palette_for(ui.context());
    if (side.failed()) {
        auto const text =
            ui.layout(tr("Compare.HalfFailed"), gui::body(13), {.width = std::max(part.width(), 1.f)});
        return ui.painter().clipped(part).text(Rect::around(part.centre(), text.size()).corner(), text,
                                               palette.ink_2);
    }
    // The picture is fitted into the whole area and only clipped to its part, so moving the line
    // uncovers one film and covers the other without shifting either. In an area 1000 wide with
    // split_ at 0.3, both are laid out over the full 1000, and the left one is seen up to 300.
    // Without a fitting size the picture fills the area.
    if (side.texture)
        ui.painter().clipped(part).image(side.texture,
                                         fitted(side.film.shown_size, ui.rect()).value_or(ui.rect()));
}

void Comparison::show_labels(Ui const& ui) const {
    Rect const area = ui.rect();
    auto const dark = gui::Colour::straight(0, 0, 0, 150);
    auto const before = ui.layout(tr("Compare.Before"), gui::body(12));
    auto const after = ui.layout(tr("Compare.After"), gui::body(12));
    show_tag(ui, area.corner() + Point{margin, margin}, before, dark, gui::white);
    show_tag(ui, {area.right - margin - after.width(), area.top + margin}, after, dark, gui::white);
}

void Comparison::show_line(Ui const& ui) {
    // In an area 1000 wide the line stays between 80 and 920, so its handle, 22 wide, cannot slip
    // over the edge.
    constexpr float least = 0.08f, most = 0.92f, by_key = 0.05f;
    auto const& palette = theme::palette_for(ui.context());
    Rect const area = ui.rect();
    Point const middle{area.left + split_ * area.width(), area.centre().y};
    ui.painter().fill(Rect::around(middle, {3, area.height()}), 0, palette.on_brand);
    Rect const handle = Rect::around(middle, {22, 64});
    ui.painter().fill(handle, corner, palette.panel_raised);
    ui.painter().stroke(handle, corner, 1, palette.rim);

    using gui::Senses;
    // Only the handle takes the pointer, not the thin line above and below it. The range given
    // here has the same limits and step as the code below uses.
    auto const response =
        ui.sense(handle, "line", Senses::Drags | Senses::Focus | Senses::Arrows,
                 {.role = gui::Role::Slider,
                  .name = std::string(tr("Card.Compare")),
                  .value = fmt::format("{:.0f} %", split_ * 100),
                  .range = gui::Range{.value = split_, .minimum = least, .maximum = most, .step = by_key}});
    // Whoever opened it by keyboard goes on here; not who writes meanwhile, or used the pointer.
    if (std::exchange(new_, false) && ui.context().focused() && !ui.context().typing())
        ui.context().focus(response.id);
    // Goes through obey() like any other transport command, so that the controller's order reaches
    // both pipes.
    if (response.focused && ui.take(gui::Key::Space)) obey(transport::Toggle{});
    if (response.hovered || response.held) ui.context().set_cursor(gui::Cursor::ResizeAcross);
    if (response.focused) widgets::paint_focus_ring(ui, handle, corner);
    auto split = split_;
    // The pointer's place as a part of the width: x = 350 in an area that starts at 100 and is
    // 1000 wide gives 0.25.
    if (response.held) split = (response.at.x - area.left) / area.width();
    // A value set through the slider role replaces that of a drag; the arrow keys then add to
    // whichever holds.
    if (response.wanted_value) split = static_cast<float>(*response.wanted_value);
    if (response.focused)
        split += by_key * static_cast<float>(ui.take(gui::Key::Right) - ui.take(gui::Key::Left));
    // Limited last, whatever the source: one press of Right at 0.9 gives 0.95, which becomes 0.92.
    split = std::clamp(split, least, most);
    // The exchange returns the old value, so another frame is asked for only if the line has
    // moved. This frame was already drawn with the old one.
    if (std::exchange(split_, split) != split) ui.context().repaint();
}

// The button, and beside it where the player waits.
void Comparison::show_way_back(Ui& ui) {
    auto const& palette = theme::palette_for(ui.context());
    Rect const area = ui.rect();
    auto const label = tr("Compare.Back");
    float const width = widgets::button_width(ui.context(), label);
    Rect const place =
        Rect::at({area.left + margin, area.bottom - margin - button_height}, {width, button_height});
    Ui button = ui.child(place, "back");
    if (widgets::relief_button(button, label, widgets::ButtonKind::Secondary).clicked) leave_ = true;

    // Without an offset the film was started as if it were zero, and this notice stands one margin
    // above the button to say that it is unknown.
    if (!offset_) {
        auto const text = ui.layout(tr("Compare.UnknownOffset"), gui::body(13),
                                    {.width = std::max(area.width() - 40, 1.f)});
        show_tag(ui, {area.left + margin + 5, place.top - margin - text.height()}, text, palette.info_soft,
                 palette.info);
    }
    // The extra 5 makes room for the ground that show_tag() draws around the text.
    float const left = place.right + margin + 5;
    // Too narrow for words: with the right edge at 500 and left at 440, only 48 remain, and the
    // text is left out.
    if (area.right - margin - left < 60) return;
    auto const waits = left_at_
                           ? tr_args("Compare.PausedAt",
                                     {aiselkwin_core::media::timecode::format_hms(left_at_->whole_seconds())})
                           : std::string(tr("Compare.Paused"));
    auto const text = ui.layout(waits, gui::body(12), {.width = area.right - margin - left, .rows = 2});
    show_tag(ui, {left, place.centre().y - text.height() / 2}, text, palette.panel_raised, palette.ink_2);
}

} // namespace AiSelkwin::ui
