// What follows a result: it is looked at, compared with its source's facts, and perhaps made again. Previews,
// which are results of a kind, stand here too.

#include "app/session/cards.h"
#include "app/session/cards/reencode.h"
#include "app/session/cards/result.h"
#include "core/base/extensions.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/ffmpeg/reading.h"
#include "core/i18n.h"
#include "core/jobs/preview.h"
#include "core/subtitles/transcript.h"

#include <algorithm>
#include <memory>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace fs = std::filesystem;
namespace jobs = core::jobs;
namespace path_parts = core::path_parts;
using core::media::MediaKind;
using core::media::extensions::kind_of_extension;

constexpr core::log::Logger logger{"AiSelkwin::ui::action_card"};
constexpr auto between_looks = std::chrono::seconds(5);
constexpr auto time_for_name = std::chrono::seconds(5);

} // namespace

// The card must already be in its Done phase, or std::get throws. Up to three errands start here:
// a look at the file, a readability check for subtitles and a probe for video or audio. Their
// answers find the card again by its id instead of keeping a reference to it.
void Cards::look_after(ActionCard& card) {
    auto& done = std::get<card_phase::Done>(card.phase);
    look_at_result(card.id);
    if (core::subtitles::transcript::subtitle_kind(done.output))
        done.reading = Errand(
            looking_, "slk-subtitle-qa",
            [file = done.output](core::CancelToken const&) { return card_result::check_readability(file); },
            [this,
             id = card.id](std::optional<std::optional<core::subtitles::transcript::SubtitleQa>> found) {
                // The outer optional is empty when the errand brought no answer, the inner one
                // when the check had nothing to tell. Both end as no quality.
                std::get<card_phase::Done>(at(id)->phase).quality = found.value_or(std::nullopt);
            });

    auto const* const command = card.as<card_kind::FfmpegCommand>();
    auto const kind = kind_of_extension(done.output);
    // Only a single video or audio file made by an FFmpeg command is probed; for other results the
    // work ends here.
    if (!command || command->checked->command.output_kind != core::ffmpeg::gate::OutputKind::Single ||
        (kind != MediaKind::Video && kind != MediaKind::Audio))
        return;
    auto const asked = card_result::asked_length(*command, card.film->media);
    auto const made = core::ffmpeg::reading::made_streams(
        core::ffmpeg::gate::pair_output_options(command->checked->command.output_options));
    // A picture is missed only if the output is a video by its extension and the command's options
    // make a picture stream that holds film. An .mp3 made from a film is thus not reported as
    // having lost its picture.
    bool const picture_expected =
        kind == MediaKind::Video && std::ranges::any_of(made, [](core::ffmpeg::flow::Stream const& stream) {
            return stream.kind == core::ffmpeg::flow::Kind::Picture && stream.holds_film();
        });
    using Loudness = std::optional<core::ffmpeg::detect::LoudnessFigures>;
    // Answers in two steps: the facts are sent as soon as they are read, and the loudness, which
    // is measured after them, comes as the final result.
    done.probe = Errand::reporting<card_phase::OutputFacts>(
        looking_, "slk-output-probe",
        [output = done.output, film = card.film, picture_expected, asked](
            core::CancelToken const& token, core::Sender<card_phase::OutputFacts> const& facts) -> Loudness {
            auto found = card_result::read_facts(output, film, picture_expected, token);
            if (!found) return std::nullopt;
            found->length_missed = card_result::missed_length(found->media, film->media, asked);
            // Has to be read before the next line moves the facts away.
            bool const has_sound = !found->media.audio_tracks.empty();
            facts.send(*std::move(found));
            return has_sound ? card_result::measure_loudness(output, film, token) : std::nullopt;
        },
        [this, id = card.id](card_phase::OutputFacts facts) {
            if (facts.picture_lost)
                logger.info("chat: the card's output has no picture although its source has one");
            if (facts.length_missed)
                logger.info("chat: the card's output is {:.3f} s long, not {:.3f} s",
                            facts.media.duration.seconds(), facts.length_missed->seconds());
            std::get<card_phase::Done>(at(id)->phase).facts = std::move(facts);
        },
        [this, id = card.id](std::optional<Loudness> loudness) {
            std::get<card_phase::Done>(at(id)->phase).loudness = loudness.value_or(std::nullopt);
        });
}

