#pragma once

// Every request that moves or changes playback: from the bar under the picture, the keyboard, the command
// palette, the model, and from whoever opens a video and wants it to start somewhere.

#include "core/base/duration.h"

#include <cstddef>
#include <optional>
#include <string>
#include <variant>

namespace AiSelkwin::session {

namespace transport {

using aiselkwin_core::Duration;

struct Toggle {}; // plays or pauses
struct Play {};
struct Pause {};
struct Forward {}; // by ten seconds
struct Rewind {};
struct SeekForward {
    Duration by;
};
struct SeekBack {
    Duration by;
};
struct Start {};
struct End {};
struct StepForward {}; // pauses, and shows the next picture
struct StepBack {};
struct Stop {}; // pauses at the beginning
struct Seek {
    Duration to;
};
struct AudioTrack {
    std::size_t index = 0;
};
struct Subtitle {
    std::optional<std::size_t> index; // none hides them
};
struct LoadSubtitle {}; // asks for a file
struct MarkIn {};
struct MarkOut {};
struct ClearMarkers {};

} // namespace transport

using TransportCommand =
    std::variant<transport::Toggle, transport::Play, transport::Pause, transport::Forward, transport::Rewind,
                 transport::SeekForward, transport::SeekBack, transport::Start, transport::End,
                 transport::StepForward, transport::StepBack, transport::Stop, transport::Seek,
                 transport::AudioTrack, transport::Subtitle, transport::LoadSubtitle, transport::MarkIn,
                 transport::MarkOut, transport::ClearMarkers>;

} // namespace AiSelkwin::session
