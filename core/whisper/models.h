#pragma once

// The speech models that ffmpeg's whisper filter can use, by the names that people and the chat's model
// choose them by.

#include <cstdint>
#include <span>
#include <string_view>

namespace aiselkwin_core::whisper {

struct WhisperModel {
    std::string_view name;
    std::string_view file;
    std::uint64_t size; // in bytes, exactly
};

std::span<WhisperModel const> models(); // from small to large

// By name or file name, ignoring ASCII case and white space around it; null for any other.
WhisperModel const* find_model(std::string_view name);

} // namespace aiselkwin_core::whisper
