#include "cards_bench.h"

#include <gmock/gmock.h>

namespace AiSelkwin::session {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Card = CardsBench;

TEST_F(Card, RunsACommandAndTakesItBack) {
    auto const id = cut("-t 1 -c copy", "short.mp4");
    EXPECT_EQ(text_of(card(id)), "Checking");
    EXPECT_TRUE(cards.busy());
    EXPECT_EQ(settled(id), "Ready");
    EXPECT_EQ(card(id).command_line, "ffmpeg -i film.mp4 -t 1 -c copy short.mp4");
    EXPECT_THAT(files(), ElementsAre("film.mp4")); // nothing is written before the click
    EXPECT_TRUE(cards.awaits_user(player.film));

    cards.run(id);
    EXPECT_EQ(text_of(card(id)), "Running"); // at once: nothing else runs
    ASSERT_EQ(cards.jobs().size(), 1U);
    EXPECT_EQ(settled(id), R"(Done("short.mp4"))");
    auto const short_film = folder.path() / "short.mp4";
    EXPECT_EQ(card(id).result_file(), short_film);
    EXPECT_THAT(notes, ElementsAre("Created: " + short_film.native()));
    EXPECT_TRUE(wish<wish::RefreshFolder>());
    EXPECT_TRUE(cards.jobs().empty());
    EXPECT_FALSE(cards.busy());

    auto const& done = *card(id).in<card_phase::Done>();
    EXPECT_TRUE(until([&] { return done.facts && done.loudness && done.is_there; }));
    EXPECT_FALSE(done.facts->picture_lost);
    EXPECT_THAT(cards.created_files_text(), HasSubstr(R"(- "short.mp4": duration 00:00:01)"));

    cards.undo().ask(player.film);
    ASSERT_TRUE(cards.undo().question());
    EXPECT_THAT(undo_question_text(*cards.undo().question()), HasSubstr("short.mp4"));
    cards.undo().confirm(player.film);
    EXPECT_TRUE(until([&] { return notes.size() == 2; }));
    EXPECT_EQ(notes.back(), "1 file(s) sent to the trash.");
    EXPECT_THAT(files(), ElementsAre("film.mp4"));
    EXPECT_EQ(done.is_there, false);
    EXPECT_EQ(cards.created_files_text(), "");
}

} // namespace
} // namespace AiSelkwin::session
