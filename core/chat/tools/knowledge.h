#pragma once

// Answers the two tools that tell the model about the installed ffmpeg: its own help, and tested recipes. A
// failure is an answer that begins with "error: ".

#include "core/base/cancel.h"
#include "core/ffmpeg/catalog.h"
#include "core/providers/message.h"

#include <filesystem>
#include <memory>
#include <string>

namespace aiselkwin_core::chat::tools {

struct FfmpegToolContext {
    std::filesystem::path ffmpeg;
    std::shared_ptr<ffmpeg::catalog::Catalog const> catalog; // never null
};

// Blocks for at most five seconds.
std::string help_answer(FfmpegToolContext const& context, providers::ToolCall const& call,
                        CancelToken const& token);
std::string recipe_answer(FfmpegToolContext const& context, providers::ToolCall const& call);

} // namespace aiselkwin_core::chat::tools
