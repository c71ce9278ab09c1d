/*
 * Checks a proposed piece of work against the loaded film before the user may run it, blocking on
 * the disk and on ffmpeg and ffprobe. A single ffmpeg command goes through the policy and the
 * fitting rules; if it passes, the answer also tells its estimate, the free room and where a
 * copied picture starts. Joined files are probed first and built into one command, which then
 * takes that same path. Speech and subtitles have shorter checks of their own. The last function
 * drafts a card and runs the matching checks without showing it, returning notes as text and
 * refusals as errors.
 */
#include "app/session/cards/check.h"

#include "app/session/card/texts.h"
#include "app/session/cards/draft.h"
#include "app/session/turn.h"
#include "core/base/extensions.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/hw.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/seeking.h"
#include "core/i18n.h"
#include "core/jobs/fitting.h"
#include "core/jobs/policy.h"
#include "core/safety.h"
#include "core/subtitles/ops.h"
#include "core/subtitles/translate.h"
#include "core/whisper/transcriber.h"

#include <algorithm>
#include <chrono>
#include <fmt/format.h>
#include <string_view>

namespace AiSelkwin::session::card_check {

namespace {

namespace fs = std::filesystem;
namespace assemble = core::ffmpeg::assemble;
namespace estimate = core::jobs::estimate;
namespace hw = core::ffmpeg::hw;
namespace path_parts = core::path_parts;
namespace probe = core::ffmpeg::probe;
namespace reading = core::ffmpeg::reading;
using core::Duration;
using core::ffmpeg::gate::PreparedCommand;
using core::i18n::tr;
using core::i18n::tr_args;

// The pause in estimate_with_hardware between two looks at the cached encoders.
constexpr auto between_looks = std::chrono::milliseconds(100);

bool is_video(fs::path const& path) {
    return core::media::extensions::kind_of_extension(path) == core::media::MediaKind::Video;
}

// Only a seek of the input finds the key frame before, and only where the source's container tells of them.
CopiedStart copied_start(PreparedCommand const& command, probe::MediaInfo const& source) {
    // The options are paired first, so that the use of each stream is judged from an option
    // together with its value.
    auto const used = reading::used_streams(core::ffmpeg::gate::pair_output_options(command.output_options));
    // Both names must have a video extension, and the probe must have found a codec or a
    // resolution. A sound-only result therefore never gets a warning about its first picture.
    bool const copies_picture = used.video == reading::Use::Copied && is_video(command.input) &&
                                is_video(command.output) && (source.video_codec || source.resolution);
    // A stretch that starts at zero needs no key frame before it, so copying begins where it was
    // asked to.
    if (!copies_picture || reading::stretch(command).start.is_zero()) return CopiedStart::AsAskedFor;
    // With -ss among the output options the cut happens after reading, so a copied picture can
    // only begin at a later key frame.
    bool const output_seeks = std::ranges::count(command.output_options, "-ss") > 0;
    bool const lands_behind = !core::ffmpeg::lead_in(command.input, core::seconds(1)).is_zero();
    if (output_seeks || lands_behind) return CopiedStart::Later;
    // What is left is a seek of the input that lands on an earlier key frame. Whether the extra
    // pictures show depends on the output format: one that hides the lead-in appears to start as
    // asked.
    return command.format.hides_lead_in ? CopiedStart::AsAskedFor : CopiedStart::Earlier;
}

// Shared by the first check and by the repeat after the hardware probe, so the two estimates
// differ only in the encoders passed as fast.
std::optional<estimate::Estimate> estimated(PreparedCommand const& command, std::optional<Duration> length,
                                            probe::MediaInfo const& source,
                                            hw::HardwareEncoders const& fast) {
    // A start at or behind the end leaves nothing to estimate: with 60 s of film, a start of 60 s
    // gives none, while 59 s still does.
    if (source.duration <= reading::stretch(command).start) return std::nullopt; // also when it is not known
    return estimate::estimate_action(
        command, {source.duration, source.size, source.bitrate, source.audio_tracks.size()},
        estimate::speed_class(command, fast), length);
}

CommandAnswer approved(core::chat::policy::Runnable found, std::optional<Duration> length, Film const& film,
                       Means const& means) {
    auto const& ffmpeg = film->ffmpeg.ffmpeg;
    auto const catalog = means.catalogs->of(ffmpeg);
    // Only the command is moved out of found, so replaces can still be read. From here on the
    // command must be taken from checked.
    CheckedCommand checked{.command = std::move(found.command), .replaces = found.replaces};
    checked.start = copied_start(checked.command, film->media);
    auto const fast = hw::cached_encoders(ffmpeg, catalog->encoders);
    // Without a cached answer the estimate assumes that no hardware encoder works;
    // encoders_unknown below tells the caller whether asking again is worthwhile.
    checked.estimate = estimated(checked.command, length, film->media, fast.value_or(hw::HardwareEncoders()));
    // Room is measured in the output's folder, since the output itself need not exist yet.
    if (auto const folder = path_parts::parent(checked.command.output))
        checked.free_room = means.free_room(*folder);
    // A probe pays off only if nothing is cached, the picture is really encoded, there is an
    // estimate to improve and some hardware is still untried. Copied video never asks for one.
    bool const unknown = !fast && !reading::copies_video(checked.command.output_options) &&
                         checked.estimate && hw::has_unprobed_hardware(ffmpeg, catalog->encoders);
    // The command stays empty here; check_command puts it in for every outcome alike.
    return {.command = {}, .outcome = std::move(checked), .encoders_unknown = unknown};
}

// As a command that runs beside the loaded video names it; none for a name that leads elsewhere.
std::optional<std::string> name_beside(fs::path const& file, fs::path const& video) {
    // For a video /films/a.mp4, the file /films/b.mp4 becomes "b.mp4" and /films/more/c.mp4
    // becomes "more/c.mp4".
    auto const folder = path_parts::parent(video).value_or("");
    std::error_code error;
    // The paths are tried as given, then with symbolic links resolved, so a folder reached through
    // a link still matches. When canonical fails it returns an empty path, which the loop skips
    // instead of throwing.
    for (auto const& [path, base] :
         {std::pair(file, folder), std::pair(fs::canonical(file, error), fs::canonical(folder, error))})
        if (!path.empty() && path_parts::is_inside(path, base)) return path.lexically_relative(base).native();
    return std::nullopt;
}

// Each file is read once, also when it is joined with itself.
class Inputs {
public:
    // The film and the cancel token are held by reference and must outlive this object.
    Inputs(Film const& film, core::ffmpeg::catalog::Catalog const& catalog, bool fades,
           core::CancelToken const& cancel)
        : film_(film), can_mend_hdr_(catalog.has_filter("zscale") && catalog.has_filter("tonemap")),
          fades_(fades), cancel_(cancel) {}

