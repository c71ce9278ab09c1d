#pragma once

// Subtitles that come too early, too late, or drift away because their film ran at another speed. The times
// that WebVTT keeps inside a cue's text, for words that light up one by one, move with the cue.

#include "core/subtitles/document.h"

#include <expected>

namespace aiselkwin_core::subtitles::timing {

// Later by so much, or earlier when below zero; what would begin before the film begins with it.
void shift(SubtitleDocument& document, std::int64_t offset_ms);

// Cues that fit a film of the first rate then fit one of the second.
[[nodiscard]] std::expected<void, SubtitleError> change_frame_rate(SubtitleDocument& document, double from,
                                                                   double to);

} // namespace aiselkwin_core::subtitles::timing
