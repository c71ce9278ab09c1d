/*
 * Turns the argument list into one request (print the version, quit the running copy, open a
 * window) or a refusal with its text. A Parser goes through the arguments once, from left to
 * right, and an option that needs a value takes the argument after it. What is found gathers in
 * the fields, and checked() compares them only after the last argument, so --script and
 * --screenshot-dir may come in either order. The first refusal ends the reading through TRY.
 */
#include "app/command_line.h"

#include "core/base/log.h"
#include "core/base/result.h"
#include "core/base/text.h"

#include <fmt/format.h>

namespace AiSelkwin::command_line {

namespace {

namespace text = aiselkwin_core::text;
constexpr aiselkwin_core::log::Logger logger{"AiSelkwin"};

using Refusal = std::unexpected<UsageError>;

// The std::unexpected made here converts to std::expected of whatever value type the caller
// returns, so one helper serves methods with different results.
template <class... Args> Refusal refuse(fmt::format_string<Args...> message, Args&&... args) {
    return Refusal(UsageError{fmt::format(message, std::forward<Args>(args)...)});
}

class Parser {
public:
    explicit Parser(std::span<char const* const> arguments) : rest_(arguments) {}

    std::expected<CommandLine, UsageError> run() {
        // Set by "--": from then on arguments are paths even with a dash in front, so "--
        // -clip.mp4" opens "-clip.mp4".
        bool options_over = false;
        while (!rest_.empty()) {
            std::string_view const argument = take();
            // An argument that is not valid UTF-8 cannot equal an option, so it counts as a path
            // even when it begins with a dash.
            if (options_over || argument.empty() || !text::is_valid_utf8(argument) ||
                !argument.starts_with('-')) {
                TRY(bare_argument(argument));
            } else if (argument == "--") {
                options_over = true;
            } else if (argument == "--version") {
                // Returns at once: earlier options are dropped and later ones stay unread.
                // "--version --bogus" prints the version, while "--bogus --version" is refused.
                return PrintVersion{};
            } else if (argument == "--quit") {
                return QuitRunningCopy{};
            } else {
                TRY(option(argument));
            }
        }
        return checked();
    }

private:
    // The caller must have checked that rest_ is not empty, since front() of an empty span is
    // undefined. The view points into the caller's string.
    std::string_view take() {
        std::string_view const argument = rest_.front();
        rest_ = rest_.subspan(1);
        return argument;
    }

    // The value of an option that names one of our own things.
    std::expected<std::string_view, UsageError> name_after(std::string_view option, std::string_view what) {
        if (rest_.empty()) return refuse("{} needs {}", option, what);
        // The next argument is the value whatever it looks like: "--theme --quit" is refused as an
        // unknown theme and quits nothing.
        std::string_view const value = take();
        if (!text::is_valid_utf8(value))
            return refuse("{} needs {} written in UTF-8, not « {} »", option, what,
                          text::with_replacements(value));
        return value;
    }

    // Of several bare paths the first wins and the others only cause a warning. Mixing with --open
    // is refused in both orders, here and in option().
    std::expected<void, UsageError> bare_argument(std::string_view argument) {
        if (video_from_option_)
            return refuse("a bare video path and --open <video> were both given, only one video may open");
        if (wanted_.video)
            logger.warn("ignoring the extra video path « {} », the first one is the one that opens",
                        text::with_replacements(argument));
        else
            wanted_.video = argument;
        return {};
    }

    std::expected<void, UsageError> option(std::string_view option) {
        if (option == "--open") {
            if (rest_.empty()) return refuse("--open needs a video file");
            // Only a bare path blocks --open. A repeated --open passes this test, and the last one
            // wins.
            if (wanted_.video && !video_from_option_)
                return refuse("--open was given after a bare video path, only one video may open");
            wanted_.video = take();
            video_from_option_ = true;
        } else if (option == "--screenshot-dir") {
            if (rest_.empty()) return refuse("--screenshot-dir needs a folder");
            screenshots_ = take();
        } else if (option == "--theme") {
            std::string_view const name = TRY(name_after(option, "a theme name"));
            if (name != "pearl" && name != "graphite")
                return refuse("unknown theme « {} », known themes: pearl, graphite", name);
            // The test above leaves two names, so anything but pearl is graphite here. A further
            // theme needs both lines changed.
            wanted_.theme = name == "pearl" ? ThemeName::Pearl : ThemeName::Graphite;
        } else if (option == "--script") {
            std::string_view const name = TRY(name_after(option, "a scenario name"));
            scenario_ = script::scenario_by_name(name);
            // The message goes in as an argument, not as the format, so braces in a mistyped name
            // are not read as placeholders.
            if (!scenario_) return refuse("{}", script::unknown_scenario_message(name));
        } else if (option == "--exit-after-first-frame") {
            wanted_.exit_after_first_frame = true;
        } else {
            return refuse(
                "unknown argument « {} », only --version, --quit, --exit-after-first-frame, --script, "
                "--screenshot-dir, --open and --theme are accepted, or a bare video path",
                option);
        }
        return {};
    }

    std::expected<CommandLine, UsageError> checked() {
        if (scenario_ && scenario_->needs_video && !wanted_.video)
            return refuse("the scenario « {} » needs --open <video>", scenario_->name);
        if (screenshots_ && !scenario_) return refuse("--screenshot-dir is only meaningful with --script");
        if (scenario_ && !screenshots_) return refuse("--script needs --screenshot-dir <folder>");
        // The two checks before this let scenario_ and screenshots_ through only together, so the
        // folder is present whenever there is a scenario.
        if (scenario_) wanted_.script = {.scenario = scenario_->scenario, .screenshots = *screenshots_};
        return wanted_;
    }

    std::span<char const* const> rest_;
    RunWindow wanted_;
    // Tells which way wanted_.video was filled, which the path alone cannot show.
    bool video_from_option_ = false;
    std::optional<std::filesystem::path> screenshots_;
    // Points to an entry owned elsewhere; null until --script has named a known scenario.
    script::ScenarioEntry const* scenario_ = nullptr;
};

} // namespace

// An empty list is no error: it gives a RunWindow with nothing set.
std::expected<CommandLine, UsageError> parse(std::span<char const* const> arguments) {
    return Parser(arguments).run();
}

} // namespace AiSelkwin::command_line
