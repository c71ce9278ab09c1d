#pragma once

// What is found out about a proposed work before the user is asked to run it. Everything here blocks, for as
// long as ffmpeg, ffprobe and the disk take, and belongs on a worker thread.

#include "app/session/card.h"
#include "app/session/player_state.h"
#include "core/base/cancel.h"
#include "core/chat/parser.h"
#include "core/ffmpeg/catalog/slot.h"
#include "core/secrets.h"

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
struct Choices; // the user's, in turn.h
}

namespace AiSelkwin::session::card_check {

// What the checks ask; tests answer themselves.
struct Means {
    std::shared_ptr<core::ffmpeg::catalog::CatalogSlot> catalogs =
        std::make_shared<core::ffmpeg::catalog::CatalogSlot>();
    std::function<std::optional<std::uint64_t>(std::filesystem::path const& folder)> free_room =
        core::jobs::estimate::free_space;
};

struct CommandAnswer {
    core::jobs::ProposedCommand command; // as it runs: the film itself may have told more about its beginning
    std::variant<CheckedCommand, core::jobs::batch::BatchPlan, card_phase::Refused> outcome;
    bool encoders_unknown = false; // the estimate gets better once the hardware's encoders were tried
};
CommandAnswer check_command(core::jobs::ProposedCommand const& proposed, Film const& film,
                            Means const& means);

// The command for joining files, which depends on what is in them.
struct AssemblyAnswer {
    std::vector<core::Duration> lengths; // of the inputs
    CommandAnswer check;                 // its command's description is the card's title
};
// The error is a text for the card.
[[nodiscard]] std::expected<AssemblyAnswer, std::string>
check_assembly(core::jobs::CheckedAssemble const& files, Film const& film, Means const& means,
               core::CancelToken const& cancel);

// Tries the hardware's encoders, which takes seconds, and estimates again.
std::optional<core::jobs::estimate::Estimate> estimate_with_hardware(CheckedCommand const& checked,
                                                                     std::optional<core::Duration> length,
                                                                     Film const& film, Means const& means,
                                                                     core::CancelToken const& cancel);

// Who writes down what is said: ffmpeg on this machine, the service that the user has allowed to, or nobody.
struct SpeechAnswer {
    core::whisper::ModelStatus model;
    bool on_this_machine = false;
    std::optional<std::string> why_nobody{}; // a text for the card
};
SpeechAnswer check_speech(core::whisper::WhisperModel const& model, Choices const& choices,
                          core::secrets::KeyStore const* keys, Film const& film, Means const& means);

// Why nobody could write down what is said, whoever listens.
std::optional<std::string> speech_refusal(card_kind::Transcription const& speech, Film const& film);

// How much there is to translate; the error is a text for the card.
[[nodiscard]] std::expected<card_kind::Translation::Size, std::string>
read_subtitles(std::filesystem::path const& file);

// Goes through an action's checks before it has a card. What else the model is to know of that card; the error is why it
// would refuse.
[[nodiscard]] std::expected<std::string, std::string>
foresee(core::chat::parser::AcceptedAction const& action, Film const& film, Choices const& choices,
        std::shared_ptr<core::secrets::KeyStore const> const& keys, Means const& means,
        core::CancelToken const& cancel);

} // namespace AiSelkwin::session::card_check
