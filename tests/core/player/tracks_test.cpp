/*
 * Takes subtitle tracks from being listed to being shown. Choosing a track yields a source only
 * when there is something to load. That source goes through extract_subtitle_track, and store_cues
 * puts the outcome, cues or an error, back under the same index, after which cue_at can answer.
 * The later tests call the extraction directly on films that ffmpeg builds from short subtitle
 * files, so ffmpeg and ffprobe must be on the path.
 */
#include "core/player/tracks.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>

namespace aiselkwin_core::player {
namespace {

// The cues overlap from second 2 to second 3. The italic tags must not reach the viewer, while the
// line break inside the second cue must.
constexpr char const* two_cues = "1\n00:00:01,000 --> 00:00:03,000\n<i>First</i>\n\n"
                                 "2\n00:00:02,000 --> 00:00:04,000\nSecond\nline\n\n";

// One track of each kind, whose place in the list is the index that select_subtitle, store_cues
// and find_file deal in. The file need not exist, since nothing is read here.
Tracks with_file(std::filesystem::path const& file) {
    Tracks tracks;
    tracks.subtitles = {{.label = "words", .source = EmbeddedText{0}},
                        {.label = "pictures", .source = EmbeddedBitmap{1}},
                        {.label = "file", .source = ExternalFile{file}}};
    return tracks;
}

TEST(Tracks, ShowWhatIsSaidAtEachMoment) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const file = folder.file("Film.SRT", two_cues);
    auto tracks = with_file(file);
    auto const source = tracks.select_subtitle(2);
    ASSERT_TRUE(source);
    // The track is chosen but its cues are not stored yet, so even a moment with speech shows
    // nothing.
    EXPECT_EQ(tracks.cue_at(seconds(2)), std::nullopt);
    EXPECT_EQ(tracks.store_cues(2, tracks::extract_subtitle_track(*source, "ffmpeg", "film.mkv")),
              std::nullopt);
    EXPECT_EQ(tracks.select_subtitle(2), std::nullopt); // loaded once
    // A cue holds from its start up to but not including its end: 1000 shows the first, 3000 no
    // longer does. At 2500 both hold and are joined by a line break in order of their start.
    struct {
        std::uint64_t ms;
        std::optional<std::string> text;
    } const cases[] = {{999, std::nullopt},
                       {1000, "First"},
                       {2500, "First\nSecond\nline"},
                       {3000, "Second\nline"},
                       {4000, std::nullopt}};
    for (auto const& c : cases)
        EXPECT_EQ(tracks.cue_at(milliseconds(c.ms)), c.text) << c.ms;

    // Folder, extension and case do not count, so "fiLM" finds "Film.SRT". The rest of the name
    // has to agree: "film.fr" is not "Film".
    EXPECT_EQ(tracks.find_file("elsewhere/fiLM.mkv"), 2);
    EXPECT_EQ(tracks.find_file("film.fr.mkv"), std::nullopt);
}

TEST(Tracks, AChoiceThatCannotBeShownIsNone) {
    auto tracks = with_file("/no/film.srt");
    // An index beyond the list leaves nothing selected.
    EXPECT_EQ(tracks.select_subtitle(7), std::nullopt);
    EXPECT_EQ(tracks.selected_subtitle, std::nullopt);
    EXPECT_EQ(tracks.select_subtitle(1), std::nullopt); // burnt in: nothing to load
    EXPECT_EQ(tracks.burnt_in(), 1);
    EXPECT_FALSE(tracks::extract_subtitle_track(EmbeddedBitmap{1}, "ffmpeg", "film.mkv"));

    // Choosing the file succeeds, because only the extraction opens it. Storing the error hands
    // back its text and undoes the choice.
    auto const source = tracks.select_subtitle(2);
    auto const failure = tracks.store_cues(2, tracks::extract_subtitle_track(*source, "ffmpeg", "film.mkv"));
    EXPECT_THAT(failure, testing::Optional(testing::HasSubstr("No such file")));
    EXPECT_EQ(tracks.selected_subtitle, std::nullopt);
    // An outcome for a track that is not the chosen one is dropped without a message.
    EXPECT_EQ(tracks.store_cues(9, std::unexpected("late")), std::nullopt);

    aiselkwin_tests::TemporaryFolder const folder;
    // An empty file, another subtitle format and a cue of blanks only: a file without a single cue
    // to show is an error, not an empty list.
    for (auto const* const text : {"", "{25}{75}Another format", "1\n00:00:01,000 --> 00:00:02,000\n \n"})
        EXPECT_FALSE(
            tracks::extract_subtitle_track(ExternalFile{folder.file("film.srt", text)}, "ffmpeg", "film.mkv"))
            << text;
}

TEST(Tracks, ComeOutOfTheFilm) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const words = folder.file("words.srt", two_cues);
    // The same words go in twice, once as they are and once converted to ass, so both formats can
    // be held to the same text.
    auto const film =
        aiselkwin_tests::media("subtitled.mkv", {"-i", aiselkwin_tests::small_film(), "-i", words, "-i",
                                                 words, "-map", "0", "-map", "1", "-map", "2", "-c", "copy",
                                                 "-c:s:1", "ass", "-metadata:s:s:1", "language=fre"});
    auto const info = ffmpeg::probe::probe_media_info("ffprobe", film);
    ASSERT_TRUE(info);
    auto const tracks = tracks::of(*info);
    ASSERT_EQ(tracks.audio.size(), 1);
    ASSERT_EQ(tracks.subtitles.size(), 2);
    EXPECT_EQ(tracks.subtitles[1].label, "2 · fre · ass");
    for (auto const& track : tracks.subtitles) {
        auto const cues = tracks::extract_subtitle_track(track.source, "ffmpeg", film);
        ASSERT_TRUE(cues) << cues.error();
        EXPECT_EQ(tracks::find_cue(*cues, milliseconds(2500)), "First\nSecond\nline");
    }
    // The film has only two subtitle tracks, so ffmpeg itself fails, and its exit code and message
    // must come through.
    auto const missing = tracks::extract_subtitle_track(EmbeddedText{5}, "ffmpeg", film);
    ASSERT_FALSE(missing);
    EXPECT_THAT(missing.error(), testing::HasSubstr("could not be extracted: ffmpeg failed: exit code: 1: "));
}

