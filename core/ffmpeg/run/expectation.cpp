#include "core/ffmpeg/run/expectation.h"

#include "core/base/numbers.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <mutex>

namespace aiselkwin_core::ffmpeg::run {

namespace {

// By the last occurrence that has a value.
std::optional<Duration> time_after(std::span<std::string const> options, std::string_view name) {
    for (std::size_t at = options.size(); at > 1; --at)
        if (options[at - 2] == name) return parse_clock_time(options[at - 1]);
    return std::nullopt;
}

struct SpeedTable {
    std::mutex mutex;
    std::map<std::string, double, std::less<>> speeds;
};

SpeedTable& speed_table() {
    static SpeedTable table;
    return table;
}

} // namespace

PreparedJob progress_context(gate::PreparedCommand command, std::filesystem::path ffmpeg,
                             std::optional<Duration> source, bool replace_confirmed) {
    PreparedJob job{
        .ffmpeg = std::move(ffmpeg), .output = command.output, .replace_confirmed = replace_confirmed};
    job.is_sequence = command.output_kind != gate::OutputKind::Single;
    if (source) source = *source - input_seek(command).value_or(Duration());
    job.expected_length = output_window(source, command.output_options);
    job.command = std::move(command);
    return job;
}

std::optional<Duration> input_seek(gate::PreparedCommand const& command) {
    return command.start_offset ? command.start_offset : time_after(command.input_options, "-ss");
}

std::optional<Duration> output_window(std::optional<Duration> length, std::span<std::string const> options) {
    auto const start = time_after(options, "-ss").value_or(Duration());
    if (length) length = *length - start;
    auto asked = time_after(options, "-t");
    if (!asked)
        if (auto const end = time_after(options, "-to")) asked = *end - start;
    if (length && asked) return std::min(*length, *asked);
    return length ? length : asked;
}

std::optional<Duration> parse_clock_time(std::string_view text) {
    auto const parts = text::split(text::trim(text), ':');
    if (parts.size() > 3) return std::nullopt;
    double seconds = 0;
    for (auto const part : parts) {
        auto const number = numbers::parse_signed<double>(part);
        if (!number) return std::nullopt;
        seconds = seconds * 60 + *number;
    }
    return Duration::of_seconds(seconds);
}

std::string progress_text(Eta const& eta) {
    auto const seconds = eta.remaining.whole_seconds();
    auto const remaining =
        seconds >= 3600 ? fmt::format("{}:{:02}:{:02}", seconds / 3600, seconds / 60 % 60, seconds % 60)
                        : fmt::format("{}:{:02}", seconds / 60, seconds % 60);
    return i18n::tr_args("Card.Speed", {numbers::fixed(eta.speed, 1)}) + " — " +
           i18n::tr_args("Card.Remaining", {remaining});
}

void record_speed(std::string_view encoder, double speed) {
    if (!std::isfinite(speed) || speed < 0.01) return;
    auto& table = speed_table();
    std::lock_guard const lock(table.mutex);
    table.speeds.insert_or_assign(std::string(encoder), speed);
}

std::optional<double> measured_speed(std::string_view encoder) {
    auto& table = speed_table();
    std::lock_guard const lock(table.mutex);
    auto const found = table.speeds.find(encoder);
    return found == table.speeds.end() ? std::nullopt : std::optional(found->second);
}

} // namespace aiselkwin_core::ffmpeg::run
