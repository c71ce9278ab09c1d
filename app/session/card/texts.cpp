/*
 * Turns commands, assemblies, measurements and passages into the strings that cards show or copy.
 * A proposed command goes one of two ways: proposed_command_text gives a line for reading, while
 * proposed_arguments gives a list that shell_line can quote for a terminal. Both pass through
 * common_command first, so a batch is written with the loaded video in either form. Unseen
 * characters are taken out of a whole line meant for reading, but out of each single argument
 * before it is quoted for the shell.
 */
#include "app/session/card/texts.h"

#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/gate/unseen.h"
#include "core/ffmpeg/run/arguments.h"
#include "core/i18n.h"
#include "core/jobs/fitting.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <string_view>

namespace AiSelkwin::session::card_texts {

namespace {

namespace assemble = core::ffmpeg::assemble;
namespace path_parts = core::path_parts;
using core::ffmpeg::gate::without_unseen;
using core::i18n::tr;
using core::i18n::tr_args;
using core::media::timecode::format_hms_millis;

// Between single quotes a POSIX shell expands nothing, so only the quote itself needs care: it
// closes the text, adds an escaped quote and opens the text again. The name it's.mp4 becomes
// 'it'\''s.mp4'.
std::string quoted_for_shell(std::string_view argument) {
    constexpr std::string_view harmless = "_-./:=,+@%";
    // all_of also holds for an empty argument, so that case is tested by itself: unquoted it would
    // vanish from the line, while '' keeps its place.
    bool const is_plain = !argument.empty() && std::ranges::all_of(argument, [&](char c) {
        return core::text::is_ascii_letter(c) || core::text::is_ascii_digit(c) || harmless.contains(c);
    });
    if (is_plain) return std::string(argument);
    return "'" + core::text::replace_all(argument, "'", R"('\'')") + "'";
}

std::string name_or_question_mark(fs::path const& path) {
    return path_parts::display(path_parts::file_name(path).value_or("?"));
}

// Each film of a batch takes the video's place. This is what they have in common; the log tells what each one got.
core::jobs::ProposedCommand common_command(core::jobs::ProposedCommand const& command,
                                           std::optional<fs::path> const& video) {
    // Without a loaded video there is nothing to fit a batch to, so the command stays as proposed.
    bool const for_many = video && !command.action.batch.empty();
    return for_many ? core::jobs::fitting::fitted(command, {.path = *video}) : command;
}

} // namespace

std::string proposed_command_text(core::jobs::ProposedCommand const& command,
                                  std::optional<fs::path> const& video) {
    return without_unseen(core::jobs::command_text(common_command(command, video), video));
}

std::string command_line_text(std::span<std::string const> arguments) {
    std::string line = "ffmpeg";
    for (auto const& argument : arguments)
        line += " " + core::ffmpeg::run::quote_if_spaced(core::text::with_replacements(argument));
    return without_unseen(line);
}

std::vector<std::string> proposed_arguments(core::jobs::ProposedCommand const& command,
                                            std::optional<fs::path> const& video) {
    auto const common = common_command(command, video);
    auto arguments = core::jobs::leading_arguments(common, video);
    // What cannot be split is one argument: it was refused, and does no harm.
    auto const written = core::ffmpeg::run::split_arguments(common.action.arguments)
                             .value_or(std::vector<std::string>{common.action.arguments});
    // ffmpeg applies options to the file that follows them, so the order counts: leading
    // arguments, then the model's own, then the output.
    arguments.insert(arguments.end(), written.begin(), written.end());
    // The name comes from the command as proposed, not from its fitted copy; the model's own
    // wording serves only where the path has no file name.
    arguments.push_back(path_parts::file_name(command.output).value_or(command.action.output));
    return arguments;
}

std::string shell_line(std::span<std::string const> arguments) {
    std::string line = "ffmpeg";
    // Removed before quoting, so that the choice between plain and quoted is made on the very
    // characters that are pasted.
    for (auto const& argument : arguments)
        line += " " + quoted_for_shell(without_unseen(argument));
    return line;
}

std::string assemble_summary(core::jobs::CheckedAssemble const& files) {
    std::vector<std::string> names;
    std::ranges::transform(files.inputs, std::back_inserter(names), name_or_question_mark);
    bool const in_a_corner = files.action.mode == core::chat::AssembleMode::Pip;
    auto const output =
        path_parts::display(path_parts::file_name(files.output).value_or(files.action.output));
    auto text =
        fmt::format("assemble {} {} -> {}", in_a_corner ? "pip" : "concat", fmt::join(names, " + "), output);
    // A picture in the corner has no transition to tell of, and 0 ms between joined films means
    // none.
    if (!in_a_corner && files.action.transition_ms > 0)
        text += fmt::format(" transition {}ms", files.action.transition_ms);
    return without_unseen(text);
}

std::string assemble_problem_text(assemble::AssembleError const& problem) {
    // The number goes into the translated text as it comes; nothing here shifts a position.
    auto const numbered = [](std::string_view key, std::size_t number) {
        return tr_args(key, {std::to_string(number)});
    };
    using namespace assemble;
    return core::match(
        problem, [](TooFew) { return std::string(tr("Assemble.TooFew")); },
        [&](TooMany e) { return numbered("Assemble.TooMany", e.count); },
        [&](NoVideo e) { return numbered("Assemble.NoVideo", e.position); },
        [&](NoAudio e) { return numbered("Assemble.NoAudio", e.position); },
        [&](UnknownDuration e) { return numbered("Assemble.UnknownDuration", e.position); },
        [&](UnusableName e) { return numbered("Assemble.UnusableName", e.position); },
        [](NotMediaOutput) { return std::string(tr("Assemble.NotMediaOutput")); },
        [](PipNeedsTwo) { return std::string(tr("Assemble.PipNeedsTwo")); },
        [](TransitionTooLong) { return std::string(tr("Assemble.TransitionTooLong")); });
}

std::string decimal_text(double value) {
    auto text = core::numbers::fixed(value, 1);
    // Rounding turns -0.04 into "-0.0"; the sign is dropped, since the shown figure is zero.
    if (text == "-0.0") text = "0.0";
    // -23.44 is split into "-23" and "4", and the translation sets its own mark between them. A
    // text without a point is returned unchanged.
    auto const parts = core::text::split_once(text, ".");
    return parts ? tr_args("Card.Decimal", {parts->first, parts->second}) : text;
}

std::string span_list_text(std::span<assemble::Span const> spans) {
    std::vector<std::string> texts;
    for (auto const& span : spans)
        texts.push_back(format_hms_millis(span.start) + "-" + format_hms_millis(span.end));
    return fmt::to_string(fmt::join(texts, ", "));
}

// Expects the kept passages in order of time and without overlap, since only the end of the last
// one is remembered. Of a video of 60 s with 10-20 s and 30-40 s kept, it returns 0-10, 20-30 and
// 40-60 s. With nothing kept, the whole video is returned.
std::vector<assemble::Span> removed_spans(std::span<assemble::Span const> kept, core::Duration video) {
    std::vector<assemble::Span> removed;
    core::Duration at;
    for (auto const& span : kept) {
        if (at < span.start) removed.push_back({at, span.start});
        at = span.end;
    }
    // Compared in milliseconds, the precision in which span_list_text writes a passage, so a
    // smaller rest at the end is not listed as an empty-looking one.
    if (at.milliseconds() < video.milliseconds()) removed.push_back({at, video});
    return removed;
}

} // namespace AiSelkwin::session::card_texts
