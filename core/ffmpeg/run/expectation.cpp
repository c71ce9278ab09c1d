/*
 * Prepares what is expected of a job, words what remains of it, and remembers encoder speeds in
 * one table. progress_context fills a PreparedJob from the command, while record_speed and
 * measured_speed share the table behind its mutex, so a speed recorded after one run can be read
 * before a later one.
 */
#include "core/ffmpeg/run/expectation.h"

#include "core/base/numbers.h"
#include "core/ffmpeg/reading.h"
#include "core/i18n.h"

#include <cmath>
#include <fmt/format.h>
#include <map>
#include <mutex>

namespace aiselkwin_core::ffmpeg::run {

namespace {

constexpr std::chrono::seconds shortest_measured_run(3);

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
    job.expected_length = reading::output_length(command, source);
    // Comes last, because the lines above still read the command.
    job.command = std::move(command);
    return job;
}

std::string progress_text(Eta const& eta) {
    auto const seconds = eta.remaining.whole_seconds();
    // 65 seconds become 1:05 and 3725 become 1:02:05; hours appear only from 3600 on.
    auto const remaining =
        seconds >= 3600 ? fmt::format("{}:{:02}:{:02}", seconds / 3600, seconds / 60 % 60, seconds % 60)
                        : fmt::format("{}:{:02}", seconds / 60, seconds % 60);
    return i18n::tr_args("Card.Speed", {numbers::fixed(eta.speed, 1)}) + " — " +
           i18n::tr_args("Card.Remaining", {remaining});
}

void record_speed(std::string_view encoder, double speed, std::chrono::steady_clock::duration took) {
    // NaN needs the isfinite test, since it would slip through the comparison with 0.01. A run of
    // exactly three seconds counts.
    if (!std::isfinite(speed) || speed < 0.01 || took < shortest_measured_run) return;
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
