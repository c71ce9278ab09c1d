/*
 * Checks how a model's reply is split into actions to run, refusals with a reason, and the text
 * that remains. parse_reply looks for fenced json blocks, takes them out of the text and resolves
 * the files they name against the folder of the loaded video. The fixture lays out a temporary
 * films folder with such a video, and its helpers boil a reply down to one reason or one list of
 * paths. The last test goes through tool_call_result instead, where the calls of one answer add up
 * in a shared ParsedReply.
 */
#include "core/chat/parser.h"
#include "tests/support/temporary_folder.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace aiselkwin_core::chat::parser {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::TemporaryFolder;

// Serves as input to parse_reply and also as the expected form of the block that tool_call_result
// gives back, so a change of layout here affects both.
std::string fenced(std::string_view body) {
    return fmt::format("```json\n{}\n```", body);
}

class ReplyParser : public testing::Test {
protected:
    // Expects one refusal and no accepted action. Otherwise it returns a text that matches no
    // expected reason, so front() is never called on an empty list.
    std::string refusal(std::string_view json) const {
        auto const reply = parse_reply(fenced(json), video_);
        if (reply.rejected.size() != 1 || !reply.actions.empty()) return "no refusal";
        return text_of(reply.rejected.front().reason);
    }
    // Looks at the first action alone. A refusal is recorded as a failure with its reason, and
    // without an action the list is empty, so the caller's comparison fails too.
    std::vector<fs::path> paths(std::string_view json) const {
        auto const reply = parse_reply(fenced(json), video_);
        if (!reply.rejected.empty()) ADD_FAILURE() << text_of(reply.rejected.front().reason);
        return reply.actions.empty() ? std::vector<fs::path>{} : reply.actions.front().paths;
    }

    // Must stay the first member: home_ and video_ are initialised from it, and members are
    // initialised in the order of their declaration.
    TemporaryFolder folder_;
    fs::path home_ = folder_.path() / "films";
    // Optional because a reply can be read without a loaded video; a test resets it to get that
    // case.
    std::optional<fs::path> video_ = folder_.file("films/film.mp4", "film");
};

// A block has to be closed, be labelled json and hold nothing but JSON with a known action in it.
// Otherwise it stays in the text as it is, without a refusal: an unknown name such as "dance" is
// treated like any other code sample when it stands alone.
TEST_F(ReplyParser, LeavesInTheTextWhatIsNoAction) {
    for (std::string_view const answer :
         {"No fence at all.", "```json\n{\"action\": \"capture_frame\"}",
          "```\n{\"action\": \"capture_frame\"}\n```", "```jsonc\n{\"action\": \"capture_frame\"}\n```",
          "```json\n[]\n```", "```json {\"foo\": 1} ```", "```json\n{\"action\": \"dance\"}\n```",
          "```json\n\"capture_frame\"\n```", "```json\n{\"action\": \"capture_frame\"} and more\n```",
          // the closing fence of one block opens no other
          "```sh\nls\n```json\n{\"action\": \"capture_frame\"}\n```"}) {
        auto const reply = parse_reply(answer, video_);
        EXPECT_EQ(reply.text, answer);
        EXPECT_TRUE(reply.actions.empty() && reply.rejected.empty()) << answer;
    }
}

TEST_F(ReplyParser, TakesActionsOutOfTheText) {
    // The label may follow a space, be in capitals and end in \r\n, and the closing fence may
    // follow the JSON directly. No video is passed, and neither action needs one.
    auto const reply =
        parse_reply("Before\n``` JSON\r\n{\"action\": \"capture_frame\"}```\nbetween ```x``` and\n"
                    "```json [{\"action\": \"refresh_directory\"}, {\"foo\": 1}]```after",
                    {});
    // A block is taken out together with its fences while the line breaks around it stay, which
    // leaves the empty line after "Before". The inline ```x``` is not touched.
    EXPECT_EQ(reply.text, "Before\n\nbetween ```x``` and\nafter");
    ASSERT_EQ(reply.actions.size(), 2U);
    EXPECT_TRUE(std::holds_alternative<CaptureFrame>(reply.actions[0].action));
    EXPECT_TRUE(std::holds_alternative<RefreshDirectory>(reply.actions[1].action));
    ASSERT_EQ(reply.rejected.size(), 1U);
    // {"foo": 1} is refused here, though alone in a block it would stay in the text: beside a real
    // action it counts as a failed one. It has no name to report.
    EXPECT_EQ(reply.rejected[0].action, std::nullopt);
    EXPECT_EQ(text_of(reply.rejected[0].reason), "not an action: no \"action\" key");
}

