// From the click on Run to the end of the work. Works run one at a time, in the order of their approval; the
// queue starts them and says how they have ended.

#include "app/session/card/texts.h"
#include "app/session/cards.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/ffmpeg/run/job.h"
#include "core/i18n.h"
#include "core/subtitles/transcript.h"
#include "core/whisper/ffmpeg_filter.h"

#include <algorithm>
#include <ranges>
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

// The command's main input always comes first: reason_of(), target_of() and end() name a work by
// the front one. Sources that are not files are left out, and so is a file that repeats the main
// input.
std::vector<fs::path> inputs_of(CheckedCommand const& checked) {
    std::vector<fs::path> inputs{checked.command.input};
    for (auto const& extra : checked.command.extra_inputs)
        if (auto const* const file = std::get_if<core::ffmpeg::gate::InputFile>(&extra.source))
            if (!path_parts::same(file->path, checked.command.input)) inputs.push_back(file->path);
    return inputs;
}

// What the queue has to know of a work.
jobs::Job job_of(ActionCard const& card) {
    // The line stays unset here. By that end() tells the work of a whole card from one file of a
    // batch, for which approve_lines() sets it.
    jobs::Job job{.card = card.id, .label = card.title, .video = card.film->path()};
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

// A series bears its files' names: "frame_%03d.png" is none that anybody finds in the folder.
std::string made_by(jobs::JobDone const& done) {
    // Without a list of files the created path gives the name. One file goes by its own, and more
    // are shown as a range, such as "frame_001.png … frame_040.png".
    if (done.files.empty()) return path_parts::display(done.created.filename());
    auto const first = path_parts::display(done.files.front().filename());
    return done.files.size() == 1 ? first : first + " … " + path_parts::display(done.files.back().filename());
}

// What a job is known by when it has ended.
std::string target_of(jobs::Job const& job) {
    // A transcription has no output set in job_of(), so it is known by the film that it listens
    // to.
    if (job.output) return path_parts::display(*job.output);
    return job.inputs.empty() ? job.label : path_parts::display(job.inputs.front());
}

// An ffmpeg command is told as prepare_job() makes it, not as the card shows it. A transcription
// without a chosen language is told as "auto".
ActivityEvent start_of(ActionCard const& card) {
    if (auto const* const command = card.as<card_kind::FfmpegCommand>())
        return activity::Started{
            card_texts::command_line_text(core::ffmpeg::run::prepare_job(command->checked->command))};
    if (auto const* const speech = card.as<card_kind::Transcription>())
        return activity::Transcribing{card.file_name, speech->language.value_or("auto")};
    return activity::Started{card.command_line};
}

// What the conversation and the log say of a failure.
std::string reason_of(jobs::Job const& job, std::string const& reason) {
    if (!job.line || job.inputs.empty()) return reason;
    return path_parts::display(job.inputs.front().filename()) + ": " + reason; // of a batch's many files
}

std::vector<std::string> error_lines_of(jobs::JobFailed const& failed) {
    return failed.ffmpeg ? failed.ffmpeg->error_lines : std::vector<std::string>();
}

} // namespace

void Cards::run(CardId id) {
    // While the film changes, the click is put aside and made again later. It keeps the card's id
    // and not a pointer, so the card is looked up afresh and may be gone by then.
    if (film_changes_) return clicked_.push_back([this, id] { run(id); });
    auto* const card = at(id);
    if (!card) return;
    if (card->in<card_phase::Batch>()) return approve_lines(*card);
    auto* const ready = std::get_if<card_phase::Ready>(&card->phase);
    // A card with an open question goes on through confirm() alone, so a second click on Run
    // cannot pass over the question.
    if (!ready || ready->question) return;
    auto const* const command = card->as<card_kind::FfmpegCommand>();
    // The card stays ready and only gains the question. Nothing is queued until confirm() is
    // called.
    if (command && command->checked->lack_of_room()) {
        logger.info("chat: ffmpeg action asks to confirm running past the estimated room");
        ready->question = card_phase::Question::LittleRoom;
        return;
    }
    // A plain click never allows a file to be replaced. Should the output turn out to exist, the
    // work ends as not replaced and end() puts the card back to be asked about.
    approve(*card, false);
}

