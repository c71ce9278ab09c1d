/*
 * Moves the cards on once a frame and passes on what they have to say. take_in settles first which
 * film is watched, then runs the clicks that waited for it, and then collects the answers of
 * errands, the progress of jobs and the news of undone works. Whatever this yields for the
 * conversation or the application is queued in told_ as functions, since a CardFrame is lent for
 * one frame only, and report hands them over at the end. The other functions find cards, describe
 * their results to the model and end their work.
 */
#include "app/session/cards.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/thread.h"
#include "core/base/timecode.h"
#include "core/jobs/estimate.h"

#include <algorithm>
#include <fmt/ranges.h>
#include <span>
#include <utility>

namespace AiSelkwin::session {

namespace {

namespace fs = std::filesystem;
namespace path_parts = core::path_parts;

constexpr core::log::Logger logger{"AiSelkwin::ui::action_card"};

using core::media::timecode::format_hms_millis;

// "duration 00:01:02.000, picture 1920x1080, sound (1 audio track(s)), 12.5 MB", for the model.
std::string told(core::ffmpeg::probe::MediaInfo const& media) {
    // A duration of zero stands for one that is not known.
    std::string const duration = media.duration.is_zero() ? "unknown" : format_hms_millis(media.duration);
    auto const resolution = core::ffmpeg::probe::shown_resolution(media);
    // A codec without a resolution still proves a picture, which is then told as "of unknown
    // size".
    std::string const picture = !resolution && !media.video_codec
                                    ? "no picture"
                                    : "picture " + resolution.value_or("of unknown size");
    std::string const sound = media.audio_tracks.empty()
                                  ? "no sound"
                                  : fmt::format("sound ({} audio track(s))", media.audio_tracks.size());
    auto const size = media.size ? ", " + core::jobs::estimate::size_text(*media.size) : "";
    return fmt::format("duration {}, {}, {}{}", duration, picture, sound, size);
}

// Where each of the joined films begins in the result: people ask for titles next.
std::string told_parts(ActionCard const& card) {
    auto const* const command = card.as<card_kind::FfmpegCommand>();
    if (!command || !command->assembly || command->assembly->in_a_corner()) return "";
    auto const& films = command->assembly->inputs;
    core::Duration together;
    for (auto const& film : films)
        together += film.length.value_or(core::Duration());
    // What the transitions took from the result, shared evenly among the joints. Films of 10, 20
    // and 30 s that give 58 s lose 2 s at two joints, 1 s each, so they begin at 0, 9 and 28 s.
    // Where the result's length is unknown, nothing is subtracted. The division needs at least two
    // films.
    auto const faded =
        (together - command->proposed->length.value_or(together)).nanoseconds() / (films.size() - 1);
    core::Duration begin;
    std::string text;
    for (auto const& film : films) {
        text += fmt::format("{} \"{}\" at {}", text.empty() ? "; in it begin" : ",", film.name,
                            format_hms_millis(begin));
        begin += film.length.value_or(core::Duration()) - core::Duration::of_nanoseconds(faded);
    }
    return text;
}

// Empty for what never comes to be.
std::string_view told_stage(ActionCard const& card) {
    if (!card.can_be_cancelled()) return "";
    switch (card.state()) {
    case CardState::Running:
        return "is being made";
    case CardState::Queued:
        return "waits for its turn";
    case CardState::Ready:
    case CardState::Confirm:
        return "waits for the user to click Run";
    // This includes a card that is still being checked: it may yet be refused.
    default:
        return "";
    }
}

// The lines come newest first and end with their own line breaks, so the first five are the newest
// and are joined with nothing between them.
std::string listed(std::string_view title, std::vector<std::string> const& lines) {
    constexpr std::size_t most = 5;
    if (lines.empty()) return "";
    auto const told = std::span(lines).first(std::min(lines.size(), most));
    return fmt::format("\n{}\n{}", title, fmt::join(told, ""));
}

} // namespace

// undo_ reads the member services_, as the parameter has been moved from by then. This relies on
// services_ being declared before undo_ in the class.
Cards::Cards(core::Wake wake, CardServices services)
    : wake_(wake), services_(std::move(services)), looking_(wake), making_(wake),
      undo_(wake, services_.journal, services_.trash) {}

void Cards::take_in(CardFrame const& frame) {
    follow_film(frame.player.film);
    audio_stream_ = frame.player.audio_stream;
    film_changes_ = frame.player.changing;
    // Clicks made while the film changes wait here, and run only after follow_film has set the new
    // film. The list is emptied before the first one runs, so a click that queues another does not
    // disturb the loop.
    if (!film_changes_)
        for (auto const& click : std::exchange(clicked_, {}))
            click();
    looking_.take_in();
    making_.take_in();
    follow_consent();
    // busy() holds as long as drafts_ has an entry, so drafts that have ended must go.
    std::erase_if(drafts_, [](Errand const& draft) { return !draft.under_way(); });
    follow_jobs();
    take_undo_news(frame);
    // Comes last, so that what the steps above have queued is told in the same frame.
    report(frame);
}

void Cards::hang_lower(RowId from, RowId to) {
    for (auto& card : cards_)
        if (card.under == from) card.under = to;
}

void Cards::report(CardFrame const& frame) {
    // Taken out first: each message is told once, and one that is added meanwhile waits for the
    // next report.
    for (auto const& message : std::exchange(told_, {}))
        message(frame);
}

// A preview is made for the film that is watched; every other work goes on without it.
void Cards::follow_film(Film const& film) {
    if (core::player::same_film(film_.get(), film.get())) return;
    film_ = film;
    follow_moved_film();
    // Assigning an empty errand stops the preview and keeps its answer from arriving for the wrong
    // film.
    for (auto& card : cards_)
        if (auto* const ready = std::get_if<card_phase::Ready>(&card.phase)) ready->preview = {};
}

void Cards::take_undo_news(CardFrame const& frame) {
    for (auto& news : undo_.take_in(frame.player, frame.wishes)) {
        for (auto& card : cards_)
            if (auto* const done = std::get_if<card_phase::Done>(&card.phase))
                if (std::ranges::any_of(news.trashed, [&](auto const& file) {
                        return path_parts::same(file, *card.result_file());
                    })) {
                    // A look that is still under way may have seen the file before it went to the
                    // trash; stopping it keeps its answer from overwriting is_there.
                    done->look = {};
                    done->looked = std::chrono::steady_clock::now();
                    done->is_there = false;
                }
        for (auto const& file : news.trashed) {
            follow_output(file, false);
            wish(wish::FileMoved{.from = file, .to = {}});
        }
        if (!news.trashed.empty()) wish(wish::RefreshFolder{});
        if (news.kind == RowKind::ActionNote && !news.trashed.empty())
            record(activity::Undone{news.text, path_parts::parent(news.trashed.front())});
        // The text is copied here, because tell may take it over below. A film's own conversation
        // gets the note; the open one gets a row as well, unless it belongs to that same film,
        // where the text would appear twice.
        if (news.video) note(*news.video, news.text);
        // The user who asked sees the answer, whatever film it is about.
        if (!news.video || !film_ || !path_parts::same(*news.video, film_->path()))
            tell(news.kind, std::move(news.text));
    }
}

void Cards::tell(RowKind kind, std::string text) {
    told_.push_back([kind, text = std::move(text)](CardFrame const& frame) { frame.show(kind, text); });
}

void Cards::note(fs::path const& video, std::string text) {
    told_.push_back(
        [video, text = std::move(text)](CardFrame const& frame) { frame.post_note(video, text); });
}

void Cards::wish(Wish wish) {
    told_.push_back([wish = std::move(wish)](CardFrame const& frame) { frame.wishes.push(wish); });
}

// The pointer is good only until cards_ grows or is cleared, so work that ends later should keep
// the id and ask again.
ActionCard* Cards::at(CardId id) {
    auto const found = std::ranges::find(cards_, id, &ActionCard::id);
    return found == cards_.end() ? nullptr : &*found;
}

ActionCard const* Cards::find(CardId id) const {
    // at() changes nothing, and the result is const again for the caller.
    return const_cast<Cards*>(this)->at(id);
}

bool Cards::busy() const {
    return !drafts_.empty() || std::ranges::any_of(cards_, &ActionCard::works);
}

bool Cards::awaits_user(Film const& film) const {
    // Any job in the queue counts, whatever film it belongs to; only the cards are compared with
    // the film.
    return !queue_.jobs().empty() || std::ranges::any_of(cards_, [&](ActionCard const& card) {
        auto const state = card.state();
        return (state == CardState::Checking || state == CardState::Ready || state == CardState::Confirm) &&
               core::player::same_film(card.film.get(), film.get());
    });
}

std::optional<RetryRequest> Cards::take_retry() {
    if (retries_.empty()) return std::nullopt;
    auto first = std::move(retries_.front());
    retries_.erase(retries_.begin());
    return first;
}

std::string Cards::created_files_text() const {
    std::vector<std::string> created, under_way;
    std::vector<fs::path> seen; // only the newest result under a name is still there
    for (auto card = cards_.rbegin(); card != cards_.rend(); ++card) {
        if (auto const stage = told_stage(*card); !stage.empty())
            under_way.push_back(fmt::format("- \"{}\" ({}): {}\n", card->file_name, card->title, stage));
        auto const* const done = card->in<card_phase::Done>();
        if (!done ||
            std::ranges::any_of(seen, [&](auto const& p) { return path_parts::same(p, done->output); }))
            continue;
        // Noted before the file's presence is checked: if the newest result under a name is gone,
        // an older card with the same output must not be listed in its place.
        seen.push_back(done->output);
        // Only a file known to be gone is skipped; one that nobody has looked at yet holds no
        // value, which is not equal to false, and is listed.
        if (done->is_there == false) continue;
        // A result in the open film's folder is told by name alone, any other with its path.
        bool const is_beside =
            film_ && path_parts::same(done->output.parent_path(), film_->path().parent_path());
        created.push_back(fmt::format("- \"{}\": {}{}\n",
                                      is_beside ? done->made : path_parts::display(done->output),
                                      done->facts ? told(done->facts->media) : "created", told_parts(*card)));
    }
    return listed("FILES THE ACTION CARDS CREATED (newest first, as ffprobe found them; tell the user when "
                  "one is not what they asked for; to work on one, open it first: open_video)",
                  created) +
           listed("ACTION CARDS THAT HAVE CREATED NOTHING YET (newest first)", under_way);
}

// Destroying drafts and cards also destroys their errands, which stops them. told_ is left alone,
// so messages already queued can still be reported.
void Cards::clear() {
    drafts_.clear();
    cards_.clear();
    queue_.clear();
    retries_.clear();
    clicked_.clear();
    previewed_.reset();
}

void Cards::finish_by(Instant deadline) {
    // The queue ends first, while the cards its jobs belong to still exist; clear() would remove
    // them.
    for (auto const& ended : queue_.finish_by(deadline)) // what was made can be undone after the next start
        end(ended);
    clear(); // which also ends the checks, previews and downloads
    // Awaited after clear(), which has already told previews and downloads to stop, so the wait is
    // for work that is ending.
    making_.finish_by(deadline);
    undo_.finish_by(deadline);
}

} // namespace AiSelkwin::session
