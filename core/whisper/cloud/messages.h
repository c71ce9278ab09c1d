#pragma once

// What a transcription service is sent, and what its answer means as subtitles.

#include "core/subtitles/document.h"

#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace aiselkwin_core::whisper::cloud {

struct SoundKind {
    std::string_view extension; // services go by it
    std::string_view content_type;
};

struct Form {
    std::string content_type; // with the boundary between the fields
    std::string body;
};
// The file is called "audio": its own name is nobody's business, and could break the form.
Form upload_form(std::string_view sound, SoundKind const& kind, std::string_view model,
                 std::optional<std::string> const& language);

// The error is a text of the interface.
[[nodiscard]] std::expected<subtitles::SubtitleDocument, std::string> read_segments(std::string_view answer);

} // namespace aiselkwin_core::whisper::cloud
