#include "app/session/chat_view.h"

#include "core/base/log.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <string>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace chat = core::chat;
namespace providers = core::providers;
using chat::session::SessionError;
using core::i18n::tr;
using core::i18n::tr_args;

constexpr core::log::Logger logger{"AiSelkwin::ui::chat_view"};

std::string attached_images_text(std::size_t count) {
    return count == 1 ? std::string(tr("Chat.ImageAttached"))
                      : tr_args("Chat.ImagesAttached", {std::to_string(count)});
}

bool is_blank(std::string_view text) {
    return core::text::trim(text).empty();
}

chat::prompt::PromptContext prompt_of(PlayerState const& player) {
    chat::prompt::PromptContext prompt{.audio_tracks = player.audio_tracks,
                                       .subtitle_tracks = player.subtitle_tracks,
                                       .position = static_cast<std::uint64_t>(player.position.seconds()),
                                       .display_gpu = player.display_gpu};
    auto const whole = [](core::Duration time) { return static_cast<std::uint64_t>(time.seconds()); };
    if (player.markers.start) prompt.marker_start = whole(*player.markers.start);
    if (player.markers.end) prompt.marker_end = whole(*player.markers.end);
    if (!player.film) return prompt;
    auto const& media = player.film->media;
    prompt.video = chat::prompt::VideoFacts{.path = media.path,
                                            .duration = whole(media.duration),
                                            .video_codec = media.video_codec,
                                            .resolution = media.resolution,
                                            .frame_rate = media.frame_rate,
                                            .size = media.size,
                                            .audio_streams = media.audio_tracks,
                                            .subtitle_streams = media.subtitle_tracks};
    prompt.companions = player.film->beside.included;
    prompt.pending = player.film->beside.pending;
    prompt.folder_listed = true;
    return prompt;
}

CardServices card_services(ChatServices const& services) {
    return {.catalogs = services.turns.catalogs, .keys = services.turns.keys};
}

} // namespace

ChatView::ChatView(core::Wake wake, ChatServices services)
    : services_(std::move(services)), cards_(wake, card_services(services_)), tasks_(std::move(wake)) {}

bool ChatView::submit_input(std::string_view text, std::vector<providers::ChatImage> const& images) {
    auto const trimmed = core::text::trim(text);
    if ((trimmed.empty() && images.empty()) || running_ || session_->is_busy()) return false;
    if (!provider_) {
        rows_.append(RowKind::Error, std::string(tr("Chat.NoProvider")));
        return false;
    }
    if (!provider_->model) {
        rows_.append(RowKind::Error, tr_args("Chat.NoModel", {std::string(provider_->entry->name)}));
        return false;
    }
    rows_.append(RowKind::User, trimmed.empty() ? attached_images_text(images.size()) : std::string(trimmed));
    return start_turn(trimmed, images);
}

bool ChatView::start_turn(std::string_view text, std::vector<providers::ChatImage> const& images) {
    TurnRequest request{.provider = *provider_,
                        .text = std::string(text),
                        .images = images,
                        .film = player_.film,
                        .ffmpeg = player_.ffmpeg,
                        .prompt = prompt_of(player_),
                        .prompt_tail = cards_.created_files_text(),
                        .speech = speech_,
                        .services = services_.turns,
                        .session = session_};
    logger.info("chat: turn sent to {} ({} chars, {} image(s))", provider_->entry->id,
                core::text::count_characters(text), images.size());
    running_ = RunningTurn{.answer_row = rows_.append(RowKind::Answer, {}), .film = player_.film};
    tasks_.start<TurnEvent>(
        "slk-turn",
        [request = std::move(request)](core::CancelToken const& token,
                                       core::Sender<TurnEvent> const& events) mutable {
            return run_turn(std::move(request), events, token);
        },
        [this](TurnEvent const& event) { take_event(event); },
        [this](std::optional<TurnOutcome> outcome) {
            finish_turn(outcome ? *std::move(outcome)
                                : std::unexpected(SessionError(providers::ProviderError(
                                      providers::WasCancelled{}))));
        });
    return true;
}

void ChatView::stop() {
    if (!running_) return;
    running_->stopping = true;
    tasks_.cancel("slk-turn");
}

