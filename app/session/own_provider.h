#pragma once

// Whom the user has chosen to talk to. An answer may choose another provider or model in the settings, and a text
// that the model has read may have brought it to that. The window shows such a choice, and it counts once the user
// writes again: until then, what the program sends by itself goes to the user's own latest one.

#include "app/session/turn.h"

#include <optional>
#include <utility>

namespace AiSelkwin::session {

class OwnProvider {
public:
    explicit OwnProvider(AskChoices settings) : settings_(std::move(settings)) {}

    [[nodiscard]] Choices choices() const; // the settings', but for an answer's
    void answer_chooses();                 // the application serves that wish in this frame
    void follow();                         // once a frame
    void user_writes() { replaced_.reset(); }

private:
    struct Replaced {
        ProviderChoice own;
        std::optional<ProviderChoice> by{}; // as the next frame finds it
    };
    AskChoices settings_;
    std::optional<Replaced> replaced_;
};

} // namespace AiSelkwin::session
