/*
 * Settles which sound a command uses and what happens where that sound has gaps or ends early.
 * Each rule reads the command as written, returns untouched unless its case applies, and otherwise
 * adds one filter or a pair of "-map" options.
 */
#include "core/base/extensions.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>

namespace aiselkwin_core::jobs::fitting {

namespace {

namespace reading = ffmpeg::reading;
using media::extensions::kind_of_extension;

// The further input, where there is only one and it holds nothing but sound.
bool adds_song(Command const& command) {
    auto const& inputs = command.inputs;
    // The count comes first: with no further input, back() would be called on an empty list.
    return std::ranges::count(inputs, "-i") == 1 &&
           kind_of_extension(inputs.back()) == media::MediaKind::Audio;
}

bool may_be_endless(std::vector<std::string> const& inputs) {
    // Matched as whole arguments, so "lavfi" is found as the value behind "-f".
    constexpr std::string_view signs[] = {"-loop", "-stream_loop", "lavfi"};
    return std::ranges::find_first_of(inputs, signs) != inputs.end();
}

} // namespace

void keep_moments_without_sound(Command& command, Film const& film) {
    constexpr std::string_view counting[] = {"loudnorm", "atempo", "adelay", "areverse"};
    auto const options = command.written();
    auto const filters = names_of_filters(options);
    if (film.audio_tracks.empty() || std::ranges::any_of(options, reading::holds_complex_graph) ||
        std::ranges::find_first_of(filters, counting) == filters.end())
        return;
    // It fills gaps with silence, and has to stand before the filters that count samples.
    command.add_filters(Stream::Sound, Place::First, "aresample=async=1");
}

void take_added_song(Command& command, Film const& film) {
    auto const options = command.written();
    bool const chooses = std::ranges::any_of(options, [](auto const& option) {
        return option.name == "-map" || option.name == "-an" || reading::holds_complex_graph(option);
    });
    if (chooses || film.audio_tracks.empty() || !command.makes_film() || !adds_song(command)) return;
    // "V" passes over cover pictures, and "?" lets a film without a picture through.
    command.options.insert(command.options.begin(), {{"-map", "0:V:0?"}, {"-map", "1:a:0"}});
}

void outlast_song(Command& command, Film const& film) {
    auto const options = command.written();
    bool const picture_ends =
        command.makes_film() && film.video_codec && reading::taken_streams(options).video;
    bool const is_cut_off = std::ranges::count(options, "-shortest", &ffmpeg::gate::WrittenOption::name) > 0;
    if (!is_cut_off || command.inputs.empty() || !picture_ends || may_be_endless(command.inputs) ||
        reading::copied_streams(options).audio || std::ranges::any_of(options, reading::holds_complex_graph))
        return;
    // "apad" adds silence without end, so only "-shortest" and a picture that ends bring the
    // command to its close.
    command.add_filters(Stream::Sound, Place::Last, "apad");
}

} // namespace aiselkwin_core::jobs::fitting
