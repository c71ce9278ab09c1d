// From the click on Run to the end of the work. Works run one at a time, in the order of their approval; the
// queue says which is next.

#include "app/session/card/texts.h"
#include "app/session/cards.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/ffmpeg/run/job.h"
#include "core/i18n.h"
#include "core/safety.h"
#include "core/whisper/ffmpeg_filter.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace fs = std::filesystem;
namespace jobs = core::jobs;
namespace path_parts = core::path_parts;
namespace whisper = core::whisper;
using core::i18n::tr;
using core::i18n::tr_args;
using jobs::WorkResult;

constexpr core::log::Logger logger{"AiSelkwin::ui::action_card"};

Instant now() {
    return std::chrono::steady_clock::now();
}

std::string cancelled() {
    return std::string(tr("Card.Cancelled"));
}

std::vector<fs::path> inputs_of(CheckedCommand const& checked) {
    std::vector<fs::path> inputs{checked.command.input};
    for (auto const& extra : checked.command.extra_inputs)
        if (auto const* const file = std::get_if<core::ffmpeg::gate::InputFile>(&extra.source))
            if (!core::safety::same_path(file->path, checked.command.input)) inputs.push_back(file->path);
    return inputs;
}

// What the queue has to know of a work.
jobs::Job job_of(ActionCard const& card) {
    jobs::Job job{.id = {card.id, std::nullopt},
                  .label = card.title,
                  .video = card.film->path(),
                  .inputs = {},
                  .output = {}};
    core::match(
        card.kind,
        [&](card_kind::FfmpegCommand const& command) {
            job.inputs = inputs_of(*command.checked);
            job.output = command.checked->command.output;
        },
        [&](card_kind::Transcription const&) { job.inputs = {card.film->path()}; },
        [&](card_kind::SubtitleEdit const& edit) {
            job.inputs = {edit.request.input};
            if (edit.request.second_input) job.inputs.push_back(*edit.request.second_input);
            job.output = edit.request.output;
        },
        [&](card_kind::Translation const& translation) {
            job.inputs = {translation.request.input};
            job.output = translation.request.output;
        });
    return job;
}

// What a job is known by when it has ended.
std::string target_of(jobs::Job const& job) {
    if (job.output) return path_parts::display(*job.output);
    return job.inputs.empty() ? job.label : path_parts::display(job.inputs.front());
}

ActivityEvent start_of(ActionCard const& card) {
    if (auto const* const command = card.as<card_kind::FfmpegCommand>())
        return activity::Started{
            card_texts::command_line_text(core::ffmpeg::run::prepare_job(command->checked->command))};
    if (auto const* const speech = card.as<card_kind::Transcription>())
        return activity::Transcribing{card.file_name, speech->language.value_or("auto")};
    return activity::Started{card.command_line};
}

std::vector<std::string> error_lines_of(WorkResult const& result) {
    if (!result.ffmpeg_failure) return {};
    auto const* const failed = std::get_if<jobs::RunFailed>(&*result.ffmpeg_failure);
    return failed ? failed->error_lines : std::vector<std::string>();
}

jobs::JobQueue::Result ending_of(WorkResult const& result) {
    if (result.output) return jobs::JobDone{result.output};
    return std::unexpected(jobs::JobFailed{result.text});
}

} // namespace

void Cards::run(CardId id) {
    if (film_changes_) return clicked_.push_back([this, id] { run(id); });
    auto* const card = at(id);
    if (!card) return;
    if (card->in<card_phase::Batch>()) return queue_lines(*card);
    auto* const ready = std::get_if<card_phase::Ready>(&card->phase);
    if (!ready || ready->question) return;
    auto const* const command = card->as<card_kind::FfmpegCommand>();
    if (command && command->checked->lack_of_room()) {
        logger.info("chat: ffmpeg action asks to confirm running past the estimated room");
        ready->question = card_phase::Question::LittleRoom;
        return;
    }
    queue(*card, false);
}

void Cards::confirm(CardId id) {
    if (film_changes_) return clicked_.push_back([this, id] { confirm(id); });
    auto* const card = at(id);
    auto const* const ready = card ? card->in<card_phase::Ready>() : nullptr;
    if (ready && ready->question) queue(*card, ready->question == card_phase::Question::ReplaceFile);
}

void Cards::agree_to_replace(CardId id, bool agreed) {
    auto* const card = at(id);
    auto* const batch = card ? std::get_if<card_phase::Batch>(&card->phase) : nullptr;
    if (!batch || batch->may_replace == agreed) return;
    logger.info("chat: batch replacement {} by the user", agreed ? "confirmed" : "withdrawn");
    batch->may_replace = agreed;
}

