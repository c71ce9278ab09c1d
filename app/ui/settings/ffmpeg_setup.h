#pragma once

// Finds ffmpeg in the background, and explains in the player's place that it is missing. Searches answer in
// the order in which they were started.

#include "app/gui/ui.h"
#include "core/base/channel.h"
#include "core/ffmpeg/locate.h"

#include <deque>
#include <filesystem>
#include <optional>
#include <string>
#include <variant>

namespace AiSelkwin::ui {

class FfmpegSetup {
public:
    using Location = aiselkwin_core::ffmpeg::locate::FfmpegLocation;
    struct NotSearched {};
    struct NotFound {};
    using Presence = std::variant<NotSearched, NotFound, Location>;

    explicit FfmpegSetup(aiselkwin_core::Wake wake) : wake_(std::move(wake)) {}

    // A search for the user carries what becomes of it: the folder is kept when it holds ffmpeg, and the
    // message is shown when it does not.
    void start_locate(aiselkwin_core::ffmpeg::locate::FfmpegSearch search,
                      std::optional<std::filesystem::path> folder_to_save = {},
                      std::optional<std::string> failure_message = {});
    [[nodiscard]] std::optional<Location> poll(); // once a frame: what a search has just found
    void found(Location location);                // also by others, such as the opening of a video
    void not_found();
    [[nodiscard]] Presence const& presence() const { return presence_; }

    void show(gui::Ui& ui); // why there is no player, and what to do

    // For the shell, which takes and clears them.
    std::optional<std::filesystem::path> folder_to_save; // belongs into the settings
    bool choose_folder_requested = false;

private:
    struct Search {
        aiselkwin_core::Receiver<std::optional<Location>> answer;
        std::optional<std::filesystem::path> folder_to_save;
        std::optional<std::string> failure_message;
    };
    aiselkwin_core::Wake wake_;
    std::deque<Search> searches_; // the first one's answer is awaited
    std::optional<std::string> message_;
    Presence presence_;
};

} // namespace AiSelkwin::ui
