#include "core/ffmpeg/allow/refused_names.h"

#include <algorithm>

namespace aiselkwin_core::ffmpeg::allow {

namespace {

struct RefusedName {
    std::string_view name;
    std::string_view reason;
};

constexpr std::string_view two_passes = "two-pass encoding is not supported: encode in one pass with -crf";
constexpr std::string_view private_parameters =
    "an encoder's private parameter list is not accepted: use -crf, -preset, -tune, -profile, -g or -bf";
constexpr std::string_view attachments = "attachments are not supported";
constexpr std::string_view open_with_i = "open the file with -i instead";
constexpr std::string_view generator =
    "open it as an input: -f lavfi -i color=c=black:s=1280x720:d=2, or "
    "anullsrc=r=48000:cl=stereo:d=2, and take it by its number, as [1:v] or [1:a]";

constexpr RefusedName table[] = {
    {"-pass", two_passes},
    {"-passlogfile", two_passes},
    {"-x264-params", private_parameters},
    {"-x265-params", private_parameters},
    {"-x264opts", private_parameters},
    {"-svtav1-params", private_parameters},
    {"-aom-params", private_parameters},
    {"-segment_format", "the program sets the format of each part from the output's extension"},
    {"-pattern_type", "an extra input is one file, never a pattern"},
    {"-protocol_whitelist", "the program sets the protocols an input may use"},
    {"-format_whitelist", "the program sets the formats an input may use"},
    {"-hwaccel", "hardware decoding is not supported: the loaded video takes one input option, -ss <time>, "
                 "before its -i"},
    {"-safe", "concat lists are not supported: open each file with its own -i"},
    {"txt", "text lists are not supported as an output or an input"},
    {"-attach", attachments},
    {"-dump_attachment", attachments},
    {"movie", open_with_i},
    {"amovie", open_with_i},
    {"color", generator},
    {"anullsrc", generator},
    {"hstack", "widen the one picture with pad=iw*2:ih, then lay the other over it with overlay=W/2:0"},
    {"vstack", "heighten the one picture with pad=iw:ih*2, then lay the other over it with overlay=0:H/2"},
    {"aselect", "cut sound with atrim=start=10:end=14,asetpts=PTS-STARTPTS and join it with concat"},
    {"colorchannelmixer",
     "for a half transparent picture write -loop 1 -t 2 before its -i, and for its filters "
     "format=rgba,fade=t=out:st=0:d=2:alpha=1,trim=start=1:end=1.04,setpts=PTS-STARTPTS"},
    {"m3u8", "HLS is not supported: write one .mp4, or parts named part_%03d.mp4"},
    {"mpd", "DASH is not supported: write one .mp4, or parts named part_%03d.mp4"},
};

} // namespace

std::optional<std::string_view> refusal_reason(std::string_view name) {
    auto const* const row = std::ranges::find(table, name, &RefusedName::name);
    if (row == std::end(table)) return std::nullopt;
    return row->reason;
}

} // namespace aiselkwin_core::ffmpeg::allow
