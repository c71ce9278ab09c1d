#pragma once

// Writes the ffmpeg commands for joining files, for a picture in a picture, and for keeping some passages of
// the loaded video. They are texts like those of the model, go the same way through the gate, and count on
// the loaded video being input 0.

#include "core/base/duration.h"
#include "core/ffmpeg/probe.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::ffmpeg::assemble {

// One file of a request; the same may appear more than once.
struct AssembleInput {
    std::string name; // as the command names it
    bool is_loaded = false;
    std::optional<double> frame_rate;
    Duration duration;                      // zero when unknown
    std::optional<Duration> picture_length; // of the video stream
    Duration video_delay;                   // how much later than the file it begins
    std::uint32_t width = 0, height = 0;    // as shown
    bool has_video = false;
    bool has_audio = false;
    bool interlaced = false;
    bool is_hdr = false;         // and ffmpeg has the filters to mend it
    bool may_begin_late = false; // its picture
    [[nodiscard]] Duration length() const {
        return picture_length ? *picture_length + (has_audio ? video_delay : Duration()) : duration;
    }
};

AssembleInput input_of(probe::MediaInfo const& film); // without a name

enum class PipAudio { Main, Inset, Mix };
enum class PipPosition { TopLeft, TopRight, BottomLeft, BottomRight, Center };
struct PipSettings {
    PipAudio audio = PipAudio::Main;
    PipPosition position = PipPosition::BottomRight;
    std::uint8_t size_percent = 25; // of the background's width, within 10 to 50
};

struct AssembleResult {
    std::string command;
    Duration duration; // of the output
};

// Positions count from 1.
struct TooFew {};
struct TooMany {
    std::size_t count;
};
struct NoVideo {
    std::size_t position;
};
struct NoAudio {
    std::size_t position;
};
struct UnknownDuration {
    std::size_t position;
};
struct UnusableName {
    std::size_t position;
};
struct NotMediaOutput {};
struct PipNeedsTwo {};
struct TransitionTooLong {};
using AssembleError = std::variant<TooFew, TooMany, NoVideo, NoAudio, UnknownDuration, UnusableName,
                                   NotMediaOutput, PipNeedsTwo, TransitionTooLong>;
std::string text_of(AssembleError const& error); // English, for the log and the model

// With `pip` the second file lies in a corner of the first; without, the files follow each other, faded into
// one another when there is a transition.
[[nodiscard]] std::expected<AssembleResult, AssembleError>
build_command(std::optional<PipSettings> const& pip, std::span<AssembleInput const> inputs,
              std::filesystem::path const& output, std::optional<Duration> transition);

// A passage of the loaded video.
struct Span {
    Duration start;
    Duration end;
    bool operator==(Span const&) const = default;
};
enum class SegmentsMode { Keep, Remove };

struct NoStreams {};
struct UnknownVideoDuration {};
struct NoSegment {};
struct TooManySegments {
    std::size_t count;
};
struct EmptySegment {
    std::size_t number; // from 1
};
struct StartsAfterEnd {
    std::size_t number;
    Duration video;
};
struct TooShort {};
using SegmentsError = std::variant<NoStreams, UnknownVideoDuration, NoSegment, TooManySegments, EmptySegment,
                                   StartsAfterEnd, TooShort, NotMediaOutput>;
std::string text_of(SegmentsError const& error);

// What remains of the video, in order and without overlaps.
[[nodiscard]] std::expected<std::vector<Span>, SegmentsError>
kept_spans(SegmentsMode mode, std::span<Span const> segments, Duration video, bool has_video, bool has_audio);
Duration sum_durations(std::span<Span const> spans);
// ffmpeg reads the passages one after another, as if they were one film in which each begins a fixed time after the
// one before. So one decoder serves them all, and what lies between them costs nothing.
struct Reel {
    Duration clock;          // what the file's own clock shows at its beginning
    std::vector<Span> parts; // what is read for each passage; decoding it needs more than the passage itself
    Duration apart;
    // The readable tracks. Each is read by an input of its own, behind that of the picture: one that begins late or is
    // over early would hold back what is read with it, until the memory is full.
    std::vector<std::size_t> sounds;
    bool operator==(Reel const&) const = default;
};
// `leads`: how far before each passage ffmpeg has to begin to read, where the film itself was asked.
Reel reel_of(std::span<Span const> passages, probe::MediaInfo const& film,
             std::span<Duration const> leads = {});
// The command counts on this reel of the film being input 0. Each passage begins and ends with a whole picture.
[[nodiscard]] std::expected<std::string, SegmentsError> segments_command(std::span<Span const> passages,
                                                                         Reel const& reel,
                                                                         probe::MediaInfo const& film,
                                                                         std::filesystem::path const& output);

// What an output is encoded with when nobody asked for something else: arguments, empty where ffmpeg's own
// choice serves. None when the name is not that of a video or a sound.
struct OutputEncoders {
    bool has_video;
    std::string_view video;
    std::string_view audio;
};
std::optional<OutputEncoders> default_encoders(std::filesystem::path const& output);

} // namespace aiselkwin_core::ffmpeg::assemble
