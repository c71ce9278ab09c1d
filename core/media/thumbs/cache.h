#pragma once

// A folder of pictures that were made from media files, and what keeps it in order: names that change with
// the file, and a budget in bytes that the longest unused ones make room for.

#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace aiselkwin_core::media::thumbs {

constexpr std::uint64_t cache_budget = 200ULL << 20;

std::optional<std::filesystem::path> thumbs_dir(); // none without a data folder

// 32 hexadecimal digits that change with the file's path, size and modification time. None when there is no
// such file.
std::optional<std::string> cache_key(std::filesystem::path const& file);

// Many disks note a file's last use only once a day: too coarse to tell which one is needed least.
void mark_used(std::filesystem::path const& picture);

// A name for a picture that is being written. Nobody else has it, and trimming leaves it alone for an hour.
std::filesystem::path temporary_picture(std::filesystem::path const& folder, std::string const& key);

// Deletes what was not used for longest until the folder is within its budget: pictures that are on show
// last, `kept` never. What cannot be deleted is logged.
void prune_cache(std::filesystem::path const& folder, std::uint64_t budget,
                 std::optional<std::filesystem::path> const& kept = {});

// The pictures that the program's file browsers show, each browser's under a number of its own.
class HandedOutPictures {
public:
    static HandedOutPictures& all();
    void add(std::uint64_t service, std::filesystem::path picture);
    void remove(std::uint64_t service);
    [[nodiscard]] std::set<std::filesystem::path> pictures() const;

private:
    mutable std::mutex mutex_;
    std::map<std::uint64_t, std::set<std::filesystem::path>> of_service_;
};

} // namespace aiselkwin_core::media::thumbs
