// What an answer does when it is finished. The player, the folder's files and the program obey at once; whatever
// writes files becomes a card.

#include "app/session/chat_view.h"
#include "app/session/navigation.h"

#include "core/base/log.h"
#include "core/base/result.h"
#include "core/i18n.h"
#include "core/jobs/checks.h"

#include <algorithm>
#include <array>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace chat = core::chat;
using chat::ActionOutcome;
using core::i18n::tr;
using core::i18n::tr_args;

constexpr core::log::Logger logger{"AiSelkwin::actions"};

bool plays(chat::UiCommand const& command) {
    return std::holds_alternative<chat::PlayPause>(command) ||
           std::holds_alternative<chat::SeekForward>(command) ||
           std::holds_alternative<chat::SeekBack>(command) ||
           std::holds_alternative<chat::StopPlayback>(command);
}

// These mean the same whatever film is open.
bool fits_any_film(chat::ParsedAction const& action) {
    if (auto const* const navigation = std::get_if<chat::VlcNavigate>(&action))
        return std::holds_alternative<chat::Volume>(navigation->command);
    auto const* const command = std::get_if<chat::AppCommand>(&action);
    return command && !plays(command->command);
}

bool is_outcome(ChatRow const& row) {
    return row.kind == RowKind::ActionNote || row.kind == RowKind::ActionFailed;
}

} // namespace

void ChatView::carry_out_actions(Wishes& wishes) {
    if (!finished_) return;
    auto& answer = *finished_;
    if (answer.reply.actions.empty() && answer.reply.rejected.empty()) return finished_.reset();
    if (player_.changing) return;
    if (player_.previewing) { // they are meant for the film that comes back
        if (!std::exchange(answer.left_preview, true)) wishes.push(wish::LeavePreview{});
        return;
    }
    if (answer.next == 0) refuse_for_other_film(wishes);
    while (!answer.waiting && answer.next < answer.reply.actions.size())
        carry_out(std::move(answer.reply.actions[answer.next++]), wishes);
    if (!answer.waiting) end_actions();
}

void ChatView::refuse_for_other_film(Wishes& wishes) {
    if (core::player::same_film(finished_->film.get(), player_.film.get())) return;
    auto& actions = finished_->reply.actions;
    auto const kept = std::ranges::stable_partition(
        actions, [](auto const& proposed) { return fits_any_film(proposed.action); });
    if (kept.empty()) return;
    for (auto const& proposed : kept) {
        auto const name = chat::spec_of(proposed.action).name;
        logger.info("chat: action {} refused: the video changed since the turn was sent", name);
        tell_outcome(name, {.text = std::string(tr("Card.VideoChanged"))});
    }
    wishes.push(wish::Notify{tr_args("Chat.ActionsRefused", {std::to_string(kept.size())})});
    actions.erase(kept.begin(), kept.end());
}

void ChatView::carry_out(chat::parser::AcceptedAction proposed, Wishes& wishes) {
    auto const name = chat::spec_of(proposed.action).name;
    auto& answer = *finished_;
    auto const propose = [&](auto const&) {
        answer.waiting = true;
        cards_.propose({.action = std::move(proposed), .under = answer.under, .film = player_.film},
                       [this, name](std::expected<CardId, std::string> const& card) {
                           finished_->waiting = false;
                           if (!card) return tell_outcome(name, {.text = card.error()});
                           logger.info("chat: {} action shown on a card, waiting for the user", name);
                       });
    };
    core::match(
        proposed.action,
        [&](chat::VlcNavigate const& navigation) {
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
            auto const text = chat::text_of(command);
            bool const told_later = !plays(command);
            if (auto const* const open = std::get_if<chat::OpenVideo>(&command); open && open->path)
                history_.carry_to(*open->path);
            wishes.push(wish::RunCommand{.command = std::move(command), .asked_by = finished_->under});
            return ActionOutcome{.done = true, .text = told_later ? "" : text};
        });
    if (!outcome.text.empty()) tell_outcome("app_command", outcome);
}

void ChatView::refresh_directory() {
    if (!player_.film)
        return tell_outcome("refresh_directory", {.text = std::string(tr("Action.NoVideoToRefresh"))});
    using core::media::extensions::folder_media;
    finished_->waiting = true;
    tasks_.start(
        "slk-companions-scan",
        [film = player_.film](core::CancelToken const&) { return folder_media(film->path()); },
        [this](std::optional<std::invoke_result_t<decltype(folder_media), Path const&>> found) {
            finished_->waiting = false;
            if (!found || !*found) {
                auto const reason = found ? core::files::text_of(found->error()) : std::string("?");
                return tell_outcome("refresh_directory", {.text = tr_args("Action.FolderNotRead", {reason})});
            }
            companions_.replace(**found);
            auto const& [included, pending] = companions_.scan();
            tell_outcome(
                "refresh_directory",
                {.done = true,
                 .text = tr_args("Action.FolderRefreshed",
                                 {std::to_string(included.size()), core::jobs::format_list(included),
                                  std::to_string(pending.size()), core::jobs::format_list(pending)})});
        });
}

// Frames are taken when the player has obeyed, and what was refused is told last.
void ChatView::end_actions() {
    auto const captures = finished_->captures;
    auto const position = finished_->position.value_or(player_.position);
    for (std::size_t i = 0; i < captures; ++i)
        if (finished_->of_capture) {
            logger.info("chat: action capture_frame ignored inside a capture's turn");
            tell_outcome("capture_frame", {.text = "ignored: the frame was already captured for this turn"});
        } else
            start_capture(true, position);
    for (auto const& refused : finished_->reply.rejected)
        tell_outcome(refused.action.value_or("?"), {.text = chat::parser::text_of(refused.reason)});
    finished_.reset();
}

void ChatView::tell_outcome(std::string_view name, ActionOutcome const& outcome) {
    report_action_outcome(finished_->under, name, outcome);
}

bool ChatView::report_action_outcome(RowId asked_by, std::string_view name, ActionOutcome const& outcome) {
    auto const rows = rows_.all();
    auto place = std::ranges::find(rows, asked_by, &ChatRow::id);
    if (place == rows.end()) {
        logger.info("chat: the conversation that asked for {} is no longer shown, its outcome is not either",
                    name);
        return false;
    }
    logger.info("chat: action {} {}", name, outcome.done ? "done" : "failed");
    while (std::next(place) != rows.end() && is_outcome(*std::next(place)))
        ++place;
    auto const row = rows_.insert_after(
        place->id, outcome.done ? RowKind::ActionNote : RowKind::ActionFailed,
        tr_args(outcome.done ? "Chat.ActionDone" : "Chat.ActionFailed", {name, outcome.text}));
    if (finished_ && finished_->under == asked_by) finished_->under = row;
    return true;
}

} // namespace AiSelkwin::session
