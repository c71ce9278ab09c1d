// What an answer does when it is finished. The player, the folder's files and the program obey at once; whatever
// writes files becomes a card.

#include "app/session/chat_view.h"
#include "app/session/navigation.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/i18n.h"
#include "core/safety.h"

#include <algorithm>
#include <array>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace chat = core::chat;
namespace path_parts = core::path_parts;
using chat::ActionOutcome;
using core::i18n::tr;
using core::i18n::tr_args;

constexpr core::log::Logger logger{"AiSelkwin::actions"};

// A command that moves playback must be listed here. Otherwise it counts as fitting any film, and
// its outcome is expected later instead of being told at once.
bool plays(chat::UiCommand const& command) {
    return std::holds_alternative<chat::PlayPause>(command) ||
           std::holds_alternative<chat::SeekForward>(command) ||
           std::holds_alternative<chat::SeekBack>(command) ||
           std::holds_alternative<chat::StopPlayback>(command);
}

// These mean the same whatever film is open.
bool fits_any_film(chat::ParsedAction const& action) {
    // Of the navigations only the volume is independent of the film; a position or a track would
    // hit the wrong one.
    if (auto const* const navigation = std::get_if<chat::VlcNavigate>(&action))
        return std::holds_alternative<chat::Volume>(navigation->command);
    auto const* const command = std::get_if<chat::AppCommand>(&action);
    return command && !plays(command->command);
}

// The model learns nothing by it.
bool only_plays(chat::ParsedAction const& action) {
    auto const* const command = std::get_if<chat::AppCommand>(&action);
    return std::holds_alternative<chat::VlcNavigate>(action) || (command && plays(command->command));
}

// The missing film can be reported in two forms, directly or as a refused path. Both may be
// outdated once the answer has opened a film.
bool lacked_video(chat::parser::RejectReason const& reason) {
    auto const* const path = std::get_if<chat::parser::PathRefused>(&reason);
    return std::holds_alternative<chat::parser::NoVideo>(reason) ||
           (path && path->refusal == core::safety::PathRefusal::NoVideo);
}

bool chooses_provider(chat::UiCommand const& command) {
    return std::holds_alternative<chat::SetProvider>(command) ||
           std::holds_alternative<chat::SetModel>(command);
}

} // namespace

// Runs once a frame and goes on where it stopped, as next lives in finished_. Take an answer that
// opens B, sets the volume and seeks: the first two are done at once, and the seek waits until B
// is open or has failed to open.
void ChatView::carry_out_actions(Wishes& wishes) {
    if (!finished_) return;
    auto& answer = *finished_;
    // Without this an answer with nothing to do would keep the view from being idle while a film
    // changes or a preview plays.
    if (answer.reply.actions.empty() && answer.reply.rejected.empty()) return finished_.reset();
    if (player_.changing) return;
    if (player_.previewing) { // they are meant for the film that comes back
        // The wish is pushed once, though several frames may pass before the preview is gone.
        if (!std::exchange(answer.left_preview, true)) wishes.push(wish::LeavePreview{});
        return;
    }
    while (!answer.waiting && answer.next < answer.reply.actions.size()) {
        auto& proposed = answer.reply.actions[answer.next];
        bool const is_about_film = !fits_any_film(proposed.action);
        // Returns before next is raised, so the same action is tried again next frame. Those
        // behind it wait too, which keeps the answer's order.
        if (is_about_film && std::holds_alternative<ComingFilm>(answer.subject)) return;
        ++answer.next;
        // Asked anew for each action, because an earlier one may have changed the subject.
        if (auto reason = is_about_film ? reason_to_refuse(proposed.action) : std::nullopt)
            refuse(proposed.action, *std::move(reason));
        else
            carry_out(std::move(proposed), wishes);
    }
    // Rejected actions that lacked a film are worded by what became of the awaited one, so the end
    // waits for it. An answer without such actions need not wait.
    bool const awaits_film =
        std::holds_alternative<ComingFilm>(answer.subject) &&
        std::ranges::any_of(answer.reply.rejected, lacked_video, &chat::parser::RejectedAction::reason);
    if (!answer.waiting && !awaits_film) end_actions(wishes);
}

// None for an action about the film that is open.
std::optional<std::string> ChatView::reason_to_refuse(chat::ParsedAction const& action) const {
    // The checks go from the film that failed to open, over a film that is no longer the one
    // meant, to one that may only be played. In the last case a seek passes and a capture does
    // not.
    if (auto const* const none = std::get_if<NoFilm>(&finished_->subject)) return none->why;
    auto const* const meant = std::get_if<OpenFilm>(&finished_->subject);
    if (!meant || !core::player::same_film(meant->film.get(), player_.film.get()))
        return std::string(tr("Card.VideoChanged"));
    if (meant->only_to_play && !only_plays(action)) return std::string(tr("Action.VideoElsewhere"));
    return std::nullopt;
}

