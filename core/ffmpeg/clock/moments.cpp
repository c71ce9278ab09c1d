/*
 * Gathers the times at which a filter's effect changes, and narrows the stretch that fades leave
 * lit. Moments::add scans every parameter of a filter for times that "t" is compared with or
 * reckoned from, then lets fade_of turn a fade or afade into a start and an end. Calls add up in
 * the same object: named grows, while lit_from only rises and lit_until only falls.
 * fades_in_from_zero shares fade_of, so both judge a fade alike.
 */
#include "core/ffmpeg/clock/moments.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/ffmpeg/reading.h"

#include <algorithm>
#include <optional>
#include <string_view>

namespace aiselkwin_core::ffmpeg::clock {

namespace {

struct Fade {
    bool out = false;
    bool of_layer = false; // what lies under it stays
    Duration start, end;
};

std::optional<Fade> fade_of(graph::FilterNode const& filter, double frame_rate) {
    using graph::value_of;
    if (filter.name != "fade" && filter.name != "afade") return std::nullopt;
    auto const time = [&](std::string_view in_seconds, std::string_view in_pictures) {
        if (auto const read = reading::read_time(in_seconds)) return std::optional(read->size);
        auto const pictures = numbers::parse<double>(in_pictures);
        // Counted only when no time in seconds can be read: 50 pictures at 25 a second are 2
        // seconds.
        return pictures ? Duration::of_seconds(*pictures / frame_rate) : std::nullopt;
    };
    auto const start = time(value_of(filter, "start_time", "st"), value_of(filter, "start_frame", "s", 1));
    auto const length = time(value_of(filter, "duration", "d"), value_of(filter, "nb_frames", "n", 2));
    // The type must be given as "out"; anything else, also none, counts as a fade-in. Without a
    // length the fade lasts 1 second.
    return Fade{.out = value_of(filter, "type", "t", 0) == "out",
                .of_layer = value_of(filter, "alpha", "alpha") == "1",
                .start = start.value_or(Duration()),
                .end = start.value_or(Duration()) + length.value_or(seconds(1))};
}

// 2 and 5 in "if(between(t,2,5),1,0)".
void add_compared(std::string_view expression, std::vector<Duration>& moments) {
    auto const text = text::replace_all(expression, " ", "");
    constexpr std::string_view begins = "(t,";
    for (auto at = text.find(begins); at != std::string::npos; at = text.find(begins, at)) {
        at += begins.size();
        // Without a closing bracket the count is huge, and substr stops at the end of the text.
        for (auto const number : text::split(std::string_view(text).substr(at, text.find(')', at) - at), ','))
            if (auto const time = reading::read_time(number)) moments.push_back(time->size);
    }
}

// 60 in "w-80*(t-60)"; "w-80*t" moves from 0 on.
void add_reckoned(std::string_view expression, std::vector<Duration>& moments) {
    auto const belongs_to_word = [&](std::size_t at) {
        return at < expression.size() && (text::is_ascii_letter(expression[at]) ||
                                          text::is_ascii_digit(expression[at]) || expression[at] == '_');
    };
    for (auto at = expression.find('t'); at != expression.npos; at = expression.find('t', at + 1)) {
        auto const rest = expression.substr(at + 1);
        // Passes over the t in "out" or "t2", and over "(t,2)", which add_compared reads.
        if ((at > 0 && belongs_to_word(at - 1)) || belongs_to_word(at + 1) || rest.starts_with(',')) continue;
        // In "-60)" the first character that is no digit stands at 3, so 3 - 1 = 2 characters are
        // taken.
        auto const begin =
            rest.starts_with('-') ? rest.substr(1, rest.find_first_not_of("0123456789.", 1) - 1) : "0";
        if (auto const time = reading::read_time(begin)) moments.push_back(time->size);
    }
}

// Of a text, only what it works out: "%{eif:10-t:d}".
std::string_view expression_in(graph::FilterParam const& parameter) {
    std::string_view const value = parameter.value;
    // A text without "%{" gives an empty view; npos itself would make substr throw.
    return parameter.key == "text" ? value.substr(std::min(value.find("%{"), value.size())) : value;
}

} // namespace

void Moments::add(graph::FilterNode const& filter, double frame_rate) {
    for (auto const& parameter : filter.params) {
        add_compared(parameter.value, named);
        add_reckoned(expression_in(parameter), named);
    }
    auto const fade = fade_of(filter, frame_rate);
    if (!fade || fades_in_from_zero(filter)) return;
    named.insert(named.end(), {fade->start, fade->end});
    // Such a fade still names its two ends but leaves the lit stretch as it is.
    if (fade->of_layer) return;
    // Fade-outs that end at 8 and 10 leave 8; fade-ins that start at 3 and 5 leave 5.
    if (fade->out)
        lit_until = std::min(lit_until, fade->end);
    else
        lit_from = std::max(lit_from, fade->start);
}

bool fades_in_from_zero(graph::FilterNode const& filter) {
    // The rate does not matter here, since picture 0 is at 0 seconds with any.
    auto const fade = fade_of(filter, 25);
    return fade && !fade->out && fade->start.is_zero();
}

} // namespace aiselkwin_core::ffmpeg::clock
