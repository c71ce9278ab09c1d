/*
 * Feeds app_command actions, written as JSON or built as typed commands, through the parser, the
 * table of commands, the path check and the hand-over to a handler. Commands and errors both have
 * a text_of, so accepted and refused cases can share one comparison of text. A written value is
 * checked for form first; whether its path exists is a later and separate step, and the handler
 * gets the paths which that step found. The path test builds real files in a folder of its own,
 * while the hand-over test passes paths ready made.
 */
#include "core/base/json.h"
#include "core/chat/ui_command.h"
#include "core/i18n.h"
#include "tests/support/temporary_folder.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::parser {
namespace {

namespace fs = std::filesystem;
using aiselkwin_tests::TemporaryFolder;

// The doubled braces are fmt's way to write one brace, so the fields land inside a JSON object
// behind the action's name. The parsed JSON is taken for granted, so each case must be well-formed
// JSON even where the command is refused.
std::string outcome_of(std::string_view fields) {
    auto const command =
        parse_app_command(json::parse(fmt::format(R"({{"action": "app_command", {}}})", fields)).value());
    return command ? text_of(*command) : text_of(command.error());
}

// The prefix of refusals that concern the value. A blank value is reported as a missing field in
// another form, so that case writes its message in full.
std::string refused(std::string_view reason) {
    return fmt::format("action \"app_command\": field \"value\": {}", reason);
}

TEST(AppCommand, ChecksItsValue) {
    // One m alone passes as a model in EveryRowCanBeGiven, so only the length of these 129 can be
    // the ground of the refusal.
    std::string const long_id(129, 'm');
    // Themes, languages and providers are matched in any case and come out in lower case, with
    // blanks around them cut off; a model keeps its spelling, as in Llama-3.1:8b. play_pause drops
    // a value that it has no use for, yet a field named like a key is refused even there.
    struct {
        std::string fields, outcome;
    } const cases[] = {
        {R"("command": "SET_THEME", "value": " Dark ")", "set_theme dark"},
        {R"("command": "set_theme", "value": "blue")", refused("not one of the listed values")},
        {R"("command": "set_theme")", refused("a value is required")},
        {R"("command": "set_language", "value": "FR")", "set_language fr"},
        {R"("command": "set_provider", "value": "OpenAI")", "set_provider openai"},
        {R"("command": "set_provider", "value": "acme")", refused("not a provider id of the catalogue")},
        {R"("command": "set_model", "value": "Llama-3.1:8b")", "set_model Llama-3.1:8b"},
        {R"("command": "set_model", "value": "my model")", refused("not a model id")},
        {R"("command": "set_model", "value": ")" + long_id + '"', refused("not a model id")},
        {R"("command": "set_model", "value": "SK-abc")",
         refused("this looks like an API key: keys are never set by an action")},
        {R"("command": "open_folder", "value": "   ")", R"(action "app_command": missing field "value")"},
        {R"("command": "open_video", "value": "a.mp4")", "open_video a.mp4"},
        {R"("command": "play_pause", "value": "ignored")", "play_pause"},
        {R"("command": "play_pause", "Access_Token": "x")",
         refused("an API key is never read nor written by an action")},
    };
    for (auto const& c : cases)
        EXPECT_EQ(outcome_of(c.fields), c.outcome) << c.fields;
}

TEST(AppCommand, OpensTheSettingsOnATab) {
    // Unlike a theme, an unlisted tab is no error: "advanced" opens General, just as no value
    // does.
    struct {
        std::optional<std::string_view> value;
        SettingsTab tab;
    } const cases[] = {{{}, SettingsTab::General},
                       {"Provider", SettingsTab::Provider},
                       {"about", SettingsTab::About},
                       {"advanced", SettingsTab::General}};
    for (auto const& c : cases) {
        // Enters behind the JSON, with the command's row of the table; the row is dereferenced at
        // once, so open_settings must stay in the table.
        auto const command = schema::check_ui_action(*app_commands::find("open_settings"), c.value);
        ASSERT_TRUE(command);
        EXPECT_EQ(std::get<OpenSettings>(*command).tab, c.tab) << c.value.value_or("none");
    }
}

TEST(AppCommand, EveryRowCanBeGiven) {
    for (auto const& spec : app_commands::all()) {
        // Picks a value that the row accepts: its last choice, a short model id, or "openai",
        // which serves as a provider and also as a path, since nothing is looked up on disk at
        // this stage.
        std::string_view const value = !spec.choices.empty()      ? spec.choices.back().value
                                       : spec.name == "set_model" ? "m"
                                                                  : "openai";
        auto const command = schema::check_ui_action(spec, value);
        ASSERT_TRUE(command) << spec.name << ": " << command.error();
        EXPECT_EQ(name_of(*command), spec.name);
        // A text equal to its key counts as a missing translation, so a new row or choice needs
        // its texts too.
        EXPECT_NE(i18n::tr(spec.palette_key), spec.palette_key);
        for (auto const& choice : spec.choices)
            EXPECT_NE(i18n::tr(choice.label_key), choice.label_key);
    }
}

TEST(AppCommand, OpensOnlyWhatIsThere) {
    TemporaryFolder const folder;
    auto const video = folder.file("films/film.mp4");
    auto const notes = folder.file("films/notes.txt");
    fs::create_directory(folder.path() / "films/folder.mp4");
    // Relative paths start from the folder of the loaded video, so with_video decides whether they
    // can be resolved at all. The length of 14 keeps the zero byte inside the string: 9 letters,
    // the zero and ".mp4". Its end looks like a video, while a system call would stop at the zero
    // and open notes.txt.
    struct {
        UiCommand command;
        bool with_video;
        std::string_view refusal; // of an accepted path: none
    } const cases[] = {
        {OpenVideo{video}, false, ""},
        {OpenVideo{"film.mp4"}, true, ""},
        {OpenVideo{"film.mp4"}, false, "Action.RelativeNeedsVideo"},
        {OpenVideo{notes}, false, "Action.NotAVideoFile"},
        {OpenVideo{"folder.mp4"}, true, "Action.NotAVideoFile"},
        {OpenVideo{"gone.mp4"}, true, "Action.NoSuchFile"},
        {OpenVideo{std::string("notes.txt\0.mp4", 14)}, true, "Action.NoSuchFile"},
        {OpenFolder{folder.path()}, true, ""}, // outside the video's folder
        {OpenFolder{".."}, true, ""},
        {OpenFolder{video}, true, "Action.NotAFolder"},
        {OpenFolder{}, true, "Action.PathRequired"},
    };
    for (auto const& c : cases) {
        auto const paths = check_path_argument(c.command, c.with_video ? std::optional(video) : std::nullopt);
        EXPECT_EQ(paths ? "" : paths.error(), c.refusal) << text_of(c.command);
        // An accepted path gives exactly one entry, never an empty success.
        EXPECT_EQ(paths ? paths->size() : 0, c.refusal.empty() ? 1U : 0U);
    }
    // The start is films, the video's folder and not the video itself, so one step up is the
    // temporary folder.
    EXPECT_EQ(check_path_argument(OpenFolder{".."}, video).value().front(), folder.path());
    // A command without a path succeeds with an empty list, which differs from a refusal.
    EXPECT_TRUE(check_path_argument(PlayPause{}, {}).value().empty());
}

TEST(AppCommand, IsHandedOverWithThePathThatWasFound) {
    std::vector<std::string> handled;
    auto const handler = [&](UiCommand const& command) {
        handled.push_back(text_of(command));
        return ActionOutcome{.done = true, .text = "opened"};
    };
    // The empty list means that no path was found for a command that needs one. The handler must
    // not run then, which the list of handled commands confirms at the end.
    auto const failed = run_ui_command(OpenVideo{"a.mp4"}, {}, handler);
    EXPECT_FALSE(failed.done);
    EXPECT_EQ(failed.text, "the path could not be resolved: nothing was opened");
    // The handler sees the path that was found in place of the one that was written.
    EXPECT_TRUE(run_ui_command(OpenVideo{"a.mp4"}, {"/films/a.mp4"}, handler).done);
    EXPECT_EQ(run_ui_command(SetModel{"llama3"}, {}, handler).text, "opened");
    EXPECT_EQ(handled, (std::vector<std::string>{"open_video /films/a.mp4", "set_model llama3"}));
}

} // namespace
} // namespace aiselkwin_core::chat::parser
