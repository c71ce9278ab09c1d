#pragma once

// Cuts the argument text that a model wrote into ffmpeg's arguments. The grammar is a small fixed one, not a
// shell's, and no shell ever sees the text; one that holds a shell's own characters is refused all the same,
// because whoever wrote it expected them to mean something.

#include <expected>
#include <optional>
#include <span>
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
std::string quote_if_spaced(std::string_view argument);
// The text that is cut into just these arguments again; not all of them can be written.
std::optional<std::string> join_arguments(std::span<std::string const> arguments);

// Models copy "{input_file}" and its like from their instructions. They go, and with them each "-i" that is
// left without a file.
struct Stripped {
    std::vector<std::string> arguments;
    bool removed = false;
};
Stripped strip_placeholders(std::vector<std::string> arguments);

} // namespace aiselkwin_core::ffmpeg::run
