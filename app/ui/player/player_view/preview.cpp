// A preview plays in place of the film that the user works on. When it is over, or the user has seen enough,
// the film comes back where it was left.

#include "app/ui/player/loaded_video.h"
#include "app/ui/player/player_view.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"

namespace AiSelkwin::ui {

using namespace aiselkwin_core;

namespace {
constexpr log::Logger logger{"AiSelkwin::app"};
}

void PlayerView::show_preview(Preview preview) {
    bool const other_film_comes = opening_ && !opening_->request.preview && !brings_back(opening_->request);
    if (!working_film() || other_film_comes)
        return logger.info("chat: the preview is dropped, no video is open");
    logger.info("chat: the preview plays in place of the working video");
    auto const file = preview->file;
    request_open({.video = file, .commands_after_open = {transport::Play{}}, .preview = std::move(preview)});
}

void PlayerView::leave_preview() {
    if (opening_ && opening_->request.preview && !opening_->is_there) { // it never came
        opening_.reset();
        tasks_.cancel("player-open");
    }
    bool const film_comes = opening_ && !opening_->request.preview;
    if (!interrupted_ || film_comes) return;
    logger.info("chat: the preview is left, the working video opens again");
    request_open({.video = interrupted_->film->path(),
                  .commands_after_open = {transport::Seek{interrupted_->position}},
                  .tracks = chosen_tracks()});
}

void PlayerView::follow_preview() {
    if (!interrupted_ || opening_ || waiting_) return;
    bool const over = notice_ || !loaded_ || loaded_->playback.controller().is<player::Ended>();
    if (over) leave_preview();
}

// Whether this is the film that a preview has interrupted.
bool PlayerView::brings_back(OpenRequest const& request) const {
    return interrupted_ && !request.preview && path_parts::same(request.video, interrupted_->film->path());
}

} // namespace AiSelkwin::ui