void Cards::confirm(CardId id) {
    if (film_changes_) return clicked_.push_back([this, id] { confirm(id); });
    auto* const card = at(id);
    auto const* const ready = card ? card->in<card_phase::Ready>() : nullptr;
    // Only a yes to replacing the file lets the work overwrite it. A yes to little room says
    // nothing about files, so there may_replace stays false.
    if (ready && ready->question) approve(*card, ready->question == card_phase::Question::ReplaceFile);
}

void Cards::agree_to_replace(CardId id, bool agreed) {
    auto* const card = at(id);
    auto* const batch = card ? std::get_if<card_phase::Batch>(&card->phase) : nullptr;
    if (!batch || batch->may_replace == agreed) return;
    logger.info("chat: batch replacement {} by the user", agreed ? "confirmed" : "withdrawn");
    // start_line() reads this when a line starts, so a change still counts for the lines that wait
    // in the queue.
    batch->may_replace = agreed;
}

void Cards::agree_to_count(CardId id) {
    auto* const card = at(id);
    auto* const batch = card ? std::get_if<card_phase::Batch>(&card->phase) : nullptr;
    // The exchange comes last, so the mark is set only for a batch that asks, and a second click
    // finds it set and logs nothing.
    if (!batch || !batch->asks_for_count() || std::exchange(batch->count_confirmed, true)) return;
    logger.info("chat: wide batch confirmed by the user");
}

// A card works on its own film, whichever is open by now: an answer may propose something for each of several.
void Cards::approve(ActionCard& card, bool may_replace) {
    leave_preview(card.id);
    if (is_moving(card.film)) return; // it is checked again in a moment
    auto* const speech = std::get_if<card_kind::Transcription>(&card.kind);
    // For the open film the sound track chosen at this moment counts. A card of another film keeps
    // the track that it already had.
    if (speech && core::player::same_film(card.film.get(), film_.get())) speech->audio_stream = audio_stream_;
    // The work may start long after this call, when a reference to the card could have gone stale.
    // It is found by its id instead.
    auto start = [this, id = card.id, may_replace] { return start_work(*at(id), may_replace); };
    // From here on the card is no longer ready, so further calls of run() and confirm() do nothing
    // to it.
    card.phase = card_phase::Working{{&queue_, queue_.add(job_of(card), std::move(start))}};
    // Comes after the phase is set: end() writes the outcome into the phase, and the assignment
    // above would wipe it out.
    follow_jobs();
}

void Cards::approve_lines(ActionCard& card) {
    if (is_moving(card.film)) return;
    auto& batch = std::get<card_phase::Batch>(card.phase);
    auto chosen = jobs::batch::runnable_lines(batch.plan, card.title);
    // The plan offers the lines that could run; the batch's own state has the last word on which
    // of them do.
    std::erase_if(chosen, [&](auto const& job) { return !batch.runs(job.line); });
    logger.info("chat: batch run clicked, {} file(s) queued", chosen.size());
    for (auto& line : chosen) {
        // Each file is a job of its own. Its line is the index into both the plan and the batch's
        // lines, by which start_line() and end() find it again.
        auto const id =
            queue_.add({.card = card.id,
                        .line = line.line,
                        .label = std::move(line.label),
                        .video = card.film->path(),
                        .inputs = {std::move(line.input)},
                        .output = std::move(line.output)},
                       [this, id = card.id, at_line = line.line] { return start_line(*at(id), at_line); });
        batch.lines[line.line] = batch_line::Working{{&queue_, id}};
    }
    follow_jobs();
}

