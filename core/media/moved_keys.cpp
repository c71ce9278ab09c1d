#include "core/media/moved_keys.h"

#include "core/base/json.h"
#include "core/base/path_parts.h"
#include "core/files.h"

#include <algorithm>
#include <fcntl.h>
#include <nlohmann/json.hpp>
#include <optional>
#include <span>
#include <unistd.h>

namespace aiselkwin_core::chat::history_store {

namespace fs = std::filesystem;

namespace {

// Nothing is there any more, but the folder that it was in mostly is.
std::string key_before(fs::path const& moved) {
    std::error_code error;
    auto const folder = fs::canonical(moved.parent_path(), error);
    return path_parts::display(error ? moved : folder / moved.filename());
}

// Whose file it is. A list has the same values as the record, without their names.
std::optional<std::string> video_of(fs::path const& file) {
    auto const text = files::read_file(file);
    auto const record = text ? json::parse(*text) : std::unexpected(json::ParseError{"unreadable"});
    if (!record) return std::nullopt;
    if (record->is_array()) return record->size() > 1 ? json::as_text(&(*record)[1]) : std::nullopt;
    return json::as_text(json::member(*record, "video"));
}

} // namespace

std::vector<MovedKey> moved_keys(fs::path const& store, fs::path const& from, fs::path const& to,
                                 std::set<std::string> videos) {
    auto const was = key_before(from);
    auto const now = video_key(to);
    std::error_code error;
    if (!fs::is_directory(to, error)) return {{was, now}};
    fs::directory_iterator file(store, error);
    for (; !error && file != fs::directory_iterator(); file.increment(error))
        if (auto video = file->path().extension() == ".json" ? video_of(file->path()) : std::nullopt)
            videos.insert(*std::move(video));
    std::vector<MovedKey> moved;
    for (auto const& video : videos)
        if (path_parts::is_inside(video, was))
            moved.push_back({video, (fs::path(now) / fs::path(video).lexically_relative(was)).native()});
    return moved;
}

bool move_in_place(fs::path const& old_file, fs::path const& new_file, MovedKey const& keys) {
    auto const name = [](std::string const& key) { return "\"video\":" + json::to_text(OrderedJson(key)); };
    auto const before = files::read_file(old_file);
    auto const at = before ? before->find(name(keys.was)) : std::string::npos;
    if (at == std::string::npos) return false;
    auto text = *before;
    text.replace(at, name(keys.was).size(), name(keys.now));
    text.resize(std::max(text.size(), before->size()), ' ');
    auto const write = [&](std::string const& content) {
        platform::Descriptor const file(open(old_file.c_str(), O_WRONLY | O_CLOEXEC));
        return file && platform::write_all(file, std::as_bytes(std::span(content))) &&
               ftruncate(file.get(), static_cast<off_t>(content.size())) == 0 && fsync(file.get()) == 0;
    };
    if (write(text) && platform::move_no_replace(old_file, new_file)) return true;
    (void)write(*before); // which had room
    return false;
}

} // namespace aiselkwin_core::chat::history_store
