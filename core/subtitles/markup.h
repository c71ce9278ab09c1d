#pragma once

// What survives when a cue changes its format: its words, and where they are italic, bold or underlined. Each
// format's markup is read into tokens that no format owns and written from them.

#include "core/subtitles/document.h"

#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::subtitles::markup {

enum class StyleTag { Italic, Bold, Underline };

struct Text {
    std::string text; // free of the format's escapes
};
struct Open {
    StyleTag tag;
};
struct Close {
    StyleTag tag;
};
using MarkupToken = std::variant<Text, Open, Close>;

std::vector<MarkupToken> parse_markup(std::string_view text, SubtitleFormat format);
std::string render_markup(std::vector<MarkupToken> const& tokens, SubtitleFormat format);

std::string decode_html_entities(std::string_view text); // those that WebVTT writers need

// The length of the tag that a text begins with, or 0: "a < b" has none, and neither has "I <3 you".
std::size_t html_tag_length(std::string_view text);
bool is_line_break(std::string_view tag); // "br", "BR /", as between angle brackets

// Makes the words of a cue that others wrote, a translator above all, show as they are: "I <3 you" loses
// nothing, and its tags and character references stay what they were.
std::string escape_words(std::string_view text, SubtitleFormat format);

// ASS draws shapes with letters and numbers in the cue's text, which are no words. Whether such a drawing
// goes on after an override block, given as it stands between its braces.
bool is_drawing_after(std::string_view block, bool drawing_before);

} // namespace aiselkwin_core::subtitles::markup