std::expected<jobs::RunningWork, std::string> Cards::start_work(ActionCard& card, bool may_replace) {
    // A work that cannot be set up, such as a translation without a provider, leaves here with its
    // reason, before anything is recorded as started.
    auto work = TRY(work_of(card, may_replace));
    logger.info("chat: action started by the user{}", may_replace ? ", replacing its output" : "");
    record(start_of(card));
    // The record gets the command just as it runs. The card gets it with its last argument put
    // back to the real output, so the order of these two steps matters.
    work.on_command([this, id = card.id](std::vector<std::string> command) {
        logger.info("chat: the command rewritten before its launch is the one ffmpeg runs");
        record(activity::CommandChanged{card_texts::command_line_text(command)});
        auto& shown = std::get<card_kind::FfmpegCommand>(at(id)->kind);
        command.back() = shown.checked->command.output.native(); // the partial file is gone afterwards
        shown.rewritten = std::move(command);
    });
    return work;
}

std::expected<jobs::RunningWork, std::string> Cards::work_of(ActionCard const& card, bool may_replace) const {
    auto const& film = *card.film;
    // A film of unknown length has a duration of zero. It is passed on as none, so that nobody
    // reckons with a film of no length.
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
                .audio_stream = speech.audio_stream,
                .model = speech.model,
                .language = speech.language,
                .video_length = length,
                .extractor = core::ffmpeg::run::extract_wav_for_transcription(film.ffmpeg.ffmpeg),
                .engines = {}};
            // The engine within ffmpeg is put first in the list. The cloud one comes after it, and
            // only if a transcriber is chosen when the work starts, whatever was chosen when the
            // card was made.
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
            // The card may have been made without a usable provider. The reason for that becomes
            // the reason why the work fails.
            if (!translation.provider) return std::unexpected(translation.provider.error());
            return jobs::start_translation({translation.request, *translation.provider, {}}, wake_);
        });
}

jobs::RunningWork Cards::start_line(ActionCard const& card, std::size_t line) {
    // Expects a card in its batch phase and a line that can run, as both are used without a check.
    // approve_lines() queues no others.
    auto const& batch = *card.in<card_phase::Batch>();
    auto const& runnable = *batch.plan[line].runnable();
    logger.info("chat: queued batch line started");
    record(
        activity::Started{card_texts::command_line_text(core::ffmpeg::run::prepare_job(runnable.command))});
    // A file is replaced only if the plan knows of it and the user has agreed for the batch. With
    // either one missing, may_replace is false.
    auto work = jobs::start_batch_line({.ffmpeg = card.film->ffmpeg,
                                        .catalogs = services_.means.catalogs,
                                        .command = *card.as<card_kind::FfmpegCommand>()->proposed,
                                        .video = card.film->path(),
                                        .line = batch.plan[line],
                                        .may_replace = runnable.replaces && batch.may_replace},
                                       wake_);
    // Only the record hears of the rewritten command. The card stands for many files and has no
    // single command that it could show instead.
    work.on_command([this](std::vector<std::string> const& command) {
        record(activity::CommandChanged{card_texts::command_line_text(command)});
    });
    return work;
}

void Cards::follow_jobs() {
    // Asks again until a round brings nothing, so that works which end while others are being
    // handled are not left lying until the next call.
    for (bool told = true; told;) {
        auto const ended = queue_.take_in();
        for (auto const& job : ended)
            end(job);
        told = !ended.empty();
    }
}

