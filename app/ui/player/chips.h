#pragma once

// Short requests that fit the loaded video, such as "Extract the audio", for the chat to offer.

#include "core/ffmpeg/probe.h"

#include <span>
#include <string>
#include <vector>

namespace AiSelkwin::ui {

struct SuggestionChip {
    std::string key; // of the interface text
    std::string text;
    bool operator==(SuggestionChip const&) const = default;
};

// In the interface's language. `companions` are the names of the files that go with the video.
std::vector<SuggestionChip> suggestion_chips(aiselkwin_core::ffmpeg::probe::MediaInfo const& media,
                                             std::span<std::string const> companions, bool both_markers_set);

} // namespace AiSelkwin::ui
