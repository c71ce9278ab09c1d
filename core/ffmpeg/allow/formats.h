#pragma once

// The files a command may read and write, by their extensions. An output's extension also picks its muxer, so
// that nobody else can; any format that is missing here is one ffmpeg is never asked to write.

#include <optional>
#include <span>
#include <string_view>

namespace aiselkwin_core::ffmpeg::allow::formats {

// What a "%03d" in the output's file name makes of this format.
enum class CounterMode {
    None,          // nothing: such a name is refused
    PictureSeries, // one numbered picture for each frame, through the "image2" muxer
    Parts,         // numbered parts, each in this format, through the "segment" muxer
};

struct OutputFormat {
    std::string_view extension; // lower case, without its dot
    std::string_view muxer;
    CounterMode counter;
    // By an edit list, with which players skip what a copied cut needs from before its beginning.
    bool hides_lead_in = false;
    bool operator==(OutputFormat const&) const = default;
};

std::span<OutputFormat const> outputs();
std::span<std::string_view const> input_extensions(); // what an input besides the loaded video may be
std::optional<OutputFormat> output_format(std::string_view file_name);

} // namespace aiselkwin_core::ffmpeg::allow::formats
