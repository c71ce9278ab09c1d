/*
 * Keeps finished measurements in order of use behind one mutex, dropping the least recently used
 * when full.
 */
#include "core/chat/perception/answer_cache.h"

#include <algorithm>

namespace aiselkwin_core::chat::perception {

using ffmpeg::detect::AnalysisRun;

std::optional<AnalysisRun> AnswerCache::find(AnswerKey const& key) {
    std::lock_guard const lock(mutex_);
    auto const found = std::ranges::find(entries_, key, &std::pair<AnswerKey, AnalysisRun>::first);
    if (found == entries_.end()) return std::nullopt;
    // Moves the node without copying it, and found stays valid for the return.
    entries_.splice(entries_.end(), entries_, found);
    return found->second;
}

void AnswerCache::store(AnswerKey key, AnalysisRun run) {
    std::lock_guard const lock(mutex_);
    // Removing an equal key first avoids duplicates and needless eviction.
    entries_.remove_if([&](auto const& entry) { return entry.first == key; });
    if (entries_.size() == most_entries) entries_.pop_front();
    entries_.emplace_back(std::move(key), std::move(run));
}

} // namespace aiselkwin_core::chat::perception
