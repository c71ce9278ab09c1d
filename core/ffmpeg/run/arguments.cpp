/*
 * Splits a line into arguments by quoting rules of its own, joins arguments into such a line, and
 * takes placeholders out of them. split_arguments() looks for forbidden characters before it
 * splits, and text_of() words either of its errors. It is also the measure for the way back:
 * join_arguments() gives a line out only if splitting it yields the same arguments again.
 */
#include "core/ffmpeg/run/arguments.h"

#include "core/base/result.h"
#include "core/base/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <iterator>

namespace aiselkwin_core::ffmpeg::run {

namespace {

// Goes by whole characters, not bytes, and knows nothing of quotes, so quoting doesn't make a
// forbidden one pass. A tab is let through because it separates arguments.
std::optional<char32_t> first_forbidden(std::string_view text) {
    for (std::size_t at = 0; at < text.size();) {
        auto const c = text::character_at(text, at);
        if (c.value == U'$' || c.value == U'&' || c.value == U'`' || c.value == U'|' ||
            (text::is_control(c.value) && c.value != U'\t'))
            return c.value;
        at += c.length;
    }
    return std::nullopt;
}

std::string quoted(char32_t character) {
    switch (character) {
    case U'\0':
        return "'\\0'";
    case U'\n':
        return "'\\n'";
    case U'\r':
        return "'\\r'";
    default:
        break;
    }
    if (text::is_control(character))
        return fmt::format("'\\u{{{:x}}}'", static_cast<std::uint32_t>(character));
    std::string shown = "'";
    text::append_character(shown, character);
    return shown + "'";
}

std::string written(std::string const& argument) {
    // An empty argument has to be quoted, or it would vanish between two blanks. One with a quote
    // in it gets double quotes with its own escaped: say "hi" becomes "say \"hi\"".
    if (!argument.empty() && argument.find_first_of("\"'") == std::string::npos)
        return quote_if_spaced(argument);
    return '"' + text::replace_all(argument, "\"", "\\\"") + '"';
}

} // namespace

std::string text_of(SplitError const& error) {
    return match(
        error,
        [](ForbiddenCharacter const& e) {
            auto text = "arguments hold a forbidden character: " + quoted(e.character);
            if (e.character == U'&') text += "; a subtitle's colour is written 0xBBGGRR";
            if (e.character == U'|')
                text += "; write adelay=2000:all=1, -ac 1 for pan, overlay on a pad for xstack";
            if (!text::is_control(e.character))
                text += "; a text does without it, and another file with such a name is renamed first";
            return text;
        },
        [](UnclosedQuote const&) { return std::string("arguments end inside an unclosed quote"); });
}

std::expected<std::vector<std::string>, SplitError> split_arguments(std::string_view text) {
    if (auto const character = first_forbidden(text)) return std::unexpected(ForbiddenCharacter{*character});
    std::vector<std::string> arguments;
    // Empty between arguments, so that "" still yields an empty argument while a row of blanks
    // yields none.
    std::optional<std::string> open;
    char quote = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        char const c = text[at];
        if (quote == 0 && (c == ' ' || c == '\t')) {
            if (open) arguments.push_back(std::move(*open));
            open.reset();
            continue;
        }
        if (!open) open.emplace();
        // A quote may open or close within an argument: a"b c"d is read as the one argument ab cd.
        // A backslash counts only before a double quote inside double quotes; elsewhere it is
        // kept, as in C:\films.
        if (quote == 0 && (c == '"' || c == '\''))
            quote = c;
        else if (quote != 0 && c == quote)
            quote = 0;
        else if (quote == '"' && text.substr(at).starts_with("\\\""))
            *open += text[++at];
        else
            *open += c;
    }
    if (quote != 0) return std::unexpected(UnclosedQuote{});
    if (open) arguments.push_back(std::move(*open));
    return arguments;
}

// Escapes nothing, so written() hands over only text without quotes.
std::string quote_if_spaced(std::string_view text) {
    for (std::size_t at = 0; at < text.size();) {
        auto const character = text::character_at(text, at);
        if (text::is_space(character.value)) return '"' + std::string(text) + '"';
        at += character.length;
    }
    return std::string(text);
}

std::optional<std::string> join_arguments(std::span<std::string const> arguments) {
    std::vector<std::string> texts;
    std::ranges::transform(arguments, std::back_inserter(texts), written);
    auto line = fmt::to_string(fmt::join(texts, " "));
    auto const read_back = split_arguments(line);
    return read_back && std::ranges::equal(*read_back, arguments) ? std::optional(std::move(line))
                                                                  : std::nullopt;
}

Stripped strip_placeholders(std::vector<std::string> arguments) {
    Stripped result;
    for (auto& argument : arguments) {
        std::string rest = argument;
        for (auto const placeholder : {"{input_file}", "{output_file}", "{current_file}"})
            rest = text::replace_all(rest, placeholder, "");
        bool const held_one = rest != argument;
        result.removed |= held_one;
        // An argument that was nothing but a placeholder goes; one that was empty from the start
        // stays.
        if (!held_one || !rest.empty()) result.arguments.push_back(std::move(rest));
    }
    // From the end, so that an "-i" whose own value was a dangling "-i" goes too.
    for (auto at = result.arguments.size(); at-- > 0;) {
        if (result.arguments[at] != "-i") continue;
        // What begins with "-" is the next option, not a value, except a lone "-", which ffmpeg
        // reads as standard input. So "-i {input_file} -vf hflip" loses its "-i" too.
        bool const has_value = at + 1 < result.arguments.size() &&
                               (result.arguments[at + 1].size() < 2 || result.arguments[at + 1][0] != '-');
        if (has_value) continue;
        result.arguments.erase(result.arguments.begin() + static_cast<std::ptrdiff_t>(at));
        result.removed = true;
    }
    return result;
}

} // namespace aiselkwin_core::ffmpeg::run
