#pragma once

// Finds out about a file on a thread of its own, so that the window goes on while ffmpeg is looked for, the
// file is probed and its folder is listed.

#include "core/base/channel.h"
#include "core/base/thread.h"
#include "core/ffmpeg/locate.h"
#include "core/ffmpeg/probe.h"
#include "core/media/extensions/companions.h"

#include <expected>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace AiSelkwin::ui::opening {

struct Opened {
    aiselkwin_core::ffmpeg::probe::PlayerProbe probe;
    aiselkwin_core::ffmpeg::locate::FfmpegLocation ffmpeg;
    aiselkwin_core::media::extensions::FolderScan beside; // what else is in the video's folder
    std::vector<std::filesystem::path> subtitle_files;    // those that go with it
};
struct NoFfmpeg {};
struct Unreadable {
    std::string notice;
};
using Answer = std::variant<Opened, NoFfmpeg, Unreadable>;

struct Question {
    std::filesystem::path video;
    std::optional<aiselkwin_core::ffmpeg::locate::FfmpegLocation> ffmpeg; // looked for when it is not known
    std::optional<std::filesystem::path> ffmpeg_folder;                   // the settings'
};
[[nodiscard]] std::expected<aiselkwin_core::Receiver<Answer>, aiselkwin_core::ThreadError>
start(Question question, aiselkwin_core::Wake wake);

// Logs the detail and gives the words for people.
std::string unreadable_notice(std::string_view detail);

} // namespace AiSelkwin::ui::opening
