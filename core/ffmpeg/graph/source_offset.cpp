#include "core/ffmpeg/graph/source_offset.h"

#include "core/base/text.h"
#include "core/ffmpeg/reading.h"

#include <algorithm>

namespace aiselkwin_core::ffmpeg::graph {

namespace {

bool changes_timing(std::string_view graph) {
    constexpr std::string_view names[] = {"setpts",  "atempo", "fps",    "trim", "loop",
                                          "reverse", "tpad",   "select", "speed"};
    auto const lower = text::ascii_lower(graph);
    return std::ranges::any_of(names, [&](std::string_view name) { return lower.contains(name); });
}

} // namespace

std::optional<Duration> source_offset_of_command(std::span<std::string const> arguments) {
    // A seek in front of the first input and one of the output add up; those of further inputs do not count.
    std::optional<Duration> of_source;
    Duration latest;
    for (std::size_t at = 0; at < arguments.size(); ++at) {
        auto const& argument = arguments[at];
        auto const value =
            at + 1 < arguments.size() ? std::string_view(arguments[at + 1]) : std::string_view();
        if (argument == "-ss") {
            auto const time = reading::read_time(value);
            if (!time || time->negative) return std::nullopt; // ffmpeg delays the output for a negative one
            latest = time->size;
        } else if (argument == "-i") {
            if (!of_source) of_source = latest;
            latest = {};
        } else if (argument == "-sseof" || argument == "-itsoffset") {
            return std::nullopt;
        } else if ((argument == "-vf" || argument == "-af" || argument == "-filter_complex") &&
                   changes_timing(value)) {
            return std::nullopt;
        }
    }
    return of_source.value_or(Duration()) + latest;
}

} // namespace aiselkwin_core::ffmpeg::graph
