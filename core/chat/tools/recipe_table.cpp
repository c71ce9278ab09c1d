/*
 * Holds the table of ffmpeg recipes that the model can read before it writes a command. Small
 * builders put together the variants of a recipe: each variant pairs the filters, encoders and
 * muxers it needs with the arguments to run, the preferred one first. Words in braces stand for
 * parameters, or for values worked out from them. The builders differ in what they do with the
 * streams: re-encode the picture, copy it and filter the sound, or aim at a quality or a rate. The
 * table is built once and handed out as a view.
 */
#include "core/chat/tools/recipes.h"

#include "core/ffmpeg/picture_filters.h"

#include <utility>

namespace aiselkwin_core::chat::tools {

namespace {

using enum Capability;
using Variants = std::vector<RecipeVariant>;

// Gives a recipe a single variant, so there is nothing to fall back on: convert.to_webm needs both
// libvpx-vp9 and libopus, and lacking one of them it has no other arguments to offer.
Variants needs(std::vector<Requirement> requirements, std::string arguments) {
    return {{std::move(requirements), std::move(arguments)}};
}
// For recipes that only copy streams. Copying uses no encoder and no filter, so there is nothing
// to require.
Variants runs_everywhere(std::string arguments) {
    return needs({}, std::move(arguments));
}

// The first picture that is no cover, and all sound.
constexpr char const* maps = "-map 0:V:0 -map 0:a?";
// A copied picture keeps its codec, which a fixed container such as MP4 may not take. Recipes such
// as convert.volume therefore name no extension of their own.
constexpr std::string_view as_loaded; // for what leaves the picture as it is

// Most recipes write H.264 where they can: by the graphics card, by the processor, or else as MPEG-4.
struct Encoding {
    // The members hold defaults, and a recipe names only those it changes: convert.to_mkv sets
    // x264 and rest and keeps this value. Lower is better for -cq as for -crf, but the two
    // encoders' scales are not the same, hence 21 here and 20 below.
    std::string nvenc = "-preset p5 -cq 21";
    // Without -pix_fmt, libx264 would keep a 10-bit or 4:4:4 source in that form, which many
    // players can't show.
    std::string x264 = "-preset medium -crf 20 -pix_fmt yuv420p";
    // The mpeg4 encoder has no CRF; -q:v sets its quantiser, where lower is better and larger.
    std::string mpeg4 = "-q:v 3";
    // Follows the picture's options in each variant. The faststart flag moves the index of an MP4
    // or MOV file to its front, so that playing can begin before the whole file has arrived.
    // Matroska has no use for it, so convert.to_mkv brings its own rest, which also copies the
    // subtitles.
    std::string rest = "-c:a aac -b:a 192k -movflags +faststart";
};
// Makes three variants that differ only in the encoder and its quality options. The start holds
// further inputs, the mapping and the filters. The order is a promise to callers: at_quality
// removes the last variant and relies on its being MPEG-4.
Variants video(std::string const& start, std::vector<std::string_view> const& filters = {},
               Encoding const& encoding = {}) {
    Variants variants;
    // The pairs hold copies of the quality texts, and the encoder names are literals, so the names
    // put into the requirements outlive this loop.
    for (auto const& [encoder, quality] :
         {std::pair("h264_nvenc", encoding.nvenc), std::pair("libx264", encoding.x264),
          std::pair("mpeg4", encoding.mpeg4)}) {
        std::vector<Requirement> requirements;
        // Each variant needs all the filters, since another encoder doesn't replace a missing
        // filter. The graph isn't searched for names, so the caller has to list what it uses:
        // video.speed lists setpts for the picture and atempo for the sound.
        for (std::string_view const filter : filters)
            requirements.push_back({Filter, filter});
        requirements.push_back({Encoder, encoder});
        // Required whatever the rest says: a recipe that brings its own rest changes the
        // arguments, not this list.
        requirements.push_back({Encoder, "aac"});
        // The start comes first because ffmpeg applies options to the next file named: an input in
        // it, such as the logo's, must precede the output's codec options. For convert.to_mp4 the
        // second variant reads: -map 0:V:0 -map 0:a? -c:v libx264 -preset medium -crf 20 -pix_fmt
        // yuv420p -c:a aac -b:a 192k -movflags +faststart.
        variants.push_back(
            {std::move(requirements), start + " -c:v " + encoder + " " + quality + " " + encoding.rest});
    }
    return variants;
}
// The graph is put in unquoted, so a space ends it. The sound filters of video.speed and
// video.reverse rely on that: with factor 2 the text becomes -vf setpts=PTS/2 -af atempo=2, and a
// frame at 10 s moves to 5 s together with its sound. The lowest factor offered, 0.5, is also the
// lowest that atempo takes.
Variants filtered(std::string const& graph, std::vector<std::string_view> const& filters) {
    // The conversion to std::string is needed because maps and the literal are both plain
    // character arrays or pointers, which + can't join.
    return video(std::string(maps) + " -vf " + graph, filters);
}
// Copies the picture and encodes the sound again, because a filtered stream can't be copied. The
// filter runs on each sound track.
Variants filtered_sound(std::string const& graph, std::string_view filter) {
    // The question mark lets a file without a picture through. The sound has none, so ffmpeg stops
    // with an error when there is no sound to filter. Unlike 0:V, 0:v takes a cover picture along.
    return needs({{Filter, filter}, {Encoder, "aac"}},
                 "-map 0:v? -map 0:a -c:v copy -af " + graph + " -c:a aac -b:a 192k");
}

// For small files: there is no MPEG-4 here, which would not make them small.
Variants at_quality(std::vector<std::string_view> const& filters = {},
                    std::string const& filter_arguments = "") {
    // The filter arguments are joined directly to the maps, so they must begin with a space. In
    // compress.resolution the width -2 follows the aspect ratio and stays even, as yuv420p
    // requires: 1920x1080 at height 480 gives 854, not 853. For NVENC, -b:v 0 lifts the default
    // rate, which would otherwise hold the chosen quality down.
    auto variants = video(maps + filter_arguments, filters,
                          {.nvenc = "-preset p5 -rc vbr -cq {crf} -b:v 0",
                           .x264 = "-preset medium -crf {crf} -pix_fmt yuv420p",
                           .rest = "-c:a aac -b:a 128k -movflags +faststart"});
    // Drops the MPEG-4 variant, which video puts last. With another order there, this would remove
    // the wrong encoder without any error.
    variants.pop_back();
    return variants;
}
Variants at_rate() {
    // The numbers follow from the wanted size, as the parameter's description in the table tells.
    // For 100 MB, 600 seconds and one sound track the total is 100 * 8192 / 600, about 1365
    // kbit/s; less 128 for the sound, the picture gets about 1237, with a maxrate near 1856 and a
    // bufsize near 2474.
    std::string const rate = "-b:v {video_kbps}k -maxrate {maxrate_kbps}k -bufsize {bufsize_kbps}k";
    // MPEG-4 stays in here, because the rate limits the size whatever the encoder. The 128k for
    // the sound must agree with the 128 that is taken off the total for each track; change one and
    // the file misses its size.
    return video(maps, {},
                 {.nvenc = "-preset p5 -rc vbr " + rate,
                  .x264 = "-preset medium " + rate + " -pix_fmt yuv420p",
                  .mpeg4 = rate,
                  .rest = "-c:a aac -b:a 128k -movflags +faststart"});
}

// Gives six variants: three that map the tones, then three that only change the pixel format. Tone
// mapping thus ranks above a faster encoder: with zscale and tonemap but no h264_nvenc, libx264
// with tone mapping still comes before any plain variant. Builds of ffmpeg without zscale are
// common, hence the second group, which gives 8-bit video but leaves the HDR colours unmapped.
Variants hdr_to_sdr() {
    auto variants = filtered(std::string(ffmpeg::hdr_to_sdr), {"zscale", "tonemap", "format"});
    // The vector returned here lives until the loop ends, so its elements can be moved out.
    for (RecipeVariant& plain : filtered("format=yuv420p", {"format"}))
        variants.push_back(std::move(plain));
    return variants;
}

// Completes an entry of the table. The last argument holds the recipe's own parameters, each with
// its name, the values it takes, its default and a description; {} in third place means that there
// is no default.
Recipe recipe(std::string_view id, std::string_view extension, std::string_view title,
              std::string_view output, Variants variants, std::vector<RecipeParam> parameters = {}) {
    // Added to each recipe, after its own parameters, so no entry of the table has to list it and
    // none may use the name for something else.
    parameters.push_back(
        {"output", Anything{}, output, "output file name, without folder; the extension is added"});
    // The order here is that of Recipe's fields, not of the arguments above.
    return {id, extension, title, std::move(parameters), std::move(variants)};
}

// A word in braces must match a parameter's name or a value whose formula a description gives: in
// convert.volume 150 percent make {factor} 1.5, and in video.tile 4 columns and 3 rows make
// {nb_frames} 12. The loaded video is input 0, so a file that a recipe adds with -i is input 1, as
// the maps of audio.replace and subs.add_track expect. The cuts that copy put -ss before the
// input, after which time counts from the cut's start; so they give a length: from 10 s to 25 s is
// -t 15.
std::vector<Recipe> make_table() {
    // Some arguments depend on each other. In audio.silence the generated silence has no end, so
    // -shortest is what stops the file at the picture's end. In video.gif the picture is split
    // because palettegen has to see all of it before paletteuse can draw with the result. In
    // audio.mix, duration=first ends the mix with the video's own sound, and normalize=0 keeps
    // amix from lowering both. In subs.burn_style the backslash before each comma keeps it inside
    // force_style, where a bare one would begin a new filter.
    return {
        recipe("cut.copy_range", as_loaded, "Cut between two times without re-encoding", "cut",
               runs_everywhere("-ss {start} -i {video} -t {length} -map 0:v? -map 0:a? -map 0:s? -c copy "
                               "-avoid_negative_ts make_zero"),
               {{"start", Anything{}, {}, "where the cut starts"},
                {"end", Anything{}, {}, "where the cut ends; {length} is end minus start, in seconds"}}),
        recipe("cut.copy_duration", as_loaded, "Cut a duration from a start time without re-encoding", "cut",
               runs_everywhere("-ss {start} -i {video} -t {duration} -map 0:v? -map 0:a? -map 0:s? -c copy "
                               "-avoid_negative_ts make_zero"),
               {{"start", Anything{}, {}, "where the cut starts"},
                {"duration", Anything{}, {}, "how long the cut is"}}),
        recipe("cut.precise_range", "mp4", "Cut between two times precisely, re-encoding", "cut",
               video("-ss {start} -to {end} -map 0:V:0 -map 0:a?", {},
                     {.nvenc = "-preset p5 -cq 19",
                      .x264 = "-preset veryfast -crf 18 -pix_fmt yuv420p",
                      .mpeg4 = "-q:v 2"}),
               {{"start", Anything{}, {}, "where the cut starts"},
                {"end", Anything{}, {}, "where the cut ends"}}),
        recipe("convert.to_mp4", "mp4", "Convert to MP4 (H.264 + AAC)", "converted", video(maps)),
        recipe("convert.to_mkv", "mkv", "Convert to MKV (H.264 + AAC, subtitles kept)", "converted",
               video("-map 0:V:0 -map 0:a? -map 0:s?", {},
                     {.x264 = "-preset medium -crf 20", .rest = "-c:a aac -b:a 192k -c:s copy"})),
        recipe("convert.to_webm", "webm", "Convert to WebM (VP9 + Opus)", "converted",
               needs({{Encoder, "libvpx-vp9"}, {Encoder, "libopus"}},
                     "-map 0:V:0 -map 0:a? -c:v libvpx-vp9 -b:v 0 -crf 32 -row-mt 1 -deadline good -cpu-used "
                     "4 -c:a libopus -b:a 128k")),
        recipe("convert.to_mov", "mov", "Convert to MOV (H.264 + AAC)", "converted", video(maps)),
        recipe(
            "convert.to_prores", "mov", "Convert to ProRes 422 HQ (MOV)", "prores",
            needs({{Encoder, "prores_ks"}, {Encoder, "aac"}, {Muxer, "mov"}},
                  "-map 0:V:0 -map 0:a? -c:v prores_ks -profile 3 -pix_fmt yuv422p10le -c:a aac -b:a 192k")),
        recipe("convert.to_dnxhr", "mxf", "Convert to DNxHR HQ (MXF)", "dnxhr",
               needs({{Encoder, "dnxhd"}, {Encoder, "pcm_s16le"}, {Muxer, "mxf"}},
                     "-map 0:V:0 -map 0:a? -c:v dnxhd -profile dnxhr_hq -pix_fmt yuv422p -c:a pcm_s16le -ar "
                     "48000")),
        recipe("convert.to_ffv1", "mkv", "Convert to FFV1 (MKV, lossless)", "ffv1",
               needs({{Encoder, "ffv1"}, {Encoder, "flac"}, {Muxer, "matroska"}},
                     "-map 0:V:0 -map 0:a? -c:v ffv1 -level 3 -g 1 -pix_fmt yuv420p -c:a flac")),
        recipe("convert.remux_mkv", "mkv", "Change the container to MKV without re-encoding", "remuxed",
               runs_everywhere("-map 0:v? -map 0:a? -map 0:s? -c copy")),
        recipe("convert.volume", as_loaded, "Change the audio volume, video copied", "volume",
               filtered_sound("volume={factor}", "volume"),
               {{"percent",
                 Range{0, 400},
                 {},
                 "new volume in percent of the original: 50 halves it, 200 doubles it; {factor} is percent "
                 "divided by 100"}}),
        recipe("compress.crf", "mp4", "Compress at a constant quality (CRF)", "compressed", at_quality(),
               {{"crf", Range{0, 51}, "23", "quality: lower is better and larger"}}),
        recipe("compress.target_size", "mp4", "Compress to an approximate file size", "compressed", at_rate(),
               {{"size_mb", Range{1, 100000}, {}, "target size in megabytes (approximate, single pass)"},
                {"duration",
                 Anything{},
                 {},
                 "the video's length; the total rate in kbit/s is size_mb * 8192 / seconds, {video_kbps} the "
                 "total minus 128 for each sound track, {maxrate_kbps} 1.5 times and {bufsize_kbps} twice "
                 "{video_kbps}"}}),
        recipe("compress.resolution", "mp4", "Compress by lowering the resolution", "resized",
               at_quality({"scale"}, " -vf scale=-2:{height}"),
               {{"height", Choices{{"360", "480", "720", "1080", "1440"}}, "720", "new height in pixels"},
                {"crf", Range{0, 51}, "23", "quality: lower is better and larger"}}),
        recipe("compress.audio", as_loaded, "Compress the audio only, video copied", "compressed",
               needs({{Encoder, "aac"}}, "-map 0:v? -map 0:a -c:v copy -c:a aac -b:a {audio_kbps}k"),
               {{"audio_kbps", Range{32, 320}, "96", "audio rate in kbit/s"}}),
        recipe("extract.audio_copy", "mka", "Extract the first audio track without re-encoding", "audio",
               runs_everywhere("-map 0:a:0 -vn -c:a copy")),
        recipe("extract.audio_mp3", "mp3", "Extract the audio as MP3", "audio",
               needs({{Encoder, "libmp3lame"}}, "-map 0:a:0 -vn -c:a libmp3lame -q:a {quality}"),
               {{"quality", Range{0, 9}, "2", "variable rate: lower is better and larger"}}),
        recipe("extract.audio_aac", "m4a", "Extract the audio as AAC (M4A)", "audio",
               needs({{Encoder, "aac"}}, "-map 0:a:0 -vn -c:a aac -b:a {audio_kbps}k"),
               {{"audio_kbps", Range{32, 320}, "192", "audio rate in kbit/s"}}),
        recipe("extract.audio_wav", "wav", "Extract the audio as WAV (16-bit PCM)", "audio",
               needs({{Encoder, "pcm_s16le"}}, "-map 0:a:0 -vn -c:a pcm_s16le")),
        recipe("extract.frame", "png",
               "Extract one picture at a time code (PNG); for an audio file's cover art, use the ordinary "
               "command -map 0:v:0 -frames:v 1 (this recipe's 0:V:0 skips it)",
               "frame", needs({{Encoder, "png"}}, "-ss {at} -map 0:V:0 -frames:v 1 -c:v png"),
               {{"at", Anything{}, "0", "where the picture is"}}),
        recipe("extract.subtitles", "srt", "Extract one subtitle track as SRT", "subtitles",
               needs({{Encoder, "srt"}}, "-map 0:s:{track} -c:s srt"),
               {{"track", Range{0, 63}, "0", "which subtitle track, counted from 0"}}),
        recipe("extract.video_only", as_loaded, "Remove the audio, video copied", "no_audio",
               runs_everywhere("-map 0:v -an -c:v copy")),
        recipe("video.rotate_90", "mp4", "Rotate the video 90 degrees clockwise", "rotated",
               filtered("transpose=1", {"transpose"})),
        recipe("video.rotate_180", "mp4", "Rotate the video 180 degrees", "rotated",
               filtered("transpose=1,transpose=1", {"transpose"})),
        recipe("video.flip", "mp4", "Mirror the video horizontally or vertically", "flipped",
               filtered("{axis}", {"hflip", "vflip"}),
               {{"axis", Choices{{"hflip", "vflip"}}, "hflip",
                 "hflip mirrors left and right, vflip top and bottom"}}),
        recipe("video.crop", "mp4", "Crop the video to a rectangle centred on the picture", "cropped",
               filtered("crop=w={width}:h={height}:x=(in_w-{width})/2:y=(in_h-{height})/2", {"crop"}),
               {{"width", Range{16, 7680}, "1280", "width in pixels, at most the video's"},
                {"height", Range{16, 7680}, "720", "height in pixels, at most the video's"}}),
        recipe("video.scale", "mp4", "Resize the video to a height, the width following the aspect ratio",
               "resized", filtered("scale=-2:{height}", {"scale"}),
               {{"height", Choices{{"360", "480", "720", "1080", "1440"}}, "720", "new height in pixels"}}),
        recipe("video.speed", "mp4", "Slow down or speed up the video, the sound kept in sync", "retimed",
               filtered("setpts=PTS/{factor} -af atempo={factor}", {"setpts", "atempo"}),
               {{"factor", Choices{{"0.5", "0.75", "1.5", "2"}}, "2", "new speed: 2 is twice as fast"}}),
        recipe("video.reverse", "mp4", "Play the video backwards, sound included", "reversed",
               filtered("reverse -af areverse", {"reverse", "areverse"})),
        recipe("video.gif", "gif", "Turn the video into an animated GIF with its own palette", "animation",
               needs({{Filter, "fps"},
                      {Filter, "scale"},
                      {Filter, "split"},
                      {Filter, "palettegen"},
                      {Filter, "paletteuse"},
                      {Encoder, "gif"}},
                     "-filter_complex "
                     "[0:V]fps={fps},scale={width}:-1:flags=lanczos,split[a][b];[a]palettegen[p];[b][p]"
                     "paletteuse -an -loop 0 -c:v gif"),
               {{"fps", Choices{{"10", "12", "15", "20"}}, "15", "pictures per second"},
                {"width", Choices{{"240", "320", "480", "640"}}, "320", "width in pixels"}}),
        recipe("video.overlay_logo", "mp4", "Overlay a logo on the video", "overlaid",
               video("-i {logo} -filter_complex [0:V][1:v]overlay=x={x}:y={y}[v] -map [v] -map 0:a?",
                     {"overlay"}),
               {{"logo", Anything{}, {}, "picture file of the folder, in double quotes"},
                {"x", Range{0, 7680}, "10", "pixels from the left edge"},
                {"y", Range{0, 7680}, "10", "pixels from the top edge"}}),
        recipe("video.text", "mp4", "Write a text in the corner of the video", "titled",
               filtered("drawtext=text={text}:fontcolor=white:fontsize=36:x=20:y=20", {"drawtext"}),
               {{"text",
                 Anything{},
                 {},
                 "words to write; where they hold more than letters, put them in single quotes and the whole "
                 "filter in double ones: -vf \"drawtext=text='It's on: 5 June':fontcolor=white\""}}),
        recipe("video.fade", "mp4", "Fade the video in from black or out to black", "faded",
               filtered("fade=t={type}:st={at}:d={duration}", {"fade"}),
               {{"type", Choices{{"in", "out"}}, "in", "in from nothing, or out to nothing"},
                {"at", Anything{}, "0", "where the fade starts, in seconds"},
                {"duration", Anything{}, "2", "how long the fade takes, in seconds"}}),
        recipe("video.loop", "mp4", "Play the video twice in a row, the picture only", "looped",
               video("-i {video} -i {video} -filter_complex [0:V][1:V]concat=n=2:v=1:a=0[v] -map [v] -an",
                     {"concat"}, {.rest = "-movflags +faststart"})),
        recipe("video.blur", "mp4", "Blur the video", "blurred", filtered("gblur=sigma={sigma}", {"gblur"}),
               {{"sigma", Range{1, 50}, "10", "strength"}}),
        recipe("video.sharpen", "mp4", "Sharpen the video", "sharpened",
               filtered("unsharp=luma_msize_x=5:luma_msize_y=5:luma_amount={amount}", {"unsharp"}),
               {{"amount", Choices{{"0.5", "1.0", "1.5", "2.0"}}, "1.0", "strength"}}),
        recipe(
            "video.adjust", "mp4", "Adjust the brightness, the contrast and the saturation", "adjusted",
            filtered("eq=brightness={brightness}:contrast={contrast}:saturation={saturation}", {"eq"}),
            {{"brightness", Choices{{"-0.2", "0.0", "0.2"}}, "0.0", "0.0 leaves it as it is"},
             {"contrast", Choices{{"0.8", "1.0", "1.2"}}, "1.0", "1.0 leaves it as it is"},
             {"saturation", Choices{{"0.0", "1.0", "1.5"}}, "1.0", "1.0 leaves it as it is, 0.0 is grey"}}),
        recipe("video.grayscale", "mp4", "Make the video black and white", "grayscale",
               filtered("hue=s=0", {"hue"})),
        recipe("video.denoise", "mp4", "Reduce the noise of the video", "denoised",
               filtered("hqdn3d=luma_spatial={strength}:chroma_spatial={strength}:luma_tmp=6:chroma_tmp=4.5",
                        {"hqdn3d"}),
               {{"strength", Range{0, 10}, "4", "strength"}}),
        recipe("video.stabilize", "mp4", "Stabilise a shaky video in one pass", "stabilized",
               filtered("deshake", {"deshake"})),
        recipe("video.hdr_to_sdr", "mp4", "Convert an HDR video to SDR (BT.709, 8-bit)", "sdr", hdr_to_sdr()),
        recipe("video.fps", "mp4", "Force a constant frame rate", "constant", filtered("fps={rate}", {"fps"}),
               {{"rate", Choices{{"24", "25", "30", "60"}}, "30", "pictures per second"}}),
        recipe("video.tile", "png", "Tile the first frames into a mosaic picture", "mosaic",
               needs({{Filter, "tile"}, {Encoder, "png"}},
                     "-map 0:V:0 -vf tile={columns}x{rows}:nb_frames={nb_frames}:margin=4:padding=4 "
                     "-frames:v 1 -c:v png"),
               {{"columns", Range{1, 10}, "4", "pictures side by side; {nb_frames} is columns times rows"},
                {"rows", Range{1, 10}, "3", "rows of pictures"}}),
        recipe("audio.loudnorm", as_loaded, "Normalise the loudness in one pass (EBU R128)", "normalised",
               filtered_sound("loudnorm=I={target}:TP=-1.5:LRA=11", "loudnorm"),
               {{"target", Choices{{"-14", "-16", "-18", "-23"}}, "-16", "integrated loudness in LUFS"}}),
        recipe("audio.gain", as_loaded, "Raise or lower the sound level by a number of decibels", "louder",
               filtered_sound("volume={decibels}dB", "volume"),
               {{"decibels", Choices{{"-12", "-6", "-3", "3", "6", "12"}}, "6", "change of the level"}}),
        recipe("audio.silence", as_loaded, "Replace the sound by a silent track of the same length", "muted",
               needs({{Filter, "anullsrc"}, {Encoder, "aac"}},
                     "-f lavfi -i anullsrc=channel_layout=stereo:sample_rate=48000 -map 0:v? -map 1:a -c:v "
                     "copy -c:a aac -shortest")),
        recipe("audio.replace", as_loaded, "Replace the sound by the audio of another file", "replaced",
               needs({{Encoder, "aac"}},
                     "-i {audio} -map 0:v? -map 1:a:0 -c:v copy -c:a aac -b:a 192k -shortest"),
               {{"audio", Anything{}, {}, "sound file of the folder, in double quotes"}}),
        recipe("audio.add_track", as_loaded, "Add a second audio track, the original kept", "two_tracks",
               needs({{Encoder, "aac"}},
                     "-i {audio} -map 0:v? -map 0:a? -map 1:a:0 -c:v copy -c:a aac -b:a 192k"),
               {{"audio", Anything{}, {}, "sound file of the folder, in double quotes"}}),
        recipe("audio.mix", as_loaded, "Mix the sound with another file, the picture copied", "mixed",
               needs({{Filter, "amix"}, {Encoder, "aac"}},
                     "-i {audio} -filter_complex [0:a][1:a]amix=inputs=2:duration=first:normalize=0[a] "
                     "-map 0:v? -map [a] -c:v copy -c:a aac -b:a 192k"),
               {{"audio", Anything{}, {}, "sound file of the folder, in double quotes"}}),
        recipe("audio.denoise", as_loaded, "Remove the background noise of the sound", "denoised",
               filtered_sound("afftdn=nr={strength}:nf=-25", "afftdn"),
               {{"strength", Range{0, 97}, "20", "noise reduction in decibels"}}),
        recipe(
            "audio.trim_silence", as_loaded, "Remove the silences longer than a given length", "trimmed",
            filtered_sound("silenceremove=stop_periods=-1:stop_duration={min_silence}:stop_threshold=-45dB",
                           "silenceremove"),
            {{"min_silence", Anything{}, "0.6",
              "a silence longer than this is cut out; the sound then ends before the picture"}}),
        recipe("audio.sample_rate", as_loaded, "Force the sound's sample rate", "resampled",
               needs({{Encoder, "aac"}}, "-map 0:v? -map 0:a -c:v copy -c:a aac -ar {rate} -b:a 192k"),
               {{"rate", Choices{{"44100", "48000", "96000"}}, "48000", "samples per second"}}),
        recipe("audio.channels", as_loaded, "Force a channel layout of the sound", "mixed",
               filtered_sound("aformat=channel_layouts={layout}", "aformat"),
               {{"layout", Choices{{"mono", "stereo", "5.1"}}, "stereo", "the channels"}}),
        recipe("audio.stereo", as_loaded, "Turn a mono soundtrack into stereo", "stereo",
               needs({{Encoder, "aac"}}, "-map 0:v? -map 0:a -c:v copy -c:a aac -ac 2 -b:a 192k")),
        recipe(
            "audio.equalizer", as_loaded, "Boost or cut one frequency band", "equalized",
            filtered_sound("equalizer=frequency={frequency}:width_type=q:width=1:gain={gain}", "equalizer"),
            {{"frequency", Choices{{"100", "300", "1000", "3000", "10000"}}, "1000",
              "middle of the band, in hertz"},
             {"gain", Choices{{"-12", "-6", "-3", "3", "6", "12"}}, "3", "change in decibels"}}),
        recipe("audio.compressor", as_loaded, "Even out the loud and quiet parts (compressor)", "compressed",
               filtered_sound("acompressor=threshold=0.1:ratio={ratio}:attack=20:release=250:makeup=2",
                              "acompressor"),
               {{"ratio", Choices{{"2", "4", "8"}}, "4", "strength"}}),
        recipe("audio.speed", "mka", "Speed the sound up or down, without the picture", "retimed",
               needs({{Filter, "atempo"}, {Encoder, "aac"}},
                     "-map 0:a:0 -vn -af atempo={factor} -c:a aac -b:a 192k"),
               {{"factor", Choices{{"0.5", "0.75", "1.5", "2"}}, "1.5", "new speed: 2 is twice as fast"}}),
        recipe("audio.fade", as_loaded, "Fade the sound in or out", "faded",
               filtered_sound("afade=t={type}:st={at}:d={duration}", "afade"),
               {{"type", Choices{{"in", "out"}}, "in", "in from nothing, or out to nothing"},
                {"at", Anything{}, "0", "where the fade starts, in seconds"},
                {"duration", Anything{}, "2", "how long the fade takes, in seconds"}}),
        recipe("subs.burn", "mp4", "Burn a subtitle file into the picture", "subtitled",
               filtered("subtitles={subtitles}", {"subtitles"}),
               {{"subtitles", Anything{}, {}, "subtitle file of the folder, in double quotes"}}),
        recipe("subs.burn_style", "mp4", "Burn a subtitle file into the picture with a chosen style",
               "subtitled",
               filtered("subtitles={subtitles}:force_style=Fontsize={size}\\,PrimaryColour={colour}\\,"
                        "OutlineColour={outline}",
                        {"subtitles"}),
               {{"subtitles", Anything{}, {}, "subtitle file of the folder, in double quotes"},
                {"size", Choices{{"16", "20", "24", "28", "32", "40"}}, "24", "size of the letters"},
                {"colour", Choices{{"0x00FFFFFF", "0x0000FFFF", "0x0000FF00", "0x000000FF"}}, "0x00FFFFFF",
                 "colour of the letters, an ASS code 0xAABBGGRR: 0x00FFFFFF white, 0x0000FFFF yellow, "
                 "0x0000FF00 green, 0x000000FF red"},
                {"outline", Choices{{"0x00000000", "0x00FFFFFF", "0x000000FF"}}, "0x00000000",
                 "colour of their edge, in the same form"}}),
        recipe("subs.add_track", "mkv", "Add a subtitle file as a track, the other streams copied",
               "with_subs",
               needs({{Encoder, "srt"}}, "-i {subtitles} -map 0:v? -map 0:a? -map 1:s:0 -c copy -c:s srt"),
               {{"subtitles", Anything{}, {}, "subtitle file of the folder, in double quotes"}}),
        recipe("subs.to_ass", "ass", "Convert a subtitle file to ASS", "converted",
               needs({{Encoder, "ass"}}, "-i {subtitles} -map 1:0 -c:s ass"),
               {{"subtitles", Anything{}, {}, "subtitle file of the folder, in double quotes"}}),
        recipe("subs.to_srt", "srt", "Convert a subtitle file to SubRip (SRT)", "converted",
               needs({{Encoder, "srt"}}, "-i {subtitles} -map 1:0 -c:s srt"),
               {{"subtitles", Anything{}, {}, "subtitle file of the folder, in double quotes"}}),
        recipe("subs.extract_ass", "ass", "Extract a subtitle track as ASS", "subtitles",
               needs({{Encoder, "ass"}}, "-map 0:s:{track} -c:s ass"),
               {{"track", Range{0, 63}, "0", "which subtitle track, counted from 0"}}),
        recipe("subs.remove", as_loaded, "Remove every subtitle track, the other streams copied", "no_subs",
               runs_everywhere("-map 0:v? -map 0:a? -sn -c copy"))};
}

} // namespace

// The span stays valid until the program ends, since it points into a static table that nothing
// changes. The first call builds the table, and the language makes that safe even when two threads
// call at once. The recipes come in the order of make_table.
std::span<Recipe const> recipes() {
    static std::vector<Recipe> const table = make_table();
    return table;
}

} // namespace aiselkwin_core::chat::tools
