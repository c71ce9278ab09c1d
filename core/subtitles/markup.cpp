#include "core/subtitles/markup.h"

#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"

#include <algorithm>
#include <set>

namespace aiselkwin_core::subtitles::markup {

namespace {

constexpr auto none = std::string_view::npos;

std::optional<StyleTag> tag_named(std::string_view name) {
    if (name == "i") return StyleTag::Italic;
    if (name == "b") return StyleTag::Bold;
    if (name == "u") return StyleTag::Underline;
    return std::nullopt;
}

char letter_of(StyleTag tag) {
    constexpr char letters[] = {'i', 'b', 'u'};
    return letters[static_cast<std::size_t>(tag)];
}

class TokenReader {
public:
    void add_text(std::string_view text) {
        if (!drawing_) buffer_ += text;
    }
    void add_html_tag(std::string_view tag) { // without its angle brackets
        finish_text();
        bool const closing = tag.starts_with('/');
        if (closing) tag.remove_prefix(1);
        if (auto const style = tag_named(text::ascii_lower(tag.substr(0, tag.find_first_of("\t .")))))
            set(*style, !closing);
    }
    void add_override_block(std::string_view block) { // without its braces
        finish_text();
        drawing_ = is_drawing_after(block, drawing_);
        auto const commands = text::split(block, '\\');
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
        if (name == "r") {
            for (auto const tag : {StyleTag::Italic, StyleTag::Bold, StyleTag::Underline})
                set(tag, false);
            return;
        }
        auto const tag = tag_named(name);
        if (!tag) return;
        if (argument.empty()) return set(*tag, false);
        if (argument.starts_with('+')) argument.remove_prefix(1);
        if (auto const value = numbers::parse<std::uint32_t>(argument)) // bold may also be a weight
            set(*tag, *value == 1 || (tag == StyleTag::Bold && *value >= 700));
    }

    std::vector<MarkupToken> tokens_;
    std::string buffer_;
    bool drawing_ = false;
};

std::vector<MarkupToken> parse_ass_markup(std::string_view text) {
    TokenReader reader;
    auto const add_text = [&](std::string_view plain) {
        reader.add_text(text::replace_all(text::replace_all(plain, "\\h", "\u00A0"), "\\n", " "));
    };
    for (;;) {
        std::size_t const open = text.find('{');
        std::size_t const close = open == none ? none : text.find('}', open);
        if (close == none) break;
        add_text(text.substr(0, open));
        reader.add_override_block(text.substr(open + 1, close - open - 1));
        text.remove_prefix(close + 1);
    }
    add_text(text);
    return reader.take();
}

// Tools that know only SubRip place and style its cues with ASS override blocks, "{\an8}" above all. Other
// braces are text.
std::vector<MarkupToken> parse_html_markup(std::string_view text, bool webvtt) {
    TokenReader reader;
    auto const add_text = [&](std::string_view plain) {
        reader.add_text(webvtt ? decode_html_entities(plain) : std::string(plain));
    };
    std::size_t done = 0;
    std::size_t tag_end = 0, block_end = 0; // remembered, so that a text of open brackets is searched once
    for (std::size_t i = 0; i + 1 < text.size(); ++i) {
        char const next = text[i + 1];
        bool const tag =
            text[i] == '<' && (next == '/' || text::is_ascii_letter(next) || text::is_ascii_digit(next));
        bool const block = text[i] == '{' && next == '\\' && !webvtt;
        if (!tag && !block) continue;
        std::size_t& end = tag ? tag_end : block_end;
        if (end <= i) end = std::min(text.find_first_of(tag ? ">\n" : "}\n", i), text.size());
        if (end == text.size() || text[end] == '\n') continue;
        add_text(text.substr(done, i - done));
        std::string_view const inside = text.substr(i + 1, end - i - 1);
        if (tag)
            reader.add_html_tag(inside);
        else
            reader.add_override_block(inside);
        i = end;
        done = end + 1;
    }
    add_text(text.substr(done));
    return reader.take();
}

std::string escaped(std::string text, SubtitleFormat format) {
    if (format == SubtitleFormat::Ass) return text::replace_all(text, "{", "\uFF5B"); // it has no escape
    if (format == SubtitleFormat::Srt) return text;
    text = text::replace_all(text, "&", "&amp;");
    text = text::replace_all(text, "<", "&lt;");
    return text::replace_all(text, ">", "&gt;");
}

} // namespace

std::string decode_html_entities(std::string_view text) {
    std::string result = text::replace_all(text, "&lt;", "<");
    result = text::replace_all(result, "&gt;", ">");
    result = text::replace_all(result, "&nbsp;", "\u00A0");
    return text::replace_all(result, "&amp;", "&"); // last: "&amp;lt;" means "&lt;"
}

bool is_drawing_after(std::string_view block, bool drawing_before) {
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
                if (open.insert(piece.tag).second) write(piece.tag, true);
            },
            [&](Close const& piece) {
                if (open.erase(piece.tag) > 0) write(piece.tag, false);
            });
    if (!ass) std::for_each(open.rbegin(), open.rend(), [&](StyleTag tag) { write(tag, false); });
    return result;
}

} // namespace aiselkwin_core::subtitles::markup
