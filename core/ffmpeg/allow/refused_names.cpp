/*
 * Answers a refused name with advice that a model can act on, mostly what to write instead.
 * Options keep their dash and extensions and filters stand bare, which keeps the kinds apart in
 * the one table. refusal_reason only explains: the lists of what is accepted are kept elsewhere,
 * and a name without a row simply has no special advice.
 */
#include "core/ffmpeg/allow/refused_names.h"

#include <algorithm>

namespace aiselkwin_core::ffmpeg::allow {

namespace {

// Both views point at string literals, so a reason can be handed out without copying it.
struct RefusedName {
    std::string_view name;
    std::string_view reason;
};

// Reasons that serve several names are constants, so that related names get the same words.
constexpr std::string_view two_passes = "two-pass encoding is not supported: encode in one pass with -crf";
constexpr std::string_view private_parameters =
    "an encoder's private parameter list is not accepted: use -crf, -preset, -tune, -profile, -g or -bf";
constexpr std::string_view attachments = "attachments are not supported";
constexpr std::string_view open_with_i = "open the file with -i instead";
// Neighbouring literals join into one text, so each piece but the last has to end with its own
// space.
constexpr std::string_view generator =
    "open it as an input: -f lavfi -i color=c=black:s=1280x720:d=2, in the film's size, or "
    "anullsrc=r=48000:cl=stereo:d=2, and take it by its number, as [1:v] or [1:a]";
constexpr std::string_view colours =
    "eq=gamma_r=1.1:gamma_b=0.9 makes colours warmer, eq=contrast=1.2 strengthens them";
constexpr std::string_view pitch = "a sound's pitch can't be changed, only its speed, with atempo";
constexpr std::string_view fewer_pictures = "fps=5 leaves five pictures a second";

// Some reasons hold text such as "part_%03d.mp4", so they have to be passed on as plain text and
// never used as a format string.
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
    {"-ab", "write -b:a"},
    {"-vb", "write -b:v"},
    {"-aq", "write -q:a"},
    {"-vtag", "write -tag:v"},
    {"-async", "write -af aresample=async=1"},
    {"-hwaccel", "hardware decoding is not supported: the loaded video takes one input option, -ss <time>, "
                 "before its -i"},
    {"-safe", "concat lists are not supported: open each file with its own -i"},
    {"txt", "text lists are not supported as an output or an input"},
    {"-ignore_loop", "to repeat an animated picture write -stream_loop -1 before its -i"},
    {"-attach", attachments},
    {"-dump_attachment", attachments},
    {"movie", open_with_i},
    {"amovie", open_with_i},
    {"color", generator},
    {"anullsrc", generator},
    {"hstack", "widen the one picture with pad=iw*2:ih, then lay the other over it with overlay=W/2:0"},
    {"vstack", "heighten the one picture with pad=iw:ih*2, then lay the other over it with overlay=0:H/2"},
    {"aselect", "cut sound with atrim=start=10:end=14,asetpts=PTS-STARTPTS and join it with concat"},
    {"aloop", "to repeat a song write -stream_loop -1 before its -i, and -shortest behind it"},
    {"colorchannelmixer", "sepia is hue=s=0,eq=gamma_r=1.3:gamma_b=0.7, half transparent is "
                          "format=rgba,setpts=PTS+50000/TB,fade=out:d=100000:alpha=1,setpts=PTS-50000/TB"},
    {"rubberband", pitch},
    {"asetrate", pitch},
    {"sine", "no tone can be made, but volume=0:enable='between(t,2,4)' silences a word"},
    {"sidechaincompress", "volume=0.3:enable='between(t,2,4)' makes music quieter while somebody talks"},
    {"curves", colours},
    {"colorbalance", colours},
    {"colortemperature", colours},
    {"zoompan", "zoom in slowly with "
                "split[a][b];[b]scale=iw*(1+t/50):-2:eval=frame[c];[a][c]overlay=(W-w)/2:(H-h)/2"},
    {"mpdecimate", fewer_pictures},
    {"framestep", fewer_pictures},
    {"m3u8", "HLS is not supported: write one .mp4, or parts named part_%03d.mp4"},
    {"mpd", "DASH is not supported: write one .mp4, or parts named part_%03d.mp4"},
};

} // namespace

// The whole name has to match, including case and dash: "-pass" is found, "pass" and "-pass:v" are
// not. A result does not prove that a name is refused everywhere: "color" has a row, yet its
// advice shows how to use it as an input. An empty result is no permission either: "-y" has no row
// here, though the options table refuses it.
std::optional<std::string_view> refusal_reason(std::string_view name) {
    auto const* const row = std::ranges::find(table, name, &RefusedName::name);
    if (row == std::end(table)) return std::nullopt;
    return row->reason;
}

} // namespace aiselkwin_core::ffmpeg::allow
