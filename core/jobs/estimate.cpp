/*
 * Estimates a command's cost from its options and a few figures about the source, without running
 * anything. The caller first gets a speed class from speed_class and hands it to estimate_action,
 * which multiplies the output's length by a bit rate for the size and by a work factor for the
 * time. A size is given only where the options or the source fix a rate; a time is always given,
 * if need be from a default. The result then goes to not_enough_space_text, together with what
 * free_space read.
 */
#include "core/jobs/estimate.h"

#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/ffmpeg/assemble.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/run/expectation.h"
#include "core/i18n.h"
#include "core/platform/files.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <string_view>

namespace aiselkwin_core::jobs::estimate {

namespace {

namespace reading = ffmpeg::reading;
using ffmpeg::flow::Kind;
using ffmpeg::gate::PreparedCommand;

constexpr log::Logger logger{"aiselkwin_core::jobs::estimate"};

// How many seconds of work a second of output takes.
constexpr double copying = 1.0 / 60;
// At this factor an hour of film is an hour of work; at `copying` it is one minute.
constexpr double encoding_unknown = 1; // Full HD on two processors

std::ptrdiff_t count_made(PreparedCommand const& command, Kind kind) {
    auto const options = ffmpeg::gate::pair_output_options(command.output_options);
    return std::ranges::count(reading::made_streams(options), kind, &ffmpeg::flow::Stream::kind);
}

bool makes_only_sound(PreparedCommand const& command) {
    auto const encoders = ffmpeg::assemble::default_encoders(command.output);
    // Either the output's format has no video at all, or the options make no picture stream for
    // it. When the format has no default encoders, the streams alone decide.
    return (encoders && !encoders->has_video) || count_made(command, Kind::Picture) == 0;
}

// "128k", "2M"; a small "m" is none of ffmpeg's suffixes for a rate.
std::optional<double> parse_bitrate(std::string_view text) {
    double unit = 1;
    if (text.ends_with('k') || text.ends_with('K')) unit = 1e3;
    if (text.ends_with('M')) unit = 1e6;
    if (text.ends_with('G')) unit = 1e9;
    // Removed only after a known suffix: "128k" gives 128 × 1000, plain "5000" stays as it is.
    if (unit > 1) text.remove_suffix(1);
    auto const number = numbers::parse<double>(text);
    // Tested after the multiplication, since a number that is finite by itself can overflow with
    // its unit: "1e308k" gives none.
    return number && std::isfinite(*number * unit) ? std::optional(*number * unit) : std::nullopt;
}

// The last one given: "-b:a", "-b:a:0". None for "-b:v 0", which leaves it to the quality.
std::optional<double> chosen_rate(reading::Options options, std::string_view name) {
    std::optional<double> rate;
    // Each match replaces the one before, so a last value that cannot be read also clears an
    // earlier good one.
    for (auto const& option : options)
        if (option.value && option.name.starts_with(name)) rate = parse_bitrate(*option.value);
    return rate == 0 ? std::nullopt : rate;
}

std::optional<double> copied_rate(Source const& source) {
    // Keeps the division below from dividing by zero.
    if (source.length.is_zero()) return std::nullopt;
    // The real size comes before the stated bit rate: 75,000,000 bytes over 60 s are 10,000,000
    // bits per second, sound included.
    if (source.size) return static_cast<double>(*source.size) * 8 / source.length.seconds();
    return source.bitrate ? std::optional(static_cast<double>(*source.bitrate)) : std::nullopt;
}

// None where the content decides.
std::optional<double> output_rate(PreparedCommand const& command, Source const& source) {
    constexpr double usual_sound = 128e3; // what ffmpeg gives one, near enough
    auto const options = ffmpeg::gate::pair_output_options(command.output_options);
    auto const used = reading::used_streams(options);
    auto const takes_each_sound = [](ffmpeg::gate::WrittenOption const& option) {
        return option.name == "-map" && (option.value == "0" || option.value == "0:a");
    };
    auto sounds = static_cast<double>(count_made(command, Kind::Sound));
    // One "-map" can take each sound track of the source, so the others are added to the count:
    // two more for a source with three. The subtraction is done in double, where zero tracks
    // cannot wrap around.
    if (std::ranges::any_of(options, takes_each_sound)) sounds += static_cast<double>(source.sounds) - 1;
    auto const sound = chosen_rate(options, "-b:a");
    // With sound alone there is no usual rate to fall back on: the size is known only if a rate
    // was given and the sound is encoded anew.
    if (makes_only_sound(command))
        return sound && used.audio != reading::Use::Copied ? std::optional(*sound * sounds) : std::nullopt;
    // The picture makes up most of a file, so the whole source's rate serves even if the sound is
    // encoded anew.
    if (used.video == reading::Use::Copied) return copied_rate(source);
    auto const picture = chosen_rate(options, "-b:v");
    // "-b:v 2M" with two sounds at the usual rate gives 2,000,000 + 2 × 128,000 = 2,256,000 bits
    // per second.
    return picture ? std::optional(*picture + sound.value_or(usual_sound) * sounds) : std::nullopt;
}

double work_factor(PreparedCommand const& command, SpeedClass speed) {
    if (speed == SpeedClass::Instant) return copying;
    if (speed == SpeedClass::Fast) return 1;
    auto const measured =
        ffmpeg::run::measured_speed(reading::used_video_encoder(command.output_options, command.output));
    // A measured speed of 4 means a quarter of a second for each second of output. No encoder is
    // taken to be quicker than copying.
    return measured ? std::max(copying, 1 / *measured) : encoding_unknown;
}

} // namespace

SpeedClass speed_class(PreparedCommand const& command, std::span<std::string const> fast_encoders) {
    // Comes before the encoder, which does not matter when no picture is encoded. Below, a command
    // that names no encoder counts as Slow.
    if (reading::copies_video(command.output_options) || makes_only_sound(command))
        return SpeedClass::Instant;
    auto const encoder = reading::video_encoder(command.output_options);
    bool const is_fast = encoder && std::ranges::find(fast_encoders, *encoder) != fast_encoders.end();
    return is_fast ? SpeedClass::Fast : SpeedClass::Slow;
}

Estimate estimate_action(PreparedCommand const& command, Source const& source, SpeedClass speed,
                         std::optional<Duration> length) {
    auto const made = length ? length : reading::output_length(command, source.length);
    auto const rate = output_rate(command, source);
    Estimate estimate;
    // Bits to bytes: 60 s at 2,256,000 bits per second are 16,920,000 bytes. Without a known
    // length or rate the size stays unset.
    if (made && rate) estimate.size = numbers::saturate<std::uint64_t>(made->seconds() * *rate / 8);
    // Unlike the size, the time falls back to the source's length when the output's is unknown. A
    // product too large for a Duration becomes the longest one.
    estimate.work_time =
        Duration::of_seconds(made.value_or(source.length).seconds() * work_factor(command, speed))
            .value_or(Duration::longest());
    return estimate;
}

std::string work_time_text(Duration time) {
    auto const seconds = time.whole_seconds();
    if (seconds == 0) return "< 1 s";
    if (seconds < 60) return fmt::format("{} s", seconds);
    // Minutes within the hour. From an hour on the seconds are dropped: 7385 s reads "2 h 3 min".
    auto const minutes = seconds / 60 % 60;
    if (seconds >= 3600)
        return minutes == 0 ? fmt::format("{} h", seconds / 3600)
                            : fmt::format("{} h {} min", seconds / 3600, minutes);
    return seconds % 60 == 0 ? fmt::format("{} min", minutes)
                             : fmt::format("{} min {} s", minutes, seconds % 60);
}

std::string size_text(std::uint64_t bytes) {
    constexpr std::uint64_t kilo = 1024, mega = kilo * 1024, giga = mega * 1024;
    // Whole kilobytes, rounded down but at least 1, so that even an empty file reads "1 KB".
    // Larger sizes get one decimal: 1,572,864 bytes are "1.5 MB".
    if (bytes < mega) return fmt::format("{} KB", std::max<std::uint64_t>(bytes / kilo, 1));
    auto const [unit, name] = bytes < giga ? std::pair(mega, "MB") : std::pair(giga, "GB");
    return numbers::fixed(static_cast<double>(bytes) / static_cast<double>(unit), 1) + " " + name;
}

std::optional<std::uint64_t> free_space(std::filesystem::path const& folder) {
    auto const space = platform::free_space(folder);
    if (space) return *space;
    // Not being able to read the space is no reason to stop: the caller gets none, and
    // not_enough_space_text then raises no warning.
    logger.debug("estimate: the free space of {} could not be read: {}", path_parts::display(folder),
                 space.error().text());
    return std::nullopt;
}

std::optional<std::string> not_enough_space_text(Estimate const& estimate, std::optional<std::uint64_t> free,
                                                 std::filesystem::path const& folder) {
    // Exactly enough counts as enough.
    if (!free || !estimate.size || *free >= *estimate.size) return std::nullopt;
    // A folder path without a last part to name is shown whole.
    auto const name = path_parts::display(path_parts::file_name(folder).value_or(folder.native()));
    return i18n::tr_args("Card.NotEnoughSpace", {size_text(*estimate.size), size_text(*free), name});
}

} // namespace aiselkwin_core::jobs::estimate
