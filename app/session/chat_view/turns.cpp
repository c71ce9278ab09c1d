// A turn, from the user's message to the finished answer.

#include "app/session/chat_view.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"
#include "core/vision/capture.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace chat = core::chat;
namespace providers = core::providers;
using chat::session::SessionError;
using core::i18n::tr;
using core::i18n::tr_args;

constexpr core::log::Logger logger{"AiSelkwin::ui::chat_view"};
// start_turn starts the task under this name and stop cancels it by the same name, so the two must
// agree.
constexpr char const* turn_task = "slk-turn";

chat::prompt::PromptContext prompt_of(PlayerState const& player, Companions::FolderScan const& beside) {
    chat::prompt::PromptContext prompt{.audio_tracks = player.audio_tracks,
                                       .subtitle_tracks = player.subtitle_tracks,
                                       .position = player.position,
                                       .marker_start = player.markers.start,
                                       .marker_end = player.markers.end,
                                       .display_gpu = player.display_gpu};
    // Without a film the folder's lists are left out. With one, folder_listed is set even if both
    // lists are empty, which tells an empty folder from one that was not looked at.
    if (!player.film) return prompt;
    prompt.video = player.film->media;
    prompt.companions = beside.included;
    prompt.pending = beside.pending;
    prompt.folder_listed = true;
    return prompt;
}

std::optional<std::filesystem::path> path_of(Film const& film) {
    return film ? std::optional(film->path()) : std::nullopt;
}

std::vector<providers::ChatImage> pictures_of(Composer const& message) {
    std::vector<providers::ChatImage> pictures;
    // The pictures are copied, because the message itself is kept whole as the typed one, to be
    // given back if the turn fails.
    std::ranges::transform(message.images, std::back_inserter(pictures), &ComposerImage::image);
    return pictures;
}

// All messages of one call get the same time in whole seconds. One that has no stored form is
// skipped, so the result can be shorter than what came in.
StoredMessages stored_now(std::vector<providers::ChatMessage> messages) {
    auto const now = std::chrono::system_clock::now().time_since_epoch();
    auto const at = std::chrono::duration_cast<std::chrono::seconds>(now).count();
    StoredMessages said;
    for (auto& message : messages)
        if (auto stored = chat::history_store::stored_from_message(std::move(message), at))
            said.push_back(*std::move(stored));
    return said;
}

// Stands in for the outcome of a task that delivered none: a cancellation if the user had pressed
// stop, otherwise an answer that could not be read.
SessionError no_answer(bool stopped) {
    if (stopped) return providers::ProviderError(providers::WasCancelled{});
    return providers::ProviderError(providers::Unreadable{"its thread ended early"});
}

// Errors that another key, model, provider or server address can put right. show_failure shows
// them with an offer to open the settings, and the rest as plain errors.
bool settings_mend(providers::ProviderError const& error) {
    using namespace providers;
    return std::holds_alternative<KeyRefused>(error) || std::holds_alternative<NoApiKey>(error) ||
           std::holds_alternative<KeyUnavailable>(error) || std::holds_alternative<UnusableKey>(error) ||
           std::holds_alternative<ModelNotFound>(error) ||
           std::holds_alternative<LocalServerUnreachable>(error) ||
           std::holds_alternative<ServerUnreachable>(error);
}

bool was_stopped(SessionError const& error) {
    auto const* const failure = std::get_if<providers::ProviderError>(&error);
    return failure && std::holds_alternative<providers::WasCancelled>(*failure);
}

} // namespace

bool ChatView::submit_input() {
    // submit works on a copy, so a refused message stays in the composer. Only after success is it
    // cleared, and that must come before offer_unanswered, which does nothing while the composer
    // holds something.
    if (!submit(composer)) return false;
    composer = {};
    offer_unanswered();
    return true;
}

// Sends text that does not come from the composer, so a message the user has begun there is left
// as it is.
bool ChatView::submit_input(std::string_view text) {
    return submit({.text = std::string(text)});
}

// False means that the message was not taken and the caller still has it. True means that its row
// is shown and it was either passed to start_turn or put aside in waiting_.
bool ChatView::submit(Composer message) {
    if (message.empty()) return false;
    auto const held = hold();
    if (held == Hold::HistoryLoading) show_once(RowKind::Note, std::string(tr("Chat.HistoryLoading")));
    if (held) return false;
    provider_.user_writes();
    if (!provider_or_reason()) return false;
    leaves_preview_ = true;
    auto const row =
        rows_.append(RowKind::User, question_text(core::text::trim(message.text), message.images.size()));
    // While the film changes, the question is taken to be about the next one. It is shown at once,
    // and both row ids are kept so that start_waiting_message can remove the rows if that film
    // does not open.
    if (player_.changing) {
        auto const note = rows_.append(RowKind::Note, std::string(tr("Chat.VideoOpening")));
        waiting_ = WaitingMessage{.typed = std::move(message), .rows = {row, note}, .film = player_.next};
        return true;
    }
    // The fields are initialised from top to bottom, so text and pictures are read before the last
    // one moves the message away. The model gets the trimmed text, while typed keeps what the user
    // wrote.
    start_turn({.text = std::string(core::text::trim(message.text)),
                .images = pictures_of(message),
                .player = player_,
                .typed = std::move(message)});
    return true;
}

