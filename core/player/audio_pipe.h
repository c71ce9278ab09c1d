#pragma once

// Decodes one audio stream from a position to its end into a ring of half a second of stereo samples, by one
// ffmpeg child. Starting and stopping never wait: both happen on the window's thread.

#include "core/base/cancel.h"
#include "core/base/thread.h"
#include "core/base/wake.h"
#include "core/player/sound_feed.h"

#include <cstdint>
#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

namespace aiselkwin_core::player {

struct AudioPipeRequest {
    std::filesystem::path ffmpeg;
    std::filesystem::path source;
    std::uint32_t audio_stream = 0; // among the source's audio streams
    Duration start;
    std::uint64_t generation = 0;
    Wake wake{}; // when there is no more to come
};

class AudioPipe {
public:
    struct Started;
    [[nodiscard]] static std::expected<Started, ThreadError> start(AudioPipeRequest request);
    AudioPipe(AudioPipe&&) noexcept = default;
    AudioPipe& operator=(AudioPipe&& other) noexcept;
    ~AudioPipe(); // ffmpeg and the pipe's threads end by themselves, within milliseconds

    [[nodiscard]] std::optional<std::string> failure_text() const;
    [[nodiscard]] bool over() const; // decoded to the end, or failed
    [[nodiscard]] bool delivered_nothing() const;

private:
    struct Shared;
    explicit AudioPipe(std::shared_ptr<Shared> shared) : shared_(std::move(shared)) {}
    std::shared_ptr<Shared> shared_;
    CancelFlag stop_;
};

struct AudioPipe::Started {
    AudioPipe pipe;
    SoundFeed feed;
};

} // namespace aiselkwin_core::player
