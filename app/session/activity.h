#pragma once

// What works did, one event for each thing worth a line in the activity log and, perhaps, a short notice.

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace AiSelkwin::session {

namespace activity {

struct Started {
    std::string work; // the command line, for ffmpeg
};
struct CommandChanged { // a measurement before the run completed it: takes the place of the line before
    std::string command;
};
struct Transcribing {
    std::string file;
    std::string language;
};
struct Created {
    std::string file; // its name
    std::chrono::steady_clock::duration took;
    bool by_command; // ffmpeg or a speech engine, which end with an exit code
};
struct Failed {
    std::string reason;
    std::vector<std::string> error_lines; // all that ffmpeg printed last
};
struct Cancelled { // by the user, while it worked
    std::string target;
};
struct Refused { // before anything ran
    std::string reason;
};
struct Undone {
    std::string report;
    std::optional<std::filesystem::path> folder; // where the files were
};

} // namespace activity

using ActivityEvent =
    std::variant<activity::Started, activity::CommandChanged, activity::Transcribing, activity::Created,
                 activity::Failed, activity::Cancelled, activity::Refused, activity::Undone>;

} // namespace AiSelkwin::session
