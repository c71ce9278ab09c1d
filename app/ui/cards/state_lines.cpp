/*
 * Turns the phase of a card into lines of text, with a bar where work is in progress. show_state
 * visits the phase with a short-lived StateLines, which has an overload for each phase to choose
 * words and colours. The overloads mostly end in say or in announce, which also registers the text
 * as a notice. Each line takes its place from what is left of the Ui, so the order of the calls is
 * the order on screen. Nothing is remembered between frames: what a line says is read from the
 * card each time.
 */
#include "app/ui/cards/state_lines.h"

#include "app/session/card/texts.h"
#include "app/ui/look/progress_bar.h"
#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/base/extensions.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/run/expectation.h"
#include "core/i18n.h"
#include "core/net/client.h"
#include "core/providers/base_address.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <utility>

namespace AiSelkwin::ui::cards {

namespace {

namespace core = aiselkwin_core;
namespace estimate = core::jobs::estimate;
namespace kind = session::card_kind;
namespace phase = session::card_phase;
using core::i18n::tr;
using core::i18n::tr_args;
using core::media::MediaKind;
using core::media::extensions::kind_of_extension;
using session::ActionCard;
using session::card_texts::decimal_text;

// An unknown fraction gives an empty text, which callers test for or trim away. The clamp keeps a
// count that overshoots from showing more than the whole: 1.04 gives "100 %", 0.256 gives "26 %".
std::string percentage(std::optional<double> fraction) {
    return fraction ? fmt::format("{:.0f} %", std::clamp(*fraction, 0., 1.) * 100) : "";
}

std::string joined(std::vector<std::string> const& parts) {
    return fmt::to_string(fmt::join(parts, " · "));
}

// Rounds to whole seconds before wording, so 89.6 s is told as 90 s. The length must not be
// negative, because the rounded value is cast to an unsigned number.
std::string length_text(core::Duration length) {
    return estimate::work_time_text(
        core::seconds(static_cast<std::uint64_t>(std::llround(length.seconds()))));
}

// The visitor for the card's phase. The overloads are const and return nothing: all they do is
// take places in the Ui and draw there.
class StateLines {
public:
    StateLines(gui::Ui& ui, ActionCard const& card)
        : ui_(ui), card_(card), palette_(theme::palette_for(ui.context())) {}

    void operator()(phase::Checking const&) const {
        say(tr(card_.as<kind::Translation>() ? "Translate.Reading" : "Card.Checking"), palette_.ink_3);
    }

    void operator()(phase::FetchingModel const& fetching) const {
        constexpr std::uint64_t megabyte = 1'000'000;
        // This phase is expected only on a transcription card whose model is still Missing: the
        // result of as is used without a test, and std::get throws if the model is in another
        // state.
        auto const& model = *std::get<core::whisper::Missing>(card_.as<kind::Transcription>()->model).model;
        show_bar(fetching.fraction);
        // The size is rounded up to whole megabytes, so that a small model is never told as 0:
        // 147,951,465 bytes become 148, and a single byte becomes 1.
        say(tr_args("Transcribe.ModelDownloading",
                    {std::string(model.name), fmt::format("{:.0f}", fetching.fraction * 100),
                     std::to_string((model.size + megabyte - 1) / megabyte)}),
            palette_.ink_2);
    }

    void operator()(phase::ModelMissing const& missing) const {
        missing.stopped ? say(missing.reason, palette_.ink_3) : announce_refusal(missing.reason);
    }
    void operator()(phase::NobodyListens const& unheard) const { announce(unheard.reason, palette_.danger); }
    void operator()(phase::Refused const& refused) const { announce_refusal(refused.reason); }

    // First the question about the existing file or the notice that all is ready, then what
    // belongs to the kind of card. Consent and cost are also shown while the question is open, so
    // they are in view when it is answered.
    void operator()(phase::Ready const& ready) const {
        if (ready.question == phase::Question::ReplaceFile)
            announce(tr_args("Card.Exists", {card_.file_name}), palette_.danger);
        else
            tell_ready();
        if (auto const* const translation = card_.as<kind::Translation>()) show_consent(*translation);
        auto const* const command = card_.as<kind::FfmpegCommand>();
        if (!command) return;
        show_cost(*command->checked);
        // Both tests read the same value, so at most one of these warnings appears, and a start
        // that is neither Later nor Earlier adds no line.
        if (command->checked->start == session::CopiedStart::Later)
            say(tr("Card.PictureAtRisk"), palette_.danger);
        if (command->checked->start == session::CopiedStart::Earlier)
            say(tr("Card.BeginsEarlier"), palette_.danger);
    }

