/*
 * Turns any subtitle error into one line of English for the user, choosing the wording by the
 * alternative that the variant holds and filling in the path, name or detail stored with it.
 */
#include "core/subtitles/document.h"

#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"

#include <fmt/format.h>

namespace aiselkwin_core::subtitles {

std::string text_of(SubtitleError const& error) {
    using path_parts::display;
    // No handler here takes an arbitrary type, so a new alternative in SubtitleError needs its
    // own. Each returns a std::string, even for the fixed WebVTT message.
    return match(
        error,
        [](UnknownFormat const& e) {
            return fmt::format("not a .srt, .vtt, .ass or .ssa file: {}", display(e.path));
        },
        [](UnknownTargetFormat const& e) {
            // Three names, though four extensions can be read: SSA is written as ASS.
            return fmt::format("unknown subtitle format {}: expected srt, vtt or ass", e.name);
        },
        [](UnknownEncoding const& e) { return "unknown text encoding " + e.name; },
        [](Undecodable const& e) { return "the subtitle file is not valid " + e.encoding; },
        [](MissingWebVttHeader const&) { return std::string("a WebVTT file must start with WEBVTT"); },
        [](InvalidAssFormat const& e) { return "unusable ASS Format line: " + e.line; },
        [](InvalidFrameRate const& e) {
            // Shows both rates, since either may be the bad one, as with 25 and 0.
            return fmt::format("frame rates must be positive: {} -> {}", numbers::to_text(e.from),
                               numbers::to_text(e.to));
        },
        [](OutputIsInput const& e) { return "the output is the input file itself: " + display(e.path); },
        [](OutputExists const& e) { return "the output already exists: " + display(e.path); },
        [](Io const& e) { return "subtitle file I/O failed: " + e.detail; });
}

} // namespace aiselkwin_core::subtitles
