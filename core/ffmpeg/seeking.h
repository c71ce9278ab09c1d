#pragma once

// Sent to a moment of a film, ffmpeg may land behind what is seen there. Some containers have no index: it lands on
// whatever packet bears that time, and has no picture before the next key frame. And in MP4 it finds key frames by the
// time at which they are decoded, so that the one that ends a pause is found within it. Whoever wants to have a film
// from a moment on asks here how far before it ffmpeg must begin to read, and drops behind the input what is too much.

#include "core/base/cancel.h"
#include "core/base/duration.h"
#include "core/ffmpeg/probe.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace aiselkwin_core::ffmpeg {

Duration lead_in(std::filesystem::path const& film, Duration moment); // at most the moment itself

// What is seen at a moment, by the packets around it. Looks into the film, which takes a little while.
struct Sight {
    Duration lead;       // the same for this very moment
    bool stands = false; // a picture, for longer than pictures usually do
};
Sight look_at(std::filesystem::path const& ffmpeg, probe::MediaInfo const& film, Duration moment,
              CancelToken const& cancel);

// When the picture began that is seen at a moment, by the film's packets.
std::optional<Duration> seen_since(std::filesystem::path const& ffmpeg, probe::MediaInfo const& film,
                                   Duration moment, CancelToken const& cancel);

// For those who look into the film only if they must: when the first picture comes later than this, ffmpeg has landed
// behind what is seen. These filters then let nothing through, and it ends at once.
std::string nothing_after(Duration latest);

struct Seek {
    // How far before the moment reading begins, for the picture that stands there. It gets a time below zero, which an
    // "fps" with "start_time=0" brings to zero. Since ffmpeg would count a "-t" from it, filters have to end the part.
    std::optional<Duration> standing{};
    Duration dropped{}; // by the output, from there on: nobody needs to read it
};
// The options of an input, with its "-ss" written so that the first picture and the first sound that come out are
// those of that moment, in every container, and all bear the times that they would have without this. What copies
// packets needs an "-ss 0" behind the input besides.
std::vector<std::string> with_exact_seek(std::filesystem::path const& film, std::vector<std::string> options,
                                         Seek const& seek = {});

} // namespace aiselkwin_core::ffmpeg
