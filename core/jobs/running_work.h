#pragma once

// A started work, as its card holds it. All four kinds have this one shape: a thread that reports through a
// channel and looks at a cancel token. The card asks once a frame and never waits.
//
//   if (auto const* result = work.poll()) finish(*result);
//   else show(work.progress());

#include "core/base/cancel.h"
#include "core/base/channel.h"
#include "core/jobs/work.h"

#include <chrono>
#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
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
    std::string_view thread;
    std::string_view not_started_key; // of the text for a thread that could not start
    bool awaited = false;             // dropping such a work waits up to two seconds for its end
};

class RunningWork {
public:
    using Body = std::move_only_function<void(Sender<WorkMessage> const&, CancelToken const&)>;
    // Starts the thread. One that cannot start says so in the result.
    RunningWork(WorkKind const& kind, Wake wake, Body body);
    RunningWork(RunningWork&&) noexcept = default;
    RunningWork& operator=(RunningWork&& other) noexcept;
    ~RunningWork(); // asks a work that still runs to stop

    // Takes in what the work has told since the last call. Null while it runs; the result stays.
    WorkResult const* poll();
    WorkResult const* wait_until(std::chrono::steady_clock::time_point deadline);

    [[nodiscard]] Progress progress() const;
    // The arguments that ffmpeg really got, where they differ from the approved ones; told once.
    std::optional<std::vector<std::string>> take_command();
    // Only asks: the work is over when its result is there.
    void cancel();

    // For a work that keeps its progress in a record of its own.
    void look_at_progress(std::function<Progress()> look) { look_ = std::move(look); }

private:
    void take_in(WorkMessage message);
    void end();

    WorkKind const* kind_;
    Receiver<WorkMessage> messages_;
    std::optional<CancelFlag> cancel_; // none once moved from
    Progress progress_;
    std::function<Progress()> look_;
    std::optional<std::vector<std::string>> command_;
    std::optional<WorkResult> result_;
};

} // namespace aiselkwin_core::jobs
