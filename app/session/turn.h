#pragma once

// One question on its way: what a turn is given, what it tells while the model answers, and how it ends. The
// work blocks, so it has a thread of its own; it never touches the conversation's state.

#include "app/session/player_state.h"
#include "core/base/channel.h"
#include "core/chat/prompt.h"
#include "core/chat/session.h"
#include "core/chat/tools/loop.h"
#include "core/ffmpeg/catalog/slot.h"
#include "core/providers/catalog.h"
#include "core/secrets.h"
#include "core/whisper/cloud.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace AiSelkwin::session {

// Whom the settings let the user talk to.
struct ProviderChoice {
    core::providers::ProviderEntry const* entry = nullptr;
    std::optional<std::string> model;
    std::string local_server;           // the settings' address of the local model server
    std::optional<std::string> address; // instead of the entry's own, in scripted runs
    std::uint8_t max_retries = 0;       // of a failed ffmpeg command
    friend bool operator==(ProviderChoice const&, ProviderChoice const&) = default;
};

// Where the speech models lie, as the settings say.
struct SpeechModelChoice {
    std::string name;
    std::optional<std::filesystem::path> folder;
    friend bool operator==(SpeechModelChoice const&, SpeechModelChoice const&) = default;
};

// What the settings say of conversations and works. Whoever needs it asks at that moment.
struct Choices {
    std::optional<ProviderChoice> provider; // answers, and translates
    SpeechModelChoice speech;
    std::optional<std::string> spoken_language;             // where the model leaves it open
    std::optional<core::whisper::CloudService> transcriber; // to whom the user agreed to send sound
};
using AskChoices = std::function<Choices()>;

// What turns share with each other and with the cards.
struct TurnServices {
    std::shared_ptr<core::secrets::KeyStore const> keys; // null: there are none
    std::shared_ptr<core::ffmpeg::catalog::CatalogSlot> catalogs =
        std::make_shared<core::ffmpeg::catalog::CatalogSlot>();
    std::shared_ptr<core::chat::tools::ToolRefusalSet> refusals =
        std::make_shared<core::chat::tools::ToolRefusalSet>();
};

struct TurnRequest {
    ProviderChoice provider;
    std::string text;
    std::vector<core::providers::ChatImage> images;
    Film film;                                   // that the user sees
    std::optional<std::filesystem::path> ffmpeg; // also without a film
    core::chat::prompt::PromptContext prompt;    // as far as the window knows it
    std::string prompt_tail;                     // added to the system prompt
    Choices choices;
    TurnServices services;
    std::shared_ptr<core::chat::session::ChatSession> session;
};

// Pieces of the answer, notices that the model looks or measures, and what it found on the film.
using TurnEvent = std::variant<std::string, core::chat::perception::PerceptionStatus,
                               core::chat::perception::MeasuredSpans>;

struct TurnAnswer {
    std::string text;                                        // as it is shown
    core::chat::parser::ParsedReply reply;                   // with its actions
    bool cut = false;                                        // at the model's length limit
    std::optional<core::providers::ProviderError> failure{}; // after which the rest never came
};
using TurnOutcome = std::expected<TurnAnswer, core::chat::session::SessionError>;

// Blocks until the model has answered, and ends soon after the token asks.
TurnOutcome run_turn(TurnRequest request, core::Sender<TurnEvent> const& events,
                     core::CancelToken const& token);

} // namespace AiSelkwin::session
