/*
 * Maps a file name to the muxer that writes it, and lists the extensions that extra inputs may
 * carry. output_format takes the extension through the gate and looks for its row; the two span
 * functions hand out whole tables for a caller that wants to list them. The tables are constants,
 * so the spans stay valid throughout the program's run.
 */
#include "core/ffmpeg/allow/formats.h"

#include "core/ffmpeg/gate/file_names.h"

#include <algorithm>

namespace aiselkwin_core::ffmpeg::allow::formats {

namespace {

// Extension and muxer are separate columns because they need not agree: "m4a" is written by ipod,
// and "mkv" and "mka" share matroska. Rows that end after the counter mode keep hides_lead_in
// false.
constexpr OutputFormat output_table[] = {
    {"mp4", "mp4", CounterMode::Parts, true},
    {"mov", "mov", CounterMode::Parts, true},
    {"mkv", "matroska", CounterMode::Parts},
    {"webm", "webm", CounterMode::Parts},
    {"avi", "avi", CounterMode::Parts},
    {"ts", "mpegts", CounterMode::Parts},
    {"mxf", "mxf", CounterMode::Parts},
    {"mp3", "mp3", CounterMode::Parts},
    {"m4a", "ipod", CounterMode::Parts, true},
    {"aac", "adts", CounterMode::Parts},
    {"wav", "wav", CounterMode::Parts},
    {"flac", "flac", CounterMode::Parts},
    {"ogg", "ogg", CounterMode::Parts},
    {"opus", "opus", CounterMode::Parts},
    {"ac3", "ac3", CounterMode::Parts},
    {"mka", "matroska", CounterMode::Parts},
    {"srt", "srt", CounterMode::None},
    {"ass", "ass", CounterMode::None},
    {"vtt", "webvtt", CounterMode::None},
    {"png", "image2", CounterMode::PictureSeries},
    {"jpg", "image2", CounterMode::PictureSeries},
    {"jpeg", "image2", CounterMode::PictureSeries},
    {"bmp", "image2", CounterMode::None},
    {"webp", "webp", CounterMode::None},
    {"gif", "gif", CounterMode::None},
};

// The last four come from cameras, and are read as "ts", "mpg" and "mp4" are.
constexpr std::string_view input_table[] = {
    "mp4", "m4v", "mov", "mkv",  "webm", "avi",  "ts",   "mpg",  "mpeg", "flv",  "wmv", "mp3",
    "m4a", "aac", "wav", "flac", "ogg",  "opus", "ac3",  "eac3", "mka",  "wma",  "srt", "ass",
    "ssa", "vtt", "png", "jpg",  "jpeg", "bmp",  "webp", "gif",  "mts",  "m2ts", "vob", "3gp"};

} // namespace

std::span<OutputFormat const> outputs() {
    return output_table;
}

std::span<std::string_view const> input_extensions() {
    return input_table;
}

std::optional<OutputFormat> output_format(std::string_view file_name) {
    auto const extension = gate::lowercase_extension(file_name);
    if (!extension) return std::nullopt;
    // The comparison is exact, so it relies on an extension in lower case and without its dot.
    // "talk.mka" gives "mka" and finds the matroska row, while "talk.txt" finds none.
    auto const* const row = std::ranges::find(output_table, *extension, &OutputFormat::extension);
    if (row == std::end(output_table)) return std::nullopt;
    return *row;
}

} // namespace aiselkwin_core::ffmpeg::allow::formats
