#pragma once

// The log file: what the program did, for the person who has to find out why it went wrong. Every line has
// reached the file when the call returns, so that the last one before a crash is there too. No failure of the
// log ever stops the program.

#include "core/base/log.h"
#include "core/platform/child.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string_view>

namespace aiselkwin_core::logging {

// Opens the log in the data folder and sends all events and panics there. Called once, first thing at start.
void init_log_file(std::string_view version);

class FileLogger {
public:
    // Null when the folder or the file cannot be made.
    static std::unique_ptr<FileLogger> open(std::filesystem::path const& folder);

    void log(log::Event const& event); // drops what only the makers of a library would want to know
    void append_bytes(std::string_view bytes);

private:
    FileLogger(std::filesystem::path folder, platform::Descriptor file);
    void start_next_file();
    void write(std::string_view bytes);

    std::filesystem::path const folder_;
    std::mutex mutex_;
    platform::Descriptor file_;
    std::uint64_t written_ = 0;
};

// "AiSelkwin.log" becomes "AiSelkwin.1.log", and so on up to 4; the oldest goes. False when the current file
// stayed.
bool rotate_logs(std::filesystem::path const& folder);

} // namespace aiselkwin_core::logging