    void operator()(phase::Working const& working) const {
        // One copy of the state serves both the bar and the text, so they cannot disagree within a
        // frame. running points into this copy, which therefore has to stay alive until the end.
        auto const state = working.job.state();
        auto const* const running = std::get_if<core::jobs::job_state::Running>(&state);
        // Whatever is not Running is worded as queued, and no bar is drawn for it.
        if (!running) return say(tr("Card.Queued"), palette_.ink_3);
        show_bar(core::jobs::fraction_of(running->progress));
        // Without a known fraction the percentage in the text is empty, which can leave a space at
        // its edge.
        say(core::text::trim(running_text(running->progress)), palette_.ink_2);
    }

    // The file is announced at once, while facts, note and quality are optional and add their
    // lines when they are there. Both warnings taken from the facts wait for them, so they can
    // appear in a later frame than the first line.
    void operator()(phase::Done const& done) const {
        announce(tr_args("Card.Created", {done.made}), palette_.success);
        show_facts(done);
        if (done.facts && done.facts->picture_lost) say(tr("Card.PictureLost"), palette_.danger);
        // length_missed holds a length and not a flag. The line names the duration found in the
        // file first and this length second.
        if (done.facts && done.facts->length_missed)
            say(tr_args("Card.LengthMissed",
                        {length_text(done.facts->media.duration), length_text(*done.facts->length_missed)}),
                palette_.danger);
        if (done.reencode_unanswered) announce(std::string(tr("Card.ReencodeNoAnswer")), palette_.danger);
        if (done.note) say(*done.note, palette_.ink_2);
        if (done.quality) say(quality_text(*done.quality), palette_.ink_2);
    }

    void operator()(phase::Failed const& failed) const {
        // The error lines are preferred, as failure_text can word them. The bare reason is used
        // only when there are none.
        announce(failed.error_lines.empty()
                     ? tr_args("Card.Failed", {failed.reason})
                     : std::string(core::jobs::retry::failure_text(failed.error_lines)),
                 palette_.danger);
    }

    void operator()(phase::Dismissed const& dismissed) const {
        say(tr(dismissed.begun ? "Card.Stopped" : "Card.Dismissed"), palette_.ink_3);
    }

    void operator()(phase::Batch const& batch) const {
        auto const ready = std::ranges::count_if(batch.lines, [](auto const& line) {
            return std::holds_alternative<session::batch_line::Ready>(line);
        });
        // The notice is given only while at least one line can still be run.
        if (ready > 0) tell_ready();
        auto const all = std::to_string(batch.plan.size()), runnable = std::to_string(ready);
        if (batch.begun()) {
            // Only created files count as done. With five planned, three created and one cancelled
            // the summary says 5 and 3, so the second number need not reach the first.
            auto const done = std::ranges::count_if(batch.lines, [](auto const& line) {
                return std::holds_alternative<session::batch_line::Created>(line);
            });
            return say(tr_args("Batch.SummaryDone", {all, std::to_string(done)}), palette_.ink_2);
        }
        // The wording with a third number is chosen only when some file would be replaced.
        auto const replacing = batch.count_replacing();
        say(replacing == 0 ? tr_args("Batch.Summary", {all, runnable})
                           : tr_args("Batch.SummaryReplace", {all, runnable, std::to_string(replacing)}),
            palette_.ink_2);
    }

private:
    // An empty text takes no room at all. Callers rely on this: a quality check without findings
    // simply hands over an empty line.
    void say(std::string_view text, gui::Colour colour) const {
        if (!text.empty()) widgets::add_small_widget(ui_, text, colour);
    }

    // A line that those who do not see it are told of when it appears.
    void announce(std::string const& text, gui::Colour colour) const {
        // The wrap width is kept at 1 or more, even when the Ui has no width left.
        auto const shown = ui_.layout(text, gui::body(13), {.width = std::max(ui_.rest().width(), 1.f)});
        gui::Rect const place = ui_.place(shown.size());
        ui_.painter().text(place.corner(), shown, colour);
        ui_.sense(place, "outcome", gui::Senses::Nothing, {gui::Role::Notice, text});
    }
    // Its button says so to everybody else.
    void tell_ready() const {
        // The area is one unit high and is not requested through place, so the notice leaves the
        // lines that follow where they are.
        gui::Rect const place = gui::Rect::at(ui_.rest().corner(), {ui_.rest().width(), 1});
        ui_.sense(place, "ready", gui::Senses::Nothing,
                  {gui::Role::Notice, tr_args("Card.Ready", {card_.title})});
    }
    void announce_refusal(std::string const& reason) const {
        announce(tr_args("Card.Refused", {reason}), palette_.danger);
    }

