/*
 * Takes a command text apart, drops or narrows the codec options that copy the picture, joins the
 * rest again, and names the new result after the old one.
 */
#include "app/session/cards/reencode.h"

#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/run/arguments.h"

#include <algorithm>
#include <fmt/format.h>
#include <vector>

namespace AiSelkwin::session {

namespace {

using Arguments = std::vector<std::string>;

// "-c copy" copies everything: all but the picture still is.
Arguments without_copied_picture(Arguments const& arguments) {
    Arguments changed;
    for (std::size_t at = 0; at < arguments.size(); ++at) {
        std::string_view const option = arguments[at];
        bool const copies_picture = core::ffmpeg::reading::is_video_codec_option(option) &&
                                    at + 1 < arguments.size() && arguments[at + 1] == "copy";
        if (!copies_picture) {
            changed.push_back(arguments[at]);
            continue;
        }
        // The bare option also spoke for sound, subtitles and data, so each is named again: "-c
        // copy" becomes "-c:a copy -c:s copy -c:d copy". An option for the picture alone goes
        // without a substitute, which leaves the encoder to ffmpeg.
        if (option == "-c" || option == "-codec")
            changed.insert(changed.end(), {"-c:a", "copy", "-c:s", "copy", "-c:d", "copy"});
        // Passes over the "copy" too, or ffmpeg would take it for a file name.
        ++at;
    }
    return changed;
}

} // namespace

std::optional<std::string> reencoding_arguments(std::string_view text) {
    using core::ffmpeg::reading::copies_video;
    using core::ffmpeg::run::split_arguments;
    auto const arguments = split_arguments(text);
    if (!arguments || !copies_video(*arguments)) return std::nullopt;
    // A tag belongs to the codec that it was written for.
    if (std::ranges::any_of(*arguments,
                            [](auto const& a) { return a == "-vtag" || a.starts_with("-tag:v"); }))
        return std::nullopt;
    auto const changed = without_copied_picture(*arguments);
    // A picture still copied here was asked for in a way that the loop above does not catch.
    if (copies_video(changed)) return std::nullopt;
    return core::ffmpeg::run::join_arguments(changed);
}

std::string reencoded_name(std::string_view name) {
    auto const dot = name.rfind('.');
    // Without a real extension the ending goes last: ".clip" becomes ".clip-reencoded".
    if (dot == std::string_view::npos || dot == 0 || dot + 1 == name.size())
        return std::string(name) + "-reencoded";
    return fmt::format("{}-reencoded.{}", name.substr(0, dot), name.substr(dot + 1));
}

} // namespace AiSelkwin::session
