/*
 * Checks the two tables of rules behind the gate: the form that an option's value must have, and
 * the lookup of the option itself by name and side. Each kind of value is tried with texts that it
 * must take and close neighbours that it must refuse, and the wording shown for a refused value is
 * compared too.
 */
#include "core/ffmpeg/allow/options.h"
#include "core/ffmpeg/gate/value_kinds.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::gate {
namespace {

using allow::options::lookup;
using allow::options::OptionPlace;

TEST(ValueKinds, AcceptExactlyTheirForms) {
    constexpr std::string_view flags[] = {"faststart", "frag_keyframe"};
    // Limits are held from both sides: a word may have 32 letters but not 33, a graph 65536 bytes
    // but not 65537, and Integer{-1, 16} takes both its ends but neither -2 nor 17. The 19-digit
    // value is above what a signed 64-bit integer can hold, and must be refused, not wrapped.
    struct {
        ValueKind kind;
        std::vector<std::string> accepted, refused;
    } const cases[] = {
        {Form::Time,
         {"-00:00:05", "1:2", "90s", "250ms", "1.5"},
         {"1:2:3:4", "::5", "1234567:00", "5m", "+5", ".5", "1e3", "9999999999999999999"}},
        {Integer{-1, 16}, {"-1", "16", "007"}, {"17", "-2", "+3", "1.0", "-", "9999999999999999999"}},
        {Form::Number, {"-23", "0.5"}, {"5.", "--5", "inf"}},
        {Form::Bitrate, {"128k", "1.5M", "2G", "0"}, {"2m", "-5k", "128kb", "k"}},
        {Form::FrameRate,
         {"25", "29.97", "30000:1001", "ntsc-film"},
         {"0", "0.0", "0:1", "30000/1001", "NTSC"}},
        {Form::VideoSize, {"1280x720", "hd1080", "0x0"}, {"1280X720", "123456x720", "1280x", "1x2x3"}},
        {Form::AspectRatio, {"16:9", "1.7778"}, {"0", "16/9"}},
        {Form::Word, {"yuv420p", "4.1", std::string(32, 'a')}, {"a b", "a/b", "é", std::string(33, 'a')}},
        {Form::StreamMap,
         {"0", "0:v:0", "1:a?", "-0:s", "[vout]"},
         {"[]", "-[vout]", "0:", "0:a:b:c:d:e", "[a]b]"}},
        {Form::FileIndex, {"0", "-1", "0:s:0"}, {"s:0"}},
        {Form::KeyValue,
         {"title=My clip", "comment="},
         {"title", "a b=c", "title=x;y", "title=\u0085", "a=" + std::string(1023, 'x')}},
        {Flags{flags},
         {"+faststart", "faststart+frag_keyframe"},
         {"faststart+", "+empty_moov", "+", "++faststart"}},
        {Form::BitstreamFilters, {"a_b,c"}, {"a,", "a=b"}},
        {Form::Graph, {std::string(65536, 'a')}, {std::string(65537, 'a'), "a\nb"}},
        {Form::InputFile, {"logo a.png"}, {"-i.mp4", "clip%03d.png", "a|b.mp4", "a\tb"}},
    };
    for (auto const& c : cases) {
        for (auto const& value : c.accepted)
            EXPECT_TRUE(value_matches_kind(c.kind, value)) << value;
        for (auto const& value : c.refused)
            EXPECT_FALSE(value_matches_kind(c.kind, value)) << value;
        // No kind takes an empty value, so this is asked once for each case.
        EXPECT_FALSE(value_matches_kind(c.kind, ""));
    }
    EXPECT_EQ(expected_value_text(Integer{3, 4}), "expected a whole number from 3 to 4");
    EXPECT_EQ(expected_value_text(Flags{flags}), "expected flags among: faststart, frag_keyframe");
}

TEST(AllowedOptions, AreFoundBySideAndSpecifier) {
    // A stream specifier is cut off before the search, so "-b:a:0" finds "-b". A bare colon isn't
    // a specifier, and "-vf" takes none.
    EXPECT_EQ(lookup("-b:a:0", OptionPlace::Output)->name, "-b");
    EXPECT_EQ(lookup("-c:", OptionPlace::Output), nullptr);
    EXPECT_EQ(lookup("-vf:v", OptionPlace::Output), nullptr);
    // The pointers are compared: "-ss" has an entry of its own on each side.
    EXPECT_NE(lookup("-ss", OptionPlace::Input), lookup("-ss", OptionPlace::Output));
    EXPECT_EQ(lookup("-f", OptionPlace::Output), nullptr);
    // Adding or removing an allowed option must change this number as well.
    EXPECT_EQ(allow::options::all().size(), 110u);
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::gate
