/*
 * Keeps the shown conversation in step with the film that the player has open. A frame has two
 * halves: follow() stores the player's new state, then take_in() swaps the conversation if the
 * film changed, moves the turn, the cards and the answer's actions on, and hands out wishes. These
 * steps share rows_, session_, history_ and cards_, so their order matters. idle() and
 * conversation_busy() tell whether work still depends on the shown conversation. start_afresh()
 * drops that conversation before stored messages, or none, take its place.
 */
#include "app/session/chat_view.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/chat/prompt.h"
#include "core/i18n.h"
#include "core/jobs/retry.h"

#include <algorithm>
#include <iterator>
#include <ranges>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace history_store = core::chat::history_store;
using core::chat::history_store::StoredRole;
using core::i18n::tr;
using core::i18n::tr_args;

constexpr core::log::Logger logger{"AiSelkwin::ui::chat_view"};

// The choices callback keeps a reference to the provider, so the provider must outlive the cards.
// ChatView sees to that by declaring provider_ before cards_.
CardServices card_services(ChatServices const& services, OwnProvider const& provider) {
    return {.choices = [&provider] { return provider.choices(); },
            .means = {.catalogs = services.turns.catalogs},
            .keys = services.turns.keys};
}

// Rebuilds a row from what was stored. Whatever is neither the assistant's nor an action's counts
// as the user's text, and the tests below pick out the messages that were sent in the user's name.
ChatRow row_of(StoredMessage const& message) {
    if (message.role == StoredRole::Assistant) return new_row(RowKind::Answer, message.text);
    if (message.role == StoredRole::Action) return new_row(RowKind::ActionNote, message.text);
    if (message.text.starts_with(core::chat::prompt::captured_frame_text))
        return new_row(RowKind::Note, std::string(tr("Chat.FrameCaptured")));
    if (core::jobs::retry::asks_again(message.text)) // people were told by the card
        return new_row(RowKind::Note, "");
    // Of pictures only the marks are kept that there were some.
    constexpr std::string_view mark = "[image jointe]";
    std::string_view text = core::text::trim_end(message.text);
    std::size_t images = 0;
    // Marks are counted from the end only; one in the middle of a sentence stays text. "Why?
    // [image jointe] [image jointe]" is trimmed twice and leaves "Why?" with images at 2.
    for (; text.ends_with(mark); ++images)
        text = core::text::trim_end(text.substr(0, text.size() - mark.size()));
    return new_row(RowKind::User, images == 0 ? message.text : question_text(text, images));
}

// What the model is given again as its memory. Action outcomes go in as the assistant's words,
// since there are only two roles here, and pictures do not come back.
core::providers::ChatMessage message_of(StoredMessage const& stored) {
    return {.role = stored.role == StoredRole::User ? core::providers::ChatRole::User
                                                    : core::providers::ChatRole::Assistant,
            .text = stored.text,
            .images = {}};
}

struct Report {
    RowKind kind;
    std::string text;
};

// Failures become Error rows, which replace_with_history can carry over into the first film's
// conversation. Kept copies and files set aside are mere Notes and do not get that treatment.
Report report_of(history_store::WriteReport const& report, std::string_view folder) {
    auto const name = [](std::string const& video) { // its storage key, which is its path
        return core::path_parts::display(core::path_parts::file_name(video).value_or(""));
    };
    auto const error = [&](std::string_view text, std::string const& video) {
        return Report{RowKind::Error, tr_args(text, {name(video), folder})};
    };
    return core::match(
        report, [&](history_store::NotSaved const& r) { return error("Chat.HistoryNotSaved", r.key); },
        [&](history_store::WriteFailed const& r) { return error("Chat.HistoryWriteFailed", r.key); },
        [&](history_store::NotCleared const& r) { return error("Chat.HistoryNotCleared", r.key); },
        [&](history_store::CopiesKept const& r) {
            return Report{RowKind::Note,
                          tr_args("Chat.HistoryCopiesKept", {name(r.key), std::to_string(r.count), folder})};
        },
        [&](history_store::SetAside const& r) {
            return Report{RowKind::Note,
                          tr_args("Chat.HistorySetAside",
                                  {name(r.key), core::path_parts::display(r.copy.filename()), folder})};
        });
}

} // namespace

// "Why?" with two pictures gives "Why?", a line break and the translated count. Pictures without
// words give the count alone, with no empty line above it.
std::string question_text(std::string_view written, std::size_t images) {
    std::string text(written);
    if (images == 0) return text;
    if (!text.empty()) text += '\n';
    return text + (images == 1 ? std::string(tr("Chat.ImageAttached"))
                               : tr_args("Chat.ImagesAttached", {std::to_string(images)}));
}

