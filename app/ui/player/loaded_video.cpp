/*
 * Keeps the subtitles, the suggestions and the list of removed files of one open video in
 * agreement. Slow work goes to tasks, and take_in_answers() has to be called regularly to bring
 * the results in. Whatever changes the files ends in suggest(), which builds the chips anew from
 * the scan made at the opening, less what has gone since.
 */
#include "app/ui/player/loaded_video.h"

#include "core/base/path_parts.h"

#include <algorithm>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;

// Only the words of the last track asked for are waited for.
void LoadedVideo::select_subtitle(std::optional<std::size_t> choice) {
    subtitle_failed = false;
    tasks.cancel("subtitles");
    auto const to_load = tracks.select_subtitle(choice);
    // Restarts the decoder only if the burnt-in stream is another than before.
    playback.burn_in(tracks.burnt_in());
    if (!to_load) return;
    using Words = std::expected<player::Cues, std::string>;
    // The work holds the source and the shared film by value and does not touch this object; only
    // the function for the answer writes to the tracks.
    tasks.start(
        "subtitles",
        [source = *to_load, opened = film](CancelToken const& token) {
            return player::tracks::extract_subtitle_track(source, opened->ffmpeg.ffmpeg, opened->path(),
                                                          token);
        },
        [this, track = *choice](std::optional<Words> words) {
            if (tracks.selected_subtitle != track) return; // another choice came first
            if (!words) words = std::unexpected("the subtitle thread gave no answer");
            if (tracks.store_cues(track, *std::move(words))) subtitle_failed = true;
        });
}

void LoadedVideo::forget_files(std::filesystem::path const& removed) {
    // Noted before suggest() runs, which leaves out names by this list.
    gone.push_back(removed);
    tracks.drop_files(removed);
    select_subtitle(tracks.selected_subtitle); // what is still being loaded may have another number now
    suggest();
}

void LoadedVideo::take_in_answers(Wake const& wake) {
    tasks.take_in();
    if (!has_picture()) sound_shape.update(playback.controller().media(), wake);
    if (chips_language != i18n::language()) suggest();
}

void LoadedVideo::suggest() {
    chips_language = i18n::language();
    auto names = film->beside.included;
    names.insert(names.end(), film->beside.pending.begin(), film->beside.pending.end());
    // The scan still names removed files, so they are filtered at each call.
    std::erase_if(names, [&](std::string const& name) {
        return std::ranges::any_of(gone, [&](auto const& removed) {
            return path_parts::is_inside(path_parts::with_file_name(film->path(), name), removed);
        });
    });
    for (auto const& track : tracks.subtitles) // also those that were made since the film was opened
        if (auto const* const file = std::get_if<player::ExternalFile>(&track.source))
            names.push_back(file->path.native());
    chips = suggestion_chips(film->media, names, markers.start && markers.end);
}

} // namespace AiSelkwin::ui
