#pragma once

// Where ffmpeg is. It is looked for in the background, may be downloaded, once by itself, or the user says where
// it lies. Searches answer in the order in which they were started.

#include "app/session/wish.h"
#include "core/ffmpeg/download.h"
#include "core/ffmpeg/locate.h"
#include "core/runtime.h"

#include <chrono>
#include <deque>
#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <variant>

namespace AiSelkwin::session {

class Ffmpeg {
public:
    using Location = core::ffmpeg::locate::FfmpegLocation;
    struct NotSearched {};
    struct NotFound {};
    using Presence = std::variant<NotSearched, NotFound, Location>;
    using PinnedBuild = core::ffmpeg::download::PinnedBuild;
    // What can be downloaded for this system, if anything.
    using Offer = std::function<std::expected<PinnedBuild, core::ffmpeg::download::NoPinnedBuild>()>;

    Ffmpeg(core::Wake wake, Wishes& wishes, Offer offer = core::ffmpeg::download::offered_build)
        : wishes_(&wishes), offer_(std::move(offer)), tasks_(std::move(wake)) {}

    // A search for the user carries what becomes of it: the folder is kept when it holds ffmpeg, and the
    // message is shown when it does not.
    void start_locate(core::ffmpeg::locate::FfmpegSearch search,
                      std::optional<std::filesystem::path> folder_to_save = {},
                      std::optional<std::string> failure_message = {});
    void take_in();                // once a frame
    void found(Location location); // also by others, such as the opening of a video
    void not_found();

    [[nodiscard]] Presence const& presence() const { return presence_; }
    [[nodiscard]] Location const* location() const { return std::get_if<Location>(&presence_); }
    [[nodiscard]] bool absent() const { return std::holds_alternative<NotFound>(presence_); }
    // None: nobody looks for it just now.
    [[nodiscard]] std::optional<std::chrono::steady_clock::time_point> searching_since() const;

    [[nodiscard]] bool can_download() const { return offer_().has_value(); }
    [[nodiscard]] std::optional<double> downloaded() const; // 0 to 1; none: nothing is being downloaded
    [[nodiscard]] std::optional<std::string> const& message() const { return message_; } // of what failed
    void download();
    void cancel_download();

private:
    static constexpr char const* getting = "slk-ffmpeg-get";
    struct Search {
        core::ffmpeg::locate::FfmpegSearch where;
        std::optional<std::filesystem::path> folder_to_save;
        std::optional<std::string> failure_message;
    };
    using Downloaded =
        std::expected<core::ffmpeg::download::InstalledPair, core::ffmpeg::download::DownloadError>;
    void start_next();
    void finish(Search const& search, std::optional<Location> found);
    void finish_download(std::optional<Downloaded> done);

    Wishes* wishes_;
    Offer offer_;
    std::deque<Search> searches_; // the first one runs
    std::chrono::steady_clock::time_point search_started_;
    std::optional<std::string> message_;
    Presence presence_;
    double downloaded_ = 0;
    bool downloads_itself_ = true; // until it did, or the user has taken over
    core::runtime::Tasks tasks_;
};

} // namespace AiSelkwin::session