void Cards::agree_to_count(CardId id) {
    auto* const card = at(id);
    auto* const batch = card ? std::get_if<card_phase::Batch>(&card->phase) : nullptr;
    if (!batch || !batch->asks_for_count() || std::exchange(batch->count_confirmed, true)) return;
    logger.info("chat: wide batch confirmed by the user");
}

// A card that waits its turn runs also when another film was opened meanwhile: only the click counts.
bool Cards::is_outdated(ActionCard& card) {
    if (core::player::same_film(card.film.get(), film_.get())) return false;
    logger.info("chat: action refused, the loaded video changed since its card was shown");
    card.phase = card_phase::Refused{std::string(tr("Card.VideoChanged"))};
    return true;
}

void Cards::queue(ActionCard& card, bool may_replace) {
    leave_preview(card.id);
    if (is_outdated(card)) return;
    card.phase = card_phase::Queued{may_replace};
    queue_.add(job_of(card));
    start_next();
}

void Cards::queue_lines(ActionCard& card) {
    bool const at_work = card.state() != CardState::Ready; // some lines go on, whatever film is open
    if (at_work && !core::player::same_film(card.film.get(), film_.get())) return;
    if (is_outdated(card)) return;
    auto& batch = std::get<card_phase::Batch>(card.phase);
    auto chosen = jobs::batch::runnable_lines(batch.plan, card.title);
    std::erase_if(chosen, [&](auto const& job) { return !batch.runs(job.line); });
    logger.info("chat: batch run clicked, {} file(s) queued", chosen.size());
    for (auto& job : chosen) {
        batch.lines[job.line] = batch_line::Waiting{};
        queue_.add({.id = {card.id, job.line},
                    .label = std::move(job.label),
                    .video = card.film->path(),
                    .inputs = {std::move(job.input)},
                    .output = std::move(job.output)});
    }
    start_next();
}

void Cards::start_next() {
    for (auto next = queue_.start_next(); next; next = queue_.start_next()) {
        job_since_ = now();
        auto& card = *at(next->card);
        next->line ? start_line(card, *next->line) : start_work(card);
    }
}

void Cards::start_work(ActionCard& card) {
    bool const may_replace = std::get<card_phase::Queued>(card.phase).may_replace;
    auto work = work_of(card, may_replace);
    if (!work) {
        logger.info("chat: action could not start: {}", work.error());
        return finish(card, {.outcome = WorkResult::Outcome::Failed, .text = work.error()});
    }
    logger.info("chat: action started by the user{}", may_replace ? ", replacing its output" : "");
    record(start_of(card));
    card.phase = card_phase::Running{*std::move(work)};
}

std::expected<jobs::RunningWork, std::string> Cards::work_of(ActionCard const& card, bool may_replace) const {
    auto const& film = *card.film;
    auto const length = film.media.duration.is_zero() ? std::nullopt : std::optional(film.media.duration);
    using Work = std::expected<jobs::RunningWork, std::string>;
    return core::match(
        card.kind,
        [&](card_kind::FfmpegCommand const& command) -> Work {
            return jobs::start_ffmpeg({.ffmpeg = film.ffmpeg.ffmpeg,
                                       .command = command.checked->command,
                                       .video_length = length,
                                       .output_length = command.proposed->length,
                                       .may_replace = may_replace},
                                      wake_);
        },
        [&](card_kind::Transcription const& speech) -> Work {
            jobs::TranscriptionRequest request{
                .video = film.path(),
                .model = speech.model,
                .language = speech.language,
                .video_length = length,
                .extractor = core::ffmpeg::run::extract_wav_for_transcription(film.ffmpeg.ffmpeg),
                .engines = {}};
            request.engines.push_back(std::make_unique<whisper::FfmpegWhisperTranscriber>(
                film.ffmpeg.ffmpeg, speech.on_this_machine));
            if (auto const agreed = services_.choices().transcriber) // by now
                request.engines.push_back(
                    std::make_unique<whisper::CloudTranscriber>(*agreed, services_.keys, film.ffmpeg.ffmpeg));
            return jobs::start_transcription(std::move(request), wake_);
        },
        [&](card_kind::SubtitleEdit const& edit) -> Work {
            return jobs::start_subtitle_edit(edit.request, wake_);
        },
        [&](card_kind::Translation const& translation) -> Work {
            if (!translation.provider) return std::unexpected(translation.provider.error());
            return jobs::start_translation({translation.request, *translation.provider, {}}, wake_);
        });
}

