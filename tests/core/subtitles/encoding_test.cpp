#include "core/subtitles/encoding.h"

#include <gtest/gtest.h>

namespace aiselkwin_core::subtitles::encoding {
namespace {

using namespace std::string_view_literals;

TEST(Encoding, EvidenceInItsOrder) {
    struct {
        std::string_view bytes;
        std::optional<std::string_view> name;
        std::string_view text, encoding;
    } const cases[] = {
        {"", {}, "", "UTF-8"},
        {"\xEF\xBB\xBF", {}, "", "UTF-8"},
        {"\xEF\xBB\xBF\xC3\xA9", "windows-1252", "é", "UTF-8"}, // the mark wins over the name
        {"\xFF\xFE\x3D\xD8\x00\xDEx\0"sv, {}, "😀x", "UTF-16LE"},
        {"\xFE\xFF\0x"sv, {}, "x", "UTF-16BE"},
        {"a\r\nb\rc\n", " UTF-8 ", "a\nb\nc\n", "UTF-8"},
        {"\xC3\xA9", {}, "é", "UTF-8"},
        {"\xC3\xA9\x80", "latin1", "Ã©€", "windows-1252"},
        {"\xCF\xF0\xE8\xE2\xE5\xF2", "CP1251", "Привет", "windows-1251"},
        {"\xAE\xBE", "koi8-u", "ўЎ", "KOI8-U"},
        {"\x93\xFA\x96\x7B", "sjis", "日本", "Shift_JIS"},
        {"\x8C\x63\xB0\xA1", "euc-kr", "똠가", "EUC-KR"},
        {"\x81\x30\x81\x30\xD6\xD0", "gb18030", "\u0080中", "gb18030"},
        {"\xA4\xA4\xA4\xE5", "big5", "中文", "Big5"},
    };
    for (auto const& c : cases) {
        auto const decoded = decode_text(c.bytes, c.name);
        ASSERT_TRUE(decoded) << c.text << ": " << text_of(decoded.error());
        EXPECT_EQ(decoded->text, c.text);
        EXPECT_EQ(decoded->encoding, c.encoding);
    }
}

TEST(Encoding, BrokenBytesAreRefused) {
    struct {
        std::string_view bytes;
        std::optional<std::string_view> name;
        std::string_view error;
    } const cases[] = {
        {"a", "utf-9", "unknown text encoding utf-9"},
        {"a\xFF", "utf8", "the subtitle file is not valid UTF-8"},
        {"\xEF\xBB\xBF\xC3", {}, "the subtitle file is not valid UTF-8"},
        {"\xFF\xFE\x3D\xD8", {}, "the subtitle file is not valid UTF-16LE"},
        {"\xFF\xFE\x3D\xD8x\0"sv, {}, "the subtitle file is not valid UTF-16LE"},
        {"\xFE\xFF\0"sv, {}, "the subtitle file is not valid UTF-16BE"},
        {"\xFE\xFF\0xy"sv, {}, "the subtitle file is not valid UTF-16BE"},
        {"\xAA", "windows-1253", "the subtitle file is not valid windows-1253"},
        {"\x93", "shift_jis", "the subtitle file is not valid Shift_JIS"},
        {"x", "hz-gb-2312", "the subtitle file is not valid replacement"},
    };
    for (auto const& c : cases) {
        auto const decoded = decode_text(c.bytes, c.name);
        ASSERT_FALSE(decoded) << c.error;
        EXPECT_EQ(text_of(decoded.error()), c.error);
    }
}

TEST(Encoding, OldFilesAreGuessed) {
    struct {
        std::string_view bytes, text;
    } const cases[] = {
        {"1\n00:00:01,000 --> 00:00:02,000\n\xC7\x61 va, \xE0 bient\xF4t\n", "Ça va, à bientôt"},
        {"1\n00:00:01,000 --> 00:00:02,000\n"
         "\xCF\xF0\xE8\xE2\xE5\xF2, \xEA\xE0\xEA \xE4\xE5\xEB\xE0? \xD5\xEE\xF0\xEE\xF8\xEE, "
         "\xF1\xEF\xE0\xF1\xE8\xE1\xEE\n",
         "Привет, как дела? Хорошо, спасибо"},
        {"1\n00:00:01,000 --> 00:00:02,000\n"
         "\x82\xB1\x82\xF1\x82\xC9\x82\xBF\x82\xCD\x90\xA2\x8A\x45\n",
         "こんにちは世界"},
    };
    for (auto const& c : cases) {
        auto const decoded = decode_text(c.bytes);
        ASSERT_TRUE(decoded);
        EXPECT_TRUE(decoded->text.contains(c.text)) << decoded->encoding << ": " << decoded->text;
    }
    EXPECT_EQ(decode_text("\x81\x8D")->encoding, "windows-1252"); // nothing else can hold these
}

} // namespace
} // namespace aiselkwin_core::subtitles::encoding
