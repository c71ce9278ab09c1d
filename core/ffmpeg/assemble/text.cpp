/*
 * Makes the pieces of text an ffmpeg command is put together from: times, frame rates, scaling
 * chains, stream labels and encoder arguments. A command writer picks the encoders by the output's
 * name with default_encoders, builds a filter graph whose last outputs are [v] and the labels of
 * sound_label, and hands both to output_text, which maps those labels. Nothing here keeps state,
 * so the functions depend on their arguments alone.
 */
#include "core/ffmpeg/assemble/text.h"

#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/ffmpeg/allow/formats.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg::assemble {

namespace {

std::uint64_t rounded(double value) {
    return numbers::saturate<std::uint32_t>(std::round(value));
}

} // namespace

// The padding to three digits matters: 61005 ms gives "61.005", where a bare remainder would read
// as 61.5.
std::string seconds_text(Duration time) {
    return fmt::format("{}.{:03}", time.milliseconds() / 1000, time.milliseconds() % 1000);
}

std::string fps_text(std::optional<double> rate) {
    if (!rate || !std::isfinite(*rate) || *rate <= 0) return "30";
    auto const fps = std::clamp(*rate, 1.0, 60.0);
    struct {
        double rate;
        char const* text;
    } const broadcast[] = {
        {24000 / 1001.0, "24000/1001"}, {30000 / 1001.0, "30000/1001"}, {60000 / 1001.0, "60000/1001"}};
    // Relative, so that one tolerance serves low and high rates alike.
    auto const distance = [&](double candidate) { return std::abs(fps - candidate) / candidate; };

    auto const whole = std::round(fps);
    auto nearest = distance(whole);
    // A whole rate wins within 1 percent unless a broadcast rate is nearer: 29.97 becomes
    // 30000/1001, while 24 stays 24. With 23.7, 24 is too far off but 24000/1001 is within 1.5
    // percent. 12.5 is near none and is written as it is.
    auto text = nearest <= 0.01 ? numbers::to_text(whole) : std::string();
    for (auto const& candidate : broadcast) {
        if (distance(candidate.rate) > 0.015 || distance(candidate.rate) >= nearest) continue;
        nearest = distance(candidate.rate);
        text = candidate.text;
    }
    return text.empty() ? numbers::to_text(std::round(fps * 1000) / 1000) : text;
}

std::string fit_chain(Size picture, Size box, std::string_view fps) {
    auto scaled = box;
    if (picture.width != 0 && picture.height != 0) {
        auto const scale = std::min(static_cast<double>(box.width) / static_cast<double>(picture.width),
                                    static_cast<double>(box.height) / static_cast<double>(picture.height));
        // Rounding must not pass the box, or the unsigned differences for the padding below would
        // wrap. 1920x1080 in a box of 1080x1080 becomes 1080x608, with 236 rows above it.
        scaled.width = std::min(rounded(static_cast<double>(picture.width) * scale), box.width);
        scaled.height = std::min(rounded(static_cast<double>(picture.height) * scale), box.height);
    }
    return fmt::format("scale=w={}:h={},setsar=sar=1,pad=width={}:height={}:x={}:y={}:color=black,fps=fps={},"
                       "format=pix_fmts=yuv420p,setpts=PTS-STARTPTS",
                       scaled.width, scaled.height, box.width, box.height, (box.width - scaled.width) / 2,
                       (box.height - scaled.height) / 2, fps);
}

// Width leads until the height passes its limit: 1080x1920 at width 480 would be 853 high, so a
// limit of 540 gives 304x540. Limits are returned as given, so even sides need even limits. The
// picture's width must not be zero.
Size inset_box(Size picture, std::uint64_t target_width, std::uint64_t max_height) {
    auto const shape = static_cast<double>(picture.height) / static_cast<double>(picture.width);
    auto const height = rounded(static_cast<double>(target_width) * shape);
    if (height <= max_height) return {target_width, std::min(max_height, even(height))};
    return {std::min(target_width, even(rounded(static_cast<double>(max_height) / shape))), max_height};
}

std::uint64_t even(std::uint64_t side) {
    side = std::max<std::uint64_t>(side, 1);
    return side + side % 2;
}

// The underscore keeps these apart from the [a0], [a1] that segments_command gives its single
// pieces.
std::string sound_label(std::size_t sound) {
    return sound == 0 ? "[a]" : fmt::format("[a_{}]", sound);
}

std::string output_text(std::string_view graph, bool has_video, std::size_t sounds,
                        OutputEncoders const& encoders) {
    auto text = fmt::format("-filter_complex \"{}\"", graph);
    if (has_video) text += " -map \"[v]\"";
    for (std::size_t sound = 0; sound < sounds; ++sound)
        text += fmt::format(" -map \"{}\"", sound_label(sound));
    if (has_video && !encoders.video.empty()) text += fmt::format(" {}", encoders.video);
    if (sounds > 0 && !encoders.audio.empty()) text += fmt::format(" {}", encoders.audio);
    return text;
}

std::optional<OutputEncoders> default_encoders(std::filesystem::path const& output) {
    // The views point to literals, so they outlive this call.
    constexpr std::string_view h264 = "-c:v libx264 -crf 18 -preset veryfast", aac = "-c:a aac -b:a 192k",
                               mp3 = "-c:a libmp3lame -b:a 192k";
    struct Row {
        std::string_view extensions;
        OutputEncoders encoders;
    };
    // AVI tells no picture's time: those that are stored before their turn would all be shown late.
    constexpr std::string_view h264_in_turn = "-c:v libx264 -crf 18 -preset veryfast -bf 0";
    // Empty audio arguments also make segments_command keep just one sound track.
    constexpr Row rows[] = {{"mp4 mov mkv ts", {true, h264, aac}},
                            {"avi", {true, h264_in_turn, aac}},
                            {"webm", {true, "", ""}},
                            {"m4a aac mka", {false, "", aac}},
                            {"mp3", {false, "", mp3}},
                            {"wav ogg ac3 flac opus", {false, "", ""}}};
    auto const format = allow::formats::output_format(path_parts::file_name(output).value_or(""));
    if (!format) return std::nullopt;
    for (auto const& row : rows)
        if (std::ranges::count(text::split(row.extensions, ' '), format->extension) != 0) return row.encoders;
    return std::nullopt;
}

} // namespace aiselkwin_core::ffmpeg::assemble
