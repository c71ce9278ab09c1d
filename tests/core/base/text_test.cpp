#include "core/base/duration.h"
#include "core/base/json.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/secret_text.h"
#include "core/base/text.h"

#include <clocale>
#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

namespace aiselkwin_core {
namespace {

TEST(Text, FollowsUnicode) {
    EXPECT_EQ(text::trim("\u00A0\u3000 a b\u2003\n"), "a b");
    EXPECT_EQ(text::trim("\u3000\u3000"), "");
    EXPECT_EQ(text::to_lower("ÉÀ ΑΣ İ"), "éà ας i̇");
    EXPECT_EQ(text::count_characters("é📷日"), 3u);
    EXPECT_EQ(text::first_characters("é📷日本", 2), "é📷");
    EXPECT_EQ(text::last_characters("é📷日本", 2), "日本");
    EXPECT_EQ(text::first_bytes("é📷", 4), "é");
    EXPECT_EQ(text::to_utf16("é📷日"), u"é📷日");
}

TEST(Text, BrokenBytesAreReplacedAndNeverCrash) {
    EXPECT_EQ(text::with_replacements("a\xFF"
                                      "b\xE2\x82"),
              "a\uFFFDb\uFFFD");
    EXPECT_FALSE(text::is_valid_utf8("\xC0\x80"));
    EXPECT_TRUE(text::is_valid_utf8("\uFFFD"));
    EXPECT_EQ(text::trim("\x80\x80 "), "\x80\x80");
}

TEST(Text, LinesAndParts) {
    EXPECT_EQ(text::lines("a\r\n\nb\n"), (std::vector<std::string_view>{"a", "", "b"}));
    EXPECT_TRUE(text::lines("").empty());
    EXPECT_EQ(text::replace_all("a.b.", ".", ".."), "a..b..");
}

TEST(Numbers, AreTheSameOnAFrenchDesktop) {
    std::setlocale(LC_ALL, "fr_FR.UTF-8");
    EXPECT_EQ(numbers::to_text(0.5), "0.5");
    EXPECT_EQ(numbers::to_text(1e-7), "0.0000001");
    EXPECT_EQ(numbers::fixed(2, 3), "2.000");
    EXPECT_EQ(numbers::parse<double>("0.5"), 0.5);
    EXPECT_EQ(numbers::parse<double>("0,5"), std::nullopt);
    EXPECT_EQ(numbers::parse<int>("12 "), std::nullopt);
    EXPECT_EQ(numbers::saturate<int>(1e300), std::numeric_limits<int>::max());
    EXPECT_EQ(numbers::saturate<std::uint64_t>(-1), 0u);
}

TEST(Duration, Saturates) {
    EXPECT_EQ(Duration::longest() + seconds(1), Duration::longest());
    EXPECT_EQ(seconds(1) - seconds(2), Duration());
    EXPECT_EQ(seconds(2) - milliseconds(500), milliseconds(1500));
    EXPECT_EQ(Duration::of_seconds(0.9999999999), seconds(1));
    EXPECT_EQ(Duration::of_seconds(-0.1), std::nullopt);
    EXPECT_EQ(Duration::of_seconds(1e20), std::nullopt);
    EXPECT_EQ(Duration::longest().milliseconds(), UINT64_MAX);
}

TEST(PathParts, CompareByComponents) {
    EXPECT_TRUE(path_parts::same("/a//b/./", "/a/b"));
    EXPECT_FALSE(path_parts::same("/a/b/../b", "/a/b"));
    EXPECT_FALSE(path_parts::same("/a/B", "/a/b"));
    EXPECT_TRUE(path_parts::is_inside("/a/b/c", "/a/b/"));
    EXPECT_FALSE(path_parts::is_inside("/a/bc", "/a/b"));
    EXPECT_EQ(path_parts::folded("/a/./b/../../../c"), "/c");
}

TEST(PathParts, TakeNamesApart) {
    struct {
        char const* path;
        std::optional<std::string> stem, extension;
    } const cases[] = {
        {"/v/film.fr.srt", "film.fr", "srt"}, {"clip.", "clip", ""}, {".hidden", ".hidden", std::nullopt},
        {"a/b/", "b", std::nullopt},          {"/", {}, {}},         {"a/..", {}, {}},
    };
    for (auto const& c : cases) {
        EXPECT_EQ(path_parts::stem(c.path), c.stem) << c.path;
        EXPECT_EQ(path_parts::extension(c.path), c.extension) << c.path;
    }
    EXPECT_EQ(path_parts::with_extension("/v/film.mp4", "srt"), "/v/film.srt");
    EXPECT_EQ(path_parts::with_extension("film", "srt"), "film.srt");
}

TEST(Json, IsStrict) {
    EXPECT_FALSE(json::parse("\xEF\xBB\xBF{}"));
    EXPECT_FALSE(json::parse(R"({"a":1,"b":{"a":2},"a":3})"));
    EXPECT_TRUE(json::parse(R"({"a":1,"b":{"a":2}})"));
    EXPECT_TRUE(json::parse(R"({"a":1,"a":3})", json::DuplicateKeys::LastWins));
    EXPECT_FALSE(json::parse(std::string(200, '[') + std::string(200, ']')));
    EXPECT_EQ(json::to_text(Json("a\xFF")), "\"a\uFFFD\"");
    auto const value = json::parse(R"({"whole":30,"half":30.0,"large":18446744073709551615})");
    ASSERT_TRUE(value);
    EXPECT_EQ(json::as_integer(json::member(*value, "whole")), 30);
    EXPECT_EQ(json::as_integer(json::member(*value, "half")), std::nullopt);
    EXPECT_EQ(json::as_integer(json::member(*value, "large")), std::nullopt);
    EXPECT_EQ(json::as_text(json::member(*value, "absent")), std::nullopt);
}

TEST(SecretText, ReplacesInPlaceOfItself) {
    SecretText secret("sk-123");
    secret.replace(0, 2, secret.view());
    EXPECT_EQ(secret.view(), "sk-123-123");
    auto const copy = secret;
    secret.clear();
    EXPECT_EQ(copy.view(), "sk-123-123");
    EXPECT_TRUE(secret.empty());
}

} // namespace
} // namespace aiselkwin_core
