/*
 * Stores, reads and clears conversations as JSON files, one for each video key. Loading checks
 * size, syntax and format version, and HistoryFiles remembers in unusable_ which files failed.
 * Writing consults that memory: a marked file is set aside before the new one takes its place, so
 * load() must come before write_history() for a key. Reading and writing both pass through
 * fit_to_limits(), which keeps the newest messages within the size that reading accepts. Writing
 * and clearing refuse the old version's folder before they touch anything.
 */
#include "core/chat/history_store/files.h"

#include "core/base/json.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/chat/history_store/unusable_copies.h"
#include "core/chat/session.h"
#include "core/media/video_key.h"
#include "core/paths.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::chat::history_store {

namespace fs = std::filesystem;

namespace {

constexpr log::Logger logger{"aiselkwin_core::chat::history_store"};
// In bytes, 512 KiB. The reader's limit and the writer's budget are the same constant, so a
// conversation that was fitted can be read back.
constexpr std::uintmax_t largest_file = 524'288;
constexpr std::uint64_t format_version = 1;
// Indexed by StoredRole, and read_message() turns a position back into the role, so the order must
// follow the enum.
constexpr std::array<std::string_view, 3> role_names{"user", "assistant", "action"};

OrderedJson message_record(StoredMessage const& message) {
    return {{"role", role_names[static_cast<std::size_t>(message.role)]},
            {"text", message.text},
            {"at", message.at}};
}

// The film is named for people only. Whose file it is, its own name tells, also after a move that found no room to
// write this anew.
OrderedJson file_record(std::string_view key, std::vector<StoredMessage> const& messages) {
    auto records = OrderedJson::array();
    std::ranges::transform(messages, std::back_inserter(records), message_record);
    return {{"version", format_version}, {"video", key}, {"messages", std::move(records)}};
}

std::expected<StoredMessage, json::ParseError> read_message(Json const& record) {
    auto const role = json::as_text(json::member(record, "role"));
    auto const name = std::ranges::find(role_names, role.value_or(""));
    auto text = json::as_text(json::member(record, "text"));
    auto const at = json::as_integer(json::member(record, "at"));
    // A missing or non-text role was replaced by an empty string, which matches no role name and
    // so ends here as well.
    if (name == role_names.end() || !text || !at)
        return std::unexpected(json::ParseError{"a broken message"});
    return StoredMessage{static_cast<StoredRole>(name - role_names.begin()), *std::move(text), *at};
}

struct HistoryFile {
    std::uint64_t version = 0;
    std::vector<StoredMessage> messages;
};
std::expected<HistoryFile, json::ParseError> parse(std::string_view text) {
    auto record = TRY(json::parse(text));
    // An object is built from positions 0, 1 and 2, so the lines below need to handle just one
    // form.
    if (record.is_array() && record.size() == 3) // the same values without their names
        record = {{"version", record[0]}, {"video", record[1]}, {"messages", record[2]}};
    auto const version = json::as_unsigned(json::member(record, "version"));
    auto const* const messages = json::member(record, "messages");
    if (!version || !messages || !messages->is_array())
        return std::unexpected(json::ParseError{"no version or messages"});
    HistoryFile file{.version = *version};
    // One broken message fails the whole file, which is then set aside complete instead of being
    // rewritten without that message.
    for (Json const& message : *messages)
        file.messages.push_back(TRY(read_message(message)));
    return file;
}

// None for a file that is there but cannot be used.
std::optional<std::vector<StoredMessage>> read_file(fs::path const& path, std::string_view key) {
    auto const shown_path = path_parts::display(path);
    std::error_code error;
    auto const size = fs::file_size(path, error);
    // No file is a normal start: an empty list, not none, so load() does not mark the path as
    // unusable.
    if (error == std::errc::no_such_file_or_directory) return std::vector<StoredMessage>();
    // On an error file_size returns the largest possible number, which would pass for a huge file;
    // the reading below reports the failure instead. A file of exactly 524288 bytes is still
    // accepted.
    if (!error && size > largest_file) {
        logger.warn("chat history too large ({} bytes), ignored: {}", size, shown_path);
        return std::nullopt;
    }
    auto const text = files::read_file(path);
    if (!text) {
        logger.warn("chat history unreadable, ignored ({}): {}", text.error().text(), shown_path);
        return std::nullopt;
    }
    auto file = parse(*text);
    if (!file)
        logger.warn("chat history corrupt, ignored ({}): {}", file.error().detail, shown_path);
    else if (file->version != format_version)
        logger.warn("chat history of format {} (expected {}), ignored: {}", file->version, format_version,
                    shown_path);
    else {
        auto messages = fit_to_limits(std::move(file->messages), key);
        logger.info("chat history read: {} message(s)", messages.size());
        return messages;
    }
    return std::nullopt;
}

// A message that would leave no room for others loses its end.
void shorten(StoredMessage& message) {
    // A third of the limit is 174762 bytes, measured on the JSON record, where escapes make the
    // text longer.
    constexpr auto most = largest_file / 3;
    constexpr std::string_view sign = "…";
    for (std::size_t size = 0; (size = json::to_text(message_record(message)).size()) > most;) {
        // Scales the text by the excess: 300003 bytes in a record of 349524, twice the limit, give
        // 300000 * 174762 / 349524 = 150000, plus 3 for the sign. Escapes may be unevenly spread,
        // so the loop measures again; the text shrinks on each pass, so it ends.
        auto const fitting = (message.text.size() - sign.size()) * most / size;
        message.text = std::string(text::first_bytes(message.text, fitting)).append(sign);
    }
}

// Writing was interrupted and left them: they hold what was said.
void remove_left_overs(fs::path const& file) {
    auto const name = file.filename().native() + ".";
    std::error_code error;
    fs::directory_iterator entry(file.parent_path(), error);
    for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
        auto const other = entry->path().filename().native();
        std::error_code not_removed;
        // The dot after the file's name keeps the file itself and other videos' files out;
        // set-aside copies stay unless they end in .tmp.
        if (other.starts_with(name) && other.ends_with(".tmp")) fs::remove(entry->path(), not_removed);
        if (not_removed)
            logger.warn("left-over chat history not removed ({}): {}", not_removed.message(),
                        path_parts::display(entry->path()));
    }
}

