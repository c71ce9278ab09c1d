#pragma once

// Subtitle text read into a document and written back: SubRip, WebVTT and ASS. People bring half-broken
// files, so a reader leaves out what it cannot understand, counts it, and goes on.

#include "core/subtitles/document.h"

#include <expected>

namespace aiselkwin_core::subtitles::formats {

// "srt", "subrip", ".vtt", "WebVTT", "ssa" ...: as people and models name a format.
std::optional<SubtitleFormat> subtitle_format_from_name(std::string_view name);

// The text is UTF-8 with line feeds. Only a WebVTT file without its signature and an ASS file with an
// unusable event format fail as a whole.
[[nodiscard]] std::expected<ParsedSubtitles, SubtitleError> parse(std::string_view text,
                                                                  SubtitleFormat format);
std::string write_text(SubtitleDocument const& document);

// "01:02:03,456", "1:2:3.4", "02:03.456": with a comma or a full stop, hours left out or not.
std::optional<std::uint64_t> parse_timestamp(std::string_view text);

std::vector<std::string> default_ass_format(); // Layer, Start, End, Style ... Text
std::vector<std::string> converted_ass_header();
// An event's fields as a file with another event format has them.
std::vector<std::string> rearranged_fields(std::vector<std::string> const& fields,
                                           std::vector<std::string> const& from,
                                           std::vector<std::string> const& to);

} // namespace aiselkwin_core::subtitles::formats
