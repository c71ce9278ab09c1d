/*
 * Answers those actions of the model that need a look at the disk while the turn still runs.
 * look_into sorts them: opening a video replaces the film and the perception for what follows,
 * while listing the folder and foreseeing a work that writes files go through found_out. The
 * request keeps the film that the user sees, and may_work_on_it compares it with the current one
 * before a work is foreseen.
 */
#include "app/session/turn/film.h"

#include "app/session/cards/check.h"
#include "app/session/companions.h"
#include "core/chat/prompt.h"
#include "core/i18n.h"
#include "core/runtime.h"

#include <fmt/format.h>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace chat = core::chat;
namespace opening = core::player::opening;
using core::i18n::tr;
using Answer = std::expected<std::string, std::string>;

} // namespace

TurnFilm::TurnFilm(TurnRequest const& request, std::optional<Perception> perception,
                   core::CancelToken const& token)
    : request_(request), perception_(std::move(perception)), token_(token), film_(request.film) {}

Answer TurnFilm::look_into(chat::parser::AcceptedAction const& action) {
    if (!film_) return "";
    if (auto const* const video = action.video_to_open()) return open(*video);
    if (std::holds_alternative<chat::RefreshDirectory>(action.action))
        return found_out([film = film_]() -> Answer {
            auto const beside = core::media::extensions::folder_media(film->path());
            return beside ? "\n" + text_of(*beside) : "";
        });
    // An empty text means that there is nothing to add; it is not a refusal.
    if (chat::spec_of(action.action).action_class != chat::actions::ActionClass::WritesFiles) return "";
    if (!may_work_on_it()) return std::unexpected(std::string(tr("Action.VideoElsewhere")));
    return found_out(
        [action, film = film_, choices = request_.choices, services = request_.services, token = token_] {
            return card_check::foresee(action, film, choices, services.keys, {.catalogs = services.catalogs},
                                       token);
        });
}

// As the window will open it once the answer is over.
Answer TurnFilm::open(std::filesystem::path const& video) {
    core::runtime::Inquiry<opening::Answer> inquiry(
        "slk-turn-film", [question = opening::Question{video, film_->ffmpeg}](core::CancelToken const&) {
            return opening::open(question, {});
        });
    // No answer is treated like a missing file. The error then leaves film_ and perception_ as
    // they were.
    auto const opened = inquiry.answer(token_).value_or(opening::IsMissing{});
    auto const* const film = std::get_if<Film>(&opened);
    if (!film) return std::unexpected(std::string(tr("Player.Unreadable")));
    film_ = *film;
    // Only the media is new: ffmpeg, its catalog and whether the model accepts images do not
    // depend on the video.
    perception_ = chat::perception::context_for_turn(film_->media, perception_->ffmpeg, perception_->catalog,
                                                     perception_->accepts_images);
    // The video stays open for the turn even if it lies elsewhere, but look_into then refuses
    // works that write files.
    if (!may_work_on_it()) {
        perception_->out_of_sight = tr("Action.VideoElsewhere");
        return fmt::format("\n{}", tr("Action.VideoElsewhere"));
    }
    return "\nWhat you call from now on is about this video:\n" +
           chat::prompt::video_facts_text(film_->media);
}

bool TurnFilm::may_work_on_it() const {
    return core::player::lie_together(request_.film.get(), film_.get());
}

// A slow disk listens to no token, so whoever looks into a file has a thread of its own.
Answer TurnFilm::found_out(std::function<Answer()> look) const {
    core::runtime::Inquiry<Answer> inquiry(
        "slk-turn-look", [look = std::move(look)](core::CancelToken const&) { return look(); });
    // A look that gives no answer ends in an empty text, the same as one that found nothing to
    // tell.
    return inquiry.answer(token_).value_or(Answer(""));
}

} // namespace AiSelkwin::session
