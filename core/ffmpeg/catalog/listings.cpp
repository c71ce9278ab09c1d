/*
 * Turns the tables that ffmpeg prints into Entry rows. A reader splits the text into lines, skips
 * to its heading and, where a row of hyphens closes the legend, past that too; then it keeps the
 * lines whose words have the expected shape. Until an Entry is made the words are views into the
 * text, and only then are they copied.
 */
#include "core/ffmpeg/catalog/listings.h"

#include "core/base/text.h"

#include <algorithm>
#include <fmt/ranges.h>
#include <span>

namespace aiselkwin_core::ffmpeg::catalog {

namespace {

using Lines = std::span<std::string_view const>;

// What follows the first line that, trimmed, is the header.
Lines after_header(Lines lines, std::string_view header) {
    // Each line is trimmed before the comparison, so an indented heading is found, but one with
    // more words on its line is not. Without a heading the span is empty and the reader's loop
    // does nothing.
    auto const found = std::ranges::find(lines, header, text::trim);
    return found == lines.end() ? Lines() : Lines(found + 1, lines.end());
}

// Below the header stands a legend, and a row of hyphens before the table.
Lines after_legend(Lines lines) {
    // The line must hold hyphens and nothing else. If there is none, the table counts as empty, so
    // that legend lines aren't taken for rows.
    auto const found = std::ranges::find_if(lines, [](std::string_view line) {
        auto const mark = text::trim(line);
        return !mark.empty() && mark.find_first_not_of('-') == std::string_view::npos;
    });
    return found == lines.end() ? Lines() : Lines(found + 1, lines.end());
}

// Holds views into the printed text and must not outlive it.
struct Row {
    std::string_view flags;
    std::string_view name;
    std::vector<std::string_view> rest;
};

// A row has at least two words. Lines of a legend have a "=" among them.
std::optional<Row> split_row(std::string_view line, std::string_view allowed_flags) {
    // The line "V....D libx264 H.264 encoder" gives the flags "V....D", the name "libx264" and two
    // words of rest. A legend line such as "V..... = Video" is refused because its second word is
    // the equals sign.
    auto words = text::words(line);
    if (words.size() < 2 || words[1].contains('=')) return std::nullopt;
    // Every character of the first word must be a flag of this table, which keeps out ordinary
    // sentences.
    if (words[0].find_first_not_of(allowed_flags) != std::string_view::npos) return std::nullopt;
    return Row{words[0], words[1], {words.begin() + 2, words.end()}};
}

Entry entry_of(Row const& row) {
    return {.name = std::string(row.name),
            .flags = std::string(row.flags),
            .description = fmt::to_string(fmt::join(row.rest, " "))};
}

std::optional<StreamKind> kind_of(char flag) {
    switch (flag) {
    case 'V':
        return StreamKind::Video;
    case 'A':
        return StreamKind::Audio;
    case 'S':
        return StreamKind::Subtitle;
    default:
        return std::nullopt;
    }
}

} // namespace

std::vector<Entry> parse_codecs(std::string_view text, std::string_view header) {
    std::vector<Entry> codecs;
    auto const lines = text::lines(text);
    for (auto const line : after_legend(after_header(lines, header))) {
        auto const row = split_row(line, ".ABDFSVX");
        // The first flag alone tells the kind: "V....D" is Video. A row that begins with another
        // permitted flag has no kind and is dropped.
        auto const kind = row ? kind_of(row->flags.front()) : std::nullopt;
        if (!kind) continue;
        codecs.push_back(entry_of(*row));
        codecs.back().kind = kind;
    }
    return codecs;
}

std::vector<Entry> parse_filters(std::string_view text) {
    std::vector<Entry> filters;
    auto const lines = text::lines(text);
    for (auto const line : after_header(lines, "Filters:")) {
        if (text::trim(line).contains(" = ")) continue; // no row of hyphens ends this legend
        auto const row = split_row(line, ".ACNSTV|");
        // The pads must be the third word, as in "..C scale V->V Scale the input". This test does
        // what the row of hyphens does for other tables, and the pads stay at the head of the
        // description.
        if (row && !row->rest.empty() && row->rest.front().contains("->")) filters.push_back(entry_of(*row));
    }
    return filters;
}

std::vector<Entry> parse_formats(std::string_view text) {
    std::vector<Entry> formats;
    auto const lines = text::lines(text);
    auto table = after_header(lines, "Formats:");
    if (table.empty()) table = after_header(lines, "File formats:"); // until ffmpeg 6
    for (auto const line : after_legend(table)) {
        auto row = split_row(line, "DEd");
        if (!row) continue;
        // The mark of a device stands apart when a device only reads: "D d dshow".
        bool const device = row->name == "d" && !row->rest.empty();
        // For "D d dshow" the split gives the flags "D" and the name "d". The name moves up to
        // "dshow", the rest loses that word, and the flags become "Dd", in line with rows where
        // the mark is joined on. A row with nothing behind the "d" keeps it as its name.
        if (device) {
            row->name = row->rest.front();
            row->rest.erase(row->rest.begin());
        }
        formats.push_back(entry_of(*row));
        if (device) formats.back().flags += 'd';
    }
    return formats;
}

std::vector<Entry> parse_name_list(std::string_view text, std::string_view header) {
    std::vector<Entry> names;
    auto const lines = text::lines(text);
    // Only lines of a single word are names; blank lines and sentences have another count.
    for (auto const line : after_header(lines, header))
        if (auto const words = text::words(line); words.size() == 1)
            names.push_back({.name = std::string(words.front())});
    return names;
}

std::vector<Entry> parse_pix_fmts(std::string_view text) {
    std::vector<Entry> formats;
    auto const lines = text::lines(text);
    // The columns behind the name are not kept, so the description stays empty.
    for (auto const line : after_legend(after_header(lines, "Pixel formats:")))
        if (auto const row = split_row(line, ".BHIOP"))
            formats.push_back({.name = std::string(row->name), .flags = std::string(row->flags)});
    return formats;
}

std::vector<Entry> parse_protocols(std::string_view text) {
    std::vector<Entry> protocols;
    // Zero until the first subheading, and names before that are passed over. Later it is 'I' or
    // 'O', the first letter of the subheading.
    char direction = 0;
    auto const lines = text::lines(text);
    for (auto const line : after_header(lines, "Supported file protocols:")) {
        auto const words = text::words(line);
        if (words.size() != 1) continue;
        auto const word = words.front();
        if (word == "Input:" || word == "Output:") {
            direction = word.front();
            continue;
        }
        if (direction == 0) continue;
        // A protocol listed under both subheadings stays one entry: "file" gets "I" at first and
        // becomes "IO" when it turns up again under the output. A repetition within one direction
        // adds nothing.
        auto const known = std::ranges::find(protocols, word, &Entry::name);
        if (known == protocols.end())
            protocols.push_back({.name = std::string(word), .flags = std::string(1, direction)});
        else if (!known->flags.contains(direction))
            known->flags += direction;
    }
    return protocols;
}

std::vector<Entry> parse_buildconf(std::string_view text) {
    std::vector<Entry> settings;
    auto const lines = text::lines(text);
    // The whole trimmed line is the name, so a setting keeps its value, even one with spaces.
    for (auto const line : after_header(lines, "configuration:"))
        if (auto const setting = text::trim(line); setting.starts_with("--"))
            settings.push_back({.name = std::string(setting)});
    return settings;
}

} // namespace aiselkwin_core::ffmpeg::catalog
