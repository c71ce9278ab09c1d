/*
 * Lays the conversation out anew for each frame as a flat list of entries, finds how far to scroll
 * it and draws it. show drives this: lay_out fills entries_ from the rows and the cards under
 * them, note_proposals and place_for_proposal pick the card to keep in view and the offset for it,
 * then show_entry draws each entry. A card's height is known only from drawing it, so lay_out
 * takes the one last drawn, and show_card asks for another frame where it has changed.
 */
#include "app/ui/chat/message_list.h"

#include "app/ui/cards/card_view.h"
#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/base/result.h"
#include "core/i18n.h"

#include <algorithm>
#include <array>
#include <optional>
#include <ranges>
#include <string>
#include <utility>

namespace AiSelkwin::ui::chat {

namespace {

namespace core = aiselkwin_core;
using core::i18n::tr;
using gui::Point;
using gui::Rect;
using session::CardId;
using session::ChatView;
using session::RowId;
using session::Wishes;

constexpr float gap = 8;
constexpr float button_height = 34;
constexpr float text_inset = 12;      // of the messages
constexpr float below_button = 4;     // for its shadow
constexpr float below_first_row = 12; // the card's margin, or the beginning of its next row
constexpr float room_for_bar = 10;    // in the card's margin
constexpr gui::TextStyle thinking_text = gui::body(13);

std::array<std::string_view, 3> examples(session::Film const& film) {
    if (film && !film->media.video_codec)
        return {"Chat.EmptyExampleAudioCut", "Chat.EmptyExampleAudioConvert",
                "Chat.EmptyExampleAudioTranscribe"};
    return {"Chat.EmptyExampleCut", "Chat.EmptyExampleAudio", "Chat.EmptyExampleLook"};
}

void show_empty_page(gui::Ui const& panel, Rect place, session::Film const& film) {
    constexpr float between = 6;
    auto const& palette = theme::palette_for(panel.context());
    struct Line {
        gui::TextLayout text;
        gui::Colour ink;
    };
    gui::Wrap const wrap{.width = std::max(place.width(), 1.f), .centred = true};
    std::vector<Line> lines{{panel.layout(tr("Chat.EmptyTitle"), gui::strong(15), wrap), palette.ink_1}};
    for (auto const key : examples(film))
        lines.push_back({panel.layout(tr(key), gui::body(13.5f), wrap), palette.ink_3});
    float height = between * static_cast<float>(lines.size() - 1);
    for (Line const& line : lines)
        height += line.text.height();
    gui::Painter const painter = panel.painter().clipped(place);
    float top = place.top + std::max((place.height() - height) / 2, 0.f);
    for (Line const& line : lines) {
        painter.text({place.centre().x - line.text.width() / 2, top}, line.text, line.ink);
        top += line.text.height() + between;
    }
}

// A card for which both this and works are false counts as over in place_for_proposal, so a new
// state has to be sorted in here.
bool awaits_user(session::ActionCard const& card) {
    using enum session::CardState;
    auto const state = card.state();
    return state == Checking || state == Ready || state == Confirm || state == Refused;
}

bool works(session::ActionCard const& card) {
    auto const state = card.state();
    return state == session::CardState::Queued || state == session::CardState::Running;
}

std::optional<RowId> newest_question(ChatView const& chat) {
    for (auto const& row : std::views::reverse(chat.rows()))
        if (row.kind == session::RowKind::User) return row.id;
    return std::nullopt;
}

} // namespace

// Of the newest answer that has cards it is the first one, and later the one that was last started or has ended.
void MessageList::note_proposals(session::Cards const& cards) {
    auto const all = cards.all();
    // With no newest card yet, or one that is gone, nothing is found and all cards count as new.
    auto const known =
        std::ranges::find(all, newest_card_, [](auto const& card) { return std::optional(card.id); });
    for (auto const& card :
         std::ranges::subrange(known == all.end() ? all.begin() : std::next(known), all.end())) {
        // Looked up anew for each card, as keep_in_view changes proposal_. If A and B under one
        // answer and C under the next are all new, A is taken, B is passed over and C replaces A.
        auto const* const first = proposal_ ? cards.find(*proposal_) : nullptr;
        if (!first || first->under != card.under) keep_in_view(card.id);
        newest_card_ = card.id;
    }
    auto const* const shown = proposal_ ? cards.find(*proposal_) : nullptr;
    for (auto const& card : all) {
        auto& shape = card_shapes_[card.id];
        // A short work may be over before it was ever drawn.
        bool const awaited = std::exchange(shape.awaits_user, awaits_user(card));
        // From Queued to Running nothing differs here, so before_work keeps the height from before
        // the work. From Ready straight to an end only awaited differs, and that alone counts as a
        // change.
        if (works(card) == shape.before_work.has_value() && awaited == shape.awaits_user) continue;
        shape.before_work = works(card) ? std::optional(shape.height) : std::nullopt;
        if (shown && shown->under == card.under) keep_in_view(card.id);
    }
}

// Without the reset, place_for_proposal would go on using the place found for another card, or for
// an earlier state of this one.
void MessageList::keep_in_view(CardId card) {
    proposal_ = card;
    place_.reset();
}

// What is proposed is read from its beginning: from the sentence above it, or from the card's title if that leaves
// no room for the card. Where the card itself is too high, the row with Run counts more. The list stands still from
// the click to the result, and while only its own height changes. Then it moves as little as it can to show the
// result, above all the buttons that lead to it, and the Run of what is proposed next.
std::optional<float> MessageList::place_for_proposal(session::Cards const& cards, float view) {
    std::optional<float> place;
    float next = 0, said = 0;
    bool leads_on = false;
    // Moves down only, and no further than the buttons need: in a view of 400, a card at 500 whose
    // buttons end 180 below its top needs 500 + 180 + 12 - 400 = 292, so 250 becomes 292 and 300
    // stays. place_ must be set by then.
    auto const show_buttons = [&](CardId card) {
        float const end = next + card_shapes_.at(card).to_buttons + below_first_row;
        place = place_ = std::max(*place_, end - view);
    };
    for (Entry const& entry : entries_) {
        auto const* const id = std::get_if<CardId>(&entry.what);
        auto const* const card = id ? cards.find(*id) : nullptr;
        if (!card) {
            if (!entry.is_outcome) said = next;
            place.reset(); // the conversation has gone on
        } else if (proposal_ == card->id) {
            // With the words at 300, a card at 360 that is 200 high and a view of 400, the 260
            // from the words to the card's end fit, and the place is 300. If the card is 400 high,
            // 460 do not fit, and it is 360.
            float const beginning = next + entry.height - said <= view ? said : next;
            leads_on = !works(*card) && !awaits_user(*card);
            // Found once, then kept from frame to frame. A card that already works or is over
            // starts from where the user last saw the list, so that nothing jumps.
            if (!place_) place_ = awaits_user(*card) ? beginning : scrolled_to_;
            // A card that is over may begin above the view: this goes up to its top. The buttons
            // come after it and so win where both do not fit.
            if (leads_on) place_ = std::min(*place_, next);
            place = place_;
            if (!works(*card)) show_buttons(card->id);
        } else if (place && leads_on && awaits_user(*card)) {
            // Only the first waiting card after the finished one counts, and only if no message or
            // other entry stands between them, as that clears place.
            show_buttons(card->id);
            leads_on = false;
        }
        next += entry.height + gap;
    }
    return place;
}

// Call it only while waits() is true, as the button is dereferenced. The scrolling is left to the
// next show, where the list is at hand.
void MessageList::go_to_waiting(gui::Context& context) {
    context.focus(*waiting_.button);
    reveals_waiting_ = true;
}

void MessageList::show(gui::Ui const& panel, Rect place, ChatView& chat, Wishes& wishes) {
    auto const hit = chat.search.take_scroll();
    lay_out(panel.context(), chat, place.width(), hit);
    auto const waited = std::exchange(waiting_, {});
    if (entries_.empty()) {
        if (waited.height > 0) panel.context().repaint(); // what stands below gets its room back
        return show_empty_page(panel, place, chat.player().film);
    }
    float height = -gap;
    for (Entry const& entry : entries_)
        height += entry.height + gap;
    continue_clicked_ = false;
    auto const wanted = std::exchange(scroll_to_, std::nullopt);
    // What is visible is not asked for: each entry is shown, as waiting_ and the cards' heights
    // come from drawing them.
    auto const show_entries = [&](gui::Ui& list, gui::Visible) {
        Point next = list.rect().corner();
        for (Entry const& entry : entries_) {
            Rect const row = Rect::at(next, {place.width(), entry.height});
            auto const found = show_entry(list, row, entry, chat, wishes);
            if (hit && found) list.reveal(*found, gui::Reveal::Centre);
            auto const* const card = std::get_if<CardId>(&entry.what);
            if (card && wanted == *card) list.reveal(row, gui::Reveal::Centre);
            next.y = row.bottom + gap;
        }
        auto const* const button = waiting_.button ? panel.context().last().find(*waiting_.button) : nullptr;
        if (std::exchange(reveals_waiting_, false) && button) list.reveal(button->rect.grown(12));
    };
    Rect const with_bar{place.left, place.top, place.right + room_for_bar, place.bottom};
    // Has to come before the drawing, while the shapes still hold the heights the user last saw:
    // before_work is taken from them.
    note_proposals(chat.cards());
    auto const kept = place_for_proposal(chat.cards(), place.height());
    gui::ScrollOptions options{
        .content = height, .stick_to_end = true, .keep = kept, .name = std::string(tr("Chat.Title"))};
    // Whoever says something wants to see the answer, and another film's conversation shows its end.
    if (auto const question = newest_question(chat); std::exchange(question_, question) != question)
        options.jump_to = height;
    // question_ is already up to date here, which show_entry needs to tell the cards before the
    // newest question from those after it.
    auto const scrolled = panel.scroll("messages", with_bar, options, show_entries);
    scrolled_to_ = scrolled.offset;
    if (waiting_.height != waited.height) panel.context().repaint(); // what stands below follows
    if (scrolled.focused) widgets::paint_focus_ring(panel, place, 8);
    // The click is only noted while the list is drawn and acted on here, so that the chat gets no
    // new input in the middle of the walk through entries_.
    if (continue_clicked_) chat.submit_input(tr("Chat.ContinueWord"));
}

void MessageList::lay_out(gui::Context& context, ChatView const& chat, float width,
                          std::optional<RowId> hit) {
    entries_.clear();
    add_cards(chat, RowId{});
    auto const continued = chat.offers_continue();
    for (auto const& row : chat.rows()) {
        if (!row.text.empty()) {
            Message& message = messages_[row.id];
            message.lay_out(context, row, width);
            if (chat.search.hit() == row.id) message.find_words(context, chat.search.words());
            if (hit == row.id) message.open_words();
            if (message.height() > 0) entries_.push_back({row.id, message.height(), row.is_outcome()});
        }
        if (continued == row.id) entries_.push_back({ContinueButton{}, button_height + below_button});
        if (row.offers_settings) entries_.push_back({SettingsButton{row.id}, button_height + below_button});
        add_cards(chat, row.id);
    }
    if (chat.thinking())
        entries_.push_back({Thinking{}, context.layout(tr("Chat.Thinking"), thinking_text).height()});
    forget_old(chat);
}

// The sizes are compared first, so that the rows are searched only when something must be out of
// date, as with 10 messages for 9 rows.
void MessageList::forget_old(ChatView const& chat) {
    if (messages_.size() > chat.rows().size())
        std::erase_if(messages_, [&](auto const& known) {
            return std::ranges::find(chat.rows(), known.first, &session::ChatRow::id) == chat.rows().end();
        });
    if (card_shapes_.size() > chat.cards().all().size())
        std::erase_if(card_shapes_, [&](auto const& known) { return !chat.cards().find(known.first); });
}

// A card seen for the first time gets a shape of height 0 here, and show_card measures it in the
// same frame.
void MessageList::add_cards(ChatView const& chat, RowId under) {
    for (auto const& card : chat.cards().all())
        if (card.under == under) entries_.push_back({card.id, card_shapes_[card.id].height});
}

std::optional<Rect> MessageList::show_entry(gui::Ui const& list, Rect place, Entry const& entry,
                                            ChatView& chat, Wishes& wishes) {
    auto const& palette = theme::palette_for(list.context());
    std::optional<Rect> found;
    core::match(
        entry.what,
        [&](RowId id) {
            // Entries are drawn from the top, so this drops what the cards above have put into
            // waiting_ and keeps what those below will add.
            if (question_ == id) waiting_ = {}; // the user has gone on from what was proposed before
            found = messages_.at(id).show(list.child(place, id.value), chat.search.hit() == id);
        },
        [&](CardId id) { show_card(list, place, id, chat, wishes); },
        [&](ContinueButton) {
            Rect const button{place.left + text_inset, place.top, place.right, place.top + button_height};
            gui::Ui area = list.child(button, "continue").disabled(chat.hold().has_value());
            if (widgets::relief_button(area, tr("Chat.Continue"), widgets::ButtonKind::Secondary).clicked)
                continue_clicked_ = true;
        },
        [&](SettingsButton button) {
            Rect const row{place.left + text_inset, place.top, place.right, place.top + button_height};
            gui::Ui area = list.child(row, {"settings", button.under.value});
            if (widgets::relief_button(area, tr("Chat.OpenProviderSettings"), widgets::ButtonKind::Secondary)
                    .clicked)
                wishes.push(session::wish::ChooseProvider{});
        },
        [&](Thinking) {
            gui::Ui area = list.child(place.moved({text_inset, 0}), "thinking");
            area.label(tr("Chat.Thinking"), thinking_text, palette.ink_3);
        });
    return found;
}

void MessageList::show_card(gui::Ui const& list, Rect place, CardId id, ChatView& chat, Wishes& wishes) {
    auto const* const card = chat.cards().find(id);
    if (!card) return;
    // A new card is measured before it shows.
    gui::Ui const room = place.empty() ? list.clipped(place) : list;
    gui::Ui area = room.child(place, {"card", std::to_underlying(id)});
    auto const shown = cards::show_card(area, *card, chat, wishes);
    // The first button under a row stays, and a card under another row replaces it: A and B under
    // row 5, then C and D under row 8, leave C.
    if (shown.starts && (!waiting_.button || waiting_.under != card->under)) {
        waiting_.under = card->under;
        waiting_.button = shown.starts;
    }
    // before_work is set only while the card works: 180 before the work and 120 during it stays
    // 180, while growth to 200 gives 200.
    auto& shape = card_shapes_[id];
    // A card is lower while it works. Rather than let the list slide, that leaves a gap under it.
    float const height = std::max(shape.before_work.value_or(0), shown.height);
    if (card->can_be_cancelled()) waiting_.height = std::max(waiting_.height, height);
    if (shape.height == height && shape.to_buttons == shown.to_buttons) return;
    shape.height = height;
    shape.to_buttons = shown.to_buttons;
    // A new height makes the place be found anew, except during the work, when the list has to
    // stand still.
    if (proposal_ == id && !shape.before_work) place_.reset();
    list.context().repaint();
}

} // namespace AiSelkwin::ui::chat
