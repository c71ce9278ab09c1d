#pragma once

// A started work, as the queue holds it. All four kinds have this one shape: a thread that reports through a
// channel and looks at a cancel token. The queue asks once a frame and never waits.
//
//   if (auto const* result = work.poll()) finish(*result);
//   else show(work.progress());

#include "core/base/cancel.h"
#include "core/base/channel.h"
#include "core/base/wake.h"
#include "core/jobs/work.h"

#include <chrono>
#include <cstddef>
#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace aiselkwin_core::jobs {

struct TranslationProgress {
    std::size_t done = 0;
    std::size_t total = 0; // 0 until the file has been read
    bool thinking = false; // the model reasons, and no line has come since
};

// How far a work is; nothing until it first tells.
using Progress =
    std::variant<std::monostate, ffmpeg::run::ProgressUpdate, TranscriptionProgress, TranslationProgress>;
std::optional<double> fraction_of(Progress const& progress); // 0 to 1, where there is one

// What distinguishes the kinds.
struct WorkKind {
    std::string_view name; // as in WorkResult::kind
    bool awaited = false;  // dropping such a work waits up to two seconds for its end
    // Interface texts for a work that ended without an answer.
    std::string_view lost_key = "Action.ThreadLost";
    std::string_view cancelled_key = lost_key;
};

class RunningWork {
public:
    using Deadline = std::chrono::steady_clock::time_point;
    using Receive = std::move_only_function<std::expected<WorkMessage, Nothing>(Deadline)>;
    using Look = std::function<Progress()>; // for a work that keeps its progress in a record of its own
    RunningWork(WorkKind const& kind, Receive receive, CancelFlag cancel, Look look = {});
    RunningWork(RunningWork&& other) noexcept { *this = std::move(other); }
    RunningWork& operator=(RunningWork&& other) noexcept;
    ~RunningWork(); // asks a work that still runs to stop

    // Takes in what the work has told since the last call. Null while it runs; the result stays.
    WorkResult const* poll();
    WorkResult const* wait_until(Deadline deadline);

    [[nodiscard]] Progress progress() const;
    // Calls back, while it is asked, with the arguments that ffmpeg really got where they differ from the
    // approved ones.
    using OnCommand = std::function<void(std::vector<std::string>)>;
    void on_command(OnCommand tell) { on_command_ = std::move(tell); }
    // Only asks: the work is over when its result is there.
    void cancel();

private:
    void take_in(WorkMessage message);
    void end();

    WorkKind const* kind_ = nullptr;
    Receive receive_;
    std::optional<CancelFlag> cancel_; // none once moved from
    Progress progress_;
    Look look_;
    OnCommand on_command_;
    std::optional<WorkResult> result_;
};

// Results as most workers give them.
WorkResult failed_result(WorkKind const& kind, std::string text);
WorkResult created_result(WorkKind const& kind, std::filesystem::path output,
                          std::vector<std::string> const& details = {});

// Runs `body` on a thread of that name. One that cannot start says so in the result.
using WorkBody = std::move_only_function<void(Sender<WorkMessage> const&, CancelToken const&)>;
RunningWork start_work(WorkKind const& kind, std::string thread, std::string_view not_started_key, Wake wake,
                       WorkBody body);

} // namespace aiselkwin_core::jobs
