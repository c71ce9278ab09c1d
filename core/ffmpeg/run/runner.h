#pragma once

// Runs one ffmpeg job to its end: chooses where ffmpeg writes, follows its progress, stops it when asked, and
// puts the result in place. However it ends, no partial file remains and no earlier file is lost.

#include "core/base/cancel.h"
#include "core/ffmpeg/progress.h"
#include "core/ffmpeg/run/job.h"

#include <functional>

namespace aiselkwin_core::ffmpeg::run {

// What a run tells while it goes on, on the thread that called it. Either may be left out.
struct JobEvents {
    std::function<void(std::vector<std::string> const& arguments)> starting; // all that ffmpeg gets
    std::function<void(ProgressUpdate const&)> progress; // the last one says that it ended
};

// Gives the absolute paths of the files that it put in place: one, or the numbered ones in the order of their names.
// A cancelled run ends within two seconds.
[[nodiscard]] std::expected<std::vector<std::filesystem::path>, RunError>
run_job(PreparedJob job, JobEvents const& events, CancelToken const& cancel);

// Whether the job would have to replace something that the user did not agree to lose. run_job() asks too;
// this spares what comes before it.
[[nodiscard]] std::expected<void, RunError> check_output_free(PreparedJob const& job);

// Runs a job whose filter writes the output itself, while "-f null" throws away what ffmpeg makes of it. Nothing
// is put in place: what the filter wrote is the caller's to judge and, after a failure, to remove.
[[nodiscard]] std::expected<void, RunError> run_filter(PreparedJob const& job, JobEvents const& events,
                                                       CancelToken const& cancel);

} // namespace aiselkwin_core::ffmpeg::run
