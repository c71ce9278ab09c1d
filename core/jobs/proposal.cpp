#include "core/jobs/proposal.h"

#include "core/base/extensions.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/run/arguments.h"

#include <algorithm>
#include <span>

namespace aiselkwin_core::jobs {

namespace {

namespace gate = ffmpeg::gate;
namespace reading = ffmpeg::reading;

struct Sides {
    std::span<std::string const> inputs; // up to the last "-i" and its file
    std::span<std::string const> output;
};
Sides sides_of(std::span<std::string const> arguments) {
    for (auto at = arguments.size(); at-- > 0;)
        if (arguments[at] == "-i") {
            auto const inputs = std::min(at + 2, arguments.size());
            return {arguments.first(inputs), arguments.subspan(inputs)};
        }
    return {{}, arguments};
}

// Such an option means other moments once ffmpeg reads the film from elsewhere.
bool reckons_with_source_time(gate::WrittenOption const& option) {
    return option.name == "-copyts" || reading::holds_graph(option);
}

// The options of an output whose input begins at `start`.
std::vector<std::string> counted_from(Duration start, std::span<gate::WrittenOption const> options) {
    bool const has_length = reading::last_time(options, "-t").has_value(); // ffmpeg then overlooks "-to"
    std::vector<std::string> changed;
    for (auto const& [name, value] : options) {
        if (name == "-ss") continue;
        auto const end = name == "-to" && value && !has_length ? reading::read_time(*value) : std::nullopt;
        if (end) {
            changed.insert(changed.end(), {"-t", media::timecode::format_hms_millis(end->size - start)});
            continue;
        }
        changed.emplace_back(name);
        if (value) changed.emplace_back(*value);
    }
    return changed;
}

} // namespace

std::vector<Duration> ProposedCommand::seek_points() const {
    if (start.is_zero()) return {};
    return {start};
}

void keep_first_pictures(ProposedCommand& command, std::filesystem::path const& video) {
    auto written = ffmpeg::run::split_arguments(command.action.arguments);
    if (!written || media::extensions::kind_of_extension(command.output) != media::MediaKind::Video) return;
    auto const arguments = ffmpeg::run::strip_placeholders(*std::move(written)).arguments;
    auto const [inputs, output_side] = sides_of(arguments);
    if (!reading::copies_video(output_side) || !reading::keeps_video(output_side)) return;

    auto const options = gate::pair_output_options(output_side);
    auto const start = reading::last_time(options, "-ss");
    if (!start || start->negative) return;
    bool const is_alone =
        inputs.empty() || (inputs.size() == 2 && gate::names_loaded_video(video, inputs[1]));
    if (!start->size.is_zero() && (!is_alone || std::ranges::any_of(options, reckons_with_source_time)))
        return;

    auto kept = counted_from(start->size, options);
    if (!is_alone) kept.insert(kept.begin(), inputs.begin(), inputs.end());
    auto text = ffmpeg::run::join_arguments(kept);
    if (!text) return;
    command.action.arguments = *std::move(text);
    command.start = start->size;
}

std::string command_text(ProposedCommand const& command, std::optional<std::filesystem::path> const& video) {
    std::string text = "ffmpeg";
    if (command.reel) text += " -f concat";
    for (auto const point : command.seek_points())
        text += " -ss " + media::timecode::format_hms_millis(point);
    if (video) text += " -i " + ffmpeg::run::quote_if_spaced(path_parts::display(video->filename()));
    if (auto const arguments = text::trim(command.action.arguments); !arguments.empty())
        text.append(" ").append(arguments);
    auto const output = path_parts::file_name(command.output).value_or(command.action.output);
    return text + " " + ffmpeg::run::quote_if_spaced(path_parts::display(output));
}

} // namespace aiselkwin_core::jobs
