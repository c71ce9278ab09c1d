#pragma once

// Every option that a model may write, with the form of its value and the side it belongs to. What is not
// listed here does not reach ffmpeg.

#include "core/ffmpeg/gate/value_kinds.h"

#include <optional>
#include <span>
#include <string_view>

namespace aiselkwin_core::ffmpeg::allow::options {

enum class OptionPlace {
    Input,    // belongs to the input whose "-i" follows it
    Output,   // stands after the last "-i"
    Anywhere, // accepted and left out: the program says these things itself
    Refused,
};

struct OptionSpec {
    std::string_view name; // as on a command line: "-crf"
    gate::ValueKind kind;
    bool specifier; // may name streams: "-c:v"
    OptionPlace place;
    [[nodiscard]] bool takes_value() const;
};

// A name may have one row for each place.
std::span<OptionSpec const> all();
// The row of an option as written, with or without a stream specifier.
OptionSpec const* lookup(std::string_view written, OptionPlace place);
// "-c:v" without its specifier.
std::string_view base_name(std::string_view written);

} // namespace aiselkwin_core::ffmpeg::allow::options
