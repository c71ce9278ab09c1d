/*
 * Holds the fixed tables of permitted encoders and bitstream filters and looks names up in them. A
 * codec name goes through encoder_meant_by() first and its result to find(), because the table
 * lists mostly encoders, not codecs. The tables are compile-time constants, so returned spans and
 * pointers stay valid.
 */
#include "core/ffmpeg/allow/encoders.h"

#include <algorithm>
#include <utility>

namespace aiselkwin_core::ffmpeg::allow::encoders {

namespace {

using enum EncoderKind;

// A row without a third value is a software encoder or, in the last row, a plain stream copy.
constexpr EncoderSpec table[] = {
    {"libx264", Video},
    {"libx265", Video},
    {"libvpx-vp9", Video},
    {"libsvtav1", Video},
    {"libaom-av1", Video},
    {"mpeg4", Video},
    {"mjpeg", Video},
    {"png", Video},
    {"gif", Video},
    {"libwebp", Video},
    {"prores_ks", Video},
    {"dnxhd", Video},
    {"ffv1", Video},
    {"h264_nvenc", Video, true},
    {"hevc_nvenc", Video, true},
    {"av1_nvenc", Video, true},
    {"h264_qsv", Video, true},
    {"hevc_qsv", Video, true},
    {"av1_qsv", Video, true},
    {"h264_amf", Video, true},
    {"hevc_amf", Video, true},
    {"av1_amf", Video, true},
    {"h264_videotoolbox", Video, true},
    {"hevc_videotoolbox", Video, true},
    {"h264_mf", Video, true},
    {"hevc_mf", Video, true},
    {"aac", Audio},
    {"aac_at", Audio, true},
    {"libmp3lame", Audio},
    {"libopus", Audio},
    {"libvorbis", Audio},
    {"flac", Audio},
    {"ac3", Audio},
    {"eac3", Audio},
    {"alac", Audio},
    {"pcm_s16le", Audio},
    {"pcm_s24le", Audio},
    {"srt", Subtitle},
    {"subrip", Subtitle},
    {"ass", Subtitle},
    {"webvtt", Subtitle},
    {"mov_text", Subtitle},
    {"copy", Copy},
};

constexpr std::string_view bitstream_filter_table[] = {"h264_mp4toannexb", "hevc_mp4toannexb",
                                                       "aac_adtstoasc"};

} // namespace

std::span<EncoderSpec const> all() {
    return table;
}

// Both "hevc" and "h265" give "libx265". Any other name, such as "aac" or an unknown one, comes
// back unchanged and still refers to the caller's characters, so the result is not yet known to be
// permitted.
std::string_view encoder_meant_by(std::string_view name) {
    constexpr std::pair<std::string_view, std::string_view> codecs[] = {
        {"h264", "libx264"},   {"hevc", "libx265"}, {"h265", "libx265"},    {"vp9", "libvpx-vp9"},
        {"mp3", "libmp3lame"}, {"opus", "libopus"}, {"vorbis", "libvorbis"}};
    auto const* const codec =
        std::ranges::find(codecs, name, &std::pair<std::string_view, std::string_view>::first);
    return codec == std::end(codecs) ? name : codec->second;
}

// Matches the exact spelling and gives null for a name outside the table: "h264" is not found,
// "libx264" is.
EncoderSpec const* find(std::string_view name) {
    auto const* const row = std::ranges::find(table, name, &EncoderSpec::name);
    return row == std::end(table) ? nullptr : row;
}

std::span<std::string_view const> bitstream_filters() {
    return bitstream_filter_table;
}

} // namespace aiselkwin_core::ffmpeg::allow::encoders