// Members are initialised in the order of their declaration: services_ and provider_ are read by
// those after them, and wake may be moved from only by tasks_, the last one.
ChatView::ChatView(core::Wake wake, ChatServices services)
    : services_(std::move(services)), provider_(services_.choices), history_(wake, services_.history_folder),
      cards_(wake, card_services(services_, provider_)), wake_(wake), tasks_(std::move(wake)) {}

// While a preview plays, everything that is told of the film is what held before it.
void ChatView::follow(PlayerState player) {
    // Until the new film is there, player_.film still holds the old one. Code that must not
    // mistake it for the new film has to ask for changing.
    player.changing = player.opening && !player.film;
    if (player.changing) player.film = player_.film;
    if (player.previewing) {
        player.position = player_.position;
        player.markers = player_.markers;
        player.audio_tracks = std::move(player_.audio_tracks);
        player.subtitle_tracks = std::move(player_.subtitle_tracks);
    }
    // ffmpeg's listings take a second or two when they are new: the first question finds them read.
    if (player.film && !player_.film)
        tasks_.start(
            "slk-catalog",
            [catalogs = services_.turns.catalogs,
             ffmpeg = player.film->ffmpeg.ffmpeg](core::CancelToken const&) { catalogs->of(ffmpeg); },
            [](auto const&) {});
    // Replaced last: the code above compares with the old state and has moved the track lists out
    // of it.
    player_ = std::move(player);
}

// The film is followed before the turn moves on: what is said belongs to the conversation that is shown.
void ChatView::take_in(Wishes& wishes) {
    provider_.follow();
    companions_.follow(player_);
    follow_film();
    tasks_.take_in();
    start_waiting_message();
    cards_.take_in(card_frame(wishes));
    carry_out_actions(wishes);
    send_capture();
    start_retry();
    show_write_reports();
    mark_spans(wishes);
    // The request is used up even if the preview has already ended, so it cannot end a later one.
    if (std::exchange(leaves_preview_, false) && player_.previewing) wishes.push(wish::LeavePreview{});
    // Another film's conversation may have waited for this.
    if (bool const busy = conversation_busy(); std::exchange(was_busy_, busy) && !busy) wake_();
}

// The callbacks refer to this view and to the caller's wishes, so a CardFrame must not be kept
// beyond them. post_note may also add a row; keep_note only hands the note to the history.
CardFrame ChatView::card_frame(Wishes& wishes) {
    return {.player = player_,
            .wishes = wishes,
            .show = [this](RowKind kind, std::string text) { rows_.append(kind, std::move(text)); },
            .post_note = [this](Path const& film,
                                std::string note) { post_note_for_video(film, std::move(note)); },
            .keep_note = [this](Path const& film,
                                std::string note) { history_.post_note_for_video(film, std::move(note)); }};
}

// Wishes made now are dropped, as no frame follows to hear them. The history comes last, so that
// notes from the cards reach it before it finishes.
void ChatView::finish_by(std::chrono::steady_clock::time_point deadline) {
    Wishes unheard;
    cards_.report(card_frame(unheard)); // the last works' results belong to the conversation
    keep_open_question();
    history_.finish_by(deadline);
}

bool ChatView::thinking() const {
    return running_ && running_->answer.is_silent();
}

// The first reason that applies wins. An answer whose actions are still being carried out counts
// as Answering too.
std::optional<Hold> ChatView::hold() const {
    if (!idle()) return Hold::Answering;
    if (waiting_) return Hold::MessageWaits;
    if (history_.history_pending()) return Hold::HistoryLoading;
    return std::nullopt;
}

bool ChatView::can_send() const {
    return !hold() && !composer.empty();
}

// Searches from the newest row back to the last thing said. Notes and outcomes below a cut answer
// are passed over, but a later question or answer with text ends the offer.
std::optional<RowId> ChatView::offers_continue() const {
    for (auto const& row : std::views::reverse(rows_.all())) {
        if (row.offers_continue) return row.id;
        if (!row.text.empty() && (row.kind == RowKind::User || row.kind == RowKind::Answer)) break;
    }
    return std::nullopt;
}

bool ChatView::idle() const {
    return !running_ && !finished_ && !session_->is_busy();
}

// Wider than idle(): a card that waits for the user also holds the conversation, though
// clear_conversation() does not mind such a card.
bool ChatView::conversation_busy() const {
    return !idle() || capture_ || cards_.busy() || cards_.awaits_user(player_.film);
}

// While a film is changing, the history is told of no film, because player_.film is still the old
// one. shown() is asked first, since follow() may change it.
void ChatView::follow_film() {
    bool const of_no_film = !history_.shown();
    auto const film = player_.changing ? Film() : player_.film;
    if (auto const messages = history_.follow(film, player_.changing || conversation_busy()))
        replace_with_history(*messages, of_no_film);
}

