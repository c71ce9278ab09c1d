// From the proposal to a card that may run: every card is checked first, on threads that only look.

#include "app/session/card/texts.h"
#include "app/session/cards.h"
#include "app/session/cards/draft.h"
#include "app/session/cards/reencode.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/i18n.h"
#include "core/jobs/fitting.h"
#include "core/safety.h"
#include "core/whisper/install.h"

#include <chrono>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace fs = std::filesystem;
namespace jobs = core::jobs;
namespace path_parts = core::path_parts;
namespace whisper = core::whisper;
using core::i18n::tr;
using core::i18n::tr_args;

constexpr core::log::Logger logger{"AiSelkwin::ui::action_card"};
// Passed before every reading of the free room, the first one included.
constexpr auto between_looks_at_room = std::chrono::seconds(3);

std::string shown(std::string_view key) {
    return std::string(tr(key));
}

} // namespace

void Cards::propose(ProposedAction proposed, Then then) {
    // Drafting runs on the looking_ threads, with copies of the choices and the film, and the
    // second function takes the result. The caller's then gets either the new card's id or a
    // reason.
    drafts_.emplace_back(
        looking_, "slk-draft",
        [action = std::move(proposed.action), film = proposed.film, choices = services_.choices(),
         keys = services_.keys](core::CancelToken const&) mutable {
            return draft_card(std::move(action), film, choices, keys);
        },
        [this, under = proposed.under, attempts = proposed.attempts,
         then = std::move(then)](std::optional<OrReason<ActionCard>> draft) {
            // Two layers: an empty optional means that the work ended without an answer, an error
            // inside it that the draft was refused.
            if (!draft) return then(std::unexpected(shown("Action.PathsNotResolved")));
            if (!*draft) return then(std::unexpected(draft->error()));
            (*draft)->under = under;
            (*draft)->attempts = attempts;
            // The card's under and attempts are set before this, because add starts the check at
            // once, and that can refuse the card on the spot and pass it to retry.
            then(add(**std::move(draft)).id);
        });
}

ActionCard& Cards::add(ActionCard made) {
    static std::uint64_t last = 0;
    // Counted up before use, so the first id is 1. The counter is shared by all Cards objects and
    // isn't guarded, so cards must be added from one thread.
    made.id = CardId{++last};
    auto& card = cards_.emplace_back(std::move(made));
    start_check(card);
    return card;
}

void Cards::start_check(ActionCard& card) {
    // No check can do without a film, and refuse starts no retry for such a card.
    if (!card.film) return refuse(card, {shown("Card.NoVideo")});
    // Subtitle edits have nothing to look up and are ready at once; each other kind goes to its
    // own overload.
    core::match(
        card.kind, [&](card_kind::SubtitleEdit const&) { make_ready(card); },
        [&](auto const& kind) { start_check(card, kind); });
}

void Cards::start_check(ActionCard& card, card_kind::FfmpegCommand const& command) {
    // The callbacks find the card by its id when they run, and don't keep the reference from the
    // time the work began.
    auto const unfinished = [this, id = card.id] { refuse(*at(id), {"the command could not be checked"}); };
    // An assembly has no proposed command at first, but take_check stores one. A later check of
    // the same card, as after save_in, thus comes through here and doesn't probe the files again.
    if (command.proposed) {
        card.phase = card_phase::Checking{Errand(
            looking_, "slk-ffmpeg-check",
            [command = *command.proposed, film = card.film, means = services_.means](
                core::CancelToken const&) { return card_check::check_command(command, film, means); },
            [=, this, id = card.id](std::optional<card_check::CommandAnswer> answer) {
                answer ? take_check(*at(id), *std::move(answer)) : unfinished();
            })};
        return;
    }
    card.phase = card_phase::Checking{Errand(
        looking_, "slk-ffmpeg-check",
        [files = command.assembly->files, film = card.film, means = services_.means](
            core::CancelToken const& token) { return card_check::check_assembly(files, film, means, token); },
        [=, this, id = card.id](std::optional<OrReason<card_check::AssemblyAnswer>> answer) {
            // No answer at all is told apart from an answer that says why the files can't be
            // joined.
            if (!answer) return unfinished();
            auto& assembled = *at(id);
            if (!*answer) return refuse(assembled, {answer->error()});
            take_assembly(assembled, **std::move(answer));
        })};
}

