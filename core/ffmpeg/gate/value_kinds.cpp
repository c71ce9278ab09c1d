/*
 * Tests an option's value against the kind asked for, and words what was expected. Both public
 * functions choose by the alternative that the ValueKind holds: a Form goes through a switch, the
 * others carry their own bounds or words. The small tests build on each other, from is_run up to
 * is_decimal, is_file_index and is_stream_map, and shorten their own copy of the view, never the
 * caller's text. A new Form needs a case in both matches and expected, or its values are all
 * refused with an empty explanation.
 */
#include "core/ffmpeg/gate/value_kinds.h"

#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/gate/file_names.h"

#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>

namespace aiselkwin_core::ffmpeg::gate {

namespace {

// Eighteen nines stay below the largest, 9223372036854775807; nineteen digits can pass it.
constexpr std::size_t most_digits = 18; // what a signed 64-bit number always holds

// ffmpeg's own abbreviations.
constexpr std::string_view rate_names[] = {"ntsc",  "pal",  "qntsc", "qpal",
                                           "sntsc", "spal", "film",  "ntsc-film"};
constexpr std::string_view size_names[] = {
    "ntsc",   "pal",    "qntsc",  "qpal",    "sntsc",  "spal",   "film",    "ntsc-film", "sqcif",
    "qcif",   "cif",    "4cif",   "16cif",   "qqvga",  "qvga",   "vga",     "svga",      "xga",
    "uxga",   "qxga",   "sxga",   "qsxga",   "hsxga",  "wvga",   "wxga",    "wsxga",     "wuxga",
    "woxga",  "wqsxga", "wquxga", "whsxga",  "whuxga", "cga",    "ega",     "hd480",     "hd720",
    "hd1080", "2k",     "2kflat", "2kscope", "4k",     "4kflat", "4kscope", "nhd",       "hqvga",
    "wqvga",  "fwqvga", "hvga",   "qhd",     "2kdci",  "4kdci",  "uhd2160", "uhd4320"};

// Compares exactly: "NTSC" is not "ntsc".
bool contains(std::span<std::string_view const> words, std::string_view word) {
    return std::ranges::find(words, word) != words.end();
}

// Shortens the caller's view, by one character at most: of "--5" a "-5" is left, which the digit
// tests then refuse.
bool drop_prefix(std::string_view& text, char c) {
    if (!text.starts_with(c)) return false;
    text.remove_prefix(1);
    return true;
}

bool is_name_character(char c) {
    return text::is_ascii_letter(c) || text::is_ascii_digit(c) || c == '_';
}
bool is_word_character(char c) {
    return is_name_character(c) || c == '.' || c == '+' || c == '-';
}

// An empty text is refused here, as all_of would accept it. The tests built on this one rely on
// that for missing parts, such as the digits behind a final dot.
bool is_run(std::string_view text, std::size_t longest, bool (*wanted)(char)) {
    return !text.empty() && text.size() <= longest && std::ranges::all_of(text, wanted);
}
bool is_digits(std::string_view text, std::size_t longest = most_digits) {
    return is_run(text, longest, [](char c) { return text::is_ascii_digit(c); });
}
bool is_word(std::string_view text) {
    return is_run(text, 32, is_word_character);
}
bool is_name(std::string_view text) {
    return is_run(text, 32, is_name_character);
}
// Looks for a digit other than zero without parsing, so it serves decimals too: "0.5" is positive,
// "0.00" is not. The form has to be tested separately.
bool is_positive(std::string_view digits) {
    return digits.find_first_of("123456789") != std::string_view::npos;
}

// Goes by characters and not by bytes, since a control character outside ASCII takes more than one
// byte.
bool has_control_character(std::string_view text) {
    for (std::size_t at = 0; at < text.size();) {
        auto const c = text::character_at(text, at);
        if (text::is_control(c.value)) return true;
        at += c.length;
    }
    return false;
}

// Digits are needed on both sides of a dot: "1.5" fits, ".5" and "5." do not, and "1.2.3" fails
// because "2.3" is not all digits.
bool is_decimal(std::string_view text) {
    auto const dot = text.find('.');
    if (dot == std::string_view::npos) return is_digits(text);
    return is_digits(text.substr(0, dot)) && is_digits(text.substr(dot + 1));
}

// Neither side may be zero: "30000:1001" fits, "16:0" does not.
bool is_positive_ratio(std::string_view text) {
    auto const parts = text::split_once(text, ":");
    return parts && is_digits(parts->first) && is_positive(parts->first) && is_digits(parts->second) &&
           is_positive(parts->second);
}

// "0:s:0" is file 0 with the stream specifier "s:0"; without a colon the whole text must be
// digits, after one optional minus.
bool is_file_index(std::string_view text) {
    drop_prefix(text, '-');
    auto const parts = text::split_once(text, ":");
    if (!parts) return is_digits(text);
    return is_digits(parts->first) && is_stream_specifier(parts->second);
}

bool is_time(std::string_view text) {
    drop_prefix(text, '-');
    auto const fields = text::split(text, ':');
    if (fields.size() > 1)
        return fields.size() <= 3 && is_decimal(fields.back()) &&
               std::all_of(fields.begin(), fields.end() - 1, [](auto field) { return is_digits(field, 6); });
    // "s" has to come last: "5ms" ends with it too, and would be cut to "5m" and refused.
    for (std::string_view const unit : {"ms", "us", "s"})
        if (text.ends_with(unit)) return is_decimal(text.substr(0, text.size() - unit.size()));
    return is_decimal(text);
}

bool is_bitrate(std::string_view text) {
    // One suffix at most is taken off: "128k" leaves "128", and "k" alone leaves nothing, which
    // is_decimal refuses.
    if (!text.empty() && std::string_view("kKMG").contains(text.back())) text.remove_suffix(1);
    return is_decimal(text);
}

bool is_video_size(std::string_view text) {
    if (contains(size_names, text)) return true;
    auto const sides = text::split_once(text, "x");
    return sides && is_digits(sides->first, 5) && is_digits(sides->second, 5);
}

// Either a label in brackets, as a filtergraph names its outputs, or a file index with its marks.
// The '?' has to go before is_file_index, which knows no such character: "1:a?" is tested as
// "1:a".
bool is_stream_map(std::string_view text) {
    if (text.size() >= 2 && text.starts_with('[') && text.ends_with(']'))
        return is_name(text.substr(1, text.size() - 2));
    drop_prefix(text, '-');
    if (text.ends_with('?')) text.remove_suffix(1);
    return is_file_index(text);
}

// The key must be one word, while the value is free text and may hold blanks.
bool is_key_value(std::string_view text) {
    auto const parts = text::split_once(text, "=");
    return parts && text.size() <= 1024 && is_word(parts->first) && !parts->second.contains(';') &&
           !has_control_character(parts->second);
}

bool is_input_file(std::string_view text) {
    return !text.empty() && text.size() <= 1024 && !text.starts_with('-') && !text.contains('|') &&
           !begins_counter(text) && !has_control_character(text);
}

bool matches(Form form, std::string_view value) {
    switch (form) {
    case Form::NoValue:
        // Whatever value is offered to an option that takes none is refused, an empty one
        // included.
        return false;
    case Form::Time:
        return is_time(value);
    case Form::Number:
        drop_prefix(value, '-');
        return is_decimal(value);
    case Form::Bool:
        return value == "0" || value == "1";
    case Form::Bitrate:
        return is_bitrate(value);
    case Form::FrameRate:
        return (is_decimal(value) && is_positive(value)) || is_positive_ratio(value) ||
               contains(rate_names, value);
    case Form::VideoSize:
        return is_video_size(value);
    case Form::AspectRatio:
        return is_positive_ratio(value) || (is_decimal(value) && is_positive(value));
    case Form::Word:
    case Form::Codec:
        return is_word(value);
    case Form::StreamMap:
        return is_stream_map(value);
    case Form::FileIndex:
        return is_file_index(value);
    case Form::KeyValue:
        return is_key_value(value);
    case Form::BitstreamFilters:
        return std::ranges::all_of(text::split(value, ','), is_name);
    case Form::Graph:
        // Fifty passages of a recording with a track for each of six voices take 39,000.
        return !value.empty() && value.size() <= 65536 && !has_control_character(value);
    case Form::InputFile:
        return is_input_file(value);
    }
    return false;
}

// The sign is taken off, the digits are read and the sign is put back: with bounds 0 to 51, "-5"
// becomes 5, then -5, and is refused. The digits are tested before parsing, because value_or would
// make a zero of a failed parse; their limited length also keeps the number and its negation from
// overflowing.
bool matches(Integer const& bounds, std::string_view value) {
    bool const negative = drop_prefix(value, '-');
    if (!is_digits(value)) return false;
    auto const size = numbers::parse<std::int64_t>(value).value_or(0);
    auto const number = negative ? -size : size;
    return number >= bounds.min && number <= bounds.max;
}

bool matches(OneOf const& choice, std::string_view value) {
    return contains(choice.words, value);
}

// Cuts at each sign and looks up the word before it: "+faststart+frag_keyframe" gives "faststart",
// then "frag_keyframe", where no sign is left and the loop ends. A doubled or final sign gives an
// empty word, which has to be in the list like any other.
bool matches(Flags const& flags, std::string_view value) {
    if (!drop_prefix(value, '+')) drop_prefix(value, '-');
    while (true) {
        auto const end = value.find_first_of("+-");
        if (!contains(flags.words, value.substr(0, end))) return false;
        if (end == std::string_view::npos) return true;
        value.remove_prefix(end + 1);
    }
}

// Has to be kept in step with matches: the examples named here must be values that it accepts.
std::string_view expected(Form form) {
    switch (form) {
    case Form::NoValue:
        return "";
    case Form::Time:
        return "expected a time such as 90, 1.5 or 00:01:30";
    case Form::Number:
        return "expected a number such as 23 or 0.5";
    case Form::Bool:
        return "expected 0 or 1";
    case Form::Bitrate:
        return "expected a bitrate such as 128k or 2M";
    case Form::FrameRate:
        return "expected a frame rate such as 25, 30000:1001 or ntsc";
    case Form::VideoSize:
        return "expected a size such as 1280x720";
    case Form::AspectRatio:
        return "expected an aspect ratio such as 16:9";
    case Form::Word:
    case Form::Codec:
        return "expected one word of letters, digits, '_', '.', '+' or '-'";
    case Form::StreamMap:
        return "expected a stream map such as 0, 0:v:0, 0:V:0, 1:a? or -0:s";
    case Form::FileIndex:
        return "expected a file index such as 0, -1 or 0:s:0";
    case Form::KeyValue:
        return "expected key=value, the key one word, the value without ';'";
    case Form::BitstreamFilters:
        return "expected bitstream filter names separated by commas";
    case Form::Graph:
        return "expected a filtergraph";
    case Form::InputFile:
        return "expected one file of the video's folder: no %03d pattern, no '|', not starting with '-'";
    }
    return "";
}

} // namespace

// One to four names between colons, so "a:0" fits. is_file_index uses it for what follows the
// file's number.
bool is_stream_specifier(std::string_view text) {
    auto const parts = text::split(text, ':');
    return parts.size() <= 4 && std::ranges::all_of(parts, is_name);
}

bool value_matches_kind(ValueKind const& kind, std::string_view value) {
    // The alternative held selects the overload of matches. The view is passed by value, so what
    // drop_prefix removes there is still in the caller's.
    return std::visit([value](auto const& form) { return matches(form, value); }, kind);
}

// For Form::NoValue the text is empty, so a caller that joins it to a sentence has to allow for
// that.
std::string expected_value_text(ValueKind const& kind) {
    return match(
        kind, [](Form form) { return std::string(expected(form)); },
        [](Integer const& bounds) {
            return fmt::format("expected a whole number from {} to {}", bounds.min, bounds.max);
        },
        [](OneOf const& choice) { return fmt::format("expected one of: {}", fmt::join(choice.words, ", ")); },
        [](Flags const& flags) {
            return fmt::format("expected flags among: {}", fmt::join(flags.words, ", "));
        });
}

} // namespace aiselkwin_core::ffmpeg::gate
