/*
 * Cuts a message into plain text and blocks in one pass over its lines, where each fence ends one
 * segment and begins the next.
 */
#include "app/ui/chat/fences.h"

#include "core/base/text.h"

#include <algorithm>
#include <cstddef>

namespace AiSelkwin::ui::chat {

namespace {

namespace text = aiselkwin_core::text;

constexpr std::string_view fence = "```";

// Nothing but backticks: with a word after them the line belongs to the block.
bool closes(std::string_view line) {
    return line.find_first_not_of('`') == line.npos;
}

std::string_view without_last_line_feeds(std::string_view block) {
    // For a block of nothing but line feeds the search gives npos, and adding one wraps it to 0:
    // the block is empty.
    return block.substr(0, block.find_last_not_of("\r\n") + 1);
}

} // namespace

std::vector<Segment> split_fences(std::string_view message) {
    std::vector<Segment> segments;
    bool in_block = false;
    std::size_t start = 0; // of the segment
    for (std::size_t line = 0, next = 0; line < message.size(); line = next) {
        // One past the line feed, or the message's size on a last line without one: "a\nb" gives
        // 2, then 3.
        next = std::min(message.find('\n', line), message.size() - 1) + 1;
        auto const content = text::trim(message.substr(line, next - line));
        if (!content.starts_with(fence) || (in_block && !closes(content))) continue;
        auto const segment = message.substr(start, line - start);
        // An empty block is kept, empty text between two blocks is not.
        if (in_block)
            segments.push_back({true, without_last_line_feeds(segment)});
        else if (!segment.empty())
            segments.push_back({false, segment});
        in_block = !in_block;
        start = next;
    }
    auto const rest = message.substr(start);
    if (in_block)
        segments.push_back({true, without_last_line_feeds(rest)});
    else if (!rest.empty())
        segments.push_back({false, rest});
    return segments;
}

} // namespace AiSelkwin::ui::chat