void Cards::take_assembly(ActionCard& card, card_check::AssemblyAnswer answer) {
    // Read before take_check moves the command out of the answer. Without a description the title
    // stays as it is.
    card.title = answer.check.command.action.description.value_or(card.title);
    auto& assembly = *std::get<card_kind::FfmpegCommand>(card.kind).assembly;
    // Lengths and inputs are matched by position, so the card must list its files in the order in
    // which check_assembly read them.
    for (std::size_t at = 0; at < answer.lengths.size(); ++at)
        assembly.inputs[at].length = answer.lengths[at];
    take_check(card, std::move(answer.check));
}

void Cards::take_check(ActionCard& card, card_check::CommandAnswer answer) {
    auto& command = std::get<card_kind::FfmpegCommand>(card.kind);
    // The text is made before the next line moves the command away. Both are stored for every
    // outcome, so a refused card also shows its command and save_in can change it.
    card.command_line = card_texts::proposed_command_text(answer.command, card.film->path());
    command.proposed = std::move(answer.command);
    core::match(
        std::move(answer.outcome),
        [&](CheckedCommand&& checked) {
            // Must be set before make_ready, which reads it without asking whether it is there.
            command.checked = std::move(checked);
            make_ready(card, answer.encoders_unknown);
        },
        [&](jobs::batch::BatchPlan&& plan) {
            logger.info("chat: ffmpeg batch shown, {} file(s)", plan.size());
            std::vector<BatchLineState> lines;
            // One state per line of the plan, in the same order, so that an index fits both. A
            // line that isn't runnable must hold a refusal, otherwise std::get throws.
            for (auto const& line : plan) {
                auto const* const runnable = line.runnable();
                if (!runnable)
                    lines.emplace_back(batch_line::NotRun{std::get<jobs::batch::Refused>(line.state).reason});
                else if (runnable->replaces)
                    lines.emplace_back(batch_line::WouldReplace{});
                else
                    lines.emplace_back(batch_line::Ready{});
            }
            card.phase = card_phase::Batch{std::move(plan), std::move(lines)};
        },
        [&](card_phase::Refused&& refused) { refuse(card, std::move(refused)); });
}

void Cards::start_check(ActionCard& card, card_kind::Transcription const& speech) {
    if (auto refusal = card_check::speech_refusal(speech, card.film))
        return refuse(card, {*std::move(refusal)});
    // The reference leads to the model behind the pointer and not into the card, so it remains
    // usable in the thread when the card's own status is replaced.
    auto const& model = *core::match(speech.model, [](auto const& status) { return status.model; });
    card.phase = card_phase::Checking{Errand(
        looking_, "slk-speech-check",
        [&model, choices = services_.choices(), keys = services_.keys, film = card.film,
         means = services_.means](core::CancelToken const&) {
            return card_check::check_speech(model, choices, keys.get(), film, means);
        },
        [this, id = card.id](std::optional<card_check::SpeechAnswer> answer) {
            auto& checked = *at(id);
            if (!answer) return refuse(checked, {shown("Action.NoTranscriptionEngine")});
            auto& kind = std::get<card_kind::Transcription>(checked.kind);
            // The status found on disk replaces the drafted one; start_download takes the path for
            // the new model from it.
            kind.model = answer->model;
            kind.on_this_machine = answer->on_this_machine;
            // A model is of use to ffmpeg alone.
            if (kind.on_this_machine && std::holds_alternative<whisper::Missing>(kind.model))
                start_download(checked);
            else if (answer->why_nobody)
                checked.phase = card_phase::NobodyListens{*answer->why_nobody};
            else
                make_ready(checked);
        })};
}

// Who may hear the film is the user's choice in the settings, which may change while a card waits. So may the keys.
void Cards::follow_consent() {
    auto const service = services_.choices().transcriber;
    // The change count stands for the keys, so a new or removed key is noticed without reading any
    // of them.
    Consent const now{.service = service ? service->provider : nullptr,
                      .keys = services_.keys ? services_.keys->changes() : 0};
    // The new state is stored in any case, and only a difference from the former one goes on to
    // the cards.
    if (std::exchange(consent_, now) == now) return;
    for (auto& card : cards_) {
        auto const* const speech = card.as<card_kind::Transcription>();
        // Cards in other phases, such as one that is fetching its model, are left alone.
        bool const waits = card.in<card_phase::Checking>() || card.in<card_phase::Ready>() ||
                           card.in<card_phase::NobodyListens>();
        // A card served by this machine depends on neither the service nor the keys. For the
        // others a new check replaces the phase, so a card with nobody to listen can become ready
        // and a ready one can lose its listener.
        if (speech && !speech->on_this_machine && waits) start_check(card, *speech);
    }
}

