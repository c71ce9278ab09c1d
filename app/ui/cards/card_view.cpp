/*
 * Draws one card in a frame, from its title down to its buttons, and then acts on what was
 * clicked. show_card fetches what the user has opened on this card from the context's memory, lets
 * helpers draw the parts that fit the card's kind and phase, and collects the button row's answer.
 * The deed is carried out after the frame is closed, because it may change the card being drawn.
 * Whatever changes the opened parts asks for a repaint, since some of the present frame was
 * already drawn from the old values.
 */
#include "app/ui/cards/card_view.h"

#include "app/ui/cards/batch_lines.h"
#include "app/ui/cards/buttons.h"
#include "app/ui/cards/passages.h"
#include "app/ui/cards/state_lines.h"
#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/base/path_parts.h"
#include "core/base/timecode.h"
#include "core/i18n.h"
#include "core/settings.h"

#include <fmt/ranges.h>
#include <string>
#include <utility>

namespace AiSelkwin::ui::cards {

namespace {

namespace core = aiselkwin_core;
namespace phase = session::card_phase;
using core::i18n::tr;
using core::i18n::tr_args;
using gui::Ui;
using session::ActionCard;
using widgets::ButtonKind;

// What the user has opened on one card.
struct Opened {
    // These values outlive the frame in the context's memory. An engaged preset means that the
    // name editor is open, even while the name is still empty.
    bool command = false; // a long one
    bool details = false;
    std::optional<std::string> preset{}; // its name, as far as it is written
    bool focus_preset = false;
};

void show_inset(Ui& ui, gui::Salt salt, gui::FunctionRef<void(Ui&)> content) {
    auto const& palette = theme::palette_for(ui.context());
    ui.framed(
        salt, gui::Insets::all(8),
        [&](gui::Painter const& painter, gui::Rect box) { painter.fill(box, 8, palette.panel); }, content);
}

// Turns what stands under it over.
void show_toggle(Ui& ui, std::string_view label, std::string_view salt, bool& open) {
    // The flag turns after the label was drawn, so in this frame the content under it is already
    // new while the label is still old. The repaint brings both together.
    Ui row = ui.child(ui.place({ui.rest().width(), 34}), salt, gui::Flow::Right);
    if (!widgets::relief_button(row, label, ButtonKind::Secondary, 0, salt).clicked) return;
    open = !open;
    ui.context().repaint();
}

// With one picture in the corner of another, the first input is the background and those after it
// are insets. Otherwise the inputs are numbered in their order, index 0 being shown as "1.". An
// input of unknown length is shown by name alone.
void show_inputs(Ui& ui, ActionCard const& card, session::Assembly const& assembly) {
    auto const ink = theme::palette_for(ui.context()).ink_1;
    for (std::size_t at = 0; at < assembly.inputs.size(); ++at) {
        auto const& [name, length] = assembly.inputs[at];
        auto const text =
            length ? name + " — " + core::media::timecode::format_hms(length->whole_seconds()) : name;
        widgets::add_small_widget(
            ui,
            assembly.in_a_corner()
                ? tr_args(at == 0 ? "Card.AssembleBackground" : "Card.AssembleInset", {text})
                : fmt::format("{}. {}", at + 1, text),
            ink);
    }
    widgets::add_small_widget(ui, tr_args("Card.AssembleOutput", {card.file_name}), ink);
}

void show_command(Ui& ui, std::string const& command, gui::Salt salt) {
    show_inset(ui, salt, [&](Ui& box) {
        box.label(command, gui::body(13), theme::palette_for(ui.context()).ink_1, {.whole_words = true});
    });
}

// What will run, in words that fit the work.
void show_work(Ui& ui, ActionCard const& card, Opened& opened) {
    // Three forms exclude one another: an assembly lists its inputs, joined passages get a bar,
    // and anything else shows its command line. The bar needs the film's length, so with a length
    // of zero only the toggle for the command is left.
    auto const* const command = card.as<session::card_kind::FfmpegCommand>();
    auto const* const proposed = command && command->proposed ? &*command->proposed : nullptr;
    bool const joins_passages = proposed && !proposed->kept.empty();
    if (command && command->assembly)
        show_inset(ui, "inputs", [&](Ui& box) { show_inputs(box, card, *command->assembly); });
    else if (!joins_passages)
        show_command(ui, card.command_line, "command");
    if (joins_passages && !card.film->media.duration.is_zero())
        show_passages(ui, proposed->kept, card.film->media.duration);
    // The folder is named only where it differs from the film's own. A film without a folder is
    // compared as an empty path.
    if (auto const folder = proposed ? core::path_parts::parent(proposed->output) : std::nullopt;
        folder && card.film && !core::path_parts::same(*folder, card.film->folder.value_or("")))
        widgets::add_small_widget(ui, tr_args("Card.Folder", {core::path_parts::display(*folder)}),
                                  theme::palette_for(ui.context()).ink_2);

    // A measurement completes a command while it runs. Nothing may then move the buttons away from a pointer.
    bool const was_measured = command && command->rewritten && !card.in<phase::Working>();
    // A plain command that was not rewritten already stands above in full, so a toggle for it
    // would show nothing new.
    if (!joins_passages && !was_measured && !(command && command->assembly)) return;
    show_toggle(ui, tr(opened.command ? "Card.HideCommand" : "Card.ShowCommand"), "show-command",
                opened.command);
    if (opened.command) show_command(ui, card.shown_command(), "whole-command");
}

void show_details(Ui& ui, phase::Failed const& failed, Opened& opened) {
    show_toggle(ui, tr("Card.Details"), "details", opened.details);
    if (opened.details)
        ui.label(fmt::to_string(fmt::join(failed.error_lines, "\n")), gui::body(12),
                 theme::palette_for(ui.context()).ink_2);
}

void show_preview_state(Ui& ui, phase::Ready const& ready) {
    auto const& palette = theme::palette_for(ui.context());
    // A failed preview goes first, so its reason is shown even while another preview is under way.
    if (ready.no_preview)
        widgets::add_small_widget(ui, tr_args("Card.PreviewFailed", {*ready.no_preview}), palette.danger);
    else if (ready.preview.under_way())
        widgets::add_small_widget(ui, tr("Card.Previewing"), palette.ink_3);
}

void show_preset_editor(Ui& ui, ActionCard const& card, Opened& opened, session::Wishes& wishes) {
    auto const field = widgets::text_field(ui, *opened.preset, tr("Card.PresetName"));
    // The flag is used up here, so the field gets the keyboard once. Were it left set, each frame
    // would pull the focus back from the buttons.
    if (std::exchange(opened.focus_preset, false)) ui.context().focus(field.id);
    // No value means that the name cannot be used. Save is then disabled, and Enter leaves the
    // editor open with the text as it is.
    auto const name = core::settings::check_preset_name(*opened.preset);
    auto const places = place_buttons(ui, {tr("Card.PresetSave"), tr("Card.Cancel")});
    Ui save = places[0].disabled(!name), cancel = places[1];
    bool const wanted = widgets::relief_button(save, tr("Card.PresetSave"), ButtonKind::Primary).clicked;
    bool const cancelled = widgets::relief_button(cancel, tr("Card.Cancel"), ButtonKind::Secondary).clicked;
    // Enter is taken only while this field has the keyboard; otherwise the key is left for other
    // parts of the window.
    bool const entered = field.focused && ui.take(gui::Key::Enter) > 0;
    if (name && (wanted || entered))
        wishes.push(session::wish::KeepPreset{.name = *name, .command = card.command_line});
    else if (!cancelled)
        return;
    // Reached by saving and by cancelling alike. Dropping the name is what closes the editor.
    opened.preset.reset();
    ui.context().repaint();
}

} // namespace

ShownCard show_card(Ui& area, ActionCard const& card, session::ChatView& chat, session::Wishes& wishes) {
    auto const& palette = theme::palette_for(area.context());
    // Keyed by the area's id, so the area must keep the same id from frame to frame, or the opened
    // parts would fall shut.
    auto& opened = area.context().memory<Opened>(area.id("opened"));
    // Declared outside the frame's content because that fills it, while the deed and the measures
    // are dealt with after the frame has closed.
    ButtonRow row;
    auto const ground = [&](gui::Painter const& painter, gui::Rect box) {
        painter.fill(box, 12, palette.panel_raised);
        painter.stroke(box, 12, 1, palette.line);
    };
    gui::Rect const box = area.framed("card", gui::Insets::all(12), ground, [&](Ui& inside) {
        // The same id is given to the area sensed after the frame, which ties the content to the
        // card's named area. That area needs the finished box and so cannot be registered earlier.
        inside = inside.part_of({.id = area.id("whole")});
        inside.label(card.title, gui::strong(14), palette.ink_1);
        if (card.attempts && card.attempts->made > 0)
            widgets::add_small_widget(inside,
                                      tr_args("Card.Attempt", {std::to_string(card.attempts->made),
                                                               std::to_string(card.attempts->limit)}),
                                      palette.ink_3);
        show_work(inside, card, opened);
        show_state(inside, card);
        if (card.in<phase::Batch>())
            show_inset(inside, "batch", [&](Ui& lines) { show_batch(lines, card, chat.cards()); });
        if (auto const* const failed = card.in<phase::Failed>(); failed && !failed->error_lines.empty())
            show_details(inside, *failed, opened);
        if (auto const* const ready = card.in<phase::Ready>()) show_preview_state(inside, *ready);
        row = show_buttons(inside, card);
        if (opened.preset) show_preset_editor(inside, card, opened, wishes);
    });
    area.sense(box, "whole", gui::Senses::Nothing, {gui::Role::Area, card.title});
    // A result counts as looked at only when some of the card is in view, so cards scrolled out of
    // sight do not ask for it.
    if (card.in<phase::Done>() && area.painter().shows(box)) chat.cards().look_at_result(card.id);
    // The buttons were drawn before this, so the editor appears with the repaint below. Clicking
    // again while it is open starts over with an empty name.
    if (row.clicked == Deed::SavePreset) {
        opened.preset = "";
        opened.focus_preset = true;
    }
    if (row.clicked == Deed::Cancel) area.leave_to_heir(); // the work may take a while to end
    if (row.clicked) {
        carry_out(*row.clicked, card, area.context(), chat, wishes);
        area.context().repaint();
    }
    // The row's end is a position in the window and becomes a distance from the card's top: a box
    // at 100 with a row ending at 260 gives 160.
    return {.height = box.height(), .to_buttons = row.end - box.top, .starts = row.starts};
}

} // namespace AiSelkwin::ui::cards
