/*
 * Works out how far before a wished moment ffmpeg has to begin reading, and rewrites an input's
 * options to match. lead_in() judges by the file's extension alone; look_at() starts from that and
 * asks ffprobe for packets only where it must, and seen_since() reads from the lead so found.
 * with_exact_seek() starts no program and relies on lead_in() and the caller's Seek. Packets bear
 * the film's own clock, so film.clock is added to a moment before the two are compared.
 */
#include "core/ffmpeg/seeking.h"

#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/base/timecode.h"
#include "core/ffmpeg/confined_input.h"
#include "core/ffmpeg/reading.h"

#include <algorithm>
#include <fmt/format.h>
#include <string_view>

namespace aiselkwin_core::ffmpeg {

namespace {

constexpr double around = 0.5; // seconds: pictures are stored a few places before their turn

// In seconds of the file's own clock.
struct Packet {
    double shown, decoded;
};

// A run that fails and an interval without packets both give an empty list, so callers need an
// answer for it.
std::vector<Packet> read_packets(std::filesystem::path const& ffmpeg, std::filesystem::path const& film,
                                 std::string const& interval, CancelToken const& cancel) {
    constexpr std::chrono::seconds patience(10);
    auto arguments =
        confined_input(film, {"-v", "quiet", "-select_streams", "V:0", "-read_intervals", interval,
                              "-show_entries", "packet=pts_time,dts_time", "-of", "csv=p=0"});
    auto const run = process::run_captured(
        {.program = probe::ffprobe_beside(ffmpeg), .arguments = std::move(arguments)}, patience, cancel);
    std::vector<Packet> packets;
    if (!run || !run->success) return packets;
    for (auto const line : text::lines(run->stdout_text)) {
        auto const fields = text::split(line, ',');
        auto const shown = numbers::parse<double>(fields[0]);
        // A packet without a readable time of showing is skipped; without a decoding time, the
        // time of showing serves for both.
        if (shown) packets.push_back({*shown, numbers::parse<double>(fields.back()).value_or(*shown)});
    }
    return packets;
}

} // namespace

// In a "ts" file, moment 30 s gives 12 s and moment 5 s gives 5 s; an "mp4" gives zero.
Duration lead_in(std::filesystem::path const& film, Duration moment) {
    // Encoders set a key frame every 250 pictures at the latest, unless they are told otherwise.
    constexpr auto between_key_frames = seconds(12);
    constexpr std::string_view without_index[] = {"ts", "m2ts", "mts", "mpg", "mpeg", "vob"};
    bool const is_one = std::ranges::count(without_index, path_parts::lower_extension(film)) > 0;
    return is_one ? std::min(moment, between_key_frames) : Duration();
}

Sight look_at(std::filesystem::path const& ffmpeg, probe::MediaInfo const& film, Duration moment,
              CancelToken const& cancel) {
    // Neither a file without index nor moment zero needs ffprobe: the first has its lead already,
    // the second has nothing before it.
    if (auto const lead = lead_in(film.path, moment); !lead.is_zero() || moment.is_zero()) return {lead};
    constexpr std::string_view counting[] = {"mp4", "m4v", "mov",
                                             "3gp"}; // their pictures: an even rate is one
    bool const is_even = film.frame_rate && !film.uneven_rate;
    if (is_even && std::ranges::count(counting, path_parts::lower_extension(film.path)) > 0) return {};
    constexpr double usual = 2.5; // pictures: one may be missing anywhere
    double const at = (film.clock + moment).seconds();
    auto const rate = film.frame_rate.value_or(25);
    // When no later picture is found, `next` stays at the window's end. At 25 pictures a second
    // the limit is 2.5 / 25 = 0.1 s, so such a gap of 0.5 s or more counts as a standing picture.
    double last = -1, next = at + around;
    // Packets come in the order of decoding, not of showing, hence the maximum and minimum over
    // all of them. The half millisecond absorbs rounding.
    for (auto const& [shown, decoded] :
         read_packets(ffmpeg, film.path, fmt::format("{0:.6f}%{1:.6f}", at, at + around), cancel))
        if (shown <= at + 0.0005)
            last = std::max(last, shown);
        else
            next = std::min(next, shown);
    if (last >= 0) return {.lead = {}, .stands = next - last > usual / rate};

    // Nothing in the window was shown by the moment, so a single packet ("+#1") tells where a seek
    // to it lands.
    auto const found = read_packets(ffmpeg, film.path, fmt::format("{:.6f}%+#1", at), cancel);
    if (found.empty() || found[0].shown <= at) return {};
    constexpr double before = 0.001;
    // With the moment at 10 s and a key frame decoded at 9.9 s but shown at 10.4 s, the lead is
    // 0.101 s: just before that decoding time, so that the seek lands on an earlier key frame.
    auto const lead = Duration::of_seconds(at - found[0].decoded + before);
    return {.lead = std::min(lead.value_or(moment), moment), .stands = true};
}

std::optional<Duration> seen_since(std::filesystem::path const& ffmpeg, probe::MediaInfo const& film,
                                   Duration moment, CancelToken const& cancel) {
    double const at = (film.clock + moment).seconds();
    double const from = at - look_at(ffmpeg, film, moment, cancel).lead.seconds();
    double last = -1;
    for (auto const& packet :
         read_packets(ffmpeg, film.path, fmt::format("{:.6f}%{:.6f}", from, at + around), cancel))
        if (packet.shown <= at + 0.0005) last = std::max(last, packet.shown);
    // Taking the clock off turns the packet's time back into a moment of the film.
    return last < 0 ? std::nullopt : Duration::of_seconds(last - film.clock.seconds());
}

// STARTT is the first picture's time. If it is later than `latest`, gt() gives 1 and all pictures
// move 2000000000 s on, beyond the end that trim sets; otherwise it gives 0 and their times stay.
// The backslash keeps the comma from ending the filter.
std::string nothing_after(Duration latest) {
    return fmt::format("setpts=PTS+gt(STARTT\\,{:.6f})*2000000000/TB,trim=end=1000000000", latest.seconds());
}

std::vector<std::string> with_exact_seek(std::filesystem::path const& film, std::vector<std::string> options,
                                         Seek const& seek) {
    auto const written = std::ranges::find(options, "-ss");
    // The distance check covers both a missing "-ss" and one without a value behind it.
    auto const time = options.end() - written >= 2 ? reading::read_time(written[1]) : reading::Time();
    if (!time || time->negative) return options;
    auto const part = std::ranges::find(options, "-t");
    // Some filters look back a little, and a subtitle may have come up before.
    constexpr auto history = seconds(10);
    // ffmpeg counts "-t" from where reading starts, so skipping what the output drops would also
    // shift the end of the part.
    auto const dropped = part == options.end() ? seek.dropped : Duration();
    auto const moment = time->size + dropped;
    auto const lead =
        std::max({lead_in(film, moment), seek.standing.value_or(Duration()), std::min(dropped, history)});
    // For an "mp4" with "-ss" 60 s and 30 s dropped, the moment is 90 s, the lead 10 s and the
    // start 80 s.
    auto const start = moment - lead;
    bool const shows_earlier = seek.standing && !time->size.is_zero();
    if (start == time->size && !shows_earlier) return options;

    if (shows_earlier && part != options.end()) options.erase(part, part + 2);
    using media::timecode::format_hms_millis;
    // Searched for again, since the erase above may have made `written` invalid.
    if (auto const old = std::ranges::find(options, "-ss"); old != options.end()) options.erase(old, old + 2);
    options.insert(options.end(), {"-ss", format_hms_millis(start)});
    // ffmpeg drops what lies before zero, and the offset moves the lead there, or what follows to where it would be. A
    // jump of ten seconds it takes for a fault of the film, which the threshold prevents.
    if (start != time->size) {
        bool const is_earlier = start < time->size;
        // A "ts" file with "-ss" 60 s starts at 48 s: the offset is -12 s and the threshold 42.
        auto const offset = is_earlier ? time->size - start : start - time->size;
        options.insert(options.end(), {"-itsoffset", (is_earlier ? "-" : "") + format_hms_millis(offset),
                                       "-dts_delta_threshold", std::to_string(30 + offset.whole_seconds())});
    }
    // By default ffmpeg throws away what it decodes between the key frame and the "-ss" time, and
    // the standing picture may lie there.
    if (shows_earlier) options.emplace_back("-noaccurate_seek");
    return options;
}

} // namespace aiselkwin_core::ffmpeg
