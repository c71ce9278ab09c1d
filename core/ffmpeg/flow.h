#pragma once

// Follows the streams through a filter graph, from where the inputs enter it to what comes out: how long they last, at
// which rate, and what they are made of.

#include "core/base/duration.h"
#include "core/ffmpeg/graph.h"

#include <cstddef>
#include <cstdint>
#include <limits>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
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

struct Input {
    Length length{};
    std::set<Kind> kinds{Kind::Picture, Kind::Sound};
};
// Of a file's name, or the text of a generator: whether an added film has a sound nobody knows.
std::set<Kind> kinds_in(std::string_view source);

struct Stream {
    Kind kind = Kind::Picture;
    // The input that it comes from, whatever is laid over it or mixed into it. Empty where several follow each other.
    std::string from = "0";
    double begin = 0;
    Length end{};
    double origin = 0; // what the input's clock shows at zero, as long as the speed is the same
    // Whose rate it has: an input's, or one that a filter made, as "fps=25". Empty where several follow each other.
    std::string rate = "0";
    bool keeps_rate = true;               // else the speed has changed since, and ffmpeg doesn't know
    double slowed = 1;                    // how many seconds one of the input's takes
    std::optional<std::size_t> made_in{}; // the step that gives it; none: an input does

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
    std::set<std::pair<std::size_t, Kind>> taken; // of the inputs, by their numbers
};
// The steps that a stream came through, the last one first. Where one took several streams, it goes on with the first.
std::vector<std::size_t> way_of(Stream const& stream, std::span<Step const> steps);
// What a filter gets neither by labels nor from its chain, ffmpeg takes from the first input with such a stream that no
// filter has taken yet. `inputs`: the film first. Those that are left out have whatever is asked of them.
Flow follow(std::string_view graph, std::span<Input const> inputs = {});

} // namespace aiselkwin_core::ffmpeg::flow
