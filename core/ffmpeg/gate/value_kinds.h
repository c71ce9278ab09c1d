#pragma once

// The form that an option's value must have. These are tests of the text alone: no file is opened and no
// codec looked up here. Lengths are bounded and forms are narrower than ffmpeg's own, so that no value can be
// read in two ways.

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <variant>

namespace aiselkwin_core::ffmpeg::gate {

enum class Form {
    NoValue, // the option takes none
    Time,
    Number,
    Bool,
    Bitrate,
    FrameRate,
    VideoSize,
    AspectRatio,
    Word,
    StreamMap,
    FileIndex,
    KeyValue,
    Codec,
    BitstreamFilters,
    Graph,
    InputFile,
};
struct Integer {
    std::int64_t min, max; // both allowed
};
struct OneOf {
    std::span<std::string_view const> words;
};
struct Flags { // "+faststart+frag_keyframe"
    std::span<std::string_view const> words;
};
using ValueKind = std::variant<Form, Integer, OneOf, Flags>;

bool value_matches_kind(ValueKind const& kind, std::string_view value);
std::string expected_value_text(ValueKind const& kind); // "expected a number such as 23 or 0.5"

bool is_stream_specifier(std::string_view text); // what follows the ':' of "-b:a:0"

} // namespace aiselkwin_core::ffmpeg::gate
