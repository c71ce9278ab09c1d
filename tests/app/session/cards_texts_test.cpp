#include "app/session/card/texts.h"
#include "app/session/cards/reencode.h"
#include "app/session/cards/result.h"
#include "core/i18n.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <gtest/gtest.h>

namespace AiSelkwin::session {
namespace {

TEST(CardTexts, WriteMeasurementsInThePeoplesLanguage) {
    struct {
        double value;
        char const *english, *french;
    } const cases[] = {{-23.04, "-23.0", "-23,0"}, {-0.04, "0.0", "0,0"}, {0.35, "0.3", "0,3"}};
    for (auto const& c : cases) {
        EXPECT_EQ(card_texts::decimal_text(c.value), c.english);
        core::i18n::set_language("fr");
        EXPECT_EQ(card_texts::decimal_text(c.value), c.french);
        core::i18n::set_language("en");
    }
}

TEST(CardTexts, SayWhatIsLeftOut) {
    using core::seconds;
    std::vector<core::ffmpeg::assemble::Span> const kept{{{}, seconds(10)}, {seconds(20), seconds(30)}};
    EXPECT_EQ(card_texts::span_list_text(card_texts::removed_spans(kept, seconds(60))),
              "00:00:10.000-00:00:20.000, 00:00:30.000-00:01:00.000");
    EXPECT_EQ(card_texts::span_list_text(card_texts::removed_spans(kept, seconds(30))),
              "00:00:10.000-00:00:20.000");
}

TEST(CardTexts, EncodeACopiedPictureAnew) {
    struct {
        char const *written, *changed; // null: there is nothing to offer
    } const cases[] = {
        {"-ss 5 -c copy", "-ss 5 -c:a copy -c:s copy -c:d copy"},
        {"-c:v copy -c:a aac", "-c:a aac"},
        {R"(-vcodec copy -metadata 'title=a "b"')", R"(-metadata "title=a \"b\"")"},
        {"-c copy -tag:v hvc1", nullptr},
        {"-c:v libx264", nullptr},
        {"-c copy 'unclosed", nullptr},
    };
    for (auto const& c : cases)
        EXPECT_EQ(reencoding_arguments(c.written),
                  c.changed ? std::optional<std::string>(c.changed) : std::nullopt)
            << c.written;
    EXPECT_EQ(reencoded_name("clip.mp4"), "clip-reencoded.mp4");
    EXPECT_EQ(reencoded_name(".hidden"), ".hidden-reencoded");
    EXPECT_EQ(reencoded_name("name."), "name.-reencoded");
}

TEST(CardResult, IsTheFirstFileOfASeries) {
    aiselkwin_tests::TemporaryFolder const folder;
    for (auto const* const name : {"frame_0007.png", "frame_0003.png", "frame_x.png", "100%_2.png"})
        folder.file(name);
    auto const first = [&](char const* name) { return card_result::look_at(folder.path() / name); };
    EXPECT_EQ(first("frame_%04d.png").first_of_series, folder.path() / "frame_0003.png");
    EXPECT_EQ(first("100%%_%d.png").first_of_series, folder.path() / "100%_2.png");
    EXPECT_FALSE(first("other_%d.png").is_there);
    EXPECT_TRUE(first("frame_x.png").is_there);
    EXPECT_FALSE(first("frame_x.png").first_of_series);
    EXPECT_FALSE(card_result::look_at(folder.path()).is_there);
}

TEST(CardResult, HasLostNothingWhenItIsUndoneMeanwhile) {
    aiselkwin_tests::TemporaryFolder const folder;
    auto const output = folder.path() / "cut.mp4";
    std::filesystem::copy_file(aiselkwin_tests::small_film(), output);
    core::player::OpenedVideo film;
    film.media.video_codec = "h264";
    film.ffmpeg.ffprobe = folder.program("ffprobe", "ffprobe \"$@\"; rm -f '" + output.native() + "'");
    auto const found =
        card_result::read_facts(output, std::make_shared<core::player::OpenedVideo const>(film), true, {});
    EXPECT_FALSE(found && found->picture_lost);
    EXPECT_FALSE(std::filesystem::exists(output));
}

} // namespace
} // namespace AiSelkwin::session
