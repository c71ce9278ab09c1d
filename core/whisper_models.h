#pragma once

// The speech models that ffmpeg's whisper filter can use: which there are, by the names that people and the
// chat's model choose them by, where they lie, and whether one is there.

#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string_view>
#include <variant>

namespace aiselkwin_core::whisper {

struct WhisperModel {
    std::string_view name;
    std::string_view file;
    std::uint64_t size; // in bytes, exactly
    std::string_view sha256;
    std::string_view address;
};

std::span<WhisperModel const> models(); // from small to large

// By name or file name, ignoring ASCII case and white space around it; null for any other.
WhisperModel const* find_model(std::string_view name);

// The folder that the user chose, or the program's own; none when the system names no place for it.
std::optional<std::filesystem::path> models_dir(std::optional<std::filesystem::path> const& chosen);

struct Installed {
    WhisperModel const* model;
    std::filesystem::path path;
};
struct Missing {
    WhisperModel const* model;
    std::filesystem::path path; // where it would be
};
using ModelStatus = std::variant<Installed, Missing>;
// A file of another size than the model's is not the model.
ModelStatus installed_model(WhisperModel const& model, std::filesystem::path const& folder);

} // namespace aiselkwin_core::whisper
