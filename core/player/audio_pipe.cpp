/*
 * Runs one ffmpeg child on a thread of its own and moves the stereo float samples it decodes into
 * a ring. A start at zero first looks for silence before the first sample; then the child is
 * spawned, that silence written and its output copied until it ends. Handle and thread share only
 * a counted Shared block and a stop token, so the handle can go first. A full ring holds up the
 * writer, and through the unread output ffmpeg too.
 */
#include "core/player/audio_pipe.h"

#include "core/ffmpeg/confined_input.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/ffmpeg/probe.h"
#include "core/ffmpeg/run/hardening.h"
#include "core/player/pipe_run.h"

#include <array>
#include <cstring>
#include <fmt/format.h>

namespace aiselkwin_core::player {

namespace {

constexpr log::Logger logger{"aiselkwin_core::player::audio_pipe"};
constexpr std::size_t ring_samples = sound_rate;        // half a second of stereo
constexpr std::chrono::milliseconds wait_for_room(100); // a paused film wakes nobody more often

// The output format is what read_samples() counts on: two 32-bit floats a frame. With starts_late
// the caller writes the leading silence, so the filter must not add it again.
std::vector<std::string> build_command(AudioPipeRequest const& request, bool starts_late) {
    std::vector<std::string> arguments{"-nostdin", "-hide_banner", "-loglevel", "error"};
    auto const append = [&arguments](auto const& more) {
        arguments.insert(arguments.end(), std::begin(more), std::end(more));
    };
    using Texts = std::initializer_list<std::string>;
    append(ffmpeg::confined_input(request.source, pipe_run::seek_option(request.start)));
    // Without a known beginning, ffmpeg itself fills what is missing before the first sample.
    append(Texts{"-vn", "-sn", "-map", fmt::format("0:a:{}?", request.audio_stream), "-af",
                 starts_late ? "aresample=async=1:min_hard_comp=0.04" : std::string(ffmpeg::filling_pauses),
                 "-ac", "2", "-ar", std::to_string(sound_rate), "-f", "f32le", "pipe:1"});
    if (ffmpeg::run::wants_usable_map(request.source)) append(ffmpeg::run::null_copy_output({}));
    return arguments;
}

} // namespace

// Held by the handle and the thread together. Neither flag ever goes back to false, and the
// leading silence counts as delivered too.
struct AudioPipe::Shared {
    pipe_run::FailureText failure;
    std::atomic<bool> delivered = false;
    std::atomic<bool> over = false;
};

namespace {

// However the pipe's thread ends: the player's clock would wait for its sound forever, and a window that rests would
// never say that there is none.
struct Finish {
    std::atomic<bool>& over;
    Wake const& wake;
    ~Finish() {
        over = true;
        wake();
    }
};

// The ring's only writer.
class RingWriter {
public:
    RingWriter(SampleRing& ring, std::atomic<bool>& delivered, CancelToken const& stop)
        : ring_(ring), delivered_(delivered), stop_(stop) {}

    // Returns only when everything is in the ring. With room for 300 of 1000 samples, the first
    // round passes on 300 and the next offers 700; a full ring takes none, and the thread sleeps
    // before it tries again.
    void write(std::span<float const> samples) {
        while (!samples.empty()) {
            throw_if_cancelled(stop_);
            auto const count = ring_.write(samples);
            samples = samples.subspan(count);
            if (count > 0)
                delivered_ = true;
            else
                sleep_for(wait_for_room, stop_);
        }
    }

    // Counts frames, not samples: 3000 frames are 6000 zeros, written as 2048, 2048 and 1904.
    void write_silence(std::uint64_t frames) {
        constexpr std::array<float, 2048> silence{};
        for (auto samples = frames * 2; samples > 0;) {
            auto const count = std::min<std::uint64_t>(samples, silence.size());
            write(std::span(silence).first(count));
            samples -= count;
        }
    }

private:
    SampleRing& ring_;
    std::atomic<bool>& delivered_;
    CancelToken const& stop_;
};

// A read may end within a frame. Of 10 bytes the first 8, one frame, go to the writer, and 2 move
// to the buffer's front, where the next read completes them. At most 7 are kept, so there is room
// for each read, and a count of zero is taken as the end.
std::expected<void, process::SystemError> read_samples(platform::Descriptor const& from, RingWriter& writer) {
    alignas(float) std::array<std::byte, 16384> buffer;
    std::array<float, buffer.size() / sizeof(float)> samples;
    constexpr std::size_t frame = 2 * sizeof(float);
    std::size_t kept = 0; // the beginning of a frame whose rest is still to come
    for (;;) {
        auto const count = platform::read_some(from, std::span(buffer).subspan(kept));
        if (!count) return std::unexpected(count.error());
        if (*count == 0) return {};
        auto const there = kept + *count;
        kept = there % frame;
        std::memcpy(samples.data(), buffer.data(), there - kept);
        writer.write(std::span(samples).first((there - kept) / sizeof(float)));
        std::memmove(buffer.data(), buffer.data() + there - kept, kept);
    }
}

} // namespace

std::expected<AudioPipe::Started, ThreadError> AudioPipe::start(AudioPipeRequest request) {
    AudioPipe pipe(std::make_shared<Shared>());
    SoundFeed feed{.generation = request.generation,
                   .ring = std::make_shared<SampleRing>(ring_samples),
                   .start = request.start};
    auto const thread = start_thread("audio-pipe", [request = std::move(request), ring = feed.ring,
                                                    shared = pipe.shared_, stop = pipe.stop_.get_token()] {
        // Declared first and so destroyed last: a failure is already reported when over turns
        // true.
        Finish const finish{shared->over, request.wake};
        std::optional<std::uint64_t> silence;
        // Only one side may fill the beginning: a known silence is written below and chooses the
        // filter that leaves it alone, and without one it is left to ffmpeg.
        if (request.start.is_zero())
            silence = ffmpeg::probe::probe_audio(request.ffmpeg, request.source, request.audio_stream,
                                                 sound_rate, stop);
        throw_if_cancelled(stop);
        auto child = process::spawn_child(
            pipe_run::command(request.ffmpeg, build_command(request, silence.has_value())));
        std::optional<std::string> failed;
        if (child)
            failed = pipe_run::read_to_end(
                std::move(*child), "sound",
                [&](platform::Descriptor const& output) {
                    RingWriter writer(*ring, shared->delivered, stop);
                    writer.write_silence(silence.value_or(0));
                    return read_samples(output, writer);
                },
                stop);
        else
            failed = fmt::format("ffmpeg could not start: {}", child.error().text());
        if (failed) shared->failure.report(logger, "audio", std::move(*failed));
    });
    if (!thread) return std::unexpected(thread.error());
    return Started{.pipe = std::move(pipe), .feed = std::move(feed)};
}

// The old pipe's state goes over to other, and its thread is told to stop when other is destroyed.
AudioPipe& AudioPipe::operator=(AudioPipe&& other) noexcept {
    std::swap(shared_, other.shared_);
    std::swap(stop_, other.stop_);
    return *this;
}

AudioPipe::~AudioPipe() {
    stop_.request_stop();
}

std::optional<std::string> AudioPipe::failure_text() const {
    return shared_->failure.get();
}

bool AudioPipe::over() const {
    return shared_->over;
}

// Also true before the first samples have come, so it is final only once over() is true.
bool AudioPipe::delivered_nothing() const {
    return !shared_->delivered;
}

} // namespace aiselkwin_core::player
