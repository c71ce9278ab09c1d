#pragma once

// The work behind the card of an approved ffmpeg command: measures loudness first where that helps, runs the
// command, and tells the card everything through its channel.

#include "core/base/cancel.h"
#include "core/base/channel.h"
#include "core/ffmpeg/run/job.h"
#include "core/jobs/work.h"

namespace aiselkwin_core::ffmpeg::run {

// Returns once the result is sent, which is the last message.
void run_card_command(PreparedJob job, Sender<jobs::WorkMessage> const& messages, CancelToken const& cancel);

} // namespace aiselkwin_core::ffmpeg::run