// A provider is returned only if it has a model, which start_turn relies on when it dereferences
// the model. Otherwise the reason is already in the chat when this returns.
std::optional<ProviderChoice> ChatView::provider_or_reason() {
    auto provider = provider_.choices().provider;
    if (!provider)
        show_error_of_choice(std::string(tr("Chat.NoProvider")));
    else if (!provider->model)
        show_error_of_choice(tr_args("Chat.NoModel", {provider->entry->name}));
    else
        return provider;
    return std::nullopt;
}

void ChatView::start_waiting_message() {
    // The message stays in waiting_ until the film has opened, the history is loaded and no other
    // work is under way, so this can be called again and again.
    if (!waiting_ || player_.opening || history_.history_pending() || !idle()) return;
    auto [typed, rows, film] = *std::exchange(waiting_, std::nullopt);
    // If the message waited for film A and B is open now, this is false. If no film was recorded,
    // any open film will do, but with none open it is false as well.
    bool const is_there = player_.film && (!film || core::path_parts::same(*film, player_.film->path()));
    if (!is_there) { // nothing else is what the question was about
        std::ranges::for_each(rows, [this](RowId row) { rows_.erase(row); });
        // The question goes back without a film, so it is offered again whichever film is open.
        return give_back({std::move(typed), {}});
    }
    start_turn({.text = std::string(core::text::trim(typed.text)),
                .images = pictures_of(typed),
                .player = player_,
                .typed = std::move(typed)});
}

void ChatView::start_turn(Question question) {
    auto provider = provider_or_reason();
    // The choice is checked again here, since it may have changed while a message waited, and the
    // program's own questions do not pass through submit.
    if (!provider) return give_back({std::move(question.typed), path_of(question.player.film)});
    auto const& entry = *provider->entry;
    auto const& film = question.player.film;
    // companions_ follows the open film. A question about another film, such as a late capture or
    // a retry, must therefore take its folder's files from what that film brought along.
    bool const is_elsewhere = film && !core::player::same_film(film.get(), player_.film.get());
    // Text and pictures are moved out for the request. What is left in the question is what
    // finish_turn needs: the typed message, the player's state, and whether this was a retry or a
    // capture.
    auto images = std::exchange(question.images, {});
    auto text = std::exchange(question.text, {});
    if (auto notice = core::vision::capture::vision_notice(entry.id, *provider->model, images))
        rows_.append(RowKind::Note, *std::move(notice));
    logger.info("chat: {} sent to {} ({} chars, {} image(s))", question.retry ? "ffmpeg retry" : "turn",
                entry.id, core::text::count_characters(text), images.size());
    TurnRequest request{.provider = *std::move(provider),
                        .text = std::move(text),
                        .images = std::move(images),
                        .film = film,
                        .ffmpeg = question.player.ffmpeg,
                        .prompt =
                            prompt_of(question.player, is_elsewhere ? film->beside : companions_.scan()),
                        .prompt_tail = cards_.created_files_text(),
                        .choices = provider_.choices(),
                        .services = services_.turns,
                        .session = session_};
    // running_ is filled before the task starts, because take_event uses it without a check and
    // finish_turn expects it to hold a value. The question can move only now, as film refers into
    // it and the request was built from it.
    running_.emplace(RunningTurn{.answer = StreamedAnswer(rows_), .question = std::move(question)});
    tasks_.start<TurnEvent>(
        turn_task,
        [request = std::move(request)](core::CancelToken const& token,
                                       core::Sender<TurnEvent> const& events) mutable {
            return run_turn(std::move(request), events, token);
        },
        [this](TurnEvent const& event) { take_event(event); },
        [this](std::optional<TurnOutcome> outcome) { finish_turn(std::move(outcome)); });
}

// What the model is told of the player. Of a film that another has taken the place of, these are its own facts alone.
PlayerState ChatView::state_for(Film const& film) const {
    // Tracks, position and markers in player_ belong to the open film, so for another they keep
    // their defaults. The ffmpeg path and the display's GPU do not depend on the film.
    if (core::player::same_film(film.get(), player_.film.get())) return player_;
    return {.film = film, .ffmpeg = player_.ffmpeg, .display_gpu = player_.display_gpu};
}

