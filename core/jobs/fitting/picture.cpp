#include "core/base/path_parts.h"
#include "core/ffmpeg/allow/encoders.h"
#include "core/ffmpeg/allow/options.h"
#include "core/ffmpeg/graph.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace gate = ffmpeg::gate;
namespace reading = ffmpeg::reading;

// Also where nobody names an encoder.
bool makes_h264(Command const& command) {
    constexpr std::string_view made_by_default[] = {"mp4", "mov", "mkv"};
    auto const arguments = command.output_arguments();
    if (std::ranges::count(arguments, "-vn") > 0) return false;
    if (auto const encoder = reading::video_encoder(arguments))
        return ffmpeg::allow::encoders::encoder_meant_by(*encoder) == "libx264";
    return std::ranges::count(made_by_default, path_parts::lower_extension(command.output)) > 0;
}

// By name, by a profile that has others, or by losing nothing.
bool chooses_pixels(gate::WrittenOption const& option) {
    auto const name = ffmpeg::allow::options::base_name(option.name);
    auto const value = option.value.value_or("");
    return name == "-pix_fmt" || (name == "-profile" && value.starts_with("high") && value != "high") ||
           ((name == "-qp" || name == "-crf") && value == "0");
}

std::vector<std::string> names_of_filters(std::span<gate::WrittenOption const> options) {
    std::vector<std::string> names;
    for (auto const& option : options)
        if (reading::holds_graph(option))
            for (auto const& filter : ffmpeg::graph::parse_filtergraph(*option.value))
                names.push_back(filter.name);
    return names;
}

} // namespace

void make_playable(Command& command, Film const& film) {
    if (!makes_h264(command)) return;
    auto const options = command.written();
    auto const filters = names_of_filters(options);
    auto const uses = [&](std::string_view filter) { return std::ranges::count(filters, filter) > 0; };
    constexpr std::string_view plain[] = {"yuv420p", "yuvj420p", "nv12"};
    bool const is_plain = !film.pixel_format || std::ranges::count(plain, *film.pixel_format) > 0;
    if ((is_plain && !uses("xfade") && !uses("tonemap")) || uses("format") ||
        std::ranges::any_of(options, chooses_pixels))
        return;
    command.options.push_back({"-pix_fmt", "yuv420p"});
}

} // namespace aiselkwin_core::jobs::fitting
