#pragma once

// What the program does with subtitle files: read, show, merge, convert, re-encode. Edits make a new file; no
// existing file is ever changed. Everything that takes a path blocks: call it from a worker thread.

#include "core/subtitles/document.h"

#include <expected>
#include <span>

namespace aiselkwin_core::subtitles::ops {

namespace fs = std::filesystem;

[[nodiscard]] std::expected<ParsedSubtitles, SubtitleError>
load(fs::path const& path, std::optional<std::string_view> encoding_name = {});

// What the player draws over the picture: the cues that show something, in the order of their starts, as
// plain lines.
std::vector<Cue> display_cues(std::vector<Cue> cues, SubtitleFormat format);

// Times, words, italic, bold and underline survive a change of format; the same format gives an exact copy.
SubtitleDocument convert_document(SubtitleDocument const& document, SubtitleFormat target);
// In the first one's format, in the order of the cues' starts.
SubtitleDocument merge_documents(SubtitleDocument const& first, SubtitleDocument const& second);

} // namespace aiselkwin_core::subtitles::ops