void ChatView::stop() {
    if (!running_) return;
    // Cancelling may leave the task without an outcome, and then this flag is what lets
    // finish_turn report a stop instead of a failure. running_ is left in place for finish_turn to
    // clear.
    running_->stopping = true;
    tasks_.cancel(turn_task);
    cards_.forget_retries(); // else the next question of the program's own would follow at once
}

void ChatView::take_event(TurnEvent const& event) {
    using namespace chat::perception;
    core::match(
        event, [&](std::string const& piece) { running_->answer.add(piece); },
        [&](PerceptionStatus const& status) {
            running_->answer.add_notice(core::match(
                status, [](Analyzing const& analysis) { return tr_args("Chat.Analyzing", {analysis.kind}); },
                [](Looking const& look) { return tr_args("Chat.Looking", {std::to_string(look.images)}); },
                [](ReadingTranscript) { return std::string(tr("Chat.ReadingTranscript")); }));
        },
        [&](MeasuredSpans const& spans) {
            // One measurement is kept for each kind. With A and B in the list, a new A takes out
            // the old one and goes to the end: B, A.
            std::erase_if(measured_, [&](auto const& older) { return older.kind == spans.kind; });
            measured_.push_back(spans);
            marked_film_.reset();
        });
}

void ChatView::finish_turn(std::optional<TurnOutcome> finished) {
    // The turn is taken out of running_ first, so whatever is called from here on no longer finds
    // it running.
    auto turn = std::exchange(running_, std::nullopt).value();
    auto outcome = finished ? *std::move(finished) : std::unexpected(no_answer(turn.stopping));
    // A failed turn gives the question back even if part of the answer had arrived. A stopped one
    // does so only if not a word had come.
    if (!outcome) {
        show_failure(outcome.error());
        // Who stops an answer has read enough of it.
        if (!was_stopped(outcome.error()) || turn.answer.said_nothing())
            give_back({std::move(turn.question.typed), path_of(turn.question.player.film)});
        return;
    }
    logger.info("chat: answer received ({} chars)", core::text::count_characters(outcome->text));
    turn.answer.finish(outcome->text);
    // Each note goes below the row named here and then takes its place. An answer that was both
    // cut and broken off reads: answer, note on the length, note on the failure. The last of these
    // is also handed on in finished_.
    auto under = turn.answer.row();
    if (outcome->cut) {
        logger.info("chat: the answer was cut at the model's length limit");
        under = rows_.insert_after(under, RowKind::Note, std::string(tr("Chat.Truncated")));
        rows_.find(under)->offers_continue = true;
    }
    if (outcome->failure) {
        logger.warn("chat: the turn ends with the actions that came before it failed: {}",
                    providers::text_of(*outcome->failure));
        under = rows_.insert_after(
            under, RowKind::Note,
            tr_args("Chat.BrokeOff", {providers::text_of(*outcome->failure, core::i18n::language())}));
    }
    // This comes before the branch for retries, so their questions and answers go into the history
    // too.
    keep_conversation();
    // A retry's answer does not become finished_. finish_retry takes one command from it, and its
    // other actions are dropped.
    if (turn.question.retry) return finish_retry(*std::move(outcome), *turn.question.retry);
    finished_ = FinishedAnswer{.reply = std::move(outcome->reply),
                               .asked_about = turn.question.player.film,
                               .subject = OpenFilm{turn.question.player.film},
                               .under = under,
                               .of_capture = turn.question.of_capture};
}

void ChatView::show_failure(SessionError const& error) {
    if (was_stopped(error)) {
        logger.info("chat: turn stopped");
        rows_.append(RowKind::Note, std::string(tr("Chat.Stopped")));
        return;
    }
    auto const text = chat::session::text_of(error);
    logger.warn("chat: turn failed: {}", text);
    auto const* const failure = std::get_if<providers::ProviderError>(&error);
    auto const provider = provider_.choices().provider;
    // The general text is the fallback. It is replaced below where something more exact can be
    // said, and the cases that name the provider need one to be chosen at this moment.
    std::string shown =
        tr_args("Chat.Error", {failure ? providers::text_of(*failure, core::i18n::language()) : text});
    if (failure && std::holds_alternative<providers::NoApiKey>(*failure) && provider)
        shown = tr_args("Chat.NoApiKey", {provider->entry->name});
    else if (failure && std::holds_alternative<providers::ModelNotFound>(*failure) && provider)
        shown = tr_args(provider->entry->wire == providers::WireKind::Ollama ? "Chat.ModelNotPulled"
                                                                             : "Chat.ModelNotFound",
                        {provider->model.value_or(""), provider->entry->name});
    else if (std::holds_alternative<chat::session::EmptyAnswer>(error))
        shown = std::string(tr("Chat.EmptyAnswer"));
    if (failure && settings_mend(*failure)) return show_error_of_choice(std::move(shown));
    rows_.append(RowKind::Error, std::move(shown));
}

