/*
 * Reads a cue's markup into Text, Open and Close tokens and writes such tokens in the markup of
 * another format. parse_markup picks one of two scanners, one for ASS and one for SubRip and
 * WebVTT; both hand the pieces they find to a TokenReader, which gathers text, drops drawings and
 * turns style commands into tokens. render_markup goes the other way and leaves out style changes
 * that change nothing. The other public functions work on raw text: they measure tags, decode
 * character references and escape words.
 */
#include "core/subtitles/markup.h"

#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/subtitles/formats.h"

#include <algorithm>
#include <set>

namespace aiselkwin_core::subtitles::markup {

namespace {

constexpr auto none = std::string_view::npos;

// Knows lower case only: HTML tag names are lowered before they come here, ASS commands come as
// they stand.
std::optional<StyleTag> tag_named(std::string_view name) {
    if (name == "i") return StyleTag::Italic;
    if (name == "b") return StyleTag::Bold;
    if (name == "u") return StyleTag::Underline;
    return std::nullopt;
}

// The letters stand in the order of StyleTag, whose values are the indexes; a new tag needs its
// letter at the same place.
char letter_of(StyleTag tag) {
    constexpr char letters[] = {'i', 'b', 'u'};
    return letters[static_cast<std::size_t>(tag)];
}

// Gathers neighbouring pieces of text in buffer_ and makes them one token when a tag, a block or
// the end comes. finish_text has to run before a style token is added, or the text before a tag
// would land behind it. A line break is only text and ends nothing.
class TokenReader {
public:
    void add_text(std::string_view text) {
        if (!drawing_) buffer_ += text;
    }
    void add_html_tag(std::string_view tag) { // without its angle brackets
        if (is_line_break(tag)) return add_text("\n");
        finish_text();
        bool const closing = tag.starts_with('/');
        if (closing) tag.remove_prefix(1);
        // The name ends at a tab, a space or a dot, so "b.loud" is bold. A tag with an unknown
        // name adds no token and so disappears.
        if (auto const style = tag_named(text::ascii_lower(tag.substr(0, tag.find_first_of("\t .")))))
            set(*style, !closing);
    }
    void add_override_block(std::string_view block) { // without its braces
        finish_text();
        // This holds for the text after the block: add_text drops it until a later block ends the
        // drawing.
        drawing_ = is_drawing_after(block, drawing_);
        auto const commands = text::split(block, '\\');
        // What stands before the first backslash is no command, so the first piece is skipped:
        // "note\i1\b1" gives "i1" and "b1".
        std::for_each(commands.begin() + 1, commands.end(),
                      [this](std::string_view command) { add_override(text::trim(command)); });
    }
    std::vector<MarkupToken> take() {
        finish_text();
        return std::move(tokens_);
    }

private:
    void set(StyleTag tag, bool on) {
        if (on)
            tokens_.emplace_back(Open{tag});
        else
            tokens_.emplace_back(Close{tag});
    }
    void finish_text() {
        if (!buffer_.empty()) tokens_.emplace_back(Text{std::exchange(buffer_, {})});
    }
    void add_override(std::string_view command) {
        auto const end = std::ranges::find_if_not(command, text::is_ascii_letter);
        std::string_view const name(command.begin(), end);
        std::string_view argument = text::trim({end, command.end()});
        // A reset closes all three styles, open or not; render_markup writes only the closings
        // that have an opening.
        if (name == "r") {
            for (auto const tag : {StyleTag::Italic, StyleTag::Bold, StyleTag::Underline})
                set(tag, false);
            return;
        }
        auto const tag = tag_named(name);
        if (!tag) return;
        // Without an argument the style goes off, as it does for a number other than 1, save for
        // heavy bold: "b700" opens bold, "b400" closes it.
        if (argument.empty()) return set(*tag, false);
        if (argument.starts_with('+')) argument.remove_prefix(1);
        if (auto const value = numbers::parse<std::uint32_t>(argument)) // bold may also be a weight
            set(*tag, *value == 1 || (tag == StyleTag::Bold && *value >= 700));
    }

