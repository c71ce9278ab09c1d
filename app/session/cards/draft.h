#pragma once

// What a card says of each kind of action, and what it needs to carry it out. Nothing is started yet.

#include "app/session/card.h"
#include "core/chat/parser.h"
#include "core/jobs/proposal.h"
#include "core/secrets.h"

#include <expected>
#include <memory>
#include <string>

namespace AiSelkwin::session {

struct Choices;
using Keys = std::shared_ptr<core::secrets::KeyStore const>;

// The error is a text for people: this action gets no card.
[[nodiscard]] std::expected<ActionCard, std::string> draft_card(core::chat::parser::AcceptedAction accepted,
                                                                Film const& film, Choices const& choices,
                                                                Keys const& keys);
// `written` is what the model is told of the command, should it fail.
ActionCard draft_command(core::jobs::ProposedCommand command, std::string written, Film const& film);

} // namespace AiSelkwin::session
