/*
 * Reduces a film's sound to a fixed number of peaks. start puts the work on a thread of its own
 * and hands back a channel and a cancel flag; extract does the same work while its caller waits. A
 * probe first finds out how much silence precedes the sound, then ffmpeg writes raw stereo samples
 * into a pipe, and these are folded into the peaks block by block. Cancelling travels as an
 * exception or an error value inside and leaves extract as Left.
 */
#include "core/media/waveform.h"

#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/ffmpeg/confined_input.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/run/hardening.h"
#include "core/ffmpeg/run/job.h"
#include "core/read_output.h"

#include <array>
#include <cstdlib>

namespace aiselkwin_core::media::waveform {

namespace {

constexpr log::Logger logger{"aiselkwin_core::media::waveform"};
constexpr std::uint32_t rate = 8000; // frames a second: more than the eye can tell at a thousand peaks
constexpr std::chrono::minutes time_limit(10);

// Folds stereo frames into the peaks as they arrive, so that the length of a film costs no memory.
class PeakFold {
public:
    // The lower bound of 1 keeps add from dividing by zero; the upper one keeps its product of
    // frame and peak count from overflowing. Counting starts behind the silent frames, so the
    // peaks they cover stay zero without a sample being read for them.
    PeakFold(Duration duration, std::uint64_t silent_frames)
        : expected_(std::clamp<std::uint64_t>(numbers::saturate<std::uint64_t>(duration.seconds() * rate), 1,
                                              UINT64_MAX / peak_count)),
          frame_(std::min(silent_frames, expected_)) {} // a damaged file's sound may begin in a million years

    void add(std::span<std::int16_t const, 2> samples) {
        // Sound that runs on past the stated duration is dropped; this also keeps the index below
        // the peak count.
        if (frame_ >= expected_) return;
        // Multiplying before dividing spreads the frames evenly. Ten seconds are 80000 frames, 80
        // to a peak: frame 79 gives 79000 / 80000 = 0, frame 80 gives 1, and frame 79999 gives
        // 999.
        auto& peak = peaks_[frame_++ * peak_count / expected_];
        // The louder channel counts. Samples are widened to int first, since the magnitude of
        // -32768 does not fit into 16 bits.
        peak = std::max({peak, std::abs(int{samples[0]}), std::abs(int{samples[1]})});
    }
    // Nothing at all was heard of the stream, not even when it begins.
    [[nodiscard]] bool empty() const { return frame_ == 0; }