    // The position counts from 1 and serves only the error texts, so that the user can tell which
    // of the files is meant.
    std::expected<assemble::AssembleInput, std::string> read(fs::path const& file, std::size_t position) {
        // Only files that were read successfully are kept here. The caller gets a copy, so later
        // growth of the list can't disturb it.
        for (auto const& [earlier, input] : read_)
            if (core::safety::same_path(earlier, file)) return input;
        auto const& ffprobe = film_->ffmpeg.ffprobe;
        auto const info = probe::probe_with_program(ffprobe, file, cancel_);
        // This comes before the look at info: a probe that was cut short by cancelling must not be
        // reported as an unreadable file.
        core::throw_if_cancelled(cancel_);
        if (!info) return std::unexpected(tr_args("Card.AssembleProbeFailed", {std::to_string(position)}));
        auto input = assemble::input_of(*info);
        // A second ffprobe run, made only when a fade has to be placed by the length of the
        // picture.
        if (fades_) input.picture_length = probe::probe_duration(ffprobe, file);
        auto name = name_beside(file, film_->path());
        if (!name)
            return std::unexpected(card_texts::assemble_problem_text(assemble::UnusableName{position}));
        input.name = *std::move(name);
        input.is_loaded = core::safety::same_path(file, film_->path());
        // The mark for HDR stays only if this ffmpeg has both zscale and tonemap; with one of them
        // missing the input is treated like any other.
        input.is_hdr &= can_mend_hdr_;
        return read_.emplace_back(file, std::move(input)).second;
    }

private:
    Film const& film_;
    bool can_mend_hdr_;
    bool fades_;
    core::CancelToken const& cancel_;
    std::vector<std::pair<fs::path, assemble::AssembleInput>> read_;
};

// An empty result is how build_command learns that the files are joined one after another and not
// laid over each other.
std::optional<assemble::PipSettings> corner_of(core::chat::Assemble const& action) {
    if (action.mode != core::chat::AssembleMode::Pip) return std::nullopt;
    return assemble::PipSettings{
        .audio = action.audio, .position = action.position, .size_percent = action.size_percent};
}

std::string title_of(core::chat::Assemble const& action, Duration length) {
    // A description of nothing but blanks counts as none, and the title is then made from the
    // mode, the number of files and the length.
    auto const own = action.description ? core::text::trim(*action.description) : "";
    if (!own.empty()) return std::string(own);
    auto const time = core::media::timecode::format_hms(length.whole_seconds());
    if (action.mode == core::chat::AssembleMode::Pip) return tr_args("Card.AssemblePipTitle", {time});
    return tr_args("Card.AssembleConcatTitle", {std::to_string(action.inputs.size()), time});
}

// A locked keyring is asked once the user has clicked Run: it may have the key.
bool may_have_key(core::secrets::KeyStore const* keys, std::string_view provider) {
    // No store means no key. A store that can't be read counts as a possible key, and one that was
    // read decides by what it found.
    if (!keys) return false;
    auto const key = keys->get_key(provider);
    return !key || *key;
}

// The name may be wrong, or another card may be about to make the file.
std::string missing_inputs(PreparedCommand const& command) {
    // These lines are notes and not a refusal. A file that can't be looked at is listed too, since
    // exists then returns false. Inputs that aren't files are passed over.
    std::string missing;
    std::error_code error;
    for (auto const& extra : command.extra_inputs)
        if (auto const* const file = std::get_if<core::ffmpeg::gate::InputFile>(&extra.source);
            file && !fs::exists(file->path, error))
            missing += fmt::format("\nIt can't run yet: there is no \"{}\" so far.",
                                   path_parts::display(file->path.filename()));
    return missing;
}

// For an output outside the folders that are allowed the user may still choose one. A batch goes on without the files that
// it can't take.
std::expected<std::string, std::string> foreseen(CommandAnswer const& answer) {
    // A refusal for an outside folder falls through the other cases, as it is neither a checked
    // command nor a batch, and ends as an empty note.
    if (auto const* const refused = std::get_if<card_phase::Refused>(&answer.outcome);
        refused && !refused->outside_folders)
        return std::unexpected(refused->reason);
    if (auto const* const checked = std::get_if<CheckedCommand>(&answer.outcome))
        return missing_inputs(checked->command);
    auto const* const batch = std::get_if<core::jobs::batch::BatchPlan>(&answer.outcome);
    std::string left_out;
    // Without a batch this goes over an empty plan, so left_out stays empty.
    for (auto const& line : batch ? *batch : core::jobs::batch::BatchPlan())
        if (auto const* const refused = std::get_if<core::jobs::Refused>(&line.state))
            left_out += fmt::format("\nNot for {}: {}", line.entry, refused->reason);
    // When no file of the batch can run, the collected reasons become the error; a single runnable
    // file is enough to keep them as notes.
    if (batch && std::ranges::none_of(*batch, &core::jobs::batch::BatchLine::runnable))
        return std::unexpected(left_out);
    return left_out;
}

} // namespace

CommandAnswer check_command(core::jobs::ProposedCommand const& proposed, Film const& film,
                            Means const& means) {
    auto const& ffmpeg = film->ffmpeg.ffmpeg;
    // All later steps use this adjusted command and not the proposed one, and it is also what the
    // answer hands back.
    auto command = core::jobs::fitting::begun_in_time(proposed, film->media, ffmpeg);
    auto found = core::chat::policy::check_ffmpeg_action(command, film->path(), *means.catalogs->of(ffmpeg));
    auto answer = core::match(
        std::move(found),
        [&](core::chat::policy::Runnable&& runnable) {
            // The policy has let the command through, but it may still not suit this film. The
            // false says that choosing another folder would not help.
            if (auto reason = core::jobs::fitting::refusal(runnable.command, film->media))
                return CommandAnswer{.command = {},
                                     .outcome = card_phase::Refused{*std::move(reason), false}};
            return approved(std::move(runnable), command.length, film, means);
        },
        [](core::jobs::batch::BatchPlan&& plan) {
            return CommandAnswer{.command = {}, .outcome = std::move(plan)};
        },
        [](core::jobs::Refused&& refused) {
            return CommandAnswer{.command = {},
                                 .outcome =
                                     card_phase::Refused{std::move(refused.reason), refused.output_outside}};
        });
    // The command is moved last, because the lambda above reads its length by reference.
    answer.command = std::move(command);
    return answer;
}

std::expected<AssemblyAnswer, std::string> check_assembly(core::jobs::CheckedAssemble const& files,
                                                          Film const& film, Means const& means,
                                                          core::CancelToken const& cancel) {
    auto const& action = files.action;
    auto const encoders = assemble::default_encoders(files.output);
    // Picture lengths are needed for fades only: files joined in a row, a transition above zero
    // and an output that holds video. A picture in a corner skips the extra probing.
    bool const fades = action.transition_ms > 0 && action.mode == core::chat::AssembleMode::Concat &&
                       encoders && encoders->has_video;
    Inputs read(film, *means.catalogs->of(film->ffmpeg.ffmpeg), fades, cancel);
    std::vector<assemble::AssembleInput> inputs;
    std::vector<Duration> lengths;
    for (auto const& file : files.inputs) {
        // The first file that can't be used ends the check with its text. The size plus one gives
        // positions 1, 2, 3 as the list grows.
        auto input = TRY(read.read(file, inputs.size() + 1));
        // Taken before the input is moved away. One length is added per file, in the files' order,
        // and Cards::take_assembly relies on that.
        lengths.push_back(input.length());
        inputs.push_back(std::move(input));
    }
    auto const transition =
        action.transition_ms > 0 ? std::optional(core::milliseconds(action.transition_ms)) : std::nullopt;
    auto built = assemble::build_command(corner_of(action), inputs, files.output, transition);
    if (!built) return std::unexpected(card_texts::assemble_problem_text(built.error()));

    // The built command is dressed as a proposed one, so that it meets the same policy, estimate
    // and room checks as a command written by hand. Its length is the planned duration of the
    // whole result.
    core::jobs::ProposedCommand command{.action = {.arguments = std::move(built->command),
                                                   .input = {},
                                                   .output = action.output,
                                                   .batch = {},
                                                   .description = title_of(action, built->duration)},
                                        .output = files.output,
                                        .kept = {},
                                        .length = built->duration};
    return AssemblyAnswer{std::move(lengths), check_command(command, film, means)};
}

std::optional<estimate::Estimate> estimate_with_hardware(CheckedCommand const& checked,
                                                         std::optional<Duration> length, Film const& film,
                                                         Means const& means,
                                                         core::CancelToken const& cancel) {
    auto const& ffmpeg = film->ffmpeg.ffmpeg;
    auto const catalog = means.catalogs->of(ffmpeg);
    hw::probe_hardware_encoders(ffmpeg, catalog->encoders);
    auto fast = hw::cached_encoders(ffmpeg, catalog->encoders);
    // The cache may still be empty although our own call has returned. The loop ends once an
    // answer is cached or no untried hardware is left; in the latter case the estimate falls back
    // to no hardware encoders.
    while (!fast && hw::has_unprobed_hardware(ffmpeg, catalog->encoders)) { // another card's probe runs
        core::sleep_for(between_looks, cancel);
        fast = hw::cached_encoders(ffmpeg, catalog->encoders);
    }
    return estimated(checked.command, length, film->media, fast.value_or(hw::HardwareEncoders()));
}

SpeechAnswer check_speech(core::whisper::WhisperModel const& model, Choices const& choices,
                          core::secrets::KeyStore const* keys, Film const& film, Means const& means) {
    // The answer keeps a pointer to the model, which must outlive it. Without a models folder this
    // value stays, with an empty path.
    SpeechAnswer answer{.model = core::whisper::Missing{&model, {}}};
    if (auto const folder = core::whisper::models_dir(choices.speech.folder)) {
        answer.model = core::whisper::installed_model(model, *folder);
        // It takes a models folder and an ffmpeg with the whisper filter. The model itself may
        // still be missing, which the caller solves with a download.
        answer.on_this_machine = means.catalogs->of(film->ffmpeg.ffmpeg)->has_filter("whisper");
    }
    if (answer.on_this_machine) return answer;
    // Reached only when this machine can't do it. If why_nobody stays empty, the chosen service
    // can be asked.
    if (!choices.transcriber)
        answer.why_nobody = tr("Transcribe.NobodyListens");
    else if (!may_have_key(keys, choices.transcriber->provider->id))
        answer.why_nobody =
            core::i18n::tr_args("Transcribe.ServiceNeedsKey", {choices.transcriber->provider->name});
    return answer;
}

std::optional<std::string> speech_refusal(card_kind::Transcription const& speech, Film const& film) {
    // Sound is looked at first: without an audio track the language makes no difference.
    if (film->media.audio_tracks.empty()) return std::string(tr("Card.NoSound"));
    auto const known = core::whisper::check_language(speech.language);
    return known ? std::nullopt : std::optional(core::whisper::text_of(known.error()));
}

std::expected<card_kind::Translation::Size, std::string> read_subtitles(fs::path const& file) {
    auto const read = core::subtitles::ops::load(file);
    if (!read) return std::unexpected(std::string(tr("Translate.ReadFailed")));
    auto const& all = read->document.cues;
    auto const cues = core::subtitles::translate::translatable_cues(all);
    // An empty file and one whose cues are all left out of translation get different texts.
    if (cues.empty())
        return std::unexpected(std::string(tr(all.empty() ? "Translate.NoCues" : "Translate.OnlyComments")));
    // The number of cues, and the number of batches they are split into for translating.
    return card_kind::Translation::Size{cues.size(), core::subtitles::translate::plan_batches(cues).size()};
}

std::expected<std::string, std::string> foresee(core::chat::parser::AcceptedAction const& action,
                                                Film const& film, Choices const& choices, Keys const& keys,
                                                Means const& means, core::CancelToken const& cancel) {
    using Answer = std::expected<std::string, std::string>;
    // A draft that fails already carries its reason, which is returned as the error.
    auto const card = TRY(draft_card(action, film, choices, keys));
    return core::match(
        card.kind,
        [&](card_kind::FfmpegCommand const& command) -> Answer {
            // A card holds either a ready command or an assembly whose command must be built
            // first, hence the unchecked access to the assembly below.
            if (command.proposed) return foreseen(check_command(*command.proposed, film, means));
            auto const assembled = TRY(check_assembly(command.assembly->files, film, means, cancel));
            return foreseen(assembled.check);
        },
        [&](card_kind::Transcription const& speech) -> Answer {
            if (auto refusal = speech_refusal(speech, film)) return std::unexpected(*std::move(refusal));
            auto const& model = *core::match(speech.model, [](auto const& status) { return status.model; });
            auto const who = check_speech(model, choices, keys.get(), film, means);
            // Nobody listening is only a note: the card would still appear, and the user can
            // change the settings.
            return who.why_nobody ? "\nIts card says: " + *who.why_nobody : "";
        },
        [](card_kind::Translation const& translation) -> Answer {
            // Only the error matters here; the size is counted again once there is a card.
            TRY(read_subtitles(translation.request.input));
            return "";
        },
        [](card_kind::SubtitleEdit const&) -> Answer { return ""; });
}

} // namespace AiSelkwin::session::card_check
