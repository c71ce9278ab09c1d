#include "core/base/extensions.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/retiming.h"
#include "core/ffmpeg/reversal.h"
#include "core/jobs/fitting.h"
#include "core/platform/memory.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace gate = ffmpeg::gate;
namespace reading = ffmpeg::reading;
using ffmpeg::flow::Kind;
using Film = ffmpeg::probe::MediaInfo;

// ffmpeg would end well and leave a file without a picture.
std::optional<std::string> starts_too_late(gate::PreparedCommand const& command, Film const& film) {
    auto const start = reading::stretch(command).start;
    if (film.duration.is_zero() || start < film.duration) return std::nullopt;
    using media::timecode::format_hms_millis;
    return fmt::format("start {} is past the end of the video ({})", format_hms_millis(start),
                       format_hms_millis(film.duration));
}

// ffmpeg cannot store the turn elsewhere, and the film would lie on its side.
std::optional<std::string> loses_turn(gate::PreparedCommand const& command, Film const& film) {
    constexpr std::string_view holding[] = {"mp4", "mov"};
    auto const options = gate::pair_output_options(command.output_options);
    bool const copies = reading::used_streams(options).video == reading::Use::Copied;
    if (film.rotation == 0 || !copies ||
        media::extensions::kind_of_extension(command.output) != media::MediaKind::Video ||
        std::ranges::count(holding, command.format.extension) > 0)
        return std::nullopt;
    return fmt::format(
        "this film is stored turned, and .{} cannot hold the turn: copy its picture into .mp4 or .mov "
        "only, or encode it anew",
        command.format.extension);
}

// One ffmpeg turns the picture to the left then, another to the right, and none adds to the turn that a phone has stored.
std::optional<std::string> turns_by_metadata(gate::PreparedCommand const& command) {
    for (auto const& option : gate::pair_output_options(command.output_options))
        if (option.name.starts_with("-metadata") && option.value && option.value->starts_with("rotate=") &&
            option.value->find_first_of("123456789") != std::string::npos)
            return "\"rotate\" as metadata doesn't turn a film reliably: encode it with -vf transpose=1, "
                   "which turns it to the right, or transpose=2, to the left";
    return std::nullopt;
}

// Who names the film behind another file has counted it as the second input, while it always is the first: "put the
// frog before this film" would put it behind. What only lies on the film, or sounds with it, is right all the same.
std::optional<std::string> counts_film_twice(gate::PreparedCommand const& command) {
    auto const options = gate::pair_output_options(command.output_options);
    auto const names_film = [&](gate::ExtraInput const& input) {
        auto const* const file = std::get_if<gate::InputFile>(&input.source);
        return file && file->path == command.input;
    };
    auto const again = std::ranges::find_if(command.extra_inputs, names_film);
    if (again == command.extra_inputs.end()) return std::nullopt;
    auto const number = static_cast<std::uint32_t>(again - command.extra_inputs.begin()) + 1;
    auto const streams = reading::made_streams(options);
    if (reading::reads_input(options, number) || streams.empty() || streams.front().from == "0")
        return std::nullopt;
    return "the loaded video is input 0 already: leave its own -i out, and number the streams anew";
}