TEST_F(ReplyParser, FindsTheActionAfterBackticksThatOpenNothing) {
    std::string const action = fenced(R"({"action": "refresh_directory"})");
    // Each of these texts holds backticks that could be mistaken for the start or end of the block
    // that follows: loose ones, inline code, some inside a shell line, some inside a JSON string
    // after an escaped quote, and a block whose string is never closed.
    for (std::string const before :
         {"Put it between ``` and I read it.\n", "```x``` is code, and so is:\n", "```sh\necho '```'\n```\n",
          "```json\n{\"note\": \"a \\\" and ``` here\"}\n```\n",
          "```json\n{\"note\": \"never closed}\n```\n"}) {
        auto const reply = parse_reply(before + action + "\nDone", video_);
        EXPECT_EQ(reply.actions.size(), 1U) << before;
        EXPECT_EQ(reply.text, before + "\nDone");
    }
    // The reverse case: the backticks belong to the action. Ending the block at the first ```
    // after its opening would cut the JSON in the middle of the title.
    auto const reply = parse_reply(
        "  " + fenced(R"({"action": "ffmpeg", "arguments": "-metadata title='```'", "output": "a.mp4"})"),
        video_);
    ASSERT_EQ(reply.actions.size(), 1U);
    EXPECT_EQ(std::get<FfmpegAction>(reply.actions[0].action).arguments, "-metadata title='```'");
}

TEST_F(ReplyParser, AcceptsEightActions) {
    // Ten entries in all: the transcribe is refused, eight refreshes fill the limit and the ninth
    // is one too many. If the refused entry took a place, seven would be accepted.
    std::string list = R"([{"action": "transcribe"})"; // refused without a video, so it takes no place
    for (int i = 0; i < 9; ++i)
        list += R"(, {"action": "refresh_directory"})";
    auto const reply = parse_reply(fenced(list + "]"), {});
    EXPECT_EQ(reply.actions.size(), 8U);
    ASSERT_EQ(reply.rejected.size(), 2U);
    EXPECT_EQ(text_of(reply.rejected[0].reason),
              "action \"transcribe\": no video is loaded, so nothing may be written");
    EXPECT_EQ(text_of(reply.rejected[1].reason), "more than 8 actions in one reply: this one was not run");
    // An action over the limit still reports its name, unlike an entry without an "action" key.
    EXPECT_EQ(reply.rejected[1].action, "refresh_directory");
}

// Relative names are resolved against the video's folder, inputs before outputs, and the files
// need not exist for these actions.
TEST_F(ReplyParser, FindsTheFilesThatAnActionNames) {
    using Paths = std::vector<fs::path>;
    EXPECT_EQ(paths(R"({"action": "ffmpeg", "arguments": "-an", "output": "a.mp4"})"),
              Paths{home_ / "a.mp4"});
    // "./film.mp4" comes out equal to the video's own path, so the path is normalised. Naming the
    // video as an input is allowed; as an output it is refused.
    EXPECT_EQ(
        paths(
            R"({"action": "assemble", "mode": "concat", "inputs": ["b.mp4", "./film.mp4"], "output": "c.mp4"})"),
        (Paths{home_ / "b.mp4", *video_, home_ / "c.mp4"}));
    EXPECT_EQ(
        paths(
            R"({"action": "subtitle_edit", "operation": "merge", "input": "a.srt", "second_input": "b.srt"})"),
        (Paths{home_ / "a.srt", home_ / "b.srt"}));
    EXPECT_EQ(
        paths(R"({"action": "subtitle_edit", "operation": "convert", "input": "a.srt", "output": "b.srt",
                        "target_format": "txt"})"),
        (Paths{home_ / "a.srt", home_ / "b.srt"}));
    // open_folder may lead out of the video's folder, while an ffmpeg output of "../a.mp4" is
    // refused.
    EXPECT_EQ(paths(R"({"action": "app_command", "command": "open_folder", "value": ".."})"),
              Paths{home_.parent_path()});
}

TEST_F(ReplyParser, SaysThatTheFolderOfTheVideoIsGone) {
    // video_ keeps the old path, as happens when the user moves the folder while the video is
    // loaded.
    fs::rename(home_, folder_.path() / "holidays");
    EXPECT_EQ(refusal(R"({"action": "ffmpeg", "arguments": "-an", "output": "a.mp4"})"),
              "action \"ffmpeg\": the loaded video's folder is no longer there: open the video from where it "
              "is now");
}