void Cards::start_download(ActionCard& card) {
    // A copy, as the thread and both callbacks need it while the card's own status may change. The
    // card must hold Missing here, or std::get throws.
    auto const missing = std::get<whisper::Missing>(std::get<card_kind::Transcription>(card.kind).model);
    logger.info("chat: the Whisper model {} downloads for the card", missing.model->name);
    auto download = [missing](core::CancelToken const& token, core::Sender<double> const& progress) {
        // The model goes into the folder of the path where it was found to be missing.
        auto const folder = path_parts::parent(missing.path).value_or("");
        return whisper::install_model(
            *missing.model, folder, [&](double fraction) { progress.send(fraction); }, token);
    };
    using Outcome = std::expected<fs::path, whisper::ModelInstallError>;
    // The download runs on making_ and not on looking_, so a long transfer doesn't hold up the
    // checks of other cards.
    card.phase = card_phase::FetchingModel{
        0,
        Errand::reporting<double>(
            making_, "slk-model", std::move(download),
            [this, id = card.id](double fraction) {
                // This counts on the card staying in FetchingModel for as long as progress is
                // reported.
                std::get<card_phase::FetchingModel>(at(id)->phase).fraction = fraction;
            },
            [this, id = card.id, missing](std::optional<Outcome> installed) {
                auto& served = *at(id);
                // The work must have ended with an answer, and that answer must be a path and not
                // an error.
                if (installed && *installed) {
                    logger.info("chat: the Whisper model {} is installed", missing.model->name);
                    // The card learns the installed path before it is made ready, so that a run
                    // finds the model there.
                    std::get<card_kind::Transcription>(served.kind).model =
                        whisper::Installed{missing.model, **installed};
                    return make_ready(served);
                }
                logger.warn("chat: the Whisper model download failed ({})",
                            installed ? whisper::text_of(installed->error()) : "it ended without an answer");
                // The model's status is still Missing, which lets fetch_model start the same
                // download again from this phase.
                served.phase = card_phase::ModelMissing{
                    tr_args("Transcribe.ModelDownloadFailed", {missing.model->name})};
            })};
}

void Cards::fetch_model(CardId id) {
    auto* const card = at(id);
    // A click on a card that is gone, or whose download already runs again, does nothing; this
    // keeps one card from starting two downloads.
    if (!card || !card->in<card_phase::ModelMissing>()) return;
    logger.info("chat: the Whisper model download asked for again");
    start_download(*card);
}

void Cards::start_check(ActionCard& card, card_kind::Translation const& translation) {
    using Answer = OrReason<card_kind::Translation::Size>;
    card.phase = card_phase::Checking{Errand(
        looking_, "slk-translate-check",
        [file = translation.request.input](core::CancelToken const&) {
            return card_check::read_subtitles(file);
        },
        [this, id = card.id](std::optional<Answer> answer) {
            auto& read = *at(id);
            if (!answer) return refuse(read, {shown("Translate.ReadFailed")});
            if (!*answer) return refuse(read, {answer->error()});
            // The size is stored before the card becomes ready, so a ready translation always
            // knows how much there is to do.
            std::get<card_kind::Translation>(read.kind).size = **answer;
            make_ready(read);
        })};
}

void Cards::refuse(ActionCard& card, card_phase::Refused refused) {
    logger.info("chat: action refused: {}", refused.reason);
    record(activity::Refused{refused.reason});
    // Copied because the next line moves the refusal into the card, while retry still needs the
    // reason.
    auto const reason = refused.reason;
    card.phase = std::move(refused);
    if (card.film) retry(card, jobs::retry::RunRefused{reason});
}

void Cards::make_ready(ActionCard& card, bool encoders_unknown) {
    // A fresh Ready replaces the former phase with all that it held, so an old question or watch
    // doesn't survive a second check.
    auto& ready = card.phase.emplace<card_phase::Ready>();
    auto const* const command = card.as<card_kind::FfmpegCommand>();
    // Questions about files, room and encoders come up for ffmpeg commands only.
    if (!command) return;
    auto const& checked = *command->checked;
    if (checked.replaces) ready.question = card_phase::Question::ReplaceFile;
    if (checked.lack_of_room()) ready.room = watch_room(card.id, checked);
    if (!encoders_unknown) return;
    // The card can be used while the probe runs, since it already has an estimate made without
    // hardware encoders.
    ready.encoders = Errand(
        looking_, "slk-hw-probe",
        [checked, length = command->proposed->length, film = card.film,
         means = services_.means](core::CancelToken const& token) {
            return card_check::estimate_with_hardware(checked, length, film, means, token);
        },
        [this, id = card.id](std::optional<std::optional<jobs::estimate::Estimate>> estimate) {
            // If the probe ended early or gave no estimate, the first one stays.
            if (!estimate || !*estimate) return;
            logger.info("chat: the hardware probe answered, the card's estimate is built again");
            std::get<card_kind::FfmpegCommand>(at(id)->kind).checked->estimate = **estimate;
        });
}

