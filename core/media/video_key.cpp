/*
 * Derives the name of a video's JSON file from a hash of its key, and recognises folders that must
 * not be written to.
 */
#include "core/media/video_key.h"

#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/sha256.h"

#include <algorithm>

namespace aiselkwin_core::chat::history_store {

std::string video_key(std::filesystem::path const& video) {
    std::error_code error;
    auto const canonical = std::filesystem::canonical(video, error);
    return path_parts::display(error ? video : canonical);
}

std::filesystem::path file_name_for(std::filesystem::path const& folder, std::string_view key) {
    Sha256 hash;
    hash.add(key);
    return folder / (hash.finish() + ".json");
}

bool is_old_version_folder(std::filesystem::path const& folder) {
    // Whole parts of the path are compared: "/a/iaselkwin/b" matches, "/a/IaSelkwin2" does not.
    return std::ranges::any_of(folder, [](std::filesystem::path const& part) {
        return text::equal_ignoring_ascii_case(part.native(), "IaSelkwin");
    });
}

} // namespace aiselkwin_core::chat::history_store
