/*
 * Checks the answers that help_answer gives about filters, encoders and searches, and how
 * cap_help_text shortens long help. The answer helper turns success and error alike into text, so
 * that one table can compare both. The catalogue is a small constant one, while the second test
 * needs a real ffmpeg with libx264 on the PATH.
 */
#include "core/ffmpeg/help.h"

#include "core/base/text.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::ffmpeg::catalog {
namespace {

Catalog const small{
    .encoders = {{"libx264", "V....D", StreamKind::Video, "H.264 without SCALE"}},
    .filters = {{"scale", "...", {}, "V->V Scale the input"}, {"crop", "...", {}, "V->V Crop"}}};

// An executable that would tell if it were started.
std::string answer(std::string_view topic, std::optional<std::string_view> name,
                   std::filesystem::path const& ffmpeg = "/no/ffmpeg") {
    auto const text = help_answer(ffmpeg, small, topic, name, {});
    return text ? *text : text_of(text.error());
}

TEST(Help, AnswersOnlyForWhatTheCatalogueLists) {
    // A lookup by name minds case, so "Scale" fails, while a search doesn't: "scalE" finds the
    // filter by its name and libx264 by its description.
    struct {
        char const* topic;
        std::optional<std::string_view> name;
        char const* answer;
    } const cases[] = {
        {"Filter", "scale",
         "unknown topic \"Filter\": use one of filter, encoder, decoder, muxer, demuxer, search"},
        {"filter", {}, "a name is required for this topic"},
        {"filter", "  ", "a name is required for this topic"},
        {"filter", " scale", "the name may only hold letters, digits, '_' and '.'"},
        {"filter", "Scale", "the installed ffmpeg has no filter named \"Scale\"; try topic \"search\""},
        {"encoder", "scale", "the installed ffmpeg has no encoder named \"scale\"; try topic \"search\""},
        {"filter", "scale", "ffmpeg could not start: No such file or directory"},
        {"search", "scalE", "filter scale: V->V Scale the input\nencoder libx264: H.264 without SCALE"},
        {"search", " Zoom", "no filter nor encoder of the installed ffmpeg matches \" Zoom\""},
    };
    for (auto const& c : cases)
        EXPECT_EQ(answer(c.topic, c.name), c.answer);
    EXPECT_EQ(answer("filter", "scale", "/bin/false"), "ffmpeg ended with an error");
}

TEST(Help, IsCutBetweenCharacters) {
    auto const help = answer("encoder", "libx264", "ffmpeg");
    EXPECT_TRUE(help.starts_with("Encoder libx264 ")) << help;
    EXPECT_LE(help.size(), 8192U);
    auto const keyword = [](int length) {
        std::string text;
        for (int i = 0; i < length; ++i)
            text += "é";
        return text;
    };
    // Each "é" takes two bytes in UTF-8, so this keyword has 128 bytes; a limit of 64 bytes would
    // refuse it.
    EXPECT_TRUE(answer("search", keyword(64)).starts_with("no filter"));
    EXPECT_TRUE(answer("search", keyword(65)).starts_with("the name may only"));
    // The marker counts towards the limit: 1 + 19 * 2 bytes of text and 12 of marker make 51.
    auto const cut = cap_help_text("a" + keyword(50), 51); // 39 bytes are left, which end inside an "é"
    EXPECT_EQ(cut, "a" + keyword(19) + "\n[truncated]");
    // 50 bytes just fill the limit, so nothing is cut and no marker is added.
    EXPECT_EQ(cap_help_text(keyword(25), 50), keyword(25));
}

} // namespace
} // namespace aiselkwin_core::ffmpeg::catalog
