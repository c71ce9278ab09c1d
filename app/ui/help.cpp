/*
 * Draws the list of shortcuts into a dialog that is already open. Each name from shortcuts() is
 * looked up twice, as it is for the keys and with ".Do" for the action. show_overlay() sets the
 * title and the hint around the rows.
 */
#include "app/ui/help.h"

#include "app/ui/look/theme.h"
#include "core/i18n.h"

#include <fmt/format.h>

namespace AiSelkwin::ui::help {

namespace {

using aiselkwin_core::i18n::tr;

constexpr float least_column = 110;
constexpr float between_columns = 18;
constexpr float between_rows = 7;
constexpr float least_row = 18;

std::string keys_text(std::string_view row) {
    // F1 is called so in every language.
    return row == "Help.List" ? fmt::format("{} / F1", tr(row)) : std::string(tr(row));
}

// The keys in one column, as wide as the longest, and what they do beside them.
void show_rows(gui::Ui& ui, theme::ThemePalette const& palette) {
    // All the keys are measured before the first row is drawn, since every action starts at the
    // same left edge. If the longest is 150 wide, the actions begin at 168 and wrap in what
    // remains.
    float column = least_column;
    for (auto const row : shortcuts())
        column = std::max(column, ui.layout(keys_text(row), gui::strong(14)).width());
    ui.set_gap(between_rows);
    for (auto const row : shortcuts()) {
        auto const keys = ui.layout(keys_text(row), gui::strong(14));
        float const left = column + between_columns;
        auto const action =
            ui.layout(tr(fmt::format("{}.Do", row)), gui::body(14), {.width = ui.rect().width() - left});
        // As high as the action when it wraps onto several lines.
        gui::Rect const place = ui.place({ui.rect().width(), std::max(action.height(), least_row)});
        ui.painter().text(place.corner(), keys, palette.ink_1);
        ui.painter().text(place.corner() + gui::Point{left, 0}, action, palette.ink_2);
        // Nothing to click here: this gives the row a label, with keys and action in one text.
        ui.sense(place, row, gui::Senses::Nothing,
                 {gui::Role::Label, fmt::format("{}: {}", keys.text(), action.text())});
    }
    // Back to the gap that show_overlay() set, or the space before the hint would grow.
    ui.set_gap(0);
}

} // namespace

std::span<std::string_view const> shortcuts() {
    // Static, because the returned span points into it.
    static constexpr std::string_view rows[] = {
        "Help.Play",    "Help.Seek",   "Help.SeekFine",   "Help.SeekCoarse", "Help.Start",
        "Help.Frame",   "Help.Mute",   "Help.Fullscreen", "Help.Markers",    "Help.ClearMarkers",
        "Help.Refresh", "Help.Search", "Help.Palette",    "Help.List",
    };
    return rows;
}

void show_overlay(gui::Ui& dialog) {
    auto const& palette = theme::palette_for(dialog.context());
    dialog.set_gap(0);
    dialog.label(tr("Help.Title"), gui::strong(17), palette.ink_1);
    dialog.space(12);
    show_rows(dialog, palette);
    dialog.space(10);
    dialog.label(tr("Help.Hint"), gui::body(13), palette.ink_3);
}

} // namespace AiSelkwin::ui::help
