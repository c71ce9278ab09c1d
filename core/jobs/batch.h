#pragma once

// One ffmpeg command over several files of the loaded video's folder: which files, and what each would write.
// Planning only reads.

#include "core/ffmpeg/gate.h"
#include "core/ffmpeg/probe.h"
#include "core/jobs/proposal.h"

#include <cstddef>
#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::jobs::batch {

struct Runnable {
    ffmpeg::gate::PreparedCommand command;
    bool replaces = false; // its output exists already: the user has to agree
};
using jobs::Refused;
struct BatchLine {
    std::string entry;                          // the file, or the pattern that no file matches
    std::optional<std::filesystem::path> input; // as far as they are known
    std::optional<std::filesystem::path> output;
    std::variant<Runnable, Refused> state;
    [[nodiscard]] Runnable const* runnable() const { return std::get_if<Runnable>(&state); }
};
using BatchPlan = std::vector<BatchLine>;

// The error refuses the batch as a whole. No two runnable lines write the same file, and none writes a file
// that the batch reads.
[[nodiscard]] std::expected<BatchPlan, std::string> plan_batch(ProposedCommand const& command,
                                                               std::filesystem::path const& video,
                                                               ffmpeg::catalog::Catalog const& catalogue);

// What a runnable line runs once its turn has come and its film was looked into.
[[nodiscard]] std::expected<ffmpeg::gate::PreparedCommand, Refused>
command_in_turn(ProposedCommand const& command, std::filesystem::path const& video, BatchLine const& line,
                ffmpeg::probe::MediaInfo const& film, std::filesystem::path const& ffmpeg,
                ffmpeg::catalog::Catalog const& catalogue, CancelToken const& cancel = {});

std::string entry_name(BatchLine const& line); // of the output, or else the entry

// What a runnable line becomes in the queue.
struct BatchJob {
    std::size_t line; // counted over all lines of the plan
    std::string label;
    std::filesystem::path input;
    std::filesystem::path output;
};
std::vector<BatchJob> runnable_lines(BatchPlan const& plan, std::string_view title);

} // namespace aiselkwin_core::jobs::batch
