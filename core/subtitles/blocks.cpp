// SubRip and WebVTT: both are blocks of lines with a timing line, separated by blank lines.

#include "core/base/result.h"
#include "core/base/text.h"
#include "core/subtitles/formats.h"
#include "core/subtitles/readers.h"

#include <algorithm>
#include <fmt/format.h>
#include <iterator>
#include <span>
#include <vector>

namespace aiselkwin_core::subtitles::formats {

namespace {

using Lines = std::span<std::string_view const>;
constexpr std::string_view arrow = "-->";

bool is_blank(std::string_view line) {
    return text::trim_start(line).empty();
}

// Calls take(block) for each run of lines that are not blank. Only one block's lines are held at a time: in a
// long file, fresh memory costs more than the reading.
template <class Take> void for_each_block(std::string_view text, Take take) {
    std::vector<std::string_view> block;
    while (!text.empty()) {
        std::size_t const end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (!is_blank(line)) {
            block.push_back(line);
            if (!text.empty()) continue;
        }
        if (!block.empty()) take(Lines(block));
        block.clear();
    }
}

// As many as there can be, so that the list never has to move.
std::size_t count_arrows(std::string_view text) {
    std::size_t count = 0;
    for (std::size_t at = text.find(arrow); at != std::string_view::npos;
         at = text.find(arrow, at + arrow.size()))
        ++count;
    return count;
}

std::string joined(Lines lines) {
    std::string text;
    for (auto const line : lines) {
        if (line.data() != lines.front().data()) text += '\n';
        text += line;
    }
    return text;
}

struct Timing {
    std::size_t line = 0; // its place in the block
    std::uint64_t start = 0, end = 0;
    std::string_view settings;
};

std::optional<Timing> parse_timing_line(Lines block) {
    Timing timing;
    if (!block[0].contains(arrow)) timing.line = 1;
    if (timing.line >= block.size()) return std::nullopt;
    auto const sides = text::split_once(block[timing.line], arrow);
    if (!sides) return std::nullopt;

    std::string_view const after = text::trim_start(sides->second);
    std::string_view const end_text = text::first_word(after);
    auto const start = parse_timestamp(text::trim(sides->first));
    auto const end = parse_timestamp(end_text);
    if (!start || !end || *end < *start) return std::nullopt;
    timing.start = *start;
    timing.end = *end;
    timing.settings = after.substr(end_text.size());
    return timing;
}

std::optional<Cue> parse_cue(Lines block, SubtitleFormat format) {
    auto const timing = parse_timing_line(block);
    if (!timing) return std::nullopt;
    Cue cue{
        .text = joined(block.subspan(timing->line + 1)), .start_ms = timing->start, .end_ms = timing->end};
    if (format == SubtitleFormat::Vtt) {
        cue.settings = fmt::to_string(fmt::join(text::words(timing->settings), " "));
        if (timing->line == 1) cue.identifier = block[0];
    }
    return cue;
}

void add_cue(ParsedSubtitles& parsed, Lines block) {
    if (auto cue = parse_cue(block, parsed.document.format))
        parsed.document.cues.push_back(*std::move(cue));
    else
        ++parsed.skipped;
}

bool is_metadata(Lines block) {
    std::string_view const line = block[0];
    if (line.contains(arrow)) return false;
    for (std::string_view const keyword : {"NOTE", "STYLE", "REGION"})
        if (line.starts_with(keyword) &&
            (line.size() == keyword.size() || line[keyword.size()] == ' ' || line[keyword.size()] == '\t'))
            return true;
    return false;
}

void write_times(std::string& out, Cue const& cue, char point) {
    append_timestamp(out, cue.start_ms, point);
    out += " --> ";
    append_timestamp(out, cue.end_ms, point);
}

// A blank line ends the cue for every reader: what follows it would be lost.
void write_lines(std::string& out, std::string_view text) {
    for (auto const line : text::lines(text)) {
        if (is_blank(line)) continue;
        out += line;
        out += '\n';
    }
}

} // namespace

void append_timestamp(std::string& out, std::uint64_t ms, char point) {
    fmt::format_to(std::back_inserter(out), "{:02}:{:02}:{:02}{}{:03}", ms / 3'600'000, ms / 60'000 % 60,
                   ms / 1000 % 60, point, ms % 1000);
}

ParsedSubtitles parse_subrip(std::string_view text) {
    ParsedSubtitles parsed;
    parsed.document.cues.reserve(count_arrows(text));
    for_each_block(text, [&](Lines block) { add_cue(parsed, block); });
    return parsed;
}

std::expected<ParsedSubtitles, SubtitleError> parse_webvtt(std::string_view text) {
    constexpr std::string_view signature = "WEBVTT";
    if (!text.starts_with(signature) ||
        (text.size() > signature.size() && !std::string_view(" \t\n").contains(text[signature.size()])))
        return std::unexpected(MissingWebVttHeader{});

    ParsedSubtitles parsed;
    parsed.document.format = SubtitleFormat::Vtt;
    parsed.document.cues.reserve(count_arrows(text));
    auto& header = parsed.document.header_lines;
    for_each_block(text, [&](Lines block) {
        if (header.empty()) {
            header.assign(block.begin(), block.end());
        } else if (!is_metadata(block)) {
            add_cue(parsed, block);
        } else if (parsed.document.cues.empty()) {
            header.emplace_back();
            header.insert(header.end(), block.begin(), block.end());
        }
    });
    return parsed;
}

std::string write_subrip(SubtitleDocument const& document) {
    std::string out;
    std::size_t number = 0;
    for (auto const& cue : document.cues) {
        if (number > 0) out += '\n';
        fmt::format_to(std::back_inserter(out), "{}\n", ++number);
        write_times(out, cue, ',');
        out += '\n';
        write_lines(out, cue.text);
    }
    return out;
}

std::string write_webvtt(SubtitleDocument const& document) {
    std::string out;
    for (auto const& line : document.header_lines)
        out += line + '\n';
    if (document.header_lines.empty()) out = "WEBVTT\n";
    for (auto const& cue : document.cues) {
        out += '\n';
        if (cue.identifier) out += *cue.identifier + '\n';
        write_times(out, cue, '.');
        if (!cue.settings.empty()) out += ' ' + cue.settings;
        out += '\n';
        write_lines(out, cue.text);
    }
    return out;
}

} // namespace aiselkwin_core::subtitles::formats
