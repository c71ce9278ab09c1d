#pragma once

// What the works of this run did, line by line in the interface's language of that moment. Nothing of it is
// stored on disk.

#include "app/session/activity.h"

#include <chrono>
#include <cstddef>
#include <deque>
#include <filesystem>
#include <optional>
#include <string>

namespace AiSelkwin::ui::activity_log {

struct LogEntry {
    std::string text;
    std::chrono::seconds time{}; // since the program started
    bool error = false;
    std::optional<std::filesystem::path> folder{}; // where the files lie that the line speaks of
};

class ActivityLog {
public:
    using Instant = std::chrono::steady_clock::time_point;

    explicit ActivityLog(Instant created) : created_(created) {}

    void push(session::ActivityEvent const& event, Instant now);
    void clear();

    [[nodiscard]] std::deque<LogEntry> const& entries() const { return entries_; } // the oldest first
    [[nodiscard]] std::size_t errors() const { return errors_; }

private:
    void append(LogEntry entry);

    Instant created_;
    std::deque<LogEntry> entries_;
    std::size_t errors_ = 0;
    std::optional<std::size_t> last_started_; // the line that a changed command replaces
};

} // namespace AiSelkwin::ui::activity_log
