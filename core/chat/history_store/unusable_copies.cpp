/*
 * Moves an unreadable history file aside under a name with the current time, and finds and thins
 * out such copies. Nothing but the name records when a copy was made: set_aside_unreadable writes
 * the stamp, read_name reads it back, and both listing and pruning depend on that.
 */
#include "core/chat/history_store/unusable_copies.h"

#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <tuple>

namespace aiselkwin_core::chat::history_store {

namespace fs = std::filesystem;

namespace {

constexpr log::Logger logger{"aiselkwin_core::chat::history_store"};

constexpr std::string_view unreadable = ".unreadable-"; // between the name and the time

std::string prefix_of(fs::path const& file) {
    return file.filename().native() + std::string(unreadable);
}

struct Copy {
    std::int64_t stamp;
    std::uint64_t number;
    fs::path path;
};
// With the prefix "a.json.unreadable-", the name "a.json.unreadable-1700000000-2" gives stamp
// 1700000000 and number 2; without "-2" the number is 0. A name whose parts are not numbers is no
// copy, so pruning leaves it alone.
std::optional<Copy> read_name(fs::path const& path, std::string_view prefix) {
    auto const file_name = path.filename().native();
    if (!file_name.starts_with(prefix)) return std::nullopt;
    auto const name = std::string_view(file_name).substr(prefix.size());
    auto const [stamp_text, number_text] =
        text::split_once(name, "-").value_or(std::pair(name, std::string_view("0")));
    auto const stamp = numbers::parse_signed<std::int64_t>(stamp_text);
    auto const number = numbers::parse_signed<std::uint64_t>(number_text);
    if (!stamp || !number) return std::nullopt;
    return Copy{*stamp, *number, path};
}

} // namespace

std::expected<std::optional<fs::path>, files::IoError> set_aside_unreadable(fs::path const& file) {
    auto const now = std::chrono::system_clock::now().time_since_epoch();
    auto const stamp = std::chrono::duration_cast<std::chrono::seconds>(now).count();
    auto copy = files::set_aside(file, fmt::format("{}{}", unreadable, stamp));
    if (copy && *copy) logger.warn("unreadable chat history kept as {}", path_parts::display(**copy));
    return copy;
}

std::expected<std::vector<fs::path>, files::IoError> list_unreadable_copies(fs::path const& file) {
    std::error_code error;
    fs::directory_iterator entry(file.parent_path(), error);
    std::vector<Copy> copies;
    for (; !error && entry != fs::directory_iterator(); entry.increment(error))
        if (auto copy = read_name(entry->path(), prefix_of(file))) copies.push_back(*std::move(copy));
    // A folder that could be read only in part gives an error, not a short list.
    if (error) return std::unexpected(files::IoError(error.value(), error.message()));
    // Compared as numbers, so that within one second copy 10 comes before copy 9.
    std::ranges::sort(copies, std::greater(),
                      [](Copy const& copy) { return std::tuple(copy.stamp, copy.number); });
    std::vector<fs::path> paths;
    std::ranges::transform(copies, std::back_inserter(paths), &Copy::path);
    return paths;
}

void prune_unreadable_copies(fs::path const& file, fs::path const& just_made) {
    auto copies = list_unreadable_copies(file);
    if (!copies) return;
    std::erase(*copies, just_made); // not the newest by name when the clock was set back
    // Of five copies with the new one, four are left in the list; those at 2 and 3 go, and three
    // files remain.
    for (std::size_t i = 2; i < copies->size(); i++) {
        std::error_code error;
        // remove also returns false for a file that is already gone; without an error that is no
        // reason to warn.
        if (!fs::remove((*copies)[i], error) && error)
            logger.warn("old unreadable chat history not removed ({}): {}", error.message(),
                        path_parts::display((*copies)[i]));
    }
}

} // namespace aiselkwin_core::chat::history_store
