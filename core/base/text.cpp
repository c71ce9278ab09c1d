/*
 * Takes UTF-8 text apart by characters, words, lines and separators, and converts its case and
 * encoding, with ICU for decoding and character properties. Most loops rest on character_at():
 * they add its `length` to a byte offset, and as that is at least 1 before the end, they finish
 * even on broken bytes. Splitting and the ASCII functions look at bytes without decoding. Results
 * of type string_view point into the caller's text, which must outlive them.
 */
#include "core/base/text.h"

#include <algorithm>
#include <fmt/format.h>
#include <limits>
#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

namespace aiselkwin_core::text {

namespace {

constexpr char32_t replacement = 0xFFFD;

int icu_size(std::string_view text) { // ICU counts in 32 bits
    return static_cast<int>(std::min<std::size_t>(text.size(), std::numeric_limits<int>::max()));
}

using CaseMap = void (*)(char const*, std::uint32_t, icu::StringPiece, icu::ByteSink&, icu::Edits*,
                         UErrorCode&);

// The reserved size is a first guess, since mapping can lengthen text: "ŉ" takes two bytes, its
// upper case "ʼN" three. The sink appends to `result`, which grows as needed.
std::string map_case(CaseMap map, std::string_view text) {
    std::string result;
    result.reserve(text.size());
    icu::StringByteSink<std::string> sink(&result);
    UErrorCode error = U_ZERO_ERROR;
    map("", 0, icu::StringPiece(text.data(), icu_size(text)), sink, nullptr, error);
    return result;
}

// Bytes of multi-byte characters are all above 0x7F, so they pass unchanged.
char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
}

} // namespace

// The end is told by `length`, not by `value`: a NUL byte in the text also has value 0, but length
// 1. A lone 0xFF gives U+FFFD with length 1.
Character character_at(std::string_view text, std::size_t byte) {
    if (byte >= text.size()) return {};
    auto const* const bytes = reinterpret_cast<std::uint8_t const*>(text.data() + byte);
    // No UTF-8 sequence is longer than four bytes; the limit also lets the size fit an int however
    // long the text is.
    int const size = static_cast<int>(std::min<std::size_t>(text.size() - byte, 4));
    int length = 0;
    UChar32 value = 0;
    U8_NEXT(bytes, length, size, value);
    return {value < 0 ? replacement : static_cast<char32_t>(value), static_cast<std::size_t>(length)};
}

void append_character(std::string& text, char32_t c) {
    char bytes[4];
    int length = 0;
    UBool failed = false;
    U8_APPEND(bytes, length, 4, static_cast<UChar32>(c), failed);
    // Surrogates and values above 0x10FFFF have no UTF-8 form and become U+FFFD.
    if (failed)
        text += "\uFFFD";
    else
        text.append(bytes, static_cast<std::size_t>(length));
}

std::string_view trim_start(std::string_view text) {
    for (auto c = character_at(text, 0); c.length > 0 && is_space(c.value); c = character_at(text, 0))
        text.remove_prefix(c.length);
    return text;
}

std::string_view trim_end(std::string_view text) {
    while (!text.empty()) {
        // Steps back over at most three trail bytes to where the last character should begin. For
        // U+3000, the bytes E3 80 80, that is two steps, and all three bytes go at once.
        std::size_t start = text.size() - 1;
        while (start > 0 && text.size() - start < 4 && U8_IS_TRAIL(text[start]))
            --start;
        auto const c = character_at(text, start);
        // Decoding from `start` must end exactly at the end of the text. If it does not, the tail
        // is broken, which is no white space, and trimming stops there.
        if (c.length != text.size() - start || !is_space(c.value)) break;
        text.remove_suffix(c.length);
    }
    return text;
}

std::string_view trim(std::string_view text) {
    return trim_end(trim_start(text));
}

std::string_view first_word(std::string_view text) {
    text = trim_start(text);
    std::size_t end = 0;
    // The first test reads at 0, where `end` still is; later ones read at `end`, behind the
    // characters already taken.
    for (auto c = character_at(text, 0); c.length > 0 && !is_space(c.value); c = character_at(text, end))
        end += c.length;
    return text.substr(0, end);
}

std::vector<std::string_view> words(std::string_view text) {
    std::vector<std::string_view> found;
    for (auto word = first_word(text); !word.empty(); word = first_word(text)) {
        found.push_back(word);
        // `word` points into `text`, so the difference of the pointers also covers the white space
        // before it: of "  ab c", four bytes go and " c" is left.
        text.remove_prefix(static_cast<std::size_t>(word.data() + word.size() - text.data()));
    }
    return found;
}

std::string to_lower(std::string_view text) {
    return map_case(&icu::CaseMap::utf8ToLower, text);
}

std::string to_upper(std::string_view text) {
    return map_case(&icu::CaseMap::utf8ToUpper, text);
}

std::string ascii_lower(std::string_view text) {
    std::string result(text);
    std::ranges::transform(result, result.begin(), lower);
    return result;
}

bool equal_ignoring_ascii_case(std::string_view a, std::string_view b) {
    // Only A to Z are folded, so "É" and "é" stay different.
    return std::ranges::equal(a, b, {}, lower, lower);
}

bool is_letter(char32_t c) {
    return u_isUAlphabetic(static_cast<UChar32>(c));
}

// Wider than the digits 0 to 9: "½" and the Roman numeral "Ⅷ" count as well.
bool is_number(char32_t c) {
    auto const category = u_charType(static_cast<UChar32>(c));
    return category == U_DECIMAL_DIGIT_NUMBER || category == U_LETTER_NUMBER || category == U_OTHER_NUMBER;
}

