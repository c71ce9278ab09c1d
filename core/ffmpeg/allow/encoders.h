#pragma once

// The encoders and bitstream filters that a command may name. Which of them are there is up to the installed
// ffmpeg; the order is the order in which they are suggested.

#include <span>
#include <string_view>

namespace aiselkwin_core::ffmpeg::allow::encoders {

enum class EncoderKind { Video, Audio, Subtitle, Copy };

struct EncoderSpec {
    std::string_view name;
    EncoderKind kind;
    bool hardware = false; // runs on a graphics card or a media service of the platform
};

std::span<EncoderSpec const> all();
// "h264" means "libx264", as it does to ffmpeg.
std::string_view encoder_meant_by(std::string_view name);
EncoderSpec const* find(std::string_view name);

std::span<std::string_view const> bitstream_filters();

} // namespace aiselkwin_core::ffmpeg::allow::encoders
