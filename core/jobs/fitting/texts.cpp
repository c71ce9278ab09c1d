#include "core/base/text.h"
#include "core/jobs/fitting/rules.h"

#include <algorithm>
#include <string_view>

namespace aiselkwin_core::jobs::fitting {

namespace {

// The quote that ends a text has the next parameter, or filter, behind it. All others are apostrophes.
std::size_t end_of_text(std::string_view graph, std::size_t start) {
    for (auto at = graph.find('\'', start); at != graph.npos; at = graph.find('\'', at + 1))
        if (at + 1 == graph.size() || std::string_view(":,;[").contains(graph[at + 1])) return at;
    return graph.npos;
}

// `expands`: ffmpeg looks for "%{pts}" and its like.
std::string as_meant(std::string_view text, bool expands) {
    std::string written;
    while (!text.empty()) {
        // However many backslashes a model took for right.
        auto const escape = text.substr(0, std::min(text.find_first_not_of('\\'), text.size()));
        auto const meant = text.substr(escape.size(), 1);
        std::size_t length = escape.size() + meant.size();
        if (meant == "'") {
            written += "’"; // the printers' own, which no reader takes for a quote
            length = std::min(text.find_first_not_of("'\\"), text.size());
        } else if (text.starts_with("%{")) {
            length = std::min(text.find('}'), text.size() - 1) + 1;
            written += text.substr(0, length);
        } else if (meant == ":") {
            written += R"(\:)";
        } else if (meant == "%" && expands) {
            written += R"(\\%)";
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
    constexpr std::string_view begins = "text='";
    for (auto& option : command.options) {
        if (!ffmpeg::reading::holds_graph(option)) continue;
        auto& graph = *option.value;
        bool const expands = !graph.contains("expansion=none");
        for (auto at = graph.find(begins); at != graph.npos; at = graph.find(begins, at)) {
            at += begins.size();
            auto const end = end_of_text(graph, at);
            if (end == graph.npos) break;
            auto const text = as_meant(std::string_view(graph).substr(at, end - at), expands);
            graph.replace(at, end - at, text);
            at += text.size();
        }
    }
}

} // namespace aiselkwin_core::jobs::fitting
