#pragma once

// The three tools behind run_perception_tool(), each in a file of its own. They check their arguments, charge
// the turn's budget, and only then start slow work.

#include "core/base/log.h"
#include "core/chat/perception/arguments.h"

#include <concepts>
#include <cstddef>
#include <exception>
#include <optional>
#include <type_traits>

namespace aiselkwin_core::chat::perception {

std::optional<ffmpeg::detect::AnalysisKind> analysis_kind(nlohmann::json const& arguments);
constexpr std::size_t most_times = 6; // that one call may look at

[[nodiscard]] OrAnswer<PerceptionAnswer> analyze(PerceptionContext const& context,
                                                 nlohmann::json const& arguments, PerceptionBudget& budget,
                                                 CancelToken const& token);
[[nodiscard]] OrAnswer<PerceptionAnswer> look_at(PerceptionContext const& context,
                                                 nlohmann::json const& arguments, PerceptionBudget& budget,
                                                 CancelToken const& token);
[[nodiscard]] OrAnswer<PerceptionAnswer> read_transcript(PerceptionContext const& context,
                                                         nlohmann::json const& arguments);

// Runs a tool's slow work, which gives an OrAnswer. An exception costs the model this one answer, not the
// user the whole turn; only a cancellation ends the turn.
template <std::invocable Work>
std::invoke_result_t<Work> completed(std::string_view what, std::string_view failed, Work const& work) {
    try {
        return work();
    } catch (std::exception const& error) {
        log::Logger("aiselkwin_core::chat::perception").warn("chat: the {} failed: {}", what, error.what());
        return std::unexpected(std::string(failed));
    }
}

} // namespace aiselkwin_core::chat::perception
