#pragma once

// The readers and writers behind formats::parse and formats::write_text, one pair for each format.

#include "core/subtitles/document.h"

#include <expected>

namespace aiselkwin_core::subtitles::formats {

ParsedSubtitles parse_subrip(std::string_view text);
std::string write_subrip(SubtitleDocument const& document);

std::expected<ParsedSubtitles, SubtitleError> parse_webvtt(std::string_view text);
std::string write_webvtt(SubtitleDocument const& document);

std::expected<ParsedSubtitles, SubtitleError> parse_ass(std::string_view text);
std::string write_ass(SubtitleDocument const& document);

} // namespace aiselkwin_core::subtitles::formats
