#pragma once

// A subtitle file in memory: what every reader gives, every edit changes and every writer takes. It keeps
// what its format says beside the cues, so that a file that is read and written again loses nothing that
// players use.

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::subtitles {

enum class SubtitleFormat : std::uint8_t { Srt, Vtt, Ass }; // SSA files are read and written as ASS

// The event line that a cue of an ASS file came from.
struct AssEvent {
    std::vector<std::string> fields; // in the order of the document's event format, not trimmed
    bool comment = false;
    bool operator==(AssEvent const&) const = default;
};

struct Cue {
    std::string text;                      // lines joined by line feeds, markup as in the file
    std::string settings;                  // WebVTT: position, alignment ...
    std::optional<std::string> identifier; // WebVTT
    std::optional<AssEvent> ass_event;
    std::uint64_t start_ms = 0;
    std::uint64_t end_ms = 0; // not before the start in any cue that was read from a file

    // Notes of the subtitles' author: kept in ASS files, never shown.
    [[nodiscard]] bool is_comment() const { return ass_event && ass_event->comment; }
    bool operator==(Cue const&) const = default;
};

struct SubtitleDocument {
    std::vector<std::string> header_lines;   // what stands before the first cue; none in SubRip
    std::vector<std::string> event_format;   // ASS: the names of the event fields
    std::vector<std::string> trailing_lines; // ASS: the sections after the events
    std::vector<Cue> cues;
    SubtitleFormat format = SubtitleFormat::Srt;
    bool operator==(SubtitleDocument const&) const = default;
};

struct ParsedSubtitles {
    SubtitleDocument document;
    std::size_t skipped = 0; // blocks or event lines that could not be read as cues
    std::string encoding;    // in which the file was read: "UTF-8", "windows-1252"; empty without a file
};

struct UnknownFormat {
    std::filesystem::path path;
};
struct UnknownTargetFormat {
    std::string name;
};
struct UnknownEncoding {
    std::string name;
};
struct Undecodable {
    std::string encoding;
};
struct MissingWebVttHeader {};
struct InvalidAssFormat {
    std::string line;
};
struct InvalidFrameRate {
    double from = 0;
    double to = 0;
};
struct OutputIsInput {
    std::filesystem::path path;
};
struct OutputExists {
    std::filesystem::path path;
};
struct Io {
    std::string detail;
};
using SubtitleError =
    std::variant<UnknownFormat, UnknownTargetFormat, UnknownEncoding, Undecodable, MissingWebVttHeader,
                 InvalidAssFormat, InvalidFrameRate, OutputIsInput, OutputExists, Io>;
std::string text_of(SubtitleError const& error);

} // namespace aiselkwin_core::subtitles
