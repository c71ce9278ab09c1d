// Files that fell on the window, or came from a later copy of the program.

#include "app/shell/app.h"
#include "app/shell/dropped_files.h"
#include "core/base/extensions.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace AiSelkwin::shell {

namespace {

using core::media::MediaKind;
using core::media::extensions::kind_of_extension;

constexpr core::log::Logger logger{"AiSelkwin::app"};

} // namespace

void App::handle_dropped_files(gui::Ui& window) {
    // Taking the list and leaving an empty one makes sure that each path is handled once. Paths
    // from a later copy stand before those dropped in this frame, so their first video is the one
    // that opens.
    auto paths = std::exchange(handed_over_, {});
    window.take<gui::FilesDropped>([&](gui::FilesDropped const& dropped) {
        std::ranges::copy_if(dropped.files, std::back_inserter(paths),
                             [](Path const& path) { return !path.empty(); });
        return true;
    });
    if (paths.empty()) return;
    auto const film = player_.working_film();
    auto const loaded = player_.video();
    // Without a working film, or with a display width of 0, there is no picture, and
    // sort_dropped() may then let a dropped sound take the player.
    bool const has_picture = film && core::ffmpeg::probe::display_size(film->media).width > 0;
    DropSort sort = sort_dropped(paths, loaded, has_picture);
    if (!sort.images.empty()) chat_panel_.go_to_composer(); // the question about them comes next
    chat_.attach_pictures(sort.images);
    // Companions belong to the video about to open, else to the loaded one. The predicate does the
    // work: it offers each file to the chat and copies the refused ones, so that drop_summary()
    // below can name them.
    if (auto const owner = sort.to_open ? sort.to_open : loaded)
        std::ranges::copy_if(sort.companions, std::back_inserter(sort.refused), [&](Path const& file) {
            return chat_.include_dropped(*owner, file) == session::Companions::Dropped::Refused;
        });
    if (sort.to_open) {
        open_video({.video = *sort.to_open});
    } else if (player_.loaded()) {
        // With nothing new to open, subtitles go to the loaded film whatever folder they lie in,
        // those from its own folder first.
        for (auto const* const group : {&sort.companions, &sort.elsewhere})
            for (auto const& path : *group)
                if (kind_of_extension(path) == MediaKind::Subtitle) player_.load_subtitle_file(path);
    } else if (!sort.needs_video.empty()) {
        // Reached only when nothing is loaded and nothing in the drop can open.
        player_.unload_video(std::string(core::i18n::tr("Player.NotAVideo")));
    }
    if (auto summary = drop_summary(sort)) {
        logger.info("drop: {}", *summary);
        notify(*std::move(summary));
    }
}

} // namespace AiSelkwin::shell
