#pragma once

// Subtitle files arrive in every text encoding there is. Here their bytes become UTF-8 with line feeds, or an
// error: a text with replacement characters would be written back broken.

#include "core/subtitles/document.h"

#include <expected>

namespace aiselkwin_core::subtitles::encoding {

struct DecodedText {
    std::string text;
    std::string encoding; // its standard name: "UTF-8", "windows-1252", "Shift_JIS"
};

// A byte-order mark decides before the name ("latin1", "sjis" ...) that the caller gives; without either,
// valid UTF-8 is UTF-8, and anything else is guessed.
[[nodiscard]] std::expected<DecodedText, SubtitleError>
decode_text(std::string bytes, std::optional<std::string_view> encoding_name = {});

} // namespace aiselkwin_core::subtitles::encoding