    [[nodiscard]] Peaks peaks() const {
        Peaks scaled;
        scaled.reserve(peak_count);
        // Divided by 32768, the largest possible magnitude, so that a sample of -32768 gives
        // exactly 1 and 32767 slightly less. Film sound that ends early leaves the remaining peaks
        // at zero.
        for (auto const peak : peaks_)
            scaled.push_back(static_cast<float>(peak) / 32768);
        return scaled;
    }

private:
    std::uint64_t expected_;
    std::uint64_t frame_;
    std::array<int, peak_count> peaks_{};
};

using Folded = std::expected<PeakFold, process::SystemError>;

// Reads until the pipe ends and returns the fold, or the error of the read that failed. The fold
// is taken by value, so the caller's own copy stays as it was.
Folded fold_to_end(platform::Descriptor const& from, PeakFold fold) {
    using Frame = std::array<std::int16_t, 2>; // as ffmpeg's s16le lies in this system's memory
    static_assert(std::endian::native == std::endian::little);
    std::vector<Frame> frames(16384);
    std::size_t kept = 0; // bytes of a frame whose rest is still to come
    for (;;) {
        auto const bytes = std::as_writable_bytes(std::span(frames));
        auto const there = kept + TRY(platform::read_some(from, bytes.subspan(kept)));
        // No new bytes means the end of the stream. Bytes of an unfinished frame may still be held
        // here and are dropped.
        if (there == kept) return fold;
        for (auto const& frame : std::span(frames).first(there / sizeof(Frame)))
            fold.add(frame);
        kept = there % sizeof(Frame);
        // A read may end inside a frame. Of 10 bytes, 8 make two frames and the last 2 move to the
        // front; the next read continues right behind them. As `kept` is at most 3, there is room
        // for that read in the buffer.
        std::ranges::copy(bytes.subspan(there - kept, kept), bytes.begin());
    }
}

std::vector<std::string> build_command(std::filesystem::path const& video, std::uint32_t track,
                                       bool start_known) {
    // With a known start, the leading silence is counted by PeakFold and must not come through the
    // pipe too, or the sound would be shifted twice. Otherwise first_pts=0 makes ffmpeg itself
    // fill up the time before the first sample. In both cases async=1 fills gaps within the sound,
    // so that a frame's number keeps matching its time.
    auto arguments = ffmpeg::confined_input(video, {"-hide_banner", "-nostdin"});
    arguments.insert(arguments.end(), {"-map", fmt::format("0:a:{}", track), "-af",
                                       start_known ? "aresample=async=1" : "aresample=async=1:first_pts=0",
                                       "-ac", "2", "-ar", std::to_string(rate), "-f", "s16le", "pipe:1"});
    // ffmpeg applies options to the output named after them, so these must follow "pipe:1" to
    // leave the sound's own settings alone.
    if (ffmpeg::run::wants_usable_map(video))
        for (auto& argument : ffmpeg::run::null_copy_output({}))
            arguments.push_back(std::move(argument));
    return arguments;
}

WaveformError error_of(process::ProcessRunError const& error) {
    return match(
        error, [](process::Spawn const& e) -> WaveformError { return e.error; },
        [](process::TimedOut) -> WaveformError { return TimedOut{}; },
        [](process::WasCancelled) -> WaveformError { return Left{}; },
        [](process::Reader const&) -> WaveformError { return NoSound{}; });
}

std::expected<Peaks, WaveformError> extract_or_throw(std::filesystem::path const& ffmpeg,
                                                     std::filesystem::path const& video, std::uint32_t track,
                                                     Duration duration,
                                                     std::chrono::steady_clock::time_point deadline,
                                                     CancelToken const& cancel) {
    throw_if_cancelled(cancel);
    auto const silent_frames = ffmpeg::probe::probe_audio(ffmpeg, video, track, rate, cancel);
    // The probe can take a while; asking again avoids starting ffmpeg for peaks that nobody wants
    // any longer.
    throw_if_cancelled(cancel);
    // The answer has three layers, checked in this order below: whether the run came to an end,
    // whether reading the pipe worked, and how ffmpeg itself ended.
    auto const output =
        process::read_output({.program = ffmpeg,
                              .arguments = build_command(video, track, silent_frames.has_value()),
                              .error = process::Stream::Null,
                              .background = true},
                             "slk-waveform-read", deadline, cancel,
                             [fold = PeakFold(duration, silent_frames.value_or(0))](
                                 platform::Descriptor const& pipe) { return fold_to_end(pipe, fold); });
    if (!output) return std::unexpected(error_of(output.error()));
    Folded const& folded = output->value;
    if (!folded) return std::unexpected(folded.error());
    // Peaks from a run that ffmpeg ended with a failure are discarded, even if part of the sound
    // had arrived.
    if (!output->ending.success() || folded->empty()) return std::unexpected(NoSound{});
    return folded->peaks();
}

} // namespace

std::string text_of(WaveformError const& error) {
    return match(
        error, [](process::SystemError const& e) { return e.text(); },
        [](NoSound) { return std::string("ffmpeg did not read its sound"); },
        [](TimedOut) { return std::string("ffmpeg did not answer in time"); },
        [](Left) { return std::string("the media was left meanwhile"); });
}

std::expected<Peaks, WaveformError> extract(std::filesystem::path const& ffmpeg,
                                            std::filesystem::path const& video, std::uint32_t track,
                                            Duration duration, std::chrono::steady_clock::duration limit,
                                            CancelToken const& cancel) {
    // Turning the exception into a value here matters to the thread in start, which has no handler
    // of its own.
    try {
        return extract_or_throw(ffmpeg, path_parts::absolute(video), track, duration,
                                std::chrono::steady_clock::now() + limit, cancel);
    } catch (Cancelled const&) {
        return std::unexpected(Left{});
    }
}

WaveformJob start(std::filesystem::path ffmpeg, std::filesystem::path video, std::uint32_t track,
                  Duration duration, Wake repaint) {
    auto [sender, receiver] = channel<Peaks>(std::move(repaint));
    WaveformJob job{.peaks = std::move(receiver), .cancel = {}};
    // Without a length there is nothing to spread the frames over: all but the first would be
    // dropped. The sender ends with this return, which closes the channel.
    if (duration.is_zero()) return job;
    auto const thread = start_thread("slk-waveform", [sender = std::move(sender), ffmpeg = std::move(ffmpeg),
                                                      video = std::move(video), track, duration,
                                                      cancel = job.cancel.get_token()] {
        auto peaks = extract(ffmpeg, video, track, duration, time_limit, cancel);
        // A cancelled job neither sends nor logs, even when its peaks were finished just before
        // the flag was set.
        if (cancel.stop_requested()) return;
        if (peaks)
            sender.send(*std::move(peaks));
        else
            logger.info("{} has no waveform: {}", path_parts::display(video), text_of(peaks.error()));
    });
    if (!thread) logger.warn("the waveform's thread could not start: {}", thread.error().detail);
    return job;
}

} // namespace aiselkwin_core::media::waveform
