#pragma once

// The small pictures and one-line summaries beside the files of the file browser. Two threads make them with
// ffprobe and ffmpeg, first asked first served, and keep them in the cache folder, so that a file seen before
// is answered at once. The window never waits here.

#include "core/base/channel.h"
#include "core/ffmpeg/locate.h"
#include "core/media/thumbs/cache.h"
#include "core/media/thumbs/details.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>

namespace aiselkwin_core::media::thumbs {

// Neither a picture nor details: there are none to be had of this file.
struct PictureAnswer {
    std::filesystem::path path;                   // absolute
    std::optional<std::filesystem::path> picture; // a PNG, at most 128 pixels wide
    std::optional<Details> details;
};

struct PictureSettings {
    std::optional<std::filesystem::path> cache_folder = thumbs_dir();
    std::uint64_t cache_budget = thumbs::cache_budget;
    bool search_allowed = true; // looks for ffmpeg by itself, once, as long as nobody names one
};

class PictureService {
public:
    // `repaint` is called after each answer.
    PictureService(PictureSettings settings, Wake repaint);
    PictureService(PictureService&&) noexcept = default;
    PictureService& operator=(PictureService&&) = delete;
    ~PictureService();

    // Asked for twice, a file that still waits is answered once.
    void request_picture(std::filesystem::path const& path);
    // For another folder: nothing asked for before is answered any more.
    void clear_pending();
    // Files that another installation could not read are tried again.
    void set_ffmpeg_location(std::optional<ffmpeg::locate::FfmpegLocation> location);

    Receiver<PictureAnswer> answers;

private:
    class Workers;
    std::shared_ptr<Workers> workers_;
};

} // namespace aiselkwin_core::media::thumbs
