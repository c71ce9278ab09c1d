/*
 * Checks how cards share one queue and how a batch card reports on its films. Running a card puts
 * its work in the queue, where one job runs and the others wait; a batch adds a job for each line
 * that may start. Cancelling differs by state: a waiting job goes at once, while a running one has
 * to end by itself, so the tests wait after cancelling it. Films and results may be renamed
 * meanwhile, and the cards must be told of it.
 */
#include "cards_bench.h"

#include "core/base/result.h"

#include <gmock/gmock.h>

namespace AiSelkwin::session {
namespace {

using testing::AnyOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// Adds work that stays in the queue for a while, and a plain text for each line of a batch.
class CardQueue : public CardsBench {
protected:
    // A work that takes long enough to be met.
    CardId slow(std::string const& output) {
        // Scaling the 320 pixel wide film to 3840 with a very slow preset keeps the encoder busy.
        // The card is settled before it is returned, so a click can start it directly.
        auto const id = cut("-c:v libx264 -preset veryslow -vf scale=3840:-2", output);
        settled(id);
        return id;
    }
    // The card must be in its Batch phase, since the pointer to it is used unchecked. A line at
    // work has no fixed text: its job is asked each time.
    std::string line(CardId id, std::size_t at) const {
        return core::match(
            card(id).in<card_phase::Batch>()->lines.at(at),
            [](batch_line::Ready) { return std::string("ready"); },
            [](batch_line::WouldReplace) { return std::string("would replace"); },
            [](batch_line::Working const& working) {
                // The state is kept in a local because the pointer taken from it on the next line
                // points into it.
                auto const state = working.job.state();
                auto const* const running = std::get_if<core::jobs::job_state::Running>(&state);
                return std::string(!running ? "waiting" : running->cancelling ? "stopping" : "running");
            },
            [](batch_line::Created const& created) { return "created " + created.name; },
            [](batch_line::Cancelled) { return std::string("cancelled"); },
            [](batch_line::NotRun const& not_run) { return "not run: " + not_run.reason; });
    }
    std::vector<std::string> lines(CardId id) const {
        std::vector<std::string> texts;
        for (std::size_t at = 0; at < card(id).in<card_phase::Batch>()->lines.size(); ++at)
            texts.push_back(line(id, at));
        return texts;
    }
};

TEST_F(CardQueue, RunsOneWorkAfterTheOther) {
    auto const first = slow("first.mp4"), second = slow("second.mp4"), third = slow("third.mp4");
    // Its second input is the result of a card that has not run yet, so the file does not exist
    // when this is proposed.
    auto const reader = cut("-i second.mp4 -map 0:v -map 1:a -c copy", "mixed.mp4");
    for (auto const id : {first, second, third})
        cards.run(id);
    ASSERT_EQ(cards.queue().jobs().size(), 3U);
    EXPECT_EQ(text_of(card(first)), "Running");
    // Progress above zero means that the first work has really begun, so cancelling it below meets
    // a running job.
    EXPECT_TRUE(until([&] { return progress() > 0; }));

    // The third job is still waiting. It leaves the queue at once and its card is dismissed
    // without a wait.
    cards.cancel_job(cards.queue().jobs()[2].id);
    EXPECT_EQ(text_of(card(third)), "Dismissed");
    EXPECT_EQ(cards.queue().jobs().size(), 2U);
    cards.cancel(first); // it runs: it ends by itself
    EXPECT_EQ(text_of(card(first)), "Running");
    EXPECT_EQ(settled(first), "Dismissed");
    EXPECT_FALSE(wish<wish::WorkEnded>()); // the user knows
    // Stopping is the user's wish and no failure, so the model gets nothing to correct.
    EXPECT_TRUE(cards.take_retry() == std::nullopt);
    EXPECT_EQ(text_of(card(second)), "Running");
    cards.cancel(second);
    settled(second);
    // Neither the stopped works nor the dismissed one may leave a half-written file behind.
    EXPECT_THAT(files(), ElementsAre("film.mp4"));
    EXPECT_TRUE(notes.empty());
    settled(reader);
}

TEST_F(CardQueue, FindsFilmsThatAreRenamedWhileTheyWait) {
    fs::copy_file(folder.path() / "film.mp4", folder.path() / "more.mp4");
    // The slow work holds the queue, so the second card is still waiting when both of its inputs
    // change their names.
    auto const first = slow("first.mp4"), second = cut("-i more.mp4 -map 0:v -map 1:a -c copy", "mixed.mp4");
    settled(second);
    cards.run(first);
    cards.run(second);
    for (auto const& [from, to] : {std::pair("film.mp4", "evening.mp4"), std::pair("more.mp4", "late.mp4")}) {
        // The file is renamed on disk first and the cards are told afterwards. Without the second
        // step the waiting command would look for the old names.
        fs::rename(folder.path() / from, folder.path() / to);
        cards.follow_move(folder.path() / from, folder.path() / to);
    }
    // Ending the first work frees the queue, and the second starts with the new paths.
    cards.cancel(first);
    EXPECT_EQ(settled(second), R"(Done("mixed.mp4"))");
}

TEST_F(CardQueue, RunsABatchAsTheUserAgreedToIt) {
    fs::copy_file(folder.path() / "film.mp4", folder.path() / "more.mp4");
    folder.file("film_small.mkv", "an earlier one");
    folder.file("z.mp4", "no film at all");
    // The pattern finds film.mp4, more.mp4 and z.mp4, and missing.mp4 adds a fourth line. {name}
    // is the film's name without its extension, so film.mp4 would write over film_small.mkv.
    auto const id = propose(R"({"action":"ffmpeg","arguments":"-vf scale=160:-2","output":"{name}_small.mkv",
                                "batch":["*.mp4","missing.mp4"],"description":"Small copies"})");
    EXPECT_EQ(settled(id), "Ready");
    // The broken z.mp4 still counts as ready; its fault comes out when ffmpeg runs.
    EXPECT_THAT(lines(id), ElementsAre("would replace", "ready", "ready", StartsWith("not run: no file")));
    EXPECT_EQ(card(id).in<card_phase::Batch>()->count_replacing(), 1U);

