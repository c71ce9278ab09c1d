// Bytes of any kind as a subtitle file of each format: reading never crashes, and what was written is read
// back with every cue.

#include "core/subtitles/encoding.h"
#include "core/subtitles/formats.h"
#include "core/subtitles/ops.h"
#include "core/subtitles/transcript.h"

#include <cstdlib>

using namespace aiselkwin_core::subtitles;

namespace {

// Aborts rather than using assert, so the check also holds in builds with NDEBUG, and the fuzzer
// counts a failed round trip as a crash.
void require(bool holds) {
    if (!holds) std::abort();
}

// Runs the readers of a parsed document for their crashes alone, then takes it through the three
// formats. The count is compared with the converted document, not with the parsed one, so only
// writing and reading back are held to keep the cues.
void use(ParsedSubtitles const& parsed) {
    auto const& document = parsed.document;
    (void)transcript::format_transcript_answer(parsed, "file", {.search = "a", .byte_budget = 500});
    (void)transcript::quality_check(document);
    (void)ops::display_cues(document.cues, document.format);
    for (auto const target : {SubtitleFormat::Srt, SubtitleFormat::Vtt, SubtitleFormat::Ass}) {
        auto const converted = ops::convert_document(document, target);
        auto const again = formats::parse(formats::write_text(converted), target);
        require(again && again->skipped == 0 && again->document.cues.size() == converted.cues.size());
    }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(std::uint8_t const* data, std::size_t size) {
    std::string_view bytes(reinterpret_cast<char const*>(data), size);
    // The first byte is read below as the choice of encoding, so there must be one.
    if (bytes.empty()) return 0;
    constexpr std::string_view names[] = {"",       "utf-8",    "windows-1252", "shift_jis",
                                          "gbk",    "big5",     "euc-jp",       "iso-2022-jp",
                                          "euc-kr", "utf-16le", "utf-16be",     "windows-1253"};
    // The cast keeps the index from going negative where char is signed: byte 0xFF gives 255 % 12
    // = 3, shift_jis. Index 0 passes no name at all.
    std::size_t const name = static_cast<unsigned char>(bytes[0]) % std::size(names);
    bytes.remove_prefix(1);
    auto const decoded =
        encoding::decode_text(std::string(bytes), name == 0 ? std::nullopt : std::optional(names[name]));
    if (!decoded) return 0;
    for (auto const format : {SubtitleFormat::Srt, SubtitleFormat::Vtt, SubtitleFormat::Ass})
        if (auto const parsed = formats::parse(decoded->text, format)) use(*parsed);
    return 0;
}
