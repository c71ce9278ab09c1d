#pragma once

// Finds ffmpeg in the background, and where it is missing explains so in the player's place: it is
// downloaded, once by itself, or the user says where it lies. Searches answer in the order in which they were
// started.

#include "app/gui/ui.h"
#include "app/session/wish.h"
#include "core/ffmpeg/download.h"
#include "core/ffmpeg/locate.h"
#include "core/runtime.h"

#include <deque>
#include <expected>
#include <filesystem>
#include <functional>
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
    using PinnedBuild = aiselkwin_core::ffmpeg::download::PinnedBuild;
    // What can be downloaded for this system, if anything.
    using Offer =
        std::function<std::expected<PinnedBuild, aiselkwin_core::ffmpeg::download::NoPinnedBuild>()>;

    FfmpegSetup(aiselkwin_core::Wake wake, session::Wishes& wishes,
                Offer offer = aiselkwin_core::ffmpeg::download::offered_build)
        : wishes_(&wishes), offer_(std::move(offer)), tasks_(std::move(wake)) {}

    // A search for the user carries what becomes of it: the folder is kept when it holds ffmpeg, and the
    // message is shown when it does not.
    void start_locate(aiselkwin_core::ffmpeg::locate::FfmpegSearch search,
                      std::optional<std::filesystem::path> folder_to_save = {},
                      std::optional<std::string> failure_message = {});
    [[nodiscard]] bool poll();     // once a frame: true when a search has just found one
    void found(Location location); // also by others, such as the opening of a video
    void not_found();
    [[nodiscard]] Presence const& presence() const { return presence_; }
    [[nodiscard]] bool downloading() const { return tasks_.running(getting); }

    void show(gui::Ui& ui); // why there is no player, and what to do

private:
    static constexpr char const* getting = "slk-ffmpeg-get";
    struct Search {
        aiselkwin_core::ffmpeg::locate::FfmpegSearch where;
        std::optional<std::filesystem::path> folder_to_save;
        std::optional<std::string> failure_message;
    };
    using Downloaded = std::expected<aiselkwin_core::ffmpeg::download::InstalledPair,
                                     aiselkwin_core::ffmpeg::download::DownloadError>;
    void start_next();
    void finish(Search const& search, std::optional<Location> found);
    void download();
    void finish_download(std::optional<Downloaded> done);
    void cancel_download();

    session::Wishes* wishes_;
    Offer offer_;
    std::deque<Search> searches_; // the first one runs
    std::optional<std::string> message_;
    Presence presence_;
    bool just_found_ = false;
    double downloaded_ = 0;        // 0 to 1
    bool downloads_itself_ = true; // until it did, or the user has taken over
    aiselkwin_core::runtime::Tasks tasks_;
};

} // namespace AiSelkwin::ui