    // A click starts the lines that are ready and passes over the one that would replace a file.
    cards.run(id);
    EXPECT_THAT(lines(id), ElementsAre("would replace", "running", "waiting", StartsWith("not run")));
    // Agreeing starts nothing by itself. The second run adds the line that was left out and must
    // not start the others again.
    cards.agree_to_replace(id, true);
    cards.run(id); // the others may still be at work
    EXPECT_TRUE(until([&] { return cards.queue().jobs().empty(); }));
    EXPECT_THAT(lines(id), ElementsAre("created film_small.mkv", "created more_small.mkv",
                                       StartsWith("not run: "), StartsWith("not run")));
    // The earlier file had 14 bytes, so this size shows that it was replaced.
    EXPECT_GT(fs::file_size(folder.path() / "film_small.mkv"), 1000U);
    EXPECT_FALSE(cards.take_retry()); // a batch fails line by line

    cards.undo().ask(player.film);
    ASSERT_TRUE(until([&] { return cards.undo().question(); }));
    EXPECT_EQ(cards.undo().question()->entry.label, "Small copies");
    // One undo covers the batch: the two files it made, under the batch's description.
    EXPECT_EQ(cards.undo().question()->to_trash.size(), 2U);
}

TEST_F(CardQueue, ShowsOnlyTheFilmsOwnSubtitlesOfABatch) {
    auto const words = folder.file("words.srt", "1\n00:00:00,000 --> 00:00:01,000\nGood evening\n");
    // Puts the film and the subtitle into one file, so that each copy has a subtitle stream to
    // extract.
    auto const spoken = aiselkwin_tests::media("spoken.mkv", {"-i", aiselkwin_tests::small_film(), "-i",
                                                              words, "-map", "0", "-map", "1", "-c", "copy"});
    for (auto const* const name : {"a.mkv", "b.mkv", "c.mkv"})
        fs::copy_file(spoken, folder.path() / name);
    player.film = open("b.mkv");
    run(propose(R"({"action":"ffmpeg","arguments":"-map 0:s:0","output":"{name}.srt","batch":["*.mkv"]})"));
    EXPECT_THAT(files(), testing::IsSupersetOf({"a.srt", "b.srt", "c.srt"}));
    std::vector<std::string> shown;
    // All wishes are gone through, since a subtitle shown for a.mkv or c.mkv as well would be the
    // mistake.
    for (auto const& one : wished)
        if (auto const* const subtitle = std::get_if<wish::ShowSubtitle>(&one))
            shown.push_back(subtitle->file.filename());
    EXPECT_THAT(shown, ElementsAre("b.srt"));
}

TEST_F(CardQueue, SendsABatchThatNamesNoOutputsBackToTheModel) {
    // Without {name} all films of a batch would write to the same file. It is refused even though
    // the pattern finds a single film here.
    auto const refused = propose(R"({"action":"ffmpeg","arguments":"-vf scale=160:-2","output":"small.mkv",
                                     "batch":["*.mp4"]})");
    EXPECT_THAT(settled(refused), HasSubstr("must hold {name}"));
    ASSERT_TRUE(cards.take_retry());
    auto const id = propose(R"({"action":"ffmpeg","input":"film.mp4","arguments":"-vf scale=160:-2",
                                "output":"{name}_small.mkv","batch":["*.mp4"]})");
    EXPECT_EQ(settled(id), "Ready");
    EXPECT_THAT(lines(id), ElementsAre("ready"));
    // The input that was given along with the batch leaves no trace: the command stays a pattern
    // for each film.
    EXPECT_EQ(card(id).command_line, "ffmpeg -vf scale=160:-2 {name}_small.mkv");
}

TEST_F(CardQueue, StopsABatchLineByLine) {
    for (auto const* name : {"b.mp4", "c.mp4"})
        fs::copy_file(folder.path() / "film.mp4", folder.path() / name);
    auto const id = propose(
        R"({"action":"ffmpeg","arguments":"-c:v libx264 -preset veryslow -vf scale=3840:-2","output":"{name}.mkv","batch":["*.mp4"]})");
    settled(id);
    cards.run(id);
    // The lines follow the names b, c, film, so the second job is that of c.mp4.
    cards.cancel_job(cards.queue().jobs()[1].id);
    EXPECT_THAT(lines(id), ElementsAre("running", "cancelled", "waiting"));
    cards.cancel(id);
    // The running job may or may not have ended by now, so both texts are right for it. The
    // waiting one is cancelled at once.
    EXPECT_THAT(lines(id), ElementsAre(AnyOf("stopping", "cancelled"), "cancelled", "cancelled"));
    EXPECT_TRUE(until([&] { return !cards.busy(); }));
    EXPECT_EQ(line(id, 0), "cancelled");
    EXPECT_THAT(files(), ElementsAre("b.mp4", "c.mp4", "film.mp4"));
}

} // namespace
} // namespace AiSelkwin::session
