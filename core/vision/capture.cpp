#include "core/vision/capture.h"

#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/ffmpeg/confined_input.h"
#include "core/ffmpeg/seeking.h"
#include "core/media/square_pixels.h"
#include "core/read_output.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <functional>
#include <vector>

namespace aiselkwin_core::vision::capture {

namespace {

constexpr std::size_t largest_capture = 20 << 20;
constexpr std::chrono::seconds time_limit(30);
constexpr std::size_t most_pictures = 16; // on a contact sheet
constexpr std::uint32_t sheet_picture_width = 320;

using Arguments = std::vector<std::string>;

void append(Arguments& arguments, std::initializer_list<std::string> more) {
    arguments.insert(arguments.end(), more);
}

Arguments leading_arguments() {
    return {"-hide_banner", "-nostdin", "-loglevel", "error"};
}

struct Moment {
    Duration position;
    std::optional<Duration> lead{}; // how far before it ffmpeg begins to read, once somebody has looked
};

// Moments are told in whole milliseconds, rounded down, and some containers round their times up.
constexpr Duration rounding = milliseconds(1);

// Adds the input and gives the filters that leave of it the one frame that is on the screen at the moment:
// the last that begins at or before it, also beyond the film's end. Its pixels are made square.
std::string append_input(Arguments& arguments, std::filesystem::path const& film, Moment const& moment,
                         Arguments options = {}) {
    auto const lead = moment.lead.value_or(ffmpeg::lead_in(film, moment.position));
    auto const start = moment.position - lead;
    // Without "accurate" seeking the frames before the position come too. A still picture bears no seek at all.
    if (!start.is_zero()) append(options, {"-noaccurate_seek", "-ss", numbers::fixed(start.seconds(), 3)});
    for (auto& argument : ffmpeg::confined_input(film, options))
        arguments.push_back(std::move(argument));
    bool const may_miss = !moment.lead && lead.is_zero() && !start.is_zero();
    return fmt::format("{}tpad=stop=-1:stop_mode=clone,fps=1000:start_time={},trim=end_frame=1,{}",
                       may_miss ? ffmpeg::nothing_after(rounding + Duration(0, 500'000)) + "," : "",
                       numbers::fixed((lead + rounding).seconds(), 3), media::square_pixels);
}

void append_output(Arguments& arguments, Encoding encoding) {
    if (encoding == Encoding::Jpeg)
        append(arguments, {"-c:v", "mjpeg", "-q:v", "4", "-pix_fmt", "yuvj420p"});
    else
        append(arguments, {"-c:v", "png"});
    append(arguments, {"-f", "image2pipe", "pipe:1"});
}

// A sheet without one of them would be none: the frames behind it would take its place. "shuffleframes" gives them on
// as they are, once all are there.
std::string sheet_graph(std::span<std::string const> frames, std::size_t columns) {
    std::string graph, labels, order;
    for (std::size_t i = 0; i < frames.size(); ++i) {
        graph += fmt::format("[{}:V:0]{},scale={}:-2,setsar=1[t{}];", i, frames[i], sheet_picture_width, i);
        labels += fmt::format("[t{}]", i);
        order += fmt::format("{} ", i);
    }
    return fmt::format("{}{}concat=n={}:v=1:a=0,shuffleframes={},tile={}x{}[out]", graph, labels,
                       frames.size(), order, columns, (frames.size() + columns - 1) / columns);
}

using ReadResult = std::expected<std::string, process::SystemError>;

// Up to the end, or until it is more than a capture may hold.
ReadResult read_picture(platform::Descriptor const& from) {
    std::string data;
    std::array<std::byte, 65536> piece;
    while (data.size() <= largest_capture) {
        auto const count = TRY(platform::read_some(from, piece));
        if (count == 0) break;
        data.append(reinterpret_cast<char const*>(piece.data()), count);
    }
    return data;
}

CaptureError error_of(process::ProcessRunError const& error) {
    return match(
        error, [](process::Spawn const& e) -> CaptureError { return SpawnFailed{e.error}; },
        [](process::TimedOut) -> CaptureError { return TimedOut{}; },
        [](process::WasCancelled) -> CaptureError { return WasCancelled{}; },
        [](process::Reader const& e) -> CaptureError { return ReadFailed{e.detail}; });
}

// Throws Cancelled when the token asks.
std::expected<ImageAttachment, CaptureError> run(std::filesystem::path const& ffmpeg, Arguments arguments,
                                                 Encoding encoding, CancelToken const& cancel) {
    auto output = process::read_output(
        {.program = ffmpeg, .arguments = std::move(arguments), .error = process::Stream::Null},
        "slk-frame-read", std::chrono::steady_clock::now() + time_limit, cancel, read_picture);
    if (!output) return std::unexpected(error_of(output.error()));
    ReadResult& data = output->value;
    if (!data) return std::unexpected(ReadFailed{data.error().text()});
    if (data->size() > largest_capture) return std::unexpected(TooLarge{});
    std::string_view const expected = encoding == Encoding::Jpeg ? "image/jpeg" : "image/png";
    if (!output->ending.success() || sniff_image_mime(*data) != expected) return std::unexpected(NoFrame{});
    return ImageAttachment{.media_type = std::string(expected), .data = *std::move(data)};
}

using Command = std::function<Arguments(std::span<Moment const>)>;

// Sent to a picture that stands for long, ffmpeg may land behind it, and gives nothing. Only then it is worth a look how
// far before the moments it has to begin.
std::expected<ImageAttachment, CaptureError> capture_moments(std::filesystem::path const& ffmpeg,
                                                             std::filesystem::path const& media,
                                                             std::vector<Moment> moments,
                                                             Command const& command, Encoding encoding,
                                                             CancelToken const& cancel) {
    try {
        auto picture = run(ffmpeg, command(moments), encoding, cancel);
        if (picture || !std::holds_alternative<NoFrame>(picture.error())) return picture;
        auto const info =
            ffmpeg::probe::probe_with_program(ffmpeg::probe::ffprobe_beside(ffmpeg), media, cancel);
        if (!info || !info->video_codec) return picture;
        for (auto& [position, lead] : moments)
            lead = ffmpeg::look_at(ffmpeg, {.path = media, .clock = info->clock}, position, cancel).lead;
        return run(ffmpeg, command(moments), encoding, cancel);
    } catch (Cancelled const&) {
        return std::unexpected(WasCancelled{});
    }
}

} // namespace

std::string capture_error_text(CaptureError const& error) {
    return match(
        error, [](SpawnFailed const& e) { return fmt::format("could not start ffmpeg: {}", e.error.text()); },
        [](TimedOut) {
            return fmt::format("ffmpeg did not capture the frame within {}s", time_limit.count());
        },
        [](NoFrame) { return std::string("ffmpeg wrote no frame at this position"); },
        [](TooLarge) { return fmt::format("the frame is larger than {} bytes", largest_capture); },
        [](ReadFailed const& e) { return fmt::format("the frame could not be read: {}", e.detail); },
        [](WasCancelled) { return std::string("the capture was cancelled"); });
}

std::expected<ImageAttachment, CaptureError> capture_args(std::filesystem::path const& ffmpeg,
                                                          std::filesystem::path const& media,
                                                          Duration position, std::uint32_t largest_width,
                                                          Encoding encoding, CancelToken const& cancel) {
    auto const command = [&](std::span<Moment const> moments) {
        auto arguments = leading_arguments();
        auto const frame = append_input(arguments, media, moments.front());
        append(arguments, {"-map", "0:V:0", "-frames:v", "1", "-an", "-sn", "-vf",
                           fmt::format("{},scale='min({},iw)':-2", frame, largest_width)});
        append_output(arguments, encoding);
        return arguments;
    };
    return capture_moments(ffmpeg, media, {{position}}, command, encoding, cancel);
}

std::expected<ImageAttachment, CaptureError> contact_sheet(std::filesystem::path const& ffmpeg,
                                                           std::filesystem::path const& media,
                                                           std::span<Duration const> positions,
                                                           std::uint32_t columns, CancelToken const& cancel) {
    if (positions.empty()) return std::unexpected(NoFrame{});
    positions = positions.first(std::min(positions.size(), most_pictures));
    auto const command = [&](std::span<Moment const> moments) {
        auto arguments = leading_arguments();
        std::vector<std::string> frames;
        // All of their decoders are open at once: one thread each is quicker.
        for (auto const& moment : moments)
            frames.push_back(append_input(arguments, media, moment, {"-threads", "1"}));
        auto const used_columns = std::clamp<std::size_t>(columns, 1, moments.size());
        append(arguments,
               {"-filter_complex", sheet_graph(frames, used_columns), "-map", "[out]", "-frames:v", "1"});
        append_output(arguments, Encoding::Jpeg);
        return arguments;
    };
    return capture_moments(ffmpeg, media, {positions.begin(), positions.end()}, command, Encoding::Jpeg,
                           cancel);
}

} // namespace aiselkwin_core::vision::capture
