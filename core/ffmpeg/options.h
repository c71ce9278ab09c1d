#pragma once

// The command-line options of the installed ffmpeg, read from its own help. Which of them swallow the next
// argument decides how a proposed command is taken apart, so a wrong answer here would let a file name pass
// for a value.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::ffmpeg::catalog {

struct CliOption {
    std::string name; // with its hyphen and without a stream specifier: "-c"
    bool takes_value = false;
    bool main = false; // ffmpeg's own, not one of a codec, format or filter

    bool operator==(CliOption const&) const = default;
};

// What "-h full" prints; each name once, in the order of first appearance.
std::vector<CliOption> parse_help_full(std::string_view text);

// The option at the head of a line: "-c[:<stream_spec>] <codec>" gives "-c".
std::optional<std::string> option_name(std::string_view text);

} // namespace aiselkwin_core::ffmpeg::catalog