    std::vector<MarkupToken> tokens_;
    std::string buffer_;
    bool drawing_ = false;
};

// What a backslash and the character after it stand for; empty when they are only themselves.
std::string_view ass_escape(std::string_view text) {
    // Each escape must be two bytes long, because parse_ass_markup steps over two.
    constexpr std::pair<std::string_view, std::string_view> escapes[] = {
        {"\\h", "\u00A0"}, {"\\n", " "}, {"\\{", "{"}, {"\\}", "}"}};
    for (auto const& [escape, meaning] : escapes)
        if (text.starts_with(escape)) return meaning;
    return {};
}

std::vector<MarkupToken> parse_ass_markup(std::string_view text) {
    TokenReader reader;
    // last_close is looked up once, and size - text.size() is the place reached in the whole text.
    // So a "{" with no "}" behind it is known as plain text without a search to the end each time.
    // In "a{\i1}b" the brace is at 1 and last_close is 5, so a block follows.
    for (std::size_t const last_close = text.rfind('}'), size = text.size(); !text.empty();) {
        std::size_t const plain = std::min(text.find_first_of("{\\"), text.size());
        reader.add_text(text.substr(0, plain));
        text.remove_prefix(plain);
        if (text.empty()) break;
        if (auto const escape = ass_escape(text); !escape.empty()) {
            reader.add_text(escape);
            // Both characters go together, so the brace of "\{" cannot open a block.
            text.remove_prefix(2);
        } else if (text[0] == '{' && last_close != none && last_close > size - text.size()) {
            std::size_t const close = text.find('}');
            reader.add_override_block(text.substr(1, close - 1));
            text.remove_prefix(close + 1);
        } else {
            reader.add_text(text.substr(0, 1));
            text.remove_prefix(1);
        }
    }
    return reader.take();
}

// Counts both braces: "{\an8}" gives 6. Another "{" or a line feed before the "}" means that this
// is no block.
std::size_t override_block_length(std::string_view text) {
    if (!text.starts_with("{\\")) return 0;
    std::size_t const end = text.find_first_of("{}\n", 1);
    return end == none || text[end] != '}' ? 0 : end + 1;
}

// Tools that know only SubRip place and style its cues with ASS override blocks, "{\an8}" above all. Other
// braces are text.
std::vector<MarkupToken> parse_html_markup(std::string_view text, bool webvtt) {
    TokenReader reader;
    auto const add_text = [&](std::string_view plain) {
        // Decoding happens after the tags were found, so "&lt;i&gt;" comes out as the words "<i>"
        // and not as italics.
        reader.add_text(webvtt ? decode_html_entities(plain) : std::string(plain));
    };
    std::size_t done = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        std::size_t const tag = html_tag_length(text.substr(i));
        std::size_t const length = tag > 0 || webvtt ? tag : override_block_length(text.substr(i));
        if (length == 0) continue;
        add_text(text.substr(done, i - done));
        std::string_view const inside = text.substr(i + 1, length - 2);
        if (tag > 0)
            reader.add_html_tag(inside);
        else
            reader.add_override_block(inside);
        done = i + length;
        // One less than done, since the loop adds it again.
        i = done - 1;
    }
    add_text(text.substr(done));
    return reader.take();
}

std::string escaped(std::string text, SubtitleFormat format) {
    if (format == SubtitleFormat::Ass) return text::replace_all(text, "{", "\uFF5B"); // it has no escape
    if (format == SubtitleFormat::Srt) return text;
    // The "&" goes first; otherwise the one in a new "&lt;" would be escaped again, to "&amp;lt;".
    text = text::replace_all(text, "&", "&amp;");
    text = text::replace_all(text, "<", "&lt;");
    return text::replace_all(text, ">", "&gt;");
}

struct Reference {
    std::string meaning;
    std::size_t length = 0;
};

// "&lt;" or "&#39;" at the beginning of the text.
std::optional<Reference> reference_at(std::string_view text) {
    constexpr std::pair<std::string_view, std::string_view> names[] = {
        {"amp", "&"},      {"lt", "<"},       {"gt", ">"},    {"nbsp", "\u00A0"},
        {"lrm", "\u200E"}, {"rlm", "\u200F"}, {"quot", "\""}, {"apos", "'"}};
    // Counted with "&" and ";", this is just enough for the highest code point, "&#x10FFFF;".
    constexpr std::size_t longest = 10;
    std::size_t const end = text.substr(0, longest).find(';');
    if (!text.starts_with('&') || end == none) return std::nullopt;
    std::string_view name = text.substr(1, end - 1);
    for (auto const& [known, meaning] : names)
        if (name == known) return Reference{std::string(meaning), end + 1};
    if (!name.starts_with('#')) return std::nullopt;
    name.remove_prefix(1);
    bool const hexadecimal = name.starts_with('x') || name.starts_with('X');
    // The flag counts as 0 or 1 here and so removes the "x".
    auto const value = numbers::parse<std::uint32_t>(name.substr(hexadecimal), hexadecimal ? 16 : 10);
    // Control characters are refused, as a line feed would break up the cue, and so are
    // surrogates, which UTF-8 cannot hold.
    if (!value || *value < ' ' || *value > 0x10FFFF || (*value >= 0xD800 && *value < 0xE000))
        return std::nullopt;
    Reference reference{.length = end + 1};
    text::append_character(reference.meaning, *value);
    return reference;
}

// Of a tag that players know; what else stands between angle brackets was meant to be read.
std::size_t known_tag_length(std::string_view text) {
    std::size_t const length = html_tag_length(text);
    if (length == 0) return 0;
    std::string_view tag = text.substr(1, length - 2);
    if (formats::parse_timestamp(tag)) return length;
    if (tag.starts_with('/')) tag.remove_prefix(1);
    std::string const name = text::ascii_lower(tag.substr(0, tag.find_first_of("\t .")));
    for (std::string_view const known : {"b", "c", "font", "i", "lang", "rt", "ruby", "s", "u", "v"})
        if (name == known) return length;
    return 0;
}

} // namespace

