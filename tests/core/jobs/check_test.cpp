/*
 * Checks the verdicts on actions proposed for the loaded film: single commands, batches,
 * assemblies, translations and cuts, then the values given to the player. Most tests put small
 * files in the film's folder, pass an action to its check and compare the refusal word for word or
 * by its telling part. Batches are planned first, one state for each line, and a line is fitted to
 * the facts of its own film in a later step. The order of the lines and of the faults matters,
 * since the expected texts depend on it.
 */
#include "film_folder.h"

#include "core/jobs/checks.h"

#include <cmath>
#include <fmt/ranges.h>

namespace aiselkwin_core::jobs {
namespace {

namespace fs = std::filesystem;
using batch::Refused;
using batch::Runnable;

// Turns a verdict into plain text, so that the tables below can compare single commands and whole
// batches in the same way. The folder, the film and the check itself come from the base.
class Check : public FilmFolder {
protected:
    // "ok", "replaces", a refusal, or for a batch all of them.
    std::string told(chat::FfmpegAction const& action) const {
        // Generic because it serves both the state of a batch line and the variant built further
        // down for a single command.
        auto const one = [](auto const& state) {
            return match(
                state,
                [](Runnable const& runnable) { return std::string(runnable.replaces ? "replaces" : "ok"); },
                [](Refused const& refused) { return refused.reason; });
        };
        // A batch plan picks the first function by its exact type. A lone Runnable or Refused
        // falls to the generic one, which wraps it in a variant again so that `one` can read it.
        return match(
            check(action),
            [&](batch::BatchPlan const& plan) {
                std::string all;
                for (auto const& line : plan)
                    all += line.entry + ": " + one(line.state) + "\n";
                return all;
            },
            [&](auto const& state) { return one(std::variant<Runnable, Refused>(state)); });
    }
};

// Writing over "other.mp4" is allowed but reported as "replaces", while the loaded film itself is
// refused as an output. An input may be left out, or must lead to the loaded film: "./film.mp4"
// does.
TEST_F(Check, DecidesWhatACommandMayBecome) {
    add("other.mp4");
    struct {
        chat::FfmpegAction action;
        std::string told;
    } const cases[] = {
        {{.arguments = "-ss 1 {input_file} -t 1", .output = "out.mp4"}, "ok"},
        {{.arguments = "-an", .output = "other.mp4"}, "replaces"},
        {{.arguments = "", .output = "frame_%03d.png"}, "ok"},
        {{.arguments = "", .input = "  {input} ", .output = "out.mp4"}, "ok"},
        {{.arguments = "", .input = "./film.mp4", .output = "out.mp4"}, "ok"},
        {{.arguments = "", .input = "other.mp4", .output = "out.mp4"},
         "the input must be the loaded video; a companion file goes as -i inside \"arguments\", and to work "
         "on another video open it first: open_video"},
        {{.arguments = "-vf 'hflip", .output = "out.mp4"},
         "the arguments cannot be read: arguments end inside an unclosed quote"},
        {{.arguments = "", .output = "bad\xFF.mp4"}, "the output path is not valid text"},
        {{.arguments = "", .output = "film.mp4"},
         "the output is the loaded video, which is never written over"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(told(c.action), c.told) << c.action.output;
    // An empty film path stands for no loaded video, and that is the reason given even though the
    // command is empty too.
    auto const nothing = chat::policy::check_ffmpeg_action({}, {}, catalogue());
    EXPECT_EQ(std::get<Refused>(nothing).reason, "no video is loaded: there is nothing to give ffmpeg");

    // With an empty catalogue that isn't whole, the filter can't be judged for good, so the
    // refusal has to invite another try.
    ProposedCommand const turned{.action = {.arguments = "-vf hflip"}, .output = folder.path() / "out.mp4"};
    EXPECT_TRUE(pass_gate(turned, film, {.is_whole = false}).error().reason.contains("try again"));

    // Passages are read from where the first one starts.
    ProposedCommand const joined{.output = folder.path() / "out.mp4", .start = milliseconds(500)};
    // The start of 500 ms becomes a seek among the input options, "-ss 00:00:00.500".
    auto const checked = chat::policy::check_ffmpeg_action(joined, film, catalogue());
    EXPECT_EQ(std::get<Runnable>(checked).command.input_options,
              (std::vector<std::string>{"-ss", "00:00:00.500"}));
}

TEST_F(Check, PlansALineForEachFileOfABatch) {
    for (auto const* const name : {"a.mp4", "B.mp4", "c.MP4", ".hidden.mp4", "a_small.mkv"})
        add(name);
    add(fmt::format("cut.part-{}-0.mp4", getpid())); // a work that goes on writes there
    // The folder and the link both end in ".mp4", yet "*.mp4" passes over them, and naming them
    // outright is refused: an entry must be a regular file.
    fs::create_directory(folder.path() / "d.mp4");
    fs::create_symlink("a.mp4", folder.path() / "link.mp4");
    // A pattern ignores the case of the extension and sorts capitals first, and it takes hidden
    // files only if it begins with a dot itself. Entries are trimmed, blank ones skipped and
    // repeats dropped: " a.mp4 ", "", "?.mp4", "a.mp4" gives a, B and c once each. An output that
    // is also an entry refuses only the line that writes it, so in the fifth case the other two go
    // on.
    struct {
        std::vector<std::string> batch;
        std::string output, told;
    } const cases[] = {
        {{"*.mp4"}, "{name}_small.mkv", "B.mp4: ok\na.mp4: replaces\nc.MP4: ok\nfilm.mp4: ok\n"},
        {{" a.mp4 ", "", "?.mp4", "a.mp4"}, "{name}/{name}.mp4", "a.mp4: ok\nB.mp4: ok\nc.MP4: ok\n"},
        {{".*.mp4", "*.mov"},
         "x{name}.mp4",
         ".hidden.mp4: ok\n*.mov: no file of the video's folder matches this pattern\n"},
        {{"link.mp4", "d.mp4", "../a.mp4"},
         "x{name}.mp4",
         "link.mp4: no file of the video's folder has this name\nd.mp4: no file of the video's folder has "
         "this "
         "name\n../a.mp4: this file leads outside the video's folder\n"},
        {{"a.mp4", "a_small.mkv", "B.mp4"},
         "{name}_small.mkv",
         "a.mp4: its output is one of the batch's own files\na_small.mkv: ok\nB.mp4: ok\n"},
        {{"a.mp4", "film.mp4"},
         "{name}.mp4",
         "a.mp4: its output is the very file it reads\nfilm.mp4: its output is the loaded video's own "
         "file\n"},
        {{" "}, "{name}.mkv", "the batch names no file"},
        {{"a.mp4"}, "out.mkv", "a batch's output must hold {name}, the entry's name without its extension"},
    };
    for (auto const& c : cases)
        EXPECT_EQ(told({.arguments = "-an", .output = c.output, .batch = c.batch}), c.told) << c.output;

    // Both "a.mp4" and "a.mkv" would write "a.webm". Neither is preferred, so both lines are
    // refused, while "c.MP4" goes on.
    add("a.mkv");
    auto const twice = "another line of the batch writes the same file\n";
    EXPECT_EQ(told({.arguments = "", .output = "{name}.webm", .batch = {"a.mp4", "a.mkv", "c.MP4"}}),
              std::string("a.mp4: ") + twice + "a.mkv: " + twice + "c.MP4: ok\n");
}

// {name} is filled in the arguments as well as in the output. The apostrophe, comma and spaces of
// the first name must survive inside a filter value, whereas "&" is refused even when it comes
// from a file's name.
TEST_F(Check, GivesEachFileOfABatchTheSubtitlesBesideIt) {
    for (std::string const name : {"Anna's 1, 2", "Tom & Jerry"}) {
        add(name + ".mp4");
        folder.file(name + ".srt", "1\n00:00:00,000 --> 00:00:01,000\nHello\n");
    }
    auto const checked =
        check({.arguments = "-vf subtitles={name}.srt", .output = "{name}-2.mp4", .batch = {"*.mp4"}});
    auto const& plan = std::get<batch::BatchPlan>(checked);
    // The lines below index the plan, so a wrong size must end the test here. The order is Anna,
    // Tom, film.
    ASSERT_EQ(plan.size(), 3U);
    EXPECT_TRUE(plan[0].runnable());
    EXPECT_TRUE(std::get<Refused>(plan[1].state).reason.contains("forbidden character: '&'"));
    EXPECT_TRUE(std::get<Refused>(plan[2].state).reason.contains("must be an existing")); // film.mp4 has none
}

// An -i that names the loaded film stands for the batch entry, with or without options before it,
// and so isn't counted as an extra input. "logo.mp4" is another file and remains one.
TEST_F(Check, PutsEachFileInTheLoadedVideosPlace) {
    auto const other = add("a b.mp4");
    add("logo.mp4");
    for (auto const* const arguments :
         {"-i film.mp4 -an", "-ss 1 -i film.mp4 -an", "-an", "-i logo.mp4 -an"}) {
        auto const checked = check({.arguments = arguments, .output = "{name}-2.mkv", .batch = {"a b.mp4"}});
        auto const& plan = std::get<batch::BatchPlan>(checked);
        ASSERT_TRUE(plan[0].runnable()) << arguments;
        auto const& command = plan[0].runnable()->command;
        EXPECT_EQ(command.input, other);
        EXPECT_EQ(command.extra_inputs.size(), std::string_view(arguments).contains("logo") ? 1U : 0U);

        // The label joins the title to the line's output: "a b.mp4" with "{name}-2.mkv" gives "a
        // b-2.mkv".
        auto const jobs = batch::runnable_lines(plan, "Quiet");
        ASSERT_EQ(jobs.size(), 1U);
        EXPECT_EQ(jobs[0].label, "Quiet · a b-2.mkv");
    }

    // A start set on the command also reaches the line of a batch, as a seek in its input options.
    ProposedCommand const cuts{
        .action = {.arguments = "-c copy", .output = "{name}-3.mkv", .batch = {"a b.mp4"}},
        .start = seconds(1)};
    auto const checked = chat::policy::check_ffmpeg_action(cuts, film, catalogue());
    EXPECT_EQ(std::get<batch::BatchPlan>(checked)[0].runnable()->command.input_options,
              (std::vector<std::string>{"-ss", "00:00:01.000"}));
}

TEST_F(Check, FitsEachLineOfABatchToItsOwnFilm) {
    add("other.mp4");
    // The options that the line runs with, or why it doesn't.
    auto const in_turn = [&](std::string const& arguments, ffmpeg::probe::MediaInfo info) {
        // The plan is made without any facts about the film; they come in only with
        // command_in_turn, which may still refuse a line that the plan held runnable.
        ProposedCommand const command{
            .action = {.arguments = arguments, .output = "{name}-2.mkv", .batch = {"other.mp4"}}};
        auto const plan = batch::plan_batch(command, film, catalogue()).value();
        // The made-up facts must belong to the file of this line, not to the loaded film.
        info.path = *plan[0].input;
        auto const fitting = batch::command_in_turn(command, film, plan[0], info, "ffmpeg", catalogue());
        return fitting ? fmt::to_string(fmt::join(fitting->output_options, " ")) : fitting.error().reason;
    };
    // A ten-bit source gets "-pix_fmt yuv420p" added to its options, while one that is already
    // yuv420p keeps them unchanged.
    EXPECT_EQ(in_turn("-crf 20", {.pixel_format = "yuv420p10le"}), "-crf 20 -pix_fmt yuv420p");
    EXPECT_EQ(in_turn("-crf 20", {.pixel_format = "yuv420p"}), "-crf 20");
    // Reversing holds the decoded frames in memory, so length and size decide. Two seconds at
    // 320x180 pass, but 360,000 seconds, or 100 hours, at 3840x2160 are refused.
    EXPECT_EQ(in_turn("-vf reverse", {.duration = seconds(2), .resolution = "320x180"}), "-vf reverse");
    auto const long_film = in_turn("-vf reverse", {.duration = seconds(360'000), .resolution = "3840x2160"});
    EXPECT_TRUE(long_film.starts_with("playing backwards keeps the whole part in memory")) << long_film;
    // Copying the stream can't turn the picture, so a film stored with a rotation of 90 is refused
    // under "-c copy".
    auto const upright = in_turn("-c copy", {.rotation = 90});
    EXPECT_TRUE(upright.starts_with("this film is stored turned")) << upright;
}

TEST_F(Check, RefusesAnAssemblyWithItsFirstFault) {
    add("a.mp4");
    add("part.mts");
    add("100% us.mp4");
    folder.file("notes.txt");
    folder.file("cover.png");
    auto const refusal = [&](std::vector<std::string> inputs, std::string output = "out.mp4",
                             chat::AssembleMode mode = chat::AssembleMode::Concat) {
        // The paths follow the order of the inputs, with the output last. The check is given both
        // lists, so they must stay in step for "input 2" to name the right file.
        std::vector<fs::path> paths;
        for (auto const& input : inputs)
            paths.push_back(folder.path() / input);
        paths.push_back(folder.path() / output);
        auto const checked =
            check_media_paths({.mode = mode, .inputs = inputs, .output = output}, paths, film);
        return checked ? "" : checked.error();
    };
    EXPECT_EQ(refusal({"a.mp4", "film.mp4"}), "");
    // A percent sign alone is fine in a name. Only a numbering pattern such as "clip%03d.mp4" is
    // refused below, since it could stand for several files.
    EXPECT_EQ(refusal({"part.mts", "100% us.mp4"}, "50%.mp4"), "");
    // The same existing file eleven times, so that nothing but the count can be at fault.
    EXPECT_EQ(refusal(std::vector<std::string>(11, "a.mp4")),
              "11 files: at most 10 may be assembled in one output");
    EXPECT_TRUE(
        refusal({"a.mp4", "a.mp4", "a.mp4"}, "out.mp4", chat::AssembleMode::Pip).contains("exactly two"));
    EXPECT_TRUE(refusal({"a.mp4", "../b.mp4"}).starts_with("input 2: a plain file name"));
    EXPECT_TRUE(refusal({"clip%03d.mp4", "a.mp4"}).starts_with("input 1: a plain file name"));
    EXPECT_EQ(refusal({"a.mp4", "b.mp4"}), "input 2 does not exist or is not a regular file");
    EXPECT_EQ(refusal({"a.mp4", "notes.txt"}), "input 2 is not a video or audio file");
    EXPECT_EQ(refusal({"cover.png", "a.mp4"}), "input 1 is not a video or audio file");
    EXPECT_TRUE(refusal({"a.mp4", "film.mp4"}, "out.srt").contains("video or audio file"));
    // The output equals the second input: the comparison covers every input, not just the first.
    EXPECT_EQ(refusal({"film.mp4", "a.mp4"}, "a.mp4"), "the output must differ from every input");
    // Without a film the lists aren't looked at, so empty ones still give this reason.
    EXPECT_EQ(check_media_paths({}, {}, {}).error(), "no video is loaded, so nothing may be written");
}

TEST_F(Check, RefusesATranslationWithItsFirstFault) {
    folder.file("subs.ssa");
    folder.file("there.ass");
    auto const refusal = [&](std::string input, std::optional<std::string> output,
                             std::string target = "pt-BR") {
        // The second path is there only when an output was named; without one the list holds the
        // input alone.
        std::vector<fs::path> paths{folder.path() / input};
        if (output) paths.push_back(folder.path() / *output);
        auto const checked =
            check_translation({.target_language = target, .input = input, .output = output}, paths, film);
        return checked ? "" : checked.error();
    };
    EXPECT_EQ(refusal("subs.ssa", {}), "");
    // .ssa and .ass count as the same format, so this passes, while .srt is refused for the same
    // input further down.
    EXPECT_EQ(refusal("subs.ssa", "subs.fr.ass"), "");
    EXPECT_TRUE(refusal("subs.ssa", {}, "portuguese").contains("target language"));
    EXPECT_TRUE(refusal("film.mp4", {}).contains("not a .srt"));
    EXPECT_TRUE(refusal("none.srt", {}).contains("does not exist"));
    EXPECT_TRUE(refusal("subs.ssa", ".hidden.ass").contains("dot"));
    EXPECT_TRUE(refusal("subs.ssa", "subs.srt").contains("same subtitle format"));
    // Unlike the output of a command, which may replace a file, a translation's output must not
    // exist yet.
    EXPECT_TRUE(refusal("subs.ssa", "there.ass").contains("already exists"));
}

// Removing 0 to 0.5 s and 1 to 2 s from a film of 3 s keeps 0.5 to 1 s and 2 to 3 s. That is 0.5 +
// 1 = 1.5 s.
TEST_F(Check, PreparesTheJoiningOfPassages) {
    chat::EditSegments const action{.mode = chat::SegmentMode::Remove,
                                    .segments = {{seconds(0), milliseconds(500)}, {seconds(1), seconds(2)}},
                                    .output = "out.mp4"};
    // Without the media facts the length is unknown, and the last passage to keep would have no
    // end.
    EXPECT_TRUE(prepare_edit_segments(action, film, nullptr).error().contains("not known yet"));
    ffmpeg::probe::MediaInfo const media{
        .path = film, .duration = seconds(3), .video_codec = "h264", .frame_rate = 25, .audio_tracks = {{}}};
    auto const prepared = prepare_edit_segments(action, folder.path() / "out.mp4", &media);
    ASSERT_TRUE(prepared);
    EXPECT_EQ(prepared->summary,
              "edit_segments keep 00:00:00.500-00:00:01.000, 00:00:02.000-00:00:03.000 -> out.mp4");
    // The description shows whole seconds, so 1.5 s reads 00:00:01. The exact length is kept in
    // its own field.
    EXPECT_EQ(prepared->command.action.description, "Join 2 span(s) of the video, 00:00:01 in all");
    EXPECT_EQ(prepared->command.length, milliseconds(1500));
    // The text shows the file's name without its folder, in quotes because it holds a space. With
    // no input path, as in the next check, the -i is left out.
    EXPECT_TRUE(command_text(prepared->command, folder.path() / "my film.mp4")
                    .starts_with("ffmpeg -f concat -i \"my film.mp4\" -filter_complex"));
    EXPECT_EQ(command_text({.action = {.arguments = " -c copy ", .output = "o.mp4"}}, {}),
              "ffmpeg -c copy o.mp4");
}

TEST(Player, IsToldWhyItStays) {
    // Indexes start at 0, so 2 is the first one out of range for two tracks. With no track at all
    // there is no range to quote, hence the other wording.
    EXPECT_EQ(select_track("Action.KindAudio", 2, 2),
              "track_index 2 is out of range: the audio tracks go from 0 to 1; nothing was changed");
    EXPECT_EQ(select_track("Action.KindSubtitle", -1, 0),
              "track_index -1: the video has no subtitle track; nothing was changed");
    // A missing value means the default of 10 seconds, whereas a value that is present but useless
    // gives no duration at all.
    EXPECT_EQ(seconds_to_duration({}), seconds(10));
    EXPECT_EQ(seconds_to_duration(1.5), milliseconds(1500));
    // NaN fails every ordered comparison, and infinity and 1e30 are too large for a duration, so
    // each must be caught before the conversion.
    for (double const useless : {0.0, -1.0, double(NAN), double(INFINITY), 1e30})
        EXPECT_EQ(seconds_to_duration(useless), std::nullopt) << useless;
    EXPECT_EQ(format_list({"a.srt", "b.srt"}), " (a.srt, b.srt)");
}

} // namespace
} // namespace aiselkwin_core::jobs
