/*
 * Checks the small lookups that turn names and times into values: file extensions, timecodes,
 * speech models and providers. Most cases stand in tables of input and expected result, where an
 * empty result means that the input is refused.
 */
#include "core/base/extensions.h"
#include "core/base/timecode.h"
#include "core/providers/catalog.h"
#include "core/whisper_models.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::media {
namespace {

TEST(Extensions, TellTheKindFromTheName) {
    // Only the last extension counts, in any case, and it is compared whole: "nut" is unknown
    // though "nutria" is not. A name that is nothing but an extension has no kind.
    struct {
        char const* name;
        std::optional<MediaKind> kind;
    } const cases[] = {
        {"Clip.MP4", MediaKind::Video},
        {"clip.mp4.srt", MediaKind::Subtitle},
        {"clip", {}},
        {"clip.", {}},
        {".mp4", {}},
        {"README.txt", MediaKind::Subtitle},
        {"movie.nut", {}},
        {"movie.nutria", MediaKind::Video},
    };
    for (auto const& c : cases)
        EXPECT_EQ(extensions::kind_of_extension(c.name), c.kind) << c.name;
    // Unlike kind_of_extension, lookup_row takes a bare ".mp4" for an extension.
    EXPECT_EQ(extensions::lookup_row(".mp4")->kind, MediaKind::Video);
    EXPECT_FALSE(extensions::lookup_row("README.txt")->companion);
}

TEST(Timecode, ReadsWhatPeopleAndModelsWrite) {
    // Without a day, the first part may be of any size: "1:90" is 60 + 90 = 150 seconds.
    // "1.02:03:04" begins with a day, 86400 + 7200 + 180 + 4 = 93784, and then 24 hours are too
    // many. A fraction has one to nine digits and is kept to the nanosecond, despite the name
    // parse_ms.
    struct {
        char const* text;
        std::optional<Duration> time;
    } const cases[] = {
        {" 90 ", seconds(90)},
        {"1,5", milliseconds(1500)},
        {"01:30.250", milliseconds(90250)},
        {"1:90", seconds(150)},
        {"25:00:00", seconds(90000)},
        {"1.02:03:04", seconds(93784)},
        {"00000000000000000000090", seconds(90)},
        {"922337203685.999999999", Duration(922337203685, 999999999)},
        {"922337203686", {}},
        {"99999999999999999999", {}},
        {"1.24:00:00", {}},
        {"1,02:03:04", {}},
        {"", {}},
        {":", {}},
        {"-5", {}},
        {"+5", {}},
        {"5.", {}},
        {".5", {}},
        {"1.0123456789", {}},
        {"1:2:3:4", {}},
        {"00: 01", {}},
        {"1e3", {}},
        {"1.5:00", {}},
    };
    for (auto const& c : cases)
        EXPECT_EQ(timecode::parse_ms(c.text), c.time) << c.text;
}

TEST(Timecode, WritesHoursWithoutWrapping) {
    // 359999 seconds are 99:59:59. The fraction is cut and not rounded, or this would show as 100
    // hours.
    EXPECT_EQ(timecode::format_hms_millis(Duration(359999, 999999999)), "99:59:59.999");
    EXPECT_EQ(timecode::format_hms_millis(seconds(360000)), "100:00:00.000");
}

TEST(Tables, AreLookedUpByName) {
    // Models are found by name or by file, without regard to case; providers only by their exact
    // id.
    EXPECT_EQ(whisper::find_model(" LARGE-V3 ")->file, "ggml-large-v3.bin");
    EXPECT_EQ(whisper::find_model("ggml-BASE.bin")->name, "base");
    EXPECT_EQ(whisper::find_model("huge"), nullptr);
    EXPECT_EQ(providers::catalog::entry_by_id("gemini")->wire, providers::WireKind::Gemini);
    EXPECT_EQ(providers::catalog::entry_by_id("OpenAI"), nullptr);
}

} // namespace
} // namespace aiselkwin_core::media
