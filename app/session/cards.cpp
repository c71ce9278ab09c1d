#include "app/session/cards.h"

#include "core/base/result.h"

#include <algorithm>
#include <utility>

namespace AiSelkwin::session {

Cards::Cards(core::Wake wake, CardServices services)
    : wake_(wake), services_(std::move(services)), tasks_(wake),
      undo_(wake, services_.journal, services_.trash) {}

std::expected<CardId, std::string> Cards::propose(ProposedAction) {
    return std::unexpected("not yet");
}

void Cards::take_in(CardFrame const& frame) {
    film_ = frame.player.film;
    tasks_.take_in();
}

void Cards::run(CardId) {}
void Cards::confirm(CardId) {}
void Cards::cancel(CardId) {}
void Cards::cancel_job(core::jobs::JobId) {}
void Cards::agree_to_replace(CardId, bool) {}
void Cards::agree_to_count(CardId) {}
void Cards::preview(CardId) {}
void Cards::fetch_model(CardId) {}
void Cards::reencode(CardId) {}
void Cards::save_in(CardId, std::filesystem::path const&) {}
void Cards::look_at_result(CardId) {}

ActionCard const* Cards::find(CardId id) const {
    auto const found = std::ranges::find(cards_, id, &ActionCard::id);
    return found == cards_.end() ? nullptr : &*found;
}

bool Cards::busy() const {
    return std::ranges::any_of(cards_, &ActionCard::works);
}

bool Cards::awaits_user(Film const& film) const {
    return !queue_.empty() || std::ranges::any_of(cards_, [&](ActionCard const& card) {
        auto const state = card.state();
        return (state == CardState::Checking || state == CardState::Ready || state == CardState::Confirm) &&
               core::player::same_film(card.film.get(), film.get());
    });
}

std::optional<RetryRequest> Cards::take_retry() {
    if (retries_.empty()) return std::nullopt;
    auto first = std::move(retries_.front());
    retries_.erase(retries_.begin());
    return first;
}

std::string Cards::created_files_text() const {
    return {};
}

void Cards::clear() {
    cards_.clear();
    queue_.clear();
    retries_.clear();
}

void Cards::finish_by(Instant deadline) {
    cards_.clear();
    tasks_.finish_by(deadline);
}

} // namespace AiSelkwin::session
