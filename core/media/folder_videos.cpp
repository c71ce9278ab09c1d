#include "core/media/folder_videos.h"

#include "core/files.h"

#include <algorithm>
#include <cstdint>
#include <fstream>

namespace aiselkwin_core::media {

namespace {

std::uint64_t read_number(std::ifstream& file, int bytes) {
    std::uint64_t number = 0;
    for (; bytes > 0; --bytes)
        number = number << 8 | static_cast<std::uint8_t>(file.get());
    return number;
}

// ffprobe tells it too, but one run for each film of a folder takes longer than an answer may wait. What cameras and
// phones write, MP4 and MOV, consists of boxes: a length, a name of four letters, and the content.
std::optional<FolderVideo::Time> time_taken(files::BrowserEntry const& film) {
    constexpr std::uint64_t moov = 0x6d6f6f76, mvhd = 0x6d766864; // a box of boxes, and the first one in it
    constexpr std::uint64_t head = 8, from_1904_to_1970 = 2'082'844'800;
    constexpr int most_boxes = 100;
    std::ifstream file(film.path, std::ios::binary);
    std::uint64_t at = 0;
    for (int box = 0; box < most_boxes && at < film.size; ++box) {
        file.seekg(static_cast<std::streamoff>(at));
        auto length = read_number(file, 4);
        auto const name = read_number(file, 4);
        if (name == mvhd) {
            bool const is_long = read_number(file, 4) >> 24 == 1;
            auto const seconds = read_number(file, is_long ? 8 : 4);
            if (!file || seconds <= from_1904_to_1970) break; // the camera's clock was never set
            return FolderVideo::Time(std::chrono::seconds(seconds - from_1904_to_1970));
        }
        if (length == 1) length = read_number(file, 8);
        if (!file || length < head) break; // up to the file's end
        at += name == moov ? head : length;
    }
    return std::nullopt;
}

} // namespace

std::vector<FolderVideo> videos_around(std::filesystem::path const& film) {
    constexpr std::ptrdiff_t most_looked_into = 40, before = 5;
    auto entries = files::read_folder(film.parent_path()).value_or(std::vector<files::BrowserEntry>());
    std::erase_if(entries, [](auto const& entry) { return entry.kind != MediaKind::Video; });
    auto const at = std::ranges::find(entries, film, &files::BrowserEntry::path);
    if (std::ssize(entries) > most_looked_into && at != entries.end())
        std::ranges::rotate(entries, at - std::min(at - entries.begin(), before));

    auto const until = std::chrono::steady_clock::now() + std::chrono::seconds(1); // a slow disk tells less
    std::vector<FolderVideo> videos;
    for (auto const& entry : entries) {
        bool const is_looked_into =
            std::ssize(videos) < most_looked_into && std::chrono::steady_clock::now() < until;
        videos.push_back({.name = entry.name,
                          .taken = is_looked_into ? time_taken(entry) : std::nullopt,
                          .changed = entry.modified});
    }
    return videos;
}

} // namespace aiselkwin_core::media
