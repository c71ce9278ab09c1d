// ASS, and SSA before it. Only the events are understood; every other section is kept line for line, so that
// styles, fonts and project data survive an edit.

#include "core/base/result.h"
#include "core/base/text.h"
#include "core/subtitles/formats.h"
#include "core/subtitles/readers.h"

#include <algorithm>
#include <fmt/format.h>
#include <iterator>

namespace aiselkwin_core::subtitles::formats {

namespace {

// Places in an event's list of fields, counted from 0. In the default format they are 1, 2 and 9.
struct Columns {
    std::size_t start = 0, end = 0, text = 0;
};

// The number of fields when there is none of that name.
std::size_t place_of(std::string_view name, std::vector<std::string> const& format) {
    auto const found = std::ranges::find_if(
        format, [&](auto const& field) { return text::equal_ignoring_ascii_case(field, name); });
    return static_cast<std::size_t>(found - format.begin());
}

// The text may hold commas, so it has to be the last field.
std::optional<Columns> ass_columns(std::vector<std::string> const& format) {
    // A name that is missing gets the place format.size(), and the test below refuses it: Text
    // would be one too far, and Start or End would lie behind Text. With the default format, 9 + 1
    // equals the ten fields, so it passes.
    Columns const columns{place_of("Start", format), place_of("End", format), place_of("Text", format)};
    if (columns.text + 1 != format.size() || columns.start > columns.text || columns.end > columns.text)
        return std::nullopt;
    return columns;
}

// For fields that an event has no value for: numbers need a "0", and "Style" names the style that
// converted_ass_header() defines. Start, End and Text may stay empty, as write_event() fills them
// in.
std::string ass_default_value(std::string_view field) {
    for (std::string_view const number : {"Layer", "Marked", "MarginL", "MarginR", "MarginV"})
        if (text::equal_ignoring_ascii_case(field, number)) return "0";
    return text::equal_ignoring_ascii_case(field, "Style") ? "Default" : "";
}

// Names are trimmed, so "Start, End" and "Start,End" are the same. A format without usable columns
// is an error for the whole text, since no event after it could be read.
std::expected<std::vector<std::string>, SubtitleError> parse_event_format(std::string_view line,
                                                                          std::string_view value) {
    std::vector<std::string> format;
    for (auto const name : text::split(value, ','))
        format.emplace_back(text::trim(name));
    if (!ass_columns(format)) return std::unexpected(InvalidAssFormat{std::string(line)});
    return format;
}

// Cuts at the first field_count - 1 commas and leaves the rest whole. With ten fields,
// "0,0:00:01.00,0:00:02.50,Default,,0,0,0,,Hi, you" is cut nine times, and the text is "Hi, you".
// Too few commas, an unreadable time or an end before the start give no cue; an end equal to the
// start is accepted.
std::optional<Cue> parse_event(std::string_view value, std::size_t field_count, Columns const& columns) {
    AssEvent event;
    event.fields.reserve(field_count);
    value = text::trim_start(value);
    while (event.fields.size() + 1 < field_count) {
        std::size_t const comma = value.find(',');
        if (comma == std::string_view::npos) return std::nullopt;
        event.fields.emplace_back(value.substr(0, comma));
        value.remove_prefix(comma + 1);
    }
    event.fields.emplace_back(value);

    auto const start = parse_timestamp(text::trim(event.fields[columns.start]));
    auto const end = parse_timestamp(text::trim(event.fields[columns.end]));
    if (!start || !end || *end < *start) return std::nullopt;
    // After the loop, value is just the last field, and ass_columns() has made sure that this is
    // Text.
    Cue cue{.text = text::replace_all(value, "\\N", "\n"), .start_ms = *start, .end_ms = *end};
    cue.ass_event = std::move(event);
    return cue;
}

std::string ass_time(std::uint64_t ms) { // to the nearest hundredth of a second
    // Adding 5 before the digits are cut rounds to the nearest: 1234 becomes 1239 and gives 1.23,
    // 1235 becomes 1240 and gives 1.24, and 59996 carries over to 0:01:00.00. Close to the largest
    // number the sum would wrap round to almost nothing, so it stops there.
    ms = ms > UINT64_MAX - 5 ? UINT64_MAX : ms + 5;
    return fmt::format("{}:{:02}:{:02}.{:02}", ms / 3'600'000, ms / 60'000 % 60, ms / 1000 % 60,
                       ms / 10 % 100);
}

void write_event(std::string& out, Cue const& cue, std::vector<std::string> const& format,
                 Columns const& columns) {
    std::vector<std::string> fields;
    // The event's own fields keep its style, margins and effect, but only if their number fits the
    // format; otherwise a place could lie outside them. Times and text always come from the cue,
    // so edits win over the fields.
    if (cue.ass_event && cue.ass_event->fields.size() == format.size())
        fields = cue.ass_event->fields;
    else
        std::ranges::transform(format, std::back_inserter(fields), ass_default_value);
    fields[columns.start] = ass_time(cue.start_ms);
    fields[columns.end] = ass_time(cue.end_ms);
    // A real line break would end the event in the middle of its text.
    fields[columns.text] = text::replace_all(cue.text, "\n", "\\N");
    fmt::format_to(std::back_inserter(out), "{}: {}\n", cue.is_comment() ? "Comment" : "Dialogue",
                   fmt::join(fields, ","));
}

} // namespace

// This has to pass ass_columns(), because parse_ass() and write_ass() use the columns of this
// format without a check.
std::vector<std::string> default_ass_format() {
    return {"Layer", "Start", "End", "Style", "Name", "MarginL", "MarginR", "MarginV", "Effect", "Text"};
}

// Ends with "[Events]" because write_ass() puts the format line and the events directly after the
// header.
std::vector<std::string> converted_ass_header() {
    return {
        "[Script Info]",
        "ScriptType: v4.00+",
        "PlayResX: 384",
        "PlayResY: 288",
        "WrapStyle: 0",
        "ScaledBorderAndShadow: yes",
        "",
        "[V4+ Styles]",
        "Format: Name, Fontname, Fontsize, PrimaryColour, SecondaryColour, OutlineColour, BackColour, Bold, "
        "Italic, Underline, StrikeOut, ScaleX, ScaleY, Spacing, Angle, BorderStyle, Outline, Shadow, "
        "Alignment, MarginL, MarginR, MarginV, Encoding",
        "Style: Default,Arial,16,&H00FFFFFF,&H000000FF,&H00000000,&H80000000,0,0,0,0,100,100,0,0,1,1,0,2,10,"
        "10,10,1",
        "",
        "[Events]"};
}

// Carries values over by name. From Marked, Start to Layer, Start, the start moves along, while
// Layer is not found and gets "0". Comparing with fields.size() covers both an unknown name and a
// list of fields that is too short.
std::vector<std::string> rearranged_fields(std::vector<std::string> const& fields,
                                           std::vector<std::string> const& from,
                                           std::vector<std::string> const& to) {
    std::vector<std::string> result;
    for (auto const& name : to) {
        std::size_t const place = place_of(name, from);
        result.push_back(place < fields.size() ? fields[place] : ass_default_value(name));
    }
    return result;
}

// Goes through the lines once, and the section only moves forward: header up to and including
// "[Events]", then events, then from the next heading on everything as trailing lines. A second
// "[Events]" is therefore kept as plain text. Only events that cannot be read count as skipped.
std::expected<ParsedSubtitles, SubtitleError> parse_ass(std::string_view text) {
    ParsedSubtitles parsed;
    auto& document = parsed.document;
    document.format = SubtitleFormat::Ass;
    enum class Section { header, events, trailing } section = Section::header;

    for (auto const line : text::lines(text)) {
        std::string_view const trimmed = text::trim(line);
        if (section == Section::header) {
            document.header_lines.emplace_back(line);
            if (text::equal_ignoring_ascii_case(trimmed, "[Events]")) section = Section::events;
            continue;
        }
        if (section == Section::events && trimmed.starts_with('[') && trimmed.ends_with(']'))
            section = Section::trailing;
        if (section == Section::trailing) {
            document.trailing_lines.emplace_back(line);
            continue;
        }

        // Cut at the first colon only, so the colons within the times stay in the value.
        auto const entry = text::split_once(trimmed, ":");
        if (!entry) continue;
        std::string_view const key = text::trim(entry->first);
        bool const comment = text::equal_ignoring_ascii_case(key, "Comment");
        if (text::equal_ignoring_ascii_case(key, "Format")) {
            document.event_format = TRY(parse_event_format(trimmed, entry->second));
        } else if (comment || text::equal_ignoring_ascii_case(key, "Dialogue")) {
            // Events may come without a format line before them. From here on the format is never
            // empty and has been checked, so its columns exist.
            if (document.event_format.empty()) document.event_format = default_ass_format();
            auto cue =
                parse_event(entry->second, document.event_format.size(), *ass_columns(document.event_format));
            if (cue) {
                cue->ass_event->comment = comment;
                document.cues.push_back(*std::move(cue));
            } else {
                ++parsed.skipped;
            }
        }
    }

    // Blank lines at the end are dropped, so that they do not pile up when a file is read and
    // written again.
    while (!document.trailing_lines.empty() && text::trim(document.trailing_lines.back()).empty())
        document.trailing_lines.pop_back();
    // Remembers that there was an events section, even one without events, so that write_ass()
    // gives it a format line again.
    if (section != Section::header && document.event_format.empty())
        document.event_format = default_ass_format();
    return parsed;
}

std::string write_ass(SubtitleDocument const& document) {
    std::string out;
    for (auto const& line : document.header_lines)
        out += line + '\n';
    if (document.header_lines.empty()) out = "[Script Info]\nScriptType: v4.00+\n\n[Events]\n";

    // An empty or unusable format is replaced by the default one, for the format line and the
    // events alike, so that the two agree.
    auto columns = ass_columns(document.event_format);
    auto const format = columns ? document.event_format : default_ass_format();
    if (!columns) columns = ass_columns(format);
    // Without a format and without cues the header may lack "[Events]", and the line would land in
    // another section.
    if (!document.event_format.empty() || !document.cues.empty())
        fmt::format_to(std::back_inserter(out), "Format: {}\n", fmt::join(format, ", "));
    for (auto const& cue : document.cues)
        write_event(out, cue, format, *columns);

    // Blank lines between the events and the next heading were not kept on reading; this puts one
    // back.
    if (!document.trailing_lines.empty()) out += '\n';
    for (auto const& line : document.trailing_lines)
        out += line + '\n';
    return out;
}

} // namespace aiselkwin_core::subtitles::formats
