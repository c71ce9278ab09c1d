#pragma once

// What is kept for each film, and named after the film's key, follows the films that the user renames or moves,
// alone or with their folder. Everything here touches the disk: it is work for a writer's thread.

#include "core/media/video_key.h"
#include "core/platform/files.h"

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

// `kept` is a BehindWriter's: what is not on the disk yet counts, too. `load(key)` gives none where there is nothing to
// take along. No move replaces a film, so what already has the new key was left by one that is gone: `join(left, own)`
// says what the moved film has then.
template <class Kept, class Load, class Join>
void take_along(std::filesystem::path const& store, std::filesystem::path const& from,
                std::filesystem::path const& to, Kept& kept, Load const& load, Join const& join) {
    if (is_old_version_folder(store)) return; // never written
    auto const latest = [&](std::string const& key) {
        auto value = kept.latest(key);
        return value ? value : load(key);
    };
    for (auto const& [was, now] : moved_keys(store, from, to, kept.unwritten())) {
        auto const own = latest(was), left = latest(now);
        if (!own || own == left) continue;
        auto const old_file = file_name_for(store, was);
        // A full disk still takes another name, and whenever the program ends, one of the two has the file.
        (void)platform::move_no_replace(old_file, file_name_for(store, now));
        kept.forget(was);
        kept.write_now(now, left ? join(*left, *own) : *own);
        std::error_code error;
        if (!kept.latest(now)) std::filesystem::remove(old_file, error);
    }
}

} // namespace aiselkwin_core::chat::history_store
