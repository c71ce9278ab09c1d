/*
 * Checks how the JSON of one action becomes a typed ParsedAction or a refusal that tells the model
 * which field is wrong. check() parses the JSON and hands it to check_arguments; read() goes one
 * step further and takes the expected alternative out of the variant, so that the tests of
 * accepted input look at its fields directly. The refusals are compared word for word. The order
 * of the cases matters in the test that walks the table of actions, and the last test switches the
 * interface language and has to put it back.
 */
#include "core/base/json.h"
#include "core/chat/parsed_action.h"
#include "core/i18n.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::parser {
namespace {

// Needs well-formed JSON: value() is taken without a test, so a literal that does not parse is a
// mistake in the test and never counts as a refusal by check_arguments.
std::expected<ParsedAction, ActionError> check(std::string_view json) {
    return check_arguments(json::parse(json).value());
}

// A refusal is recorded as a failure and a default Action is returned, so the calling test goes on
// with empty fields; Action must therefore be default constructible. An accepted action of another
// kind makes std::get throw.
template <class Action> Action read(std::string_view json) {
    auto const action = check(json);
    if (!action) {
        ADD_FAILURE() << json << ": " << text_of(action.error());
        return {};
    }
    return std::get<Action>(*action);
}

// Action names are matched with their case, so "FFMPEG" is unknown. A null "output" is reported as
// missing, not as a wrong type. An empty name does not count as a file: ["a.mp4", ""] leaves one
// and falls short of the minimum of two.
TEST(CheckArguments, TellsTheModelWhatIsWrong) {
    // The type is checked before the range: 30.0 is refused as no integer although its value is
    // whole, while 55 is an integer and fails the range of 10 to 50. 9223372036854775808 is 2^63,
    // one more than a signed 64-bit integer holds, and gets a reason of its own.
    struct {
        // Which fields are required can depend on another one: "seek" asks for a position,
        // "volume" for volume_percent, "merge" for second_input and "change_fps" for target_fps.
        std::string_view json, refusal;
    } const cases[] = {
        {R"([])", R"(not an action: no "action" key)"},
        {R"({"action": 3})", R"(not an action: no "action" key)"},
        {R"({"action": "FFMPEG"})", R"(unknown action "FFMPEG")"},
        {R"({"action": "ffmpeg", "arguments": "-c copy", "output": null})",
         R"(action "ffmpeg": missing field "output")"},
        {R"({"action": "ffmpeg", "arguments": ["-c"], "output": "a.mp4"})",
         R"(action "ffmpeg": field "arguments" must be a string)"},
        {R"({"action": "ffmpeg", "arguments": "", "output": "a.mp4", "batch": ["a", 1]})",
         R"(action "ffmpeg": field "batch" must be an array of strings)"},
        {R"({"action": "edit_segments", "mode": "keep", "segments": ["1-2"], "output": "a.mp4"})",
         R"(action "edit_segments": field "segments" must be an array of objects)"},
        {R"({"action": "edit_segments", "mode": "keep", "segments": [], "output": "a.mp4"})",
         R"(action "edit_segments": field "segments": at least one segment is needed)"},
        {R"({"action": "edit_segments", "mode": "keep", "segments": [{"start": -1, "end": 3}], "output": "a"})",
         R"(action "edit_segments": field "segments": each segment needs a start and an end, )"
         R"(as HH:MM:SS(.mmm), MM:SS or seconds)"},
        {R"({"action": "assemble", "mode": "overlay", "inputs": ["a", "b"], "output": "c"})",
         R"(action "assemble": field "mode" must be one of the listed strings)"},
        {R"({"action": "assemble", "mode": "concat", "inputs": ["a.mp4", ""], "output": "c"})",
         R"(action "assemble": field "inputs": at least two files are needed)"},
        {R"({"action": "assemble", "mode": "concat", "inputs": ["1","2","3","4","5","6","7","8","9","10","11"], )"
         R"("output": "c"})",
         R"(action "assemble": field "inputs": at most 10 files)"},
        {R"({"action": "assemble", "mode": "pip", "inputs": ["a", "b", "c"], "output": "c"})",
         R"(action "assemble": field "inputs": picture-in-picture needs exactly two files: )"
         R"(a background and an inset)"},
        {R"({"action": "assemble", "mode": "pip", "inputs": ["a", "b"], "output": "c", "size_percent": 30.0})",
         R"(action "assemble": field "size_percent" must be an integer)"},
        {R"({"action": "assemble", "mode": "pip", "inputs": ["a", "b"], "output": "c", "size_percent": 55})",
         R"(action "assemble": field "size_percent": between 10 and 50)"},
        {R"({"action": "assemble", "mode": "pip", "inputs": ["a", "b"], "output": "c", )"
         R"("size_percent": 9223372036854775808})",
         R"(action "assemble": field "size_percent": integer out of range)"},
        {R"({"action": "assemble", "mode": "pip", "inputs": ["a", "b"], "output": "c", "transition_ms": -1})",
         R"(action "assemble": field "transition_ms": between 0 and 10000)"},
        {R"({"action": "vlc_navigate", "command": "seek"})",
         R"(action "vlc_navigate": missing field "position")"},
        {R"({"action": "vlc_navigate", "command": "seek", "position": "soon"})",
         R"(action "vlc_navigate": field "position": not a time code (HH:MM:SS or MM:SS))"},
        {R"({"action": "vlc_navigate", "command": "volume"})",
         R"(action "vlc_navigate": missing field "volume_percent")"},
        {R"({"action": "subtitle_edit", "operation": "merge", "input": "a.srt"})",
         R"(action "subtitle_edit": missing field "second_input")"},
        {R"({"action": "subtitle_edit", "operation": "change_fps", "input": "a.srt", "source_fps": 25})",
         R"(action "subtitle_edit": missing field "target_fps")"},
        {R"({"action": "translate_subtitles", "input": "a.srt", "target_language": "portuguese"})",
         R"(action "translate_subtitles": field "target_language": a language code of two or three letters, )"
         R"(optionally a region (fr, en, pt-BR))"},
        {R"({"action": "translate_subtitles", "input": "a", "target_language": "pt-BR", "source_language": "x"})",
         R"(action "translate_subtitles": field "source_language": a language code of two or three letters, )"
         R"(optionally a region (fr, en, pt-BR))"},
    };
    for (auto const& c : cases) {
        auto const action = check(c.json);
        // Stops the test here, because error() may not be read from an accepted action. The JSON
        // is printed since nothing else tells which case of the loop it was.
        ASSERT_FALSE(action) << c.json;
        EXPECT_EQ(text_of(action.error()), c.refusal);
    }
}

TEST(CheckArguments, ReadsEachKindOfAction) {
    // The unknown key "x" does not lead to a refusal. The leading space of the arguments is kept
    // as written, whereas the empty batch entry is dropped.
    auto const ffmpeg = read<FfmpegAction>(
        R"({"action": "ffmpeg", "arguments": " -an", "output": "{name}.mp4", "batch": ["", "*.mkv"], "x": 1})");
    EXPECT_EQ(ffmpeg.arguments, " -an");
    EXPECT_EQ(ffmpeg.input, std::nullopt);
    EXPECT_EQ(ffmpeg.batch, std::vector<std::string>{"*.mkv"});

    // A bare number is a time in seconds and a text is a time code: 12.5 gives 12500 ms, "1:00"
    // gives 60 s. Both forms may be mixed within one segment. The mode is matched without regard
    // to case, unlike the action name.
    auto const cut = read<EditSegments>(
        R"({"action": "edit_segments", "mode": "Remove", "output": "a.mp4", "description": "cut",
            "segments": [{"start": 12.5, "end": "00:00:20"}, {"start": "1:00", "end": 3}]})");
    EXPECT_EQ(cut.mode, SegmentMode::Remove);
    EXPECT_EQ(cut.segments,
              (std::vector<Segment>{{milliseconds(12'500), seconds(20)}, {seconds(60), seconds(3)}}));
    EXPECT_EQ(cut.description, "cut");

    // The optional fields are left out to pin their defaults: bottom right, 25 percent, the main
    // sound.
    auto const plain =
        read<Assemble>(R"({"action": "assemble", "mode": "PIP", "inputs": ["a", "b"], "output": "c"})");
    EXPECT_EQ(plain.mode, AssembleMode::Pip);
    EXPECT_EQ(plain.position, PipPosition::BottomRight);
    EXPECT_EQ(plain.size_percent, 25);
    EXPECT_EQ(plain.audio, PipAudio::Main);
    // 50 percent and 10000 ms are the upper limits themselves, so the ranges include their ends.
    // The fields for picture-in-picture are also read when the mode is concat, which takes three
    // inputs here.
    auto const full = read<Assemble>(
        R"({"action": "assemble", "mode": "concat", "inputs": ["a", "b", "c"], "output": "c", "audio": "mix",
            "position": "Center", "size_percent": 50, "transition_ms": 10000})");
    EXPECT_EQ(full.position, PipPosition::Center);
    EXPECT_EQ(full.size_percent, 50);
    EXPECT_EQ(full.audio, PipAudio::Mix);
    EXPECT_EQ(full.transition_ms, 10'000U);

    // The text passed in starts with the value of "command", quotes included, and may go on with
    // more fields: player(R"("rewind", "offset_seconds": 5)") gives {"action": "vlc_navigate",
    // "command": "rewind", "offset_seconds": 5}.
    auto const player = [](std::string_view fields) {
        return read<VlcNavigate>(R"({"action": "vlc_navigate", "command": )" + std::string(fields) + "}")
            .command;
    };
    // One minute and 30.5 seconds make 90500 ms.
    EXPECT_EQ(std::get<Seek>(player(R"("SEEK", "position": "1:30.5")")).position, milliseconds(90'500));
    // A missing offset stays empty instead of becoming a number, so whoever runs the command has
    // to handle that case.
    EXPECT_EQ(std::get<Forward>(player(R"("forward")")).seconds, std::nullopt);
    EXPECT_EQ(std::get<Rewind>(player(R"("rewind", "offset_seconds": 5)")).seconds, 5.0);
    // Values above 100 are accepted and not cut down.
    EXPECT_EQ(std::get<Volume>(player(R"("volume", "volume_percent": 250)")).percent, 250);
    EXPECT_EQ(std::get<SelectSubtitleTrack>(player(R"("select_subtitle_track", "track_index": -1)")).index,
              -1);

    EXPECT_EQ(read<Transcribe>(R"({"action": "transcribe"})").language, "auto");
    // The number 5 is no text, yet the action is accepted and target_encoding comes out empty, as
    // if it had not been given.
    auto const reencode = read<SubtitleEdit>(
        R"({"action": "subtitle_edit", "operation": "reencode", "input": "a.srt", "source_encoding": "latin1",
            "target_encoding": 5})");
    EXPECT_EQ(std::get<Reencode>(reencode.operation).source_encoding, "latin1");
    EXPECT_EQ(std::get<Reencode>(reencode.operation).target_encoding, std::nullopt);
    auto const shift = read<SubtitleEdit>(
        R"({"action": "subtitle_edit", "operation": "shift", "input": "a.srt", "offset_ms": -1500})");
    EXPECT_EQ(std::get<ShiftTimes>(shift.operation).offset_ms, -1500);
    EXPECT_EQ(read<TranslateSubtitles>(
                  R"({"action": "translate_subtitles", "input": "a.srt", "target_language": "pt-BR"})")
                  .target_language,
              "pt-BR");
    // An empty list is accepted here, while edit_segments refuses an empty "segments".
    EXPECT_TRUE(read<IncludeCompanions>(R"({"action": "include_companions", "files": []})").files.empty());
}

// A new action needs a row here, at the same position as in actions::all(), with just enough
// fields to be accepted.
TEST(CheckArguments, EveryActionHasItsRow) { // the table, the alternatives and the checks follow one order
    struct {
        std::string_view name, fields;
    } const cases[] = {
        {"ffmpeg", R"("arguments": "-an", "output": "a.mp4")"},
        {"edit_segments", R"("mode": "keep", "segments": [{"start": 1, "end": 2}], "output": "a.mp4")"},
        {"assemble", R"("mode": "concat", "inputs": ["a", "b"], "output": "a.mp4")"},
        {"vlc_navigate", R"("command": "play")"},
        {"transcribe", R"("language": "fr")"},
        {"subtitle_edit", R"("operation": "convert", "input": "a.srt", "target_format": "vtt")"},
        {"translate_subtitles", R"("input": "a.srt", "target_language": "fr")"},
        {"include_companions", R"("files": ["a.srt"])"},
        {"refresh_directory", R"("x": 1)"},
        {"capture_frame", R"("x": 1)"},
        {"app_command", R"("command": "play_pause")"},
    };
    // Fails when an action is added to or taken from the table without a matching row above.
    ASSERT_EQ(std::size(cases), actions::all().size());
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        // Doubled braces are fmt's way to write a single one. The format always puts a comma after
        // the name, so an action without fields needs a filler such as "x": 1 to stay valid JSON.
        auto const action = check(fmt::format(R"({{"action": "{}", {}}})", cases[i].name, cases[i].fields));
        ASSERT_TRUE(action) << text_of(action.error());
        // index() pins the place of the alternative in the variant, and spec_of must then lead to
        // the entry of the same name: "app_command", the eleventh row, has index 10.
        EXPECT_EQ(action->index(), i);
        EXPECT_EQ(spec_of(*action).name, cases[i].name);
    }
}

// The frame with the action and field names stays English; the reason behind the last colon is
// translated.
TEST(CheckArguments, OnlyTheReasonFollowsTheInterfaceLanguage) {
    i18n::set_language("fr");
    auto const action = check(R"({"action": "app_command", "command": "set_theme", "value": "blue"})");
    // Both the check and text_of run while French is set, so the test holds whichever of them
    // looks up the wording. English is put back before the comparison because the other tests
    // expect English reasons.
    std::string const refusal = text_of(action.error());
    i18n::set_language("en");
    EXPECT_EQ(refusal, "action \"app_command\": field \"value\": ne fait pas partie des valeurs listées");
}

} // namespace
} // namespace aiselkwin_core::chat::parser
