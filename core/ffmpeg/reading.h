#pragma once

// What an ffmpeg command does with the loaded video: which stretch of it ends up in the output, and which of
// its streams. Whoever shows, estimates or follows a command asks here, so that all mean what ffmpeg means.

#include "core/base/duration.h"
#include "core/ffmpeg/flow.h"
#include "core/ffmpeg/gate.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg::reading {

using Options = std::span<gate::WrittenOption const>;

// The last value that an option is given.
std::optional<std::string> last_value(Options options, std::string_view name);

// "90", "1.5", "1:30", "00:01:30.5", "1500ms", "90s". A negative one is read too, since ffmpeg accepts it.
struct Time {
    Duration size;
    bool negative = false;
    bool operator==(Time const&) const = default;
};
std::optional<Time> read_time(std::string_view text);
// By the last occurrence that can be read.
std::optional<Time> last_time(Options options, std::string_view name);

// The part of a video that is read.
struct Stretch {
    Duration start;
    std::optional<Duration> length; // none: up to the end
    // How much a video of that length gives, or one whose length nobody knows.
    [[nodiscard]] Duration within(Duration video) const;
    [[nodiscard]] std::optional<Duration> within(std::optional<Duration> video) const;
    [[nodiscard]] std::optional<Duration> end() const;
    [[nodiscard]] Stretch part(Stretch const& of_it) const;
    bool operator==(Stretch const&) const = default;
};
// What "-ss", "-t" and "-to" of one side leave of what comes in there.
Stretch stretch(Options options);
// What those of a command leave of the loaded video, whoever asked for the seek.
Stretch stretch(gate::PreparedCommand const& command);
// What a command makes, its pictures first. Only what comes out of a "-filter_complex" has its `made_in`. `inputs`: as
// flow::follow takes them.
std::vector<flow::Stream> made_streams(Options output_options, std::span<flow::Input const> inputs = {});
// The video first, which is that long.
std::vector<flow::Input> known_inputs(gate::PreparedCommand const& command,
                                      std::optional<Duration> video = {});
// Of a video that long, or of one whose length nobody knows. None also where another film is joined.
std::optional<Duration> output_length(gate::PreparedCommand const& command, std::optional<Duration> video);
// None also where the streams end apart, or in a way that only ffmpeg knows.
std::optional<Duration> certain_length(gate::PreparedCommand const& command, Duration video);

// "-vf", "-filter:a:0", "-lavfi" and their like, with their value.
bool holds_graph(gate::WrittenOption const& option);
bool holds_complex_graph(gate::WrittenOption const& option); // one that takes its streams by their labels
bool holds_filters_of(flow::Kind kind, gate::WrittenOption const& option); // the others: "-vf", "-filter:a"
// Whether the video is seen and heard at other moments behind the filters. What one of them adds, another may take
// back, as in "setpts=PTS+10/TB,subtitles=film.srt,setpts=PTS-10/TB".
bool changes_timing(gate::WrittenOption const& option);
// Where in the loaded video the output begins, so that both can be shown at the same moment side by side. None when
// the command moves its moments in another way than by "-ss", so that no one offset fits.
std::optional<Duration> source_offset(gate::PreparedCommand const& command);

// "-c", "-vcodec", "-c:v:0" and their like: the value after it names the video encoder.
bool is_video_codec_option(std::string_view option);
// The last one named, "copy" too.
std::optional<std::string> video_encoder(std::span<std::string const> output_options);
// Also the one that ffmpeg takes by itself for the file, as far as anybody asks; empty for the rest.
std::string used_video_encoder(std::span<std::string const> output_options,
                               std::filesystem::path const& output);
bool copies_video(std::span<std::string const> output_options);

// The value of a "-map": some streams of one input, or what a filter graph made.
struct Map {
    std::optional<std::string_view> label; // "[v]" without its brackets; the rest is then empty
    bool removes = false;                  // "-0:s" takes streams away again
    bool optional = false;                 // "0:a?"
    std::uint32_t input = 0;
    std::string_view type; // "v", "V" (no cover pictures), "a", "s", "d" or "t"; empty: all types
    std::optional<std::uint32_t> index; // among those streams
};
std::optional<Map> read_map(std::string_view value); // none for programs, metadata and other rare forms

bool reads_input(Options output_options, std::uint32_t input); // any of its streams

// What becomes of the loaded video's own streams, besides what a "-filter_complex" makes of them.
enum class Use { None, Encoded, Copied };
struct Streams {
    Use video, audio;
    Use other; // named by number, program or the like
};
Streams used_streams(Options output_options);

} // namespace aiselkwin_core::ffmpeg::reading
