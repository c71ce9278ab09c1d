#include "app/ui/settings/parts.h"

#include "app/ui/look/relief.h"

namespace AiSelkwin::ui::settings {

void card(gui::Ui& area, gui::Salt salt, gui::FunctionRef<void(gui::Ui&)> content) {
    auto const& palette = theme::palette_for(area.context());
    area.framed(
        salt, gui::Insets::all(18),
        [&](gui::Painter const& painter, gui::Rect box) { widgets::paint_card(painter, palette, box); },
        content);
}

gui::Ui row(gui::Ui& card, gui::Salt salt) {
    return card.child(card.place({card.rest().width(), row_height}), salt, gui::Flow::Right);
}

} // namespace AiSelkwin::ui::settings
