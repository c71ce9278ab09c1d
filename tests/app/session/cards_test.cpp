/*
 * Follows cards for ffmpeg commands from proposal to undo. A proposed card is checked and becomes
 * Ready, Confirm or Refused; a click queues it, and it ends as Done or Failed, with a failure
 * handed back for the model to correct. Facts about a result arrive after Done, so tests wait for
 * them with until. Checks go stale: files appear, vanish or move while a card waits, and its phase
 * has to follow. Undo is a dialogue of its own, from ask over question to confirm or keep.
 */
#include "cards_bench.h"

#include <gmock/gmock.h>

namespace AiSelkwin::session {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Card = CardsBench;

// The whole life of one card, up to the undo that removes its file and with it the text about
// created files.
TEST_F(Card, RunsACommandAndTakesItBack) {
    auto const id = cut("-t 1 -c copy", "short.mp4");
    EXPECT_EQ(text_of(card(id)), "Checking");
    EXPECT_TRUE(cards.busy());
    EXPECT_EQ(settled(id), "Ready");
    EXPECT_EQ(card(id).command_line, "ffmpeg -i film.mp4 -t 1 -c copy short.mp4");
    EXPECT_THAT(files(), ElementsAre("film.mp4")); // nothing is written before the click
    EXPECT_TRUE(cards.awaits_user(player.film));
    EXPECT_THAT(cards.created_files_text(), HasSubstr("waits for the user to click Run"));

    cards.run(id);
    EXPECT_EQ(text_of(card(id)), "Running"); // at once: nothing else runs
    EXPECT_THAT(cards.created_files_text(), HasSubstr("is being made"));
    ASSERT_EQ(cards.queue().jobs().size(), 1U);
    EXPECT_EQ(settled(id), R"(Done("short.mp4"))");
    auto const short_film = folder.path() / "short.mp4";
    EXPECT_EQ(card(id).result_file(), short_film);
    EXPECT_THAT(notes, ElementsAre("Created: " + short_film.native()));
    EXPECT_TRUE(wish<wish::RefreshFolder>());
    EXPECT_TRUE(cards.queue().jobs().empty());
    EXPECT_FALSE(cards.busy());

    // This reference is read again after the undo, so the card has to stay in Done even when its
    // file is gone.
    auto const& done = *card(id).in<card_phase::Done>();
    // These three are filled in separately after the work has ended, so the wait is for all of
    // them.
    EXPECT_TRUE(until([&] { return done.facts && done.loudness && done.is_there; }));
    EXPECT_FALSE(done.facts->picture_lost);
    EXPECT_THAT(cards.created_files_text(), HasSubstr(R"(- "short.mp4": duration 00:00:01)"));

    // ask only prepares the question, which comes some frames later. Nothing moves before confirm.
    cards.undo().ask(player.film);
    ASSERT_TRUE(until([&] { return cards.undo().question(); }));
    EXPECT_THAT(undo_question_text(*cards.undo().question()), HasSubstr("short.mp4"));
    cards.undo().confirm(player.film);
    // The first note told of the created file, the second tells of the trash.
    EXPECT_TRUE(until([&] { return notes.size() == 2; }));
    EXPECT_EQ(notes.back(), "1 file(s) sent to the trash.");
    EXPECT_THAT(files(), ElementsAre("film.mp4"));
    ASSERT_TRUE(wish<wish::FileMoved>()); // whoever shows the file lets go of it
    EXPECT_EQ(wish<wish::FileMoved>()->from, folder.path() / "short.mp4");
    EXPECT_EQ(done.is_there, false);
    EXPECT_EQ(cards.created_files_text(), "");
}

TEST_F(Card, KnowsAtOnceThatTheUndoneSeriesIsGone) {
    // Two pictures a second from a 2 s film make four files, which count as one result.
    auto const id = cut("-vf fps=2", "frame_%03d.png");
    run(id);
    auto const& done = *card(id).in<card_phase::Done>();
    ASSERT_TRUE(until([&] { return done.is_there.value_or(false); }));
    cards.undo().ask(player.film);
    ASSERT_TRUE(until([&] { return cards.undo().question(); }));
    cards.undo().confirm(player.film);
    EXPECT_TRUE(until([&] { return notes.size() == 2; }));
    // There is no waiting here: the card must know it by the time the note appears, without
    // looking at the disk again later.
    EXPECT_EQ(done.is_there, false);
}

TEST_F(Card, FindsItsResultWhereTheUserHasMovedIt) {
    auto const trip = folder.path() / "trip", tour = folder.path() / "tour";
    fs::create_directory(trip);
    // The film is moved before any card exists, so that the folder renamed below holds both the
    // film and the result.
    fs::rename(folder.path() / "film.mp4", trip / "film.mp4");
    player.film = open("trip/film.mp4");
    frame();
    auto const id = cut("-t 1 -c copy", "short.mp4");
    run(id);
    ASSERT_TRUE(until([&] { return cards.undo().offered(); }));
    // The order matters: the result becomes trip/evening.mp4 first, and renaming the folder then
    // makes it tour/evening.mp4. The second move has to build on the path that the first one left.
    for (auto const& [from, to] :
         {std::pair(trip / "short.mp4", trip / "evening.mp4"), std::pair(trip, tour)}) {
        fs::rename(from, to);
        cards.follow_move(from, to);
    }
    cards.film_moved(trip, tour);
    player.film = open("tour/film.mp4");
    frame();
    EXPECT_EQ(card(id).result_file(), tour / "evening.mp4");
    // The proposal's own output folder moves as well, not just the path of the finished file.
    EXPECT_EQ(card(id).as<card_kind::FfmpegCommand>()->proposed->output.parent_path(), tour);
    cards.undo().ask(player.film);
    ASSERT_TRUE(until([&] { return cards.undo().question(); }));
    // The undo keeps its own record of the file, which must have followed both moves too, or it
    // would look for trip/short.mp4.
    EXPECT_EQ(cards.undo().question()->to_trash.front().path, tour / "evening.mp4");
}

TEST_F(Card, TakesNothingBackUnasked) {
    run(cut("-t 1 -c copy", "short.mp4"));
    auto& undo = cards.undo();
    undo.ask(player.film);
    undo.ask(player.film); // a double click
    ASSERT_TRUE(until([&] { return undo.question(); }));
    undo.ask(player.film); // while it is asked
    undo.keep();
    EXPECT_FALSE(undo.question());
    EXPECT_TRUE(until([&] { return !rows.empty(); }));
    // Three requests leave a single row, and keep ends the question without touching a file.
    EXPECT_THAT(rows, ElementsAre("An undo is already under way."));
    EXPECT_THAT(files(), ElementsAre("film.mp4", "short.mp4"));
}

TEST_F(Card, TakesBackTheFilmThatIsOpenOnceItsSourceIs) {
    run(cut("-t 1 -c copy", "short.mp4"));
    // The result itself is now open in the player, and the old film is set aside to be put back
    // later.
    auto const original = std::exchange(player.film, open("short.mp4"));
    auto& undo = cards.undo();
    undo.ask(player.film);
    ASSERT_TRUE(until([&] { return undo.question(); }));
    EXPECT_FALSE(wish<wish::OpenVideo>()) << "not before the answer";
    undo.confirm(player.film);
    ASSERT_TRUE(until([&] { return wish<wish::OpenVideo>(); }));
    // The player is asked to open the source first, so that the result is no longer open when it
    // goes to the trash.
    EXPECT_EQ(wish<wish::OpenVideo>()->video, original->path());
    // While the player is still opening a film, the undo has to wait: it stays under way and both
    // files remain.
    player.opening = true;
    frame();
    frame();
    EXPECT_TRUE(undo.under_way());
    EXPECT_THAT(files(), ElementsAre("film.mp4", "short.mp4"));
    player.opening = false;
    player.film = original;
    ASSERT_TRUE(until([&] { return !undo.under_way(); }));
    EXPECT_EQ(notes.back(), "1 file(s) sent to the trash.");
    EXPECT_THAT(files(), ElementsAre("film.mp4"));
}

TEST_F(Card, LeavesTheFilmThatWasOpenedSinceTheQuestion) {
    run(cut("-t 1 -c copy", "short.mp4"));
    auto& undo = cards.undo();
    undo.ask(player.film);
    ASSERT_TRUE(until([&] { return undo.question(); }));
    // The question was asked with film.mp4 open, but the answer comes with the result open.
    // confirm goes by the film it is given now, so the file is kept.
    undo.confirm(open("short.mp4"));
    ASSERT_TRUE(until([&] { return !undo.under_way(); }));
    EXPECT_THAT(notes.back(), HasSubstr("open in the player, kept"));
    EXPECT_THAT(files(), ElementsAre("film.mp4", "short.mp4"));
    EXPECT_TRUE(undo.offered()); // once it is closed
}

TEST_F(Card, ReplacesAFileOnlyWhenTheUserConfirms) {
    folder.file("short.mp4", "a dear film");
    auto const id = cut("-t 1 -c copy", "short.mp4");
    // The check has found a file at the output's place, so the card asks before any click.
    EXPECT_EQ(settled(id), "Confirm");
    cards.run(id); // a second click on the same place confirms nothing
    EXPECT_EQ(text_of(card(id)), "Confirm");
    EXPECT_EQ(aiselkwin_tests::read_file(folder.path() / "short.mp4"), "a dear film");
    cards.confirm(id);
    EXPECT_EQ(settled(id), R"(Done("short.mp4"))");
    // The old file had 11 bytes; anything above 1000 is the new film.
    EXPECT_GT(fs::file_size(folder.path() / "short.mp4"), 1000U);
}

TEST_F(Card, KeepsAFileThatCameAfterItsCheck) {
    auto const id = cut("-t 1 -c copy", "short.mp4");
    EXPECT_EQ(settled(id), "Ready");
    // The file appears between the check and the click, so the earlier Ready no longer holds. The
    // output's place has to be looked at again before ffmpeg may write.
    folder.file("short.mp4", "a dear film");
    cards.run(id);
    EXPECT_EQ(settled(id), "Confirm");
    EXPECT_EQ(aiselkwin_tests::read_file(folder.path() / "short.mp4"), "a dear film");
    // The model did nothing wrong here; the question is for the user alone.
    EXPECT_FALSE(cards.take_retry());
}

TEST_F(Card, AsksBeforeItReplacesWhatAnotherCardHasMade) {
    auto const first = cut("-t 1 -c copy", "short.mp4"), second = cut("-t 1.5 -c copy", "short.mp4"),
               third = cut("-t 2 -c copy", "short.mp4");
    // All three are Ready because none of them has written short.mp4 yet.
    EXPECT_EQ(settled(first) + settled(second) + settled(third), "ReadyReadyReady");
    cards.run(first);
    cards.run(second); // before the file is there
    EXPECT_EQ(settled(first), R"(Done("short.mp4"))");
    // This card was not clicked. It changes to Confirm because the first one has made the file
    // that it would replace.
    EXPECT_EQ(text_of(card(third)), "Confirm");
    // The second was queued when the place was still free. When its turn comes the file is there,
    // so it stops and asks, and no error row is written.
    EXPECT_EQ(settled(second), "Confirm");
    EXPECT_TRUE(rows.empty());
    cards.confirm(second);
    EXPECT_EQ(settled(second), R"(Done("short.mp4"))");
    EXPECT_EQ(text_of(card(third)), "Confirm");
    cards.undo().ask(player.film);
    ASSERT_TRUE(until([&] { return cards.undo().question(); }));
    cards.undo().confirm(player.film);
    // With the file in the trash there is nothing left to replace, so the waiting card takes its
    // question back.
    EXPECT_TRUE(until([&] { return text_of(card(third)) == "Ready"; }));
}

TEST_F(Card, AsksBeforeItFillsTheDisk) {
    *free_room = 100'000;
    auto const id = cut("-c:v libx264 -b:v 1M", "big.mp4");
    EXPECT_EQ(settled(id), "Ready");
    // The estimate is 282,000 bytes, and 282,000 / 1024 is about 275 KB. The 100,000 free bytes
    // are 97.6 KB, cut to 97.
    EXPECT_THAT(card(id).as<card_kind::FfmpegCommand>()->checked->lack_of_room().value_or(""),
                HasSubstr("Not enough space: about 275 KB are needed and 97 KB are free"));
    // Too little room does not keep a card from being Ready. The question is put at the click.
    cards.run(id);
    EXPECT_EQ(card(id).in<card_phase::Ready>()->question, card_phase::Question::LittleRoom);
    *free_room = 300'000; // the user makes room, and has nothing to confirm any more
    EXPECT_TRUE(until([&] { return text_of(card(id)) == "Ready"; }));
    EXPECT_EQ(run(id), R"(Done("big.mp4"))");

    *free_room = 100'000;
    auto const anyway = cut("-c:v libx264 -b:v 1M", "anyway.mp4");
    settled(anyway);
    cards.run(anyway);
    // The room is an estimate, so the user may go on despite it. confirm answers this question
    // just as it answers the one about replacing.
    cards.confirm(anyway);
    EXPECT_EQ(settled(anyway), R"(Done("anyway.mp4"))");
}

TEST_F(Card, TriesTheHardwaresEncodersOnce) {
    auto const first = cut("-c:v libx264 -b:v 1M", "first.mp4");
    EXPECT_EQ(settled(first), "Ready");
    auto const& checked = *card(first).as<card_kind::FfmpegCommand>()->checked;
    // 1 Mbit/s over 2 s makes 250,000 bytes of picture; the other 32,000 match sound at 128
    // kbit/s.
    EXPECT_EQ(checked.estimate->size, 282'000U);
    EXPECT_TRUE(until([&] { return !card(first).in<card_phase::Ready>()->encoders.under_way(); }));
    auto const second = cut("-c:v libx264 -b:v 1M", "second.mp4");
    EXPECT_EQ(settled(second), "Ready");
    // The first card has waited for the trial to end. A second card finds the result there and
    // starts none of its own.
    EXPECT_FALSE(card(second).in<card_phase::Ready>()->encoders.under_way());
}

TEST_F(Card, SendsAFailureBackToTheModel) {
    // Refused by the check, so ffmpeg does not run for it. The model still gets the original
    // arguments back, to correct them.
    auto const refused = cut("-f tee", "out.mp4");
    EXPECT_THAT(settled(refused), testing::StartsWith("Refused"));
    auto const first = cards.take_retry();
    ASSERT_TRUE(first);
    EXPECT_THAT(first->text, HasSubstr("Original: -f tee"));
    EXPECT_EQ(first->attempts.made, 1);
    EXPECT_THAT(rows, ElementsAre(HasSubstr("FFmpeg error:")));
    // An hour is far beyond the 2 s of the film, which the check can tell without running
    // anything.
    EXPECT_THAT(settled(cut("-ss 1:00:00 -t 5 -c copy", "late.mp4")), HasSubstr("past the end of the video"));
    // Each retry is taken before the next case, so that none is left over to be mistaken for a
    // later one.
    EXPECT_TRUE(cards.take_retry());
    EXPECT_THAT(settled(cut("-c copy -metadata:s:v:0 rotate=90", "turned.mp4")), HasSubstr("transpose=1"));
    EXPECT_TRUE(cards.take_retry());

    // The film has no subtitle stream. The check lets this pass, so it is ffmpeg that fails, and
    // the card keeps its error lines.
    auto const failing = cut("-map 0:s -c copy", "subtitles.mkv");
    EXPECT_THAT(run(failing), testing::StartsWith("Failed"));
    EXPECT_THAT(card(failing).in<card_phase::Failed>()->error_lines, Not(IsEmpty()));
    EXPECT_THAT(notes, ElementsAre(HasSubstr("Failed: ")));
    ASSERT_TRUE(cards.take_retry());
    // Taking a retry empties it, so one failure cannot be sent twice.
    EXPECT_FALSE(cards.take_retry());

    rows.clear();
    core::chat::FfmpegAction const again{.arguments = "-map 0:s -c copy", .output = "subtitles.mkv"};
    std::optional<CardId> corrected;
    // Proposed without the bench's helper because the number of attempts has to be set: three made
    // out of three allowed. The card's id comes through the callback, possibly some frames later,
    // hence the wait.
    cards.propose({.action = {again, {folder.path() / "subtitles.mkv"}},
                   .under = {},
                   .film = player.film,
                   .attempts = core::jobs::retry::Attempts{3, 3}},
                  [&](auto const& made) { corrected = *made; });
    ASSERT_TRUE(until([&] { return corrected.has_value(); }));
    EXPECT_THAT(run(*corrected), testing::StartsWith("Failed"));
    // The last attempt is used up, so the failure ends in a row for the user and not in another
    // request.
    EXPECT_FALSE(cards.take_retry());
    EXPECT_THAT(rows, ElementsAre(HasSubstr("given up after 3")));
    EXPECT_THAT(files(), ElementsAre("film.mp4"));
}

TEST_F(Card, RunsForItsOwnFilmWhicheverIsOpen) {
    // The first work encodes, which takes long enough for the second to be seen as Queued.
    auto const first = cut("-c:v libx264 -vf scale=640:-2", "one.mp4");
    auto const second = cut("-t 1 -c copy", "two.mp4");
    auto const third = cut("-t 1 -c copy", "three.mp4");
    EXPECT_EQ(settled(first) + settled(second) + settled(third), "ReadyReadyReady");
    cards.run(first);
    cards.run(second);
    EXPECT_EQ(text_of(card(second)), "Queued");

    fs::copy_file(folder.path() / "film.mp4", folder.path() / "other.mp4");
    // Another film is opened while one card runs, one waits and one has not been clicked. They
    // must all keep to film.mp4, for which they were proposed.
    player.film = open("other.mp4");
    frame();
    EXPECT_EQ(run(third), R"(Done("three.mp4"))");
    EXPECT_EQ(settled(second), R"(Done("two.mp4"))");
}

TEST_F(Card, GoesWithAFilmThatIsRenamed) {
    // The film's name occurs in four ways: added by the card, written as an input, listed twice in
    // a join, and inside a filter.
    auto const plain = cut("-t 1 -c copy", "one.mp4"), named = cut("-i film.mp4 -t 1 -c copy", "two.mp4");
    auto const joined = propose(
        R"({"action":"assemble","mode":"concat","inputs":["film.mp4","film.mp4"],"output":"both.mp4"})");
    auto const burnt = cut("-vf subtitles=film.mp4:si=0,drawtext=text=film.mp4", "burnt.mp4");
    EXPECT_EQ(settled(plain) + settled(named) + settled(joined) + settled(burnt), "ReadyReadyReadyReady");
    fs::rename(folder.path() / "film.mp4", folder.path() / "evening.mp4");
    cards.film_moved(folder.path() / "film.mp4", folder.path() / "evening.mp4");
    player.film = nullptr; // it is opened from there
    frame();
    // Clicked while no film is open, in the gap between the move and the opening from the new
    // place. The card still has to get done.
    cards.run(plain);
    player.film = open("evening.mp4");
    frame();
    for (auto const id : {plain, named, joined})
        EXPECT_THAT(run(id), testing::StartsWith("Done"));
    EXPECT_EQ(card(named).command_line, "ffmpeg -i evening.mp4 -t 1 -c copy two.mp4");
    EXPECT_EQ(settled(burnt), "Ready");
    // The name is replaced where the subtitles filter reads a file, which is now spelled out as
    // filename=. The same letters in drawtext are words to be drawn and must stay.
    EXPECT_THAT(card(burnt).command_line,
                HasSubstr("subtitles=filename=evening.mp4:si=0,drawtext=text=film.mp4"));
}

TEST_F(Card, DoesWhatPeopleAskForMost) {
    folder.file("film.srt", "1\n00:00:00,000 --> 00:00:01,000\nGood evening\n");
    // The source is 320x180 and 2 s long, and the last two columns follow from that: -ss 1.2 -to
    // 1.8 leaves 0.6 s, and doubling the time stamps gives 4 s. An empty picture with 0 s stands
    // for a result without such facts.
    struct {
        char const *arguments, *output, *picture;
        double seconds;
    } const cases[] = {
        {"-ss 0.5 -t 1 -c:v libx264", "cut.mp4", "320x180", 1},
        {"-ss 1.2 -to 1.8 -c copy", "copied.mp4", "320x180", 0.6},
        {"-vf crop=160:90:80:45 -c:a copy", "crop.mp4", "160x90", 2},
        {"-vf subtitles=film.srt -c:a copy", "burnt in.mp4", "320x180", 2},
        {"-af loudnorm=I=-16:TP=-1.5:LRA=11 -c:v copy", "loud.mp4", "320x180", 2},
        {"-filter_complex [0:v]setpts=2*PTS[v];[0:a]atempo=0.5[a] -map [v] -map [a]", "slow.mp4", "320x180",
         4},
        {"-vn -c:a libmp3lame -q:a 2", "sound.mp3", "", 2},
        {"-vf fps=10,scale=160:-1", "film.gif", "", 0},
        {"-vf fps=2", "frame_%03d.png", "", 0},
    };
    for (auto const& c : cases) {
        auto const id = cut(c.arguments, c.output);
        EXPECT_EQ(run(id), "Done(\"" + std::string(c.output) + "\")") << c.arguments;
        auto const* const done = card(id).in<card_phase::Done>();
        // The comparison above has already reported the failure; going on would use a null
        // pointer.
        if (!done) continue;
        // Some results get no facts at all, so the wait is for the end of the probe and not for
        // the facts.
        EXPECT_TRUE(until([&] { return done->is_there && !done->probe.under_way(); }));
        EXPECT_EQ(done->is_there, true) << c.output;
        auto const media = done->facts ? done->facts->media : core::ffmpeg::probe::MediaInfo();
        EXPECT_EQ(media.resolution.value_or(""), c.picture) << c.output;
        EXPECT_NEAR(media.duration.seconds(), c.seconds, 0.1) << c.output;
    }
    // The series comes last in the table, and two pictures a second from 2 s make four. The name
    // shows the first and the last of them.
    EXPECT_EQ(cards.all().back().in<card_phase::Done>()->made, "frame_001.png … frame_004.png");
    // What a measurement added is what ffmpeg got, and what the card shows.
    EXPECT_THAT(cards.all()[4].shown_command(), HasSubstr("measured_I"));
    EXPECT_THAT(cards.all()[4].shown_command(), testing::EndsWith("/loud.mp4"));
}

TEST_F(Card, OffersACommandThatAShellTakesForWhatItIs) {
    fs::rename(folder.path() / "film.mp4", folder.path() / "a$(touch x).mp4");
    player.film = open("a$(touch x).mp4");
    // A shell would run $(touch x) outside quotes. Inside single quotes nothing is expanded, and a
    // single quote in a name is written by closing them, adding \' and opening them again.
    auto const id = cut("-vf 'scale=160:-2, hue=s=0'", "it's.mp4");
    EXPECT_EQ(card(id).shell_command(),
              R"(ffmpeg -i 'a$(touch x).mp4' -vf 'scale=160:-2, hue=s=0' 'it'\''s.mp4')");
}

TEST_F(Card, ShowsWhatRunsAndCopiesWhatItShows) {
    for (auto const* const arguments : {"-ss 0.5 -t 1 -c copy", "-ss 0.5 -t 1 -vf reverse", "-t 1 -an"}) {
        auto const id = cut(arguments, "part.mp4");
        // None of these words needs quoting, so both forms must be the same text.
        EXPECT_EQ(card(id).shell_command(), card(id).command_line) << arguments;
    }
    auto const many = propose(
        R"({"action":"ffmpeg","arguments":"-ss 0.5 -t 1 -c copy","batch":["*.mp4"],"output":"{name}_cut.mp4"})");
    EXPECT_EQ(card(many).command_line, "ffmpeg -ss 00:00:00.500 -t 1 -c copy {name}_cut.mp4");
    // Braces can mean something to a shell, so the copied form quotes the pattern while the shown
    // one leaves it bare.
    EXPECT_EQ(card(many).shell_command(), "ffmpeg -ss 00:00:00.500 -t 1 -c copy '{name}_cut.mp4'");
    // A terminal would run what follows; the end of a paste and U+202E show something else than there is.
    auto const refused = cut(R"(-t 1\u001b[201~\nreboot\u202e)", "part.mp4");
    EXPECT_THAT(settled(refused), HasSubstr("Refused"));
    // The escape character and U+202E are dropped and the line break becomes a blank. What is left
    // of the arguments is quoted as one word, so a paste stays a single command.
    EXPECT_EQ(card(refused).shell_command(), "ffmpeg -i film.mp4 '-t 1[201~ reboot' part.mp4");
    EXPECT_EQ(card(refused).shown_command(), "ffmpeg -i film.mp4 -t 1[201~ reboot part.mp4");
}

// Line breaks, many blanks or U+202E could put another command above the one that runs.
TEST_F(Card, HasATitleThatPassesForNoCommand) {
    // The end of a JSON object, to be added to actions that lack their closing brace. Line breaks
    // and runs of blanks must shrink to one blank, U+202E must vanish, and the blanks at both ends
    // must go.
    std::string const title = R"(,"description":" A cut\n\u202e            ffmpeg -c copy\u2028safe.mp4 "})";
    // Each of these builds its title from the description, so all have to clean it. No card is
    // run, so a.mp4 stays free for the next one.
    for (auto const* const action :
         {R"({"action":"ffmpeg","output":"a.mp4","arguments":"-t 1 -c copy")",
          R"({"action":"edit_segments","mode":"keep","output":"a.mp4","segments":[{"start":"0","end":"1"}])",
          R"({"action":"assemble","mode":"concat","output":"a.mp4","inputs":["film.mp4","film.mp4"])"}) {
        auto const id = propose(action + title);
        EXPECT_EQ(settled(id), "Ready");
        EXPECT_EQ(card(id).title, "A cut ffmpeg -c copy safe.mp4") << action;
    }
}

TEST_F(Card, PreviewsWhatACommandWouldMake) {
    auto const grey = cut("-vf hue=s=0", "grey.mp4");
    settled(grey);
    cards.preview(grey);
    EXPECT_TRUE(cards.busy());
    EXPECT_TRUE(until([&] { return wish<wish::ShowPreview>() != nullptr; }));
    // Copied now, because the wish that holds the preview is cleared further down and the path is
    // needed after that.
    auto const folder_of_preview = wish<wish::ShowPreview>()->preview->folder.path();
    EXPECT_TRUE(fs::exists(wish<wish::ShowPreview>()->preview->file));
    // The preview is made in a folder of its own, so the film's folder must look untouched.
    EXPECT_THAT(files(), ElementsAre("film.mp4"));

    cards.run(grey); // the film comes back
    frame();
    EXPECT_TRUE(wish<wish::LeavePreview>());
    // The wish was the last to hold the preview. Its folder disappears with it, which the next
    // line checks.
    wished.clear();
    EXPECT_FALSE(fs::exists(folder_of_preview));

    auto const copy = cut("-t 1 -c copy", "copy.mp4");
    settled(copy);
    // Copying streams takes next to no time, so a preview would gain nothing. The card gives that
    // as its reason and stays Ready.
    cards.preview(copy);
    settled(copy);
    EXPECT_THAT(card(copy).in<card_phase::Ready>()->no_preview.value_or(""), HasSubstr("already instant"));
}

TEST_F(Card, OffersToEncodeALostPictureAnew) {
    // The picture's copy starts after the last key frame, so only sound is left.
    auto const lose_picture = [&](char const* output) {
        auto const id = cut("-ss 1.9 -c:v copy -lavfi [0:a]afade=t=out:st=1.95[a] -map 0:v -map [a]", output);
        EXPECT_EQ(settled(id), "Ready");
        // The check already sees that a copy cannot start where it was asked to, and the card may
        // still be run.
        EXPECT_TRUE(card(id).as<card_kind::FfmpegCommand>()->checked->start != CopiedStart::AsAskedFor);
        EXPECT_EQ(run(id), "Done(\"" + std::string(output) + "\")");
        EXPECT_TRUE(until([&] { return card(id).in<card_phase::Done>()->facts.has_value(); }));
        EXPECT_TRUE(card(id).in<card_phase::Done>()->facts->picture_lost) << output;
        return id;
    };
    lose_picture("end.mkv");
    auto const id = lose_picture("end.mp4");
    // The offer needs a result that has lost its picture, and it is gone once a new card has been
    // made from it.
    ASSERT_TRUE(card(id).offers_reencode());

    // Takes the name that the new card would choose, which forces the " (1)".
    folder.file("end-reencoded.mp4");
    cards.reencode(id);
    EXPECT_TRUE(until([&] { return cards.all().size() == 3; }));
    auto const again = cards.all().back().id;
    EXPECT_FALSE(card(id).offers_reencode());
    EXPECT_EQ(settled(again), "Ready");
    // The copying of the picture is left out and the rest of the arguments stays, so the same cut
    // is encoded. The name is quoted for its blank.
    EXPECT_EQ(
        card(again).command_line,
        R"(ffmpeg -i film.mp4 -ss 1.9 -lavfi [0:a]afade=t=out:st=1.95[a] -map 0:v -map [a] "end-reencoded (1).mp4")");
    EXPECT_EQ(run(again), R"(Done("end-reencoded (1).mp4"))");
    EXPECT_TRUE(until([&] { return card(again).in<card_phase::Done>()->facts.has_value(); }));
    EXPECT_FALSE(card(again).in<card_phase::Done>()->facts->picture_lost);
}

TEST_F(Card, SaysWhereACopiedCutWouldBegin) {
    // An .mp4 can note that playback begins after the first copied picture, so it starts as asked.
    // The other two begin at the key frame before 0.9 s.
    struct {
        char const* output;
        CopiedStart start;
    } const cases[] = {{"cut.mp4", CopiedStart::AsAskedFor},
                       {"cut.mkv", CopiedStart::Earlier},
                       {"cut.ts", CopiedStart::Earlier}};
    for (auto const& c : cases) {
        auto const id = cut("-ss 0.9 -c copy", c.output);
        EXPECT_EQ(settled(id), "Ready");
        EXPECT_EQ(card(id).as<card_kind::FfmpegCommand>()->checked->start, c.start) << c.output;
        EXPECT_EQ(run(id), "Done(\"" + std::string(c.output) + "\")");
        EXPECT_TRUE(until([&] { return card(id).in<card_phase::Done>()->facts.has_value(); }));
        // From 0.9 s to the end are 1.1 s, from the film's beginning 2 s. 1.5 lies between them,
        // so it tells whether the copy really began earlier.
        bool const is_longer = card(id).in<card_phase::Done>()->facts->media.duration.seconds() > 1.5;
        EXPECT_EQ(is_longer, c.start == CopiedStart::Earlier) << c.output;
    }
    fs::copy_file(folder.path() / "film.mp4", folder.path() / "film.3gp"); // an older phone's
    player.film = open("film.3gp");
    // Here the source is a .3gp and the output an .mp4, and the cut is still expected to start as
    // asked.
    auto const id = cut("-ss 0.9 -c copy", "phone.mp4");
    EXPECT_EQ(settled(id), "Ready");
    EXPECT_EQ(card(id).as<card_kind::FfmpegCommand>()->checked->start, CopiedStart::AsAskedFor);
}

} // namespace
} // namespace AiSelkwin::session
