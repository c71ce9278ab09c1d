#pragma once

// What the window does with the stored conversations. It hands over what is to be saved, read or erased and
// never waits for the disk: one thread of the store's own does it all, in order. Conversations go by their
// film's storage key.

#include "core/base/channel.h"
#include "core/behind_writer.h"
#include "core/chat/history_store/files.h"

#include <chrono>
#include <cstddef>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace aiselkwin_core::chat::history_store {

// What the user has to know, about one film. A write that fails again and again is told once.
struct NotSaved { // the earlier, unusable file could not be set aside
    std::string key;
};
struct WriteFailed {
    std::string key;
};
struct NotCleared {
    std::string key;
};
struct CopiesKept { // erased, but copies set aside earlier remain
    std::string key;
    std::size_t count;
};
struct SetAside { // what was said earlier cannot be read, and is kept under this name
    std::string key;
    std::filesystem::path copy;
};
using WriteReport = std::variant<NotSaved, WriteFailed, NotCleared, CopiesKept, SetAside>;

class HistoryStore {
public:
    HistoryStore(std::filesystem::path folder, Wake const& wake);

    // The channel closes without an answer when nothing can be read any more.
    [[nodiscard]] Receiver<std::vector<StoredMessage>> load(std::string key);
    void save(std::string key, std::vector<StoredMessage> messages) {
        writer_.write(std::move(key), std::move(messages));
    }
    void clear(std::string key) { writer_.write(std::move(key), std::nullopt); }
    // Adds to what is stored for a film whose key is not known yet.
    void add(std::filesystem::path video, StoredMessage message);
    // A film was moved, or a folder with films: their conversations go with them.
    void follow_move(std::filesystem::path from, std::filesystem::path to);

    [[nodiscard]] std::vector<WriteReport> drain_write_reports();
    // What was handed over is still written, as far as the time allows. Nothing is saved afterwards.
    void stop_writer(std::chrono::steady_clock::time_point deadline) { writer_.stop(deadline); }

private:
    using Conversation = std::optional<std::vector<StoredMessage>>; // none: erased
    using Writer = BehindWriter<std::string, Conversation>;

    Receiver<WriteReport> reports_;
    std::shared_ptr<HistoryFiles> files_; // only the writer's thread uses them
    Writer writer_;
};

} // namespace aiselkwin_core::chat::history_store
