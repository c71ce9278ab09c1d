#pragma once

// What is kept for each film, and named after the film's key, follows the films that the user renames or moves,
// alone or with their folder. Everything here touches the disk: it is work for a writer's thread.

#include "core/media/video_key.h"

#include <filesystem>
#include <set>
#include <string>
#include <system_error>
#include <vector>

namespace aiselkwin_core::chat::history_store {

struct MovedKey {
    std::string was, now;
};
// Of the film that is at `to` now, or of all films in that folder for which `store` has a file or `videos` a key.
std::vector<MovedKey> moved_keys(std::filesystem::path const& store, std::filesystem::path const& from,
                                 std::filesystem::path const& to, std::set<std::string> videos);
// For a disk that is full: it still takes what is written over what it has. The file must tell whose it is, or the next
// start passes over it. After a failure it is as it was.
bool move_in_place(std::filesystem::path const& old_file, std::filesystem::path const& new_file,
                   MovedKey const& keys);

// `kept` is a BehindWriter's: what is not on the disk yet counts, too. `load(key)` gives none for a file that holds
// nothing, or that cannot be used. What another film left under the new key stays, and so does the old file then.
template <class Kept, class Load>
void take_along(std::filesystem::path const& store, std::filesystem::path const& from,
                std::filesystem::path const& to, Kept& kept, Load const& load) {
    for (auto const& [was, now] : moved_keys(store, from, to, kept.unwritten())) {
        auto const old_file = file_name_for(store, was), new_file = file_name_for(store, now);
        std::error_code error;
        if (kept.latest(now) || std::filesystem::exists(new_file, error)) continue;
        auto value = kept.latest(was);
        if (!value) value = load(was);
        if (!value) continue;
        kept.forget(was);
        kept.write_now(now, *std::move(value));
        if (!kept.latest(now) || std::filesystem::exists(new_file, error))
            std::filesystem::remove(old_file, error);
        else if (!is_old_version_folder(store))
            move_in_place(old_file, new_file, {was, now}); // and is written anew once there is room
    }
}

} // namespace aiselkwin_core::chat::history_store
