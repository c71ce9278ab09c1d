#pragma once

// What the application tells the conversation about the player, once a frame.

#include "core/base/duration.h"
#include "core/player/markers.h"
#include "core/player/opened_video.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace AiSelkwin::session {

namespace core = aiselkwin_core;

using Film = std::shared_ptr<core::player::OpenedVideo const>; // null: none

struct PlayerState {
    Film film;            // that the user works on: during a preview, the one that comes back after it
    bool opening = false; // another one is on its way
    std::optional<std::filesystem::path> next{}; // that one
    // The film has made room for it. The conversation and its cards stay with the one that went until the other
    // has answered: often it is the same.
    bool changing = false;
    bool previewing = false;
    core::Duration position{};
    core::player::markers::Markers markers{};
    std::vector<std::string> audio_tracks{}; // as the bar under the picture names them
    std::uint32_t audio_stream = 0;          // that is heard, among the film's own
    std::vector<std::string> subtitle_tracks{};
    std::optional<std::filesystem::path> ffmpeg{}; // also without a film
    std::optional<std::string> display_gpu{};
};

} // namespace AiSelkwin::session
