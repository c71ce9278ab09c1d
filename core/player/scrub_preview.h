#pragma once

// The small pictures that show where in the film the pointer is. They come from one sheet of 10 by 10
// pictures for each film, made by one background run of ffmpeg and kept in the cache, so that a film opened
// again has its sheet at once. Only the newest request matters: it ends the work on earlier ones.

#include "core/base/cancel.h"
#include "core/base/channel.h"
#include "core/base/duration.h"
#include "core/media/png.h"
#include "core/media/thumbs/cache.h"

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>

namespace aiselkwin_core::player::scrub_preview {

// Picture number i shows the film at i * duration / count; it lies in row i / columns.
struct Planche {
    std::filesystem::path sheet;
    media::png::Pixels picture;
    Duration duration;
    std::uint64_t count = 100;
    std::uint64_t columns = 10;
};

struct PlancheResult {
    std::filesystem::path video;    // as it was asked for
    std::optional<Planche> planche; // none: this film has no sheet now
};

struct PlancheSettings {
    std::optional<std::filesystem::path> ffmpeg; // none: searched for once, on the worker's thread
    std::optional<std::filesystem::path> cache_folder = media::thumbs::thumbs_dir();
    std::uint64_t cache_budget = media::thumbs::cache_budget;
    std::chrono::steady_clock::duration time_limit = std::chrono::minutes(10); // for one run of ffmpeg
};

// Belongs to the window's thread and never makes it wait. Its own thread ends with it.
class PlancheWorker {
public:
    // `repaint` is called after each answer.
    PlancheWorker(PlancheSettings settings, Wake repaint);
    PlancheWorker(PlancheWorker&&) noexcept = default;
    PlancheWorker& operator=(PlancheWorker&&) = delete;
    ~PlancheWorker();

    void request(std::filesystem::path video, Duration duration);
    void cancel_pending(); // a film that was left gets no answer

    Receiver<PlancheResult> results;

private:
    struct Request {
        std::filesystem::path video;
        Duration duration;
        CancelToken cancel;
    };
    class Maker;
    Sender<Request> requests_;
    CancelFlag newest_;
};

} // namespace aiselkwin_core::player::scrub_preview
