#include "app/ui/cards/card_view.h"

#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/i18n.h"

#include <string>

namespace AiSelkwin::ui::cards {

namespace {

namespace core = aiselkwin_core;
using core::i18n::tr;
using core::i18n::tr_args;
using session::ActionCard;
using session::CardState;

std::string question_text(ActionCard const& card) {
    auto const* const command = card.as<session::card_kind::FfmpegCommand>();
    bool const room =
        card.in<session::card_phase::Ready>()->question == session::card_phase::Question::LittleRoom;
    if (room && command && command->checked) return command->checked->lack_of_room().value_or("");
    return tr_args("Card.Exists", {card.file_name});
}

std::string state_text(ActionCard const& card) {
    using namespace session::card_phase;
    switch (card.state()) {
    case CardState::Checking:
        return std::string(tr("Card.Checking"));
    case CardState::Confirm:
        return question_text(card);
    case CardState::Queued:
        return std::string(tr("Card.Queued"));
    case CardState::Running:
        return tr_args("Card.Running", {""});
    case CardState::Done:
        return tr_args("Card.Created", {core::path_parts::display(card.in<Done>()->output.filename())});
    case CardState::Failed:
        return tr_args("Card.Failed", {card.in<Failed>()->reason});
    case CardState::Refused: {
        auto const* const missing = card.in<ModelMissing>();
        return tr_args("Card.Refused", {missing ? missing->reason : card.in<Refused>()->reason});
    }
    case CardState::Dismissed:
        return std::string(tr("Card.Dismissed"));
    case CardState::Ready:
        break;
    }
    return {};
}

void show_buttons(gui::Ui& inside, ActionCard const& card, session::Cards& cards) {
    using widgets::ButtonKind;
    auto const state = card.state();
    bool const ready = state == CardState::Ready, asks = state == CardState::Confirm;
    if (!ready && !asks && state != CardState::Queued && state != CardState::Running) return;
    auto const id = card.id; // what a click does may move the cards
    gui::Ui row = inside.child(inside.place({inside.rest().width(), 34}), "buttons", gui::Flow::Right);
    bool const run = ready && widgets::relief_button(row, tr("Card.Run"), ButtonKind::Primary).clicked;
    bool const confirm = asks && widgets::relief_button(row, tr("Card.Replace"), ButtonKind::Danger).clicked;
    bool const cancel = widgets::relief_button(row, tr("Card.Cancel"), ButtonKind::Secondary).clicked;
    if (run) cards.run(id);
    if (confirm) cards.confirm(id);
    if (cancel) cards.cancel(id);
}

} // namespace

void show_card(gui::Ui& area, ActionCard const& card, session::ChatView& chat, session::Wishes&) {
    auto const& palette = theme::palette_for(area.context());
    auto const ground = [&](gui::Painter const& painter, gui::Rect box) {
        painter.fill(box, 12, palette.panel_raised);
        painter.stroke(box, 12, 1, palette.line);
    };
    area.framed("card", gui::Insets::all(12), ground, [&](gui::Ui& inside) {
        inside.label(card.title, gui::strong(14), palette.ink_1);
        inside.label(card.shown_command(), gui::body(13), palette.ink_2);
        if (auto const state = state_text(card); !state.empty())
            inside.label(state, gui::body(13), palette.ink_2);
        show_buttons(inside, card, chat.cards());
    });
}

} // namespace AiSelkwin::ui::cards