// What the user has just written for the film that opens stays, and so do failures from before any film.
void ChatView::replace_with_history(StoredMessages const& messages, bool keep_failures) {
    std::vector<ChatRow> rows;
    std::ranges::transform(messages, std::back_inserter(rows), row_of);
    std::ranges::copy_if(rows_.all(), std::back_inserter(rows), [&](ChatRow const& row) {
        bool const failure = row.kind == RowKind::Error || row.kind == RowKind::ActionFailed;
        return (keep_failures && failure) ||
               (waiting_ && std::ranges::find(waiting_->rows, row.id) != waiting_->rows.end());
    });
    // The rows to keep were copied above because this empties rows_. They stand below the stored
    // ones.
    start_afresh();
    rows_.replace(std::move(rows));
    std::vector<core::providers::ChatMessage> said;
    std::ranges::transform(messages, std::back_inserter(said), message_of);
    session_->restore_messages(std::move(said));
    offer_unanswered();
}

// The session is exchanged, not emptied: whoever still holds the old one cannot write into the new
// conversation. running_ and finished_ are left alone, so callers make sure beforehand that
// nothing runs.
void ChatView::start_afresh() {
    clearing_asked_by_.reset();
    session_ = std::make_shared<core::chat::session::ChatSession>();
    rows_.clear();
    cards_.clear();
}

// A text that the model reads may have brought it to that, and nothing brings the conversation back.
void ChatView::ask_to_clear(RowId asked_by) {
    clearing_asked_by_ = asked_by;
}

// Taking the row out first means that a question is answered once; a second call does nothing.
// After a successful clearing there is no outcome to report, since the row that asked is gone.
void ChatView::answer_clearing(bool clear) {
    auto const asked_by = std::exchange(clearing_asked_by_, std::nullopt);
    if (!asked_by || (clear && clear_conversation())) return;
    report_action_outcome(*asked_by, core::chat::ClearConversation::name,
                          {.text = std::string(tr(clear ? "Chat.NotCleared" : "Chat.ClearRefused"))});
}

bool ChatView::clear_conversation() {
    if (!idle() || capture_ || cards_.busy()) {
        logger.info("the conversation is not cleared: an answer, a capture or a command is running");
        return false;
    }
    start_afresh();
    history_.clear();
    search.close();
    // Otherwise questions of the cleared conversation would come back to the composer later.
    std::erase_if(unanswered_, [this](Unanswered const& question) { return is_of_open_film(question); });
    // A message that waited for its film was never sent. It goes back to the user, tied to no
    // film.
    if (auto waiting = std::exchange(waiting_, std::nullopt)) give_back({std::move(waiting->typed), {}});
    return true;
}

bool ChatView::read_conversation_again() {
    if (conversation_busy()) return false;
    start_afresh();
    history_.read_again();
    return true;
}

void ChatView::film_moved(Path const& to) {
    // Questions without a film fit any, so they need no new path.
    for (auto& question : unanswered_)
        if (question.film && is_of_open_film(question)) question.film = to;
    history_.film_moved(to);
}

void ChatView::post_note_for_video(Path const& film, std::string note) {
    // The history decides whether the note belongs to the shown conversation. It gets the text
    // before the row takes it over.
    if (history_.post_note_for_video(film, note)) rows_.append(RowKind::ActionNote, std::move(note));
}

void ChatView::show_write_reports() {
    // Rows added while a conversation loads could vanish when it replaces them, and a drained
    // report is not kept here for a second try.
    if (!idle() || history_.history_pending()) return;
    for (auto const& report : history_.drain_write_reports()) {
        auto [kind, text] = report_of(report, core::path_parts::display(history_.folder()));
        show_once(kind, std::move(text));
    }
}

// Compares with the last row only, and only its text. A save that fails repeatedly gives one row
// until something else is said.
void ChatView::show_once(RowKind kind, std::string text) {
    auto const rows = rows_.all();
    if (rows.empty() || rows.back().text != text) rows_.append(kind, std::move(text));
}

// The film's bar shows what the model has measured, also after the film came back from a preview.
void ChatView::mark_spans(Wishes& wishes) {
    if (marked_film_ == player_.film || player_.previewing) return;
    // Set even when there is nothing to mark, so the work below is done once per film and not
    // every frame.
    marked_film_ = player_.film;
    if (!player_.film) return;
    // Spans of other films are forgotten here: going from A to B and back to A leaves A's bar bare
    // until something is measured again. Closing A without opening another film keeps them.
    std::erase_if(measured_, [&](auto const& spans) {
        return !core::path_parts::same(spans.video, player_.film->path());
    });
    if (measured_.empty()) return;
    std::vector<core::chat::perception::MeasuredItem> items;
    for (auto const& spans : measured_)
        items.insert(items.end(), spans.items.begin(), spans.items.end());
    wishes.push(wish::MarkSpans{.film = player_.film->path(), .spans = std::move(items)});
}

} // namespace AiSelkwin::session
