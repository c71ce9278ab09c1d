#pragma once

// The film that a turn is about: the one that the user sees, until the model opens another. What it measures and
// proposes from then on is meant for that one.

#include "app/session/turn.h"

#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>

namespace AiSelkwin::session {

class TurnFilm {
public:
    using Perception = core::chat::perception::PerceptionContext;
    TurnFilm(TurnRequest const& request, std::optional<Perception> perception,
             core::CancelToken const& token);

    // What the model's tools know of it; null where it has none.
    [[nodiscard]] Perception const* perception() const { return perception_ ? &*perception_ : nullptr; }

    // What the model is to know of an action that was accepted. The error is why it comes to nothing.
    std::expected<std::string, std::string> look_into(core::chat::parser::AcceptedAction const& action);

private:
    using Answer = std::expected<std::string, std::string>;
    Answer open(std::filesystem::path const& video);
    Answer found_out(std::function<Answer()> look) const;
    // A film that lies elsewhere than the user's own may only be played.
    [[nodiscard]] bool may_work_on_it() const;

    TurnRequest const& request_;
    std::optional<Perception> perception_;
    core::CancelToken const& token_;
    Film film_;
};

} // namespace AiSelkwin::session
