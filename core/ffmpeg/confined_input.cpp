#include "core/ffmpeg/confined_input.h"

#include "core/base/extensions.h"
#include "core/base/path_parts.h"

#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg {

namespace {

using Arguments = std::vector<std::string>;

// What the files of media::extensions hold, by demuxers that read one plain file. Those that open further
// files or addresses on their own (playlists, concat lists, manifests) are missing on purpose.
constexpr char file_demuxers[] =
    "mov,matroska,avi,mpegts,mpeg,flv,asf,mxf,rm,dv,nut,mpegvideo,m4v,h264,hevc,"
    "mp3,wav,w64,flac,ogg,aac,loas,ac3,eac3,dts,dtshd,aiff,amr,ape,au,caf,mpc,mpc8,tta,wv,"
    "srt,ass,webvtt,microdvd,subviewer,subviewer1,sup,sami,lrc,"
    "gif,apng,mjpeg,image2,png_pipe,jpeg_pipe,bmp_pipe,webp_pipe,gif_pipe,tiff_pipe,"
    "ppm_pipe,pgm_pipe,pbm_pipe,dpx_pipe,exr_pipe";

void append(Arguments& arguments, Arguments const& more) {
    arguments.insert(arguments.end(), more.begin(), more.end());
}

Arguments input(std::filesystem::path const& file, Arguments arguments, Arguments const& options) {
    append(arguments, {"-protocol_whitelist", "file", "-format_whitelist", file_demuxers});
    append(arguments, options);
    // An absolute path is neither an option nor an address.
    append(arguments, {"-i", path_parts::absolute(file).native()});
    return arguments;
}

} // namespace

Arguments confined_input(std::filesystem::path const& file, Arguments const& options) {
    bool const is_picture = media::extensions::kind_of_extension(file) == media::MediaKind::Image;
    if (!is_picture || !path_parts::absolute(file).native().contains('%')) return input(file, {}, options);
    // Most pictures are one frame; a GIF may be a whole film.
    if (path_parts::lower_extension(file) == "gif") return input(file, {"-f", "gif"}, options);
    return confined_picture(file, options);
}

Arguments confined_picture(std::filesystem::path const& file, Arguments const& options) {
    return input(file, {"-f", "image2", "-pattern_type", "none"}, options);
}

Arguments input_to_come(Arguments const& options) {
    Arguments arguments{"-protocol_whitelist", "file,pipe", "-format_whitelist", "concat,mov,matroska"};
    append(arguments, options);
    append(arguments, {"-f", "concat", "-safe", "0", "-i", "pipe:0"});
    return arguments;
}

std::optional<std::string> input_that_came(std::filesystem::path const& file, std::string_view from_second) {
    auto const path = path_parts::absolute(file);
    std::string name;
    for (char const byte : path.native()) {
        if (byte == '\n' || byte == '\r') return std::nullopt;
        byte == '\'' ? name += R"('\'')" : name += byte;
    }
    return fmt::format("ffconcat version 1.0\nfile 'file:{}'\noption format_whitelist mov,matroska\n"
                       "inpoint {}\n",
                       name, from_second);
}

} // namespace aiselkwin_core::ffmpeg
