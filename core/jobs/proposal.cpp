#include "core/jobs/proposal.h"

#include "core/base/extensions.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/allow/encoders.h"
#include "core/ffmpeg/allow/options.h"
#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/graph.h"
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

// Whether the command cuts the loaded video and reads nothing else.
bool is_alone(std::span<std::string const> inputs, std::filesystem::path const& video) {
    return inputs.empty() || (inputs.size() == 2 && gate::names_loaded_video(video, inputs[1]));
}

std::optional<Duration> time_in(ffmpeg::graph::FilterNode const& filter, std::string_view key,
                                std::string_view short_key) {
    for (auto const& parameter : filter.params)
        if (parameter.key == key || parameter.key == short_key)
            if (auto const time = reading::read_time(parameter.value)) return time->size;
    return std::nullopt;
}

// A fade that begins before the part, or ends with it, is counted from the part's own beginning.
bool is_of_part(ffmpeg::graph::FilterNode const& filter, reading::Stretch const& part, bool seeks) {
    auto const& name = filter.name;
    // These wait for the end of what they read, and keep all of it in memory.
    if (name == "reverse" || name == "areverse" || name == "palettegen") return true;
    if (!seeks) return false; // a length alone may be that of the result
    if (name == "atempo") return true;
    if (name == "setpts" || name == "asetpts")
        return !filter.params.empty() && !filter.params[0].value.contains("STARTPTS");
    if (name != "fade" && name != "afade") return false;
    auto const begins = time_in(filter, "start_time", "st").value_or(Duration());
    auto const ends = begins + time_in(filter, "duration", "d").value_or(Duration());
    return begins < part.start || ends == part.length;
}

bool filters_mean_part(std::span<gate::WrittenOption const> options, reading::Stretch const& part) {
    bool const seeks = reading::last_time(options, "-ss").has_value();
    bool found = false;
    for (auto const& option : options) {
        if (!reading::holds_graph(option)) continue;
        for (auto const& filter : ffmpeg::graph::parse_filtergraph(*option.value)) {
            if (filter.name == "subtitles" || filter.name == "ass")
                return false; // these have the film's times
            found |= is_of_part(filter, part, seeks);
        }
    }
    return found;
}

// Also where nobody names an encoder.
bool makes_h264(std::span<std::string const> arguments, std::filesystem::path const& output) {
    constexpr std::string_view made_by_default[] = {"mp4", "mov", "mkv"};
    if (std::ranges::count(arguments, "-vn") > 0) return false;
    if (auto const encoder = reading::video_encoder(arguments))
        return ffmpeg::allow::encoders::encoder_meant_by(*encoder) == "libx264";
    return std::ranges::count(made_by_default, path_parts::lower_extension(output)) > 0;
}

// By name, by a profile that has others, or by losing nothing.
bool chooses_pixels(gate::WrittenOption const& option) {
    auto const name = ffmpeg::allow::options::base_name(option.name);
    auto const value = option.value.value_or("");
    return name == "-pix_fmt" || (name == "-profile" && value.starts_with("high") && value != "high") ||
           ((name == "-qp" || name == "-crf") && value == "0");
}

std::vector<std::string> filters_of(std::span<gate::WrittenOption const> options) {
    std::vector<std::string> names;
    for (auto const& option : options)
        if (reading::holds_graph(option))
            for (auto const& filter : ffmpeg::graph::parse_filtergraph(*option.value))
                names.push_back(filter.name);
    return names;
}

} // namespace

std::vector<Duration> ProposedCommand::seek_points() const {
    if (start.is_zero()) return {};
    return {start};
}

void ProposedCommand::limit(gate::PreparedCommand& approved) const {
    if (!part) return;
    approved.input_options.insert(approved.input_options.end(),
                                  {"-t", media::timecode::format_hms_millis(*part)});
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
    bool const alone = is_alone(inputs, video);
    if (!start->size.is_zero() && (!alone || std::ranges::any_of(options, reckons_with_source_time))) return;

    auto kept = counted_from(start->size, options);
    if (!alone) kept.insert(kept.begin(), inputs.begin(), inputs.end());
    auto text = ffmpeg::run::join_arguments(kept);
    if (!text) return;
    command.action.arguments = *std::move(text);
    command.start = start->size;
}

void cut_before_filters(ProposedCommand& command, std::filesystem::path const& video) {
    auto written = ffmpeg::run::split_arguments(command.action.arguments);
    if (!written) return;
    auto const arguments = ffmpeg::run::strip_placeholders(*std::move(written)).arguments;
    auto const [inputs, output_side] = sides_of(arguments);
    auto const options = gate::pair_output_options(output_side);
    auto const part = reading::stretch({.output_options = {output_side.begin(), output_side.end()}});
    if (!is_alone(inputs, video) || (part.start.is_zero() && !part.length) ||
        !filters_mean_part(options, part))
        return;
    std::vector<std::string> kept;
    for (auto const& [name, value] : options) {
        if (name == "-ss" || name == "-t" || name == "-to") continue;
        kept.emplace_back(name);
        if (value) kept.emplace_back(*value);
    }
    auto text = ffmpeg::run::join_arguments(kept);
    if (!text) return;
    command.action.arguments = *std::move(text);
    command.start = part.start;
    command.part = part.length;
}

void make_playable(ProposedCommand& command, ffmpeg::probe::MediaInfo const& film) {
    auto const arguments = ffmpeg::run::split_arguments(command.action.arguments);
    if (!arguments || !makes_h264(*arguments, command.output)) return;
    auto const options = gate::pair_output_options(*arguments);
    auto const filters = filters_of(options);
    auto const uses = [&](std::string_view filter) { return std::ranges::count(filters, filter) > 0; };
    constexpr std::string_view plain[] = {"yuv420p", "yuvj420p", "nv12"};
    bool const is_plain = !film.pixel_format || std::ranges::count(plain, *film.pixel_format) > 0;
    if ((is_plain && !uses("xfade") && !uses("tonemap")) || uses("format") ||
        std::ranges::any_of(options, chooses_pixels))
        return;
    command.action.arguments += " -pix_fmt yuv420p";
}

std::string command_text(ProposedCommand const& command, std::optional<std::filesystem::path> const& video) {
    std::string text = "ffmpeg";
    if (command.reel) text += " -f concat";
    for (auto const point : command.seek_points())
        text += " -ss " + media::timecode::format_hms_millis(point);
    if (command.part) text += " -t " + media::timecode::format_hms_millis(*command.part);
    if (video) text += " -i " + ffmpeg::run::quote_if_spaced(path_parts::display(video->filename()));
    if (auto const arguments = text::trim(command.action.arguments); !arguments.empty())
        text.append(" ").append(arguments);
    auto const output = path_parts::file_name(command.output).value_or(command.action.output);
    return text + " " + ffmpeg::run::quote_if_spaced(path_parts::display(output));
}

} // namespace aiselkwin_core::jobs
