#pragma once

// The desktop's own dialogs for choosing files and folders. They belong to the window's thread but never
// block it: the answer comes through a channel.

#include "core/base/channel.h"

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace AiSelkwin::platform::dialogs {

using Choice = std::optional<std::filesystem::path>; // none: closed without choosing

struct FileFilter {
    std::string name;
    std::vector<std::string> extensions; // without their dots
};

struct Question {
    std::string title;
    std::optional<FileFilter> filter; // none: a folder is asked for
    std::optional<std::filesystem::path> start;
};

// Closing the receiver does not close the dialog.
aiselkwin_core::Receiver<Choice> ask(Question const& question, aiselkwin_core::Wake wake);

} // namespace AiSelkwin::platform::dialogs
