/*
 * Checks the log of the app's work and the page that shows it. Activities are pushed with an
 * instant; the log turns them into lines of text with the time since its start, counts the errors
 * and drops the oldest lines beyond a thousand. The page is drawn on a simulated screen, where
 * clicks lead to clipboard requests or to wishes that the test takes out and compares.
 */
#include "app/ui/activity_log/log_page.h"
#include "core/i18n.h"
#include "screen.h"

#include <gmock/gmock.h>

namespace AiSelkwin::ui::test {
namespace {

using activity_log::ActivityLog;
using aiselkwin_core::i18n::tr;
using std::chrono::milliseconds;
using std::chrono::seconds;
using testing::ElementsAre;
namespace activity = session::activity;

// A fixed instant instead of the clock's, so the times in the log follow exactly from what a test
// adds.
gui::Instant const start{std::chrono::hours(1)};

std::vector<std::string> texts(ActivityLog const& log) {
    std::vector<std::string> texts;
    for (auto const& entry : log.entries())
        texts.push_back(entry.text);
    return texts;
}

TEST(ActivityLog, TellsWhatEachWorkDid) {
    ActivityLog log(start);
    log.push(activity::Started{"ffmpeg -i a"}, start + milliseconds(2900));
    // A changed command rewrites the line of the started one and leaves its time alone. That is
    // why the first entry still stands at 2 seconds, cut down from 2.9.
    log.push(activity::CommandChanged{"ffmpeg -i b"}, start + seconds(9));
    log.push(activity::Transcribing{"a.mp4", "auto"}, start);
    log.push(activity::Created{"cut.mp4", milliseconds(2340), true}, start);
    log.push(activity::Created{"words.srt", seconds(61), false}, start);
    // A failure takes one line for its label and an indented one for each detail. All three count
    // as errors, which with the refusal below makes four.
    log.push(activity::Failed{"label", {"x", "y"}}, start);
    // An instant before the log's start is held at zero rather than shown as a negative time.
    log.push(activity::Refused{"no"}, start - seconds(1));
    log.push(activity::Undone{"cut.mp4", "/films"}, start);
    EXPECT_THAT(texts(log),
                ElementsAre("started: ffmpeg -i b", "transcription: a.mp4 (auto)",
                            "done, exit 0 in 2.3 s: cut.mp4", "done in 61.0 s: words.srt", "failed: label",
                            "    x", "    y", "refused by the barrier: no", "undo: cut.mp4"));
    EXPECT_EQ(log.entries().front().time, seconds(2));
    EXPECT_EQ(log.entries()[7].time, seconds(0));
    EXPECT_EQ(log.errors(), 4);
}

TEST(ActivityLog, KeepsTheNewestThousandLines) {
    ActivityLog log(start);
    log.push(activity::Refused{"first"}, start);
    log.push(activity::Started{"old"}, start);
    // With the two lines above this makes 1001, so the refusal drops out and the count of errors
    // falls back to 0. The started line is now the oldest.
    for (int i = 0; i < 999; i++)
        log.push(activity::Transcribing{"a.mp4", "auto"}, start);
    EXPECT_EQ(log.entries().size(), 1000);
    EXPECT_EQ(log.errors(), 0);
    log.push(activity::CommandChanged{"new"}, start);
    EXPECT_EQ(log.entries().front().text, "started: new");
    // This pushes the started line out. The next change of command has no line to rewrite and adds
    // one, as it also does after clear().
    log.push(activity::Transcribing{"a.mp4", "auto"}, start);
    log.push(activity::CommandChanged{"newer"}, start);
    EXPECT_EQ(log.entries().back().text, "started: newer") << "the line that it would replace is gone";
    log.clear();
    log.push(activity::CommandChanged{"newest"}, start);
    EXPECT_THAT(texts(log), ElementsAre("started: newest"));
}

TEST(ActivityLog, IsReadAndCopiedAsAPage) {
    ActivityLog log(start);
    activity_log::LogPage page;
    session::Wishes wishes;
    Screen screen([&](gui::Ui& ui) {
        if (page.is_open()) page.show(ui, log, wishes);
    });
    // Clicks the copy button within one frame and returns the text of the clipboard request, or an
    // empty string if none was made.
    auto const copied = [&] {
        std::string text;
        auto const at = screen.control(tr("Log.CopyAll")).rect.centre();
        for (auto const& request :
             screen.frame({gui::PointerMoved{at}, gui::PointerPressed{at}, gui::PointerReleased{at}})
                 .requests)
            if (auto const* const copy = std::get_if<gui::SetClipboard>(&request)) text = copy->text;
        return text;
    };
    page.open();
    screen.frame();
    EXPECT_TRUE(screen.context.last().shows(tr("Log.Empty")));
    EXPECT_FALSE(screen.control(tr("Log.CopyAll")).enabled);
    EXPECT_FALSE(screen.control(tr("Log.Clear")).enabled);

    // 3725 seconds are 1 hour, 2 minutes and 5 seconds. The folder gets a line of its own, and a
    // click on it wishes to open it.
    log.push(activity::Undone{"cut.mp4", "/films"}, start + seconds(3725));
    screen.frame();
    EXPECT_EQ(copied(), "01:02:05  undo: cut.mp4\n    /films\n");
    screen.click("/films");
    auto const wished = wishes.take();
    ASSERT_EQ(wished.size(), 1);
    EXPECT_EQ(std::get<session::wish::OpenFile>(wished.front()).file, "/films");

    // The filter also holds for copying: once a refusal is logged, the undone work is missing from
    // the copied text.
    screen.click(tr("Log.ErrorsOnly"));
    screen.frame();
    EXPECT_TRUE(screen.context.last().shows(tr("Log.NoErrors")));
    log.push(activity::Refused{"no"}, start);
    screen.frame();
    EXPECT_EQ(copied(), "00:00:00  refused by the barrier: no\n");
    // An empty log reads differently from one whose lines are merely hidden by the filter.
    screen.click(tr("Log.Clear"));
    screen.frame();
    EXPECT_TRUE(screen.context.last().shows(tr("Log.Empty")));
    screen.key(gui::Key::Escape);
    EXPECT_FALSE(page.is_open());
}

} // namespace
} // namespace AiSelkwin::ui::test