bool is_space(char32_t c) {
    return u_isUWhiteSpace(static_cast<UChar32>(c));
}

bool is_control(char32_t c) {
    return u_charType(static_cast<UChar32>(c)) == U_CONTROL_CHAR;
}

std::size_t count_characters(std::string_view text) {
    std::size_t count = 0;
    for (std::size_t byte = 0; byte < text.size(); ++count)
        byte += character_at(text, byte).length;
    return count;
}

std::string_view first_characters(std::string_view text, std::size_t count) {
    std::size_t byte = 0;
    for (; count > 0 && byte < text.size(); --count)
        byte += character_at(text, byte).length;
    return text.substr(0, byte);
}

// Counts from the front, so that the cut falls where forward decoding puts it, broken bytes
// included. For the last two of "ñab", one of three characters is skipped, which is two bytes.
std::string_view last_characters(std::string_view text, std::size_t count) {
    std::size_t const all = count_characters(text);
    if (all <= count) return text;
    return text.substr(first_characters(text, all - count).size());
}

std::string_view first_bytes(std::string_view text, std::size_t count) {
    if (text.size() <= count) return text;
    // The text is longer than `count` here, so text[count] exists. If that byte continues a
    // character, the cut moves back to the character's start: "aé" cut to two bytes becomes "a".
    while (count > 0 && U8_IS_TRAIL(text[count]))
        --count;
    return text.substr(0, count);
}

bool is_valid_utf8(std::string_view text) {
    for (std::size_t byte = 0; byte < text.size();) {
        if (U8_IS_SINGLE(text[byte])) { // most bytes of most files
            ++byte;
            continue;
        }
        auto const c = character_at(text, byte);
        // character_at() gives U+FFFD for broken bytes and for a real U+FFFD alike; only the bytes
        // themselves tell them apart.
        if (c.value == replacement && text.substr(byte, c.length) != "\uFFFD") return false;
        byte += c.length;
    }
    return true;
}

std::string with_replacements(std::string_view bytes) {
    if (is_valid_utf8(bytes)) return std::string(bytes);
    std::string result;
    result.reserve(bytes.size() + 16);
    for (std::size_t byte = 0; byte < bytes.size();) {
        auto const c = character_at(bytes, byte);
        append_character(result, c.value);
        byte += c.length;
    }
    return result;
}

std::u16string to_utf16(std::string_view text) {
    std::u16string result;
    // Enough for any input: no character needs more UTF-16 units than it has bytes.
    result.reserve(text.size());
    for (std::size_t byte = 0; byte < text.size();) {
        auto const c = character_at(text, byte);
        // Beyond 16 bits a character takes two units: U+1F600 becomes D83D DE00.
        if (c.value >= 0x10000) {
            result += static_cast<char16_t>(U16_LEAD(c.value));
            result += static_cast<char16_t>(U16_TRAIL(c.value));
        } else {
            result += static_cast<char16_t>(c.value);
        }
        byte += c.length;
    }
    return result;
}

std::string_view without_byte_order_mark(std::string_view text) {
    return text.substr(text.starts_with("\xEF\xBB\xBF") ? 3 : 0);
}

// Gives at least one part, so callers may use back(): "" yields one empty part, and "a," yields
// "a" and an empty one.
std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (;;) {
        std::size_t const end = text.find(separator);
        parts.push_back(text.substr(0, end));
        if (end == std::string_view::npos) return parts;
        text.remove_prefix(end + 1);
    }
}

std::vector<std::string_view> lines(std::string_view text) {
    // A final line feed ends the last line and does not begin another: "a\nb\n" has two lines,
    // "\n" has one empty line, and "" has none.
    if (text.ends_with('\n'))
        text.remove_suffix(1);
    else if (text.empty())
        return {};
    auto parts = split(text, '\n');
    for (auto& line : parts)
        if (line.ends_with('\r')) line.remove_suffix(1);
    return parts;
}

std::optional<std::pair<std::string_view, std::string_view>> split_once(std::string_view text,
                                                                        std::string_view separator) {
    // Only the first separator counts: "a=b=c" at "=" gives "a" and "b=c".
    std::size_t const at = text.find(separator);
    if (at == std::string_view::npos) return std::nullopt;
    return std::pair(text.substr(0, at), text.substr(at + separator.size()));
}

std::string quoted(std::string_view text) {
    std::string result = "\"";
    for (std::size_t at = 0; at < text.size();) {
        auto const c = character_at(text, at);
        if (c.value == '"' || c.value == '\\')
            (result += '\\') += static_cast<char>(c.value);
        else if (c.value == '\n')
            result += "\\n";
        else if (c.value == '\r')
            result += "\\r";
        else if (c.value == '\t')
            result += "\\t";
        else if (is_control(c.value))
            result += fmt::format("\\u{{{:x}}}", static_cast<std::uint32_t>(c.value));
        else
            append_character(result, c.value);
        at += c.length;
    }
    return result + '"';
}

std::string replace_all(std::string_view text, std::string_view what, std::string_view with) {
    std::string result;
    for (;;) {
        // An empty `what` would be found at 0 again and again without shortening the text; it
        // counts as not found, and the text comes back unchanged.
        std::size_t const at = what.empty() ? std::string_view::npos : text.find(what);
        result += text.substr(0, at);
        if (at == std::string_view::npos) return result;
        result += with;
        text.remove_prefix(at + what.size());
    }
}

} // namespace aiselkwin_core::text