void ChatView::refuse(chat::ParsedAction const& action, std::string reason) {
    auto const name = chat::spec_of(action).name;
    logger.info("chat: action {} refused: it is not about the video that is open", name);
    tell_outcome(name, {.text = std::move(reason)});
    // Counted for the single notification in end_actions(). Captures refused in take_frames() are
    // not part of it.
    ++finished_->refused;
}

// The model may go on with a film that lies where the question allowed it to look. Any other it may only play: it
// learns nothing of it before the user writes again.
void ChatView::asked_film_opened(Film const& film) {
    // A film that this answer did not ask for changes nothing, even if it opens meanwhile.
    auto const* const awaited = finished_ ? std::get_if<ComingFilm>(&finished_->subject) : nullptr;
    if (!awaited || !path_parts::same(awaited->film, film->path())) return;
    // The position belonged to the film before; the next command starts from the player's own.
    finished_->position.reset();
    finished_->subject =
        OpenFilm{film, !core::player::lie_together(finished_->asked_about.get(), film.get())};
}

void ChatView::asked_film_did_not_open(Path const& film) {
    // Told even when no answer waits any more, since run_command() had announced the move to the
    // history.
    history_.carrying_failed(film);
    auto const* const awaited = finished_ ? std::get_if<ComingFilm>(&finished_->subject) : nullptr;
    if (awaited && path_parts::same(awaited->film, film))
        finished_->subject = NoFilm{std::string(tr("Action.VideoDidNotOpen"))};
}

void ChatView::carry_out(chat::parser::AcceptedAction proposed, Wishes& wishes) {
    // Taken now, because propose moves the action away and its callback still needs the name.
    auto const name = chat::spec_of(proposed.action).name;
    auto& answer = *finished_;
    // The fallback of the match below: an action without a branch of its own becomes a card.
    // waiting holds back the actions behind it until the card is there or has failed.
    auto const propose = [&](auto const&) {
        answer.waiting = true;
        cards_.propose({.action = std::move(proposed), .under = answer.under, .film = player_.film},
                       [this, name, under = answer.under](std::expected<CardId, std::string> const& card) {
                           // finished_ is used unchecked here, so the answer must outlive the
                           // wait; carry_out_actions() does not end it while waiting is set.
                           finished_->waiting = false;
                           if (!card) return tell_outcome(name, {.text = card.error()});
                           // Outcomes may have been added below the answer meanwhile, and the card
                           // has to hang under the last of them.
                           cards_.hang_lower(under, finished_->under);
                           logger.info("chat: {} action shown on a card, waiting for the user", name);
                       });
    };
    // Captures are only counted here. take_frames() starts them at the end, or before another film
    // is opened.
    core::match(
        proposed.action,
        [&](chat::VlcNavigate const& navigation) {
            // player_ does not change within this loop, so the position is carried from one
            // navigation to the next. From 60 s, two steps of 10 s should lead to 80 s, not twice
            // to 70 s.
            if (!answer.position) answer.position = player_.position;
            tell_outcome(name, navigate(navigation.command, player_, *answer.position, wishes));
        },
        [&](chat::IncludeCompanions const&) { tell_outcome(name, companions_.include(proposed.paths)); },
        [&](chat::RefreshDirectory) { refresh_directory(); }, [&](chat::CaptureFrame) { ++answer.captures; },
        [&](chat::AppCommand const& command) { run_command(command, proposed.paths, wishes); }, propose);
}

void ChatView::run_command(chat::AppCommand action, std::vector<Path> const& paths, Wishes& wishes) {
    auto const outcome =
        chat::parser::run_ui_command(std::move(action.command), paths, [&](chat::UiCommand command) {
            // Text and kind are read before the command is moved into the wish.
            auto const text = chat::text_of(command);
            bool const told_later = !plays(command);
            if (auto const* const open = std::get_if<chat::OpenVideo>(&command); open && open->path) {
                take_frames(); // of the film that goes
                history_.carry_to(*open->path);
                // Set before the wish goes out, so that asked_film_opened() finds the film
                // awaited. A choice without a path leaves the subject as it is.
                finished_->subject = ComingFilm{*open->path};
            }
            if (chooses_provider(command)) provider_.answer_chooses();
            wishes.push(wish::RunCommand{.command = std::move(command), .asked_by = finished_->under});
            return ActionOutcome{.done = true, .text = told_later ? "" : text};
        });
    // An empty text means that the outcome comes later through report_action_outcome(); telling it
    // here as well would give two rows.
    if (!outcome.text.empty()) tell_outcome("app_command", outcome);
}

