#pragma once

// The one piece of markup that chat texts have: blocks between lines that start with three backticks.

#include <string_view>
#include <vector>

namespace AiSelkwin::ui::chat {

struct Segment {
    bool is_block = false;
    std::string_view text; // a part of the message, without the fences
};

// In the order of the text. A fence that is never closed makes a block of the rest.
std::vector<Segment> split_fences(std::string_view text);

} // namespace AiSelkwin::ui::chat
