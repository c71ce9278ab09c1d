#pragma once

// The readers and writers behind formats::parse and formats::write_text, one pair for each format, and
// how two of them write a time.

#include "core/subtitles/document.h"

#include <expected>

namespace aiselkwin_core::subtitles::formats {

// "01:02:03.456", with a comma in SubRip.
void append_timestamp(std::string& out, std::uint64_t ms, char point);

ParsedSubtitles parse_subrip(std::string_view text);
std::string write_subrip(SubtitleDocument const& document);

std::expected<ParsedSubtitles, SubtitleError> parse_webvtt(std::string_view text);
std::string write_webvtt(SubtitleDocument const& document);

std::expected<ParsedSubtitles, SubtitleError> parse_ass(std::string_view text);
std::string write_ass(SubtitleDocument const& document);

} // namespace aiselkwin_core::subtitles::formats
