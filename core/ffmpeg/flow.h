#pragma once

// Follows the streams through a filter graph, from where the loaded video enters it to what comes out, and puts filters
// at either end. Whoever does so need not know whether the graph is a "-vf" or a "-filter_complex", which takes its
// streams by their labels.

#include "core/base/duration.h"
#include "core/ffmpeg/graph.h"

#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg::flow {

enum class Kind { Picture, Sound };
Kind kind_of(graph::FilterNode const& filter); // of what it changes, or of the first of both
bool repeats_for_ever(graph::FilterNode const& filter);

using Length = std::optional<double>; // in seconds, 0 for a still picture; none: nobody can tell
inline Length length_of(std::optional<Duration> time) {
    return time ? Length(time->seconds()) : std::nullopt;
}
constexpr double never = std::numeric_limits<double>::infinity();

struct Stream {
    Kind kind = Kind::Picture;
    // The input that it comes from, whatever lies on its pictures or sounds with it. Empty where several follow each other.
    std::string from = "0";
    double begin = 0;
    Length end{};
    double origin = 0; // what the input's clock shows at zero, as long as the speed is the same
    // Whose rate it has: an input's, or one that a filter made, as "fps=25". Empty where several follow each other.
    std::string rate = "0";
    bool keeps_rate = true; // else the speed has changed since, and ffmpeg doesn't know
    double slowed = 1;      // how many seconds one of the input's takes
    // The step that gives it. None: an input does, or a filter that is written further behind.
    std::optional<std::size_t> made_in{};

    [[nodiscard]] bool holds_film() const { return from == "0" || from.empty(); }
    [[nodiscard]] bool goes_on() const { return end == never; }
    [[nodiscard]] Length length() const { return end ? Length(*end - begin) : std::nullopt; }
};

struct Step {
    graph::FilterNode filter;
    std::vector<Stream> gets; // the first one goes on through it
};
// What leaves the graph: nobody in it reads it.
struct Outlet {
    Stream stream;
    std::string label; // empty: ffmpeg takes it without being told
};
struct Flow {
    std::vector<Step> steps; // as the filters are written
    std::vector<Outlet> outlets;
};
// `inputs`: how long they are, the film first. Of those that are left out nobody knows.
Flow follow(std::string_view graph, std::span<Length const> inputs = {});

// Wherever an input's pictures or its sound enter the graph: "[0:v]scale=640:-2" becomes "[0:v]yadif,scale=640:-2", and
// "[0:v][1:v]overlay" becomes "[0:v]yadif[film0];[film0][1:v]overlay".
std::string with_first(std::string graph, Kind kind, std::string_view filters, std::uint32_t source = 0);

// Behind each picture that leaves the graph at another rate than the chosen one, or, where nobody has chosen one, than
// ffmpeg believes: "setpts=PTS/2[v]" becomes "setpts=PTS/2,fps=25[v]", and "concat=a=1[v][a]" becomes
// "concat=a=1[made0][a];[made0]fps=25[v]". The last rate that a filter made goes before the usual one.
std::string with_rate(std::string graph, std::string_view usual, std::string_view chosen);

// What is mixed or joined gets the channels of the first. Only the film's own sound is known to have as many.
std::string with_channels(std::string graph, std::uint64_t count);

// When the film's sound ends, "amix" drops what waits in it for a song: silence has to follow, and an end behind the mix.
std::string with_mixes_whole(std::string graph, std::span<Length const> inputs);

// A fade from one film into another needs both at the same rate, and the first one's last picture until it is over. One
// that would begin later than that comes in time.
std::string with_fades_ready(std::string graph, std::string_view usual, std::span<Length const> inputs);

} // namespace aiselkwin_core::ffmpeg::flow
