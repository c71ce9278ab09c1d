#pragma once

// What a media file holds, as ffprobe tells it. Every run blocks its caller for at most 15 seconds. Nothing
// is remembered between calls: a file may change at any time.

#include "core/base/cancel.h"
#include "core/base/duration.h"
#include "core/process.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::ffmpeg::probe {

// One audio or subtitle stream.
struct MediaTrack {
    std::uint64_t index = 0; // among all streams of the file
    std::optional<std::string> codec;
    std::optional<std::string> language;
    std::optional<std::string> title;
    std::optional<std::uint64_t> channels;  // audio only
    std::optional<std::string> sample_rate; // audio only, "48000"
    Duration delay;                         // audio only: how much later than the file it begins
    bool unbroken = false;                  // audio only: surely without a moment that holds no sound

    [[nodiscard]] bool shows_pictures() const; // subtitles without a text

    bool operator==(MediaTrack const&) const = default;
};

// A cover picture is no video stream: a song with one has neither codec nor resolution.
struct MediaInfo {
    std::filesystem::path path;
    Duration duration;                    // zero when unknown
    Duration clock;                       // what the file's own clock shows at its beginning
    std::optional<std::uint64_t> size;    // bytes
    std::optional<std::uint64_t> bitrate; // of the whole file, bits per second
    std::optional<std::string> video_codec;
    bool has_cover = false;
    std::optional<std::string> resolution; // "1920x1080" as stored, before aspect ratio and rotation
    float sample_aspect = 1;
    std::optional<double> frame_rate;  // on average; exact where the distances are the same
    std::optional<double> uneven_rate; // where the distances differ: each picture has its place at this one
    bool interlaced = false;           // each picture is two halves, taken one after the other
    std::uint16_t rotation = 0;        // 0, 90, 180 or 270
    Duration video_delay;              // how much later than the file the picture begins
    std::optional<std::string> pixel_format; // "yuv420p", "yuv420p10le"
    std::optional<std::string> color_space;  // ffprobe's name of the colour matrix: "bt709", "smpte170m"
    bool is_hdr = false;                     // pale on a screen that doesn't know it
    std::vector<MediaTrack> audio_tracks;
    std::vector<MediaTrack> subtitle_tracks;
    bool has_data = false; // what a camera notes: a clock, its places

    bool operator==(MediaInfo const&) const = default;
};

struct NotJson {
    std::string detail;
};
struct NoFormat {};
struct DidNotAnswer {
    process::ProcessRunError reason;
};
struct Failed {};
using ProbeError = std::variant<NotJson, NoFormat, DidNotAnswer, Failed>;
std::string text_of(ProbeError const& error); // "ffprobe answered with a failure"

// ffmpeg's build may have a suffix, which its ffprobe shares.
std::filesystem::path ffprobe_beside(std::filesystem::path const& ffmpeg);

[[nodiscard]] std::expected<std::string, ProbeError> ffprobe_json(std::filesystem::path const& ffprobe,
                                                                  std::filesystem::path const& file,
                                                                  CancelToken const& cancel = {});
[[nodiscard]] std::expected<MediaInfo, ProbeError> parse_media_info(std::string_view json,
                                                                    std::filesystem::path const& file);
[[nodiscard]] std::expected<MediaInfo, ProbeError> probe_media_info(std::filesystem::path const& ffprobe,
                                                                    std::filesystem::path const& file);

// The picture often ends before the sound does; the player has to know where, or it waits for a frame that
// never comes.
struct PlayerProbe {
    MediaInfo info;
    std::optional<Duration> picture_end;
    bool is_plain = false; // MP4 or Matroska, with one stream of pictures, and its clock begins at zero
};
[[nodiscard]] std::expected<PlayerProbe, ProbeError> probe_for_player(std::filesystem::path const& ffprobe,
                                                                      std::filesystem::path const& file);

// The length of the video stream itself; none when there is none or it does not say.
[[nodiscard]] std::optional<Duration> probe_duration(std::filesystem::path const& ffprobe,
                                                     std::filesystem::path const& file);

// For work that may be cancelled: none on any failure, also when the token asks.
[[nodiscard]] std::optional<MediaInfo> probe_with_program(std::filesystem::path const& ffprobe,
                                                          std::filesystem::path const& file,
                                                          CancelToken const& cancel);

// Whether there is anything to play in the file; none when ffprobe does not answer. A file that it
// cannot read holds nothing. A kind of streams, "V" for the picture, leaves the others out.
[[nodiscard]] std::optional<bool> holds_packet(std::filesystem::path const& ffprobe,
                                               std::filesystem::path const& file,
                                               std::optional<std::string> const& streams = {});

// How many frames of silence at the given rate belong before the first sample of an audio stream, since many
// streams begin later than their file. None when ffprobe, found beside ffmpeg, does not say. Blocks for at
// most five seconds.
[[nodiscard]] std::optional<std::uint64_t> probe_audio(std::filesystem::path const& ffmpeg,
                                                       std::filesystem::path const& file,
                                                       std::uint32_t audio_stream, std::uint32_t rate,
                                                       CancelToken const& cancel = {});

struct MediaKinds {
    Duration duration;
    bool has_video = false; // a still picture is no video
    bool has_audio = false;
};
MediaKinds media_kinds(MediaInfo const& info);

// Their numbers among the audio tracks. Broadcasts announce languages that never come, and phones add a track for
// which ffmpeg has no decoder: a command that names one fails.
std::vector<std::size_t> readable_sounds(MediaInfo const& info);

// The size at which the picture is to be shown: 0 × 0 without one.
struct DisplaySize {
    MediaKinds kinds;
    std::uint32_t width = 0;
    std::uint32_t height = 0;
};
DisplaySize display_size(MediaInfo const& info);
std::optional<std::string> shown_resolution(MediaInfo const& info); // the same as a text: "1080x1920"

} // namespace aiselkwin_core::ffmpeg::probe
