/*
 * Picks the chips that fit above the composer and carries out a click on one. place_chips builds
 * the list anew from the chat's state, gives every chip its place and falls back to the undo alone
 * when not all fit. show_chips draws that list at those places, so both work on the same chat, and
 * a click changes the composer or the undo there.
 */
#include "app/ui/chat/chip_row.h"

#include "app/ui/look/chip.h"
#include "app/ui/look/wrapped_rows.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/i18n.h"
#include "core/jobs/journal.h"

#include <algorithm>
#include <cstddef>
#include <utility>

namespace AiSelkwin::ui::chat {

namespace {

using aiselkwin_core::i18n::tr;
using gui::Rect;

// False when the room is too low.
bool place_in_rows(gui::Context& context, std::vector<Chip>& chips, Rect room) {
    constexpr float gap = 6;
    std::vector<float> widths;
    for (Chip const& chip : chips)
        widths.push_back(widgets::chip_size(context, chip.label).width);
    auto const rows = chat_view::wrap_rows(room.width(), widgets::chip_height, gap, gap, widths);
    if (rows.height > room.height()) return false;
    // The rows are laid out from a corner of their own. Moving them by the room's bottom less
    // their height makes the last row end at the bottom.
    for (std::size_t i = 0; i < chips.size(); i++)
        chips[i].place = rows.items[i].moved({room.left, room.bottom - rows.height});
    return true;
}

// The action, and the first of the files that would go.
std::string undo_hint(aiselkwin_core::jobs::journal::Entry const& entry) {
    // With seven created files the hint has the label, five names and a line with the ellipsis.
    constexpr std::size_t most = 5;
    std::string hint = entry.label;
    for (std::size_t i = 0; i < std::min(most, entry.created.size()); i++)
        hint += "\n" + aiselkwin_core::path_parts::display(entry.created[i].path.filename());
    if (entry.created.size() > most) hint += "\n…";
    return hint;
}

} // namespace

std::vector<Chip> place_chips(gui::Context& context, session::ChatView const& chat,
                              std::span<ReadyText const> ready_texts, Rect room, float below_card) {
    std::vector<Chip> chips;
    if (!aiselkwin_core::text::trim(chat.composer.text).empty() || chat.answering()) return chips;
    for (auto const& ready : ready_texts)
        chips.push_back({.place = {}, .label = ready.label, .text = ready.text});
    if (chat.cards().undo().offered())
        chips.push_back({.place = {}, .label = std::string(tr("Chat.Undo")), .undoes = true});
    // A card that reaches below the room's bottom makes this height negative, so the chips do not
    // fit.
    Rect const room_for_all{room.left, std::max(room.top, below_card), room.right, room.bottom};
    if (place_in_rows(context, chips, room_for_all)) return chips;
    std::erase_if(chips, [](Chip const& chip) { return !chip.undoes; });
    // The second try has the whole room again: the undo may cover the card.
    if (!place_in_rows(context, chips, room)) chips.clear();
    return chips;
}

void show_chips(gui::Ui const& panel, std::vector<Chip> const& chips, session::ChatView& chat,
                gui::Id field) {
    for (std::size_t i = 0; i < chips.size(); i++) {
        Chip const& chip = chips[i];
        gui::Ui area = panel.child(chip.place, {"chip", i});
        auto const response = widgets::chip(area, chip.label);
        auto& undo = chat.cards().undo();
        // Asked anew for each chip, because a click on an earlier one may have changed the offer.
        if (auto const* const entry = undo.offered(); chip.undoes && entry)
            panel.tooltip(response, undo_hint(*entry));
        if (!response.clicked) continue;
        if (chip.undoes)
            undo.ask(chat.player().film);
        else
            chat.composer.text = chip.text;
        panel.context().focus(field); // also after the undo, where the same chip may offer the next one
        panel.context().repaint();
    }
}

} // namespace AiSelkwin::ui::chat
