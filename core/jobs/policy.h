#pragma once

// What a proposed ffmpeg command may become: one run, a batch over the video's folder, or a refusal that the
// model can learn from. The command gate decides about every option and file.

#include "core/jobs/batch.h"
#include "core/jobs/proposal.h"

#include <filesystem>
#include <optional>
#include <variant>

namespace aiselkwin_core::chat::policy {

using jobs::batch::BatchPlan;
using jobs::batch::Refused;
using jobs::batch::Runnable;
using FfmpegCheck = std::variant<Runnable, BatchPlan, Refused>;

// Blocks: it looks at files.
FfmpegCheck check_ffmpeg_action(jobs::ProposedCommand const& command,
                                std::optional<std::filesystem::path> const& video,
                                ffmpeg::catalog::Catalog const& catalogue);

} // namespace aiselkwin_core::chat::policy