void ChatView::show_error_of_choice(std::string text) {
    show_once(RowKind::Error, std::move(text));
    // The offer goes to whatever row is last, so nothing may be appended between show_once and
    // this line.
    rows_.find(rows_.last())->offers_settings = true;
}

// A message that nobody answered can be sent again. Where the user has begun another, that one goes first; where
// they look at another film, it waits until its own is open.
void ChatView::give_back(Unanswered question) {
    // Questions of the program's own, such as captures and retries, have no typed message and end
    // here.
    if (question.typed.empty()) return;
    unanswered_.push_back(std::move(question));
    offer_unanswered();
}

void ChatView::offer_unanswered() {
    // What the user is writing is not overwritten. The question waits in unanswered_ until the
    // composer is empty.
    if (!composer.empty()) return;
    // The oldest question that fits the open film is taken, and just one at a time. With one about
    // A followed by one about B, and B open, B's is offered and A's stays in the list.
    auto const first = std::ranges::find_if(
        unanswered_, [this](Unanswered const& question) { return is_of_open_film(question); });
    if (first == unanswered_.end()) return;
    composer = std::move(first->typed);
    unanswered_.erase(first);
}

bool ChatView::is_of_open_film(Unanswered const& question) const {
    // A question without a film fits everywhere, even when none is open. Otherwise the paths
    // decide, so a film that was closed and opened again still matches.
    return !question.film || (player_.film && core::path_parts::same(*question.film, player_.film->path()));
}

// The question and the answer, as the model remembers them.
void ChatView::keep_conversation() {
    auto const messages = session_->snapshot_messages();
    // After a successful turn the last two messages are taken as its question and answer. With
    // fewer than two there is no pair to store.
    if (messages.size() >= 2) history_.add(stored_now({messages[messages.size() - 2], messages.back()}));
}

// The end of the program cuts the answer off, or comes before the film, but what the user wrote stays.
void ChatView::keep_open_question() {
    auto const question_of = [](Composer const& typed) {
        return stored_now({{.role = providers::ChatRole::User,
                            .text = std::string(core::text::trim(typed.text)),
                            .images = pictures_of(typed)}});
    };
    if (running_ && !running_->question.typed.empty()) // else it is the program's own question
        history_.add(question_of(running_->question.typed));
    // The waiting question belongs to a film that is not open yet, so it is stored under that
    // film's path and not through the plain add used above.
    if (waiting_ && waiting_->film)
        for (auto& question : question_of(waiting_->typed))
            history_.add_for(*waiting_->film, std::move(question));
}

void ChatView::start_retry() {
    // A message of the user's that waits for its film goes before a retry. The retry is asked for
    // only once it could be sent.
    if (!idle() || waiting_) return;
    auto retry = cards_.take_retry();
    if (!retry) return;
    auto const* const card = cards_.find(retry->card);
    // The text is copied before the last field moves the retry away, so the order of the fields
    // matters. If the card is gone, there is nothing left to correct and no turn starts.
    if (card) start_turn({.text = retry->text, .player = state_for(card->film), .retry = std::move(retry)});
}

// What corrects the command becomes a card like the one that failed. Nothing else is carried out.
void ChatView::finish_retry(TurnAnswer answer, RetryRequest const& retry) {
    // The card may have vanished while the model answered, and then the answer is ignored. The new
    // card takes its film from the failed one, whatever film is open by now.
    auto const* const failed = cards_.find(retry.card);
    if (!failed) return;
    // Only the first action that writes files counts. An answer with a seek and two such commands
    // yields a single card, for the first of the two.
    auto const command = std::ranges::find_if(answer.reply.actions, [](auto const& proposed) {
        return chat::spec_of(proposed.action).action_class == chat::actions::ActionClass::WritesFiles;
    });
    if (command == answer.reply.actions.end()) {
        logger.info("chat: the retry's answer holds no action that writes a file");
        rows_.append(RowKind::Note, std::string(tr("Chat.RetryNoCommand")));
        return;
    }
    // The name is read before the action is moved into the proposal, and the callback keeps it for
    // its error row.
    auto const name = chat::spec_of(command->action).name;
    // The attempts made so far go along with the new card, so the count is carried on and does not
    // start anew when this command fails too.
    cards_.propose(
        {.action = std::move(*command),
         .under = rows_.last(),
         .film = failed->film,
         .attempts = retry.attempts},
        [this, name, attempts = retry.attempts](std::expected<CardId, std::string> const& card) {
            if (card)
                return logger.info("chat: ffmpeg retry {}/{} shown on a card", attempts.made, attempts.limit);
            rows_.append(RowKind::ActionFailed, tr_args("Chat.ActionFailed", {name, card.error()}));
        });
}

} // namespace AiSelkwin::session
