#pragma once

// Reads the words of a subtitle track on a thread of its own. Only the last track asked for is waited for.

#include "core/base/cancel.h"
#include "core/base/channel.h"
#include "core/player/tracks.h"

#include <expected>
#include <filesystem>
#include <optional>
#include <string>

namespace AiSelkwin::ui {

class SubtitleLoading {
public:
    using Words = std::expected<aiselkwin_core::player::Cues, std::string>;
    struct Result {
        std::size_t track = 0;
        Words words;
    };
    SubtitleLoading() = default;
    SubtitleLoading(SubtitleLoading const&) = delete;
    SubtitleLoading& operator=(SubtitleLoading const&) = delete;
    ~SubtitleLoading() { stop(); }

    void start(std::size_t track, aiselkwin_core::player::TrackSource source, std::filesystem::path ffmpeg,
               std::filesystem::path video, aiselkwin_core::Wake wake);
    void stop();
    [[nodiscard]] std::optional<Result> poll();

private:
    struct Job {
        std::size_t track = 0;
        aiselkwin_core::Receiver<Words> words;
        aiselkwin_core::CancelFlag cancel;
        std::string no_thread{}; // why there is nobody to answer
    };
    std::optional<Job> job_;
};

} // namespace AiSelkwin::ui
