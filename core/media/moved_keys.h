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
                                 std::filesystem::path const& to, std::set<std::string> const& videos);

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
        // A full disk still takes another name, and whenever the program ends, one of the two has the file.
        if (!is_old_version_folder(store)) std::filesystem::rename(old_file, new_file, error);
        kept.forget(was);
        kept.write_now(now, *std::move(value));
    }
}

} // namespace aiselkwin_core::chat::history_store
