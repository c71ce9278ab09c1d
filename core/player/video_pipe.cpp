#include "core/player/video_pipe.h"

#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/thread.h"
#include "core/ffmpeg/confined_input.h"
#include "core/ffmpeg/lead_in.h"
#include "core/ffmpeg/run/hardening.h"
#include "core/player/pipe_run.h"

#include <algorithm>
#include <thread>

namespace aiselkwin_core::player {

namespace {

constexpr log::Logger logger{"aiselkwin_core::player::video_pipe"};
constexpr std::size_t waiting_pictures = 4;

std::string_view name_of(PictureFormat format) {
    return format == PictureFormat::Rgba ? "rgba" : "yuv420p";
}

// None when there is no such picture.
std::optional<std::size_t> bytes_of(PictureFormat format, std::uint32_t width, std::uint32_t height) {
    auto const points = std::uint64_t(width) * height;
    if (points == 0 || points >= std::uint64_t(1) << 62) return std::nullopt;
    if (format == PictureFormat::Rgba) return points * 4;
    if (width % 2 != 0 || height % 2 != 0) return std::nullopt;
    return points + points / 2;
}

// False at the end of the stream, also when it comes in the middle of a picture.
std::expected<bool, process::SystemError> fill(std::span<std::byte> buffer,
                                               platform::Descriptor const& from) {
    while (!buffer.empty()) {
        auto const count = TRY(platform::read_some(from, buffer));
        if (count == 0) return false;
        buffer = buffer.subspan(count);
    }
    return true;
}

std::expected<void, process::SystemError> read_pictures(platform::Descriptor const& from, std::size_t size,
                                                        VideoPipeRequest const& request, PictureFormat format,
                                                        auto const& deliver) {
    for (std::uint64_t number = 0;; ++number) {
        PixelBuffer pixels(size);
        if (!TRY(fill(pixels.bytes(), from))) return {};
        deliver(VideoFrame{.pixels = std::move(pixels),
                           .format = format,
                           .matrix = request.matrix,
                           .width = request.width,
                           .height = request.height,
                           .pts = request.start + video_frame::start_of(number, request.frame_rate),
                           .tag = request.tag});
    }
}

// Until the last picture. What went wrong, if anything did.
std::optional<std::string> decode(VideoPipeRequest const& request, PictureFormat format, auto const& deliver,
                                  CancelToken const& stop) {
    auto const size = bytes_of(format, request.width, request.height);
    if (!size || request.frame_rate.numerator == 0)
        return fmt::format("no {} picture of {}x{} pixels", name_of(format), request.width, request.height);
    throw_if_cancelled(stop); // the next seek came first
    auto child =
        process::spawn_child(pipe_run::command(request.ffmpeg, video_pipe::build_command(request, format)));
    if (!child) return fmt::format("ffmpeg could not start: {}", child.error().text());
    return pipe_run::read_to_end(
        std::move(*child), "pictures",
        [&](auto const& output) { return read_pictures(output, *size, request, format, deliver); }, stop);
}

// The same by an ffmpeg that has loaded meanwhile. One that cannot do it, since it is too old or the film's name
// too strange, has lost nothing but that.
std::optional<std::string> decode_when_told(Receiver<Duration>& place, VideoPipeRequest request,
                                            PictureFormat format, auto const& deliver,
                                            CancelToken const& stop) {
    auto command = pipe_run::command(request.ffmpeg, video_pipe::build_waiting_command(request, format));
    command.input = process::Stream::Pipe;
    auto child = process::spawn_child(command);
    auto const told = place.receive(stop);
    if (!told) return std::nullopt;
    request.start = *told;
    auto const size = bytes_of(format, request.width, request.height);
    auto const input = ffmpeg::input_that_came(request.source, pipe_run::seconds_text(request.start));
    if (child && size && input && platform::write_all(child->input, std::as_bytes(std::span(*input)))) {
        child->input.close();
        bool delivered = false;
        auto const pass_on = [&](VideoFrame picture) {
            delivered = true;
            deliver(std::move(picture));
        };
        auto failed = pipe_run::read_to_end(
            std::move(*child), "pictures",
            [&](auto const& output) { return read_pictures(output, *size, request, format, pass_on); }, stop);
        if (!failed || delivered) return failed;
    }
    return decode(request, format, deliver, stop);
}

} // namespace

struct VideoPipe::Shared {
    pipe_run::FailureText failure;
    std::atomic<bool> delivered = false;
    std::atomic<bool> hungry = true; // the window found nothing, and waits to be woken
    std::mutex mutex;
    Wake wake;