std::expected<void, files::IoError> refuse_old_version(fs::path const& folder) {
    if (!is_old_version_folder(folder)) return {};
    return std::unexpected(files::IoError(EACCES, "the old version's folder is never written"));
}

} // namespace

std::optional<StoredMessage> stored_from_message(providers::ChatMessage message, std::int64_t at) {
    if (message.role == providers::ChatRole::System) return std::nullopt;
    // Must run before the text is moved out below, because it works on the message itself.
    session::strip_old_images(message);
    auto const role = message.role == providers::ChatRole::User ? StoredRole::User : StoredRole::Assistant;
    return StoredMessage{role, std::move(message.text), at};
}

std::optional<fs::path> history_dir() {
    auto const data = paths::data_folder();
    return data ? std::optional(*data / "history") : std::nullopt;
}

// Walks back from the newest message and adds up record sizes, starting from the file without
// messages. It stops at the first one that no longer fits, so what remains is an unbroken end of
// the conversation. Three records of 174762 bytes with their commas make 524289, one over the
// limit even before the frame, so two remain.
std::vector<StoredMessage> fit_to_limits(std::vector<StoredMessage> messages, std::string_view key) {
    std::ranges::for_each(messages, shorten);
    std::size_t size = json::to_text(file_record(key, {})).size();
    auto first = messages.end();
    while (first != messages.begin() &&
           messages.end() - first < static_cast<std::ptrdiff_t>(session::most_messages)) {
        size += json::to_text(message_record(*std::prev(first))).size() + 1; // with its comma
        if (size > largest_file) break;
        --first;
    }
    messages.erase(messages.begin(), first);
    return messages;
}

void HistoryFiles::mark(fs::path const& file, bool unusable) {
    if (unusable)
        unusable_.insert(file);
    else
        unusable_.erase(file);
}

std::vector<StoredMessage> HistoryFiles::load(std::string_view key) {
    auto const file = file_name_for(folder_, key);
    auto messages = read_file(file, key);
    // The caller gets an empty list both for no file and for an unusable one; the mark keeps the
    // difference for write_history().
    mark(file, !messages);
    return std::move(messages).value_or(std::vector<StoredMessage>());
}

std::expected<std::optional<fs::path>, WriteError>
HistoryFiles::write_history(std::string_view key, std::vector<StoredMessage> messages) {
    TRY(refuse_old_version(folder_));
    auto const file = file_name_for(folder_, key);
    auto const text = json::to_text(file_record(key, fit_to_limits(std::move(messages), key)));
    std::optional<fs::path> aside;
    if (unusable_.contains(file)) {
        auto const copy = set_aside_unreadable(file);
        // Returning here leaves the mark in place, so the next write tries again to set the file
        // aside.
        if (!copy) return std::unexpected(NotSetAside{copy.error()});
        aside = *copy;
        if (aside) prune_unreadable_copies(file, *aside);
        // From here the path is free for the new file, and a later write must not set that one
        // aside.
        mark(file, false);
    }
    TRY(files::write_atomic(file, text));
    return aside;
}

std::expected<std::size_t, files::IoError> HistoryFiles::clear_history(std::string_view key) {
    TRY(refuse_old_version(folder_));
    auto const file = file_name_for(folder_, key);
    std::size_t kept = 0;
    // Reads the file afresh instead of relying on the marks. A missing file counts as usable, and
    // removing it is no error.
    if (read_file(file, key)) {
        std::error_code error;
        fs::remove(file, error);
        if (error) return std::unexpected(files::IoError(error.value(), error.message()));
    } else {
        // Marked before the move: if that fails, the early return leaves the mark, and a later
        // write still sets the file aside first.
        mark(file, true);
        if (TRY(set_aside_unreadable(file))) kept = 1;
    }
    mark(file, false);
    remove_left_overs(file);
    auto const copies = list_unreadable_copies(file);
    // The copy just made may be in the list already, so the larger number is taken, not the sum.
    if (copies) return std::max(kept, copies->size());
    // A missing folder simply holds no copies. Other listing errors are logged but not returned,
    // since the conversation itself is already cleared.
    if (copies.error().code != ENOENT)
        logger.warn("chat history folder not listed ({}): {}", copies.error().text(),
                    path_parts::display(folder_));
    return kept;
}

} // namespace aiselkwin_core::chat::history_store
