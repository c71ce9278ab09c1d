/*
 * Finds the format that a name stands for, sends reading and writing to the reader or writer of a
 * format, and turns a written time into milliseconds. parse and write_text know nothing of the
 * formats themselves and pass the whole job on. parse_timestamp takes a time apart from its end:
 * the fraction first, then hours if there are any, then minutes and seconds. Nothing here keeps
 * state between calls.
 */
#include "core/subtitles/formats.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/subtitles/readers.h"

#include <algorithm>

namespace aiselkwin_core::subtitles::formats {

namespace {

// The limit on the length also bounds the value: six digits of hours stay below 3.6 trillion
// milliseconds, so the sum in parse_timestamp cannot overflow.
std::optional<std::uint64_t> digits(std::string_view text, std::size_t most) {
    if (text.size() > most || !std::ranges::all_of(text, text::is_ascii_digit)) return std::nullopt;
    return numbers::parse<std::uint64_t>(text);
}

} // namespace

std::optional<SubtitleFormat> subtitle_format_from_name(std::string_view name) {
    name = text::trim(name);
    if (name.starts_with('.')) name.remove_prefix(1);
    std::string const lower = text::ascii_lower(name);
    if (lower == "srt" || lower == "subrip") return SubtitleFormat::Srt;
    if (lower == "vtt" || lower == "webvtt") return SubtitleFormat::Vtt;
    if (lower == "ass" || lower == "ssa") return SubtitleFormat::Ass;
    return std::nullopt;
}

std::expected<ParsedSubtitles, SubtitleError> parse(std::string_view text, SubtitleFormat format) {
    switch (format) {
    case SubtitleFormat::Srt:
        return parse_subrip(text);
    case SubtitleFormat::Vtt:
        return parse_webvtt(text);
    case SubtitleFormat::Ass:
        break;
    }
    // ASS breaks out of the switch to this line, so that the function has a return on every path.
    return parse_ass(text);
}

std::string write_text(SubtitleDocument const& document) {
    switch (document.format) {
    case SubtitleFormat::Srt:
        return write_subrip(document);
    case SubtitleFormat::Vtt:
        return write_webvtt(document);
    case SubtitleFormat::Ass:
        break;
    }
    return write_ass(document);
}

std::optional<std::uint64_t> parse_timestamp(std::string_view text) {
    std::size_t const point = text.find_first_of(",.");
    std::uint64_t milliseconds = 0;
    if (point != std::string_view::npos) {
        std::string_view const fraction = text.substr(point + 1);
        auto const value = digits(fraction, 3);
        if (!value) return std::nullopt;
        constexpr int scale[] = {0, 100, 10, 1};
        // The number of digits decides their worth: "4" is 400 ms, "45" is 450 and "456" is 456.
        milliseconds = *value * static_cast<std::uint64_t>(scale[fraction.size()]);
    }

    std::string_view clock = text.substr(0, point);
    std::uint64_t hours = 0;
    // Hours are there only with two colons. With more, the seconds below still hold a colon and
    // digits refuses them.
    if (std::ranges::count(clock, ':') == 2) {
        std::size_t const colon = clock.find(':');
        auto const value = digits(clock.substr(0, colon), 6);
        if (!value) return std::nullopt;
        hours = *value;
        clock.remove_prefix(colon + 1);
    }
    std::size_t const colon = clock.find(':');
    if (colon == std::string_view::npos) return std::nullopt;
    auto const minutes = digits(clock.substr(0, colon), 2);
    auto const seconds = digits(clock.substr(colon + 1), 2);
    if (!minutes || !seconds || *minutes > 59 || *seconds > 59) return std::nullopt;
    // "1:2:3.4" gives 3'600'000 + 120'000 + 3000 + 400 = 3'723'400.
    return hours * 3'600'000 + *minutes * 60'000 + *seconds * 1000 + milliseconds;
}

} // namespace aiselkwin_core::subtitles::formats
