#pragma once

// Turns a film into raw pictures of one size and rate, from a position to the end, by one ffmpeg child. At
// most four pictures wait for their consumer; one that stops taking them stops the decoder. A pipe never
// seeks: a new position is a new pipe. Starting and stopping never wait: both happen on the window's thread.

#include "core/base/cancel.h"
#include "core/base/channel.h"
#include "core/base/duration.h"
#include "core/base/thread.h"
#include "core/player/video_frame.h"
#include "core/process.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace aiselkwin_core::player {

struct VideoPipeRequest {
    std::filesystem::path ffmpeg;
    std::filesystem::path source;
    std::optional<std::uint32_t> overlay_subtitle; // a subtitle stream of pictures, burnt in
    Duration start;
    FrameRate frame_rate;
    Duration delay; // how much later than the source its pictures begin
    Duration clock; // what the source's own clock shows at its beginning
    std::optional<Duration>
        lead;              // how far before the start it is read: found out where ffmpeg lands behind it
    std::uint64_t tag = 0; // copied into every picture
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    ColourMatrix matrix = ColourMatrix::Bt709; // the film's
    std::uint32_t decoder_threads = 5;
    bool has_sound = false; // the source
};

class VideoPipe {
public:
    // Pictures of planes need an even width and height. The window is woken when it found nothing before.
    [[nodiscard]] static std::expected<VideoPipe, ThreadError> start(VideoPipeRequest request,
                                                                     PictureFormat format, Wake wake = {});
    // Most of a seek goes into loading ffmpeg. This one loads before anybody knows where it will begin, and waits.
    // Only for a plain film (OpenedVideo::is_plain) without burnt-in subtitles.
    [[nodiscard]] static std::expected<VideoPipe, ThreadError> stand_by(VideoPipeRequest const& request,
                                                                        Wake wake = {});
    // This one decodes while ffprobe still looks into the film, and makes its pictures fit a room. If they are not
    // what is then wanted, the film is decoded anew. Only the request's place, threads and files count.
    [[nodiscard]] static std::expected<VideoPipe, ThreadError> start_unseen(VideoPipeRequest const& request,
                                                                            PixelSize room);
    // Tells either of them, once, what it is to deliver.
    void go(VideoPipeRequest request);

    VideoPipe(VideoPipe&&) noexcept = default;
    VideoPipe& operator=(VideoPipe&& other) noexcept;
    ~VideoPipe(); // ffmpeg and the pipe's thread end by themselves, within milliseconds

    void wake_instead(Wake wake); // for one that began before there was a window

    // Closed after the last picture; only then is the failure settled.
    [[nodiscard]] std::expected<VideoFrame, Nothing> next();
    // Earlier pictures are left out from now on, but for one that the window waits for, and the last of all.
    void skip_to(Duration place);
    [[nodiscard]] std::optional<VideoFrame> wait_for_next(); // for whoever has no window to keep moving
    [[nodiscard]] std::optional<std::string> failure_text() const;
    [[nodiscard]] bool delivered_nothing() const;

private:
    struct Shared;
    struct Decoding;
    explicit VideoPipe(std::shared_ptr<Shared> shared) : shared_(std::move(shared)) {}
    static std::expected<VideoPipe, ThreadError> run(Decoding decoding, Wake wake);
    static std::expected<VideoPipe, ThreadError> run_early(process::Command command, Wake wake);
    std::shared_ptr<Shared> shared_;
    Receiver<VideoFrame> pictures_;
    Sender<VideoPipeRequest> request_; // of one that was started before it
    CancelFlag stop_;
};

namespace video_pipe {

// How many threads decode a film of this size and rate: hardly more than it needs to play. The first picture
// comes out only once each of them has one to work on.
std::uint32_t threads_for(std::uint32_t width, std::uint32_t height, FrameRate rate);

// The largest in which a film of this shape fits the room, in even numbers.
PixelSize size_within(PixelSize room, PixelSize film);

std::vector<std::string> build_command(VideoPipeRequest const& request, PictureFormat format);
std::vector<std::string> build_waiting_command(VideoPipeRequest const& request);
std::vector<std::string> build_unseen_command(VideoPipeRequest const& request, PixelSize room);

} // namespace video_pipe

} // namespace aiselkwin_core::player
