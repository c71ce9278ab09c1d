#include "core/jobs/fitting.h"

#include "core/base/extensions.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/picture_filters.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/reversal.h"
#include "core/ffmpeg/seeking.h"
#include "core/jobs/fitting/rules.h"
#include "core/platform/memory.h"

#include <algorithm>
#include <fmt/format.h>

namespace aiselkwin_core::jobs::fitting {

namespace {

// In this order: where the film is sought settles which times the filters see, and what they are given.
void apply_rules(Command& command, Film const& film) {
    show_texts_as_written(command, film);
    take_part_from_picture(command);
    begin_at_once(command);
    settle_part(command, film);
    open_for_each_turn(command, film);
    hide_lead_in(command, film);
    leave_cover_out(command, film);
    expect_no_sound(command, film);
    leave_picture_out(command, film);
    take_added_song(command, film);
    make_playable(command, film);
    keep_sides_even(command, film);
    write_ratios(command, film);
    burn_in_once(command, film);
    end_as_asked(command, film);
    clean_picture(command, film);
    clean_sound(command, film);
    clean_added_sound(command, film);
    keep_form_of_sound(command, film);
    keep_rate(command, film);
    mix_to_the_end(command, film);
    bring_picture_to_mix(command, film);
}

// For one moment of it.
Film with_standing_picture(Film film) {
    constexpr double usual = 25;
    film.uneven_rate = film.frame_rate.value_or(usual);
    film.frame_rate.reset();
    return film;
}

// Passages that the program itself has joined.
ProposedCommand joined_in_time(ProposedCommand proposed, Film const& film,
                               std::filesystem::path const& ffmpeg, CancelToken const& cancel) {
    namespace assemble = ffmpeg::assemble;
    std::vector<Duration> leads;
    bool stands = false;
    for (auto const& passage : proposed.kept) {
        auto const sight = ffmpeg::look_at(ffmpeg, film, passage.start, cancel);
        leads.push_back(sight.lead);
        stands |= sight.stands;
    }
    if (!stands) return proposed;
    auto const seen = ffmpeg::has_standing_pictures(film) ? film : with_standing_picture(film);
    auto reel = assemble::reel_of(proposed.kept, seen, leads);
    auto arguments = assemble::segments_command(proposed.kept, reel, seen, proposed.output);
    if (!arguments) return proposed;
    proposed.action.arguments = *std::move(arguments);
    proposed.reel = std::move(reel);
    return proposed;
}

// ffmpeg would end well and leave a file without a picture.
std::optional<std::string> starts_too_late(ffmpeg::gate::PreparedCommand const& command, Film const& film) {
    auto const start = ffmpeg::reading::stretch(command).start;
    if (film.duration.is_zero() || start < film.duration) return std::nullopt;
    using media::timecode::format_hms_millis;
    return fmt::format("start {} is past the end of the video ({})", format_hms_millis(start),
                       format_hms_millis(film.duration));
}

// ffmpeg cannot store the turn elsewhere, and the film would lie on its side.
std::optional<std::string> loses_turn(ffmpeg::gate::PreparedCommand const& command, Film const& film) {
    constexpr std::string_view holding[] = {"mp4", "mov"};
    auto const options = ffmpeg::gate::pair_output_options(command.output_options);
    bool const copies = ffmpeg::reading::used_streams(options).video == ffmpeg::reading::Use::Copied;
    if (film.rotation == 0 || !copies ||
        media::extensions::kind_of_extension(command.output) != media::MediaKind::Video ||
        std::ranges::count(holding, command.format.extension) > 0)
        return std::nullopt;
    return fmt::format(
        "this film is stored turned, and .{} cannot hold the turn: copy its picture into .mp4 or .mov "
        "only, or encode it anew",
        command.format.extension);
}

// Who names the film behind another file has counted it as the second input, while it always is the first: "put the
// frog before this film" would put it behind. What only lies on the film, or sounds with it, is right all the same.
std::optional<std::string> counts_film_twice(ffmpeg::gate::PreparedCommand const& command) {
    namespace reading = ffmpeg::reading;
    auto const options = ffmpeg::gate::pair_output_options(command.output_options);
    auto const names_film = [&](ffmpeg::gate::ExtraInput const& input) {
        auto const* const file = std::get_if<ffmpeg::gate::InputFile>(&input.source);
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

// ffmpeg would only say that something "matches no streams".
std::optional<std::string> misses_sound(ffmpeg::gate::PreparedCommand const& command, Film const& film) {
    if (!film.video_codec || !film.audio_tracks.empty()) return std::nullopt;
    for (auto const& option : ffmpeg::gate::pair_output_options(command.output_options)) {
        if (!ffmpeg::reading::holds_complex_graph(option)) continue;
        for (auto const& filter : ffmpeg::graph::parse_filtergraph(*option.value))
            for (auto const& label : filter.input_labels)
                if (label.starts_with("0:a"))
                    return "this film has no sound: leave [0:a] out, or take silence in its place, with "
                           "-f lavfi -t <seconds> -i anullsrc=r=48000:cl=stereo and its number";
    }
    return std::nullopt;
}

// Before or behind a film it would flash up for one moment, and ffmpeg never ends a fade into it.
std::optional<std::string> joins_still_picture(ffmpeg::gate::PreparedCommand const& command) {
    auto const lengths = ffmpeg::reading::lengths(command);
    for (auto const& option : ffmpeg::gate::pair_output_options(command.output_options)) {
        if (!ffmpeg::reading::holds_complex_graph(option)) continue;
        for (auto const& [filter, gets] : ffmpeg::flow::follow(*option.value, lengths).steps)
            if ((filter.name == "concat" || filter.name == "xfade") &&
                std::ranges::count(gets, ffmpeg::flow::Length(0), &ffmpeg::flow::Stream::end) > 0)
                return "a picture lasts for one moment only: write -loop 1 -t 3 before its -i, with the "
                       "seconds that it "
                       "is to be seen";
    }
    return std::nullopt;
}

} // namespace

ProposedCommand fitted(ProposedCommand proposed, Film const& film, std::filesystem::path const& written_for) {
    auto command = take_apart(proposed, written_for);
    if (!command) return proposed;
    apply_rules(*command, film);
    write(*command, film.path, proposed);
    return proposed;
}

ProposedCommand begun_in_time(ProposedCommand proposed, Film const& film, std::filesystem::path const& ffmpeg,
                              CancelToken const& cancel) {
    if (proposed.reel) return joined_in_time(std::move(proposed), film, ffmpeg, cancel);
    auto const command =
        proposed.action.batch.empty() ? take_apart(proposed, film.path) : std::optional<Command>();
    auto const start = command ? command->stretch().start : Duration();
    if (start.is_zero() || !film.video_codec || command->copies_picture()) return proposed;
    auto const sight = ffmpeg::look_at(ffmpeg, film, start, cancel);
    if (sight.stands && !proposed.standing)
        proposed = fitted(std::move(proposed), with_standing_picture(film));
    if (proposed.standing) proposed.standing = sight.lead;
    return proposed;
}

std::optional<std::string> refusal(ffmpeg::gate::PreparedCommand const& command, Film const& film) {
    if (auto reason = starts_too_late(command, film)) return reason;
    if (auto reason = counts_film_twice(command)) return reason;
    if (auto reason = loses_turn(command, film)) return reason;
    if (auto reason = joins_still_picture(command)) return reason;
    if (auto reason = misses_sound(command, film)) return reason;
    return ffmpeg::reversal_refusal(command, film, platform::memory_size());
}

} // namespace aiselkwin_core::jobs::fitting
