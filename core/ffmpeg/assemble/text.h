#pragma once

// Pieces of the commands that join pictures and sound.

#include "core/ffmpeg/assemble.h"

namespace aiselkwin_core::ffmpeg::assemble {

std::string seconds_text(Duration time); // "2.500"
// The nearest usual rate: "25", "30000/1001"; "30" without one.
std::string fps_text(std::optional<double> rate);

struct Size {
    std::uint64_t width = 0, height = 0;
    bool operator==(Size const&) const = default;
};
// Scales a picture into a box and fills what remains of the box with black.
std::string fit_chain(Size picture, Size box, std::string_view fps);
// The largest box of the picture's shape with even sides.
Size inset_box(Size picture, std::uint64_t target_width, std::uint64_t max_height);
std::uint64_t even(std::uint64_t side); // the next even number, at least 2

std::string sound_label(std::size_t sound); // "[a]", "[a_1]"
// The end of every command: the graph with its outputs "[v]" and "[a]", and their encoders.
std::string output_text(std::string_view graph, bool has_video, std::size_t sounds,
                        OutputEncoders const& encoders);

} // namespace aiselkwin_core::ffmpeg::assemble
