#pragma once

// One proposed work, from its check to its result. What it does is its kind; how far it is, its phase. A
// phase owns what only it needs: its workers end when the card leaves it, and a state that cannot exist cannot
// be written down.
//
// Views read a card and call Cards with its id; only the window's thread touches either.

#include "app/session/player_state.h"
#include "app/session/rows.h"
#include "core/ffmpeg/detect.h"
#include "core/jobs/batch.h"
#include "core/jobs/checks.h"
#include "core/jobs/estimate.h"
#include "core/jobs/proposal.h"
#include "core/jobs/queue.h"
#include "core/jobs/retry.h"
#include "core/jobs/translation.h"
#include "core/jobs/workers.h"
#include "core/runtime.h"
#include "core/subtitles/transcript.h"
#include "core/whisper_models.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace AiSelkwin::session {

using core::jobs::CardId;
using core::runtime::Errand;

// A copied picture can begin only where the source has a key frame.
enum class CopiedStart : std::uint8_t {
    AsAskedFor, // also where nothing is copied
    Later,      // perhaps: the picture is missing until the next one
    Earlier,    // at the one before, since the output's container cannot hide what comes too soon
};

// An ffmpeg command that may run, and what it will cost.
struct CheckedCommand {
    core::ffmpeg::gate::PreparedCommand command;
    bool replaces = false; // its output exists already
    CopiedStart start = CopiedStart::AsAskedFor;
    std::optional<core::jobs::estimate::Estimate> estimate{};
    std::optional<std::uint64_t> free_room{}; // on the output's disk
    // The text to show when the output does not fit.
    [[nodiscard]] std::optional<std::string> lack_of_room() const;
};

// Files that are joined, or laid over each other. The program writes the command once it has read them.
struct Assembly {
    struct Input {
        std::string name;
        std::optional<core::Duration> length{}; // none: not read yet
    };
    core::jobs::CheckedAssemble files;
    std::vector<Input> inputs;
    [[nodiscard]] bool in_a_corner() const { return files.action.mode == core::chat::AssembleMode::Pip; }
};

namespace card_kind {

struct FfmpegCommand {
    std::string written; // as the model gave it: told back to it when it fails
    std::optional<core::jobs::ProposedCommand> proposed; // none: an assembly that is still read
    std::optional<Assembly> assembly{};
    std::optional<CheckedCommand> checked{};
    std::optional<std::vector<std::string>> rewritten{}; // what ffmpeg got instead, after a measurement
};
struct Transcription {
    std::optional<std::string> language; // as spoken; none: detected
    core::whisper::ModelStatus model;
    bool on_this_machine = false;   // by ffmpeg itself; else by the service that the settings name
    std::uint32_t audio_stream = 0; // that the user heard when they clicked Run
};
struct SubtitleEdit {
    core::jobs::SubtitleEditRequest request;
};
struct Translation {
    struct Size {
        std::size_t cues;
        std::size_t requests;
    };
    core::chat::translation::TranslationRequest request;
    // To whom the text goes; the error is a text: nobody is chosen.
    std::expected<core::chat::translation::TranslationProvider, std::string> provider;
    std::optional<Size> size{};
};

} // namespace card_kind
using CardKind = std::variant<card_kind::FfmpegCommand, card_kind::Transcription, card_kind::SubtitleEdit,
                              card_kind::Translation>;

using Instant = std::chrono::steady_clock::time_point;

// One file of a batch.
namespace batch_line {
struct Ready {};
struct WouldReplace {};
struct Working { // or waiting for its turn
    core::jobs::JobTicket job;
};
struct Created {
    std::string name;
};
struct Cancelled {};
struct NotRun {
    std::string reason;
};
} // namespace batch_line
using BatchLineState = std::variant<batch_line::Ready, batch_line::WouldReplace, batch_line::Working,
                                    batch_line::Created, batch_line::Cancelled, batch_line::NotRun>;

