/*
 * Parses the date forms of mail and HTTP headers and of JSON into a moment of the system clock.
 * Both parsers cut the text into fields, pass them to the same helpers for day, time and zone, and
 * add the results up. Each helper returns nullopt for a field it refuses, and one refused field
 * makes the whole date nullopt.
 */
#include "core/providers/dates.h"

#include "core/base/numbers.h"
#include "core/base/text.h"

#include <algorithm>
#include <array>

namespace aiselkwin_core::providers {

using std::chrono::system_clock;

namespace {

// The check for digits comes first so that a sign or a blank is refused whatever the number parser
// would accept.
std::optional<int> digits(std::string_view text) {
    if (!std::ranges::all_of(text, text::is_ascii_digit)) return std::nullopt;
    return numbers::parse<int>(text);
}

// Takes optionals so that callers can hand over the results of digits() unchecked.
std::optional<std::chrono::sys_days> day_of(std::optional<int> year, std::optional<int> month,
                                            std::optional<int> day) {
    if (!year || !month || !day) return std::nullopt;
    if (*year < 1678 || *year > 2261) return std::nullopt; // the clock counts nanoseconds and holds no others
    std::chrono::year_month_day const date(std::chrono::year(*year),
                                           std::chrono::month(static_cast<unsigned>(*month)),
                                           std::chrono::day(static_cast<unsigned>(*day)));
    // Refuses days that the calendar lacks, such as 30 February, and months outside 1 to 12.
    if (!date.ok()) return std::nullopt;
    return date;
}

// "08:49:37"; a leap second counts as the one before it
std::optional<std::chrono::seconds> time_of_day(std::string_view text) {
    // Seconds may be left out: "08:49" becomes "08:49:00", whose eight characters end the
    // recursion.
    if (text.size() == 5) return time_of_day(std::string(text) + ":00");
    if (text.size() != 8 || text[2] != ':' || text[5] != ':') return std::nullopt;
    auto const hour = digits(text.substr(0, 2)), minute = digits(text.substr(3, 2)),
               second = digits(text.substr(6));
    if (!hour || !minute || !second || *hour > 23 || *minute > 59 || *second > 60) return std::nullopt;
    return std::chrono::hours(*hour) + std::chrono::minutes(*minute) +
           std::chrono::seconds(std::min(*second, 59));
}

// "+0200", how far the local time is ahead
std::optional<std::chrono::minutes> zone(std::string_view text) {
    if (text.size() != 5 || (text[0] != '+' && text[0] != '-')) return std::nullopt;
    auto const hours = digits(text.substr(1, 2)), minutes = digits(text.substr(3));
    if (!hours || !minutes || *hours > 23 || *minutes > 59) return std::nullopt;
    auto const offset = std::chrono::hours(*hours) + std::chrono::minutes(*minutes);
    // The sign covers hours and minutes together: "-0730" is minus 450 minutes.
    return text[0] == '-' ? -offset : offset;
}

} // namespace

std::optional<system_clock::time_point> parse_header_date(std::string_view text) {
    constexpr std::array<std::string_view, 12> months = {"jan", "feb", "mar", "apr", "may", "jun",
                                                         "jul", "aug", "sep", "oct", "nov", "dec"};
    constexpr std::array<std::string_view, 7> weekdays = {"mon", "tue", "wed", "thu", "fri", "sat", "sun"};
    if (auto const parts = text::split_once(text, ",")) {
        // The weekday may be missing, but if there is a comma, a weekday must stand before it.
        // Whether it fits the date is not checked.
        if (std::ranges::find(weekdays, text::ascii_lower(text::trim(parts->first))) == weekdays.end())
            return std::nullopt;
        text = parts->second;
    }
    auto const words = text::words(text);
    // Day, month, year, time and zone; years of two digits are refused.
    if (words.size() != 5 || words[2].size() != 4) return std::nullopt;
    // An unknown name gives 12 + 1 = 13, which day_of() then refuses.
    auto const month = std::ranges::find(months, text::ascii_lower(words[1])) - months.begin() + 1;
    auto const day = day_of(digits(words[2]), static_cast<int>(month), digits(words[0]));
    auto const time = time_of_day(words[3]);
    auto const offset = zone(words[4] == "GMT" || words[4] == "UT" ? "+0000" : words[4]);
    if (!day || !time || !offset) return std::nullopt;
    // The offset is taken away to get UTC: 10:00 at +0200 is 08:00.
    return *day + *time - *offset;
}

std::optional<system_clock::time_point> parse_json_date(std::string_view text) {
    constexpr std::size_t head = 19; // "2024-08-04T08:52:19"
    // The length is tested first, which makes the fixed positions below valid and leaves at least
    // one character for the zone.
    if (text.size() <= head || text[4] != '-' || text[7] != '-' || (text[10] != 'T' && text[10] != 't'))
        return std::nullopt;
    auto const day = day_of(digits(text.substr(0, 4)), digits(text.substr(5, 2)), digits(text.substr(8, 2)));
    auto const time = time_of_day(text.substr(11, 8));
    auto rest = text.substr(head);
    auto fraction = std::chrono::nanoseconds(0);
    if (rest.starts_with('.')) {
        // Counted from the start of rest, point included: for ".385-07:00" it is 4, so the digits
        // are the three characters from position 1.
        auto const end = std::ranges::find_if_not(rest.substr(1), text::is_ascii_digit) - rest.begin();
        auto nine = std::string(rest.substr(1, static_cast<std::size_t>(end) - 1));
        if (nine.empty()) return std::nullopt;
        // Pads or cuts to nanoseconds: "385" becomes "385000000", and digits after the ninth are
        // dropped. Nine digits still fit an int.
        nine.resize(9, '0');
        fraction = std::chrono::nanoseconds(digits(nine).value_or(0));
        rest.remove_prefix(static_cast<std::size_t>(end));
    }
    // Without its colon "-07:00" is the "-0700" that zone() reads; any other ending is refused.
    auto const offset = rest == "Z" || rest == "z"           ? zone("+0000")
                        : rest.size() == 6 && rest[3] == ':' ? zone(std::string(rest).erase(3, 1))
                                                             : std::nullopt;
    if (!day || !time || !offset) return std::nullopt;
    return *day + *time - *offset + std::chrono::floor<system_clock::duration>(fraction);
}

} // namespace aiselkwin_core::providers
