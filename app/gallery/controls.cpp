/*
 * Draws the controls of the gallery that can be tried out. The functions run again for each frame:
 * they draw a control from the values in Page, look at what it reports and write the change back
 * to Page, so the next frame shows it. Page is thus the one place where choices, selection,
 * position and volume last. Disabled samples get fixed values and their results are dropped. The
 * text or number given to a row or child tells it apart from its neighbours.
 */
#include "app/gui/edit.h"
#include "app/gui/list.h"
#include "app/ui/look/brand.h"
#include "app/ui/look/chip.h"
#include "app/ui/look/drop_down.h"
#include "app/ui/look/segments.h"
#include "app/ui/look/wrapped_rows.h"
#include "core/base/result.h"
#include "parts.h"

#include <fmt/format.h>

namespace AiSelkwin::gallery {

using namespace ui::widgets;
using gui::Rect;
using gui::Response;
using gui::Ui;

void show_buttons(Ui& ui, Page& page) {
    Ui buttons = row(ui, "buttons");
    relief_button(buttons, "Export", ButtonKind::Primary, 90);
    relief_button(buttons, "Couper les 10 premières secondes", ButtonKind::Secondary);
    relief_button(buttons, "削除", ButtonKind::Danger);

    Ui more = row(ui, "more");
    Ui off = more.disabled();
    off.tooltip(relief_button(off, "Run", ButtonKind::Primary, 90), "A disabled button still says why.");
    more.place({90, 34});
    ui::brand::show_brand(more);

    Ui switches = row(ui, "switches");
    // Pairs a label with the address of its flag, so that one loop can both read and flip the
    // fields of the page.
    for (auto const& [name, on] :
         {std::pair("Subtitles", &page.subtitles), {"音声", &page.sound}, {"Dark", &page.dark}}) {
        auto const ink = ui::theme::palette_for(ui.context()).ink_1;
        // The switch gets the value as it is and reports only that it changed; without the flip
        // here it would fall back in the next frame.
        if (switch_with_text(switches, name, *on, gui::body(14), ink).changed) *on = !*on;
    }
}

void show_chips(Ui& ui, Page&) {
    std::vector<std::string> const labels{"Cut a clip", "Générer les sous-titres", "Extract the audio",
                                          "字幕を翻訳 🎬", "Undo the last action"};
    std::vector<float> widths;
    // The widths of the labels are measured before anything is placed, because wrap_rows needs
    // them to decide where a row ends.
    for (auto const& label : labels)
        widths.push_back(chip_size(ui.context(), label).width);
    auto const rows = ui::chat_view::wrap_rows(ui.rest().width(), chip_height, 6, 6, widths);
    // Takes the height of the wrapped rows in one piece, so that what follows in the column starts
    // below the last row.
    Rect const block = ui.place({ui.rest().width(), rows.height});
    for (std::size_t i = 0; i < labels.size(); i++) {
        // wrap_rows knows nothing of the page: its rectangles count from zero and are moved to the
        // corner of the block.
        Ui place = ui.child(rows.items[i].moved(block.corner()), i);
        chip(place, labels[i]);
    }
}

void show_segments(Ui& ui, Page& page) {
    Ui line = row(ui, "theme");
    themed_label(line, "Theme", 70);
    std::vector<std::string> const themes{"Auto", "Light", "Dark"};
    // The condition asks whether there is an answer, not what it is, so choosing index 0, "Auto",
    // is stored too.
    if (auto const chosen = segments(line, "Theme", page.theme, themes, {.minimum_width = 90}))
        page.theme = *chosen;
    std::vector<std::string> const tabs{"General", "Fournisseur d'IA", "Transcription", "About"};
    Ui bar = row(ui, "tabs");
    if (auto const chosen = segments(bar, "Settings", page.tab, tabs, {.kind = SegmentKind::Tabs}))
        page.tab = *chosen;
    Ui off = row(ui, "disabled").disabled();
    // The choice is fixed at index 1, "Light", and the result is not used.
    segments(off, "Disabled", 1, themes);
}

void show_fields(Ui& ui, Page& page) {
    text_field(ui, page.name, "Name");
    text_field(ui, page.search, "Search this conversation… 検索 🔍");
    text_field(ui, page.key, "API key");
}

void show_several_lines(Ui& ui, Page& page) {
    constexpr float corner = 10;
    auto const& palette = ui::theme::palette_for(ui.context());
    Rect const field = ui.place({ui.rest().width(), 110});
    // The well is painted before the text and the focus ring after it, so the text is not covered
    // by its ground nor the ring by the text. Both use the same corner, which keeps the ring on
    // the outline of the well.
    paint_well(ui.painter(), palette, field, corner, inset_deep);
    gui::EditOptions const options{.name = "Message",
                                   .style = gui::body(15),
                                   .margins = gui::Insets::sides(10, 8),
                                   .lines = true,
                                   .ink = palette.ink_1};
    if (edit(ui, field, "lines", page.lines, options).focused) paint_focus_ring(ui, field, corner);
}

void show_drop_downs(Ui& ui, Page& page) {
    // Built on the first call and kept, so the 400 strings are not made anew for each frame.
    static std::vector<std::string> const languages = [] {
        std::vector<std::string> list{"English", "Français", "Español", "日本語", "Emoji 🎬🎵"};
        // The five names above fill indexes 0 to 4, so the entry at index i carries the number i +
        // 1: index 5 is "Language number 6", and index 399 is number 400.
        for (int i = 6; i <= 400; i++)
            list.push_back(fmt::format("Language number {}", i));
        // Index 7 would be "Language number 8". The "Long" list below shows the same index, so the
        // two must change together.
        list[7] = "A language whose name is far too long for this button and for its list";
        return list;
    }();
    Ui lists = row(ui, "lists");
    if (auto const picked = dropdown_list(lists, "Language", page.language, languages, 170))
        page.language = *picked;
    // The answer is dropped, so this button stays on the long name whatever is picked.
    dropdown_list(lists, "Long", 7, languages, 170);
    Ui off = lists.disabled();
    dropdown_list(off, "Disabled", 3, languages, 110);
}

// The list is given a row count and two functions: the first describes a row by its number, the
// second paints it. The rows have no stored objects; name and selection are worked out from the
// number, which is also what Page keeps for the selected ones.
void show_list(Ui& ui, Page& page) {
    auto const& palette = ui::theme::palette_for(ui.context());
    auto const name = [](std::size_t i) { return fmt::format("film {:05}.mp4", i); };
    Rect const place = ui.place({ui.rest().width(), 190});
    paint_well(ui.painter(), palette, place, 10, inset_deep);
    auto const files = gui::list(
        ui, place.shrunk(6), "files", {.name = "Files", .rows = 10'000, .pitch = 30, .several = true},
        [&](std::size_t i) {
            return gui::ListRow{.salt = i, .name = name(i), .selected = page.selected_files.contains(i)};
        },
        [&](Ui& line, Response const& response, std::size_t i) {
            bool const selected = page.selected_files.contains(i);
            // Selection goes before hovering, so a selected row keeps its colour under the
            // pointer. A row that is neither gets no fill and shows the well.
            if (selected || response.hovered)
                line.painter().fill(response.rect, 7,
                                    selected ? palette.control_on : palette.panel_raised_hover);
            // Drawn after the fill, which would otherwise cover the inner half of the stroke.
            if (response.focused) line.painter().stroke(response.rect, 7, 2, palette.focus_ring);
            auto const text = line.layout(name(i), gui::body(14));
            // Centres the text by its measured height: one 18 high in a row 30 high begins 6 below
            // the top.
            line.painter().text({line.rect().left + 10, line.rect().centre().y - text.height() / 2}, text,
                                selected ? palette.on_control : palette.ink_1);
        });
    // The rows are already drawn at this point, so a change made here shows in the next frame.
    for (gui::RowsSelected const& change : files.selected) {
        if (change.how == gui::RowsSelected::Alone) page.selected_files.clear();
        // Both ends belong to the range; a single row has first equal to last.
        for (std::size_t i = change.first; i <= change.last; i++)
            if (change.how != gui::RowsSelected::Turned || !page.selected_files.erase(i))
                page.selected_files.insert(i);
    }
}

void show_sliders(Ui& ui, Page& page) {
    using aiselkwin_core::seconds;
    namespace transport = ui::transport;
    // Made anew from the page in each frame, so a seek or a new volume stored below reaches the
    // bar the next time.
    transport::TransportSnapshot const film{.position = page.position,
                                            .duration = seconds(100),
                                            .in_marker = seconds(20),
                                            .out_marker = seconds(80),
                                            .volume = page.volume};
    auto const bar = [&](char const* name, transport::TransportSnapshot const& snapshot) {
        transport::TransportTracks const tracks{.audio_labels = {"English", "Français"},
                                                .subtitle_labels = {"日本語"}};
        // The height depends on the width and the tracks, so it is asked for before the place is
        // taken, with the same values that are then shown.
        float const height = transport::bar_height(ui.context(), ui.rest().width(), snapshot, tracks);
        Ui place = ui.child(ui.place({ui.rest().width(), height}), name);
        return transport::show(place, page.transport, snapshot, tracks);
    };
    for (auto const& event : bar("film", film)) {
        // The volume is an event of its own, while a seek is wrapped in a TransportCommand and has
        // to be unpacked twice. Other events are ignored.
        if (auto const* volume = std::get_if<transport::SetVolume>(&event)) page.volume = volume->percent;
        if (auto const* command = std::get_if<ui::TransportCommand>(&event))
            if (auto const* seek = std::get_if<transport::Seek>(command)) page.position = seek->to;
    }
    // A local state, new in each frame, so the bar without a film neither keeps anything nor
    // touches page.transport.
    transport::TransportState nothing;
    float const height = transport::bar_height(ui.context(), ui.rest().width(), {}, {});
    Ui off = ui.child(ui.place({ui.rest().width(), height}), "no film").disabled();
    transport::show(off, nothing, {}, {});
}

} // namespace AiSelkwin::gallery
