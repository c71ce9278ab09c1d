#pragma once

// The system prompt: everything the model is told before a turn. It says what the model sees of the user's
// video, which actions it may write, and exactly what the installed ffmpeg accepts. It is built anew for each
// turn, and English whatever the interface's language.

#include "core/ffmpeg/catalog.h"
#include "core/ffmpeg/probe.h"
#include "core/media/folder_videos.h"
#include "core/providers/message.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace aiselkwin_core::chat::prompt {

using VideoFacts = ffmpeg::probe::MediaInfo; // the loaded video's

struct PromptContext {
    std::optional<VideoFacts> video;
    std::vector<std::string> audio_tracks; // as the player shows them, in its order
    std::vector<std::string> subtitle_tracks;
    std::vector<std::string> companions;    // files of the folder that the user let the model use
    std::vector<std::string> pending;       // those that could be included
    std::vector<media::FolderVideo> videos; // of the folder, the loaded one too
    bool folder_listed = false;
    Duration position;
    std::optional<Duration> marker_start;
    std::optional<Duration> marker_end;
    std::optional<std::string> speech_model; // none: not downloaded
    std::optional<std::string> display_gpu;
    std::optional<std::vector<std::string>> hardware_encoders; // none: not probed yet
    std::string os_name;
    std::string today;                                       // "Sunday, 2027-01-03"
    std::shared_ptr<ffmpeg::catalog::Catalog const> catalog; // never null; empty when ffmpeg is not known
    bool tools_offered = false;
    bool analyze_offered = false;
    bool look_at_offered = false;
    bool read_transcript_offered = false;
};

std::string build_system_prompt(PromptContext const& context);
std::string video_facts_text(VideoFacts const& facts);

// The question that hands a captured frame to the model.
constexpr std::string_view captured_frame_text =
    "Here is the captured frame from the current video position. Look at it and answer the user's previous "
    "request about what is visible. Describe what you actually see in the image; if they asked for something "
    "to be done, go on with it.";

} // namespace aiselkwin_core::chat::prompt
