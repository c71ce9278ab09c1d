// What an answer does at once: the player, the folder's files and the program obey without a click.

#include "chat_bench.h"

#include "app/session/navigation.h"
#include "tests/support/media.h"

namespace AiSelkwin::session {
namespace {

using test::ChatBench;
using test::tr;
using test::tr_args;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// The model calls these tools, then says that it is done.
void play(ChatBench& bench, std::vector<core::providers::ToolCall> calls) {
    // Both answers are laid down before the message goes out, so the server has them ready: the
    // first carries the calls, the second answers the request that brings their results back.
    bench.server.answer({.calls = std::move(calls)});
    bench.server.answer({.text = {"Done."}});
    bench.say("Do it");
}

core::providers::ToolCall call(std::string name, std::string arguments) {
    // The counter lives as long as the program, so two calls never share an id, even across
    // benches: call-1, call-2 and so on.
    static int last = 0;
    return {"call-" + std::to_string(++last), std::move(name), std::move(arguments)};
}

TEST(Actions, MoveThePlayerWithinTheFilm) {
    struct {
        core::chat::PlayerCommand command;
        int from, to; // seconds
        std::string told;
    } const cases[] = {
        {core::chat::Seek{core::seconds(60)}, 10, 60, tr_args("Action.PositionSet", {"00:01:00.000"})},
        {core::chat::Seek{core::milliseconds(60'001)}, 10, 10,
         tr_args("Action.SeekBeyondDuration", {"00:01:00.001", "00:01:00.000"})},
        {core::chat::Forward{}, 55, 60, tr_args("Action.PositionSet", {"00:01:00.000"})},
        {core::chat::Forward{-3}, 10, 10, std::string(tr("Action.PositiveOffset"))},
        {core::chat::Rewind{30}, 10, 0, tr_args("Action.PositionSet", {"00:00:00.000"})},
        {core::chat::Stop{}, 10, 0, std::string(tr("Action.Stopped"))},
        {core::chat::Volume{150}, 10, 10, tr_args("Action.VolumeSet", {"100"})},
        {core::chat::SelectAudioTrack{1}, 10, 10, tr_args("Action.AudioTrackSelected", {"1"})},
        {core::chat::SelectAudioTrack{2}, 10, 10,
         tr_args("Action.TrackIndexOutOfRange", {"2", "audio", "1"})},
        {core::chat::SelectSubtitleTrack{0}, 10, 10, tr_args("Action.TrackIndexNoTracks", {"0", "subtitle"})},
        {core::chat::SelectSubtitleTrack{-1}, 10, 10, std::string(tr("Action.SubtitlesHidden"))},
    };
    ChatBench const bench;
    PlayerState const player{.film = bench.film("clip.mp4"), .audio_tracks = {"English", "French"}};
    for (auto const& c : cases) {
        Wishes wishes;
        // The position is passed by reference and changed in place, so each case needs a fresh
        // one.
        auto position = core::seconds(static_cast<std::uint64_t>(c.from));
        auto const outcome = navigate(c.command, player, position, wishes);
        EXPECT_EQ(outcome.text, c.told);
        EXPECT_EQ(position, core::seconds(static_cast<std::uint64_t>(c.to))) << c.told;
        // A command that is carried out leaves exactly one wish for the program, and a refused one
        // leaves none.
        EXPECT_EQ(wishes.take().size(), outcome.done ? 1 : 0) << c.told;
    }
    Wishes wishes;
    core::Duration position;
    // An empty player state has no film, which is refused before the command matters.
    EXPECT_EQ(navigate(core::chat::Play{}, {}, position, wishes).text, tr("Action.NoVideoOpen"));
}

TEST(Actions, TellTheirOutcomesInTheOrderOfTheAnswer) {
    ChatBench bench;
    bench.folder.file("clip.mp4");
    bench.folder.file("clip.srt");
    bench.folder.file("song.mp3");
    bench.player.film = bench.film("clip.mp4");
    // The forward is reckoned from where the stop before it leaves the position: 0 s plus 10 s
    // gives the 00:00:10.000 expected below.
    play(bench, {call("refresh_directory", "{}"), call("include_companions", R"({"files":["song.mp3"]})"),
                 call("vlc_navigate", R"({"command":"stop"})"),
                 call("vlc_navigate", R"({"command":"forward","offset_seconds":10})"),
                 call("app_command", R"({"command":"set_theme","value":"dark"})"),
                 call("app_command", R"({"command":"play_pause"})")});
    bench.until_answered();
    auto const told = [](std::string_view name, std::string_view text) {
        return tr_args("Chat.ActionDone", {name, text});
    };
    // The rows keep the order of the calls, with one gap: set_theme has no row yet, although
    // play_pause after it has.
    EXPECT_THAT(bench.texts(),
                ElementsAre("Do it", "Done.",
                            told("refresh_directory",
                                 tr_args("Action.FolderRefreshed", {"1", " (clip.srt)", "1", " (song.mp3)"})),
                            told("include_companions", tr_args("Action.FilesIncluded", {"1", "song.mp3"})),
                            told("vlc_navigate", tr("Action.Stopped")),
                            told("vlc_navigate", tr_args("Action.PositionSet", {"00:00:10.000"})),
                            told("app_command", "play_pause")));
    // The stop and the forward; play_pause goes out as a command to the program instead.
    EXPECT_THAT(bench.wishes_of<wish::DrivePlayer>(), SizeIs(2));

    // The theme's outcome comes when the program has changed it.
    auto const commands = bench.wishes_of<wish::RunCommand>();
    // These are set_theme and play_pause, in that order, so the first one is the command whose
    // outcome is still to be told.
    ASSERT_THAT(commands, SizeIs(2));
    bench.chat.report_action_outcome(commands[0].asked_by, "app_command", {true, "set_theme dark"});
    EXPECT_EQ(bench.texts().back(), told("app_command", "set_theme dark"));
    ASSERT_TRUE(bench.chat.clear_conversation());
    // The same report comes once more after the conversation was cleared. It belongs to a question
    // that is gone and must not add a row to the empty conversation.
    bench.chat.report_action_outcome(commands[0].asked_by, "app_command", {true, "set_theme dark"});
    EXPECT_THAT(bench.texts(), IsEmpty());
}

TEST(Actions, AreRefusedWhenAnotherFilmIsOpenByThen) {
    ChatBench bench;
    bench.player.film = bench.film("clip.mp4");
    play(bench, {call("vlc_navigate", R"({"command":"play"})"),
                 call("vlc_navigate", R"({"command":"volume","volume_percent":50})"),
                 call("app_command", R"({"command":"open_settings"})"), call("refresh_directory", "{}")});
    // The question was asked with clip.mp4 open, and the film changes before the answer is waited
    // for. Play and refresh_directory concern that film and are refused; volume and open_settings
    // do not depend on it and still go through.
    bench.player.film = bench.film("other.mp4");
    bench.until_answered();
    auto const refused = [](std::string_view name) {
        return tr_args("Chat.ActionFailed", {name, tr("Card.VideoChanged")});
    };
    EXPECT_THAT(bench.texts(),
                ElementsAre("Do it", "Done.", refused("vlc_navigate"),
                            tr_args("Chat.ActionDone", {"vlc_navigate", tr_args("Action.VolumeSet", {"50"})}),
                            refused("refresh_directory")));
    EXPECT_EQ(bench.wishes_of<wish::SetVolume>().size(), 1);
    EXPECT_EQ(bench.wishes_of<wish::RunCommand>().size(), 1);
    // The two refusals are told in a single notification that carries their number.
    EXPECT_EQ(bench.wishes_of<wish::Notify>()[0].text, tr_args("Chat.ActionsRefused", {"2"}));
}

TEST(Actions, ThatFollowAnOpenedFilmAreAboutIt) {
    // A case names the film the model asks for, the one that really opens, and the reason the
    // ffmpeg calls are refused. Cards are made when the asked film opens in the same folder as the
    // one before. A film in another folder, or one opened when none was open before, refuses them
    // as elsewhere; a film that fails to open, or a different one in its place, refuses them as
    // not opened.
    struct {
        std::string asked, opened; // none: it cannot be read
        std::string_view refused;  // none: all are carried out
        std::string before = "clip.mp4";
    } const cases[] = {
        {"next.mp4", "next.mp4", ""},
        {"clip.mp4", "clip.mp4", ""},
        {"private/party.mp4", "private/party.mp4", "Action.VideoElsewhere"},
        {"link.mp4", "link.mp4", "Action.VideoElsewhere"},
        {"next.mp4", "", "Action.VideoDidNotOpen"},
        {"next.mp4", "other.mp4", "Action.VideoDidNotOpen"},
        {"clip.mp4", "clip.mp4", "Action.VideoElsewhere", ""},
    };
    for (auto const& c : cases) {
        SCOPED_TRACE(c.asked + " " + c.opened);
        ChatBench bench;
        std::filesystem::create_directory(bench.folder.path() / "private");
        for (auto const* const name : {"clip.mp4", "next.mp4", "other.mp4", "private/party.mp4"})
            std::filesystem::copy_file(aiselkwin_tests::small_film(), bench.folder.path() / name);
        // The target is relative to the folder of the link, so link.mp4 looks like a neighbour of
        // clip.mp4 while its real file lies in the private folder.
        std::filesystem::create_symlink("private/party.mp4", bench.folder.path() / "link.mp4");
        auto const film_named = [&](std::string const& name) {
            auto film = *bench.film(name);
            // The key is the path with links resolved. For link.mp4 it ends in private/party.mp4,
            // which is what tells it apart from a film that is really in this folder.
            film.storage_key = std::filesystem::canonical(film.path()).native();
            return std::make_shared<core::player::OpenedVideo const>(std::move(film));
        };
        if (!c.before.empty()) bench.player.film = film_named(c.before);
        auto const asked = bench.folder.path() / c.asked;
        // The path is put into the JSON as it is, so the folder's name must hold no quotes or
        // backslashes.
        play(bench, {call("app_command", R"({"command":"open_video","value":")" + asked.native() + "\"}"),
                     call("app_command", R"({"command":"set_theme","value":"dark"})"),
                     call("ffmpeg", R"({"arguments":"-t 2 -c copy","output":"first.mp4"})"),
                     call("ffmpeg", R"({"arguments":"-t 4 -c copy","output":"second.mp4"})"),
                     call("vlc_navigate", R"({"command":"seek","position":"00:00:03"})")});
        // Opening the film and setting the theme are both commands to the program. Once they are
        // out, the remaining calls are left waiting for the film.
        bench.until([&] { return bench.wishes_of<wish::RunCommand>().size() == 2; });
        // While the player is still opening the asked film, a frame must not let the seek through:
        // it would act on the wrong film or on none.
        bench.player = {.film = {}, .opening = true, .next = asked};
        bench.frame();
        EXPECT_THAT(bench.wishes_of<wish::DrivePlayer>(), IsEmpty());

        auto const film = c.opened.empty() ? nullptr : film_named(c.opened);
        // An empty name never equals the asked one, so an unreadable film and a different film
        // both take the second branch.
        if (c.opened == c.asked)
            bench.chat.asked_film_opened(film);
        else
            bench.chat.asked_film_did_not_open(asked);
        bench.player = {.film = film};
        bench.until_answered();
        // Both are 0 or 1. An empty reason gives done = 1 and so two cards, one for each ffmpeg
        // call. For a film that opened elsewhere done is 0 but plays is 1: the seek still reaches
        // the player although the cards are refused.
        std::size_t const done = c.refused.empty(), plays = c.refused != "Action.VideoDidNotOpen";
        EXPECT_THAT(bench.wishes_of<wish::DrivePlayer>(), SizeIs(plays)); // the model learns nothing by it
        ASSERT_THAT(bench.chat.cards().all(), SizeIs(2 * done));
        // The cards must belong to the film that has opened, not to the one that was open when the
        // question was asked.
        for (auto const& card : bench.chat.cards().all())
            EXPECT_EQ(card.film, film);
        auto const refused = tr_args("Chat.ActionFailed", {"ffmpeg", tr(c.refused)});
        // Each of the two ffmpeg calls gets its own refusal, hence two equal rows.
        EXPECT_EQ(std::ranges::count(bench.texts(), refused), done ? 0 : 2);
    }
}

// Whoever has run one finds the next right below it.
TEST(Actions, LeaveTheCardsOfAnAnswerTogether) {
    ChatBench bench;
    bench.player.film = bench.film("clip.mp4");
    // The stop stands between the two on purpose: its own row must not come between the cards, so
    // both have to hang under the same row.
    play(bench, {call("ffmpeg", R"({"arguments":"-t 2","output":"first.mp4"})"),
                 call("vlc_navigate", R"({"command":"stop"})"),
                 call("ffmpeg", R"({"arguments":"-t 4","output":"second.mp4"})")});
    bench.until_answered();
    auto const cards = bench.chat.cards().all();
    ASSERT_THAT(cards, SizeIs(2));
    EXPECT_EQ(cards[0].under, cards[1].under);
}

TEST(Actions, WaitUntilThePreviewIsOver) {
    ChatBench bench;
    bench.player = {.film = bench.film("clip.mp4"), .previewing = true};
    play(bench, {call("vlc_navigate", R"({"command":"play"})")});
    // The answer ends while the play is still held back, so this waits for the end of answering
    // and not for the action.
    bench.until([&] { return !bench.chat.answering(); });
    EXPECT_EQ(bench.wishes_of<wish::DrivePlayer>().size(), 0);
    // The wish may be repeated while the preview lasts, so only the lower bound is fixed.
    EXPECT_GE(bench.wishes_of<wish::LeavePreview>().size(), 1);
    // A single frame without the preview is enough to release the held command, and it is sent
    // once.
    bench.player.previewing = false;
    bench.frame();
    EXPECT_EQ(bench.wishes_of<wish::DrivePlayer>().size(), 1);
}

TEST(Actions, MarkOnTheFilmWhatTheModelHasMeasured) {
    ChatBench bench;
    core::player::OpenedVideo opened;
    // Three seconds of pure silence, so the measurement must find one span that reaches to the end
    // of the file.
    opened.media.path = aiselkwin_tests::media("quiet.wav", {"-f", "lavfi", "-i", "anullsrc", "-t", "3"});
    opened.media.duration = core::seconds(3);
    opened.media.audio_tracks = {{.codec = "pcm_s16le"}};
    bench.player = {.film = std::make_shared<core::player::OpenedVideo const>(opened), .ffmpeg = "ffmpeg"};
    play(bench, {call("analyze", R"({"kind":"silences"})")});
    bench.until_answered();
    auto const marked = bench.wishes_of<wish::MarkSpans>();
    ASSERT_THAT(marked, SizeIs(1));
    ASSERT_THAT(marked[0].spans, SizeIs(1));
    EXPECT_EQ(marked[0].spans[0].end, core::seconds(3));

    // It is open again, as after a preview.
    bench.player.film = std::make_shared<core::player::OpenedVideo const>(opened);
    bench.frame();
    EXPECT_THAT(bench.wishes_of<wish::MarkSpans>(), SizeIs(2));
}

TEST(Pictures, GoWithTheNextMessageOrToTheModel) {
    ChatBench bench;
    core::player::OpenedVideo opened;
    opened.media.path = aiselkwin_tests::small_film();
    bench.player = {.film = std::make_shared<core::player::OpenedVideo const>(opened), .ffmpeg = "ffmpeg"};
    bench.frame();
    // No video codec is set yet, so the film counts as sound only and has no frame to take.
    EXPECT_FALSE(bench.chat.can_capture()) << "a sound";
    opened.media.video_codec = "h264";
    bench.player.film = std::make_shared<core::player::OpenedVideo const>(opened);
    bench.frame();
    // The name says PNG but the bytes are plain text, so the refusal must come from the contents.
    auto const text_file = bench.folder.file("words.png", "no picture");
    bench.chat.attach_pictures({text_file});
    bench.chat.capture_frame();
    EXPECT_FALSE(bench.chat.can_capture());
    // Asked for while the first capture is still under way, this one adds nothing: the composer
    // ends up with one picture.
    bench.chat.capture_frame();
    // Capturing is possible again when the first capture has ended, and the row appears when the
    // text file is refused. Both have to happen before the checks.
    bench.until([&] { return bench.chat.can_capture() && !bench.texts().empty(); });
    EXPECT_THAT(bench.texts(), ElementsAre(tr_args("Chat.NotAnImage", {"words.png"})));
    ASSERT_THAT(bench.chat.composer.images, SizeIs(1));
    EXPECT_EQ(bench.chat.composer.images[0].thumbnail->width, 112);
    // Empties the composer so that the picture just taken does not go out with the next message.
    bench.chat.composer = {};

    // The first answer asks for a frame and the second ends that round, after which the picture
    // goes out in the third request. The third answer asks for a frame again and is told that one
    // was already captured, which the fourth answer closes.
    bench.server.answer({.calls = {call("capture_frame", "{}")}});
    bench.server.answer({.text = {"I look."}});
    bench.server.answer({.text = {"Colour bars."}, .calls = {call("capture_frame", "{}")}});
    bench.server.answer({.text = {"That is all."}});
    bench.say("What is there?");
    bench.until([&] { return bench.server.requests().size() == 4 && !bench.chat.hold(); });
    EXPECT_THAT(bench.texts(), Contains(tr("Chat.FrameCaptured")));
    // Requests count from 0, so this is the third, the first one that carries the picture.
    EXPECT_THAT(bench.server.requests()[2].body, testing::HasSubstr("image_url"));
    EXPECT_THAT(bench.texts().back(), testing::HasSubstr("already captured"));
}

TEST(Pictures, GoToTheModelWithNothingAboutAnotherFilm) {
    ChatBench bench;
    core::player::OpenedVideo opened;
    opened.media.path = aiselkwin_tests::small_film();
    opened.media.video_codec = "h264";
    opened.ffmpeg = {"ffmpeg", "ffprobe"};
    // The name serves as a marker: it is looked for in the request to prove which film the request
    // describes.
    opened.beside.included = {"its own.srt"};
    bench.player = {.film = std::make_shared<core::player::OpenedVideo const>(opened), .ffmpeg = "ffmpeg"};
    auto const party = bench.folder.path() / "party.mp4";
    std::filesystem::copy_file(opened.media.path, party);
    bench.server.answer(
        {.calls = {call("capture_frame", "{}"),
                   call("app_command", R"({"command":"open_video","value":")" + party.native() + "\"}")}});
    bench.server.answer({.text = {"I look."}});
    bench.server.answer({.text = {"Colour bars."}});
    bench.say("What is there?");
    // Waits until the command to open the other film is out; only then does the player switch,
    // while the picture still has to be sent.
    bench.until([&] { return bench.wishes_of<wish::RunCommand>().size() == 1; });
    core::player::OpenedVideo other;
    other.media.path = party;
    other.beside.included = {"party.srt"};
    bench.player = {.film = std::make_shared<core::player::OpenedVideo const>(other),
                    .audio_tracks = {"of the party"},
                    .ffmpeg = "ffmpeg"};
    bench.until([&] { return bench.server.requests().size() == 3 && !bench.chat.hold(); });
    // The third request brings the picture. It must still describe the film the picture was taken
    // from, though the player already holds the other one with its own companion and audio track.
    auto const sent = bench.server.requests()[2].body;
    EXPECT_THAT(sent, testing::HasSubstr("image_url"));
    EXPECT_THAT(sent, testing::HasSubstr("its own.srt"));
    EXPECT_THAT(sent, testing::Not(testing::HasSubstr("party.srt")));
    EXPECT_THAT(sent, testing::Not(testing::HasSubstr("of the party")));
}

TEST(Pictures, ShrinkToThumbnails) {
    struct {
        // Wide pictures shrink to 112 across in proportion: 1080 * 112 / 1920 = 63. A small one
        // keeps its size, and 1 * 112 / 1000 would fall below one row, so the height is held at 1.
        std::uint32_t width, height, small_width, small_height;
    } const cases[] = {{1920, 1080, 112, 63}, {50, 20, 50, 20}, {1000, 1, 112, 1}};
    for (auto const& c : cases) {
        // Four bytes for each pixel, all of the same value; only the sizes matter here.
        std::vector<std::uint8_t> const pixels(std::size_t{4} * c.width * c.height, 200);
        auto const file = core::media::png::encode(c.width, c.height, pixels).value();
        std::string const data(reinterpret_cast<char const*>(file.data()), file.size());
        auto const small = thumbnail_of({.media_type = "image/png", .data = data});
        ASSERT_TRUE(small);
        EXPECT_EQ(small->width, c.small_width);
        EXPECT_EQ(small->height, c.small_height);
        EXPECT_EQ(small->rgba.size(), std::size_t{4} * c.small_width * c.small_height);
        // The declared type has to agree with the bytes: a PNG under the name of a JPEG gives no
        // thumbnail.
        EXPECT_FALSE(thumbnail_of({.media_type = "image/jpeg", .data = data}));
        auto huge = data;
        // In a PNG the width starts at byte 16 and the height at byte 20, highest byte first, so a
        // 1 there adds 2^24 to each.
        huge[16] = huge[20] = 1; // sixteen million points each way
        EXPECT_FALSE(thumbnail_of({.media_type = "image/png", .data = huge}));
    }
}

TEST(Search, GoesRoundTheRowsThatHoldTheWords) {
    Rows rows;
    rows.append(RowKind::User, "Where is the FOX?");
    rows.append(RowKind::Answer, "In the wood.");
    rows.append(RowKind::Answer, "Foxes sleep by day.");
    Search search;
    search.open();
    // Spaces alone are no query and must not match every row.
    search.query = "  ";
    search.search_matches(rows.all());
    EXPECT_EQ(search.matches(), 0);
    // The leading space is dropped and case does not count: FOX in the first row and Foxes in the
    // third both match.
    search.query = " fox";
    search.search_matches(rows.all());
    EXPECT_EQ(search.matches(), 2);
    EXPECT_EQ(search.take_scroll(), rows.all()[0].id);
    // Taking the scroll target also clears it, so one match scrolls the view once.
    EXPECT_FALSE(search.take_scroll());
    // Backwards from the first match wraps to the last, and the step forward after it wraps to the
    // first again.
    search.step_search_match(false);
    EXPECT_EQ(search.hit(), rows.all()[2].id);
    search.step_search_match(true);
    EXPECT_EQ(search.current(), 0);
    // Stands on the second match when its row is taken away. The next search has to fall back to a
    // match that still exists.
    search.step_search_match(true);
    rows.replace({rows.all().begin(), rows.all().begin() + 1});
    search.search_matches(rows.all());
    EXPECT_EQ(search.hit(), rows.all()[0].id);
}

} // namespace
} // namespace AiSelkwin::session
