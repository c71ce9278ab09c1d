#pragma once

// Each video's conversation in a file of its own. A file that cannot be used is never lost: it is moved aside
// before the first write would replace it. Everything here touches the disk: the window's thread stays away.

#include "core/files.h"
#include "core/providers/message.h"

#include <cstddef>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::chat::history_store {

enum class StoredRole : std::uint8_t { User, Assistant, Action }; // Action: a note about what was done

struct StoredMessage {
    StoredRole role;
    std::string text;
    std::int64_t at; // Unix time in seconds
    bool operator==(StoredMessage const&) const = default;
};
// None for a system message. Pictures are not stored, only that there were some.
std::optional<StoredMessage> stored_from_message(providers::ChatMessage message, std::int64_t at);

std::optional<std::filesystem::path> history_dir();

// Shortens overlong messages and drops the oldest until the conversation fits into a file that can be read
// back.
std::vector<StoredMessage> fit_to_limits(std::vector<StoredMessage> messages, std::string_view key);

struct NotSetAside { // the unusable file is still in place, and nothing was written
    files::IoError error;
};
using WriteError = std::variant<NotSetAside, files::IoError>;

// Each is asked for under the film's storage key. Belongs to one thread.
class HistoryFiles {
public:
    explicit HistoryFiles(std::filesystem::path folder) : folder_(std::move(folder)) {}
    [[nodiscard]] std::filesystem::path const& folder() const { return folder_; }

    // Empty when there is none, or none that can be used.
    std::vector<StoredMessage> load(std::string_view key);

    // Gives the copy, where this set an unusable file aside.
    [[nodiscard]] std::expected<std::optional<std::filesystem::path>, WriteError>
    write_history(std::string_view key, std::vector<StoredMessage> messages);
    // Gives the number of copies that were set aside earlier, or now: they are not deleted.
    [[nodiscard]] std::expected<std::size_t, files::IoError> clear_history(std::string_view key);

private:
    void mark(std::filesystem::path const& file, bool unusable);

    std::filesystem::path folder_;
    std::set<std::filesystem::path> unusable_; // files whose last reading failed
};

} // namespace aiselkwin_core::chat::history_store
