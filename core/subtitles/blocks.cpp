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

// Calls take(block, after_empty_line) for each run of lines that are not blank. Only one block's lines are held
// at a time: in a long file, fresh memory costs more than the reading.
template <class Take> void for_each_block(std::string_view text, Take take) {
    std::vector<std::string_view> block;
    bool after_empty_line = true;
    while (!text.empty()) {
        std::size_t const end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
        if (line.ends_with('\r')) line.remove_suffix(1);
        bool const blank = is_blank(line);
        if (!blank) block.push_back(line);
        if (!block.empty() && (blank || text.empty())) {
            take(Lines(block), after_empty_line);
            block.clear();
            after_empty_line = false;
        }
        if (line.empty()) after_empty_line = true;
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

struct Timing {
    std::uint64_t start = 0, end = 0;
    std::string_view settings;
};

bool looks_like_times(std::string_view line) {
    std::string_view const trimmed = text::trim_start(line);
    return !trimmed.empty() && text::is_ascii_digit(trimmed.front()) && trimmed.contains(arrow);
}

// "0: 0:26, 26" and "00: 00: 26, 026": some tools pad with blanks, translators add them.
std::optional<std::uint64_t> parse_spaced_timestamp(std::string_view text) {
    if (auto const time = parse_timestamp(text)) return time;
    std::size_t const point = std::min(text.find_first_of(",."), text.size());
    std::string packed = fmt::to_string(fmt::join(text::words(text.substr(0, point)), ""));
    if (point < text.size())
        fmt::format_to(std::back_inserter(packed), ",{:0>3}", text::trim(text.substr(point + 1)));
    return parse_timestamp(packed);
}

std::optional<Timing> parse_timing_line(std::string_view line) {
    auto const sides = text::split_once(line, arrow);
    if (!sides) return std::nullopt;
    std::string_view const after = text::trim_start(sides->second);
    std::string_view end_text = text::first_word(after);
    auto end = parse_timestamp(end_text);
    if (!end) {
        end_text = after.substr(0, after.find_first_not_of("0123456789:,. \t"));
        end = parse_spaced_timestamp(text::trim(end_text));
    }
    auto const start = parse_spaced_timestamp(text::trim(sides->first));
    if (!start || !end || *end < *start) return std::nullopt;
    return Timing{*start, *end, after.substr(end_text.size())};
}

// Takes lines and makes cues of them. A timing line begins a cue, with the number or the identifier before it;
// everything up to the next one is the cue's text, since files come without the blank lines between cues, and
// with blank lines inside them.
class CueReader {
public:
    explicit CueReader(ParsedSubtitles& parsed) : parsed_(parsed) {}

    void add_block(Lines block) {
        for (auto const line : block)
            add_line(line, line.data() == block.front().data());
    }
    void finish_cue() {
        if (cue_) {
            std::size_t size = 0;
            for (auto const& line : lines_)
                size += line.text.size() + 1;
            cue_->text.reserve(size);
            for (auto const& line : lines_)
                (cue_->text += line.text) += '\n';
            if (!lines_.empty()) cue_->text.pop_back();
            parsed_.document.cues.push_back(*std::move(cue_));
        } else if (!unreadable_) {
            parsed_.skipped +=
                static_cast<std::size_t>(std::ranges::count(lines_, true, &Line::begins_block));
        }
        cue_.reset();
        unreadable_ = false;
        lines_.clear();
    }
    void finish_file() {
        bool const cut_off = cue_ && next_cue_is_named(true); // a number that nothing follows
        if (cut_off) lines_.pop_back();
        parsed_.skipped += cut_off;
        finish_cue();
    }

private:
    struct Line {
        std::string_view text;
        bool begins_block;
    };

    void add_line(std::string_view line, bool begins_block) {
        if (line.contains(arrow)) {
            auto const timing = parse_timing_line(line);
            bool const named = next_cue_is_named(begins_block);
            bool const first = begins_block || (named && lines_.back().begins_block);
            if (timing || first || (named && looks_like_times(line))) return begin_cue(timing, named);
        }
        lines_.push_back({line, begins_block});
    }
    // Whether the last line belongs to the timing line that follows it, after a blank line or directly.
    bool next_cue_is_named(bool after_blank_line) const {
        if (lines_.empty()) return false;
        auto const& last = lines_.back();
        if (last.begins_block && !after_blank_line) return true;
        return last.begins_block == after_blank_line &&
               std::ranges::all_of(text::trim(last.text), text::is_ascii_digit);
    }
    void begin_cue(std::optional<Timing> const& timing, bool named) {
        std::optional<std::string> name;
        if (named) {
            name = lines_.back().text;
            lines_.pop_back();
        }
        finish_cue();
        unreadable_ = !timing;
        parsed_.skipped += unreadable_;
        if (!timing) return;
        cue_ = Cue{.start_ms = timing->start, .end_ms = timing->end};
        if (parsed_.document.format != SubtitleFormat::Vtt) return;
        cue_->settings = fmt::to_string(fmt::join(text::words(timing->settings), " "));
        cue_->identifier = std::move(name);
    }

    ParsedSubtitles& parsed_;
    std::optional<Cue> cue_;
    bool unreadable_ = false; // the timing line was: its text goes with it
    std::vector<Line> lines_;
};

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

// A blank line ends the cue for many readers, and a line of times begins another one.
void write_lines(std::string& out, std::string_view text) {
    for (auto const line : text::lines(text)) {
        if (is_blank(line)) continue;
        std::string written(line);
        while (looks_like_times(written)) // a longer arrow holds another one behind the first
            written = text::replace_all(written, arrow, "->");
        out += written + '\n';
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
    CueReader reader(parsed);
    for_each_block(text, [&](Lines block, bool) { reader.add_block(block); });
    reader.finish_file();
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
    CueReader reader(parsed);
    for_each_block(text, [&](Lines block, bool after_empty_line) {
        if (after_empty_line) reader.finish_cue(); // a line with a space in it doesn't end a cue
        if (header.empty()) {
            header.assign(block.begin(), block.end());
        } else if (!is_metadata(block)) {
            reader.add_block(block);
        } else if (parsed.document.cues.empty()) {
            header.emplace_back();
            header.insert(header.end(), block.begin(), block.end());
        }
    });
    reader.finish_cue();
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
