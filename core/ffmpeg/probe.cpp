/*
 * Runs ffprobe on a file and turns its JSON into what is known of a film: length, rate and size of
 * its pictures, rotation, tracks. The way leads from ffprobe_json, which starts the program,
 * through parse_answer, which checks and mends the answer, to info_of, which reads it without
 * failing. A field that is missing or unreadable becomes none or a neutral value there, so errors
 * come from the run, the JSON or a missing format. Where the answer tells no length, whole_info_of
 * starts ffprobe again to look at the last packets. Ends and delays are counted from the start of
 * the file, while its container may count from another time.
 */
#include "core/ffmpeg/probe.h"

#include "core/base/json.h"
#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/confined_input.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <fmt/format.h>
#include <limits>
#include <nlohmann/json.hpp>

namespace aiselkwin_core::ffmpeg::probe {

namespace {

namespace fs = std::filesystem;
using json::as_text;
using json::as_unsigned;
using json::member;

// Holds for one run, not for a whole call: probe_with_program may need two of them, together 30
// seconds.
constexpr std::chrono::seconds longest_run(15);

// ffprobe writes most numbers as text, "N/A" among them.
std::optional<double> finite_number(Json const* value) {
    auto number = json::as_number(value);
    if (auto const text = as_text(value)) number = numbers::parse_signed<double>(*text);
    // Infinity and NaN are refused here, so the sums and comparisons further down need not expect
    // them.
    return number && std::isfinite(*number) ? number : std::nullopt;
}

std::optional<std::uint64_t> count_value(Json const* value) {
    if (auto const text = as_text(value)) return numbers::parse_signed<std::uint64_t>(*text);
    return as_unsigned(value);
}

std::optional<std::int64_t> whole_degrees(Json const* value) {
    if (auto const text = as_text(value)) return numbers::parse_signed<std::int64_t>(text::trim(*text));
    return json::as_integer(value);
}

// The pointers lead into the answer, which has to outlive them and stay unchanged. A missing or
// odd list gives an empty one, so callers can loop without a check.
std::vector<Json const*> streams_of(Json const& answer) {
    std::vector<Json const*> streams;
    auto const list = member(answer, "streams");
    if (!list || !list->is_array()) return streams;
    for (auto const& stream : *list)
        if (stream.is_object()) streams.push_back(&stream);
    return streams;
}

// The cover of a song is stored as a video stream and differs from a film only by this mark.
bool is_cover(Json const* stream) {
    return json::as_integer(member(member(stream, "disposition"), "attached_pic")) == 1;
}

// The first one that isn't a cover; null where there is none, as in a song that carries only its
// cover.
Json const* video_stream(Json const& answer) {
    auto const streams = streams_of(answer);
    auto const found = std::ranges::find_if(streams, [](Json const* stream) {
        return as_text(member(stream, "codec_type")) == "video" && !is_cover(stream);
    });
    return found == streams.end() ? nullptr : *found;
}

// Single pictures are read by "png_pipe" and the like, or by "image2", and claim to be a film with 25 of them
// a second.
bool is_single_picture(Json const& answer) {
    auto const format = as_text(member(member(answer, "format"), "format_name")).value_or("");
    return format == "image2" || format.ends_with("_pipe");
}

// A missing start counts as zero. Where that would mislead, as in end_of and delay_of, the field
// itself is looked at first.
double start_of(Json const* value) {
    return finite_number(member(value, "start_time")).value_or(0);
}

// Matroska writes it into a tag: mkvmerge the length, everybody else the time at which the stream ends. ffmpeg copies
// mkvmerge's other tags and writes this one anew, but not the date that mkvmerge gives each file.
std::optional<double> length_of(Json const& answer, Json const* stream) {
    if (auto const length = finite_number(member(stream, "duration"))) return length;
    auto const tags = member(stream, "tags");
    auto const text = as_text(member(tags, "DURATION"));
    auto const time = text ? media::timecode::parse_ms(*text) : std::nullopt;
    if (!time) return std::nullopt;
    auto const file_tags = member(member(answer, "format"), "tags");
    // Both signs are needed: the statistics tag outlives a copy by ffmpeg, and only the date shows
    // that mkvmerge wrote this very file.
    bool const is_length = member(tags, "_STATISTICS_WRITING_APP") && member(file_tags, "creation_time");
    // For a stream that starts at 2 s, a tag of 10 s means 10 s of length from mkvmerge, but 8 s
    // from anybody else.
    return is_length ? time->seconds() : time->seconds() - start_of(stream);
}

// On the film's own timeline. Its container's may begin later than zero: that of a part begins where the part
// before it ends.
std::optional<Duration> end_of(Json const& answer, Json const* stream) {
    auto const length = length_of(answer, stream);
    if (!length || *length <= 0) return std::nullopt;
    auto const file = member(answer, "format");
    // A stream without a start of its own is taken to begin with the file; zero would shift its
    // end by the file's start. With the file at 60, the stream at 62 and a length of 10, the end
    // is 12.
    double const start = member(stream, "start_time") ? start_of(stream) : start_of(file);
    double const end = *length + start - start_of(file);
    return end > 0 ? Duration::of_seconds(end) : std::nullopt;
}

// The latest end among the streams, since sound and pictures seldom stop together. Subtitles and
// data don't count. Zero means that nothing tells the length, or that it is a single picture.
Duration duration_of(Json const& answer) {
    if (is_single_picture(answer)) return {};
    Duration latest;
    for (auto const stream : streams_of(answer))
        if (auto const type = as_text(member(stream, "codec_type")); type != "subtitle" && type != "data")
            latest = std::max(latest, end_of(answer, stream).value_or(Duration()));
    // The container's own figure is asked only when no stream has given an end.
    if (!latest.is_zero()) return latest;
    auto const file = member(answer, "format");
    auto const end = finite_number(member(file, "duration"));
    return end ? Duration::of_seconds(*end - start_of(file)).value_or(Duration()) : Duration();
}

float sample_aspect_of(Json const* video) {
    auto const ratio = as_text(member(video, "sample_aspect_ratio"));
    auto const parts = ratio ? text::split_once(*ratio, ":") : std::nullopt;
    if (!parts) return 1;
    auto const across = numbers::parse_signed<float>(text::trim(parts->first));
    auto const down = numbers::parse_signed<float>(text::trim(parts->second));
    if (!across || !down) return 1;
    // No check for zero is needed before: "0:1" gives 0, and a zero below gives infinity or NaN,
    // all of which fail the range in the return and end as 1. "4:3" gives 1.333 and is kept, 0.995
    // becomes 1.
    float const aspect = *across / *down;
    // Pixels that are almost square make up for a side that an encoder has rounded. "0:1" means unknown.
    return aspect >= 0.1F && aspect <= 10 && std::abs(aspect - 1) >= 0.01F ? aspect : 1;
}

std::optional<double> rate_of(Json const* text) {
    auto const ratio = as_text(text);
    auto const parts = ratio ? text::split_once(*ratio, "/") : std::nullopt;
    if (!parts) return std::nullopt;
    auto const frames = numbers::parse_signed<double>(parts->first);
    auto const time = numbers::parse_signed<double>(parts->second);
    if (!frames || !time) return std::nullopt;
    // "30000/1001" gives 29.97. What ffprobe writes for an unknown rate, "0/0", becomes NaN here
    // and is refused by the next line.
    double const rate = *frames / *time;
    return std::isfinite(rate) && rate > 0 ? std::optional(rate) : std::nullopt;
}

// Matroska holds one distance for all pictures, which ffmpeg takes from the average when it copies a phone's film
// there. ffprobe then gives the average for both rates, and only an even film has a rate that people use.
bool is_mere_average(Json const& answer, double rate) {
    // Tells whether the rate times a factor is almost a whole number. For 24.87 the products are
    // 24.87, 49.74 and 24.895, none of them whole, so it is a mere average; 29.97003 times 1.001
    // is 30.
    auto const is_usual = [&](double times) {
        return std::abs(rate * times - std::round(rate * times)) < 0.0005;
    };
    return as_text(member(member(answer, "format"), "format_name")).value_or("").starts_with("matroska") &&
           !is_usual(1) && !is_usual(2) && !is_usual(1.001); // 25, 12.5 and 29.97
}

// ffprobe's "r_frame_rate" is one at which every time of a picture can be written. Its average is a little wrong as
// soon as one picture is missing.
void read_rate(Json const& answer, Json const* video, MediaInfo& info) {
    constexpr double most = 120, usual = 60; // where the times lie on no such grid, it counts milliseconds
    auto average = rate_of(member(video, "avg_frame_rate"));
    auto const exact = rate_of(member(video, "r_frame_rate"));
    if (average && average == exact && is_mere_average(answer, *average)) {
        info.frame_rate = average;
        // Being set marks the film as uneven, and joining_rate uses it as the rate. An average of
        // 24.87 gives 60 here.
        info.uneven_rate = std::max(usual, *average);
        return;
    }
    // No film has more pictures than places for them: a live recording may give the ticks of its clock instead.
    if (exact && average && *average > 1.5 * *exact) average.reset();
    // Only for now: the loop below puts an exact rate in its place where one fits. Without an
    // exact rate the average stays, and the film counts as even.
    info.frame_rate = average;
    if (!exact) return;
    if (average)
        for (double const counted : {1.0, 1.25, 2.0, 2.5}) { // also fields, and pictures that are shown again
            // With an exact rate of 50 and an average of 25, the factor 2 fits and the rate
            // becomes 25. An average of 24.9 is off by 0.004: it stays as it is, but the film
            // still counts as even.
            double const off = std::abs(*exact / *average / counted - 1);
            if (off < 0.0005) info.frame_rate = *exact / counted;
            // The plain factor 1 is held to the narrow limit, so that a few missing pictures are
            // noticed: 30 against an average of 29.9 is off by 0.0033, fits no other factor either
            // and ends as uneven.
            if (off < (counted == 1 ? 0.0005 : 0.005)) return;
        }
    // Up to 120 the exact rate is taken for a real grid. A rate of 1000 is a clock, and gives way
    // to 60 or to a higher average.
    info.uneven_rate = *exact <= most ? *exact : std::max(usual, average.value_or(0));
}

// What a DV camera takes always is, and doesn't say so.
bool is_interlaced(Json const* video) {
    constexpr std::string_view orders[] = {"tt", "bb", "tb", "bt"};
    return std::ranges::count(orders, as_text(member(video, "field_order")).value_or("")) > 0 ||
           as_text(member(video, "codec_name")) == "dvvideo";
}

// Newer files carry the rotation as side data, older ones as a tag.
std::uint16_t rotation_of(Json const* video) {
    // The first entry with a rotation wins, and the tag is read only when no entry has one.
    std::optional<std::int64_t> degrees;
    auto const side_data = member(video, "side_data_list");
    if (side_data && side_data->is_array())
        for (auto const& entry : *side_data)
            if (!degrees) degrees = whole_degrees(member(entry, "rotation"));
    if (!degrees) degrees = whole_degrees(member(member(video, "tags"), "rotate"));
    // The remainder of a negative number is negative in C++, hence the second round: -90 becomes
    // 270.
    auto const turn = (degrees.value_or(0) % 360 + 360) % 360;
    // Rounds to the nearest quarter turn, so that display_size may compare with 90 and 270: 44
    // gives 0, 45 gives 90, and 350 gives 4 quarters, which the remainder makes 0 again.
    return static_cast<std::uint16_t>((turn + 45) / 90 % 4 * 90);
}

// Broadcasts and recordings often begin with one of the two alone.
Duration delay_of(Json const* stream, Json const* format) {
    // Both starts must be known. If a missing one counted as zero, a stream at 5 s in a file that
    // hides its start would seem to come 5 s late.
    auto const start = finite_number(member(stream, "start_time"));
    auto const file = finite_number(member(format, "start_time"));
    return start && file ? Duration::of_seconds(*start - *file).value_or(Duration()) : Duration();
}

// MP4 counts the packets, and each of AAC's lasts as long.
bool is_unbroken(Json const* stream) {
    constexpr double samples = 1024, hidden = 3 * samples; // encoders begin with some that nobody hears
    auto const packets = finite_number(member(stream, "nb_frames"));
    auto const length = finite_number(member(stream, "duration"));
    auto const rate = finite_number(member(stream, "sample_rate"));
    // At 48000 Hz, 10 s are 480000 samples; 469 packets hold 480256, and 256 too many is within
    // the 3072 allowed. With a second missing, some 422 packets are left and the gap shows. False
    // also stands for other codecs and missing counts, so it means no more than "not known".
    return as_text(member(stream, "codec_name")) == "aac" && packets && length && rate &&
           std::abs(*length * *rate - *packets * samples) < hidden;
}

MediaTrack track_of(Json const* stream, bool audio) {
    auto const tags = member(stream, "tags");
    // The index counts streams of all kinds in the file, unlike the place of a track in its list.
    MediaTrack track{.index = as_unsigned(member(stream, "index")).value_or(0),
                     .codec = as_text(member(stream, "codec_name")),
                     .language = as_text(member(tags, "language")),
                     .title = as_text(member(tags, "title"))};
    if (audio) {
        track.channels = as_unsigned(member(stream, "channels"));
        track.sample_rate = as_text(member(stream, "sample_rate"));
        track.unbroken = is_unbroken(stream);
    }
    return track;
}

// A fragmented MP4 may have the largest number that fits for a length that it doesn't know. ffprobe makes hours or days
// of it, also for the whole file.
void drop_unknown_lengths(Json& answer) {
    constexpr std::uint64_t unknown = std::numeric_limits<std::uint32_t>::max();
    // The brackets add an empty entry where "streams" is missing, and a loop over null does
    // nothing. On anything but an object they would throw, so parse_answer has to find the format
    // first.
    for (auto& stream : answer["streams"])
        if (as_unsigned(member(stream, "duration_ts")) == unknown) {
            // Erased rather than set to zero, so that length_of goes on to the tag. The file's
            // length goes too, as it would be just as wrong; if nothing else tells, whole_info_of
            // looks for the last packet.
            stream.erase("duration");
            answer["format"].erase("duration");
        }
}

// The same tag may stand twice in a file, and so in the answer.
std::expected<Json, ProbeError> parse_answer(std::string_view text) {
    auto answer = json::parse(text, json::DuplicateKeys::LastWins);
    if (!answer) return std::unexpected(NotJson{std::move(answer).error().detail});
    auto const format = member(*answer, "format");
    if (!format || !format->is_object()) return std::unexpected(NoFormat{});
    // Before anybody reads the answer, since length_of and duration_of trust the durations they
    // find.
    drop_unknown_lengths(*answer);
    return *std::move(answer);
}

MediaInfo info_of(Json const& answer, fs::path const& file) {
    auto const format = member(answer, "format");
    MediaInfo info;
    info.path = file;
    info.duration = duration_of(answer);
    // Keeps the start of the container's clock, which ends and delays have already taken off.
    info.clock = Duration::of_seconds(start_of(format)).value_or(Duration());
    info.size = count_value(member(format, "size"));
    info.bitrate = count_value(member(format, "bit_rate"));
    if (auto const video = video_stream(answer)) {
        info.video_codec = as_text(member(video, "codec_name"));
        // Missing sides give "0x0", which display_size treats as no size at all.
        info.resolution = fmt::format("{}x{}", as_unsigned(member(video, "width")).value_or(0),
                                      as_unsigned(member(video, "height")).value_or(0));
        info.sample_aspect = sample_aspect_of(video);
        // A single picture keeps no rate, and media_kinds relies on that to tell it from a film.
        if (!is_single_picture(answer)) read_rate(answer, video, info);
        info.interlaced = is_interlaced(video);
        info.rotation = rotation_of(video);
        info.video_delay = delay_of(video, format);
        info.pixel_format = as_text(member(video, "pix_fmt"));
        info.color_space = as_text(member(video, "color_space"));
        auto const curve = as_text(member(video, "color_transfer"));
        // The names of the curves of HLG and PQ.
        info.is_hdr = curve == "arib-std-b67" || curve == "smpte2084";
    }
    for (auto const stream : streams_of(answer)) {
        auto const type = as_text(member(stream, "codec_type"));
        info.has_cover |= is_cover(stream);
        info.has_data |= type == "data";
        if (type == "audio") {
            info.audio_tracks.push_back(track_of(stream, true));
            // Set here because track_of sees only the stream, while the delay also needs the start
            // of the file.
            info.audio_tracks.back().delay = delay_of(stream, format);
        }
        if (type == "subtitle") info.subtitle_tracks.push_back(track_of(stream, false));
    }
    return info;
}

// Where nothing in a file tells its length, the last packet does. Recordings of a browser are such.
std::optional<Duration> end_of_last_packet(fs::path const& ffprobe, fs::path const& file, Json const& answer,
                                           std::chrono::seconds longest) {
    // The percent sign parts start from end: reading begins at a second that lies more than three
    // years in and has no set end. So ffprobe jumps to the last place it can reach and need not
    // read the whole film.
    auto arguments = confined_input(file, {"-v", "quiet", "-read_intervals", "99999999%", "-show_entries",
                                           "packet=pts_time,duration_time", "-print_format", "json"});
    auto const run = process::run_captured({.program = ffprobe, .arguments = std::move(arguments)}, longest);
    // A failure only means that the length stays unknown; it doesn't spoil what the first run has
    // told.
    if (!run || !run->success) return std::nullopt;
    auto const read = json::parse(run->stdout_text, json::DuplicateKeys::LastWins);
    auto const packets = read ? member(*read, "packets") : nullptr;
    if (!packets || !packets->is_array()) return std::nullopt;
    double end = 0;
    // The packets of several streams are mixed, and pictures may be stored in another order than
    // they are shown, so the last packet in the list need not be the one that ends last.
    for (auto const& packet : *packets)
        end = std::max(end, finite_number(member(packet, "pts_time")).value_or(0) +
                                finite_number(member(packet, "duration_time")).value_or(0));
    // Packets carry the times of the container's clock; a film's length counts from its start.
    end -= start_of(member(answer, "format"));
    return end > 0 ? Duration::of_seconds(end) : std::nullopt;
}

// The second run happens only when no length was found, and "longest" limits that run alone. A
// single picture rightly has no length and is left out.
MediaInfo whole_info_of(fs::path const& ffprobe, fs::path const& file, Json const& answer,
                        std::chrono::seconds longest) {
    auto info = info_of(answer, file);
    if (info.duration.is_zero() && !is_single_picture(answer))
        info.duration = end_of_last_packet(ffprobe, file, answer, longest).value_or(Duration());
    return info;
}

bool is_plain(Json const& answer) {
    auto const file = member(answer, "format");
    auto const format = as_text(member(file, "format_name")).value_or("");
    // Unlike video_stream, this counts covers too, so a film with a cover isn't plain.
    auto const is_picture = [](Json const* stream) {
        return as_text(member(stream, "codec_type")) == "video";
    };
    // The commas belong to ffprobe's lists of names, such as "matroska,webm". A file that gives no
    // start passes as one that starts at zero.
    return (format.starts_with("mov,") || format.starts_with("matroska,")) && start_of(file) == 0 &&
           std::ranges::count_if(streams_of(answer), is_picture) == 1;
}

} // namespace

bool MediaTrack::shows_pictures() const {
    constexpr std::string_view codecs[] = {"dvd_subtitle", "dvb_subtitle", "hdmv_pgs_subtitle"};
    // These codecs store subtitles as images instead of text. An unknown codec counts as text.
    return std::ranges::count(codecs, codec.value_or("")) > 0;
}

std::string text_of(ProbeError const& error) {
    return match(
        error, [](NotJson const& e) { return fmt::format("not ffprobe's JSON: {}", e.detail); },
        [](NoFormat) { return std::string("no format in ffprobe's JSON"); },
        [](DidNotAnswer const& e) {
            return fmt::format("ffprobe did not answer: {}", process::text_of(e.reason));
        },
        [](Failed) { return std::string("ffprobe answered with a failure"); });
}

fs::path ffprobe_beside(fs::path const& ffmpeg) {
    auto const name = ffmpeg.filename().native();
    // Keeps whatever follows the first six letters: "ffmpeg-7" gives "ffprobe-7". Any other name
    // gives plain "ffprobe", and nobody looks here whether the file exists.
    return ffmpeg.parent_path() / (name.starts_with("ffmpeg") ? "ffprobe" + name.substr(6) : "ffprobe");
}

std::expected<std::string, ProbeError> ffprobe_json(fs::path const& ffprobe, fs::path const& file,
                                                    CancelToken const& cancel) {
    auto arguments =
        confined_input(file, {"-v", "quiet", "-print_format", "json", "-show_format", "-show_streams"});
    auto run =
        process::run_captured({.program = ffprobe, .arguments = std::move(arguments)}, longest_run, cancel);
    // Two different failures: here there is no result of a run at all, in the next line ffprobe
    // ran and reported an error itself.
    if (!run) return std::unexpected(DidNotAnswer{std::move(run).error()});
    if (!run->success) return std::unexpected(Failed{});
    return std::move(run->stdout_text);
}

// Starts no program, so a film whose length stands nowhere in the JSON gets a duration of zero.
// The same holds for probe_media_info.
std::expected<MediaInfo, ProbeError> parse_media_info(std::string_view json, fs::path const& file) {
    auto const answer = TRY(parse_answer(json));
    return info_of(answer, file);
}

std::expected<MediaInfo, ProbeError> probe_media_info(fs::path const& ffprobe, fs::path const& file) {
    return parse_media_info(TRY(ffprobe_json(ffprobe, file)), file);
}

std::expected<PlayerProbe, ProbeError> probe_for_player(fs::path const& ffprobe, fs::path const& file) {
    auto const text = TRY(ffprobe_json(ffprobe, file));
    auto const answer = TRY(parse_answer(text));
    constexpr std::chrono::seconds patience(2); // somebody waits for the film
    // The end of the pictures is given apart from the duration, since a sound may go on after
    // them.
    return PlayerProbe{.info = whole_info_of(ffprobe, file, answer, patience),
                       .picture_end = end_of(answer, video_stream(answer)),
                       .is_plain = is_plain(answer)};
}

// The length of the picture stream itself, not its end on the timeline: pictures from 2 s on that
// last 10 s give 10 here, but 12 in MediaInfo.
std::optional<Duration> probe_duration(fs::path const& ffprobe, fs::path const& file) {
    auto const text = ffprobe_json(ffprobe, file);
    auto const answer = text ? parse_answer(*text) : std::unexpected(text.error());
    auto const length = answer ? length_of(*answer, video_stream(*answer)) : std::nullopt;
    return length ? Duration::of_seconds(*length) : std::nullopt;
}

std::optional<MediaInfo> probe_with_program(fs::path const& ffprobe, fs::path const& file,
                                            CancelToken const& cancel) {
    auto const text = ffprobe_json(ffprobe, file, cancel);
    auto const answer = text ? parse_answer(*text) : std::unexpected(text.error());
    // All errors become none, so a caller that wants to tell the reason needs ffprobe_json and
    // parse_media_info.
    return answer ? std::optional(whole_info_of(ffprobe, file, *answer, longest_run)) : std::nullopt;
}

std::optional<bool> holds_packet(fs::path const& ffprobe, fs::path const& file,
                                 std::optional<std::string> const& streams) {
    // The interval ends after one packet, so even a long film is answered quickly. "nw=1" leaves
    // out the section marks, and what remains are lines like "size=..." and "duration=...", which
    // are searched below.
    std::vector<std::string> options = {"-v",   "quiet",         "-read_intervals",
                                        "%+#1", "-show_entries", "packet=size:format=duration",
                                        "-of",  "default=nw=1"};
    if (streams) options.insert(options.end(), {"-select_streams", *streams});
    auto arguments = confined_input(file, options);
    auto const run =
        process::run_captured({.program = ffprobe, .arguments = std::move(arguments)}, longest_run);
    // None means that ffprobe gave no result; false, that it ran and failed or found nothing to
    // show. The equals sign in the search keeps "duration=10.000000" from passing for zero.
    if (!run) return std::nullopt;
    // A cut from behind the end copies packets into an MP4, but says that none of them is to be shown.
    return run->success && run->stdout_text.contains("size=") &&
           !run->stdout_text.contains("duration=0.000000");
}

// Gives how many samples at this rate lie between the start of the file and that of the sound. The
// number of the stream counts sounds only, from zero.
std::optional<std::uint64_t> probe_audio(fs::path const& ffmpeg, fs::path const& file,
                                         std::uint32_t audio_stream, std::uint32_t rate,
                                         CancelToken const& cancel) {
    auto arguments = confined_input(file, {"-v", "error", "-select_streams",
                                           fmt::format("a:{}", audio_stream), "-show_entries",
                                           "format=start_time:stream=start_time", "-print_format", "json"});
    auto const run =
        process::run_captured({.program = ffprobe_beside(ffmpeg), .arguments = std::move(arguments)},
                              std::chrono::seconds(5), cancel);
    if (!run || !run->success) return std::nullopt;
    auto const answer = json::parse(run->stdout_text);
    if (!answer) return std::nullopt;
    auto const streams = streams_of(*answer);
    // The selection lets through one stream at most, so the first is the one asked for.
    auto const stream = streams.empty() ? std::nullopt : finite_number(member(streams.front(), "start_time"));
    auto const* const file_start = member(member(*answer, "format"), "start_time");
    // A file without the field is taken to start at zero, but one whose start can't be read gives
    // none.
    auto const start = file_start ? finite_number(file_start) : 0.0;
    if (!stream || !start) return std::nullopt;
    // A sound that starts before the file counts as starting with it. From 1.5 to 1.52 s at 48000
    // Hz are 960 samples; rounding makes up for products that fall just short of a whole number.
    return numbers::saturate<std::uint64_t>(std::round(std::max(*stream - *start, 0.0) * rate));
}

MediaKinds media_kinds(MediaInfo const& info) {
    constexpr std::array<std::string_view, 5> picture_codecs{"png", "bmp", "gif", "webp", "mjpeg"};
    // These codecs serve both still pictures and films, so they need a rate to count as moving: a
    // PNG has none, a camera's MJPEG film has one. Any other codec counts as moving even without a
    // rate.
    bool const moves = info.frame_rate || std::ranges::find(picture_codecs, info.video_codec.value_or("")) ==
                                              picture_codecs.end();
    return {.duration = info.duration,
            .has_video = info.video_codec && moves,
            .has_audio = !info.audio_tracks.empty()};
}

// Gives places in audio_tracks, not stream indexes. A sound without a codec or with a rate of "0"
// is left out, while one whose rate is missing stays in.
std::vector<std::size_t> readable_sounds(MediaInfo const& info) {
    std::vector<std::size_t> sounds;
    for (std::size_t at = 0; at < info.audio_tracks.size(); ++at)
        if (auto const& track = info.audio_tracks[at]; track.codec && track.sample_rate != "0")
            sounds.push_back(at);
    return sounds;
}

DisplaySize display_size(MediaInfo const& info) {
    DisplaySize size{.kinds = media_kinds(info)};
    auto const parts = info.resolution ? text::split_once(*info.resolution, "x") : std::nullopt;
    // From here on, an early return still carries the kinds and the duration; only the sides stay
    // unset.
    if (!parts) return size;
    auto const width = numbers::parse_signed<std::uint32_t>(parts->first);
    auto const height = numbers::parse_signed<std::uint32_t>(parts->second);
    if (!width || !height || *width == 0 || *height == 0) return size;
    // Only the width is stretched, as the ratio is that of a pixel's width to its height: 1440
    // with 4:3 gives 1920.
    size.width = numbers::saturate<std::uint32_t>(std::round(double(info.sample_aspect) * *width));
    size.height = *height;
    // Comes after the stretching, since the ratio belongs to the stored width. 1440x1080 with 4:3,
    // turned by 90, gives 1080x1920; swapped first, it would come out as 1440x1440.
    if (info.rotation == 90 || info.rotation == 270) std::swap(size.width, size.height);
    return size;
}

std::optional<std::string> shown_resolution(MediaInfo const& info) {
    auto const size = display_size(info);
    // So the "0x0" that info_of writes for unknown sides is never shown.
    return size.width > 0 ? std::optional(fmt::format("{}x{}", size.width, size.height)) : std::nullopt;
}

} // namespace aiselkwin_core::ffmpeg::probe
