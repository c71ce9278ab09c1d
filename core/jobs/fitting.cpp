#include "core/jobs/fitting.h"

#include "core/base/timecode.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/reversal.h"
#include "core/jobs/fitting/rules.h"
#include "core/platform/memory.h"

#include <fmt/format.h>

namespace aiselkwin_core::jobs::fitting {

namespace {

// In this order: where the film is sought comes first, since it settles which times the filters see.
constexpr void (*rules[])(Command&, Film const&) = {begin_at_key_frame, settle_clock, make_playable};

// ffmpeg would end well and leave a file without a picture.
std::optional<std::string> starts_too_late(ffmpeg::gate::PreparedCommand const& command, Film const& film) {
    auto const start = ffmpeg::reading::stretch(command).start;
    if (film.duration.is_zero() || start < film.duration) return std::nullopt;
    using media::timecode::format_hms_millis;
    return fmt::format("start {} is past the end of the video ({})", format_hms_millis(start),
                       format_hms_millis(film.duration));
}

} // namespace

ProposedCommand fitted(ProposedCommand proposed, Film const& film, std::filesystem::path const& written_for) {
    auto command = take_apart(proposed, written_for);
    if (!command) return proposed;
    for (auto const rule : rules)
        rule(*command, film);
    write(*command, film.path, proposed);
    return proposed;
}

std::optional<std::string> refusal(ffmpeg::gate::PreparedCommand const& command, Film const& film) {
    if (auto reason = starts_too_late(command, film)) return reason;
    return ffmpeg::reversal_refusal(command, film, platform::memory_size());
}

} // namespace aiselkwin_core::jobs::fitting
