#include "app/ui/help.h"

#include "app/ui/look/theme.h"
#include "core/i18n.h"

#include <fmt/format.h>

namespace AiSelkwin::ui::help {

namespace {

using aiselkwin_core::i18n::tr;

constexpr float padding = 18;
constexpr float least_column = 110;
constexpr float between_columns = 18;
constexpr float between_rows = 7;
constexpr float least_row = 18;

// Each names the keys; with ".Do" it says what they do.
constexpr std::string_view rows[] = {
    "Help.Play", "Help.Seek",       "Help.SeekFine", "Help.SeekCoarse",   "Help.Start",   "Help.Frame",
    "Help.Mute", "Help.Fullscreen", "Help.Markers",  "Help.ClearMarkers", "Help.Refresh", "Help.List",
};

std::string keys_text(std::string_view row) {
    // F1 is called so in every language.
    return row == "Help.List" ? fmt::format("{} / F1", tr(row)) : std::string(tr(row));
}

// The keys in one column, as wide as the longest, and what they do beside them.
void show_rows(gui::Ui& ui, theme::ThemePalette const& palette) {
    float column = least_column;
    for (auto const row : rows)
        column = std::max(column, ui.layout(keys_text(row), gui::strong(14)).width());
    ui.set_gap(between_rows);
    for (auto const row : rows) {
        auto const keys = ui.layout(keys_text(row), gui::strong(14));
        float const left = column + between_columns;
        auto const action =
            ui.layout(tr(fmt::format("{}.Do", row)), gui::body(14), {.width = ui.rect().width() - left});
        gui::Rect const place = ui.place({ui.rect().width(), std::max(action.height(), least_row)});
        ui.painter().text(place.corner(), keys, palette.ink_1);
        ui.painter().text(place.corner() + gui::Point{left, 0}, action, palette.ink_2);
    }
    ui.set_gap(0);
}

} // namespace

void show_overlay(gui::Ui& dialog) {
    auto const& palette = theme::palette_for(dialog.context());
    auto const ground = [&](gui::Painter const& painter, gui::Rect frame) {
        painter.soft(frame.moved({0, 14}), 20, 36, palette.shade, frame);
        painter.fill(frame, 20, palette.panel);
        painter.stroke(frame, 20, 1, palette.line);
    };
    dialog.framed("frame", gui::Insets::all(padding), ground, [&](gui::Ui& ui) {
        ui.set_gap(0);
        ui.label(tr("Help.Title"), gui::strong(17), palette.ink_1);
        ui.space(12);
        show_rows(ui, palette);
        ui.space(10);
        ui.label(tr("Help.Hint"), gui::body(13), palette.ink_3);
    });
}

} // namespace AiSelkwin::ui::help