// What ended is shown, told to the conversation, and kept for the undo.
void Cards::end(jobs::Ended const& ended) {
    auto const& job = ended.job;
    auto& card = *at(job.card);
    // Null for a work that is the whole card, which is what the branches below test. For a batch
    // the card keeps its phase and only the one line changes.
    auto* const batch = job.line ? std::get_if<card_phase::Batch>(&card.phase) : nullptr;
    // Either one file of a batch ended, or all that the card does.
    auto const become = [&](BatchLineState line, CardPhase phase) {
        if (batch)
            batch->lines[*job.line] = std::move(line);
        else
            card.phase = std::move(phase);
    };
    // The note waits in told_ until there is a frame to keep it. It carries the job's own film, as
    // another one may be open by then. The text is logged first because it is moved away
    // afterwards.
    auto const tell = [&](std::string text, bool failed) {
        logger.info("chat: work {} ended: {}", job.label, text);
        told_.push_back([video = job.video, text = std::move(text)](CardFrame const& frame) {
            frame.keep_note(video, text);
        });
        wish(wish::WorkEnded{job.label, target_of(job), ended.took, failed});
    };
    core::match(
        ended.outcome,
        [&](jobs::JobDone const& done) {
            auto const name = made_by(done);
            // Subtitle edits and translations are recorded as not made by a command.
            bool const by_command =
                card.as<card_kind::FfmpegCommand>() || card.as<card_kind::Transcription>();
            record(activity::Created{name, ended.took, by_command});
            tell(tr_args("Card.Created",
                         {path_parts::display(path_parts::parent(done.created).value_or("") / name)}),
                 false);
            undo_.record(job, done);
            become(batch_line::Created{name},
                   card_phase::Done{.output = done.created, .made = name, .note = done.note});
            // Ready cards that would write to the same path have to ask from now on, since they
            // were checked when the file was not there.
            follow_output(done.created, true);
            wish(wish::RefreshFolder{});
            // A batch writes other films' subtitles, too.
            bool const is_for_film = !batch || path_parts::same(job.inputs.front(), card.film->path());
            if (is_for_film && core::subtitles::transcript::subtitle_kind(done.created))
                wish(wish::ShowSubtitle{done.created, card.film});
            // Only the result of a single work is looked into further; the files of a batch are
            // not.
            if (!batch) look_after(card);
        },
        [&](jobs::JobFailed const& failed) {
            record(activity::Failed{failed.reason, error_lines_of(failed)});
            tell(tr_args("Card.Failed", {reason_of(job, failed.reason)}), true);
            become(batch_line::NotRun{failed.reason},
                   card_phase::Failed{failed.reason, error_lines_of(failed)});
            // Only a failure that brings ffmpeg's own account can be answered with a better
            // command. A single line of a batch is not retried, as its command is shared with the
            // other files.
            if (failed.ffmpeg && !batch) retry(card, *failed.ffmpeg);
        },
        [&](jobs::JobSkipped const& skipped) {
            // Shown on the card or its line only: neither the record nor the conversation hears of
            // a skipped work.
            become(batch_line::NotRun{skipped.reason}, card_phase::Failed{skipped.reason, {}});
        },
        [&](jobs::JobNotReplaced) {
            logger.info("chat: the output has come since the check, the user is asked");
            if (!batch) {
                // The mark is set before the card is made ready again, so that it is already known
                // there that a file stands in the way.
                std::get<card_kind::FfmpegCommand>(card.kind).checked->replaces = true;
                return make_ready(card);
            }
            // The plan is corrected as well as the line: start_line() reads the plan, and without
            // this mark it would refuse to replace the file even after the user agreed.
            std::get<jobs::batch::Runnable>(batch->plan[*job.line].state).replaces = true;
            batch->lines[*job.line] = batch_line::WouldReplace{};
        },
        [&](jobs::JobCancelled const& cancelled) { // the user knows
            // A work that was still waiting has no start in the record, so it gets no end there
            // either.
            if (cancelled.begun) record(activity::Cancelled{target_of(job)});
            become(batch_line::Cancelled{}, card_phase::Dismissed{cancelled.begun});
        });
}

