/*
 * Turns a proposed command into what the gate approves, and into the text people see. Both ways
 * take the start from seek_points, so the shown "-ss" matches the position the gate is given. The
 * text can be built without the gate, from a command that nobody has checked.
 */
#include "core/jobs/proposal.h"

#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/run/arguments.h"

namespace aiselkwin_core::jobs {

namespace gate = ffmpeg::gate;

namespace {

// With incomplete lists, a refusal for something ffmpeg seems to lack may only mean that the list
// was not read, so the hint to try again is added. Other refusals, and a whole catalogue, leave
// the reason as it is.
std::string reason_of(gate::Refusal const& refusal, ffmpeg::catalog::Catalog const& catalogue) {
    auto reason = gate::text_of(refusal);
    bool const is_lack = std::holds_alternative<gate::NotCarried>(refusal) ||
                         std::holds_alternative<gate::ValueReading>(refusal);
    if (is_lack && !catalogue.is_whole)
        reason += "; but its lists could not all be read: try again, or start the program anew when the "
                  "machine is less busy";
    return reason;
}

} // namespace

std::vector<Duration> ProposedCommand::seek_points() const {
    if (start.is_zero()) return {};
    return {start};
}

// Splits the arguments, strips placeholders and lets the gate judge the rest. Text that cannot be
// split or an output path that is not UTF-8 is refused before the gate sees it.
std::expected<gate::PreparedCommand, Refused> pass_gate(ProposedCommand const& command,
                                                        std::filesystem::path const& film,
                                                        ffmpeg::catalog::Catalog const& catalogue) {
    auto split = ffmpeg::run::split_arguments(command.action.arguments);
    if (!split)
        return std::unexpected(
            Refused{"the arguments cannot be read: " + ffmpeg::run::text_of(split.error())});
    auto const& output = command.output.native();
    if (!text::is_valid_utf8(output)) return std::unexpected(Refused{"the output path is not valid text"});
    auto const arguments = ffmpeg::run::strip_placeholders(*std::move(split)).arguments;
    auto approved = gate::build_command(arguments, film, output, command.seek_points(), catalogue);
    if (!approved)
        return std::unexpected(Refused{reason_of(approved.error(), catalogue),
                                       approved.error() == gate::Refusal(gate::OutsideFolders{"output"})});
    // As an input option "-t" limits what is read, not what is written: a part of 2.5 seconds
    // gives "-t 00:00:02.500".
    if (command.part)
        approved->input_options.insert(approved->input_options.end(),
                                       {"-t", media::timecode::format_hms_millis(*command.part)});
    // The gate was not given these fields, so they are carried over by hand once it has approved.
    // Dropping early subtitles also needs an ffmpeg that knows "-drop".
    approved->standing = command.standing;
    // The option is that of "noise", which got it with ffmpeg 5.0.
    approved->drops_early_subtitles =
        command.drops_early_subtitles && catalogue.option_takes_value("-drop").has_value();
    approved->reel = command.reel;
    return *std::move(approved);
}

// Arguments that cannot be split count as not naming it, and so does any command with a reel.
bool names_film(ProposedCommand const& command, std::filesystem::path const& film) {
    auto const arguments = ffmpeg::run::split_arguments(command.action.arguments);
    return arguments && arguments->size() >= 2 && arguments->front() == "-i" && !command.reel &&
           gate::names_loaded_video(film, (*arguments)[1]);
}

// The order matters to ffmpeg: options before "-i" apply to that input. A start of 2 and a part of
// 3 seconds give "-ss 00:00:02.000 -t 00:00:03.000 -i clip.mp4".
std::vector<std::string> leading_arguments(ProposedCommand const& command,
                                           std::optional<std::filesystem::path> const& video) {
    std::vector<std::string> arguments;
    if (command.reel) arguments = {"-f", "concat"};
    for (auto const point : command.seek_points())
        arguments.insert(arguments.end(), {"-ss", media::timecode::format_hms_millis(point)});
    if (command.part)
        arguments.insert(arguments.end(), {"-t", media::timecode::format_hms_millis(*command.part)});
    // Arguments that already begin with the film bring their own "-i"; adding one here would show
    // it twice.
    if (video && command.action.batch.empty() && !names_film(command, *video))
        arguments.insert(arguments.end(), {"-i", video->filename().native()});
    return arguments;
}

std::string command_text(ProposedCommand const& command, std::optional<std::filesystem::path> const& video) {
    std::string text = "ffmpeg";
    for (auto const& argument : leading_arguments(command, video))
        text += " " + ffmpeg::run::quote_if_spaced(path_parts::display(argument));
    // Pasted as they were written, without splitting, so even arguments that cannot be read are
    // shown.
    if (auto const arguments = text::trim(command.action.arguments); !arguments.empty())
        text.append(" ").append(arguments);
    // Without a file name in the resolved path, the output is shown as the action words it.
    auto const output = path_parts::file_name(command.output).value_or(command.action.output);
    return text + " " + ffmpeg::run::quote_if_spaced(path_parts::display(output));
}

} // namespace aiselkwin_core::jobs
