/*
 * Picks the requests to offer for a loaded file from its tracks, its size and length, and the
 * files beside it. Each rule is independent, the order of the calls is the order of the chips, and
 * the last one always applies, so the result is never empty.
 */
#include "app/ui/player/chips.h"

#include "core/base/path_parts.h"
#include "core/i18n.h"

#include <algorithm>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;

std::vector<SuggestionChip> suggestion_chips(ffmpeg::probe::MediaInfo const& media,
                                             std::span<std::string const> companions, bool both_markers_set) {
    constexpr double much_for_the_web = 8'000'000; // bits a second
    bool const has_subtitles =
        !media.subtitle_tracks.empty() || std::ranges::any_of(companions, [](std::string const& name) {
            return path_parts::lower_extension(name) == "srt";
        });
    bool const has_sound = !media.audio_tracks.empty();
    // An unknown size counts as 0, so compression is not offered then.
    double const bits = static_cast<double>(media.size.value_or(0)) * 8;
    double const length = media.duration.seconds();

    std::vector<SuggestionChip> chips;
    auto const offer = [&chips](bool fits, char const* key) {
        if (fits) chips.push_back({key, std::string(i18n::tr(key))});
    };
    offer(!has_subtitles && has_sound, "Suggestions.GenerateSubtitles");
    offer(media.video_codec && has_sound, "Suggestions.ExtractAudio");
    // The check of the length also guards the division. 100 MB over 80 seconds make 10 million
    // bits a second, which is above the limit.
    offer(length > 0 && bits / length > much_for_the_web, "Suggestions.CompressForWeb");
    offer(!media.video_codec && has_sound, "Suggestions.NormalizeVolume");
    offer(true, both_markers_set ? "Suggestions.CutBetweenMarkers" : "Suggestions.CutClip");
    return chips;
}

} // namespace AiSelkwin::ui
