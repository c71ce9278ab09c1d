/*
 * Takes still pictures from films through ffmpeg and loads pictures that the user attaches. Real
 * captures run on a small generated film and are measured with ffprobe or compared byte by byte,
 * which shows whether two positions give the same frame. Failures are staged with small scripts
 * that stand in for ffmpeg. The last tests check attached files by name, size and content, and the
 * warning for models that probably cannot see them.
 */
#include "core/vision/capture.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gmock/gmock.h>

namespace aiselkwin_core::vision::capture {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::small_film;
using aiselkwin_tests::TemporaryFolder;

// "320,180", as ffprobe reads the encoded picture back.
std::string size_of(ImageAttachment const& picture) {
    TemporaryFolder const folder;
    auto const file = folder.file("picture", picture.data);
    auto const run = process::run_program(
        "ffprobe", {"-v", "error", "-show_entries", "stream=width,height", "-of", "csv=p=0", file.native()},
        std::chrono::minutes(1));
    // A failed run gives its error text, which then shows up in the comparison instead of a bare
    // mismatch.
    return run ? run->stdout_text : text_of(run.error());
}

TEST(Capture, TakesOneFrame) {
    // The width is an upper limit: a film 320 wide is not enlarged to 1280.
    auto const large = capture_args("ffmpeg", small_film(), milliseconds(1500), 1280, Encoding::Png);
    ASSERT_TRUE(large) << capture_error_text(large.error());
    EXPECT_EQ(large->media_type, "image/png");
    EXPECT_EQ(size_of(*large), "320,180\n");
    auto const small = capture_args("ffmpeg", small_film(), {}, 101, Encoding::Jpeg);
    ASSERT_TRUE(small) << capture_error_text(small.error());
    EXPECT_EQ(small->media_type, "image/jpeg");
    // The height follows the width: 101 * 180 / 320 = 56.8, cut to 56.
    EXPECT_EQ(size_of(*small), "101,56\n");
    EXPECT_NE(capture_args("ffmpeg", small_film(), seconds(1), 1280, Encoding::Png)->data, large->data);

    // ffmpeg can read a file with sound alone, but there is no picture in it to write.
    auto const deaf = capture_args("ffmpeg", aiselkwin_tests::small_sound(), {}, 1280, Encoding::Png);
    ASSERT_FALSE(deaf);
    EXPECT_EQ(capture_error_text(deaf.error()), "ffmpeg wrote no frame at this position");
}

// 25 pictures a second; a transport stream does not know where its key frames are.
TEST(Capture, TakesTheFrameOnTheScreen) {
    auto const stream = aiselkwin_tests::media("film.ts", {"-i", small_film().native(), "-c", "copy"});
    for (auto const& film : {small_film(), stream}) {
        // A failure returns its text in place of the picture. Should both captures fail alike, the
        // two checks for different pictures would catch it.
        auto const at = [&](std::uint64_t time) {
            auto const frame = capture_args("ffmpeg", film, milliseconds(time), 1280, Encoding::Png);
            return frame ? frame->data : capture_error_text(frame.error());
        };
        // A picture lasts 40 ms, so the one from 1480 stands until 1520. One millisecond is
        // allowed for rounding: 1519 already gives the next picture. At 2000 the picture from 1960
        // is still the one to show.
        EXPECT_TRUE(at(1480) == at(1518)) << film; // the pictures would be long to print
        EXPECT_TRUE(at(1480) != at(1520)) << film;
        EXPECT_TRUE(at(1519) == at(1520)) << "a moment told in milliseconds may be rounded down";
        EXPECT_TRUE(at(1960) == at(2000)) << film;
    }
}

// ffmpeg finds the key frame that ends a pause within it.
TEST(Capture, TakesTheFrameThatStandsThere) {
    // The filter keeps the pictures up to 0.52 s and from 1.48 s on, and vfr leaves the gap open
    // instead of filling it with copies. The backslash keeps the comma inside the expression, as a
    // bare one would end the filter.
    auto const film = aiselkwin_tests::media(
        "standing.mp4", {"-i", small_film().native(), "-vf", "select=lte(t\\,0.52)+gte(t\\,1.48)", "-vsync",
                         "vfr", "-c:v", "libx264", "-bf", "2", "-force_key_frames", "1.48"});
    auto const frame = [&](std::uint64_t time) {
        return capture_args("ffmpeg", film, milliseconds(time), 1280, Encoding::Png).value().data;
    };
    // Nothing new appears between 520 and 1480, so 1440 must show the picture from before the
    // pause, not the nearer one after it.
    EXPECT_TRUE(frame(520) == frame(1440));
    EXPECT_TRUE(frame(520) != frame(1480));
    auto const sheet = [&](std::vector<Duration> const& positions) {
        return contact_sheet("ffmpeg", film, positions, 2).value().data;
    };
    // A contact sheet must follow the same rule: 520 and 1000 lie in one pause, so both sheets are
    // equal.
    EXPECT_TRUE(sheet({{}, milliseconds(520), milliseconds(1480)}) ==
                sheet({{}, milliseconds(1000), milliseconds(1480)}));
}

TEST(Capture, ShowsAnamorphicFilmsAsTheyAreSeen) {
    // With setsar=2 a stored pixel is shown twice as wide as it is high, so 160 by 180 must come
    // out as 320 by 180.
    auto const film = aiselkwin_tests::media(
        "wide.mp4", {"-i", small_film().native(), "-vf", "scale=160:180,setsar=2", "-frames:v", "5"});
    EXPECT_EQ(size_of(capture_args("ffmpeg", film, {}, 1280, Encoding::Png).value()), "320,180\n");
    auto const photo = aiselkwin_tests::media("photo.jpg", {"-i", small_film().native(), "-frames:v", "1"});
    EXPECT_EQ(size_of(capture_args("ffmpeg", photo, {}, 1280, Encoding::Png).value()), "320,180\n");
}

TEST(Capture, LaysOutAContactSheet) {
    // Tiles are 320 by 180. Twenty in five columns make four rows, 1600 by 720. No columns are
    // taken as one, and eight columns for three pictures shrink to three, so no empty tiles are
    // added.
    struct {
        std::size_t positions;
        std::uint32_t columns;
        char const* size;
    } const cases[] = {{20, 5, "1600,720\n"}, {3, 0, "320,540\n"}, {3, 8, "960,180\n"}};
    for (auto const& c : cases) {
        std::vector<Duration> const positions(c.positions, milliseconds(500));
        auto const sheet = contact_sheet("ffmpeg", small_film(), positions, c.columns);
        ASSERT_TRUE(sheet) << capture_error_text(sheet.error());
        EXPECT_EQ(size_of(*sheet), c.size);
    }
    // Without positions the answer comes before ffmpeg is started, otherwise the missing program
    // would be the error.
    EXPECT_TRUE(std::holds_alternative<NoFrame>(contact_sheet("/none", small_film(), {}, 5).error()));
}

TEST(Capture, TellsWhyThereIsNoPicture) {
    TemporaryFolder const folder;
    // The second script writes the first bytes of a JPEG where a PNG was asked for. The third
    // never ends by itself, so the size limit has to stop the reading.
    struct {
        char const* ffmpeg;
        char const* text;
    } const cases[] = {
        {"exit 0", "ffmpeg wrote no frame at this position"},
        {"printf '\\377\\330\\377'", "ffmpeg wrote no frame at this position"}, // not what was asked for
        {"cat /dev/zero", "the frame is larger than 20971520 bytes"},
    };
    for (auto const& c : cases) {
        auto const picture =
            capture_args(folder.program("ffmpeg", c.ffmpeg), "film.mp4", {}, 768, Encoding::Png);
        ASSERT_FALSE(picture) << c.ffmpeg;
        EXPECT_EQ(capture_error_text(picture.error()), c.text) << c.ffmpeg;
    }
    EXPECT_EQ(capture_error_text(capture_args("/none", "film.mp4", {}, 768, Encoding::Png).error()),
              "could not start ffmpeg: No such file or directory");
    CancelFlag unwanted;
    // The stop is requested before the call. With exec, sleep takes the place of the shell, so
    // stopping the program leaves no child behind.
    unwanted.request_stop();
    EXPECT_EQ(capture_error_text(capture_args(folder.program("ffmpeg", "exec sleep 60"), "film.mp4", {}, 768,
                                              Encoding::Png, unwanted.get_token())
                                     .error()),
              "the capture was cancelled");
}

TEST(Attachment, IsWhatItsContentSays) {
    TemporaryFolder const folder;
    std::string const png = "\x89PNG\r\n\x1a\n and the rest";
    fs::create_directory(folder.path() / "folder.png");
    fs::create_symlink("photo.JPG", folder.path() / "link.png");
    // One byte over the limit of 10 * 1024 * 1024. The file holds just zeros, yet the answer is
    // about its size, so size is checked before content.
    fs::resize_file(folder.file("large.png"), 10'485'761);
    fs::resize_file(folder.file("fits.png", png), 10'485'760);
    // The extension decides whether a file is considered, the content decides its type: a PNG
    // called photo.JPG is sent as image/png, but the same bytes as photo.gif are refused. The link
    // is refused for being a link, as its target exists by the time it is loaded.
    struct {
        fs::path path;
        char const* answer;
    } const cases[] = {
        {folder.file("photo.JPG", png), "image/png"},
        {folder.file("photo.jpeg", "\xff\xd8\xff"), "image/jpeg"},
        {folder.file("photo.webp", "RIFF1234WEBP"), "image/webp"},
        {folder.path() / "fits.png", "image/png"},
        {folder.path() / "large.png", "too large (10485761 bytes, at most 10485760)"},
        {folder.file("photo.gif", png), "not a png, jpg, jpeg or webp file"},
        {folder.file("note.webp", "RIFF"), "its content is not a png, jpeg or webp image"},
        {folder.path() / "folder.png", "not a file"},
        {folder.path() / "link.png", "not a file"},
        {folder.path() / "none.png", "not a file"},
    };
    for (auto const& c : cases) {
        auto const picture = load_attachment(c.path);
        EXPECT_EQ(picture ? picture->media_type : attachment_error_text(picture.error()), c.answer) << c.path;
    }
}

// The warning needs both an attached picture and a model not known to see: without pictures the
// same model gives none.
TEST(Attachment, ComesWithAWarningUnlessTheModelSees) {
    std::vector<ImageAttachment> const images(1);
    auto const notice = vision_notice("ollama", "llama3.1", images);
    ASSERT_TRUE(notice);
    EXPECT_THAT(*notice, testing::HasSubstr("\"llama3.1\" likely does not support image analysis"));
    EXPECT_EQ(vision_notice("ollama", "llava:13b", images), std::nullopt);
    EXPECT_EQ(vision_notice("ollama", "llama3.1", {}), std::nullopt);
}

} // namespace
} // namespace aiselkwin_core::vision::capture
