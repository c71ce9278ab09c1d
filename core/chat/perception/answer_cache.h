#pragma once

// Remembers what the latest measurements found: models ask for the same one again, within a turn and in later
// ones, and ffmpeg may need two minutes for it. A changed file counts as another.

#include "core/ffmpeg/detect.h"

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <list>
#include <mutex>
#include <optional>
#include <utility>

namespace aiselkwin_core::chat::perception {

struct AnswerKey {
    ffmpeg::detect::AnalysisRequest request;
    std::filesystem::path video;
    std::filesystem::path ffmpeg;
    bool has_scdet = false;
    std::uintmax_t size = 0;
    std::filesystem::file_time_type written;

    bool operator==(AnswerKey const&) const = default;
};

class AnswerCache {
public:
    static constexpr std::size_t most_entries = 32;

    std::optional<ffmpeg::detect::AnalysisRun> find(AnswerKey const& key); // which makes it the newest
    void store(AnswerKey key, ffmpeg::detect::AnalysisRun run);

private:
    std::mutex mutex_;
    std::list<std::pair<AnswerKey, ffmpeg::detect::AnalysisRun>> entries_; // oldest first
};

} // namespace aiselkwin_core::chat::perception
