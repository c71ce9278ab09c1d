/*
 * Decides which command-line options are known, what form of value each takes and on which side of
 * the inputs it may stand. A row is identified by its name and place together, so "-loop" is a
 * Bool before an input and an Integer behind the last one. lookup cuts a written option at its
 * first colon, finds the row for the asked place and accepts what follows the colon only where the
 * row allows stream specifiers. takes_value then tells whether the next word of the command
 * belongs to the option. The table never changes, so pointers and spans into it stay valid.
 */
#include "core/ffmpeg/allow/options.h"

#include <algorithm>

namespace aiselkwin_core::ffmpeg::allow::options {

namespace {

using gate::Flags;
using gate::Form;
using gate::Integer;
using gate::OneOf;

// One more than the largest signed 32-bit number, which is why the constant has a 64-bit type.
constexpr std::int64_t two_to_31 = 2147483648;
// An input's "-f" takes this one value. The row for Anywhere takes an arbitrary word instead, so
// the place given to lookup decides which of the two rules applies to a "-f".
constexpr std::string_view lavfi_only[] = {"lavfi"};
// Used as Flags, not as OneOf, since a stream may carry several dispositions. The "0" is listed
// with the names because ffmpeg uses it to clear them.
constexpr std::string_view dispositions[] = {"0",
                                             "default",
                                             "dub",
                                             "original",
                                             "comment",
                                             "lyrics",
                                             "karaoke",
                                             "forced",
                                             "hearing_impaired",
                                             "visual_impaired",
                                             "clean_effects",
                                             "attached_pic",
                                             "captions",
                                             "descriptions",
                                             "dependent",
                                             "metadata",
                                             "still_image"};
// Shared by "-fps_mode" and "-vsync", so a change here reaches both. The numbers are ffmpeg's
// other spelling of the first four names, with "-1" for auto and "2" for vfr; "drop" has no
// number.
constexpr std::string_view frame_timing[] = {"auto", "passthrough", "cfr", "vfr", "drop",
                                             "-1",   "0",           "1",   "2"};
// Five names, then the five numbers for them in the same order: "very" is "2" and "experimental"
// is "-2". Both spellings have to be listed, since the values are compared as text.
constexpr std::string_view strictness[] = {"very", "strict", "normal", "unofficial", "experimental",
                                           "2",    "1",      "0",      "-1",         "-2"};
// Settings for the mp4 family of muxers. "-movflags" has no stream specifier, because it belongs
// to the whole output file.
constexpr std::string_view mov_flags[] = {"faststart", "frag_keyframe", "empty_moov", "default_base_moof"};
// Names and numbers for one choice again, but in a different order: "auto" is "-1", "disabled" is
// "0", "make_non_negative" is "1" and "make_zero" is "2".
constexpr std::string_view timestamp_shifts[] = {
    "auto", "make_non_negative", "make_zero", "disabled", "-1", "0", "1", "2"};
// Offered for the output only: "-fflags" has no row for Input, so lookup finds nothing when it is
// asked for that place.
constexpr std::string_view format_flags[] = {"genpts", "igndts", "discardcorrupt", "bitexact"};

// The order decides which of two equally near names a refusal suggests.
constexpr OptionSpec table[] = {
    {"-n", Form::NoValue, false, OptionPlace::Anywhere},
    {"-hide_banner", Form::NoValue, false, OptionPlace::Anywhere},
    {"-nostdin", Form::NoValue, false, OptionPlace::Anywhere},
    {"-nostats", Form::NoValue, false, OptionPlace::Anywhere},
    {"-loglevel", Form::Word, false, OptionPlace::Anywhere},
    {"-v", Form::Word, false, OptionPlace::Anywhere},
    {"-f", Form::Word, false, OptionPlace::Anywhere},
    {"-y", Form::NoValue, false, OptionPlace::Refused},
    {"-ss", Form::Time, false, OptionPlace::Input},
    {"-t", Form::Time, false, OptionPlace::Input},
    {"-to", Form::Time, false, OptionPlace::Input},
    {"-sseof", Form::Time, false, OptionPlace::Input},
    {"-itsoffset", Form::Time, false, OptionPlace::Input},
    {"-stream_loop", Integer{-1, two_to_31}, false, OptionPlace::Input},
    {"-loop", Form::Bool, false, OptionPlace::Input},
    {"-framerate", Form::FrameRate, false, OptionPlace::Input},
    {"-r", Form::FrameRate, false, OptionPlace::Input},
    {"-sub_charenc", Form::Word, false, OptionPlace::Input},
    {"-fix_sub_duration", Form::NoValue, false, OptionPlace::Input},
    {"-f", OneOf{lavfi_only}, false, OptionPlace::Input},
    {"-i", Form::InputFile, false, OptionPlace::Input},
    {"-ss", Form::Time, false, OptionPlace::Output},
    {"-to", Form::Time, false, OptionPlace::Output},
    {"-t", Form::Time, false, OptionPlace::Output},
    {"-fs", Form::Bitrate, false, OptionPlace::Output},
    {"-shortest", Form::NoValue, false, OptionPlace::Output},
    {"-copyts", Form::NoValue, false, OptionPlace::Output},
    {"-start_at_zero", Form::NoValue, false, OptionPlace::Output},
    {"-frames", Integer{0, two_to_31}, true, OptionPlace::Output},
    {"-vframes", Integer{0, two_to_31}, false, OptionPlace::Output},
    {"-map", Form::StreamMap, false, OptionPlace::Output},
    {"-map_metadata", Form::FileIndex, true, OptionPlace::Output},
    {"-map_chapters", Integer{-1, 255}, false, OptionPlace::Output},
    {"-vn", Form::NoValue, false, OptionPlace::Output},
    {"-an", Form::NoValue, false, OptionPlace::Output},
    {"-sn", Form::NoValue, false, OptionPlace::Output},
    {"-dn", Form::NoValue, false, OptionPlace::Output},
    {"-ignore_unknown", Form::NoValue, false, OptionPlace::Output},
    {"-disposition", Flags{dispositions}, true, OptionPlace::Output},
    {"-metadata", Form::KeyValue, true, OptionPlace::Output},
    {"-c", Form::Codec, true, OptionPlace::Output},
    {"-codec", Form::Codec, true, OptionPlace::Output},
    {"-vcodec", Form::Codec, false, OptionPlace::Output},
    {"-acodec", Form::Codec, false, OptionPlace::Output},
    {"-scodec", Form::Codec, false, OptionPlace::Output},
    {"-b", Form::Bitrate, true, OptionPlace::Output},
    {"-maxrate", Form::Bitrate, true, OptionPlace::Output},
    {"-minrate", Form::Bitrate, true, OptionPlace::Output},
    {"-bufsize", Form::Bitrate, true, OptionPlace::Output},
    {"-crf", Form::Number, true, OptionPlace::Output},
    {"-qp", Form::Number, true, OptionPlace::Output},
    {"-cq", Form::Number, true, OptionPlace::Output},
    {"-global_quality", Form::Number, true, OptionPlace::Output},
    {"-q", Form::Number, true, OptionPlace::Output},
    {"-qscale", Form::Number, true, OptionPlace::Output},
    {"-preset", Form::Word, true, OptionPlace::Output},
    {"-tune", Form::Word, true, OptionPlace::Output},
    {"-profile", Form::Word, true, OptionPlace::Output},
    {"-level", Form::Word, true, OptionPlace::Output},
    {"-rc", Form::Word, true, OptionPlace::Output},
    {"-deadline", Form::Word, true, OptionPlace::Output},
    {"-quality", Form::Word, true, OptionPlace::Output},
    {"-vbr", Form::Word, true, OptionPlace::Output},
    {"-application", Form::Word, true, OptionPlace::Output},
    {"-pix_fmt", Form::Word, true, OptionPlace::Output},
    {"-sample_fmt", Form::Word, true, OptionPlace::Output},
    {"-ch_layout", Form::Word, true, OptionPlace::Output},
    {"-channel_layout", Form::Word, true, OptionPlace::Output},
    {"-color_primaries", Form::Word, true, OptionPlace::Output},
    {"-color_trc", Form::Word, true, OptionPlace::Output},
    {"-colorspace", Form::Word, true, OptionPlace::Output},
    {"-color_range", Form::Word, true, OptionPlace::Output},
    {"-tag", Form::Word, true, OptionPlace::Output},
    {"-g", Integer{0, two_to_31}, true, OptionPlace::Output},
    {"-keyint_min", Integer{0, two_to_31}, true, OptionPlace::Output},
    {"-bf", Integer{-1, 16}, true, OptionPlace::Output},
    {"-refs", Integer{0, 16}, true, OptionPlace::Output},
    {"-threads", Integer{0, 256}, true, OptionPlace::Output},
    {"-cpu-used", Integer{-16, 16}, true, OptionPlace::Output},
    {"-compression_level", Integer{-1, 12}, true, OptionPlace::Output},
    {"-cutoff", Integer{0, 192000}, true, OptionPlace::Output},
    {"-ar", Integer{1, 768000}, true, OptionPlace::Output},
    {"-ac", Integer{1, 64}, true, OptionPlace::Output},
    {"-max_muxing_queue_size", Integer{1, two_to_31}, true, OptionPlace::Output},
    {"-row-mt", Form::Bool, true, OptionPlace::Output},
    {"-lossless", Form::Bool, true, OptionPlace::Output},
    {"-r", Form::FrameRate, true, OptionPlace::Output},
    {"-fps_mode", OneOf{frame_timing}, true, OptionPlace::Output},
    {"-vsync", OneOf{frame_timing}, false, OptionPlace::Output},
    {"-s", Form::VideoSize, true, OptionPlace::Output},
    {"-aspect", Form::AspectRatio, true, OptionPlace::Output},
    {"-strict", OneOf{strictness}, true, OptionPlace::Output},
    {"-bsf", Form::BitstreamFilters, true, OptionPlace::Output},
    {"-vf", Form::Graph, false, OptionPlace::Output},
    {"-af", Form::Graph, false, OptionPlace::Output},
    {"-filter", Form::Graph, true, OptionPlace::Output},
    {"-filter_complex", Form::Graph, false, OptionPlace::Output},
    {"-lavfi", Form::Graph, false, OptionPlace::Output},
    {"-movflags", Flags{mov_flags}, false, OptionPlace::Output},
    {"-avoid_negative_ts", OneOf{timestamp_shifts}, false, OptionPlace::Output},
    {"-fflags", Flags{format_flags}, false, OptionPlace::Output},
    {"-segment_time", Form::Time, false, OptionPlace::Output},
    {"-reset_timestamps", Form::Bool, false, OptionPlace::Output},
    {"-segment_start_number", Integer{0, two_to_31}, false, OptionPlace::Output},
    {"-start_number", Integer{0, two_to_31}, false, OptionPlace::Output},
    {"-update", Form::Bool, false, OptionPlace::Output},
    {"-loop", Integer{-1, 65535}, false, OptionPlace::Output},
    {"-final_delay", Integer{0, 65535}, false, OptionPlace::Output},
    {"-id3v2_version", Integer{3, 4}, false, OptionPlace::Output},
    {"-write_xing", Form::Bool, false, OptionPlace::Output},
};

} // namespace

// Form::NoValue is the single kind that stands alone. When the kind is an Integer, OneOf or Flags,
// get_if gives null and the answer is true. A Form::Bool option takes a value too: "-shortest"
// stands alone, but "-loop" before an input is followed by its setting.
bool OptionSpec::takes_value() const {
    auto const* const form = std::get_if<Form>(&kind);
    return form == nullptr || *form != Form::NoValue;
}

// Includes the refused "-y" and the rows for Anywhere, so a caller that lists what may be written
// has to look at each row's place.
std::span<OptionSpec const> all() {
    return table;
}

// Without a colon, find returns npos and substr keeps the whole text, so "-crf" stays "-crf". With
// several, the first one counts: "-c:v:0" becomes "-c". The result is a view into the argument and
// must not outlive the text behind it.
std::string_view base_name(std::string_view written) {
    return written.substr(0, written.find(':'));
}

// Only the asked place is searched; a row for Anywhere or Refused is not found by asking for Input
// or Output. A caller that accepts several places asks once for each. Null means that the option
// is unknown there or that its specifier is not accepted.
OptionSpec const* lookup(std::string_view written, OptionPlace place) {
    auto const name = base_name(written);
    // The first match wins, so a second row with the same name and place would never be reached. A
    // new meaning for an existing name needs another place.
    auto const* const row = std::ranges::find_if(
        table, [&](OptionSpec const& option) { return option.name == name && option.place == place; });
    if (row == std::end(table)) return nullptr;
    // Equal lengths mean that nothing was cut off, so the option came without a colon. A specifier
    // may be given but is not demanded: plain "-c" passes although its row allows one.
    if (name.size() == written.size()) return row;
    // The extra one skips the colon. For "-b:a" the name has two characters, so the specifier
    // starts at index 3 and is "a". "-vf:v" gives null because its row allows no specifier. A bare
    // "-b:" stays within bounds too: substr starts at the very end and passes on an empty
    // specifier for the gate to judge.
    return row->specifier && gate::is_stream_specifier(written.substr(name.size() + 1)) ? row : nullptr;
}

} // namespace aiselkwin_core::ffmpeg::allow::options
