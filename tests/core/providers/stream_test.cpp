/*
 * Feeds raw bytes to the decoders for server-sent events and for newline-delimited JSON and
 * compares what comes out, written as one string. The inputs are cut at each possible byte,
 * because a network delivers pieces without regard to lines or characters and the result must not
 * depend on the cuts. Faults appear in that string between the ordinary items, which shows both
 * where they are reported and that decoding goes on after them.
 */
#include "core/providers/stream.h"

#include "core/base/result.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::providers::stream {
namespace {

// The names stand in the order of StreamFault's values, which serve as the index; a value added
// there needs a name at the same place.
std::string_view name_of(StreamFault fault) {
    constexpr std::string_view names[] = {"too long", "not UTF-8", "too much data", "not JSON"};
    return names[static_cast<std::size_t>(fault)];
}

// "name#id=data" for each event, one space between the items
std::string read_events(std::vector<std::string_view> const& pieces) {
    SseDecoder decoder;
    std::string seen;
    for (auto const piece : pieces)
        for (auto const& item : decoder.feed(piece))
            seen += match(
                item,
                [](SseEvent const& e) {
                    return fmt::format("{}#{}={} ", e.name.value_or(""), e.id ? *e.id : "", e.data);
                },
                [](SseDone) { return std::string("done "); },
                [](StreamFault fault) { return fmt::format("<{}> ", name_of(fault)); });
    // Asked only after the last piece, so it tells whether the stream broke off within a line or
    // an event.
    return seen + (decoder.incomplete() ? "incomplete" : "");
}

TEST(SseDecoder, FollowsTheStandardHoweverTheBytesAreCut) {
    using namespace std::string_view_literals;
    // One space after the colon is dropped, so "data:  c" gives " c". A byte order mark counts
    // only at the very start; later it spoils the field name and "b" is lost. The id 7 outlives
    // its event without data and applies until a bare "id" clears it, while the name x is
    // forgotten. An id that contains a NUL is ignored. Only exactly "[DONE]" ends the stream, and
    // what follows it is not read.
    struct {
        std::string_view bytes, expected;
    } const cases[] = {
        {"data: a\ndata:b\r\n\r\ndata:  c\r\r", "#=a\nb #= c "},
        {"\xEF\xBB\xBF"
         "data: a\n\n\xEF\xBB\xBF"
         "data: b\n\n",
         "#=a "},
        {"event: x\nid: 7\n\ndata: a\n\nevent: y\ndata\n\nid\ndata: b\n\n", "#7=a y#7= #=b "},
        {": comment\nretry: 5\n\nid: a\0b\ndata: c\n\n"sv, "#=c "},
        {"data: [DONE] \n\ndata: [DONE]\n\ndata: more\n\n", "#=[DONE]  done "},
        {"data: a\xFF\ndata: b\n\ndata: c\n\n", "<not UTF-8> #=c "},
        {"data: a\n", "incomplete"},
        {"data: a", "incomplete"},
        {"event: a\n", "incomplete"},
    };
    for (auto const& c : cases)
        for (std::size_t cut = 0; cut <= c.bytes.size(); ++cut)
            EXPECT_EQ(read_events({c.bytes.substr(0, cut), c.bytes.substr(cut)}), c.expected) << cut;
}

TEST(SseDecoder, BoundsLinesAndEvents) {
    // The limit covers the whole line, and "data:" takes 5 bytes of it.
    std::string const longest = "data:" + std::string(longest_line - 5, 'x');
    // The added 3 are the "#=" before the data and the space after it.
    EXPECT_EQ(read_events({longest, "\n\n"}).size(), longest_line - 5 + 3);
    // A line that is too long costs its whole event: "a" belongs to the same one and is lost, and
    // "b" after the empty line is read.
    EXPECT_EQ(read_events({longest, "x", "x\ndata: a\n\ndata: b\n\n"}), "<too long> #=b ");
    // The fault is reported as soon as the limit is passed, without waiting for the end of the
    // line.
    EXPECT_EQ(read_events({longest + "x"}), "<too long> incomplete");
    // Each half fits into a line, but both in one event exceed what an event may hold.
    auto const half = "data:" + std::string(longest_line / 2, 'x') + "\n";
    EXPECT_EQ(read_events({half, half, "\ndata: b\n\n"}), "<too much data> #=b ");
}

TEST(NdjsonDecoder, ReadsValuesAndGoesOnAfterBrokenLines) {
    // The byte order mark and the blank lines yield nothing. "{" and the byte FF each yield a
    // fault of their own, and the lines after them are still read.
    std::string_view const bytes = "\xEF\xBB\xBF{\"a\":1}\r\n\n  \n{\n\"\xFF\"\n[2]";
    for (std::size_t cut = 0; cut <= bytes.size(); ++cut) {
        NdjsonDecoder decoder;
        std::string seen;
        auto const add = [&](std::vector<NdjsonItem> const& items) {
            for (auto const& item : items)
                seen += match(
                    item, [](Json const& value) { return value.dump() + " "; },
                    [](StreamFault fault) { return fmt::format("<{}> ", name_of(fault)); });
        };
        add(decoder.feed(bytes.substr(0, cut)));
        add(decoder.feed(bytes.substr(cut)));
        // "[2]" has no line break after it, so only this call can deliver it.
        add(decoder.finish());
        EXPECT_EQ(seen, "{\"a\":1} <not JSON> <not UTF-8> [2] ") << cut;
    }
}

} // namespace
} // namespace aiselkwin_core::providers::stream
