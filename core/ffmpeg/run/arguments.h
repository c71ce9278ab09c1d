#pragma once

// Cuts the argument text that a model wrote into ffmpeg's arguments. The grammar is a small fixed one, not a
// shell's, and no shell ever sees the text; one that holds a shell's own characters is refused all the same,
// because whoever wrote it expected them to mean something.

#include <expected>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::ffmpeg::run {

struct ForbiddenCharacter {
    char32_t character = 0;
    bool operator==(ForbiddenCharacter const&) const = default;
};
struct UnclosedQuote {
    bool operator==(UnclosedQuote const&) const = default;
};
using SplitError = std::variant<ForbiddenCharacter, UnclosedQuote>;
std::string text_of(SplitError const& error);

// Blanks separate, both quotes group, and a backslash escapes nothing but a double quote inside double
// quotes: "C:\clips" stays what it is.
[[nodiscard]] std::expected<std::vector<std::string>, SplitError> split_arguments(std::string_view text);

// Models copy "{input_file}" and its like from their instructions. They go, and with them each "-i" that is
// left without a file.
struct Stripped {
    std::vector<std::string> arguments;
    bool removed = false;
};
Stripped strip_placeholders(std::vector<std::string> arguments);

} // namespace aiselkwin_core::ffmpeg::run