namespace card_phase {

struct Checking { // the command, or the subtitles that are to be translated
    Errand check;
};
struct FetchingModel { // for a transcription
    double fraction = 0;
    Errand download;
};
struct ModelMissing {
    std::string reason; // the download failed, or was stopped; the user may ask again
    bool stopped = false;
};
struct NobodyListens {
    std::string reason; // neither this machine nor a service can write down speech
};

enum class Question : std::uint8_t { ReplaceFile, LittleRoom };
struct Ready {                          // waits for the user
    std::optional<Question> question{}; // to be confirmed before it runs
    Errand room{};                      // looks whether there is room by now
    Errand encoders{};                  // finds out how fast this machine encodes
    Errand preview{};
    std::optional<std::string> no_preview{}; // why
};
struct Working { // or waiting for its turn
    core::jobs::JobTicket job;
};

// What is found out about a media file that a command has made.
struct OutputFacts {
    core::ffmpeg::probe::MediaInfo media;
    bool picture_lost = false;                     // the source has one
    std::optional<core::Duration> length_missed{}; // what was asked for, where the result is not that long
};
struct Done {
    std::filesystem::path output;
    std::string made; // the file's name, or of numbered files "frame_001.png … frame_012.png"
    std::optional<std::filesystem::path> first_of_series{}; // of numbered files
    std::optional<std::string> note{};                      // what there is to know besides its name
    std::optional<bool> is_there{};                         // none: not looked at yet
    std::optional<OutputFacts> facts{};
    std::optional<core::ffmpeg::detect::LoudnessFigures> loudness{}; // both figures shown are there
    std::optional<core::subtitles::transcript::SubtitleQa> quality{};
    bool reencode_unanswered = false; // the folder did not answer: nothing was re-encoded
    bool reencoded = false;           // a new card does it

    Errand probe{}, reading{}, look{}, name{};
    Instant looked{};
};
struct Failed {
    std::string reason;
    std::vector<std::string> error_lines; // the end of what ffmpeg printed
};
struct Refused {
    std::string reason;
    bool outside_folders = false; // the output; a folder that the user chooses would do
};
struct Dismissed {
    bool begun = false; // its work was stopped
};
struct Batch {
    core::jobs::batch::BatchPlan plan;
    std::vector<BatchLineState> lines; // one for each of the plan
    bool may_replace = false;          // the user agreed
    bool count_confirmed = false;
    [[nodiscard]] std::size_t count_replacing() const;
    [[nodiscard]] bool asks_for_count() const;       // so many files that the user has to agree
    [[nodiscard]] bool runs(std::size_t line) const; // when the user clicks Run now
    [[nodiscard]] bool begun() const;                // the user has clicked it, or Cancel
};

} // namespace card_phase
using CardPhase =
    std::variant<card_phase::Checking, card_phase::FetchingModel, card_phase::ModelMissing,
                 card_phase::NobodyListens, card_phase::Ready, card_phase::Working, card_phase::Done,
                 card_phase::Failed, card_phase::Refused, card_phase::Dismissed, card_phase::Batch>;

// What a card comes down to, for scripts and tests.
enum class CardState : std::uint8_t {
    Checking,
    Ready,
    Confirm,
    Queued,
    Refused,
    Running,
    Done,
    Failed,
    Dismissed,
};

struct ActionCard {
    CardId id;
    RowId under;
    CardKind kind;
    std::string title;
    std::string file_name;    // of the output, or of the subtitles that are worked on
    std::string command_line; // or, where it is no command, what is done
    Film film;                // that it was proposed for
    std::optional<core::jobs::retry::Attempts> attempts{}; // of a corrected command
    bool is_reencode = false;
    CardPhase phase = card_phase::Dismissed{};

    [[nodiscard]] CardState state() const;
    [[nodiscard]] bool works() const;            // a worker is at it: its conversation has to stay
    [[nodiscard]] bool can_be_cancelled() const; // it waits for the user, or works
    template <class Kind> [[nodiscard]] Kind const* as() const { return std::get_if<Kind>(&kind); }
    template <class Phase> [[nodiscard]] Phase const* in() const { return std::get_if<Phase>(&phase); }

    [[nodiscard]] std::string shown_command() const; // what runs, or ran
    [[nodiscard]] std::string shell_command() const; // the same, safe to be pasted into a shell
    [[nodiscard]] std::optional<std::filesystem::path> result_file() const; // the first one of a series
    [[nodiscard]] bool offers_reencode() const;
};

std::string text_of(ActionCard const& card); // "Failed("the disk is full")", for scripts

} // namespace AiSelkwin::session
