#pragma once

// The player's commands as the model gives them: they are checked against the film that is open, and become
// wishes.

#include "app/session/player_state.h"
#include "app/session/wish.h"
#include "core/base/duration.h"
#include "core/chat/parsed_action.h"

namespace AiSelkwin::session {

// `position` is where the commands before this one have led; the next one starts from what it leaves there.
core::chat::ActionOutcome navigate(core::chat::PlayerCommand const& command, PlayerState const& player,
                                   core::Duration& position, Wishes& wishes);

} // namespace AiSelkwin::session