// Other cards may have been checked before this file came, or went.
void Cards::follow_output(fs::path const& output, bool is_there) {
    for (auto& card : cards_) {
        auto* const ready = std::get_if<card_phase::Ready>(&card.phase);
        auto* const command = std::get_if<card_kind::FfmpegCommand>(&card.kind);
        // Only ready ffmpeg cards are touched. One that is working or done keeps what it has, and
        // paths are compared by same(), not letter by letter.
        if (!ready || !command || !path_parts::same(command->checked->command.output, output)) continue;
        command->checked->replaces = is_there;
        // When the file has gone, any question is cleared, the one about little room too. run()
        // puts that one again at the next click.
        ready->question = is_there ? std::optional(card_phase::Question::ReplaceFile) : std::nullopt;
    }
}

void Cards::cancel(CardId id) {
    auto* const card = at(id);
    if (!card) return;
    leave_preview(id);
    using namespace card_phase;
    core::match(
        card->phase, [&](Checking&) { card->phase = Dismissed{}; },
        [&](NobodyListens&) { card->phase = Dismissed{}; }, [&](Ready&) { card->phase = Dismissed{}; },
        [&](FetchingModel&) {
            // Fetching goes with a model that is still missing, and std::get relies on that. The
            // card falls back to the missing model and is not dismissed.
            auto const& model = std::get<card_kind::Transcription>(card->kind).model;
            logger.info("chat: the Whisper model download cancelled by the user");
            card->phase = ModelMissing{
                tr_args("Transcribe.ModelCancelled", {std::get<whisper::Missing>(model).model->name}), true};
        },
        [&](Working& working) { // what runs ends by itself, and says how
            // The phase is left alone here. The queue reports the end, and end() then sets the
            // phase through follow_jobs().
            logger.info("chat: action cancelled by the user");
            cancel_job(working.job.id);
        },
        [&](Batch& batch) {
            logger.info("chat: batch cancelled by the user");
            for (auto& line : std::views::reverse(batch.lines)) // what waits, before it could start
                cancel_line(line);
            // Once for all lines and after the loop, since end() writes to the same lines that the
            // loop goes through.
            follow_jobs();
        },
        [](auto&) {});
}

void Cards::cancel_job(jobs::JobId id) {
    queue_.cancel(id);
    follow_jobs();
}

// A line that is not queued is marked at once. A queued one is only cancelled in the queue and
// gets its mark from end(), so the caller has to follow the jobs afterwards. Lines that have ended
// stay as they are.
void Cards::cancel_line(BatchLineState& line) {
    core::match(
        line, [&](batch_line::Ready) { line = batch_line::Cancelled{}; },
        [&](batch_line::WouldReplace) { line = batch_line::Cancelled{}; },
        [&](batch_line::Working const& working) { queue_.cancel(working.job.id); }, [](auto const&) {});
}

// The model is asked for a better command, without waiting for the user. It still needs the click on Run.
void Cards::retry(ActionCard const& card, jobs::retry::RunFailure const& failure) {
    auto const* const command = card.as<card_kind::FfmpegCommand>();
    if (!command) return;
    auto const provider = services_.choices().provider;
    // Without a provider there is nobody to ask, so the limit is zero.
    std::uint8_t const most = provider ? provider->max_retries : std::uint8_t{0};
    // A card that came out of a retry carries its count on, along with the limit it began with. A
    // first card starts fresh: with max_retries at 3 that is 0 of 3.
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
            // ffmpeg's error lines are preferred, condensed into one text. The general text of the
            // failure stands in when there are none.
            auto const reason = core::match(
                failure, [](jobs::retry::RunRefused const& refused) { return refused.reason; },
                [](jobs::RunFailed const& failed) {
                    return failed.error_lines.empty()
                               ? failed.text
                               : std::string(jobs::retry::failure_text(failed.error_lines));
                });
            tell(RowKind::Note, tr_args("Chat.FfmpegError", {reason}));
            // Only queued here, with the card's id and the new count, so that the next attempt
            // goes on counting from there.
            retries_.push_back({card.id, again.text, again.attempts});
        });
}

} // namespace AiSelkwin::session
