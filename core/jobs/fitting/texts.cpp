#include "core/base/text.h"
#include "core/ffmpeg/allow/filters.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>
#include <fmt/format.h>
#include <string_view>

namespace aiselkwin_core::jobs::fitting {

namespace {

constexpr std::string_view of_names = "abcdefghijklmnopqrstuvwxyz0123456789_";

std::string_view rest_of(std::string_view text, std::size_t at) {
    return text::trim(text.substr(std::min(at, text.size())));
}

// Behind a text comes the next parameter, filter or label, or nothing. All other quotes are its own, as in
// "text='Say 'yes', no, or: both'".
bool ends_text(std::string_view rest) {
    rest = text::trim(rest);
    if (rest.empty()) return true;
    char const sign = rest.front();
    if (sign == '[') { // "[v]"
        auto const next = rest_of(rest, rest.find(']'));
        return next == "]" || (!next.empty() && std::string_view(";[").contains(rest_of(next, 1).front()));
    }
    if (sign != ':' && sign != ',' && sign != ';') return false;
    auto const next = rest_of(rest, 1);
    if (sign == ';' && next.starts_with('[')) return true;
    auto const name = next.substr(0, next.find_first_not_of(of_names));
    auto const value = rest_of(next, name.size());
    if (name.empty() || value.starts_with('=')) return !name.empty();
    bool const stands_alone =
        sign != ':' && (value.empty() || std::string_view(",;[").contains(value.front()));
    return stands_alone && (!rest.substr(1).starts_with(' ') || ffmpeg::allow::filters::find(name));
}

// Of the value of the next "text=", which isn't that of "drawtext=".
std::size_t start_of_text(std::string_view graph, std::size_t from) {
    constexpr std::string_view key = "text", before = "=: ";
    for (auto at = graph.find(key, from); at != graph.npos; at = graph.find(key, at + 1)) {
        auto const sign = graph.find_first_not_of(' ', at + key.size());
        if (at > 0 && before.contains(graph[at - 1]) && sign != graph.npos && graph[sign] == '=')
            return std::min(graph.find_first_not_of(' ', sign + 1), graph.size());
    }
    return graph.npos;
}

// Behind its last quote, if it has any. None where that is missing, and another value begins.
std::size_t end_of_text(std::string_view graph, std::size_t start, bool is_quoted) {
    for (auto at = start + (is_quoted ? 2 : 0); at <= graph.size(); ++at) {
        if (is_quoted && graph[at - 1] != graph[start]) continue;
        if (ends_text(graph.substr(at))) return at;
        if (is_quoted && graph[at - 2] == '=') break;
    }
    return graph.npos;
}

// The command's own quotes take away those of a text: "-vf drawtext=text="It's 5:30"". But who writes escapes or quotes
// in it knows how ffmpeg reads them.
bool has_lost_quotes(std::string_view text) {
    return !text.contains('\\') &&
           (text.find_first_of(":,;") != text.npos || std::ranges::count(text, '\'') % 2 == 1);
}

// `expands`: ffmpeg looks for "%{pts}" and its like.
std::string as_meant(std::string_view text, bool expands) {
    std::string written;
    bool is_expansion = false, is_format = false; // "%{localtime:%H:%M}", whose second colon is to be seen
    while (!text.empty()) {
        // However many backslashes a model took for right.
        auto const escape = text.substr(0, std::min(text.find_first_not_of('\\'), text.size()));
        auto const meant = text.substr(escape.size(), 1);
        std::size_t length = escape.size() + meant.size();
        if (meant == "'") {
            written += "’"; // the printers' own, which no reader takes for a quote
            length = std::min(text.find_first_not_of("'\\"), text.size());
        } else if (meant == ":") {
            written += is_format ? R"(\\\:)" : R"(\:)";
        } else if (is_expansion || text.starts_with("%{")) {
            is_format = is_expansion && meant != "}" && (is_format || meant == "%");
            is_expansion = meant != "}";
            written += text.substr(0, length);
        } else if (meant == "%" && expands) {
            written += R"(\\%)";
            length = std::min(text.find_first_not_of('%', escape.size()), text.size()); // "50%%"
        } else if (!escape.empty() && meant == "n" && expands) {
            written += R"(%{gmtime\:%n})"; // ffmpeg has no sign for a new line, but its clock has
        } else {
            written += text.substr(0, length);
        }
        text.remove_prefix(length);
    }
    return written;
}

} // namespace

void show_texts_as_written(Command& command, Film const&) {
    for (auto& option : command.options) {
        if (!ffmpeg::reading::holds_graph(option)) continue;
        auto& graph = *option.value;
        bool const expands = !graph.contains("expansion=none") && !graph.contains("expansion=strftime");
        for (auto at = start_of_text(graph, 0); at < graph.size(); at = start_of_text(graph, at)) {
            bool const is_quoted = graph[at] == '\'' || graph[at] == '"';
            auto const end = end_of_text(graph, at, is_quoted);
            if (end == graph.npos) break;
            auto text = graph.substr(at, end - at);
            if (is_quoted) text = text.substr(1, text.size() - 2);
            if (is_quoted || has_lost_quotes(text)) text = fmt::format("'{}'", as_meant(text, expands));
            graph.replace(at, end - at, text);
            at += text.size();
        }
    }
}

} // namespace aiselkwin_core::jobs::fitting
