/*
 * Finds the subtitle file that goes with a video, and turns parsed cues into plain words for two
 * uses: a text answer that keeps to a byte budget, and counts of cues that are hard to read. Both
 * uses pass every cue text they look at through plain_cue_text, so markup and drawings weigh in
 * neither. For an answer, the request's search text is normalised first, then the cues are
 * filtered by time and text, and what is left is written line by line until the budget is near.
 * The matches point into the document's cues, so the document must stay unchanged until the answer
 * is done.
 */
#include "core/subtitles/transcript.h"

#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/files.h"
#include "core/subtitles/markup.h"

#include <algorithm>
#include <fmt/format.h>
#include <iterator>

namespace aiselkwin_core::subtitles::transcript {

namespace fs = std::filesystem;
using media::timecode::format_hms_millis;

namespace {

constexpr auto none = std::string_view::npos;
// In bytes, with both angle brackets counted. Whatever is longer stays in the text as words.
constexpr std::size_t longest_tag = 66;

// "film.fr.srt" for the stem "film"; the tag may hold dots.
bool is_tagged_subtitle(std::string_view name, std::string_view stem) {
    if (!name.starts_with(stem) || !name.substr(stem.size()).starts_with('.')) return false;
    std::string_view const rest = name.substr(stem.size() + 1);
    std::size_t const dot = rest.rfind('.');
    // "film.fr.srt" leaves "fr.srt" and passes. "film.srt" leaves "srt", which has no dot, and
    // "film..srt" leaves ".srt", whose tag is empty: both fail.
    return dot != none && dot > 0 && subtitle_kind(rest);
}

// One line for the answer: "Good\n\n  day" becomes "Good / day". A text of blanks or drawings
// alone gives an empty string, by which matching_cues drops the cue. The search runs on this form,
// so a phrase that crosses a line break is found only with the " / " in it.
std::string display_text(std::string_view cue_text) {
    std::string const plain = plain_cue_text(cue_text);
    std::string result;
    for (auto const line : text::split(plain, '\n')) {
        auto const words = text::words(line);
        if (words.empty()) continue;
        if (!result.empty()) result += " / ";
        fmt::format_to(std::back_inserter(result), "{}", fmt::join(words, " "));
    }
    return result;
}

// Without a search this is empty, and since every text contains the empty string, no cue is then
// left out for its words.
std::string search_text(TranscriptRequest const& request) {
    return text::to_lower(text::first_characters(text::trim(request.search.value_or("")), 64));
}

struct Match {
    Cue const* cue;
    std::string text;
};

std::vector<Match> matching_cues(SubtitleDocument const& document, TranscriptRequest const& request,
                                 std::string const& search) {
    std::uint64_t const start = request.start.value_or(Duration()).milliseconds();
    std::vector<Match> matches;
    for (auto const& cue : document.cues) {
        // A cue counts if any part of it lies in the asked span, whose ends are exclusive: for a
        // start of 10000 ms, one that ends at 10000 is out and one that ends at 10001 is in.
        if (cue.is_comment() || cue.end_ms <= start) continue;
        if (request.end && cue.start_ms >= request.end->milliseconds()) continue;
        std::string text = display_text(cue.text);
        // Only a copy is lowered, so the answer shows the words in their own case.
        if (text.empty() || !text::to_lower(text).contains(search)) continue;
        matches.push_back({&cue, std::move(text)});
    }
    return matches;
}

std::string in_quotes(std::string_view text) {
    std::string result = "\"";
    for (std::size_t byte = 0; byte < text.size();) {
        auto const c = text::character_at(text, byte);
        auto const piece = text.substr(byte, c.length);
        byte += c.length;
        if (piece == "\"" || piece == "\\")
            result += '\\', result += piece;
        else if (piece == "\t")
            result += "\\t";
        else if (piece == "\r")
            result += "\\r";
        else if (piece == "\n")
            result += "\\n";
        else if (c.value == 0)
            result += "\\0";
        else if (text::is_control(c.value))
            fmt::format_to(std::back_inserter(result), "\\u{{{:x}}}", static_cast<std::uint32_t>(c.value));
        else
            result += piece;
    }
    return result + '"';
}

} // namespace

std::optional<SubtitleFormat> subtitle_kind(fs::path const& path) {
    std::string const extension = text::ascii_lower(path_parts::extension(path).value_or(""));
    if (extension == "srt") return SubtitleFormat::Srt;
    if (extension == "vtt") return SubtitleFormat::Vtt;
    if (extension == "ass" || extension == "ssa") return SubtitleFormat::Ass;
    return std::nullopt;
}

// An exact name wins over a tagged one, in the order of the extensions below; the folder is read
// only if there is none. Hidden videos get no subtitles.
std::optional<fs::path> default_transcript_file(fs::path const& video) {
    auto const folder = path_parts::parent(video);
    auto const stem = path_parts::stem(video);
    if (!folder || !stem || stem->starts_with('.') || !text::is_valid_utf8(*stem)) return std::nullopt;
    for (std::string const extension : {".srt", ".vtt", ".ass", ".ssa"})
        if (auto const path = *folder / (*stem + extension); files::is_plain_file(path)) return path;

    std::vector<std::string> names;
    std::error_code error;
    // A bare "film.mp4" has an empty parent, which cannot be listed, hence ".". The error code
    // keeps a folder that cannot be read from throwing: the loop ends, and the names found so far
    // still count.
    for (fs::directory_iterator entry(folder->empty() ? "." : *folder, error), end; !error && entry != end;
         entry.increment(error))
        if (auto const name = entry->path().filename().string();
            text::is_valid_utf8(name) && is_tagged_subtitle(name, *stem))
            names.push_back(name);
    // A folder lists its entries in no fixed order. Sorting makes the choice the same each time:
    // "film.de.srt" before "film.fr.srt".
    std::ranges::sort(names);
    for (auto const& name : names)
        if (files::is_plain_file(*folder / name)) return *folder / name;
    return std::nullopt;
}

std::string plain_cue_text(std::string_view text) {
    std::string plain;
    bool drawing = false;
    // Found once, ahead of the loop: a "{" behind the last "}" is plain text, and a text full of
    // open braces needs no search to its end for each of them.
    std::size_t const last_close = text.rfind('}');
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '{' && last_close != none && last_close > i) {
            std::size_t const close = text.find('}', i);
            // Blocks are read even inside a drawing, because a later block may end it. That is why
            // this stands before the line that skips what is drawn.
            drawing = markup::is_drawing_after(text.substr(i + 1, close - i - 1), drawing);
            i = close;
            continue;
        }
        if (drawing) continue;
        if (text[i] == '<') {
            std::size_t const length = markup::html_tag_length(text.substr(i));
            if (length > 0 && length <= longest_tag) {
                if (markup::is_line_break(text.substr(i + 1, length - 2))) plain += '\n';
                i += length - 1;
                continue;
            }
        }
        // "\h" and "\n" become a blank, "\{" and "\}" the bare brace. Stepping over the second
        // character keeps an escaped brace from opening a block. Before any other character the
        // backslash stays.
        if (text[i] == '\\' && i + 1 < text.size() && std::string_view("hn{}").contains(text[i + 1])) {
            ++i;
            plain += text::is_ascii_letter(text[i]) ? ' ' : text[i];
            continue;
        }
        plain += text[i];
    }
    return plain;
}

