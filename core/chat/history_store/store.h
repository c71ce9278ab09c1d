#pragma once

// What the window does with the stored conversations. It hands over what is to be saved or erased and never
// waits for the disk: one thread of the store's own does it all, in order.

#include "core/base/channel.h"
#include "core/base/thread.h"
#include "core/chat/history_store/files.h"

#include <chrono>
#include <cstddef>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

namespace aiselkwin_core::chat::history_store {

// What the user has to know, about one video. A write that fails again and again is told once.
struct NotSaved { // the earlier, unusable file could not be set aside
    std::filesystem::path video;
};
struct WriteFailed {
    std::filesystem::path video;
};
struct NotCleared {
    std::filesystem::path video;
};
struct CopiesKept { // erased, but copies set aside earlier remain
    std::filesystem::path video;
    std::size_t count;
};
using WriteReport = std::variant<NotSaved, WriteFailed, NotCleared, CopiesKept>;

// Belongs to the window's thread.
class HistoryStore {
public:
    HistoryStore(std::filesystem::path folder, Wake wake);

    // For a thread that reads a conversation.
    [[nodiscard]] std::shared_ptr<HistoryFiles> files() const { return files_; }
    // What was last saved in this run, which the disk may not hold yet; empty after an erasure, and none when
    // neither happened.
    [[nodiscard]] std::optional<std::vector<StoredMessage>>
    read_latest(std::filesystem::path const& video) const;

    void save(std::filesystem::path const& video, std::vector<StoredMessage> messages);
    void clear(std::filesystem::path const& video);
    [[nodiscard]] std::vector<WriteReport> drain_write_reports();
    // What was handed over is still written, as far as the time allows. Nothing is saved afterwards.
    void stop_writer(std::chrono::steady_clock::time_point deadline);

private:
    struct Job {
        std::filesystem::path video;
        std::optional<std::vector<StoredMessage>> messages; // none: erase
    };
    void hand_over(Job job);
    static void write_jobs(HistoryFiles& files, Receiver<Job> jobs, Sender<WriteReport> const& reports);

    std::shared_ptr<HistoryFiles> files_;
    std::map<std::filesystem::path, std::vector<StoredMessage>> latest_; // by the conversation's file
    Sender<Job> jobs_;
    Receiver<WriteReport> reports_;
    Thread writer_;
};

} // namespace aiselkwin_core::chat::history_store
