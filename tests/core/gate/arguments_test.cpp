/*
 * Pins down how one line of ffmpeg arguments becomes a list of strings and how placeholders leave
 * such a list again. A split yields either the list or an error, which text_of turns into the
 * words compared here.
 */
#include "core/ffmpeg/run/arguments.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::run {
namespace {

using Arguments = std::vector<std::string>;

// Inside double quotes a backslash escapes only a double quote, so the one in "a\b" stays. Quotes
// join what touches them: a'b c'd is one argument, and '' is an empty argument rather than none.
TEST(SplitArguments, GroupsByQuotesAndEscapesOnlyADoubleQuote) {
    struct {
        char const* text;
        Arguments arguments;
    } const cases[] = {
        {" \t ", {}},
        {"-i 'my clip.mp4'\t-c copy ", {"-i", "my clip.mp4", "-c", "copy"}},
        {R"(-vf "drawtext=text='a b'")", {"-vf", "drawtext=text='a b'"}},
        {R"('' x a""b a'b c'd)", {"", "x", "ab", "ab cd"}},
        {R"("say \"hi\"" "a\b")", {R"(say "hi")", R"(a\b)"}},
        {R"(C:\media\clip.mp4 'a\' a;b)", {R"(C:\media\clip.mp4)", R"(a\)", "a;b"}},
    };
    for (auto const& c : cases)
        EXPECT_EQ(split_arguments(c.text), c.arguments) << c.text;
}

// A forbidden character is reported before an open quote, as a|b 'open shows, and quoting does not
// excuse it. In "a\\" the first backslash is plain text and the second escapes the quote, which
// leaves the argument open.
TEST(SplitArguments, RefusesAShellsCharactersAndOpenQuotes) {
    // The texts are std::string because a plain literal would end at the NUL and lose the case.
    std::pair<std::string, char const*> const cases[] = {
        {"a|b 'open",
         "arguments hold a forbidden character: '|'; write adelay=2000:all=1, -ac 1 for pan, overlay on a "
         "pad for xstack; a text does without it, and another file with such a name is renamed first"},
        {"'a\nb'", "arguments hold a forbidden character: '\\n'"},
        {std::string("a\0b", 3), "arguments hold a forbidden character: '\\0'"},
        {"a\u0085b", "arguments hold a forbidden character: '\\u{85}'"},
        {R"("a\\")", "arguments end inside an unclosed quote"},
        {"a '", "arguments end inside an unclosed quote"},
    };
    for (auto const& [text, reason] : cases) {
        auto const split = split_arguments(text);
        ASSERT_FALSE(split) << text;
        EXPECT_EQ(text_of(split.error()), reason);
    }
}

// An -i goes when its value is a placeholder or when another option follows it, and the second
// case counts as removed, too. A lone - is a value, and an argument that was empty from the start
// stays.
TEST(StripPlaceholders, TakesTheDanglingInputsWithThem) {
    struct {
        Arguments written, left;
        bool removed;
    } const cases[] = {
        {{"-i", "{input_file}", "-c:v", "libx264", "{output_file}"}, {"-c:v", "libx264"}, true},
        {{"-i", "logo.png", "-i", "{input_file}", "-lavfi", "x"}, {"-i", "logo.png", "-lavfi", "x"}, true},
        {{"out_{output_file}.mp4", ""}, {"out_.mp4", ""}, true},
        {{"-i", "-i", "-y"}, {"-y"}, true},
        {{"-i", "-"}, {"-i", "-"}, false},
    };
    for (auto const& c : cases) {
        auto const stripped = strip_placeholders(c.written);
        EXPECT_EQ(stripped.arguments, c.left);
        EXPECT_EQ(stripped.removed, c.removed);
    }
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::run