std::string format_transcript_answer(ParsedSubtitles const& subtitles, std::string_view file_name,
                                     TranscriptRequest const& request) {
    std::string const search = search_text(request);
    auto const matches = matching_cues(subtitles.document, request, search);

    std::string answer = fmt::format("{}: {} cues", file_name, subtitles.document.cues.size());
    auto const add = [&]<class... Values>(fmt::format_string<Values...> format, Values&&... values) {
        fmt::format_to(std::back_inserter(answer), format, std::forward<Values>(values)...);
    };
    if (subtitles.skipped > 0) add(" ({} unreadable, skipped)", subtitles.skipped);
    if (request.start || request.end)
        add(", from {} to {}", format_hms_millis(request.start.value_or(Duration())),
            request.end ? format_hms_millis(*request.end) : "the end");
    if (!search.empty()) add(", containing {}", in_quotes(search));
    if (matches.empty()) return answer + "; no cue matches";
    add("; {} matching:", matches.size());

    // Lines are added only while this much stays free: with a budget of 12288 bytes, up to 12128.
    constexpr std::size_t reserve = 160; // for the closing notice
    constexpr std::string_view ellipsis = "…";
    for (std::size_t i = 0; i < matches.size(); ++i) {
        std::string const start = format_hms_millis(milliseconds(matches[i].cue->start_ms));
        std::string const line =
            fmt::format("\n[{} → {}] {}", start, format_hms_millis(milliseconds(matches[i].cue->end_ms)),
                        matches[i].text);
        if (answer.size() + line.size() + reserve <= request.byte_budget) {
            answer += line;
        } else if (i == 0) {
            // Not even the first cue fits, so it is cut instead of giving an answer without words.
            // If the heading has used up the budget, std::min makes the rest zero, where the
            // unsigned subtraction would wrap around to a huge number. A second match then finds
            // no room and leads to the notice below.
            std::size_t const taken = answer.size() + reserve + ellipsis.size();
            answer += text::first_bytes(line, request.byte_budget - std::min(taken, request.byte_budget));
            answer += ellipsis;
        } else {
            // Names the first cue left out, which the remaining count includes: stopping at index
            // 6 of 10 leaves 4. Asking again from its start brings it first, save for earlier cues
            // that still run at that time.
            add("\n… truncated at {0}; {1} cues remain; call again with start={0}", start,
                matches.size() - i);
            break;
        }
    }
    return answer;
}

SubtitleQa quality_check(SubtitleDocument const& document) {
    SubtitleQa qa;
    Cue const* previous = nullptr;
    for (auto const& cue : document.cues) {
        std::size_t line_count = 0, longest = 0, characters = 0;
        std::string const plain = plain_cue_text(cue.text);
        for (auto const line : text::lines(plain)) {
            // Blank lines count neither as lines nor as characters.
            if (text::trim_start(line).empty()) continue;
            std::size_t const length = text::count_characters(line);
            ++line_count;
            longest = std::max(longest, length);
            characters += length;
        }
        // A cue that ends before it starts gets a duration of 0 instead of a wrapped one. For the
        // speed, 34 characters in 2000 ms give 33999 / 17 = 1999, which is not fast; 35 give 34999
        // / 17 = 2058, which is.
        std::uint64_t const duration = cue.end_ms - std::min(cue.start_ms, cue.end_ms);
        // Divided instead of multiplied, since a damaged file holds durations of any size.
        bool const fast = characters > 0 && (characters * 1000 - 1) / 17 >= duration;
        qa.long_lines += longest > 42;
        qa.many_lines += line_count > 2;
        qa.fast += fast;
        // Cues that merely touch do not overlap. Only the cue directly before in the document is
        // compared.
        qa.overlaps += previous && previous->end_ms > cue.start_ms;
        qa.too_short += duration < 700;
        previous = &cue;
    }
    return qa;
}

} // namespace aiselkwin_core::subtitles::transcript
