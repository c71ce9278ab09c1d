/*
 * Copies the text character by character, putting a space for each control character, until
 * character_at reports a length of zero.
 */
#include "core/chat/prompt/one_line.h"

#include "core/base/text.h"

namespace aiselkwin_core::chat::prompt {

std::string one_line(std::string_view text) {
    std::string line;
    for (auto next = text::character_at(text, 0); next.length > 0; next = text::character_at(text, 0)) {
        text::append_character(line, text::is_control(next.value) ? U' ' : next.value);
        text.remove_prefix(next.length);
    }
    return line;
}

} // namespace aiselkwin_core::chat::prompt
