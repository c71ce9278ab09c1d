#include "core/ffmpeg/confined_input.h"

#include "core/base/extensions.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"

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

// Between the apostrophes of a list that ffmpeg follows.
std::string quoted_in_list(std::string_view path) {
    return text::replace_all(path, "'", "'\\''");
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
    // ffmpeg looks into the film that the list names, and need not look into the list, too.
    append(arguments, {"-probesize", "32", "-f", "concat", "-safe", "0", "-i", "pipe:0"});
    return arguments;
}

std::optional<std::string> input_that_came(std::filesystem::path const& file, std::string_view from_second) {
    auto const path = path_parts::absolute(file).native();
    if (path.find_first_of("\r\n") != std::string::npos) return std::nullopt;
    return fmt::format("ffconcat version 1.0\nfile 'file:{}'\noption format_whitelist mov,matroska\n"
                       "inpoint {}\n",
                       quoted_in_list(path), from_second);
}

Arguments confined_reel(std::filesystem::path const& film, assemble::Reel const& reel) {
    auto const path = path_parts::absolute(film).native();
    auto const quoted = quoted_in_list(path);
    std::string list = "ffconcat version 1.0\n";
    for (auto const& part : reel.parts) {
        list += fmt::format("file 'file:{}'\noption protocol_whitelist file\noption format_whitelist {}\n",
                            quoted, file_demuxers);
        // Sent to its very beginning, ffmpeg may miss the first key frame.
        if (!part.start.is_zero())
            list += fmt::format("inpoint {:.6f}\n", (reel.clock + part.start).seconds());
        list += fmt::format("outpoint {:.6f}\nduration {:.6f}\n", (reel.clock + part.end).seconds(),
                            reel.apart.seconds());
    }
    // ffmpeg names an input that it cannot read by this whole text, and ends with the film's own name.
    Arguments arguments{"-copyts"};
    for (std::size_t reader = 0; reader <= reel.sounds.size(); ++reader)
        append(arguments, {"-protocol_whitelist", "file,data", "-f", "concat", "-safe", "0", "-i",
                           "data:text/plain," + list + "#" + path});
    return arguments;
}

} // namespace aiselkwin_core::ffmpeg
