#include "core/jobs/fitting.h"

#include "core/base/extensions.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/reversal.h"
#include "core/jobs/fitting/rules.h"
#include "core/platform/memory.h"

#include <algorithm>
#include <fmt/format.h>

namespace aiselkwin_core::jobs::fitting {

namespace {

// In this order: where the film is sought comes first, since it settles which times the filters see.
void apply_rules(Command& command, Film const& film) {
    begin_at_key_frame(command, film);
    hide_lead_in(command, film);
    settle_clock(command, film);
    keep_moments_without_sound(command, film);
    take_added_song(command, film);
    outlast_song(command, film);
    make_playable(command, film);
    burn_in_once(command, film);
    begin_with_standing_picture(command, film);
    mend_picture(command, film);
    keep_beside_sound(command, film);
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
    bool const copies =
        ffmpeg::reading::taken_streams(options).video && ffmpeg::reading::copied_streams(options).video;
    if (film.rotation == 0 || !copies ||
        media::extensions::kind_of_extension(command.output) != media::MediaKind::Video ||
        std::ranges::count(holding, command.format.extension) > 0)
        return std::nullopt;
    return fmt::format(
        "this film is stored turned, and .{} cannot hold the turn: copy its picture into .mp4 or .mov "
        "only, or encode it anew",
        command.format.extension);
}

} // namespace

ProposedCommand fitted(ProposedCommand proposed, Film const& film, std::filesystem::path const& written_for) {
    auto command = take_apart(proposed, written_for);
    if (!command) return proposed;
    apply_rules(*command, film);
    write(*command, film.path, proposed);
    return proposed;
}

std::optional<std::string> refusal(ffmpeg::gate::PreparedCommand const& command, Film const& film) {
    if (auto reason = starts_too_late(command, film)) return reason;
    if (auto reason = loses_turn(command, film)) return reason;
    return ffmpeg::reversal_refusal(command, film, platform::memory_size());
}

} // namespace aiselkwin_core::jobs::fitting
