/*
 * Checks how a finished transcript is named beside its video, and how a missing model is reported.
 * The naming cases share one folder and run in order, since each leaves its file behind for the
 * next.
 */
#include "core/whisper/transcriber.h"

#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::whisper {
namespace {

using aiselkwin_tests::TemporaryFolder;

TEST(TranscribedSubtitles, TakeAFreeNameBesideTheVideo) {
    TemporaryFolder const folder;
    folder.file("talk.fr.srt", "the user's own");
    // With ".mp4" this makes 255 bytes, the longest file name that common Linux file systems take.
    // The suffix ".en.srt" needs 7, so the expected name keeps 248 letters of the stem.
    std::string const long_name(251, 'a');
    struct {
        std::filesystem::path media;
        std::optional<std::string> language;
        std::string expected;
    } const cases[] = {{"talk.mp4", "fr", "talk.1.fr.srt"},
                       {"talk.mp4", "fr", "talk.2.fr.srt"},
                       {"talk.mp4", {}, "talk.auto.srt"},
                       {long_name + ".mp4", "en", long_name.substr(0, 248) + ".en.srt"}};
    for (auto const& c : cases) {
        auto const made = folder.file("work/transcript.srt", "words");
        EXPECT_EQ(output_name(made, folder.path() / c.media, c.language).value(), folder.path() / c.expected);
        EXPECT_EQ(aiselkwin_tests::read_file(folder.path() / c.expected), "words");
    }
    EXPECT_EQ(aiselkwin_tests::read_file(folder.path() / "talk.fr.srt"), "the user's own");
    // A language that would lead out of the video's folder has to be refused.
    EXPECT_FALSE(output_name(folder.file("t.srt"), folder.path() / "talk.mp4", "../fr"));
}

TEST(TranscriptionError, NamesTheModelThatIsMissing) {
    EXPECT_EQ(text_of(ModelMissing{find_model("base")}),
              "the Whisper model \"base\" is not installed: download it (148 MB) first");
}

} // namespace
} // namespace aiselkwin_core::whisper