void Cards::start_line(ActionCard& card, std::size_t line) {
    auto& batch = std::get<card_phase::Batch>(card.phase);
    auto const& runnable = *batch.plan[line].runnable();
    bool const is_film = core::safety::same_path(runnable.command.input, card.film->path());
    logger.info("chat: queued batch line started");
    record(
        activity::Started{card_texts::command_line_text(core::ffmpeg::run::prepare_job(runnable.command))});
    batch.lines[line] = batch_line::Running{
        jobs::start_ffmpeg({.ffmpeg = card.film->ffmpeg.ffmpeg,
                            .command = runnable.command,
                            .video_length = is_film ? std::optional(card.film->media.duration) : std::nullopt,
                            .output_length = {},
                            .may_replace = runnable.replaces && batch.may_replace},
                           wake_)};
}

jobs::RunningWork& Cards::running_work(jobs::JobId id) {
    auto& phase = at(id.card)->phase;
    if (!id.line) return std::get<card_phase::Running>(phase).work;
    return std::get<batch_line::Running>(std::get<card_phase::Batch>(phase).lines[*id.line]).work;
}

// What runs tells how far it is, and ends.
void Cards::follow_works() {
    auto const* const job = queue_.running_job();
    if (!job) return;
    auto const id = job->id;
    auto& card = *at(id.card);
    auto& work = running_work(id);
    auto const* const result = work.poll();
    if (auto command = work.take_command()) {
        logger.info("chat: the command rewritten before its launch is the one ffmpeg runs");
        record(activity::CommandChanged{card_texts::command_line_text(*command)});
        if (auto* const shown = id.line ? nullptr : std::get_if<card_kind::FfmpegCommand>(&card.kind)) {
            command->back() = shown->checked->command.output.native(); // the partial file is gone afterwards
            shown->rewritten = std::move(command);
        }
    }
    if (!result) return queue_.set_progress(jobs::fraction_of(work.progress()));
    auto const ended = *result; // it goes with the phase
    id.line ? finish_line(card, *id.line, ended) : finish(card, ended);
}

void Cards::finish(ActionCard& card, WorkResult const& result) {
    bool const done = result.output.has_value();
    logger.info("chat: card action {}", done ? "done" : "failed");
    queue_.finish_running({card.id, std::nullopt}, ending_of(result));
    if (done) {
        bool const by_command = card.as<card_kind::FfmpegCommand>() || card.as<card_kind::Transcription>();
        record(activity::Created{path_parts::display(result.output->filename()), now() - job_since_,
                                 by_command});
        card.phase = card_phase::Done{.output = *result.output, .note = result.detail};
        announce(*result.output, card.film);
        return look_after(card);
    }
    auto lines = error_lines_of(result);
    record(activity::Failed{result.text, lines});
    card.phase = card_phase::Failed{result.text, std::move(lines)};
    if (!result.ffmpeg_failure) return;
    core::match(*result.ffmpeg_failure, [&](auto const& failure) { retry(card, failure); });
}

void Cards::finish_line(ActionCard& card, std::size_t line, WorkResult const& result) {
    logger.info("chat: batch line {} ended", line);
    auto& state = std::get<card_phase::Batch>(card.phase).lines[line];
    bool const was_cancelled = std::get<batch_line::Running>(state).cancelled;
    queue_.finish_running({card.id, line}, ending_of(result));
    if (!result.output) {
        record(activity::Failed{result.text, error_lines_of(result)});
        state = batch_line::NotRun{was_cancelled ? cancelled() : result.text};
        return;
    }
    auto const name = path_parts::display(result.output->filename());
    record(activity::Created{name, now() - job_since_, true});
    state = batch_line::Created{name};
    announce(*result.output, card.film);
}

void Cards::cancel(CardId id) {
    auto* const card = at(id);
    if (!card) return;
    leave_preview(id);
    using namespace card_phase;
    core::match(
        card->phase, [&](Checking&) { card->phase = Dismissed{}; },
        [&](Ready&) { card->phase = Dismissed{}; },
        [&](Queued&) {
            card->phase = Dismissed{};
            queue_.remove({id, std::nullopt});
        },
        [&](FetchingModel&) {
            auto const& model = std::get<card_kind::Transcription>(card->kind).model;
            logger.info("chat: the Whisper model download cancelled by the user");
            card->phase = ModelMissing{
                tr_args("Transcribe.ModelCancelled", {std::get<whisper::Missing>(model).model->name})};
        },
        [&](Running& running) { // it ends by itself, and says how
            logger.info("chat: action cancelled by the user");
            queue_.request_cancel({id, std::nullopt});
            running.work.cancel();
        },
        [&](Batch& batch) {
            logger.info("chat: batch cancelled by the user");
            for (std::size_t line = 0; line < batch.lines.size(); ++line)
                cancel_line(*card, line);
        },
        [](auto&) {});
}

