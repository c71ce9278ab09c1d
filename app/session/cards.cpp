#include "app/session/cards.h"

#include "core/base/result.h"

#include <algorithm>
#include <utility>

namespace AiSelkwin::session {

CardId Cards::propose(ProposedAction proposed) {
    static std::uint64_t last = 0;
    CardId const id{++last};
    cards_.push_back({.id = id,
                      .under = proposed.under,
                      .action = std::move(proposed.action.action),
                      .title = {},
                      .film = std::move(proposed.film),
                      .attempts = proposed.attempts,
                      .phase = card_phase::Checking{}});
    return id;
}

void Cards::take_in(CardFrame const&) {}

ActionCard const* Cards::find(CardId id) const {
    auto const found = std::ranges::find(cards_, id, &ActionCard::id);
    return found == cards_.end() ? nullptr : &*found;
}

bool Cards::busy() const {
    return !queue_.empty();
}

bool Cards::awaits_user(Film const& film) const {
    return std::ranges::any_of(cards_, [&](ActionCard const& card) {
        return std::holds_alternative<card_phase::Checking>(card.phase) &&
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

} // namespace AiSelkwin::session
