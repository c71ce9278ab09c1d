/*
 * Names, dates and trims the files of the picture cache. cache_key() mixes a film's path, size and
 * time of change, so a changed film gets a new entry and its old one is left to age. mark_used()
 * sets the access time by which prune_cache() later sorts, removing the least recently used first.
 * What HandedOutPictures holds for the running services is put at the end of that order.
 */
#include "core/media/thumbs/cache.h"

#include "core/base/duration.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/ffmpeg/run/job.h"
#include "core/paths.h"
#include "core/sha256.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace aiselkwin_core::media::thumbs {

namespace fs = std::filesystem;

namespace {

constexpr log::Logger logger{"aiselkwin_core::media::thumbs"};
constexpr std::string_view unfinished = ".part-";
// In seconds, so one hour: a younger file may still be in the making.
constexpr std::time_t age_of_leftovers = 3600;

// `bytes` must be at least 8, as the loop writes all eight bytes of the number; any beyond stay
// zero. 258 becomes 2, 1 and then zeros.
template <std::size_t bytes> std::string little_endian(std::uint64_t number) {
    std::string text(bytes, '\0');
    for (std::size_t i = 0; i < sizeof number; ++i)
        text[i] = static_cast<char>(number >> (8 * i));
    return text;
}

bool remove_file(fs::path const& path) {
    if (unlink(path.c_str()) == 0) return true;
    logger.debug("{} is kept: {}", path_parts::display(path), std::generic_category().message(errno));
    return false;
}

struct CachedFile {
    fs::path path;
    std::uint64_t size = 0;
    std::pair<std::time_t, long> used;
    bool on_show = false;
};

// None for what takes no part in the trimming.
std::optional<CachedFile> cached_file(fs::path const& path) {
    struct stat status {};
    // lstat() looks at a link itself, where stat() would give the size and times of its target.
    if (lstat(path.c_str(), &status) != 0 || S_ISDIR(status.st_mode) || S_ISLNK(status.st_mode))
        return std::nullopt;
    auto const name = path.filename().native();
    if (name.find(unfinished) != std::string::npos && text::is_valid_utf8(name)) {
        // Leftovers go even when the cache is within its budget, since this runs while the files
        // are still being counted.
        if (std::time(nullptr) - status.st_mtim.tv_sec >= age_of_leftovers) remove_file(path);
        return std::nullopt;
    }
    return CachedFile{.path = path,
                      .size = static_cast<std::uint64_t>(status.st_size),
                      .used = {status.st_atim.tv_sec, status.st_atim.tv_nsec}};
}

} // namespace

std::optional<fs::path> thumbs_dir() {
    auto const data = paths::data_folder();
    return data ? std::optional(*data / "thumbs") : std::nullopt;
}

std::optional<std::string> cache_key(fs::path const& file) {
    struct stat status {};
    // This one follows links, so the key changes when the file behind a link does.
    if (stat(file.c_str(), &status) != 0) return std::nullopt;
    auto const& modified = status.st_mtim;
    // Times before 1970 count as zero; made unsigned, they would turn into huge numbers.
    auto const since_1970 = modified.tv_sec < 0 ? Duration()
                                                : Duration(static_cast<std::uint64_t>(modified.tv_sec),
                                                           static_cast<std::uint32_t>(modified.tv_nsec));
    Sha256 hash;
    hash.add(path_parts::absolute(file).native());
    hash.add(little_endian<8>(static_cast<std::uint64_t>(status.st_size)));
    hash.add(little_endian<16>(since_1970.nanoseconds()));
    return hash.finish().substr(0, 32);
}

void mark_used(fs::path const& picture) {
    // The first entry is the access time, the second the time of change, which stays. Setting it
    // here keeps the order right on disks that do not note each reading.
    timespec const times[2] = {{.tv_sec = 0, .tv_nsec = UTIME_NOW}, {.tv_sec = 0, .tv_nsec = UTIME_OMIT}};
    utimensat(AT_FDCWD, picture.c_str(), times, 0); // on a read-only disk nothing is trimmed either
}

fs::path temporary_picture(fs::path const& folder, std::string const& key) {
    static std::atomic<std::uint64_t> next = 0;
    // The process number keeps two running programs apart, and the counter the threads and runs
    // within one: "KEY.part-70-0.png", then "KEY.part-70-1.png".
    return folder / fmt::format("{}{}{}-{}.png", key, unfinished, getpid(), next++);
}

void prune_cache(fs::path const& folder, std::uint64_t budget, std::optional<fs::path> const& kept) {
    std::error_code error;
    fs::directory_iterator entry(folder, error);
    if (error) {
        logger.debug("the picture cache cannot be read: {}", error.message());
        return;
    }
    std::vector<CachedFile> files;
    std::uint64_t total = 0;
    // A step that fails turns the iterator into the end, so the trimming goes on with the files
    // read so far.
    for (; entry != fs::directory_iterator(); entry.increment(error)) {
        auto file = cached_file(entry->path());
        if (!file) continue;
        total += file->size;
        files.push_back(*std::move(file));
    }
    if (total <= budget) return;

    auto const shown = HandedOutPictures::all().pictures();
    for (auto& file : files) // a picture's details go with it
        file.on_show = shown.contains(path_parts::with_extension(file.path, "png"));
    // False sorts before true, so files on show come last, and within each group the one unused
    // for longest comes first. Files on show still go when the others do not free enough.
    std::ranges::stable_sort(files, {},
                             [](CachedFile const& file) { return std::pair(file.on_show, file.used); });
    for (auto const& file : files) {
        if (total <= budget) return;
        if (kept && path_parts::same(file.path, *kept)) continue;
        // With a budget of 100 and files of 60, 30 and 40, removing the 60 leaves 70 and ends the
        // loop. A file that could not be removed still counts, so the next one has to go as well.
        if (remove_file(file.path)) total -= file.size;
    }
}

HandedOutPictures& HandedOutPictures::all() {
    static auto& pictures = *new HandedOutPictures; // threads that use it may outlive main()
    return pictures;
}

void HandedOutPictures::add(std::uint64_t service, fs::path picture) {
    std::lock_guard const lock(mutex_);
    of_service_[service].insert(std::move(picture));
}

void HandedOutPictures::remove(std::uint64_t service) {
    std::lock_guard const lock(mutex_);
    // A picture that another service has handed out too stays on show under that one's number.
    of_service_.erase(service);
}

std::set<fs::path> HandedOutPictures::pictures() const {
    std::lock_guard const lock(mutex_);
    // A copy, so that prune_cache() can sort and delete without holding the lock.
    std::set<fs::path> all;
    for (auto const& [service, pictures] : of_service_)
        all.insert(pictures.begin(), pictures.end());
    return all;
}

} // namespace aiselkwin_core::media::thumbs