std::string decode_html_entities(std::string_view text) {
    std::string result;
    for (;;) {
        std::size_t const at = std::min(text.find('&'), text.size());
        result += text.substr(0, at);
        text.remove_prefix(at);
        if (text.empty()) return result;
        // What a reference gives is not read again: "&amp;lt;" becomes "&lt;", not "<". An "&"
        // that begins no reference is kept, and the search goes on behind it.
        auto const reference = reference_at(text);
        result += reference ? reference->meaning : "&";
        text.remove_prefix(reference ? reference->length : 1);
    }
}

std::size_t html_tag_length(std::string_view text) {
    if (text.size() < 3 || text[0] != '<') return 0;
    // A digit is allowed for the timestamps within WebVTT cues; "I <3 you" fails below, where no
    // ">" follows.
    if (text[1] != '/' && !text::is_ascii_letter(text[1]) && !text::is_ascii_digit(text[1])) return 0;
    std::size_t const end = text.find_first_of("<>\n", 1);
    return end == none || text[end] != '>' ? 0 : end + 1;
}

std::string escape_words(std::string_view text, SubtitleFormat format) {
    if (format != SubtitleFormat::Vtt) return std::string(text); // the others have no escapes
    std::string result;
    while (!text.empty()) {
        std::size_t length = std::min(text.find_first_of("<>&"), text.size());
        if (length == 0) {
            length = known_tag_length(text);
            // Only a "<" can have a tag's length and only an "&" a reference's. A ">" has neither
            // and is escaped.
            if (auto const reference = reference_at(text)) length = reference->length;
        }
        if (length == 0)
            result += escaped(std::string(text.substr(0, 1)), format);
        else
            result += text.substr(0, length);
        // An escaped character has length 0 but still moves the text on by one, or the loop would
        // not end.
        text.remove_prefix(std::max<std::size_t>(length, 1));
    }
    return result;
}

bool is_line_break(std::string_view tag) {
    // The search for the slash begins at 1, so "br /" is cut to "br", while "/br" stays whole and
    // is no line break.
    return text::equal_ignoring_ascii_case(text::trim(tag.substr(0, tag.find('/', 1))), "br");
}

bool is_drawing_after(std::string_view block, bool drawing_before) {
    // The last \p with a digit behind it decides, so the search runs backwards: "\p1\pos(10,20)"
    // first meets \pos, which has a letter there, then \p1, and the drawing goes on. At 0 it must
    // stop, because at - 1 would wrap round to the largest position and find the same place again.
    for (std::size_t at = block.rfind("\\p"); at != none; at = at == 0 ? none : block.rfind("\\p", at - 1))
        if (at + 2 < block.size() && text::is_ascii_digit(block[at + 2])) return block[at + 2] != '0';
    return drawing_before;
}

std::vector<MarkupToken> parse_markup(std::string_view text, SubtitleFormat format) {
    if (format == SubtitleFormat::Ass) return parse_ass_markup(text);
    return parse_html_markup(text, format == SubtitleFormat::Vtt);
}

std::string render_markup(std::vector<MarkupToken> const& tokens, SubtitleFormat format) {
    bool const ass = format == SubtitleFormat::Ass;
    std::string result;
    std::set<StyleTag> open;
    auto const write = [&](StyleTag tag, bool on) {
        if (ass)
            result += {'{', '\\', letter_of(tag), on ? '1' : '0', '}'};
        else
            result += on ? std::string{'<', letter_of(tag), '>'} : std::string{'<', '/', letter_of(tag), '>'};
    };
    for (auto const& token : tokens)
        match(
            token, [&](Text const& piece) { result += escaped(piece.text, format); },
            [&](Open const& piece) {
                // insert and erase tell whether the style really changed, so doubled tags write
                // one pair: "<i><i>a</i></i>" becomes "<i>a</i>".
                if (open.insert(piece.tag).second) write(piece.tag, true);
            },
            [&](Close const& piece) {
                if (open.erase(piece.tag) > 0) write(piece.tag, false);
            });
    // ASS styles end with their event, the others need closing tags. These come in the reverse
    // order of StyleTag, not of the openings.
    if (!ass) std::for_each(open.rbegin(), open.rend(), [&](StyleTag tag) { write(tag, false); });
    return result;
}

} // namespace aiselkwin_core::subtitles::markup
