#pragma once

// Text is UTF-8. Trimming, letter case and "is it a letter" follow Unicode, never the desktop's locale.
// Functions that take text accept invalid UTF-8 and treat each broken byte sequence as one replacement
// character.

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::text {

// Unicode White_Space at both ends, or at one.
std::string_view trim(std::string_view text);
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);

// What stands between White_Space: "a  b" has two words.
std::string_view first_word(std::string_view text); // empty without one
std::vector<std::string_view> words(std::string_view text);

std::string to_lower(std::string_view text); // full lower-casing, root locale
std::string to_upper(std::string_view text);
std::string ascii_lower(std::string_view text);
bool equal_ignoring_ascii_case(std::string_view a, std::string_view b);

bool is_letter(char32_t c);  // Alphabetic
bool is_number(char32_t c);  // Numeric
bool is_space(char32_t c);   // White_Space
bool is_control(char32_t c); // general category Cc
constexpr bool is_ascii_digit(char c) {
    return c >= '0' && c <= '9';
}
constexpr bool is_ascii_letter(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// One character and the bytes it takes; `length` is 0 at the end of the text.
struct Character {
    char32_t value = 0;
    std::size_t length = 0;
};
Character character_at(std::string_view text, std::size_t byte);
void append_character(std::string& text, char32_t c);

std::size_t count_characters(std::string_view text);
std::string_view first_characters(std::string_view text, std::size_t count); // never cuts inside a character
std::string_view last_characters(std::string_view text, std::size_t count);
// The longest beginning of at most so many bytes that ends between characters.
std::string_view first_bytes(std::string_view text, std::size_t count);

bool is_valid_utf8(std::string_view text);
std::string with_replacements(std::string_view bytes); // each invalid sequence becomes U+FFFD
std::u16string to_utf16(std::string_view text);

// As some editors write it at the start of a file.
std::string_view without_byte_order_mark(std::string_view text);

std::vector<std::string_view> split(std::string_view text, char separator); // "a,,b" gives three
// Without their line feeds; a CR before one is left out, too.
std::vector<std::string_view> lines(std::string_view text);
std::optional<std::pair<std::string_view, std::string_view>> split_once(std::string_view text,
                                                                        std::string_view separator);
// Between double quotes, with backslashes before what would mislead: quotes, backslashes, control characters.
std::string quoted(std::string_view text);
std::string replace_all(std::string_view text, std::string_view what, std::string_view with);

} // namespace aiselkwin_core::text
