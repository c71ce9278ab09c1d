#pragma once

// What files that fell on the window, or came from a later copy of the program, are for: one video or sound
// to open, pictures for the model, what goes with the film, and a sentence about those that are of no use here.

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace AiSelkwin::shell {

struct DropSort {
    std::vector<std::filesystem::path> images;      // for the model to look at
    std::vector<std::filesystem::path> companions;  // sound and subtitles beside the reference video
    std::vector<std::filesystem::path> elsewhere;   // the same in another folder
    std::vector<std::filesystem::path> needs_video; // the same with no video at all
    std::vector<std::filesystem::path> unsupported;
    std::optional<std::filesystem::path> to_open;
    std::size_t ignored_videos = 0;
    std::vector<std::filesystem::path> refused{}; // companions that the conversation has no use for
};

// `loaded` is the video on the screen; the first dropped one takes its place as what the others belong to. One
// that `has_picture` keeps its place when a sound is dropped, another gives way to it.
DropSort sort_dropped(std::vector<std::filesystem::path> const& paths,
                      std::optional<std::filesystem::path> const& loaded, bool has_picture = true);

// The sentence about what could not be used, in the interface's language; none when everything could.
std::optional<std::string> drop_summary(DropSort const& sort);

} // namespace AiSelkwin::shell