    void wake_window() {
        auto const window = [&] {
            std::lock_guard const lock(mutex);
            return wake;
        }();
        window();
    }
};

std::expected<VideoPipe, ThreadError> VideoPipe::start(VideoPipeRequest request, PictureFormat format,
                                                       Wake wake) {
    return run(std::move(request), format, std::move(wake), {});
}

std::expected<VideoPipe, ThreadError> VideoPipe::stand_by(VideoPipeRequest request, PictureFormat format,
                                                          Wake wake) {
    auto [told, place] = channel<Duration>();
    auto pipe = run(std::move(request), format, std::move(wake), std::move(place));
    if (pipe) pipe->place_ = std::move(told);
    return pipe;
}

void VideoPipe::go(Duration start) {
    std::exchange(place_, {}).send(start);
}

void VideoPipe::wake_instead(Wake wake) {
    std::lock_guard const lock(shared_->mutex);
    shared_->wake = std::move(wake);
}

std::expected<VideoPipe, ThreadError> VideoPipe::run(VideoPipeRequest request, PictureFormat format,
                                                     Wake wake, Receiver<Duration> place) {
    VideoPipe pipe(std::make_shared<Shared>());
    pipe.shared_->wake = std::move(wake);
    auto [sender, receiver] = channel<VideoFrame>({}, waiting_pictures);
    pipe.pictures_ = std::move(receiver);
    auto const thread =
        start_thread("video-pipe", [request = std::move(request), format, place = std::move(place),
                                    pictures = std::move(sender), shared = pipe.shared_,
                                    stop = pipe.stop_.get_token()]() mutable {
            struct Finish { // however this thread ends: the window waits for another picture, or for the end
                Sender<VideoFrame>& pictures;
                Shared& shared;
                ~Finish() {
                    pictures.close();
                    shared.wake_window();
                }
            } const finish{pictures, *shared};
            auto const deliver = [&](VideoFrame picture) {
                shared->delivered = true;
                if (!pictures.send(std::move(picture), stop)) throw Cancelled{};
                if (shared->hungry.exchange(false)) shared->wake_window();
            };
            if (auto failed = place ? decode_when_told(place, std::move(request), format, deliver, stop)
                                    : decode(request, format, deliver, stop))
                shared->failure.report(logger, "video", std::move(*failed));
        });
    if (!thread) return std::unexpected(thread.error());
    return pipe;
}

VideoPipe& VideoPipe::operator=(VideoPipe&& other) noexcept {
    std::swap(shared_, other.shared_);
    std::swap(pictures_, other.pictures_);
    std::swap(place_, other.place_);
    std::swap(stop_, other.stop_);
    return *this;
}

VideoPipe::~VideoPipe() {
    stop_.request_stop();
}

std::expected<VideoFrame, Nothing> VideoPipe::next() {
    auto picture = pictures_.try_receive();
    if (picture || picture.error() == Nothing::Closed) return picture;
    shared_->hungry = true;
    return pictures_.try_receive(); // one may have come before the thread could see the wish
}

std::optional<VideoFrame> VideoPipe::wait_for_next() {
    return pictures_.receive();
}

std::optional<std::string> VideoPipe::failure_text() const {
    return shared_->failure.get();
}

bool VideoPipe::delivered_nothing() const {
    return !shared_->delivered;
}

namespace video_pipe {

namespace {

using Arguments = std::vector<std::string>;

void append(Arguments& to, auto const& more) {
    to.insert(to.end(), std::begin(more), std::end(more));
}

// Where ffmpeg's own seek goes, and how much of what it decodes from there is dropped.
struct Seek {
    Duration to;
    Duration drop;
};

// The first pictures of an AVI are broken after any seek; decoding them from the beginning costs nothing more,
// since the key frame before them is the first one.
Seek seek_before(VideoPipeRequest const& request) {
    auto const lead =
        request.start < seconds(1) ? request.start : ffmpeg::lead_in(request.source, request.start);
    return {.to = request.start - lead, .drop = lead};
}

// Lets each decoded picture through once, beginning with the first one. Its stream may begin a part of a
// picture later than its file, by the sound encoder's delay; the rate's filter, which rounds to the nearest
// picture, would then double some and drop others.
std::string steady_rate(FrameRate rate) {
    auto const picture = static_cast<double>(rate.denominator) / rate.numerator;
    auto const tolerance = picture / 8; // for containers that round their times
    return fmt::format("setpts=PTS-(mod(STARTT+{0:.6f}\\,{1:.6f})-{0:.6f})/TB,fps={2}/{3}:start_time=0",
                       tolerance, picture, rate.numerator, rate.denominator);
}

// The subtitles come from a second opening of the film that begins up to ten seconds earlier, so that a
// caption that is already on screen at the start is there too.
void append_overlay(Arguments& arguments, VideoPipeRequest const& request, std::uint32_t subtitle,
                    std::string const& cut, std::string const& picture) {
    auto const back = std::min(request.start, seconds(10));
    auto const shift = pipe_run::seconds_text(back + milliseconds(1));
    auto timing = fmt::format("PTS-{}/TB", shift);
    if (request.start < milliseconds(500)) // a caption that begins with the film is in its first picture
        timing = fmt::format("if(lt(T\\,{})\\,-{}/TB\\,{})",
                             pipe_run::seconds_text(request.start + milliseconds(250)),
                             pipe_run::seconds_text(milliseconds(1)), timing);
    auto options = pipe_run::seek_option(request.start - back);
    options.insert(options.begin(), "-noaccurate_seek");
    append(arguments, ffmpeg::confined_input(request.source, options));
    append(arguments, Arguments{"-an", "-filter_complex",
                                fmt::format("[1:s:{}]setpts={}[s];[0:V:0]{}null[p];"
                                            "[p][s]overlay=eof_action=pass,{}[v]",
                                            subtitle, timing, cut, picture),
                                "-map", "[v]"});
}

// Reading every stream to nowhere beside the pictures keeps their timing right in containers whose streams
// are only known once read. What is read beside the subtitles tells the overlay how far they are: the sound
// does it exactly, while pictures are stored out of their order and would hold a caption back by some.
void append_null_outputs(Arguments& arguments, VideoPipeRequest const& request) {
    bool const all_streams = ffmpeg::run::wants_usable_map(request.source);
    if (request.overlay_subtitle) {
        if (request.has_sound)
            append(arguments, Arguments{"-map", "1:a:0"});
        else if (all_streams)
            append(arguments, ffmpeg::run::map_args(1));
        else
            append(arguments, Arguments{"-map", "1:V:0"});
        append(arguments, Arguments{"-c", "copy", "-f", "null", "-"});
    }
    if (all_streams) append(arguments, ffmpeg::run::null_copy_output({}));
}

} // namespace

// With five, seeks were quick wherever the key frame was: fewer are slow far away from it, more close to it.
std::uint32_t threads_for(std::uint32_t width, std::uint32_t height, FrameRate rate) {
    constexpr std::uint32_t usual = 5;
    constexpr double points_for_one = 40'000'000; // in a second, also of a demanding codec on a slow machine
    double const points = double(width) * height * rate.numerator / rate.denominator;
    auto const needed = numbers::saturate<std::uint32_t>(points / points_for_one);
    auto const most = std::thread::hardware_concurrency() + 1; // which is what ffmpeg would take
    return std::min(std::max(usual, needed), most);
}

namespace {

// What becomes of the pictures of an input that begins at the right place, once `cut` has been taken from it.
Arguments picture_output(VideoPipeRequest const& request, PictureFormat format, std::string const& cut) {
    auto const rate = steady_rate(request.frame_rate);
    auto const size = fmt::format("{}x{}", request.width, request.height);
    Arguments arguments{"-an", "-sn", "-vf"};
    if (format == PictureFormat::Yuv420p)
        arguments.push_back(fmt::format("{}{},scale={}:out_range=tv", cut, rate, size));
    else
        append(arguments, Arguments{cut + rate, "-s", size});
    return arguments;
}

Arguments raw_pictures(PictureFormat format) {
    return {"-f", "rawvideo", "-pix_fmt", std::string(name_of(format)), "pipe:1"};
}

} // namespace

std::vector<std::string> build_waiting_command(VideoPipeRequest const& request, PictureFormat format) {
    Arguments arguments{"-nostdin", "-hide_banner", "-loglevel", "error", "-copyts"};
    append(arguments, ffmpeg::input_to_come({"-threads", std::to_string(request.decoder_threads)}));
    append(arguments, picture_output(request, format, "trim=start=0,")); // the place itself is at zero
    append(arguments, raw_pictures(format));
    return arguments;
}

std::vector<std::string> build_command(VideoPipeRequest const& request, PictureFormat format) {
    auto const seek = seek_before(request);
    auto const cut = seek.drop.is_zero() ? std::string()
                                         : fmt::format("trim=start={0},setpts=PTS-{0}/TB,",
                                                       pipe_run::seconds_text(seek.drop));
    Arguments arguments{"-nostdin", "-hide_banner", "-loglevel", "error"};
    Arguments options{"-threads", std::to_string(request.decoder_threads)};
    append(options, pipe_run::seek_option(seek.to));
    append(arguments, ffmpeg::confined_input(request.source, options));
    if (request.overlay_subtitle)
        append_overlay(arguments, request, *request.overlay_subtitle, cut,
                       fmt::format("{},scale={}x{}{}", steady_rate(request.frame_rate), request.width,
                                   request.height, format == PictureFormat::Yuv420p ? ":out_range=tv" : ""));
    else
        append(arguments, picture_output(request, format, cut));
    append(arguments, raw_pictures(format));
    append_null_outputs(arguments, request);
    return arguments;
}

} // namespace video_pipe

} // namespace aiselkwin_core::player
