#pragma once

// The media files of a folder, and which of them accompany a video: "Movie.en.srt" belongs to "Movie.mp4".
// The model is told of both lists.

#include "core/files.h"

#include <expected>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::media::extensions {

// Names of sounds, subtitles and pictures beside a video, in the order of the folder's listing.
struct FolderScan {
    std::vector<std::string> included; // the video's companions
    std::vector<std::string> pending;  // what else could be included
};

// The names of a folder's media files, sorted by their bytes. Links are left out.
[[nodiscard]] std::expected<std::vector<std::string>, files::IoError>
list_media(std::filesystem::path const& folder);

// Splits such a listing when a video is opened. What belongs to another video with a longer name, as
// "Movie 2.srt" to "Movie 2.mp4", is no companion.
FolderScan classify(std::string_view video, std::span<std::string const> names);

// Reads the video's folder again and splits it by the video's own name alone, as the file browser lists it.
[[nodiscard]] std::expected<FolderScan, files::FolderError> folder_media(std::filesystem::path const& video);

// Makes a pending file one of the video's companions, so that the model is told of it as such.
enum class Inclusion { Included, AlreadyIncluded, Refused };
Inclusion include_pending(FolderScan& scan, std::filesystem::path const& video,
                          std::filesystem::path const& file);

} // namespace aiselkwin_core::media::extensions
