/*
 * Runs subtitle edits on small files in a temporary folder and checks the name, the report and the
 * content of what they write. The fixture turns an operation and some file names into a request,
 * starts the work if the request is accepted, and waits for its result. Files pile up within a
 * test, so the numbers in the expected names depend on the order of the cases.
 */
#include "core/jobs/workers.h"

#include "tests/support/temporary_folder.h"

#include <chrono>
#include <gtest/gtest.h>

namespace aiselkwin_core::jobs {
namespace {

namespace fs = std::filesystem;

class SubtitleEdit : public testing::Test {
protected:
    // Folds each way an edit can end into one string: the refusal of the request, a note that time
    // ran out, the result's text if no file came out, or else the file name with its detail.
    std::string edit(chat::SubtitleOperation operation, std::vector<std::string> const& further = {}) const {
        std::vector<fs::path> paths{input};
        for (auto const& name : further)
            paths.push_back(folder.path() / name);
        auto request = subtitle_edit_request({.operation = std::move(operation)}, paths);
        if (!request) return request.error();
        auto work = start_subtitle_edit(*std::move(request));
        auto const* const result =
            work.wait_until(std::chrono::steady_clock::now() + std::chrono::seconds(60));
        if (!result) return "still running";
        if (!result->output) return result->text;
        auto const name = result->output->filename().string();
        return result->detail ? name + ": " + *result->detail : name;
    }
    std::string content(std::string const& name) const {
        return aiselkwin_tests::read_file(folder.path() / name);
    }

    // Must be declared before input, whose initialiser creates its file in this folder.
    aiselkwin_tests::TemporaryFolder const folder;
    fs::path const input = folder.file("subs.srt", "1\n00:00:03,000 --> 00:00:06,000\nHello\n");
};

TEST_F(SubtitleEdit, WritesANewFileBesideTheOldOne) {
    folder.file("more.srt", "1\n00:00:08,000 --> 00:00:09,000\nBye\n");
    // "never" is no time, so this block cannot be read. The merge leaves it out and counts it
    // instead of failing.
    folder.file("broken.srt", "1\n00:00:08,000 --> never\nBye\n");
    // A shift of -5000 ms would move 3 s to -2 s, so the start stops at 0 while the end becomes 1
    // s. From 24 to 25 fps, times shrink by 24/25: 3.000 s becomes 2.880 s. A wished name is
    // passed over if it is taken, as more.srt is, or has the wrong format, as no.srt has for a
    // conversion to vtt.
    struct {
        chat::SubtitleOperation operation;
        std::vector<std::string> further;
        std::string told, holds;
    } const cases[] = {
        {chat::ShiftTimes{-5000}, {}, "subs.shift.srt", "00:00:00,000 --> 00:00:01,000"},
        {chat::ShiftTimes{1000}, {}, "subs.shift-1.srt", "00:00:04,000 --> 00:00:07,000"},
        {chat::ShiftTimes{0}, {"asked.vtt"}, "asked.vtt", "WEBVTT"},
        {chat::ShiftTimes{0}, {"more.srt"}, "subs.shift-2.srt", "Hello"},
        {chat::ChangeFps{24, 25}, {}, "subs.fps.srt", "00:00:02,880 --> 00:00:05,760"},
        {chat::Convert{"VTT"}, {}, "subs.vtt", "WEBVTT"},
        {chat::Convert{"vtt"}, {"no.srt"}, "subs-1.vtt", "WEBVTT"},
        {chat::Merge{}, {"more.srt"}, "subs.merged.srt", "Bye"},
        {chat::Merge{}, {"more.srt", "both.ass"}, "both.ass", "Dialogue:"},
        {chat::Reencode{}, {"copy.vtt"}, "subs.utf8.srt: read as UTF-8, written as UTF-8", "Hello"},
        {chat::Merge{}, {"broken.srt"}, "subs.merged-1.srt: 1 unreadable block(s) left out", "Hello"},
    };
    for (auto const& c : cases) {
        EXPECT_EQ(edit(c.operation, c.further), c.told);
        // Without a colon find returns npos, and substr then gives the whole name.
        auto const name = c.told.substr(0, c.told.find(':'));
        EXPECT_TRUE(content(name).contains(c.holds)) << c.told << "\n" << content(name);
    }
    EXPECT_TRUE(
        edit(chat::Reencode{{}, "utf-16"}).ends_with(" · not as utf-16: new subtitles are always UTF-8"));
}

TEST_F(SubtitleEdit, WritesNothingWhenItFails) {
    EXPECT_EQ(edit(chat::ChangeFps{0, 23.976}), "frame rates must be positive: 0 -> 23.976");
    EXPECT_EQ(edit(chat::Convert{"doc"}), "unknown subtitle format doc: expected srt, vtt or ass");
    EXPECT_EQ(edit(chat::Merge{}), "merge needs a second subtitle file: nothing was written");
    // The one entry is the input that the fixture wrote.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), fs::directory_iterator()), 1);
}

TEST_F(SubtitleEdit, TakesOnlySubtitles) {
    chat::SubtitleEdit const again{.operation = chat::Reencode{}}, merge{.operation = chat::Merge{}};
    for (auto const* const name : {"subs.srt", "notes.txt", "old.sub", "B.VTT"})
        EXPECT_TRUE(subtitle_edit_request(again, {folder.path() / name})) << name;
    // The name decides, as most files in these two lists do not exist. ".srt" is refused because a
    // leading dot starts a hidden name, not an extension.
    for (auto const* const name : {"film.mp4", "song.mp3", "subs", ".srt"})
        EXPECT_FALSE(subtitle_edit_request(again, {folder.path() / name})) << name;
    EXPECT_FALSE(subtitle_edit_request(merge, {input, folder.path() / "film.mp4"}));
    // The last path is not there yet: with two inputs before it, it is accepted as the wished
    // output.
    EXPECT_TRUE(subtitle_edit_request(merge, {input, input, folder.path() / "both.srt"}));
}

} // namespace
} // namespace aiselkwin_core::jobs