// The user may free the room that the output needs.
Errand Cards::watch_room(CardId id, CheckedCommand const& checked) {
    // The estimate, its size and the folder are read without a check, so this may be called only
    // after lack_of_room() has said yes. The thread gets copies and never touches the card.
    auto watch = [needed = *checked.estimate->size, folder = *path_parts::parent(checked.command.output),
                  free_room = services_.means.free_room](core::CancelToken const& token,
                                                         core::Sender<std::uint64_t> const& readings) {
        // Ends with the first reading that is large enough: if 700 MB are needed, 500 MB is sent
        // and the loop goes on, while 700 MB is sent and ends it. A failed reading isn't sent and
        // doesn't end it.
        for (std::optional<std::uint64_t> free; !free || *free < needed;) {
            core::sleep_for(between_looks_at_room, token);
            free = free_room(folder);
            if (free) readings.send(*free);
        }
    };
    return Errand::reporting<std::uint64_t>(
        looking_, "slk-free-check", std::move(watch),
        [this, id](std::uint64_t free) {
            auto& card = *at(id);
            auto& command = *std::get<card_kind::FfmpegCommand>(card.kind).checked;
            // Needs the card to be in Ready, the phase that this watch is stored in.
            auto& question = std::get<card_phase::Ready>(card.phase).question;
            command.free_room = free;
            // Each reading updates the number, but only the question about little room is
            // withdrawn. One about replacing a file stays, as free room doesn't answer it.
            if (question != card_phase::Question::LittleRoom || command.lack_of_room()) return;
            logger.info("chat: the room left now fits the output, the card is ready again");
            question.reset();
        },
        [](std::optional<std::monostate>) {});
}

// The same cut with its picture encoded anew, on a card of its own.
void Cards::add_reencode(ActionCard const& source, fs::path const& output) {
    auto const& made = std::get<card_kind::FfmpegCommand>(source.kind);
    // A copy, so the card with the copied picture keeps its own command and can still be run.
    auto command = *made.proposed;
    // Throws if the arguments can't be rewritten, so the caller has to make sure beforehand that
    // they can.
    command.action.arguments = reencoding_arguments(command.action.arguments).value();
    // The action names just the file, while the command's own output below holds the whole path.
    command.action.output = path_parts::display(output.filename());
    command.output = output;
    // Kept before fitting, which may change the arguments; the draft takes the written and the
    // fitted form separately.
    auto written = command.action.arguments;
    command = jobs::fitting::fitted(std::move(command), source.film->media);
    auto card = draft_command(std::move(command), std::move(written), source.film);
    card.under = source.under;
    card.is_reencode = true;
    // The new card gets an id and passes through the full check like any other.
    add(std::move(card));
}

void Cards::save_in(CardId id, fs::path const& folder) {
    using Chosen = std::expected<fs::path, core::safety::PathRefusal>;
    // The folder is registered on a worker thread, so the card is looked up only afterwards; it
    // may have gone or moved on meanwhile.
    drafts_.emplace_back(
        looking_, "slk-output-folder",
        [folder](core::CancelToken const&) { return core::safety::register_chosen_folder(folder); },
        [this, id](std::optional<Chosen> chosen) {
            if (!chosen) return;
            if (!*chosen)
                return logger.warn("the folder chosen for the output cannot be used ({})",
                                   core::safety::text_of(chosen->error()));
            auto* const card = at(id);
            auto const* const refused = card ? card->in<card_phase::Refused>() : nullptr;
            // A new folder helps a card that is ready or was refused for its folder alone. For a
            // running card, or one refused for another reason, the choice is dropped.
            bool const waits =
                card && (card->in<card_phase::Ready>() || (refused && refused->outside_folders));
            if (!waits) return logger.info("chat: the card a folder was chosen for is gone");
            auto& command = *std::get<card_kind::FfmpegCommand>(card->kind).proposed;
            // Only the folder changes: /old/cut.mp4 with the folder /new chosen becomes
            // /new/cut.mp4.
            command.output = **chosen / command.output.filename();
            card->command_line = card_texts::proposed_command_text(command, card->film->path());
            // Everything is checked anew, since the free room and the question of replacing a file
            // depend on the folder.
            start_check(*card);
        });
}

} // namespace AiSelkwin::session
