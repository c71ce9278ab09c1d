/*
 * Reads subtitle files, changes their contents in memory and writes the result to new files. load
 * takes the format from the file's name, then turns bytes into text and text into a document.
 * convert_document and merge_documents work on documents alone; merge, convert and write_document
 * join them to the files. What is written goes through write_output, which refuses the inputs and
 * anything that exists. TRY hands an error back at once, so a step that fails before write_output
 * leaves no file behind.
 */
#include "core/subtitles/ops.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/files.h"
#include "core/safety.h"
#include "core/subtitles/encoding.h"
#include "core/subtitles/formats.h"
#include "core/subtitles/markup.h"
#include "core/subtitles/transcript.h"

#include <algorithm>
#include <cerrno>
#include <fmt/format.h>
#include <functional>
#include <unordered_map>

namespace aiselkwin_core::subtitles::ops {

namespace {

// A film would fill the memory, and a pipe has no end.
std::expected<std::string, SubtitleError> read_file(fs::path const& path) {
    constexpr std::uintmax_t megabyte = 1 << 20, most_megabytes = 64;
    std::error_code error;
    // A missing path goes on to files::read_file, which reports it; a folder or a pipe stops here,
    // before it is opened.
    if (fs::exists(path, error) && !fs::is_regular_file(path, error))
        return std::unexpected(Io{"this is no regular file"});
    // Asked before reading, so that a huge file costs no memory. If the size cannot be had, the
    // read below decides.
    if (auto const size = fs::file_size(path, error); !error && size > most_megabytes * megabyte)
        return std::unexpected(Io{fmt::format("no subtitles are larger than {} MB", most_megabytes)});
    auto bytes = files::read_file(path);
    if (!bytes) return std::unexpected(Io{bytes.error().text()});
    return *std::move(bytes);
}

std::string display_text(std::string_view cue_text, SubtitleFormat format) {
    std::string plain = transcript::plain_cue_text(cue_text);
    // References are decoded last, so plain_cue_text does not meet a "<" that the file wrote as
    // "&lt;".
    if (format == SubtitleFormat::Vtt) plain = markup::decode_html_entities(plain);
    std::string result;
    for (auto const line : text::lines(plain)) {
        std::string_view const words = text::trim(line);
        // A cue of blank lines ends up empty, and display_cues then leaves it out.
        if (words.empty()) continue;
        if (!result.empty()) result += '\n';
        result += words;
    }
    return result;
}

// None for a note, and for a drawing, which no other format can show.
std::optional<Cue> convert_cue(Cue const& cue, SubtitleFormat source, SubtitleFormat target) {
    auto const tokens = markup::parse_markup(cue.text, source);
    bool const has_words = std::ranges::any_of(
        tokens, [](auto const& token) { return std::holds_alternative<markup::Text>(token); });
    // TokenReader adds no text within a drawing, so an ASS cue that only draws has no Text token.
    // From the other formats, a cue without words is kept.
    if (cue.is_comment() || (!has_words && source == SubtitleFormat::Ass)) return std::nullopt;
    // Only text and times are carried over; an identifier or the fields of an ASS event stay
    // behind.
    return Cue{.text = markup::render_markup(tokens, target), .start_ms = cue.start_ms, .end_ms = cue.end_ms};
}

} // namespace

std::expected<ParsedSubtitles, SubtitleError> load(fs::path const& path,
                                                   std::optional<std::string_view> encoding_name) {
    auto const format = transcript::subtitle_kind(path);
    if (!format) return std::unexpected(UnknownFormat{path});
    std::string bytes = TRY(read_file(path));
    auto decoded = TRY(encoding::decode_text(std::move(bytes), encoding_name));
    auto parsed = TRY(formats::parse(decoded.text, *format));
    parsed.encoding = std::move(decoded.encoding);
    return parsed;
}

std::vector<Cue> display_cues(std::vector<Cue> const& cues, SubtitleFormat format) {
    std::vector<Cue> shown;
    for (auto const& cue : cues) {
        if (cue.end_ms <= cue.start_ms || cue.is_comment()) continue;
        if (std::string text = display_text(cue.text, format); !text.empty())
            shown.push_back({.text = std::move(text), .start_ms = cue.start_ms, .end_ms = cue.end_ms});
    }
    // Stable, so cues that start together keep the order they came in.
    std::ranges::stable_sort(shown, {}, &Cue::start_ms);
    return shown;
}

SubtitleDocument convert_document(SubtitleDocument const& document, SubtitleFormat target) {
    if (document.format == target) return document;
    SubtitleDocument converted;
    converted.format = target;
    // The source's header is not carried over, so a new ASS document gets a header and an event
    // format of its own.
    if (target == SubtitleFormat::Ass) {
        converted.header_lines = formats::converted_ass_header();
        converted.event_format = formats::default_ass_format();
    }
    for (auto const& cue : document.cues)
        if (auto result = convert_cue(cue, document.format, target))
            converted.cues.push_back(*std::move(result));
    return converted;
}

SubtitleDocument merge_documents(SubtitleDocument const& first, SubtitleDocument const& second) {
    SubtitleDocument merged = first;
    std::unordered_map<std::string, int> identifiers; // and the number that each had added to it last
    for (auto const& cue : merged.cues)
        if (cue.identifier) identifiers.emplace(*cue.identifier, 1);

    for (auto& cue : convert_document(second, first.format).cues) {
        if (cue.identifier && !identifiers.emplace(*cue.identifier, 1).second) {
            std::string const wanted = *cue.identifier;
            // The count starts at 1, so a second "intro" becomes "intro-2", or "intro-3" if that
            // is taken too, and a later "intro" goes on from there. The reference stays valid
            // during the loop: emplace may rehash an unordered_map, but its elements do not move.
            int& number = identifiers.at(wanted);
            do
                cue.identifier = fmt::format("{}-{}", wanted, ++number);
            while (!identifiers.emplace(*cue.identifier, 1).second);
        }
        // The merged document has the first one's event format, so fields laid out for another are
        // put in its order. Cues that went through convert_cue have no ass_event and need nothing.
        if (cue.ass_event && first.event_format != second.event_format)
            cue.ass_event->fields =
                formats::rearranged_fields(cue.ass_event->fields, second.event_format, first.event_format);
        merged.cues.push_back(std::move(cue));
    }
    // At equal starts the first document's cues stay before the second's.
    std::ranges::stable_sort(merged.cues, {}, &Cue::start_ms);
    return merged;
}

fs::path free_output(fs::path const& folder, std::function<std::string(std::uint32_t)> const& name) {
    std::error_code error;
    // name has to give a new name for each attempt, or the loop would not end once one is taken.
    // symlink_status does not follow links, so a link that points nowhere also counts as taken.
    for (std::uint32_t attempt = 0;; ++attempt)
        if (auto path = folder / name(attempt); !fs::exists(fs::symlink_status(path, error))) return path;
}

std::expected<void, SubtitleError> write_output(std::string_view text, std::vector<fs::path> const& inputs,
                                                fs::path const& output) {
    // Asked first, so that an output which is also an input gets its own error and not
    // OutputExists.
    for (auto const& input : inputs)
        if (safety::same_path(input, output)) return std::unexpected(OutputIsInput{output});
    std::error_code error;
    if (fs::exists(fs::symlink_status(output, error))) return std::unexpected(OutputExists{output});
    if (!path_parts::file_name(output)) return std::unexpected(Io{"the output has no file name"});
    auto const created = files::create_file(output, text);
    if (created) return {};
    // Another program may have made the file since the check above; the caller then gets the same
    // error as from that check.
    if (created.error().code == EEXIST) return std::unexpected(OutputExists{output});
    return std::unexpected(Io{created.error().text()});
}

std::expected<void, SubtitleError> write_document(SubtitleDocument const& document, fs::path const& input,
                                                  fs::path const& output) {
    auto const format = transcript::subtitle_kind(output);
    if (!format) return std::unexpected(UnknownFormat{output});
    return write_output(formats::write_text(convert_document(document, *format)), {input}, output);
}

std::expected<std::size_t, SubtitleError> merge(fs::path const& first, fs::path const& second,
                                                fs::path const& output) {
    // An output name without a known format fails before either input is read.
    auto const format = transcript::subtitle_kind(output);
    if (!format) return std::unexpected(UnknownFormat{output});
    auto const a = TRY(load(first));
    auto const b = TRY(load(second));
    // The merge happens in the first file's format. If the output has that format too, the
    // conversion is a plain copy and the first file's header survives.
    auto const merged = convert_document(merge_documents(a.document, b.document), *format);
    TRY(write_output(formats::write_text(merged), {first, second}, output));
    return a.skipped + b.skipped;
}

std::expected<std::size_t, SubtitleError> convert(fs::path const& input, std::string_view target_format,
                                                  fs::path const& output) {
    // The format comes from the name the caller gives, whatever ending the output has.
    auto const format = formats::subtitle_format_from_name(target_format);
    if (!format) return std::unexpected(UnknownTargetFormat{std::string(target_format)});
    auto const loaded = TRY(load(input));
    TRY(write_output(formats::write_text(convert_document(loaded.document, *format)), {input}, output));
    return loaded.skipped;
}

std::expected<std::string, SubtitleError> reencode(fs::path const& input, fs::path const& output,
                                                   std::optional<std::string_view> source_encoding) {
    std::string bytes = TRY(read_file(input));
    auto const decoded = TRY(encoding::decode_text(std::move(bytes), source_encoding));
    // No reader comes between decoder and file, so blocks that a reader would skip are kept, and
    // the input's name need not tell a subtitle format.
    TRY(write_output(decoded.text, {input}, output));
    return decoded.encoding;
}

} // namespace aiselkwin_core::subtitles::ops
