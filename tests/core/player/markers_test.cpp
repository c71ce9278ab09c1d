/*
 * Checks how the start and end markers of a film are kept, as a small JSON file per film whose
 * name is derived from the film's key. The free functions read and write that file directly, while
 * MarkersStore answers from memory and leaves the file to its writer. That is why stop_writer()
 * comes before a test looks at what was stored. A file that cannot be used counts as no markers
 * and leaves a warning in the log.
 */
#include "core/media/video_key.h"
#include "core/player/markers.h"
#include "tests/support/log_lines.h"
#include "tests/support/temporary_folder.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace aiselkwin_core::player::markers {
namespace {

using testing::HasSubstr;

// The members are initialised in the order they stand in, each from those above it, so they cannot
// be rearranged freely.
class MarkersFile : public testing::Test {
protected:
    aiselkwin_tests::TemporaryFolder folder;
    std::filesystem::path store = folder.path() / "markers";
    std::filesystem::path video = folder.file("film.mp4");
    std::string key = chat::history_store::video_key(video);
    std::filesystem::path file = chat::history_store::file_name_for(store, key);
};

TEST_F(MarkersFile, BringsBackWhatWasSet) {
    EXPECT_EQ(read_markers_file(store, key), Markers());
    // Just under two seconds. Whole milliseconds are stored and the rest is cut off, not rounded,
    // which gives 1999 and not 2000.
    Markers const markers{.start = Duration(1, 999'999'900), .end = {}};
    ASSERT_TRUE(write_markers_file(store, key, markers));
    EXPECT_EQ(aiselkwin_tests::read_file(file),
              fmt::format(R"({{"version":1,"video":"{}","start_ms":1999,"end_ms":null}})", video.native()));
    // A link leads to the same key as the film itself, so the markers are found through either
    // name.
    std::filesystem::create_symlink(video, folder.path() / "link.mp4");
    EXPECT_EQ(read_markers_file(store, chat::history_store::video_key(folder.path() / "link.mp4")),
              Markers{.start = milliseconds(1999)});

    auto const refused = write_markers_file(folder.path() / "IASELKWIN/markers", key, markers);
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().text(), "the old version's folder is never written");
    EXPECT_FALSE(std::filesystem::exists(folder.path() / "IASELKWIN"));
}

TEST_F(MarkersFile, IgnoresFilesThatItCannotTrust) {
    auto const record = [&](std::string_view members) {
        return fmt::format(R"({{{},"video":"{}"}})", members, video.native());
    };
    // Blanks behind the object leave the JSON valid, so size alone decides: 65536 bytes are read,
    // 65537 are not. A size below the text's own length would wrap in the subtraction.
    auto const padded = [&](std::size_t size) {
        auto text = record(R"("version":1,"end_ms":5000)");
        return text + std::string(size - text.size(), ' ');
    };
    struct {
        std::string content;
        Markers markers;
        char const* log;
    } const cases[] = {
        {record(R"("version":1,"colour":"red")"), {}, "INFO markers read: start none, end none"},
        {padded(65536), {.end = seconds(5)}, "INFO markers read: start none, end 00:00:05.000"},
        {padded(65537), {}, "WARN markers too large (65537 bytes), ignored: "},
        {record(R"("version":2)"), {}, "WARN markers of format 2 (expected 1), ignored: "},
        {record(R"("version":1,"start_ms":-5)"), {}, "WARN markers corrupt, ignored (start_ms is no time): "},
        {R"({"version":1)", {}, "WARN markers corrupt, ignored ("},
    };
    aiselkwin_tests::LogLines log;
    for (auto const& c : cases) {
        folder.file(file, c.content);
        EXPECT_EQ(read_markers_file(store, key), c.markers) << c.log;
        EXPECT_THAT(log.take(), testing::ElementsAre(HasSubstr(c.log)));
    }
}

TEST_F(MarkersFile, AnswersFromMemoryUntilTheWriterHasWritten) {
    using std::chrono::steady_clock;
    // Without a folder the store has nothing but its memory and must answer just the same.
    for (bool const kept : {true, false}) {
        MarkersStore markers(kept ? std::optional(store) : std::nullopt);
        for (int second = 1; second <= 20; ++second)
            markers.write(key, {.start = seconds(second)});
        EXPECT_EQ(markers.read(key).start, seconds(20));
        markers.stop_writer(steady_clock::now() + std::chrono::seconds(30));
    }
    // This was written in the first round, the one with a folder. However many of the twenty
    // writes reached the disk, the last one must stand there.
    EXPECT_EQ(read_markers_file(store, key).start, seconds(20));
}

TEST_F(MarkersFile, GoWithTheirFilmWhateverAnotherLeftUnderItsNewName) {
    auto const gone = folder.path() / "gone.mp4";
    // A film without markers counts too: its emptiness must replace the 9 and 10 seconds, or it
    // would take over another film's markers.
    for (Markers const own : {Markers{.start = seconds(1)}, Markers()}) {
        MarkersStore markers(store);
        markers.write(key, own);
        markers.write(gone.native(), {.start = seconds(9), .end = seconds(10)});
        std::filesystem::rename(video, gone);
        markers.follow_move(video, gone);
        markers.stop_writer(std::chrono::steady_clock::now() + std::chrono::seconds(30));
        EXPECT_EQ(read_markers_file(store, gone.native()), own);
        // The next round needs the film under its old name again.
        std::filesystem::rename(gone, video);
    }
}

} // namespace
} // namespace aiselkwin_core::player::markers