void Cards::cancel_job(jobs::JobId id) {
    if (!id.line) return cancel(id.card);
    auto* const card = at(id.card);
    auto const* const batch = card ? card->in<card_phase::Batch>() : nullptr;
    if (batch && *id.line < batch->lines.size()) cancel_line(*card, *id.line);
}

void Cards::cancel_line(ActionCard& card, std::size_t line) {
    auto& state = std::get<card_phase::Batch>(card.phase).lines[line];
    auto const not_run = [&] { state = batch_line::NotRun{cancelled()}; };
    core::match(
        state, [&](batch_line::Ready) { not_run(); }, [&](batch_line::WouldReplace) { not_run(); },
        [&](batch_line::Waiting) {
            not_run();
            queue_.remove({card.id, line});
        },
        [&](batch_line::Running& running) {
            logger.info("chat: batch line {} cancelled while it ran", line);
            queue_.request_cancel({card.id, line});
            running.work.cancel();
            running.cancelled = true;
        },
        [](auto&) {});
}

// What ended is told to the conversation, kept for the undo, and freed.
void Cards::take_notices() {
    for (auto const& notice : queue_.take_notices()) {
        auto const& job = notice.job;
        auto const ended = [&](std::string text, bool failed) {
            logger.info("chat: queued work {} ended: {}", job.label, text);
            note(job.video, std::move(text));
            wish(wish::WorkEnded{job.label, target_of(job), now() - job_since_, failed});
        };
        core::match(
            notice.outcome,
            [&](jobs::JobDone const& done) {
                ended(tr_args("Card.Created", {path_parts::display(done.created.value_or(fs::path()))}),
                      false);
                undo_.record(notice);
            },
            [&](jobs::JobFailed const& failed) {
                auto reason = failed.reason;
                if (job.id.line && !job.inputs.empty()) // of a batch's many files
                    reason = path_parts::display(job.inputs.front().filename()) + ": " + reason;
                ended(tr_args("Card.Failed", {reason}), true);
            },
            [&](jobs::JobSkipped const& skipped) {
                logger.info("chat: queued action skipped");
                auto& card = *at(job.id.card);
                if (job.id.line)
                    std::get<card_phase::Batch>(card.phase).lines[*job.id.line] =
                        batch_line::NotRun{skipped.reason};
                else
                    card.phase = card_phase::Failed{skipped.reason, {}};
            },
            [](jobs::JobCancelled) {});
    }
}

// The model is asked for a better command, without waiting for the user. It still needs the click on Run.
void Cards::retry(ActionCard const& card, jobs::retry::RunFailure const& failure) {
    auto const* const command = card.as<card_kind::FfmpegCommand>();
    if (!command || (command->proposed && !command->proposed->action.batch.empty())) return;
    auto const provider = services_.choices().provider;
    std::uint8_t const most = provider ? provider->max_retries : std::uint8_t{0};
    auto const attempts = card.attempts.value_or(jobs::retry::Attempts{0, most});
    core::match(
        jobs::retry::next_retry(attempts, failure, command->written, card.film->folder),
        [](jobs::retry::NoRetry) {},
        [&](jobs::retry::GaveUp given_up) {
            logger.info("chat: ffmpeg action still failing, given up after {} retries", given_up.limit);
            tell(RowKind::Error, jobs::retry::gave_up_notice(given_up.limit));
        },
        [&](jobs::retry::Retry const& again) {
            logger.info("chat: ffmpeg action failed, retry {}/{} queued", again.attempts.made,
                        again.attempts.limit);
            auto const reason = core::match(
                failure, [](jobs::retry::RunRefused const& refused) { return refused.reason; },
                [](jobs::RunFailed const& failed) {
                    return failed.error_lines.empty()
                               ? failed.text
                               : std::string(jobs::retry::failure_text(failed.error_lines));
                },
                [](jobs::RunCancelled) { return std::string(); });
            tell(RowKind::Note, tr_args("Chat.FfmpegError", {reason}));
            retries_.push_back({card.id, again.text, again.attempts});
        });
}

} // namespace AiSelkwin::session
