/*
 * Builds a subtitle track out of raw bytes, muxes it into a black film and checks that VideoPipe
 * paints it into the decoded pictures at the right times. SubtitleOfPictures appends one packet
 * after another to bytes, which the test writes to a file for ffmpeg to read. The pipe is then
 * started at several places in the film, and one point of each picture tells whether the white
 * square is there.
 */
#include "core/player/video_pipe.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::player {
namespace {

// A Blu-ray subtitle stream, written by hand since ffmpeg makes none: a white square from one time to
// another.
class SubtitleOfPictures {
public:
    SubtitleOfPictures& show(std::uint32_t seconds) {
        composition(seconds, true);
        window(seconds);
        segment(seconds, 0x14, {0, 0, 1, 235, 128, 128, 255}); // colour 1 is white
        // The length covers four bytes for width and height and five for each of the eight rows,
        // 44 in all.
        std::vector<int> square = {0, 0, 0, 0xC0, 0, 0, 4 + 5 * 8, 0, 8, 0, 8};
        for (int row = 0; row < 8; ++row)
            square.insert(square.end(), {0, 0x88, 1, 0, 0}); // eight points, end of the row
        segment(seconds, 0x15, square);
        segment(seconds, 0x80, {});
        return *this;
    }
    // Sends a composition that holds no object, which takes the square off the screen again.
    SubtitleOfPictures& clear(std::uint32_t seconds) {
        composition(seconds, false);
        window(seconds);
        segment(seconds, 0x80, {});
        return *this;
    }
    std::string bytes;

private:
    void composition(std::uint32_t seconds, bool shown) {
        std::vector<int> payload = {0, 64, 0, 36, 0x10, 0, int(seconds), shown ? 0x80 : 0, 0, 0, shown};
        if (shown) payload.insert(payload.end(), {0, 0, 0, 0, 0, 28, 0, 14});
        segment(seconds, 0x16, payload);
    }
    void window(std::uint32_t seconds) { segment(seconds, 0x17, {1, 0, 0, 28, 0, 14, 0, 8, 0, 8}); }
    // Times count in 90000ths of a second, highest byte first, so second 3 is 270000. The size is
    // written as a zero and one byte, so a payload must stay below 256 bytes; the square, the
    // longest, has 51.
    void segment(std::uint32_t seconds, int kind, std::vector<int> const& payload) {
        auto const time = seconds * 90'000;
        bytes += "PG";
        for (int const shift : {24, 16, 8, 0})
            bytes += static_cast<char>(time >> shift);
        bytes += std::string(4, '\0') + static_cast<char>(kind) + '\0' + static_cast<char>(payload.size());
        for (int const byte : payload)
            bytes += static_cast<char>(byte);
    }
};

// They were made for the whole picture, before the film lost its black bars.
TEST(VideoPipe, BurnsInSubtitlesThatArePictures) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const words = folder.file("words.sup", SubtitleOfPictures().show(1).clear(3).show(5).clear(6).bytes);
    // ffmpeg moves the beginning of an input to zero, which would bring the first square from 1 s
    // to 0. The offset of 1 puts it back.
    auto const film = aiselkwin_tests::media(
        "pictures-as-words.mkv",
        {"-f",         "lavfi", "-i",   "color=c=black:s=64x26:r=25:d=8",
         "-f",         "lavfi", "-i",   "sine=d=8",
         "-itsoffset", "1",     "-i",   words,
         "-map",       "0",     "-map", "1",
         "-map",       "2",     "-c:v", "libx264",
         "-bf",        "3",     "-c:s", "copy"}); // pictures that are stored out of their order
    // A start at 2 falls into a square that was sent at 1 and must be there from the first picture
    // on; 4 falls between two squares.
    for (std::uint64_t const start : {0, 2, 4}) {
        auto pipe = VideoPipe::start({.ffmpeg = "ffmpeg",
                                      .source = film,
                                      .overlay_subtitle = 0,
                                      .start = seconds(start),
                                      .width = 64,
                                      .height = 26,
                                      .has_sound = true},
                                     PictureFormat::Yuv420p);
        ASSERT_TRUE(pipe);
        std::size_t pictures = 0;
        while (auto const frame = pipe->wait_for_next()) {
            ++pictures;
            auto const within = [&](std::uint64_t from, std::uint64_t to) {
                return frame->pts >= seconds(from) && frame->pts < seconds(to);
            };
            // Row 8, column 32 of the brightness. The square was made for rows 14 to 21 of 36, so
            // it covers this point only when it is moved up to suit the 26 rows of the film.
            auto const middle = std::to_integer<int>(frame->pixels.bytes()[8 * 64 + 32]);
            if (within(1, 3) || within(5, 6)) {
                EXPECT_GT(middle, 200) << start << " at " << frame->pts.seconds();
            } else if (within(0, 1) || within(3, 5) || within(6, 8)) {
                EXPECT_LT(middle, 20) << start << " at " << frame->pts.seconds();
            }
        }
        EXPECT_EQ(pipe->failure_text(), std::nullopt);
        // A start at 2 leaves 6 s or 150 pictures, of which one may be missing.
        EXPECT_GE(pictures, (8 - start) * 25 - 1);
    }
}

} // namespace
} // namespace aiselkwin_core::player
