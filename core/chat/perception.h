#pragma once

// The tools with which the model perceives the loaded video before it proposes anything: measure it, look at
// it, read its subtitles. They change nothing. A failure is an answer that begins with "error: ", so that the
// model can correct its call or go on with what it has.

#include "core/base/cancel.h"
#include "core/base/duration.h"
#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/detect.h"
#include "core/ffmpeg/probe.h"
#include "core/providers/message.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace aiselkwin_core::chat::perception {

// What the tools know of the video that the turn is about.
struct PerceptionContext {
    std::filesystem::path video;
    std::optional<std::filesystem::path> ffmpeg;
    Duration duration;                                       // zero: not known
    std::shared_ptr<ffmpeg::catalog::Catalog const> catalog; // never null; perhaps empty
    bool has_video = false;
    std::uint32_t width = 0;                   // as it is shown
    bool square = true;                        // its pixels
    std::vector<std::size_t> sounds;           // the numbers of its readable tracks
    bool accepts_images = false;               // the model
    std::optional<std::string> out_of_sight{}; // why the model may not look at it
    std::optional<std::size_t> own_text{};     // the first of the video's subtitle tracks that is no pictures
};
PerceptionContext context_for_turn(ffmpeg::probe::MediaInfo const& media,
                                   std::optional<std::filesystem::path> ffmpeg,
                                   std::shared_ptr<ffmpeg::catalog::Catalog const> catalog,
                                   bool accepts_images);

// What one turn has used up; its owner starts each turn with a new one.
struct PerceptionBudget {
    std::uint64_t analyses = 0; // at most 4
    std::uint64_t images = 0;   // at most 8
};

// Moments and stretches that a measurement found, for the window to show on the video.
struct MeasuredItem {
    Duration start;
    std::optional<Duration> end; // none: a moment
    bool operator==(MeasuredItem const&) const = default;
};
struct MeasuredSpans {
    std::filesystem::path video;
    std::vector<MeasuredItem> items;
    ffmpeg::detect::AnalysisKind kind;
};

struct PerceptionAnswer {
    std::string text;
    std::vector<providers::CaptionedImage> images;
    std::optional<MeasuredSpans> spans;
};

// Shown to the user while a call runs.
struct Analyzing {
    std::string_view kind; // "silences"
};
struct Looking {
    std::uint64_t images;
};
struct ReadingTranscript {};
using PerceptionStatus = std::variant<Analyzing, Looking, ReadingTranscript>;
PerceptionStatus status_notice(providers::ToolCall const& call);

// Blocks until the answer is there: a measurement may take two minutes. It ends soon after the token asks.
PerceptionAnswer run_perception_tool(PerceptionContext const& context, providers::ToolCall const& call,
                                     PerceptionBudget& budget, CancelToken const& token);

} // namespace aiselkwin_core::chat::perception