TEST_F(ReplyParser, RefusesFilesThatTheModelMayNotTouch) {
    EXPECT_EQ(refusal(R"({"action": "ffmpeg", "arguments": "-an", "output": "film.mp4"})"),
              "action \"ffmpeg\": field \"output\": the output path is the loaded video's own file");
    EXPECT_EQ(refusal(R"({"action": "ffmpeg", "arguments": "-an", "output": "../a.mp4"})"),
              "action \"ffmpeg\": field \"output\" leads outside the loaded video's folder");
    // An absolute path gets the same reason as one that climbs out with "..", and an input is held
    // to this as well as an output.
    EXPECT_EQ(
        refusal(
            R"({"action": "subtitle_edit", "operation": "merge", "input": "a.srt", "second_input": "/etc/passwd"})"),
        "action \"subtitle_edit\": field \"second_input\" leads outside the loaded video's folder");
    std::string_view const not_subtitles = "must name a subtitle file: a name not starting with a dot, "
                                           "ending in .srt, .vtt, .ass or .ssa, and of "
                                           "the target format when the operation converts";
    // The name ends in .srt, which is a subtitle ending, but the operation converts to vtt, so the
    // ending must match that.
    EXPECT_EQ(
        refusal(R"({"action": "subtitle_edit", "operation": "convert", "input": "a.srt", "output": "b.srt",
                          "target_format": "vtt"})"),
        fmt::format("action \"subtitle_edit\": field \"output\" {}", not_subtitles));
    EXPECT_EQ(
        refusal(
            R"({"action": "translate_subtitles", "input": "a.srt", "output": ".b.srt", "target_language": "fr"})"),
        fmt::format("action \"translate_subtitles\": field \"output\" {}", not_subtitles));
    // U+202E makes the characters after it display from right to left. The name is refused
    // although it really ends in .srt.
    EXPECT_EQ( // it looks like another name
        refusal(
            R"({"action": "subtitle_edit", "operation": "reencode", "input": "a.srt", "output": "a\u202etrs.4mf.srt"})"),
        fmt::format("action \"subtitle_edit\": field \"output\" {}", not_subtitles));
    EXPECT_EQ(refusal(R"({"action": "app_command", "command": "open_video", "value": "gone.mp4"})"),
              "action \"app_command\": field \"value\": no such file or folder");
    // Comes last because the refusals above depend on a loaded video.
    video_.reset();
    EXPECT_EQ(
        refusal(R"({"action": "include_companions", "files": ["a.srt"]})"),
        "action \"include_companions\": field \"files\": no video is loaded, so nothing may be written");
}

TEST_F(ReplyParser, AnswersToolCalls) {
    struct {
        std::string_view tool, arguments, block, answer;
    } const cases[] = {
        {"capture_frame", " ", R"({"action":"capture_frame"})", "accepted: it runs once this answer is over"},
        {"transcribe", R"({"action":"ffmpeg"})", R"({"action":"transcribe"})",
         "accepted: shown to the user as a card; it runs only when the user clicks Run"},
        {"ffmpeg", R"({"output":"`.mp4","arguments":"-an"})",
         R"({"action":"ffmpeg","arguments":"-an","output":"\u0060.mp4"})",
         "accepted: shown to the user as a card; it runs only when the user clicks Run"},
        {"ffmpeg", "[1]", "", "rejected: not an action: no \"action\" key"},
        {"ffmpeg", "{}", R"({"action":"ffmpeg"})",
         "rejected: action \"ffmpeg\": missing field \"arguments\""},
        {"look_at", "{}", R"({"action":"look_at"})", "rejected: unknown action \"look_at\""},
    };
    // Shared by the calls below, because the limit of eight counts what earlier calls added.
    ParsedReply reply;
    for (auto const& c : cases) {
        auto const result =
            tool_call_result({"", std::string(c.tool), std::string(c.arguments)}, video_, reply);
        EXPECT_EQ(result.block.value_or(""), c.block.empty() ? "" : fenced(c.block));
        EXPECT_EQ(result.answer, c.answer);
    }
    ASSERT_EQ(reply.actions.size(), 3U);
    // The escape exists in the block alone; the action keeps the real backtick.
    EXPECT_EQ(std::get<FfmpegAction>(reply.actions[2].action).output, "`.mp4");
    EXPECT_EQ(reply.rejected.size(), 3U);

    // Three actions are in already, so five more reach eight. The three refused calls took no
    // place.
    for (int i = 3; i < 8; ++i)
        tool_call_result({"", "refresh_directory", ""}, video_, reply);
    auto const ninth = tool_call_result({"", "refresh_directory", ""}, video_, reply);
    EXPECT_EQ(ninth.answer, "rejected: more than 8 actions in one reply: this one was not run");
    EXPECT_TRUE(ninth.block);
    EXPECT_EQ(reply.actions.size(), 8U);
}

} // namespace
} // namespace aiselkwin_core::chat::parser
