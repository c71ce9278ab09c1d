#include "core/ffmpeg/graph.h"
#include "core/jobs/fitting/rules.h"

#include <span>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace gate = ffmpeg::gate;
namespace reading = ffmpeg::reading;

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

} // namespace

void cut_before_filters(Command& command, Film const&) {
    auto const part = command.stretch();
    bool const is_cut = !part.start.is_zero() || part.length;
    if (!command.inputs.empty() || !command.start.is_zero() || !is_cut ||
        !filters_mean_part(command.written(), part))
        return;
    command.remove({"-ss", "-t", "-to"});
    command.start = part.start;
    command.part = part.length;
}

} // namespace aiselkwin_core::jobs::fitting