void ChatView::take_in(Wishes& wishes) {
    tasks_.take_in();
    cards_.take_in({.player = player_,
                    .wishes = wishes,
                    .most_retries = provider_ ? provider_->max_retries : std::uint8_t{0},
                    .show = [this](RowKind kind, std::string text) { rows_.append(kind, std::move(text)); },
                    .post_note = [this](std::filesystem::path const&,
                                        std::string text) { rows_.append(RowKind::ActionNote, std::move(text)); }});
}

void ChatView::take_event(TurnEvent const& event) {
    core::match(
        event, [&](std::string const& piece) { take_text(piece); },
        [&](chat::perception::PerceptionStatus const& status) { take_status(status); },
        [&](chat::perception::MeasuredSpans const&) {});
}

void ChatView::take_text(std::string_view piece) {
    auto* const row = rows_.find(running_->answer_row);
    running_->text += piece;
    if (!row) return;
    // What goes on under a notice begins without the blank lines that parted it from what stands above.
    if (row->text.empty() && running_->shown_above > 0) piece = core::text::trim_start(piece);
    row->text += piece;
}

// The notice stands between what was said before the model looked and what it says after.
void ChatView::take_status(chat::perception::PerceptionStatus const& status) {
    auto notice = core::match(
        status,
        [](chat::perception::Analyzing const& analysis) {
            return tr_args("Chat.Analyzing", {std::string(analysis.kind)});
        },
        [](chat::perception::Looking const& look) {
            return tr_args("Chat.Looking", {std::to_string(look.images)});
        },
        [](chat::perception::ReadingTranscript) { return std::string(tr("Chat.ReadingTranscript")); });
    auto* const answer = rows_.find(running_->answer_row);
    if (answer && is_blank(answer->text)) rows_.remove(running_->answer_row);
    else running_->shown_above = running_->text.size();
    rows_.append(RowKind::Note, std::move(notice));
    running_->answer_row = rows_.append(RowKind::Answer, {});
}

void ChatView::finish_turn(TurnOutcome outcome) {
    auto const turn = std::exchange(running_, std::nullopt).value();
    auto* const row = rows_.find(turn.answer_row);
    if (!outcome) {
        if (row && is_blank(row->text)) rows_.remove(turn.answer_row);
        return show_failure(outcome.error());
    }
    logger.info("chat: answer received ({} chars)", core::text::count_characters(outcome->text));
    std::string_view rest = outcome->text;
    auto const above = std::string_view(turn.text).substr(0, turn.shown_above);
    if (rest.starts_with(above)) rest = core::text::trim_start(rest.substr(above.size()));
    if (row) {
        if (turn.shown_above == 0 || !is_blank(rest)) row->text = rest;
        else if (is_blank(row->text)) rows_.remove(turn.answer_row);
    }
    auto under = rows_.last();
    if (outcome->cut) {
        under = rows_.append(RowKind::Note, std::string(tr("Chat.Truncated")));
        rows_.find(under)->offers_continue = true;
    }
    apply_actions(std::move(outcome->reply), turn.film, under);
}

void ChatView::show_failure(SessionError const& error) {
    auto const* const failure = std::get_if<providers::ProviderError>(&error);
    if (failure && std::holds_alternative<providers::WasCancelled>(*failure)) {
        logger.info("chat: turn stopped");
        rows_.append(RowKind::Note, std::string(tr("Chat.Stopped")));
        return;
    }
    auto const text = chat::session::text_of(error);
    logger.warn("chat: turn failed: {}", text);
    std::string shown = tr_args("Chat.Error", {text});
    if (failure && std::holds_alternative<providers::NoApiKey>(*failure))
        shown = tr_args("Chat.NoApiKey", {std::string(provider_ ? provider_->entry->name : "")});
    else if (std::holds_alternative<chat::session::EmptyAnswer>(error))
        shown = std::string(tr("Chat.EmptyAnswer"));
    rows_.append(RowKind::Error, std::move(shown));
}

void ChatView::apply_actions(chat::parser::ParsedReply reply, Film const& film, RowId under) {
    for (auto& action : reply.actions) {
        auto const name = chat::spec_of(action.action).name;
        auto const card = cards_.propose({.action = std::move(action), .under = under, .film = film});
        if (!card) rows_.append(RowKind::ActionFailed, tr_args("Chat.ActionFailed", {name, card.error()}));
    }
    for (auto const& refused : reply.rejected)
        rows_.append(RowKind::ActionFailed,
                     tr_args("Chat.ActionFailed",
                             {refused.action.value_or("?"), chat::parser::text_of(refused.reason)}));
}

} // namespace AiSelkwin::session
