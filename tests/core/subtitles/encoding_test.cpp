/*
 * Checks how decode_text turns the raw bytes of a subtitle file into UTF-8 text plus the name of
 * the encoding they were read as. Tables of cases feed it bytes with or without a named encoding
 * and compare text and name, or the exact error for bytes that do not fit. For old files without a
 * name, encoded first turns readable UTF-8 lines into legacy bytes through iconv, so that decoding
 * has to bring back the same text.
 */
#include "core/subtitles/encoding.h"

#include <gtest/gtest.h>
#include <iconv.h>
#include <stdexcept>

namespace aiselkwin_core::subtitles::encoding {
namespace {

using namespace std::string_view_literals;

// The encoding is reported under one standard spelling, whatever was asked for: latin1 comes back
// as windows-1252, sjis as Shift_JIS. Line breaks are unified on the way. \r\r\n counts as one
// break but \r\r as two, so "one\r\r\n\r\r\ntwo" has a single blank line in the middle.
TEST(Encoding, EvidenceInItsOrder) {
    struct {
        // Bytes with a NUL inside need the sv suffix. A view made from a plain literal ends at the
        // first NUL, which would cut "\xFE\xFF\0x" down to its two mark bytes.
        std::string_view bytes;
        std::optional<std::string_view> name;
        std::string_view text, encoding;
    } const cases[] = {
        {"", {}, "", "UTF-8"},
        {"\xEF\xBB\xBF", {}, "", "UTF-8"},
        {"\xEF\xBB\xBF\xC3\xA9", "windows-1252", "é", "UTF-8"}, // the mark wins over the name
        {"\xFF\xFE\x3D\xD8\x00\xDEx\0"sv, {}, "😀x", "UTF-16LE"},
        {"\xFE\xFF\0x"sv, {}, "x", "UTF-16BE"},
        {"1\0\n\0\x41\x01\n\0"sv, {}, "1\nŁ\n", "UTF-16LE"}, // valid UTF-8, too, but for its NULs
        {"\0001\0\n\x30\0\0\n"sv, {}, "1\n\u3000\n", "UTF-16BE"},
        {"a\r\nb\rc\n", " UTF-8 ", "a\nb\nc\n", "UTF-8"},
        {"\xC3\xA9", {}, "é", "UTF-8"},
        {"one\r\r\n\r\r\ntwo\r\rthree", {}, "one\n\ntwo\n\nthree", "UTF-8"},
        {"ééééé ééééé \x93", {}, "ééééé ééééé “", "UTF-8"}, // one stray byte among letters that are fine
        {"\xC3\xA9\x80", "latin1", "Ã©€", "windows-1252"},
        {"\xCF\xF0\xE8\xE2\xE5\xF2", "CP1251", "Привет", "windows-1251"},
        {"\xAE\xBE", "koi8-u", "ўЎ", "KOI8-U"},
        {"\x93\xFA\x96\x7B", "sjis", "日本", "Shift_JIS"},
        {"\x8C\x63\xB0\xA1", "euc-kr", "똠가", "EUC-KR"},
        {"\x81\x30\x81\x30\xD6\xD0", "gb18030", "\u0080中", "gb18030"},
        {"\xA4\xA4\xA4\xE5", "big5", "中文", "Big5"},
    };
    for (auto const& c : cases) {
        auto const decoded = decode_text(std::string(c.bytes), c.name);
        // The message is evaluated only when the assertion fails, so error() is not touched on a
        // success.
        ASSERT_TRUE(decoded) << c.text << ": " << text_of(decoded.error());
        EXPECT_EQ(decoded->text, c.text);
        EXPECT_EQ(decoded->encoding, c.encoding);
    }
}

// A named encoding or a mark is binding: bytes that do not fit are an error, not a reason to try
// another encoding. The UTF-16 rows end in half a surrogate pair, put a letter where the second
// half belongs, or leave an odd byte over.
TEST(Encoding, BrokenBytesAreRefused) {
    struct {
        std::string_view bytes;
        std::optional<std::string_view> name;
        // An unknown name is quoted as the caller wrote it, while a known one appears in its
        // standard spelling: utf8 is reported as UTF-8.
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
        auto const decoded = decode_text(std::string(c.bytes), c.name);
        ASSERT_FALSE(decoded) << c.error;
        EXPECT_EQ(text_of(decoded.error()), c.error);
    }
}

// Takes the text by value because iconv wants a pointer to mutable input.
std::string encoded(std::string text, char const* encoding) {
    auto const converter = iconv_open(encoding, "UTF-8");
    std::string result(text.size() * 2, '\0');
    char* from = text.data();
    char* to = result.data();
    std::size_t from_left = text.size(), to_left = result.size();
    // iconv returns (size_t)-1 on failure and otherwise the number of characters it could only
    // approximate. Anything but 0 would make the expected text wrong, so both cases throw.
    if (iconv(converter, &from, &from_left, &to, &to_left) != 0) throw std::runtime_error(encoding);
    iconv_close(converter);
    // iconv lowers to_left by what it wrote. "ça" is 3 bytes in UTF-8, so the buffer has 6; CP1252
    // needs 2 of them, to_left ends at 4 and 2 bytes remain.
    result.resize(result.size() - to_left);
    return result;
}

// The same Polish lines appear as CP1250 and ISO-8859-2, which differ in few letters: ą is B9 in
// one and B1 in the other.
TEST(Encoding, OldFilesAreGuessed) {
    struct {
        char const* encoding;
        std::vector<std::string> lines;
    } const cases[] = {
        {"CP1252", {"Bonjour, ça va ?", "Je ne sais pas ce qui s’est passé.", "On rentre à la maison ?"}},
        {"CP1250",
         {"Dzień dobry, jak się masz?", "Żółta łódź płynie przez jezioro.", "Nie wiem, co się stało."}},
        {"CP1250", {"¶ Szól a zene ¶", "¶Jó reggelt, hogy vagy?¶", "Nem tudom, mi történt."}},
        {"ISO-8859-2",
         {"Dzień dobry, jak się masz?", "Żółta łódź płynie przez jezioro.", "Myślę, że są w domu."}},
        {"CP1251", {"Добрый день, как дела?", "Я не знаю, что случилось.", "Пойдём домой."}},
        {"CP1253", {"Καλημέρα, τι κάνεις;", "Δεν ξέρω τι έγινε…", "Πάμε σπίτι."}},
        {"CP1254", {"Günaydın, nasılsın?", "Ne olduğunu bilmiyorum.", "İyi akşamlar, şimdi gidiyoruz."}},
        {"CP932", {"こんにちは、元気ですか？", "何が起こったのか分かりません。"}},
        {"CP936", {"你好，你怎么样？", "我不知道发生了什么事。", "我们回家吧。"}},
        {"BIG5", {"你好，你怎麼樣？", "我不知道發生了什麼事。", "我們回家吧。"}},
        {"CP949", {"안녕하세요, 어떻게 지내세요?", "무슨 일이 있었는지 모르겠어요.", "집에 가자."}},
    };
    for (auto const& c : cases) {
        std::string text;
        // Nine cues are filled by going round the lines: three lines appear three times each, the
        // two Japanese ones five and four times.
        for (int i = 0; i < 9; ++i)
            text += "1\n00:00:01,000 --> 00:00:02,000\n" +
                    c.lines[static_cast<std::size_t>(i) % c.lines.size()] + "\n\n";
        auto const decoded = decode_text(encoded(text, c.encoding));
        ASSERT_TRUE(decoded);
        // The text decides, not the name, so a guess passes under another name if it yields the
        // same letters. The name is shown just to explain a failure.
        EXPECT_EQ(decoded->text, text) << c.encoding << " read as " << decoded->encoding;
    }
    EXPECT_EQ(decode_text("\x81\x8D")->encoding, "windows-1252"); // nothing else can hold these
}

} // namespace
} // namespace aiselkwin_core::subtitles::encoding
