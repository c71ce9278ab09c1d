#include "core/ffmpeg/graph.h"

#include "core/base/text.h"

#include <algorithm>

namespace aiselkwin_core::ffmpeg::graph {

namespace {

// ffmpeg's, at every level. All syntax is ASCII, so bytes are as good as characters.
constexpr std::string_view blanks = " \n\t\r";

struct Byte {
    char value;
    std::size_t offset; // in the graph's text, through both levels
};
using Bytes = std::vector<Byte>;

std::string text_of(Bytes const& bytes) {
    std::string text;
    for (auto const& byte : bytes)
        text += byte.value;
    return text;
}

bool is_blank(char c) {
    return blanks.contains(c);
}

std::string_view without_leading_blanks(std::string_view text) {
    return text.substr(std::min(text.find_first_not_of(blanks), text.size()));
}

std::string_view trimmed(std::string_view text) {
    return without_leading_blanks(text.substr(0, text.find_last_not_of(blanks) + 1));
}

struct Token {
    Bytes text;
    std::size_t end; // of what was read: a stop or the end of the bytes
};

// One level of decoding, as libavutil does it: blanks at both ends go, but never from inside a closed quote
// or behind an escape.
Token read_token(Bytes const& bytes, std::size_t at, std::string_view stops) {
    Token token;
    std::size_t kept = 0;
    while (at < bytes.size() && is_blank(bytes[at].value))
        ++at;
    while (at < bytes.size() && !stops.contains(bytes[at].value)) {
        auto const byte = bytes[at++];
        if (byte.value == '\\' && at < bytes.size()) {
            token.text.push_back(bytes[at++]);
            kept = token.text.size();
        } else if (byte.value == '\'') {
            while (at < bytes.size() && bytes[at].value != '\'')
                token.text.push_back(bytes[at++]);
            if (at == bytes.size()) break;
            ++at;
            kept = token.text.size();
        } else {
            token.text.push_back(byte);
        }
    }
    while (token.text.size() > kept && is_blank(token.text.back().value))
        token.text.pop_back();
    token.end = at;
    return token;
}

Bytes bytes_of(std::string_view text, std::size_t first_offset) {
    Bytes bytes;
    bytes.reserve(text.size());
    for (char const c : text)
        bytes.push_back({c, first_offset + bytes.size()});
    return bytes;
}

// The key in front of an '=', which it moves past; none, and nothing moved, when there is no key.
std::optional<std::string> read_key(Bytes const& bytes, std::size_t& at) {
    std::size_t next = at;
    while (next < bytes.size() && is_blank(bytes[next].value))
        ++next;
    std::string key;
    for (; next < bytes.size(); ++next) {
        char const c = bytes[next].value;
        if (!text::is_ascii_letter(c) && !text::is_ascii_digit(c) && !std::string_view("_./-").contains(c))
            break;
        key += c;
    }
    while (next < bytes.size() && is_blank(bytes[next].value))
        ++next;
    if (next == bytes.size() || bytes[next].value != '=') return std::nullopt;
    at = next + 1;
    return key;
}

// Gives the length of what it read.
std::size_t read_arguments(FilterNode& node, std::string_view written, std::size_t offset) {
    auto const arguments = read_token(bytes_of(written, offset), 0, "[],;");
    std::vector<std::size_t> separators;
    for (std::size_t at = 0; at < arguments.text.size(); ++at) {
        auto& param = node.params.emplace_back();
        param.key = read_key(arguments.text, at);
        auto const value = read_token(arguments.text, at, ":");
        param.value = text_of(value.text);
        at = value.end;
        if (at < arguments.text.size()) separators.push_back(arguments.text[at].offset);
    }

    auto seen = plain_positions(written.substr(0, arguments.end), ":");
    for (auto& position : seen)
        position += offset;
    node.hides_colon = seen != separators;
    if (node.hides_colon) {
        node.params.clear();
        return arguments.end;
    }
    seen.push_back(offset + arguments.end);
    for (std::size_t at = 0; at < node.params.size(); ++at) {
        node.params[at].start = at == 0 ? offset : seen[at - 1] + 1;
        node.params[at].end = seen[at];
    }
    return arguments.end;
}

// Takes a "[label]" and the blanks behind it away. One with a quote or an escape is left: ffmpeg may see its
// end, and the next filter's beginning, somewhere else.
std::optional<std::string_view> take_label(std::string_view& text) {
    auto const end = text.find(']');
    if (!text.starts_with('[') || end == std::string_view::npos) return std::nullopt;
    auto const label = text.substr(1, end - 1);
    if (label.find_first_of("'\\") != std::string_view::npos) return std::nullopt;
    text = without_leading_blanks(text.substr(end + 1));
    return trimmed(label);
}

// Labels, a name, arguments behind an '=', and labels again.
FilterNode read_filter(std::string_view piece, std::size_t offset) {
    FilterNode node;
    auto rest = without_leading_blanks(piece);
    while (auto const label = take_label(rest))
        node.input_labels.emplace_back(*label);
    node.start = offset + piece.size() - rest.size();
    auto const ends = plain_positions(rest, "=[");
    auto const name_end = ends.empty() ? rest.size() : ends.front();
    node.raw_name = trimmed(rest.substr(0, name_end));
    rest.remove_prefix(name_end);
    if (rest.starts_with('=')) {
        rest.remove_prefix(1);
        auto const start = static_cast<std::size_t>(rest.data() - piece.data());
        rest.remove_prefix(read_arguments(node, piece.substr(start), offset + start));
    }
    node.end = offset + piece.size() - rest.size();
    while (auto const label = take_label(rest))
        node.output_labels.emplace_back(*label);
    // What is left over might be a filter to ffmpeg. No filter bears such a name, so this one is refused.
    if (!trimmed(rest).empty()) node.raw_name = trimmed(piece);
    node.name = text_of(read_token(bytes_of(node.raw_name, 0), 0, "").text);
    return node;
}

} // namespace

std::vector<std::size_t> plain_positions(std::string_view text, std::string_view characters) {
    std::vector<std::size_t> positions;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '\\')
            ++at;
        else if (text[at] == '\'')
            at = std::min(text.find('\'', at + 1), text.size());
        else if (characters.contains(text[at]))
            positions.push_back(at);
    }
    return positions;
}

FilterGraph parse_filtergraph(std::string_view text) {
    auto ends = plain_positions(text, ";,");
    ends.push_back(text.size());
    FilterGraph graph;
    std::size_t start = 0;
    for (auto const end : ends) {
        graph.push_back(read_filter(text.substr(start, end - start), start));
        graph.back().ends_chain = end == text.size() || text[end] == ';';
        start = end + 1;
    }
    return graph;
}

std::string_view value_of(FilterNode const& filter, std::string_view name, std::string_view short_name,
                          std::optional<std::size_t> place) {
    std::string_view value;
    for (std::size_t at = 0; at < filter.params.size(); ++at) {
        auto const& [written, key, start, end] = filter.params[at];
        if (key ? key == name || (!short_name.empty() && key == short_name) : at == place) value = written;
    }
    return value;
}

} // namespace aiselkwin_core::ffmpeg::graph
