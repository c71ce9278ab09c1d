/*
 * Looks for characters that do not show, and takes them out. Both jobs walk the text one whole
 * character at a time and ask is_unseen, so they agree on what counts; names are held to a wider
 * set.
 */
#include "core/ffmpeg/gate/unseen.h"

#include "core/base/text.h"

namespace aiselkwin_core::ffmpeg::gate {

namespace {

// Letters that are empty, and could push a line away: of Korean and of Braille.
bool is_blank_letter(char32_t c) {
    return c == 0x115F || c == 0x1160 || c == 0x2800 || c == 0x3164 || c == 0xFFA0;
}

bool is_unseen(char32_t c) {
    // The ranges take in the line and paragraph separators, the embeddings and overrides, and the
    // isolates.
    return text::is_control(c) || is_blank_letter(c) || c == 0x061C || (c >= 0x2028 && c <= 0x202E) ||
           (c >= 0x2066 && c <= 0x2069);
}

template <class Predicate> bool holds(std::string_view text, Predicate const& wanted) {
    for (std::size_t at = 0; at < text.size();) {
        auto const c = text::character_at(text, at);
        if (wanted(c.value)) return true;
        at += c.length;
    }
    return false;
}

} // namespace

bool holds_unseen(std::string_view text) {
    return holds(text, is_unseen);
}

std::string without_unseen(std::string_view text) {
    std::string seen;
    for (std::size_t at = 0; at < text.size();) {
        auto const c = text::character_at(text, at);
        // Copied by its full length, so a character of several bytes stays whole. A direction mark
        // inside a word goes without leaving a gap.
        if (!is_unseen(c.value))
            seen += text.substr(at, c.length);
        else if (text::is_space(c.value))
            seen += ' ';
        at += c.length;
    }
    return seen;
}

bool is_misleading_name(std::string_view file_name) {
    return holds(file_name, [](char32_t c) { return is_unseen(c) || c == 0x200E || c == 0x200F; });
}

} // namespace aiselkwin_core::ffmpeg::gate
