#pragma once

// Finds ffmpeg in the background, and explains in the player's place that it is missing. Searches answer in
// the order in which they were started.

#include "app/gui/ui.h"
#include "app/session/wish.h"
#include "core/ffmpeg/locate.h"
#include "core/runtime.h"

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

    FfmpegSetup(aiselkwin_core::Wake wake, session::Wishes& wishes)
        : wishes_(&wishes), tasks_(std::move(wake)) {}

    // A search for the user carries what becomes of it: the folder is kept when it holds ffmpeg, and the
    // message is shown when it does not.
    void start_locate(aiselkwin_core::ffmpeg::locate::FfmpegSearch search,
                      std::optional<std::filesystem::path> folder_to_save = {},
                      std::optional<std::string> failure_message = {});
    [[nodiscard]] bool poll();     // once a frame: true when a search has just found one
    void found(Location location); // also by others, such as the opening of a video
    void not_found();
    [[nodiscard]] Presence const& presence() const { return presence_; }

    void show(gui::Ui& ui); // why there is no player, and what to do

private:
    struct Search {
        aiselkwin_core::ffmpeg::locate::FfmpegSearch where;
        std::optional<std::filesystem::path> folder_to_save;
        std::optional<std::string> failure_message;
    };
    void start_next();
    void finish(Search const& search, std::optional<Location> found);

    session::Wishes* wishes_;
    std::deque<Search> searches_; // the first one runs
    std::optional<std::string> message_;
    Presence presence_;
    bool just_found_ = false;
    aiselkwin_core::runtime::Tasks tasks_;
};

} // namespace AiSelkwin::ui
