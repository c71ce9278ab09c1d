#pragma once

// The row of buttons that ends a card: what can be done with it in its state.

#include "app/gui/ui.h"
#include "app/session/chat_view.h"
#include "app/session/wish.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace AiSelkwin::ui::cards {

enum class Deed : std::uint8_t {
    Read, // in the player, in place of the film
    Compare,
    Open, // with the desktop's program for it
    ShowInFolder,
    Reencode,
    Run,
    Confirm,
    FetchModel,
    ChooseListener, // in the settings
    Preview,
    Edit,
    Copy,
    SaveElsewhere,
    Cancel,
    SavePreset, // the card's view asks for its name
};

// An area for each of these labels, in rows that wrap.
std::vector<gui::Ui> place_buttons(gui::Ui& ui, std::vector<std::string_view> const& labels);

struct ButtonRow {
    // To be carried out once the card is drawn, since the card may change with it.
    std::optional<Deed> clicked{};
    float end = 0; // downwards, of what must be seen: the first row, or all that can be done with a result
    std::optional<gui::Id> starts{}; // the work, which waits for that
};
ButtonRow show_buttons(gui::Ui& ui, session::ActionCard const& card);
void carry_out(Deed deed, session::ActionCard const& card, gui::Context& context, session::ChatView& chat,
               session::Wishes& wishes);

} // namespace AiSelkwin::ui::cards
