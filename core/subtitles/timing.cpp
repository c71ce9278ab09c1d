/*
 * Moves the times of a whole document, by a fixed offset or by the ratio of two frame rates. shift
 * and change_frame_rate each hand move_times a function from an old time to a new one, and it
 * changes starts, ends and the times inside WebVTT text in place.
 */
#include "core/subtitles/timing.h"

#include "core/base/numbers.h"
#include "core/subtitles/formats.h"
#include "core/subtitles/readers.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace aiselkwin_core::subtitles::timing {

namespace {

template <class Move> std::string with_moved_times(std::string_view text, Move const& move) {
    std::string result;
    for (;;) {
        std::size_t const open = std::min(text.find('<'), text.size());
        result += text.substr(0, open);
        text.remove_prefix(open);
        if (text.empty()) return result;
        result += '<';
        text.remove_prefix(1);
        // The bound keeps a "<" without a ">" from costing a search through the rest of the text.
        constexpr std::size_t longest = 24;
        std::size_t const close = text.substr(0, longest).find('>');
        if (close == std::string_view::npos) continue;
        if (auto const time = formats::parse_timestamp(text.substr(0, close))) {
            formats::append_timestamp(result, move(*time), '.');
            // The ">" stays in the text and is copied in the next round.
            text.remove_prefix(close);
        }
    }
}

template <class Move> void move_times(SubtitleDocument& document, Move const& move) {
    for (auto& cue : document.cues) {
        cue.start_ms = move(cue.start_ms);
        cue.end_ms = move(cue.end_ms);
        if (document.format == SubtitleFormat::Vtt) cue.text = with_moved_times(cue.text, move);
    }
}

} // namespace

void shift(SubtitleDocument& document, std::int64_t offset_ms) {
    constexpr auto latest = std::numeric_limits<std::uint64_t>::max();
    // Negated after the cast, because -offset_ms would overflow for the smallest value.
    auto const size =
        offset_ms < 0 ? -static_cast<std::uint64_t>(offset_ms) : static_cast<std::uint64_t>(offset_ms);
    move_times(document, [&](std::uint64_t time) {
        // Times stop at either end of the range and do not wrap: 1500 moved by -2000 gives 0.
        return offset_ms < 0 ? time - std::min(time, size) : time + std::min(latest - time, size);
    });
}

std::expected<void, SubtitleError> change_frame_rate(SubtitleDocument& document, double from, double to) {
    auto const usable = [](double rate) { return std::isfinite(rate) && rate > 0; };
    if (!usable(from) || !usable(to)) return std::unexpected(InvalidFrameRate{from, to});
    // From 24 to 25 frames a second, 24000 ms become 24000 * 0.96 = 23040.
    double const factor = from / to;
    move_times(document, [&](std::uint64_t time) {
        return numbers::saturate<std::uint64_t>(std::round(static_cast<double>(time) * factor));
    });
    return {};
}

} // namespace aiselkwin_core::subtitles::timing
