/*
 * Lays out the chat for one frame and decides which part of it gets the keyboard. show handles
 * keys first, then takes title and search off the top and composer, pictures and jobs off the
 * bottom, fits in the chips and gives the conversation the rest. Only then are these parts drawn,
 * from the top down, with the questions last. The ids of the composer and search fields are kept
 * from one frame to the next, because keys are handled before the fields are shown again. A wish
 * to focus a field is kept as a flag until that field exists.
 */
#include "app/ui/chat/chat_panel.h"

#include "app/ui/chat/batch_progress.h"
#include "app/ui/chat/composer_view.h"
#include "app/ui/chat/job_rows.h"
#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/base/text.h"
#include "core/i18n.h"
#include "core/jobs/undo.h"

#include <algorithm>
#include <string>
#include <utility>

namespace AiSelkwin::ui::chat {

namespace {

using aiselkwin_core::i18n::tr;
using aiselkwin_core::i18n::tr_args;
using gui::Key;
using gui::Rect;
using gui::Ui;
using session::ChatView;

constexpr float gap = 8;
constexpr float around_search = 10;
constexpr float least_conversation = 110; // a card's buttons and what stands above them, before any chip

// Cuts a strip off the bottom of what is left, and the gap above it.
Rect take_bottom(Rect& rest, float height) {
    // rest is changed in place and loses the height and the gap, so each call lands above the one
    // before.
    Rect const strip{rest.left, rest.bottom - height, rest.right, rest.bottom};
    rest.bottom = strip.top - gap;
    return strip;
}

struct Below {
    Rect composer, jobs, images; // from the bottom up; empty: there are none
};
// In a low window the conversation keeps its least height: the works give way first, then the pictures, then the
// composer's lines.
Below place_below_conversation(gui::Context& context, ChatView const& chat, Rect& rest) {
    constexpr float most_jobs = 0.4f; // of the room: the conversation stays in view
    float const jobs = std::min(job_rows_height(chat.cards()), most_jobs * rest.height());
    float const images = AttachmentStrip::height(chat.composer.images.size(), rest.width());
    float const least_images = std::min(images, AttachmentStrip::least_height);

    // What the composer may take once the conversation, its gap and the smallest strip of pictures
    // are set aside. With 300 of height and pictures that want 56, this is 300 - 110 - 8 - 40 =
    // 142. If the composer takes 100, 42 are left: the pictures grow from 32 to 56, and after
    // another gap 10 remain for the jobs, which are left out if that is less than least_job_rows.
    float spare = rest.height() - least_conversation - gap - (images > 0 ? least_images + gap : 0);
    float const lines = composer_height(context, chat, rest.width(), spare);
    // The composer may come out higher than the room offered, and the parts after it must not
    // reckon with a negative rest.
    spare = std::max(spare - lines, 0.f);
    float const images_height = std::min(images, least_images + spare);
    spare -= images_height - least_images + gap;
    float const jobs_height = spare < least_job_rows ? 0 : std::min(jobs, spare);
    // A part without height takes no gap either, and its empty place tells show to skip it.
    auto const take = [&](float height) { return height > 0 ? take_bottom(rest, height) : Rect{}; };
    // The initializers run in the order written, which is what stacks the parts from the bottom
    // up. Reordering the fields would move them on screen.
    return {.composer = take(lines), .jobs = take(jobs_height), .images = take(images_height)};
}

float show_title(Ui const& panel) {
    auto const title = panel.layout(tr("Chat.Title"), gui::strong(15));
    panel.painter().text(panel.rect().corner(), title, theme::palette_for(panel.context()).ink_1);
    return title.height();
}

} // namespace

void ChatPanel::show(Ui const& card, ChatView& chat, session::Wishes& wishes,
                     std::span<ReadyText const> ready_texts) {
    // Buttons come and go here with what they belong to. Who had the keyboard on one goes on writing.
    Ui const panel = card.with_heir(composer_field_);
    keep_keyboard(panel);
    take_keys(panel, chat.search);
    Rect rest = panel.rect();
    rest.top += show_title(panel) + around_search;
    if (chat.search.is_open()) {
        constexpr float height = 34;
        show_search(panel, Rect::at(rest.corner(), {rest.width(), height}), chat);
        rest.top += height + around_search;
    }
    auto const [composer, jobs, images] = place_below_conversation(panel.context(), chat, rest);
    Rect room_for_chips = rest;
    // As long as there are messages, the chips keep out of the upper part of the conversation. In
    // an empty chat they may use all of it.
    if (!chat.rows().empty()) room_for_chips.top += least_conversation;
    float const below_card = rest.top + messages_.room_for_card() + gap;
    auto const chips = place_chips(panel.context(), chat, ready_texts, room_for_chips, below_card);
    // The conversation ends above the first chip, which therefore has to be the topmost.
    if (!chips.empty()) rest.bottom = chips.front().place.top - gap;
    // From the top down, as Tab leads through them.
    auto const written = chat.composer.text;
    if (!rest.empty()) messages_.show(panel, rest, chat, wishes);
    if (chat.composer.text != written)
        panel.context().focus(composer_field_); // a card's command, to be edited
    show_chips(panel, chips, chat, composer_field_);
    if (!images.empty()) attachments_.show(panel, images, chat.composer.images);
    if (!jobs.empty()) show_job_rows(panel, jobs, chat.cards());
    composer_field_ = show_composer(panel, composer, chat);
    // Done after show_composer, so that the id is the one of this frame. The exchange makes the
    // wish count once.
    if (std::exchange(focus_composer_, false)) panel.context().focus(composer_field_);
    show_undo(panel, chat);
    show_clearing(panel, chat);
}

void ChatPanel::show_batch_progress(Ui const& footer, Rect place, ChatView const& chat) {
    if (auto const batch = chat::show_batch_progress(footer, place, chat.cards())) messages_.reveal(*batch);
}

// Whoever clicks in here goes on writing to the model. With the keyboard left to nobody, their words would work
// the player.
void ChatPanel::keep_keyboard(Ui const& panel) const {
    bool const pressed = std::ranges::any_of(panel.events(), [&](gui::Event const& event) {
        auto const* const press = std::get_if<gui::PointerPressed>(&event);
        return press && panel.rect().contains(press->at);
    });
    // Only when nobody has the keyboard: a button or field that already holds it is left alone.
    if (pressed && !panel.context().focused()) panel.context().focus(composer_field_);
}

void ChatPanel::take_keys(Ui const& panel, session::Search& search) {
    gui::Context& context = panel.context();
    // One step back from the composer stands what waits for a click, before all else that could have one.
    if (composer_field_ && context.focused() == composer_field_ && messages_.waits() &&
        panel.take(Key::Tab, {.shift = true}, gui::Match::Exact))
        messages_.go_to_waiting(context);
    if (panel.take(Key::F, {.ctrl = true})) {
        search.open();
        // The search field may not exist yet, so the focus is set by show_search once it has an
        // id.
        focus_search_ = true;
        return;
    }
    if (search.is_open() && search_field_ && context.focused() == search_field_) {
        // The variant with Shift is tried first, and plain Enter is matched exactly, so one press
        // does not step both ways.
        if (panel.take(Key::Enter, {.shift = true})) search.step_search_match(false);
        if (panel.take(Key::Enter, {}, gui::Match::Exact)) search.step_search_match(true);
    }
    // Works whether or not the search is open, and in both cases leads back to the composer.
    if (panel.take(Key::Escape)) {
        search.close();
        context.focus(composer_field_);
        context.repaint();
    }
}

void ChatPanel::show_search(Ui const& panel, Rect row, ChatView& chat) {
    constexpr float room_for_count = 64; // at least
    gui::TextStyle const small = gui::body(13);
    // Measured from the text for no matches and not from the present one, so the field keeps its
    // width while the count changes.
    float const count_width =
        std::max(room_for_count, panel.layout(tr("Chat.SearchNoMatches"), small).width() + gap);
    Rect const place = Rect::at(row.corner(), {std::max(row.width() - count_width, 40.f), row.height()});
    Ui area = panel.child(place, "search");
    search_field_ = widgets::text_field(area, chat.search.query, tr("Chat.Search")).id;
    if (std::exchange(focus_search_, false)) panel.context().focus(search_field_);
    // Runs after the field has been shown, so the count belongs to the query as it now stands.
    chat.search.search_matches(chat.rows());
    // A query of nothing but spaces shows no count.
    if (aiselkwin_core::text::trim(chat.search.query).empty()) return;
    auto const count = chat.search.matches();
    Rect const beside{place.right + gap, row.top, row.right, row.bottom};
    // current counts from zero, so the first of five matches is shown as 1 and 5.
    std::string const found =
        count == 0
            ? std::string(tr("Chat.SearchNoMatches"))
            : tr_args("Chat.SearchCount", {std::to_string(chat.search.current() + 1), std::to_string(count)});
    auto const label = panel.layout(found, small);
    panel.painter().text({beside.left, beside.centre().y - label.height() / 2}, label,
                         theme::palette_for(panel.context()).ink_3);
}

void ChatPanel::show_undo(Ui const& panel, ChatView& chat) {
    auto& undo = chat.cards().undo();
    // An undo that is running comes before any question and is shown without a choice.
    if (auto const* const plan = undo.under_way())
        return confirm::show_working(panel, undo_question_text(*plan), tr("Undo.Working"));
    auto const* const plan = undo.question();
    if (!plan) {
        // Forgets the state of the dialog, so that the next question is opened afresh.
        undo_question_ = {};
        return;
    }
    // Opened once, in the first frame of the question. Later frames find it shown and only wait
    // for the answer.
    if (!undo_question_.shown) undo_question_.open();
    auto const answer =
        confirm::ask(panel, undo_question_, undo_question_text(*plan), tr("Undo.Confirm"), tr("Undo.Keep"));
    // While the answer is pending neither branch runs, and the question stays for the next frame.
    if (answer == confirm::Answer::Confirmed) undo.confirm(chat.player().film);
    if (answer == confirm::Answer::Cancelled) undo.keep();
}

void ChatPanel::show_clearing(Ui const& panel, ChatView& chat) {
    auto const& undo = chat.cards().undo();
    // The question about clearing waits until the undo is settled. The wish stays with the chat
    // and is taken up in a later frame.
    if (undo.question() || undo.under_way()) return; // one after the other
    if (!chat.asks_to_clear()) {
        clearing_question_ = {};
        return;
    }
    if (!clearing_question_.shown) clearing_question_.open();
    auto const answer =
        confirm::ask(panel, clearing_question_, tr("Chat.ClearQuestion"), tr("Chat.Clear"), tr("Undo.Keep"));
    // Both answers are passed on, so that a refusal settles the question too.
    if (answer != confirm::Answer::Pending) chat.answer_clearing(answer == confirm::Answer::Confirmed);
}

} // namespace AiSelkwin::ui::chat
