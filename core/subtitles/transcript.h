#pragma once

// Subtitles as a reader of plain words sees them: the chat's model, which asks what is said in a film, and
// the check of whether people can read them in time.

#include "core/base/duration.h"
#include "core/subtitles/document.h"

namespace aiselkwin_core::subtitles::transcript {

std::optional<SubtitleFormat> subtitle_kind(std::filesystem::path const& path); // by its extension

// The subtitle file that belongs to a video: of its name, or of its name and a tag as in "film.fr.srt".
std::optional<std::filesystem::path> default_transcript_file(std::filesystem::path const& video);

// Without tags, override blocks and drawings. Line feeds stay.
std::string plain_cue_text(std::string_view text);

struct TranscriptRequest {
    std::optional<Duration> start, end;
    std::optional<std::string> search;
    std::size_t byte_budget = 12'288;
};
// The cues of the asked part that hold the search text, a line each, as an answer to the model. An answer
// that would grow beyond the budget ends with where to go on.
std::string format_transcript_answer(ParsedSubtitles const& subtitles, std::string_view file_name,
                                     TranscriptRequest const& request);

// How many cues break a rule of readability.
struct SubtitleQa {
    std::uint64_t long_lines = 0; // over 42 characters
    std::uint64_t many_lines = 0; // over 2
    std::uint64_t fast = 0;       // over 17 characters a second
    std::uint64_t overlaps = 0;   // with the cue before
    std::uint64_t too_short = 0;  // under 0.7 seconds
    bool operator==(SubtitleQa const&) const = default;
};
SubtitleQa quality_check(SubtitleDocument const& document);

} // namespace aiselkwin_core::subtitles::transcript
