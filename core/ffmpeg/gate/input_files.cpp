/*
 * Brings a written file name to a path in two steps: input_name takes the protocol away, then
 * resolve_input places the name in the video's folder or finds it to be the video.
 * names_loaded_video runs both and asks only whether the video came out.
 */
#include "core/ffmpeg/gate/input_files.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/gate.h"
#include "core/safety.h"

#include <algorithm>

namespace aiselkwin_core::ffmpeg::gate {

namespace {

// The protocol in front of a ':', as ffmpeg finds it. A single letter is a drive.
std::string_view scheme_of(std::string_view text) {
    auto const end = std::ranges::find_if_not(text, [](char c) {
        return text::is_ascii_letter(c) || text::is_ascii_digit(c) || c == '+' || c == '-' || c == '.';
    });
    auto const length = static_cast<std::size_t>(end - text.begin());
    // The length is tested before text[0] is read, which also keeps empty text out. "C:" has
    // length 1 and is no scheme.
    bool const is_scheme = length >= 2 && text::is_ascii_letter(text[0]) && end != text.end() && *end == ':';
    return is_scheme ? text.substr(0, length) : "";
}

} // namespace

std::expected<std::string, Refusal> strip_file_scheme(std::string_view text) {
    // Repeats, so that "file:file:a.mp4" ends as "a.mp4" and a protocol behind "file:" is still
    // seen.
    while (!text.starts_with('/')) { // a folder may be called "Tom, Dick: Harry"
        // "subfile,,start,0,,:name" hands options to a protocol.
        auto const colon = text.find(':');
        auto const comma = text.find(',');
        // A missing comma is npos, the largest value, and so never lies before the colon.
        if (colon != std::string_view::npos && comma < colon)
            return refuse(protocol_refusal(text.substr(0, comma)));
        auto const scheme = scheme_of(text);
        if (scheme.empty()) break;
        if (text::ascii_lower(scheme) != "file") return refuse(protocol_refusal(scheme));
        text.remove_prefix(scheme.size() + 1);
        if (text.starts_with("//")) text.remove_prefix(2);
    }
    return std::string(text);
}

std::expected<std::string, Refusal> input_name(std::filesystem::path const& video, std::string_view text) {
    auto name = strip_file_scheme(text);
    if (name) return name;
    std::error_code error;
    // The disk is asked only after a refusal. If no such file exists, that refusal stands.
    auto const literal = path_parts::parent(video).value_or("") / std::filesystem::path(text);
    if (std::filesystem::exists(literal, error)) return std::string(text);
    return name;
}

std::expected<std::filesystem::path, Refusal>
resolve_input(std::filesystem::path const& video, std::string const& name, std::string_view named_by) {
    auto const outside = [&] { return refuse(OutsideFolders{std::string(named_by)}); };
    auto const parts = text::split(name, '/');
    // Only a whole part counts: "a/../b" is refused, "a..b" is not.
    if (std::ranges::find(parts, "..") != parts.end()) return outside();
    auto path = safety::resolve_in_folder(video, name, safety::Folders::OfTheVideo);
    if (path) return *path;
    // The folder check reports the loaded video as a refusal of its own, which here is a success.
    if (path.error() == safety::PathRefusal::LoadedVideo) return video;
    return outside();
}

bool names_loaded_video(std::filesystem::path const& video, std::string_view text) {
    auto const name = input_name(video, text);
    if (!name) return false;
    auto const path = resolve_input(video, *name, "-i");
    return path && path_parts::same(*path, video);
}

} // namespace aiselkwin_core::ffmpeg::gate