void Cards::look_at_result(CardId id) {
    auto* const card = at(id);
    auto* const done = card ? std::get_if<card_phase::Done>(&card->phase) : nullptr;
    auto const now = std::chrono::steady_clock::now();
    // Calls may come as often as they like: one look runs at a time, and looks start at least five
    // seconds apart. After a look at 10 s, a call at 13 s does nothing and one at 15 s looks
    // again.
    if (!done || done->look.under_way() || now - done->looked < between_looks) return;
    done->looked = now;
    done->look = Errand(
        looking_, "slk-result-check",
        [output = done->output](core::CancelToken const&) { return card_result::look_at(output); },
        [this, id](std::optional<card_result::Look> found) {
            auto& looked_at = std::get<card_phase::Done>(at(id)->phase);
            // Without an answer the card keeps what the last look found.
            if (!found) return;
            looked_at.is_there = found->is_there;
            // Replaced only by a new find, so a look that finds no first file leaves the earlier
            // one standing.
            if (found->first_of_series) looked_at.first_of_series = std::move(found->first_of_series);
        });
}

void Cards::reencode(CardId id) {
    auto* const card = at(id);
    if (!card || !card->offers_reencode()) return;
    auto& done = std::get<card_phase::Done>(card->phase);
    // The name is still being sought, so asking again must not start a second search and add a
    // second card.
    if (done.name.under_way()) return;
    done.reencode_unanswered = false;
    auto const folder = path_parts::parent(done.output).value_or("");
    done.name = Errand(
        looking_, "slk-reencode-name",
        [folder, name = reencoded_name(card->file_name)](core::CancelToken const& token) {
            return card_result::free_name(folder, name, time_for_name, token);
        },
        [this, id, folder](std::optional<std::optional<std::string>> name) {
            auto& source = *at(id);
            auto& made = std::get<card_phase::Done>(source.phase);
            // No answer from the errand and no name within the time limit are treated alike: the
            // card is marked as unanswered and `reencoded` stays as it was.
            if (!name || !*name) {
                logger.warn("chat: the folder of the re-encode does not answer");
                made.reencode_unanswered = true;
                return;
            }
            // Marked before the new card is added, so that neither reference is used once
            // add_reencode has run.
            made.reencoded = true;
            add_reencode(source, folder / **name);
        });
}

void Cards::preview(CardId id) {
    auto* const card = at(id);
    auto* const ready = card ? std::get_if<card_phase::Ready>(&card->phase) : nullptr;
    auto const* const command = card ? card->as<card_kind::FfmpegCommand>() : nullptr;
    if (!ready || !command) return;
    ready->no_preview.reset();
    // A preview is made only while the card's own film is the open one. Otherwise the card gets
    // the reason and no errand starts.
    if (!core::player::same_film(card->film.get(), film_.get())) {
        ready->no_preview = std::string(core::i18n::tr("Card.VideoChanged"));
        return;
    }
    logger.info("chat: five-second preview asked for");
    using Outcome = std::expected<jobs::preview::Preview, std::string>;
    ready->preview = Errand(
        making_, "slk-preview",
        [command = command->checked->command, ffmpeg = card->film->ffmpeg.ffmpeg](
            core::CancelToken const& token) { return jobs::preview::make_preview(command, ffmpeg, token); },
        [this, id](std::optional<Outcome> made) {
            auto& asking = std::get<card_phase::Ready>(at(id)->phase);
            if (made && *made) {
                logger.info("chat: five-second preview ready");
                // Remembers whose preview is showing, which leave_preview compares with before it
                // takes the preview away.
                previewed_ = id;
                return wish(
                    wish::ShowPreview{std::make_shared<jobs::preview::Preview const>(**std::move(made))});
            }
            logger.info("chat: five-second preview failed");
            // A preview that could not be made brings its own error; the fixed text is for an
            // errand that ended without one.
            asking.no_preview = made ? made->error() : "the preview's thread ended without an answer";
        });
}

void Cards::leave_preview(CardId id) {
    // Another card's id changes nothing. As the id is cleared before the wish, a second call for
    // the same card sends no second wish.
    if (previewed_ != id) return;
    previewed_.reset();
    wish(wish::LeavePreview{});
}

} // namespace AiSelkwin::session