    void show_bar(std::optional<double> fraction) const {
        constexpr float height = 8;
        // The fraction stays optional while it is narrowed to float, so the bar can tell unknown
        // progress from none.
        auto const shown = fraction ? std::optional(static_cast<float>(*fraction)) : std::nullopt;
        progress_bar::show(ui_, ui_.place({ui_.rest().width(), height}), card_.title, shown);
    }

    void show_cost(session::CheckedCommand const& checked) const {
        constexpr auto long_work = core::seconds(60);
        // A lack of room ends the method: how long the run would take is not told when the result
        // would not fit.
        if (auto const lack = checked.lack_of_room()) return say(*lack, palette_.danger);
        if (!checked.estimate) return;
        auto const& [size, time] = *checked.estimate;
        auto const time_text = estimate::work_time_text(time);
        // The text for an unknown size carries no time either. The time is then told only by the
        // warning below, and only from 60 seconds on: an estimate of 75 s without a size gives
        // both lines, one of 40 s just the first.
        say(size ? tr_args("Card.Estimate", {estimate::size_text(*size), time_text})
                 : std::string(tr("Card.EstimateSizeUnknown")),
            palette_.ink_2);
        if (time >= long_work) say(tr_args("Card.EstimateSlow", {time_text}), palette_.danger);
    }

    // Who will read the subtitles, before any of them is sent.
    void show_consent(kind::Translation const& translation) const {
        if (auto const& to = translation.provider) {
            auto const address =
                core::providers::catalog::base_url_for(*to->entry, to->local_server, to->server_address);
            // A missing address is turned into the same kind of error as one that cannot be
            // parsed, so a single test below covers both.
            auto const url =
                address ? core::net::Url::parse(*address) : std::unexpected(core::net::UrlError{});
            // Only an address that parses and is a loopback one gets the local wording. In every
            // doubtful case the user is told that the subtitles go to a remote service.
            bool const stays_here = url && core::net::client::is_loopback(*url);
            say(tr_args(stays_here ? "Translate.ConsentLocal" : "Translate.ConsentRemote",
                        {std::string(to->entry->name), to->model}),
                palette_.ink_2);
        }
        // The counts do not depend on the provider and are shown even when none is chosen.
        if (auto const& size = translation.size)
            say(tr_args("Translate.Counts", {std::to_string(size->cues), std::to_string(size->requests)}),
                palette_.ink_3);
    }

    // One wording for each kind of progress. The monostate is a job that has not reported anything
    // yet, so its text has an empty percentage.
    static std::string running_text(core::jobs::Progress const& progress) {
        auto const done = percentage(core::jobs::fraction_of(progress));
        return core::match(
            progress, [](std::monostate) { return tr_args("Card.Running", {""}); },
            [&](core::ffmpeg::run::ProgressUpdate const& update) {
                if (!update.eta) return tr_args("Card.Running", {done});
                // The dash belongs to the percentage and goes away with it, so the text never
                // begins with a separator.
                return (done.empty() ? "" : done + " — ") + core::ffmpeg::run::progress_text(*update.eta);
            },
            [&](core::jobs::TranscriptionProgress const& speech) {
                bool const extracting = speech.phase == core::jobs::TranscriptionPhase::Extracting;
                auto const step = tr(extracting ? "Transcribe.Extracting" : "Transcribe.Recognising");
                return tr_args("Card.RunningPhase", {std::string(step), done});
            },
            [](core::jobs::TranslationProgress const& translation) {
                // While the model thinks and nothing is translated yet, a count of 0 would tell
                // nothing and is left out. With 3 of 12 done the same flag gives the text with
                // both numbers.
                if (translation.thinking && translation.done == 0)
                    return std::string(tr("Translate.Thinking"));
                return tr_args(translation.thinking ? "Translate.ThinkingProgress" : "Translate.Progress",
                               {std::to_string(translation.done), std::to_string(translation.total)});
            });
    }

