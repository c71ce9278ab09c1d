/*
 * Pairs the key that a film had before a move with the one it has now. It must run after the move:
 * a single film at `to` gives one pair at once, while a folder is walked at its new place and each
 * path is turned back into the old key to see whether anything is kept under it.
 */
#include "core/media/moved_keys.h"

#include "core/base/path_parts.h"

namespace aiselkwin_core::chat::history_store {

namespace fs = std::filesystem;

namespace {

// Nothing is there any more, but the folder that it was in mostly is.
fs::path real_path_before(fs::path const& moved) {
    std::error_code error;
    auto const folder = fs::canonical(moved.parent_path(), error);
    return error ? moved : folder / moved.filename();
}

} // namespace

std::vector<MovedKey> moved_keys(fs::path const& store, fs::path const& from, fs::path const& to,
                                 std::set<std::string> const& videos) {
    auto const was = real_path_before(from);
    std::error_code error;
    if (!fs::is_directory(to, error)) return {{path_parts::display(was), video_key(to)}};
    auto const now = fs::canonical(to, error);
    std::vector<MovedKey> moved;
    fs::recursive_directory_iterator film(now, fs::directory_options::skip_permission_denied, error);
    for (; !error && film != fs::recursive_directory_iterator(); film.increment(error)) {
        // With `was` "/v/old" and `now` "/v/new", the film "/v/new/a/b.mkv" gives the key
        // "/v/old/a/b.mkv".
        auto key = path_parts::display(was.native() + film->path().native().substr(now.native().size()));
        std::error_code unreadable;
        if (videos.contains(key) || fs::exists(file_name_for(store, key), unreadable))
            moved.push_back({std::move(key), path_parts::display(film->path())});
    }
    return moved;
}

} // namespace aiselkwin_core::chat::history_store
