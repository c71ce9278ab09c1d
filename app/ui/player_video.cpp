/*
 * Changes the subtitle track of a loaded video, taking cues that must be read first from a
 * background load, and refreshes the suggestion chips.
 */
#include "app/ui/player_video.h"

namespace AiSelkwin::ui {

using namespace aiselkwin_core;

void LoadedVideo::select_subtitle(std::optional<std::size_t> choice, Wake const& wake) {
    subtitle_failed = false;
    subtitle_loading.stop();
    auto const to_load = tracks.select_subtitle(choice);
    playback.burn_in(tracks.burnt_in());
    // Relies on select_subtitle naming something to load only when choice holds a value, since
    // choice is dereferenced here.
    if (to_load) subtitle_loading.start(*choice, *to_load, ffmpeg.ffmpeg, media.path, wake);
}

void LoadedVideo::take_subtitles() {
    if (auto result = subtitle_loading.poll())
        if (tracks.store_cues(result->track, std::move(result->words))) subtitle_failed = true;
}

void LoadedVideo::suggest() {
    chips_language = i18n::language();
    chips = suggestion_chips(media, companions, markers.in && markers.out);
}

} // namespace AiSelkwin::ui