// ffmpeg would only say that something "matches no streams", give the picture as a sound, or copy the film and leave its
// sound's filters out.
std::optional<std::string> misses_sound(gate::PreparedCommand const& command, Film const& film) {
    if (!film.video_codec || !film.audio_tracks.empty()) return std::nullopt;
    auto const options = gate::pair_output_options(command.output_options);
    auto inputs = reading::known_inputs(command);
    inputs.front().kinds.erase(Kind::Sound);
    for (auto const& option : options) {
        if (!reading::holds_complex_graph(option)) continue;
        // By its label, or from behind the last input, since no sound is left.
        auto const taken = ffmpeg::flow::follow(*option.value, inputs).taken;
        if (taken.contains({0, Kind::Sound}) || taken.contains({inputs.size(), Kind::Sound}))
            return "this film has no sound: leave [0:a] out, or take silence in its place, with "
                   "-f lavfi -t <seconds> -i anullsrc=r=48000:cl=stereo and its number";
    }
    bool const makes_sound = media::extensions::kind_of_extension(command.output) == media::MediaKind::Audio;
    bool const only_changes_sound = reading::used_streams(options).video == reading::Use::Copied &&
                                    std::ranges::any_of(options, [](auto const& option) {
                                        return reading::holds_filters_of(Kind::Sound, option);
                                    });
    if (command.extra_inputs.empty() && (makes_sound || only_changes_sound)) return "this film has no sound";
    return std::nullopt;
}

// Before or behind a film it would flash up for one moment, and ffmpeg never ends a fade into it.
std::optional<std::string> joins_still_picture(gate::PreparedCommand const& command) {
    auto const inputs = reading::known_inputs(command);
    for (auto const& option : gate::pair_output_options(command.output_options)) {
        if (!reading::holds_complex_graph(option)) continue;
        for (auto const& [filter, gets] : ffmpeg::flow::follow(*option.value, inputs).steps)
            if ((filter.name == "concat" || filter.name == "xfade") &&
                std::ranges::count(gets, ffmpeg::flow::Length(0), &ffmpeg::flow::Stream::end) > 0)
                return "a picture lasts for one moment only: write -loop 1 -t 3 before its -i, with the "
                       "seconds that it is to be seen";
    }
    return std::nullopt;
}

// Who wants a film to be faster means its sound, too, which would go on behind the picture.
std::optional<std::string> leaves_sound_behind(gate::PreparedCommand const& command, Film const& film) {
    if (film.duration.is_zero() || film.audio_tracks.empty() ||
        media::extensions::kind_of_extension(command.output) != media::MediaKind::Video)
        return std::nullopt;
    auto const options = gate::pair_output_options(command.output_options);
    auto const streams = reading::made_streams(options, reading::known_inputs(command, film.duration));
    auto const sound = std::ranges::find(streams, Kind::Sound, &ffmpeg::flow::Stream::kind);
    if (sound == streams.begin() || sound == streams.end() || sound->from != "0" || !sound->end ||
        !streams.front().end)
        return std::nullopt;
    constexpr double of_clocks = 0.9; // "setpts=PTS*24/25" brings a film back to its sound
    double const factor = *streams.front().end / *sound->end;
    bool is_faster = false; // and not shorter
    for (auto const& option : options) {
        if (!reading::holds_graph(option)) continue;
        for (auto const& [filter, gets] : ffmpeg::flow::follow(*option.value).steps) {
            if (filter.name == "atempo") return std::nullopt;
            auto const retiming = ffmpeg::retiming_of(filter);
            is_faster |= retiming && factor < of_clocks && std::abs(retiming->factor - factor) < 0.01 &&
                         gets.front().holds_film();
        }
    }
    if (!is_faster) return std::nullopt;
    return fmt::format(
        "only the picture gets faster: add -af atempo={:.4g} for its sound, atempo=1 to leave that "
        "as it is, or -an",
        1 / factor);
}

} // namespace

std::optional<std::string> refusal(gate::PreparedCommand const& command, Film const& film) {
    if (auto reason = starts_too_late(command, film)) return reason;
    if (auto reason = counts_film_twice(command)) return reason;
    if (auto reason = loses_turn(command, film)) return reason;
    if (auto reason = turns_by_metadata(command)) return reason;
    if (auto reason = joins_still_picture(command)) return reason;
    if (auto reason = misses_sound(command, film)) return reason;
    if (auto reason = leaves_sound_behind(command, film)) return reason;
    return ffmpeg::reversal_refusal(command, film, platform::memory_size());
}

} // namespace aiselkwin_core::jobs::fitting
