// A result beside the film that it was made of, in the player's place.

#include "app/ui/player/comparison.h"
#include "app/ui/player/loaded_video.h"
#include "app/ui/player/player_view.h"
#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/i18n.h"

namespace AiSelkwin::ui {

using namespace aiselkwin_core;

namespace {

// Both functions below feed open_comparison: half_of is called for each film, common_rate sees the
// two together.
constexpr log::Logger logger{"AiSelkwin::ui::compare_view"};

Comparison::Half half_of(ffmpeg::probe::MediaInfo const& media, std::filesystem::path const& ffmpeg) {
    auto const size = ffmpeg::probe::display_size(media);
    return {.pictures = player::pictures_of(media, ffmpeg),
            .shown_size = {static_cast<float>(size.width), static_cast<float>(size.height)}};
}

// At the usual one some pictures of an uneven film would be left out.
player::FrameRate common_rate(ffmpeg::probe::MediaInfo const& before, ffmpeg::probe::MediaInfo const& after) {
    // An empty optional counts as less than any value, so one uneven film is enough to set the
    // rate, and of two the higher wins. With neither uneven, both halves run at 25/1.
    auto const uneven = std::max(before.uneven_rate, after.uneven_rate);
    return uneven ? player::video_frame::exact_rate(uneven) : player::FrameRate{25, 1};
}

} // namespace

// The result is probed on a thread, while the source brings its media along in the wish. Until the
// answer comes the wish waits in to_compare_.
void PlayerView::compare(session::wish::Compare wanted) {
    if (!wanted.source || !working_film()) {
        logger.info("a comparison opened with no video to compare from");
        return refuse_comparison("Compare.NoVideo");
    }
    using Media = std::expected<ffmpeg::probe::MediaInfo, ffmpeg::probe::ProbeError>;
    to_compare_ = std::move(wanted);
    // The task takes copies of both paths, because to_compare_ may be emptied while the probe
    // still runs.
    tasks_.start(
        "slk-compare-probe",
        [ffprobe = to_compare_->source->ffmpeg.ffprobe, result = to_compare_->result](CancelToken const&) {
            return ffmpeg::probe::probe_media_info(ffprobe, result);
        },
        [this](std::optional<Media> result) {
            auto const request = std::exchange(to_compare_, std::nullopt);
            if (!request) return; // another film was opened meanwhile
            // The outer optional is empty when the task gave no answer, the inner value holds an
            // error when the probe failed. A result of zero length is refused like these two.
            if (result && *result && !(*result)->duration.is_zero())
                return open_comparison(*request, **result);
            logger.warn("the comparison of {} could not open", path_parts::display(request->result));
            refuse_comparison("Compare.ProbeFailed");
        });
}

void PlayerView::refuse_comparison(std::string_view reason) {
    wish(session::wish::Notify{i18n::tr_args("Compare.CannotOpen", {std::string(i18n::tr(reason))})});
}

void PlayerView::open_comparison(session::wish::Compare const& request,
                                 ffmpeg::probe::MediaInfo const& result) {
    // The film is paused before position() is read for left_at. It stays loaded, so it is still
    // there when the comparison closes.
    if (loaded_) loaded_->playback.pause();
    comparison_ = std::make_unique<Comparison>(
        Comparison::Films{.before = half_of(request.source->media, request.source->ffmpeg.ffmpeg),
                          .after = half_of(result, request.source->ffmpeg.ffmpeg),
                          .length = result.duration,
                          .offset = request.offset,
                          .left_at = position(),
                          .rate = common_rate(request.source->media, result),
                          .is_uneven = request.source->media.uneven_rate || result.uneven_rate},
        wake_);
}

// Emptying to_compare_ also gives up a comparison that is still being probed: its late answer
// finds no request and does nothing.
void PlayerView::close_comparison() {
    comparison_.reset();
    to_compare_.reset();
}

void PlayerView::show_comparison(gui::Ui& ui, gui::Id composer) {
    // The caller must have checked that comparison_ is set.
    auto snapshot = comparison_->snapshot();
    snapshot.volume = sound_.volume();
    auto const [panel, bar] = places(ui.context(), ui.rect(), snapshot, {});
    gui::Ui view = ui.child(panel, "comparison").with_heir(composer);
    bool const stays = comparison_->show(view);
    // The film's own marks and small pictures have no place on the result's bar.
    auto marks = std::exchange(bar_.timeline_marks, {});
    // Marks and sheet are moved out around show_bar and moved back after it. A return between the
    // two would lose them for the film.
    auto sheet = std::exchange(bar_.sheet, {});
    gui::Ui transport = ui.child(bar, "transport");
    show_bar(transport, snapshot, {});
    bar_.timeline_marks = std::move(marks);
    bar_.sheet = std::move(sheet);
    // The answer of show is acted on only here, after the bar is drawn. The repaint is needed
    // because this frame still holds the closed comparison.
    if (stays) return;
    close_comparison();
    ui.context().repaint();
}

} // namespace AiSelkwin::ui
