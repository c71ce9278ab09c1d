#pragma once

// Puts filters into a filter graph: where an input enters it, in front of a filter that wants more than it gets, and where
// something leaves it. Whoever does so need not know whether the graph is a "-vf" or a "-filter_complex", which takes its
// streams by their labels.

#include "core/ffmpeg/flow.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace aiselkwin_core::ffmpeg::rewiring {

// Writes down what ffmpeg connects by itself, so that something can be put before it: "amix" becomes "[0:a][1:a]amix", and
// "[0:a]volume=2,amix" becomes "[0:a]volume=2[chain0];[chain0][1:a]amix". Nor does a film's second sound then take the
// place of the song.
std::string with_inputs_named(std::string graph, std::span<flow::Input const> inputs);

// Wherever an input's pictures or its sound enter the graph: "[0:v]scale=640:-2" becomes "[0:v]yadif,scale=640:-2", and
// "[0:v][1:v]overlay" becomes "[0:v]yadif[film0];[film0][1:v]overlay".
std::string with_first(std::string graph, flow::Kind kind, std::string_view filters,
                       std::uint32_t source = 0);

// What is mixed or joined with something else gets the form of the first, which therefore goes through these filters.
std::string with_form_of_mixes(std::string graph, std::string_view filters);

// When the first sound ends, "amix" drops what it still holds of a song. So a trace of silence follows: behind that the
// end comes only once "amix" asks for more.
std::string with_mixes_whole(std::string graph, std::span<flow::Input const> inputs);

// A fade from one film into another needs both at the same rate, and the first one's last picture until it is over. One
// that would begin later than that comes in time.
std::string with_fades_ready(std::string graph, std::string_view usual_rate,
                             std::span<flow::Input const> inputs);

// When a passage follows a later one of its film, "trim" tells only behind that one that it is over, and "fps" would show
// its last picture until then: "trim=0:2,fps=25" becomes "trim=0:2,fps=25,trim=duration=2.000".
std::string with_passages_ended(std::string graph, std::span<flow::Input const> inputs);

// Behind each picture that leaves the graph at another rate than the chosen one, or, where nobody has chosen one, than
// ffmpeg believes: "setpts=PTS/2[v]" becomes "setpts=PTS/2,fps=25[v]", and "concat=a=1[v][a]" becomes
// "concat=a=1[made0][a];[made0]fps=25[v]". The last rate that a filter made goes before the usual one.
std::string with_rate(std::string graph, std::string_view usual, std::string_view chosen);

} // namespace aiselkwin_core::ffmpeg::rewiring