    // While they are found out one after the other, they have all the room that they will need: the buttons under
    // them must not move away from a pointer.
    void show_facts(phase::Done const& done) const {
        auto const style = gui::body(13);
        gui::Wrap const wrap{.width = std::max(ui_.rest().width(), 1.f)};
        auto const known = done.facts ? facts_text(done.output, done.facts->media, done.loudness) : "";
        auto const text = ui_.layout(known, style, wrap);
        gui::Size size = text.size();
        // The height is that of the full text, guessed from the film's figures until the file's
        // own are known, so the card must have a film here. The larger height wins, in case the
        // known text already wraps onto more lines than the guess.
        if (done.probe.under_way()) {
            auto const& likely = done.facts ? done.facts->media : card_.film->media;
            // These figures are only measured and never drawn. The two that facts_text reads are
            // set, the others stay empty.
            constexpr core::ffmpeg::detect::LoudnessFigures usual{
                .integrated = -23, .range = {}, .true_peak = -10, .mean_volume = {}, .max_volume = {}};
            auto const all = facts_text(done.output, likely, usual);
            size.height = std::max(size.height, ui_.layout(all, style, wrap).height());
        } else if (known.empty()) {
            // With no probe running and nothing found, not even an empty line is taken.
            return;
        }
        gui::Rect const place = ui_.place(size);
        ui_.painter().text(place.corner(), text, palette_.ink_2);
    }

    // "00:00:02 · 1920x1080 · with sound · -23.0 LUFS · -1.2 dBTP"
    static std::string facts_text(std::filesystem::path const& output,
                                  core::ffmpeg::probe::MediaInfo const& media,
                                  std::optional<core::ffmpeg::detect::LoudnessFigures> const& loudness) {
        std::vector<std::string> parts;
        // A duration of zero means that the length is not known, and the part is dropped.
        if (!media.duration.is_zero())
            parts.push_back(core::media::timecode::format_hms(
                static_cast<std::uint64_t>(std::llround(media.duration.seconds()))));
        bool const has_sound = !media.audio_tracks.empty();
        // Judged by the extension of the output. For a sound file neither the picture nor the
        // presence of sound is mentioned, but a missing sound track is named for every kind of
        // file.
        bool const is_sound = kind_of_extension(output) == MediaKind::Audio;
        if (auto picture = picture_text(media); !is_sound && !picture.empty())
            parts.push_back(std::move(picture));
        if (!has_sound)
            parts.emplace_back(tr("Card.NoSound"));
        else if (!is_sound)
            parts.emplace_back(tr("Card.WithSound"));
        // Figures without a sound track are ignored. When they are used, integrated and true_peak
        // are read without a test, so whoever passes loudness must have set both.
        if (has_sound && loudness) {
            parts.push_back(tr_args("Card.Lufs", {decimal_text(*loudness->integrated)}));
            parts.push_back(tr_args("Card.TruePeak", {decimal_text(*loudness->true_peak)}));
        }
        return joined(parts);
    }

    static std::string picture_text(core::ffmpeg::probe::MediaInfo const& media) {
        // Without a resolution there are two cases: a codec shows that there is a picture of
        // unknown size, about which nothing is said, and no codec means that there is no picture.
        if (!media.resolution) return media.video_codec ? "" : std::string(tr("Card.NoPicture"));
        return core::ffmpeg::probe::shown_resolution(media).value_or("");
    }

    static std::string quality_text(core::subtitles::transcript::SubtitleQa const& found) {
        std::vector<std::string> parts;
        // Only the first entry spells out std::pair, the others take their type from it. Checks
        // that found nothing are skipped, so a clean result gives an empty text.
        for (auto const& [key, count] : {std::pair("Subtitle.QaLongLines", found.long_lines),
                                         {"Subtitle.QaManyLines", found.many_lines},
                                         {"Subtitle.QaFast", found.fast},
                                         {"Subtitle.QaOverlaps", found.overlaps},
                                         {"Subtitle.QaShort", found.too_short}})
            if (count > 0) parts.push_back(tr_args(key, {std::to_string(count)}));
        return joined(parts);
    }

    // All three are references, so the object must not outlive the call that shows the card.
    gui::Ui& ui_;
    ActionCard const& card_;
    theme::ThemePalette const& palette_;
};

} // namespace

void show_state(gui::Ui& ui, ActionCard const& card) {
    // std::visit needs an overload for every alternative, so a new phase does not compile until
    // StateLines can show it.
    std::visit(StateLines(ui, card), card.phase);
}

} // namespace AiSelkwin::ui::cards
