#pragma once

// What the program does with subtitle files: read, show, merge, convert, re-encode. Edits make a new file; no
// existing file is ever changed. Everything that takes a path blocks: call it from a worker thread.

#include "core/subtitles/document.h"

#include <cstdint>
#include <expected>
#include <functional>
#include <string>

namespace aiselkwin_core::subtitles::ops {

namespace fs = std::filesystem;

[[nodiscard]] std::expected<ParsedSubtitles, SubtitleError>
load(fs::path const& path, std::optional<std::string_view> encoding_name = {});

// What the player draws over the picture: the cues that show something, in the order of their starts, as
// plain lines.
std::vector<Cue> display_cues(std::vector<Cue> const& cues, SubtitleFormat format);

// Times, words, italic, bold and underline survive a change of format; the same format gives an exact copy.
SubtitleDocument convert_document(SubtitleDocument const& document, SubtitleFormat target);
// In the first one's format, in the order of the cues' starts.
SubtitleDocument merge_documents(SubtitleDocument const& first, SubtitleDocument const& second);

// The first of name(0), name(1) ... that nothing in the folder has: "film.fr.srt", "film.2.fr.srt". Another
// program may still take it before the file is written, which then says so.
fs::path free_output(fs::path const& folder, std::function<std::string(std::uint32_t)> const& name);

// Places a finished file under a name that nothing has yet, and that is none of the files it was made from.
// It is there as a whole or not at all.
[[nodiscard]] std::expected<void, SubtitleError>
write_output(std::string_view text, std::vector<fs::path> const& inputs, fs::path const& output);
// The same for a document, in the format that the output's name asks for.
[[nodiscard]] std::expected<void, SubtitleError>
write_document(SubtitleDocument const& document, fs::path const& input, fs::path const& output);

// Each gives how many blocks of its inputs could not be read.
[[nodiscard]] std::expected<std::size_t, SubtitleError>
merge(fs::path const& first, fs::path const& second, fs::path const& output); // in the output's format
[[nodiscard]] std::expected<std::size_t, SubtitleError>
convert(fs::path const& input, std::string_view target_format, fs::path const& output);

// Writes the same text as UTF-8 and gives the encoding that it was read in.
[[nodiscard]] std::expected<std::string, SubtitleError>
reencode(fs::path const& input, fs::path const& output, std::optional<std::string_view> source_encoding = {});

} // namespace aiselkwin_core::subtitles::ops
