#pragma once

// One proposed work, from its check to its result. A phase owns what only it needs: its workers end when the
// card leaves it, and a state that cannot exist cannot be written down.

#include "app/session/player_state.h"
#include "app/session/rows.h"
#include "core/chat/parsed_action.h"
#include "core/jobs/queue.h"
#include "core/jobs/retry.h"

#include <optional>
#include <string>
#include <variant>

namespace AiSelkwin::session {

using core::jobs::CardId;

namespace card_phase {
struct Checking {};
struct Refused {
    std::string reason;
};
struct Dismissed {};
} // namespace card_phase
using CardPhase = std::variant<card_phase::Checking, card_phase::Refused, card_phase::Dismissed>;

struct ActionCard {
    CardId id;
    RowId under;
    core::chat::ParsedAction action;
    std::string title;
    Film film;
    std::optional<core::jobs::retry::Attempts> attempts;
    CardPhase phase;
};

} // namespace AiSelkwin::session
