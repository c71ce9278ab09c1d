/*
 * Measures and draws a chip; chip() takes its place from chip_size(), so a caller that lays out
 * many beforehand reckons with the same widths.
 */
#include "app/ui/look/chip.h"

#include <cmath>

namespace AiSelkwin::ui::widgets {

namespace {

constexpr gui::TextStyle chip_text = gui::strong(13);

} // namespace

gui::Size chip_size(gui::Context& context, std::string_view label) {
    constexpr float margin = 12;
    return {std::ceil(context.layout(label, chip_text).width() + 2 * margin), chip_height};
}

gui::Response chip(gui::Ui& ui, std::string_view label, OwnSalt salt) {
    auto const& palette = theme::palette_for(ui.context());
    gui::Rect const rect = ui.place(chip_size(ui.context(), label));
    // The label is also the identity unless a salt is given.
    gui::Response const response =
        ui.sense(rect, salt.value_or(label), gui::Senses::Button, {gui::Role::Button, std::string(label)});
    // Half the height as radius makes the ends round.
    ButtonFace const face = paint_button(ui, response, ButtonKind::Secondary, chip_height / 2);
    gui::Colour const ink = ui.enabled() ? palette.ink_2 : palette.ink_3;
    paint_centred(ui, face.rect, ui.layout(label, chip_text), ink * face.opacity);
    return response;
}

} // namespace AiSelkwin::ui::widgets
