#include "app/ui/player/loaded_video.h"

namespace AiSelkwin::ui {

using namespace aiselkwin_core;

void LoadedVideo::select_subtitle(std::optional<std::size_t> choice, Wake const& wake) {
    subtitle_failed = false;
    subtitle_loading.stop();
    auto const to_load = tracks.select_subtitle(choice);
    playback.burn_in(tracks.burnt_in());
    if (to_load) subtitle_loading.start(*choice, *to_load, ffmpeg.ffmpeg, media.path, wake);
}

void LoadedVideo::take_in_answers(Wake const& wake) {
    if (auto result = subtitle_loading.poll())
        if (tracks.store_cues(result->track, std::move(result->words))) subtitle_failed = true;
    if (!has_picture()) sound_shape.update(playback.controller().media(), wake);
    if (chips_language != i18n::language()) suggest();
}

void LoadedVideo::suggest() {
    chips_language = i18n::language();
    auto names = beside.included;
    names.insert(names.end(), beside.pending.begin(), beside.pending.end());
    chips = suggestion_chips(media, names, markers.start && markers.end);
}

} // namespace AiSelkwin::ui
