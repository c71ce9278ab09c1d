/*
 * Builds the controls in immediate mode: a call claims a rectangle, senses input on it, paints it
 * and hands back the response. The text buttons share one routine, and they and the icon button
 * get their body, ink, focus ring and cursor from the same painting step. No state is stored here:
 * hover and sliding movement come from the context and the motion helpers, tied to the response,
 * and texts and switch values belong to the caller.
 */
#include "app/ui/look/widgets.h"

#include "app/gui/edit.h"

#include <algorithm>
#include <cmath>

namespace AiSelkwin::ui::widgets {

using gui::Colour;
using gui::Rect;
using gui::Response;
using gui::Senses;
using gui::Ui;

namespace {

constexpr float control_height = 34;
constexpr gui::TextStyle button_text = gui::strong(13);
constexpr gui::TextStyle field_text = gui::body(15);

void paint_at_left(Ui const& ui, Rect rect, gui::TextLayout const& text, Colour ink) {
    ui.painter().text({rect.left, rect.centre().y - text.height() / 2}, text, ink);
}

// Sets the cursor only under the pointer and never resets it, so a control that is not hovered
// cannot undo another's choice.
void show_hand(Ui const& ui, Response const& response) {
    if (response.hovered) ui.context().set_cursor(gui::Cursor::Hand);
}

// What a button is painted with while the pointer has lifted it by `hover`.
struct ButtonColours {
    Gradient body;
    std::optional<Colour> tint;
    Colour ink;
};
// `hover` blends from the resting colours to the hovered ones. For Primary only the lower end of
// the gradient moves. `enabled` changes the ink of Secondary alone; the other kinds look disabled
// through the opacity that paint_button applies.
ButtonColours colours_of(ButtonKind kind, ThemePalette const& palette, float hover, bool enabled) {
    switch (kind) {
    case ButtonKind::Primary:
        return {{palette.brand_strong, mix(palette.brand_pressed, palette.brand_hover, hover)},
                palette.brand_shade,
                palette.on_brand};
    case ButtonKind::Danger:
        return {{mix(palette.danger_soft_top, palette.danger_soft_hover_top, hover),
                 mix(palette.danger_soft_bottom, palette.danger_soft_hover_bottom, hover)},
                {},
                palette.danger};
    case ButtonKind::Secondary:
        break;
    }
    return {domed(palette, hover), {}, enabled ? palette.ink_1 : palette.ink_3};
}

// Serves plain and secret text alike; the type of `text` selects the matching edit().
template <class Text>
Response show_text_field(Ui& ui, Text& text, std::string_view hint, OwnSalt const& salt, bool masked,
                         std::size_t select_first = 0) {
    constexpr float radius = 10;
    auto const& palette = theme::palette_for(ui.context());
    // An area with no width left gives an empty field, not one of negative width.
    Rect const field = ui.place({std::max(ui.rest().width(), 0.f), control_height});
    paint_well(ui.painter(), palette, field, radius, inset_deep);
    gui::EditOptions const options{.name = std::string(hint),
                                   .style = field_text,
                                   .margins = gui::Insets::sides(10, 6),
                                   .masked = masked,
                                   .ink = palette.ink_1,
                                   .select_first = select_first};
    gui::EditResponse const response = edit(ui, field, salt.value_or(hint), text, options);
    // The hint is painted over the field and never enters the text. It is kept to one row and
    // clipped to the same margins as the typed text, so it starts where typing will.
    if (response.blank) {
        Rect const inside = field.without(options.margins);
        paint_at_left(ui.clipped(inside), inside,
                      ui.layout(hint, field_text, {.width = inside.width(), .rows = 1}), palette.ink_3);
    }
    if (response.focused) paint_focus_ring(ui, field, radius);
    return response;
}

Response text_button(Ui& ui, gui::Salt salt, gui::Access access, ButtonKind kind, float minimum_width) {
    // Copied first, because `access` is moved away before the label is painted.
    std::string const label = access.name;
    Rect const rect = ui.place({button_width(ui.context(), label, minimum_width), control_height});
    Response const response = ui.sense(rect, salt, Senses::Button, std::move(access));
    auto const face = paint_button(ui, response, kind, 10);
    // Centred in the painted face, not in the claimed rectangle, so that the label follows the
    // body when it moves.
    paint_centred(ui, face.rect, ui.layout(label, button_text), face.ink);
    return response;
}

} // namespace

// Applies hover first and the light second, so the dome keeps its shape while the base colour
// changes.
Gradient domed(ThemePalette const& palette, float hover) {
    Colour const face = mix(palette.panel_raised, palette.panel_raised_hover, hover);
    return {mix(face, gui::white, palette.sheen), mix(face, gui::black, palette.dusk)};
}

ButtonFace paint_button(Ui const& ui, Response const& response, ButtonKind kind, float radius) {
    auto const& palette = theme::palette_for(ui.context());
    // A disabled control gets a fixed motion, so the pointer does not light it.
    ControlMotion const motion = ui.enabled() ? control_motion(ui, response) : disabled_motion;
    auto const colours = colours_of(kind, palette, motion.hover, ui.enabled());
    Rect const face =
        paint_relief(ui.painter(), palette, response.rect, radius, colours.body, colours.tint, motion);
    // The ring goes around the sensed rectangle, which stays put while the face may move.
    if (response.focused) paint_focus_ring(ui, response.rect, radius);
    show_hand(ui, response);
    return {face, colours.ink * motion.opacity, motion.opacity};
}

void paint_centred(Ui const& ui, Rect rect, gui::TextLayout const& text, Colour ink) {
    auto const [width, height] = text.size();
    ui.painter().text({rect.centre().x - width / 2, rect.centre().y - height / 2}, text, ink);
}

// Measures with the style that text_button draws in; the two must stay alike. A label 50.3 wide
// needs 74.3 and gets 75, while one 12 wide needs only 36 and gets the floor of 44.
float button_width(gui::Context& context, std::string_view label, float minimum_width) {
    float const needed = std::max(context.layout(label, button_text).width() + 24, 44.f);
    return std::ceil(std::max(needed, minimum_width));
}

// The widest label decides: widths 40 and 61.5 give 93.5, rounded up to 94. With no labels the
// result is 32 or the minimum, whichever is larger.
float measure_items(gui::Context& context, std::span<std::string const> labels, float minimum_width) {
    float widest = 0;
    for (auto const& label : labels)
        widest = std::max(widest, context.layout(label, gui::strong(14)).width());
    return std::ceil(std::max(widest + 32, minimum_width));
}

Response relief_button(Ui& ui, std::string_view label, ButtonKind kind, float minimum_width, OwnSalt salt) {
    return text_button(ui, salt.value_or(label), {gui::Role::Button, std::string(label)}, kind,
                       minimum_width);
}

// The salt is the label alone, so focus and movement survive when the choice changes.
Response answer_button(Ui& ui, std::string_view label, bool chosen, float width) {
    return text_button(ui, label, {.role = gui::Role::RadioButton, .name = std::string(label), .on = chosen},
                       chosen ? ButtonKind::Primary : ButtonKind::Secondary, width);
}

Response menu_item(Ui& ui, std::string_view label, float width) {
    return text_button(ui, label, {gui::Role::MenuItem, std::string(label)}, ButtonKind::Secondary, width);
}

// Unlike the text buttons it claims no room: the caller supplies the rectangle. The name goes to
// the accessible role, the hint to the tooltip.
Response icon_button(Ui const& ui, Rect rect, IconButton const& button,
                     gui::FunctionRef<void(gui::Painter const&, gui::Point, Colour)> glyph, OwnSalt salt) {
    Response const response = ui.sense(rect, salt.value_or(button.name), Senses::Button,
                                       {gui::Role::Button, std::string(button.name)});
    auto const face = paint_button(ui, response, button.kind, button.radius);
    glyph(ui.painter(), face.rect.centre(), face.ink);
    ui.tooltip(response, button.hint);
    return response;
}

Response switch_with_text(Ui& ui, std::string_view text, bool on, gui::TextStyle const& style, Colour ink,
                          OwnSalt salt) {
    constexpr float switch_width = 44, gap = 8;
    // At least 1, so that a very narrow area still gives the text a positive width to wrap in.
    float const room = std::max(ui.rest().width() - switch_width - gap, 1.f);
    auto const written = ui.layout(text, style, {.width = room});
    Rect const whole =
        ui.place({switch_width + gap + written.width(), std::max(written.height(), control_height)});
    Response response = ui.sense(whole, salt.value_or(text), Senses::Button,
                                 {.role = gui::Role::Toggle, .name = std::string(text), .on = on});
    // `on` is not touched, so this frame still paints the old state; the slide starts once the
    // caller passes the new value.
    response.changed = response.clicked;
    ui.painter().text({whole.left + switch_width + gap, whole.centre().y - written.height() / 2}, written,
                      ink);
    // The copy keeps the id, hover and focus of the whole row but narrows the rectangle. Pointing
    // at the text therefore lights the switch, while the ring surrounds the switch alone.
    Response button = response;
    button.rect =
        Rect::around({whole.left + switch_width / 2, whole.centre().y}, {switch_width, control_height});
    paint_switch(ui, button, on);
    return response;
}

void paint_switch(Ui const& ui, Response const& response, bool on) {
    // `way` is what the knob can travel: 44 - 2 * 3 - 18 = 20. Changing the track, knob or margin
    // means changing it too.
    constexpr float radius = 12, knob = 18, margin = 3, way = 20;
    auto const& palette = theme::palette_for(ui.context());
    gui::Painter const& painter = ui.painter();
    Rect const track = Rect::around(response.rect.centre(), {44, 2 * radius});
    // Disabled switches take the neutral motion here, since the veil at the end does the dimming;
    // using both would fade them twice.
    ControlMotion const motion = ui.enabled() ? control_motion(ui, response) : ControlMotion{};
    float const slide = ui.context().animate(gui::Salt("slide").in(response.id), on, gui::Seconds(0.15));

    // The track changes its look as the knob passes the middle. At exactly 0.5 the target state
    // decides.
    bool const looks_on = slide > 0.5f || (slide == 0.5f && on);
    if (!looks_on) {
        paint_well(painter, palette, track, radius, inset_pressed);
    } else if (palette.on_edge.alpha > 0) {
        // A palette with a visible on_edge gets a raised track; one with zero alpha there gets the
        // sunken track of the last branch.
        Gradient const body{palette.control_on_top,
                            mix(palette.control_on_bottom, palette.control_on_top, motion.hover / 2)};
        Rect const face = paint_relief(painter, palette, track, radius, body, palette.brand_shade, motion);
        painter.stroke(face, radius, 1, palette.on_edge);
    } else {
        gradient_mesh(painter, track, radius, palette.control_on, palette.control_on_hollow_bottom);
        paint_shadow(painter, palette, track, radius, inset_pressed, 1);
        painter.stroke(track, radius, 1, palette.track_edge);
    }
    // The knob starts 3 from the left and ends at 23, which leaves 3 on the right.
    Rect const knob_rect =
        Rect::at({track.left + margin + way * slide, track.centre().y - knob / 2}, {knob, knob});
    paint_relief(painter, palette, knob_rect, knob / 2, domed(palette, motion.hover), {}, motion);

    // Comes after the knob so that it covers knob and track together. The lower the disabled
    // opacity, the denser this veil of panel colour.
    if (!ui.enabled()) painter.fill(track, radius, palette.panel * (1 - disabled_motion.opacity));
    if (response.focused) paint_focus_ring(ui, response.rect, 10);
    show_hand(ui, response);
}

Response text_field(Ui& ui, std::string& text, std::string_view hint, OwnSalt salt,
                    std::size_t select_first) {
    return show_text_field(ui, text, hint, salt, false, select_first);
}

Response text_field(Ui& ui, aiselkwin_core::SecretText& text, std::string_view hint, OwnSalt salt,
                    bool masked) {
    return show_text_field(ui, text, hint, salt, masked);
}

// Takes the height of the other controls, so a label lines up with the field or button in its row.
void themed_label(Ui& ui, std::string_view text, float width) {
    Rect const cell = ui.place({width, control_height});
    paint_at_left(ui, cell, ui.layout(text, gui::strong(14), {.width = width}),
                  theme::palette_for(ui.context()).ink_1);
}

void section_title(Ui& ui, std::string_view text) {
    Rect const row = ui.place({ui.rest().width(), 20});
    paint_at_left(ui, row, ui.layout(text, gui::strong(15)), theme::palette_for(ui.context()).ink_1);
}

Response add_small_widget(Ui& ui, std::string_view text, Colour colour) {
    return ui.label(text, gui::body(13), colour);
}

} // namespace AiSelkwin::ui::widgets