TEST(Tracks, ShapesThatAnEmbeddedTrackDrawsAreNoWords) {
    aiselkwin_tests::TemporaryFolder const folder;
    // Both events hold at second 1. The first is all drawing commands between \p1 and \p0 and must
    // add neither text nor an empty line; in the second the tag goes and \N becomes a line break.
    auto const words =
        folder.file("words.ass", "[Script Info]\nScriptType: v4.00+\n\n[Events]\n"
                                 "Format: Layer, Start, End, Text\n"
                                 "Dialogue: 0,0:00:00.50,0:00:01.50,{\\p1}m 0 0 l 9 0 9 9{\\p0}\n"
                                 "Dialogue: 0,0:00:00.50,0:00:01.50,{\\i1}Said\\Ntwice\n");
    auto const film = aiselkwin_tests::media("drawn.mkv", {"-i", aiselkwin_tests::small_film(), "-i", words,
                                                           "-map", "0", "-map", "1", "-c", "copy"});
    auto const info = ffmpeg::probe::probe_media_info("ffprobe", film);
    ASSERT_TRUE(info);
    auto const cues =
        tracks::extract_subtitle_track(tracks::of(*info).subtitles.at(0).source, "ffmpeg", film);
    ASSERT_TRUE(cues) << cues.error();
    EXPECT_EQ(tracks::find_cue(*cues, seconds(1)), "Said\ntwice");
}

TEST(Tracks, AreReadWhereTheirHeaderTellsOfOtherFields) {
    aiselkwin_tests::TemporaryFolder const folder;
    // The header counts five fields, yet the event carries ten. Counted by the header, the text
    // would begin at "Ann,0,0,0,,"; and its own comma must not cut it short.
    auto const words =
        folder.file("words.ass", "[Script Info]\nScriptType: v4.00+\n\n[Events]\n"
                                 "Format: Layer, Start, End, Style, Text\n"
                                 "Dialogue: 0,0:00:00.50,0:00:01.50,Default,Ann,0,0,0,,Hello, you\n");
    auto const film = aiselkwin_tests::media("other_fields.mkv", {"-i", words, "-c", "copy"});
    auto const cues =
        tracks::extract_subtitle_track(EmbeddedText{0, subtitles::SubtitleFormat::Ass}, "ffmpeg", film);
    ASSERT_TRUE(cues) << cues.error();
    EXPECT_EQ(tracks::find_cue(*cues, seconds(1)), "Hello, you");
}

TEST(Tracks, FindFilesWhoseNamesAreNoText) {
    aiselkwin_tests::TemporaryFolder const folder;
    // The byte FF is not valid UTF-8, so a shown name has U+FFFD in its place. The lookup leads
    // from that name back to the real file; where nothing matches, it gives the plain joined path.
    auto const broken = folder.file("film\xFF.srt");
    EXPECT_EQ(tracks::file_in_folder(folder.path(), "film\uFFFD.srt"), broken);
    EXPECT_EQ(tracks::file_in_folder(folder.path(), "gone.srt"), folder.path() / "gone.srt");
}

} // namespace
} // namespace aiselkwin_core::player
