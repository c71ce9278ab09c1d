#include "core/subtitles/encoding.h"

#include "core/base/json.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core_assets_files.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <nlohmann/json.hpp>
#include <uchardet.h>
#include <unicode/ucnv.h>
#include <unicode/ucnv_err.h>
#include <unicode/ucsdet.h>
#include <utility>

namespace aiselkwin_core::subtitles::encoding {

namespace {

constexpr std::string_view utf8 = "UTF-8";
constexpr char16_t undefined = 0xFFFD;

// How one encoding of the web's standard is decoded. ICU's single-byte tables differ from the standard's in
// places, so those come from our own.
struct Encoding {
    std::string name;
    std::vector<std::string> labels;
    std::u16string high;   // single-byte: what the bytes from 0x80 mean
    std::string converter; // others: ICU's name
};

std::vector<Encoding> read_encodings() {
    auto const bytes = core_assets::encodings_json();
    auto const json = json::parse({reinterpret_cast<char const*>(bytes.data()), bytes.size()});
    std::vector<Encoding> encodings;
    for (auto const& entry : json.value())
        encodings.push_back({.name = entry.at("name"),
                             .labels = entry.at("labels"),
                             .high = text::to_utf16(entry.value("high", "")),
                             .converter = entry.value("converter", "")});
    return encodings;
}

Encoding const* find_encoding(std::string_view label) {
    static auto const& encodings = *new std::vector<Encoding>(read_encodings());
    std::string const lower = text::ascii_lower(text::trim(label));
    auto const found = std::ranges::find_if(
        encodings, [&](Encoding const& encoding) { return std::ranges::count(encoding.labels, lower) > 0; });
    return found == encodings.end() ? nullptr : &*found;
}

std::optional<std::string> decode_single_byte(std::string_view bytes, std::u16string const& high) {
    std::string result;
    result.reserve(bytes.size() + bytes.size() / 2);
    for (char const byte : bytes) {
        auto const value = static_cast<unsigned char>(byte);
        if (value < 0x80) {
            result += byte;
        } else if (high[value - 0x80] == undefined) {
            return std::nullopt;
        } else {
            text::append_character(result, high[value - 0x80]);
        }
    }
    return result;
}

std::optional<std::string> convert(std::string_view bytes, std::string const& converter_name) {
    UErrorCode error = U_ZERO_ERROR;
    auto const open = [&](char const* name) {
        return std::unique_ptr<UConverter, decltype(&ucnv_close)>(ucnv_open(name, &error), ucnv_close);
    };
    auto const from = open(converter_name.c_str());
    auto const to = open("UTF-8");
    if (U_FAILURE(error)) return std::nullopt;
    ucnv_setToUCallBack(from.get(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);

    std::string result;
    char const* source = bytes.data();
    char16_t middle[4096];
    char16_t *middle_start = middle, *middle_end = middle;
    bool first = true;
    do {
        char piece[8192];
        char* target = piece;
        error = U_ZERO_ERROR;
        ucnv_convertEx(to.get(), from.get(), &target, std::end(piece), &source, bytes.data() + bytes.size(),
                       middle, &middle_start, &middle_end, std::end(middle), first, true, &error);
        result.append(piece, target);
        first = false;
    } while (error == U_BUFFER_OVERFLOW_ERROR);
    if (U_FAILURE(error)) return std::nullopt;
    return result;
}

std::optional<std::string> decode(std::string_view bytes, Encoding const& encoding) {
    if (encoding.name == utf8)
        return text::is_valid_utf8(bytes) ? std::optional<std::string>(bytes) : std::nullopt;
    if (!encoding.high.empty()) return decode_single_byte(bytes, encoding.high);
    if (!encoding.converter.empty()) return convert(bytes, encoding.converter);
    return bytes.empty() ? std::optional<std::string>("") : std::nullopt; // an encoding known to be unsafe
}

// UTF-8 in which a few bytes were pasted from a file in another encoding: ten good characters of several bytes
// for each such byte say so.
std::optional<std::string> decode_nearly_utf8(std::string_view bytes) {
    auto const& western = *find_encoding("windows-1252");
    std::string result;
    std::size_t good = 0, stray = 0;
    for (std::size_t at = 0; at < bytes.size();) {
        auto const character = text::character_at(bytes, at);
        auto const piece = bytes.substr(at, character.length);
        at += character.length;
        if (character.value != undefined || text::is_valid_utf8(piece)) {
            good += piece.size() > 1;
            result += piece;
        } else {
            stray += piece.size();
            result += decode_single_byte(piece, western.high).value();
        }
    }
    if (good < 10 * stray) return std::nullopt;
    return result;
}

std::string_view byte_order_mark(std::string_view bytes) {
    for (std::string_view const mark : {"\xEF\xBB\xBF", "\xFF\xFE", "\xFE\xFF"})
        if (bytes.starts_with(mark)) return mark;
    return {};
}

std::string_view label_of_mark(std::string_view mark) {
    if (mark.size() == 3) return "utf-8";
    return mark[0] == '\xFF' ? "utf-16le" : "utf-16be";
}

// UTF-16 that lacks its mark: half of each digit and of each line break is a NUL byte, always the same half.
// Such bytes may well be valid UTF-8, but no text.
Encoding const* unmarked_utf16(std::string_view bytes) {
    std::size_t at_even = 0, at_odd = 0;
    for (std::size_t at = bytes.find('\0'); at != bytes.npos; at = bytes.find('\0', at + 1))
        ++(at % 2 == 0 ? at_even : at_odd);
    if (8 * std::max(at_even, at_odd) < bytes.size() || bytes.empty()) return nullptr; // a stray one
    return find_encoding(at_even > at_odd ? "utf-16be" : "utf-16le");
}

std::string frequent_letters_name(std::string_view bytes) {
    std::unique_ptr<uchardet, decltype(&uchardet_delete)> const detector(uchardet_new(), uchardet_delete);
    uchardet_handle_data(detector.get(), bytes.data(), bytes.size());
    uchardet_data_end(detector.get());
    return uchardet_get_charset(detector.get());
}

// ICU knows the Asian encodings apart better, and says when it is sure.
std::optional<std::string> certain_name(std::string_view bytes) {
    UErrorCode error = U_ZERO_ERROR;
    std::unique_ptr<UCharsetDetector, decltype(&ucsdet_close)> const detector(ucsdet_open(&error),
                                                                              ucsdet_close);
    auto const size = std::min<std::size_t>(bytes.size(), std::numeric_limits<std::int32_t>::max());
    ucsdet_setText(detector.get(), bytes.data(), static_cast<std::int32_t>(size), &error);
    auto const* const match = ucsdet_detect(detector.get(), &error);
    if (U_FAILURE(error) || !match || ucsdet_getConfidence(match, &error) < 100) return std::nullopt;
    return ucsdet_getName(match, &error);
}

// Whether the text holds one of the Polish letters that ISO-8859-2 has where windows-1250 has signs. In subtitles such a
// sign stands alone or beside a word ("¶ music ¶"), so it is a letter only between two others.
bool has_polish_iso_letter(std::string_view bytes) {
    auto const is_letter = [](char byte) { // in both encodings
        return text::is_ascii_letter(byte) || static_cast<unsigned char>(byte) >= 0xC0 ||
               std::string_view("\xA3\xAF\xB3\xBF").contains(byte);
    };
    constexpr std::string_view letters_or_signs = "\xA1\xA6\xAC\xB1\xB6";
    for (auto at = bytes.find_first_of(letters_or_signs, 1); at < bytes.size() - 1;
         at = bytes.find_first_of(letters_or_signs, at + 1))
        if (is_letter(bytes[at - 1]) && is_letter(bytes[at + 1])) return true;
    return false;
}

// Detectors name the ISO encodings for text that Windows wrote: the letters are much the same, but between
// 0x80 and 0x9F, where Windows has quotes, dashes and more letters, ISO has only control characters.
std::string_view meant_by(std::string_view name, std::string_view bytes) {
    constexpr std::pair<std::string_view, std::string_view> windows_names[] = {
        {"ISO-8859-2", "windows-1250"},
        {"ISO-8859-7", "windows-1253"},
        {"ISO-8859-13", "windows-1257"},
        {"ISO-8859-15", "windows-1252"}};
    if (name == "UHC") return "euc-kr";
    if (std::ranges::none_of(bytes, [](char byte) { return (byte & 0xE0) == 0x80; })) {
        // Here it is the other way round: in Windows' encoding these would be signs, in ISO's they are the
        // Polish letters that the two have at different places.
        bool const is_windows = text::ascii_lower(name) == "windows-1250";
        return is_windows && has_polish_iso_letter(bytes) ? "iso-8859-2" : name;
    }
    auto const* const found =
        std::ranges::find(windows_names, name, [](auto const& pair) { return pair.first; });
    return found == std::end(windows_names) ? name : found->second;
}

// A detector may name an encoding in which some of the bytes mean nothing, or one that no subtitle tool uses.
// Western text is then the best guess, and it can hold any byte.
DecodedText guess(std::string_view bytes) {
    auto const certain = certain_name(bytes);
    std::string const name = certain ? *certain : frequent_letters_name(bytes);
    if (auto const* const detected = find_encoding(meant_by(name, bytes)))
        if (auto decoded = decode(bytes, *detected)) return {*std::move(decoded), detected->name};
    auto const& western = *find_encoding("windows-1252");
    return {decode(bytes, western).value(), western.name};
}

// Also of lines that end in CR CR LF, as text does that was prepared for Windows twice.
void normalise_line_breaks(std::string& text) {
    std::size_t from = text.find('\r');
    if (from == std::string::npos) return;
    std::size_t to = from;
    while (from < text.size()) {
        std::size_t const after = std::min(text.find_first_not_of('\r', from), text.size());
        if (after == text.size() || text[after] != '\n')
            for (; from < after; ++from)
                text[to++] = '\n';
        from = after;
        while (from < text.size() && text[from] != '\r')
            text[to++] = text[from++];
    }
    text.resize(to);
}

} // namespace

std::expected<DecodedText, SubtitleError> decode_text(std::string bytes,
                                                      std::optional<std::string_view> encoding_name) {
    Encoding const* encoding = nullptr;
    if (encoding_name) {
        encoding = find_encoding(*encoding_name);
        if (!encoding) return std::unexpected(UnknownEncoding{std::string(*encoding_name)});
    }
    if (auto const mark = byte_order_mark(bytes); !mark.empty()) {
        encoding = find_encoding(label_of_mark(mark));
        bytes.erase(0, mark.size());
    } else if (!encoding) {
        encoding = unmarked_utf16(bytes);
    }

    DecodedText result;
    if (encoding) {
        auto decoded = decode(bytes, *encoding);
        if (!decoded && !encoding_name && encoding->name == utf8) decoded = decode_nearly_utf8(bytes);
        if (!decoded) return std::unexpected(Undecodable{encoding->name});
        result = {*std::move(decoded), encoding->name};
    } else if (text::is_valid_utf8(bytes)) {
        result = {std::move(bytes), std::string(utf8)};
    } else if (auto decoded = decode_nearly_utf8(bytes)) {
        result = {*std::move(decoded), std::string(utf8)};
    } else {
        result = guess(bytes);
    }
    normalise_line_breaks(result.text);
    return result;
}

} // namespace aiselkwin_core::subtitles::encoding
