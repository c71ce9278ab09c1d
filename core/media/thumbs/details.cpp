/*
 * Turns what a probe found out about a film into a small record, words it as one line for display,
 * and keeps it on disk as JSON. The writer puts an unknown text down as null and an unknown
 * duration as zero, and the reader takes both back as unknown. A failed write is merely logged,
 * and a file that cannot be read, parsed or fully understood gives no record at all.
 */
#include "core/media/thumbs/details.h"

#include "core/base/json.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/files.h"
#include "core/media/thumbs/private_file.h"

#include <fmt/ranges.h>
#include <fstream>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::media::thumbs {

namespace {

constexpr log::Logger logger{"aiselkwin_core::media::thumbs"};

OrderedJson stored(std::optional<std::string> const& text) {
    return text ? OrderedJson(*text) : OrderedJson();
}

// Absent and null are the same; anything else that is no text spoils the record.
bool read_text(Json const& record, char const* key, std::optional<std::string>& into) {
    // The value's pointer is looked at again below because a missing key, a null and, say, the
    // number 5 all leave `into` empty, and the number must fail.
    auto const* const value = json::member(record, key);
    into = json::as_text(value);
    return into || !value || value->is_null();
}

} // namespace

Details details_of(ffmpeg::probe::MediaInfo const& info) {
    return {.resolution = ffmpeg::probe::shown_resolution(info),
            .video_codec = info.video_codec,
            .duration = info.duration};
}

std::string details_summary(Details const& details) {
    std::vector<std::string> pieces;
    if (!details.duration.is_zero()) pieces.push_back(timecode::format_hms(details.duration.whole_seconds()));
    if (auto const& resolution = details.resolution) {
        // "640x480" becomes "640×480"; a text without an "x" is shown as it stands.
        auto const sides = text::split_once(*resolution, "x");
        pieces.push_back(sides ? fmt::format("{}×{}", sides->first, sides->second) : *resolution);
    }
    if (details.video_codec) pieces.push_back(*details.video_codec);
    return fmt::format("{}", fmt::join(pieces, " · "));
}

void write_details(std::filesystem::path const& path, Details const& details) {
    OrderedJson const record = {{"duration_ms", details.duration.milliseconds()},
                                {"resolution", stored(details.resolution)},
                                {"video_codec", stored(details.video_codec)}};
    // This comes before the stream is opened: truncating an existing file keeps its mode, whereas
    // a file that the stream created would get the system's default one.
    auto const begun = begin_private_file(path);
    std::ofstream file(path, std::ios::binary | std::ios::trunc);
    if (!begun || !(file << json::to_text(record)).flush())
        logger.debug("no details beside a picture: {}", std::generic_category().message(errno));
}

std::optional<Details> read_details(std::filesystem::path const& path) {
    auto const text = files::read_file(path);
    if (!text) return std::nullopt;
    auto const record = json::parse(*text);
    if (!record) return std::nullopt;
    // Zero passes, as it stands for an unknown duration; a missing number does not.
    auto const duration = json::as_unsigned(json::member(*record, "duration_ms"));
    Details details;
    if (!duration || !read_text(*record, "resolution", details.resolution) ||
        !read_text(*record, "video_codec", details.video_codec))
        return std::nullopt;
    details.duration = Duration::of_milliseconds(*duration);
    return details;
}

} // namespace aiselkwin_core::media::thumbs