void ChatView::refresh_directory() {
    if (!player_.film)
        return tell_outcome("refresh_directory", {.text = std::string(tr("Action.NoVideoToRefresh"))});
    using core::media::extensions::folder_media;
    // Actions behind this one wait, so they meet the folder as it was just read.
    finished_->waiting = true;
    tasks_.start(
        "slk-companions-scan",
        [film = player_.film](core::CancelToken const&) { return folder_media(film->path()); },
        [this](std::optional<std::invoke_result_t<decltype(folder_media), Path const&>> found) {
            finished_->waiting = false;
            // Two ways to fail: the task brought no result at all, shown as "?", or the folder
            // could not be read and the error says why.
            if (!found || !*found) {
                auto const reason = found ? core::files::text_of(found->error()) : std::string("?");
                return tell_outcome("refresh_directory", {.text = tr_args("Action.FolderNotRead", {reason})});
            }
            companions_.replace(**found);
            tell_outcome("refresh_directory", {.done = true, .text = text_of(companions_.scan())});
        });
}

// The frames that were asked for, now that the player has obeyed.
void ChatView::take_frames() {
    auto const position = finished_->position.value_or(player_.position);
    // The count is zeroed first, so frames taken before a film change are not taken again at the
    // end.
    for (auto left = std::exchange(finished_->captures, 0); left > 0; --left)
        if (finished_->of_capture) {
            // An answer to a captured frame may not ask for the next one, or captures could follow
            // each other without end.
            logger.info("chat: action capture_frame ignored inside a capture's turn");
            tell_outcome("capture_frame", {.text = "ignored: the frame was already captured for this turn"});
        } else if (auto reason = reason_to_refuse(chat::CaptureFrame{})) {
            tell_outcome("capture_frame", {.text = *std::move(reason)});
        } else {
            start_capture(true, position);
        }
}

// What was refused is told last, and as it is by then: the answer may have opened a video that was missing.
void ChatView::end_actions(Wishes& wishes) {
    take_frames();
    for (auto const& refused : finished_->reply.rejected) {
        // CaptureFrame serves as a probe: it is about the film and does more than play it, so
        // every check in reason_to_refuse() applies. With no objection the original reason is
        // told.
        auto const by_now =
            lacked_video(refused.reason) ? reason_to_refuse(chat::CaptureFrame{}) : std::nullopt;
        tell_outcome(refused.action.value_or("?"),
                     {.text = by_now.value_or(chat::parser::text_of(refused.reason))});
    }
    if (finished_->refused > 0)
        wishes.push(wish::Notify{tr_args("Chat.ActionsRefused", {std::to_string(finished_->refused)})});
    // Last, because tell_outcome() needs finished_ to know where its row belongs.
    finished_.reset();
}

void ChatView::tell_outcome(std::string_view name, ActionOutcome const& outcome) {
    report_action_outcome(finished_->under, name, outcome);
}

bool ChatView::report_action_outcome(RowId asked_by, std::string_view name, ActionOutcome const& outcome) {
    auto const rows = rows_.all();
    auto place = std::ranges::find(rows, asked_by, &ChatRow::id);
    // Happens when the conversation was cleared or replaced before a late outcome came in.
    if (place == rows.end()) {
        logger.info("chat: the conversation that asked for {} is no longer shown, its outcome is not either",
                    name);
        return false;
    }
    logger.info("chat: action {} {}", name, outcome.done ? "done" : "failed");
    // Goes past the outcomes already there, so they stay in order: with outcomes 6 and 7 under
    // answer 5, a new one for 5 lands after 7.
    while (std::next(place) != rows.end() && std::next(place)->is_outcome())
        ++place;
    // The id is copied because the insertion may move the rows that place points into.
    auto const above = place->id;
    auto const row = rows_.insert_after(
        above, outcome.done ? RowKind::ActionNote : RowKind::ActionFailed,
        tr_args(outcome.done ? "Chat.ActionDone" : "Chat.ActionFailed", {name, outcome.text}));
    // The cards of an answer stand together at its end.
    cards_.hang_lower(above, row);
    // Keeps under at the answer's last outcome, where the next outcome or card is to go.
    if (finished_ && finished_->under == above) finished_->under = row;
    return true;
}

} // namespace AiSelkwin::session
