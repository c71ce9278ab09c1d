#include "core/player/video_pipe.h"

#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/base/thread.h"
#include "core/ffmpeg/confined_input.h"
#include "core/ffmpeg/run/hardening.h"
#include "core/ffmpeg/seeking.h"
#include "core/player/pipe_run.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cmath>
#include <functional>
#include <thread>

namespace aiselkwin_core::player {

namespace {

constexpr log::Logger logger{"aiselkwin_core::player::video_pipe"};
constexpr std::size_t waiting_pictures = 4;

using Deliver = std::function<void(VideoFrame)>;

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

// False at the end of the stream, also when it comes in the middle.
std::expected<bool, process::SystemError> fill(std::span<std::byte> buffer,
                                               platform::Descriptor const& from) {
    while (!buffer.empty()) {
        auto const count = TRY(platform::read_some(from, buffer));
        if (count == 0) return false;
        buffer = buffer.subspan(count);
    }
    return true;
}

// `mark` takes what comes before each of them.
std::expected<void, process::SystemError> read_pictures(platform::Descriptor const& from, std::size_t size,
                                                        VideoPipeRequest const& request, PictureFormat format,
                                                        Deliver const& deliver,
                                                        std::span<std::byte> mark = {}) {
    for (std::uint64_t number = 0;; ++number) {
        PixelBuffer pixels(size);
        if (!TRY(fill(mark, from)) || !TRY(fill(pixels.bytes(), from))) return {};
        deliver(VideoFrame{.pixels = std::move(pixels),
                           .format = format,
                           .matrix = request.matrix,
                           .width = request.width,
                           .height = request.height,
                           .pts = request.start + video_frame::start_of(number, request.frame_rate),
                           .tag = request.tag});
    }
}

// "YUV4MPEG2 W960 H540 F25:1 Ip …"
bool announces(std::string_view header, VideoPipeRequest const& wanted) {
    auto const size = fmt::format("YUV4MPEG2 W{} H{} F", wanted.width, wanted.height);
    if (!header.starts_with(size)) return false;
    auto const rate = text::split_once(text::first_word(header.substr(size.size())), ":");
    auto const pictures = rate ? numbers::parse<double>(rate->first) : std::nullopt;
    auto const seconds = rate ? numbers::parse<double>(rate->second) : std::nullopt;
    if (!pictures || !seconds) return false;
    constexpr double same = 1e-7; // not a picture apart in ten hours
    auto const& [numerator, denominator] = wanted.frame_rate;
    return std::abs(*pictures * denominator / (*seconds * numerator) - 1) < same;
}

// As an ffmpeg delivers them that was started early. Others than those that are wanted now are an error.
std::expected<void, process::SystemError> read_early_pictures(platform::Descriptor const& from,
                                                              std::size_t size,
                                                              VideoPipeRequest const& request,
                                                              Deliver const& deliver) {
    std::string header;
    for (std::byte letter{}; letter != std::byte('\n'); header.push_back(static_cast<char>(letter)))
        if (!TRY(fill(std::span(&letter, 1), from))) return {};
    if (!announces(header, request)) return std::unexpected(process::SystemError{EBADMSG});
    std::array<std::byte, std::string_view("FRAME\n").size()> mark;
    return read_pictures(from, size, request, PictureFormat::Yuv420p, deliver, mark);
}

// How long before the request's place ffmpeg's seek goes. The first pictures of an AVI are broken after any seek;
// decoding them from the beginning costs nothing more, since the key frame before them is the first one.
Duration lead_of(VideoPipeRequest const& request) {
    if (request.start < seconds(1)) return request.start;
    return request.lead.value_or(ffmpeg::lead_in(request.source, request.start));
}

// Into a picture that stands for long: it comes before the place, and ffmpeg may miss it.
bool seeks_blindly(VideoPipeRequest const& request) {
    return !request.lead && !request.start.is_zero() && lead_of(request).is_zero();
}

Duration look_for_lead(VideoPipeRequest const& request, CancelToken const& stop) {
    ffmpeg::probe::MediaInfo const film{.path = request.source, .clock = request.clock};
    return ffmpeg::look_at(request.ffmpeg, film, request.start, stop).lead;
}

Deliver noting(bool& delivered, Deliver const& deliver) {
    return [&](VideoFrame picture) {
        delivered = true;
        deliver(std::move(picture));
    };
}

// Until the last picture. What went wrong, if anything did.
std::optional<std::string> decode(VideoPipeRequest request, PictureFormat format, Deliver const& deliver,
                                  CancelToken const& stop) {
    auto const size = bytes_of(format, request.width, request.height);
    if (!size || request.frame_rate.numerator == 0)
        return fmt::format("no {} picture of {}x{} pixels", name_of(format), request.width, request.height);
    throw_if_cancelled(stop); // the next seek came first
    auto child =
        process::spawn_child(pipe_run::command(request.ffmpeg, video_pipe::build_command(request, format)));
    if (!child) return fmt::format("ffmpeg could not start: {}", child.error().text());
    bool delivered = false;
    auto const pass_on = noting(delivered, deliver);
    auto failed = pipe_run::read_to_end(
        std::move(*child), "pictures",
        [&](auto const& output) { return read_pictures(output, *size, request, format, pass_on); }, stop);
    if (failed || delivered || !seeks_blindly(request)) return failed;
    request.lead = look_for_lead(request, stop);
    return decode(std::move(request), format, deliver, stop);
}

// Tells an ffmpeg that waits for it which film it reads, and from where.
bool send_off(platform::Descriptor& input, VideoPipeRequest const& request) {
    auto const text = ffmpeg::input_that_came(request.source, pipe_run::seconds_text(request.start));
    if (!text || !platform::write_all(input, std::as_bytes(std::span(*text)))) return false;
    input.close();
    return true;
}

// The same by an ffmpeg that was started before the request was known. One that cannot do it, since it is too
// old, the film's name too strange or its pictures others than expected, has lost nothing but that.
std::optional<std::string> decode_when_told(Receiver<VideoPipeRequest>& told, process::Command const& command,
                                            Deliver const& deliver, CancelToken const& stop) {
    auto child = process::spawn_child(command);
    auto request = told.receive(stop);
    if (!request) return std::nullopt;
    auto const size = bytes_of(PictureFormat::Yuv420p, request->width, request->height);
    if (child && size && (!child->input || send_off(child->input, *request))) {
        bool delivered = false;
        auto const pass_on = noting(delivered, deliver);
        auto failed = pipe_run::read_to_end(
            std::move(*child), "pictures",
            [&](auto const& output) { return read_early_pictures(output, *size, *request, pass_on); }, stop);
        if (delivered) return failed;
        if (!failed) request->lead = look_for_lead(*request, stop);
    }
    return decode(*std::move(request), PictureFormat::Yuv420p, deliver, stop);
}

} // namespace

struct VideoPipe::Shared {
    pipe_run::FailureText failure;
    std::atomic<bool> delivered = false;
    std::atomic<bool> hungry = true;            // the window found nothing, and waits to be woken
    std::atomic<std::uint64_t> needed_from = 0; // nanoseconds; pictures before it come too late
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

struct VideoPipe::Decoding {
    std::move_only_function<std::optional<std::string>(Deliver const&, CancelToken const&)> run;
};

std::expected<VideoPipe, ThreadError> VideoPipe::start(VideoPipeRequest request, PictureFormat format,
                                                       Wake wake) {
    return run({[request = std::move(request), format](Deliver const& deliver, CancelToken const& stop) {
                   return decode(request, format, deliver, stop);
               }},
               std::move(wake));
}

std::expected<VideoPipe, ThreadError> VideoPipe::stand_by(VideoPipeRequest const& request, Wake wake) {
    auto command = pipe_run::command(request.ffmpeg, video_pipe::build_waiting_command(request));
    command.input = process::Stream::Pipe;
    return run_early(std::move(command), std::move(wake));
}

std::expected<VideoPipe, ThreadError> VideoPipe::start_unseen(VideoPipeRequest const& request,
                                                              PixelSize room) {
    return run_early(pipe_run::command(request.ffmpeg, video_pipe::build_unseen_command(request, room)), {});
}

void VideoPipe::go(VideoPipeRequest request) {
    std::exchange(request_, {}).send(std::move(request));
}

void VideoPipe::wake_instead(Wake wake) {
    std::lock_guard const lock(shared_->mutex);
    shared_->wake = std::move(wake);
}

std::expected<VideoPipe, ThreadError> VideoPipe::run_early(process::Command command, Wake wake) {
    auto [sender, told] = channel<VideoPipeRequest>();
    auto pipe = run({[command = std::move(command), told = std::move(told)](Deliver const& deliver,
                                                                            CancelToken const& stop) mutable {
                        return decode_when_told(told, command, deliver, stop);
                    }},
                    std::move(wake));
    if (pipe) pipe->request_ = std::move(sender);
    return pipe;
}

std::expected<VideoPipe, ThreadError> VideoPipe::run(Decoding decoding, Wake wake) {
    VideoPipe pipe(std::make_shared<Shared>());
    pipe.shared_->wake = std::move(wake);
    auto [sender, receiver] = channel<VideoFrame>({}, waiting_pictures);
    pipe.pictures_ = std::move(receiver);
    auto const thread =
        start_thread("video-pipe", [decoding = std::move(decoding), pictures = std::move(sender),
                                    shared = pipe.shared_, stop = pipe.stop_.get_token()]() mutable {
            struct Finish { // however this thread ends: the window waits for another picture, or for the end
                Sender<VideoFrame>& pictures;
                Shared& shared;
                ~Finish() {
                    pictures.close();
                    shared.wake_window();
                }
            } const finish{pictures, *shared};
            auto const send = [&](VideoFrame picture) {
                if (!pictures.send(std::move(picture), stop)) throw Cancelled{};
                if (shared->hungry.exchange(false)) shared->wake_window();
            };
            std::optional<VideoFrame> late; // may be the last of all, which is always shown
            auto const deliver = [&](VideoFrame picture) {
                shared->delivered = true;
                late.reset();
                if (picture.pts.nanoseconds() < shared->needed_from && !shared->hungry)
                    late = std::move(picture);
                else
                    send(std::move(picture));
            };
            auto failed = decoding.run(deliver, stop);
            if (late) send(*std::move(late));
            if (failed) shared->failure.report(logger, "video", std::move(*failed));
        });
    if (!thread) return std::unexpected(thread.error());
    return pipe;
}

VideoPipe& VideoPipe::operator=(VideoPipe&& other) noexcept {
    std::swap(shared_, other.shared_);
    std::swap(pictures_, other.pictures_);
    std::swap(request_, other.request_);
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

void VideoPipe::skip_to(Duration place) {
    shared_->needed_from = place.nanoseconds();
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

// To the key frame before a moment. Its pictures have to be decoded in any case, and the last one before the moment
// may be what stands there: in a screen recording for minutes.
Arguments rough_seek(Duration to) {
    Arguments options = pipe_run::seek_option(to);
    if (!options.empty()) options.insert(options.begin(), "-noaccurate_seek");
    return options;
}

constexpr double tolerance = 0.125; // of a picture, for containers that round their times

// For each place from zero on the picture that stands there. A stream may begin a part of a picture later than its
// file, by the sound encoder's delay; the rate's filter, which rounds to the nearest place, would then double some
// pictures and drop others. So all of them come earlier by that part, in seconds, as by the seek's lead.
std::string steady_rate(std::string_view part, Duration lead, std::string_view rate) {
    return fmt::format("setpts=round(PTS-({}+{})/TB),fps={}:start_time=0:eof_action=pass", part,
                       pipe_run::seconds_text(lead), rate);
}

std::string steady_rate(VideoPipeRequest const& request, Duration lead) {
    auto const [numerator, denominator] = request.frame_rate;
    double const rate = 1. * numerator / denominator;
    double const places = request.delay.seconds() * rate + tolerance;
    return steady_rate(fmt::format("{:.9f}", (places - std::floor(places) - tolerance) / rate), lead,
                       fmt::format("{}/{}", numerator, denominator));
}

// The same where ffmpeg may land behind the place: only from a picture on that is shown there.
std::string checked_rate(VideoPipeRequest const& request) {
    auto const half_a_place = video_frame::start_of(1, request.frame_rate).nanoseconds() / 2;
    return fmt::format("{},{}", ffmpeg::nothing_after(request.delay + Duration::of_nanoseconds(half_a_place)),
                       steady_rate(request, {}));
}

// The subtitles come from a second opening of the film that begins up to ten seconds earlier, so that a
// caption that is already on screen at the start is there too. Each comes and goes with the picture nearest to it.
// Where a film has lost its black bars, the captions still lie in the whole picture: they keep to its lower edge.
void append_overlay(Arguments& arguments, VideoPipeRequest const& request, std::uint32_t subtitle,
                    std::string const& rate, std::string const& size) {
    auto const back = std::min(request.start, seconds(10));
    auto const picture = video_frame::start_of(1, request.frame_rate);
    auto const shift = pipe_run::seconds_text(back + Duration::of_nanoseconds(picture.nanoseconds() / 2));
    auto timing = fmt::format("PTS-{}/TB", shift);
    if (request.start < milliseconds(500)) // a caption that begins with the film is in its first picture
        timing = fmt::format("if(lt(T\\,{})\\,-{}/TB\\,{})",
                             pipe_run::seconds_text(request.start + milliseconds(250)),
                             pipe_run::seconds_text(milliseconds(1)), timing);
    append(arguments, ffmpeg::confined_input(request.source, rough_seek(request.start - back)));
    append(arguments, Arguments{"-an", "-filter_complex",
                                fmt::format("[1:s:{}]setpts={}[s];[0:V:0]{},settb=AVTB[p];"
                                            "[p][s]overlay=(W-w)/2:H-h:eof_action=pass,scale={}[v]",
                                            subtitle, timing, rate, size),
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

Arguments picture_output(std::string const& rate, std::string const& size) {
    return {"-an", "-sn", "-vf", fmt::format("{},scale={}:out_range=tv", rate, size)};
}

std::string size_of(VideoPipeRequest const& request) {
    return fmt::format("{}x{}", request.width, request.height);
}

Arguments raw_pictures(PictureFormat format) {
    return {"-f", "rawvideo", "-pix_fmt", std::string(name_of(format)), "pipe:1"};
}

Arguments input_from(VideoPipeRequest const& request, Duration lead) {
    Arguments arguments{"-nostdin", "-hide_banner", "-loglevel", "error"};
    Arguments options{"-threads", std::to_string(request.decoder_threads)};
    append(options, rough_seek(request.start - lead));
    append(arguments, ffmpeg::confined_input(request.source, options));
    return arguments;
}

// With a line that tells their size and rate.
Arguments told_pictures() {
    return {"-f", "yuv4mpegpipe", "-pix_fmt", "yuv420p", "pipe:1"};
}

} // namespace

std::vector<std::string> build_waiting_command(VideoPipeRequest const& request) {
    Arguments arguments{"-nostdin", "-hide_banner", "-loglevel", "error", "-copyts"};
    append(arguments, ffmpeg::input_to_come({"-threads", std::to_string(request.decoder_threads)}));
    append(arguments, picture_output(checked_rate(request), size_of(request)));
    append(arguments, told_pictures());
    return arguments;
}

PixelSize size_within(PixelSize room, PixelSize film) {
    double const scale = std::min(1. * room.width / film.width, 1. * room.height / film.height);
    auto const even = [&](std::uint32_t side) { return static_cast<std::uint32_t>(side * scale) / 2 * 2; };
    return {.width = even(film.width), .height = even(film.height)};
}

std::vector<std::string> build_unseen_command(VideoPipeRequest const& request, PixelSize room) {
    constexpr std::string_view width = "round(iw*sar)", height = "ih";
    auto const even = [&](std::string_view side) { // as `size_within` does
        return fmt::format("trunc({}*min({}/{}\\,{}/{})/2)*2", side, room.width, width, room.height, height);
    };
    auto const lead = lead_of(request);
    // Nobody has told yet when the film's first picture begins; the first one that comes shares that part.
    auto const part = fmt::format("mod(STARTT+{0}/FR\\,1/FR)-{0}/FR", tolerance);
    auto arguments = input_from(request, lead);
    append(arguments, picture_output(steady_rate(part, lead, "source_fps"),
                                     fmt::format("{}:{}", even(width), even(height))));
    append(arguments, told_pictures());
    return arguments;
}

std::vector<std::string> build_command(VideoPipeRequest const& request, PictureFormat format) {
    auto const lead = lead_of(request);
    auto const rate = seeks_blindly(request) ? checked_rate(request) : steady_rate(request, lead);
    auto arguments = input_from(request, lead);
    if (request.overlay_subtitle)
        append_overlay(arguments, request, *request.overlay_subtitle, rate,
                       size_of(request) + (format == PictureFormat::Yuv420p ? ":out_range=tv" : ""));
    else if (format == PictureFormat::Yuv420p)
        append(arguments, picture_output(rate, size_of(request)));
    else
        append(arguments, Arguments{"-an", "-sn", "-vf", rate, "-s", size_of(request)});
    append(arguments, raw_pictures(format));
    append_null_outputs(arguments, request);
    return arguments;
}

} // namespace video_pipe

} // namespace aiselkwin_core::player
