/*
 * Writes events and panics to a log file and starts a new one when a line would take the current
 * one past its limit. init_log_file opens the file, keeps the logger in a global, and then
 * connects the panic sink, the terminate handler and the event sink to it. The global itself has
 * no lock, so this has to happen before other threads use it. Inside FileLogger one mutex covers
 * both writing and changing files.
 */
#include "core/logging.h"

#include "core/base/local_time.h"
#include "core/base/text.h"
#include "core/paths.h"

#include <array>
#include <cstdlib>
#include <exception>
#include <execinfo.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <pthread.h>
#include <unistd.h>

namespace aiselkwin_core::logging {

namespace {

namespace fs = std::filesystem;

// 5 MiB, so with the four older files the logs take about 25 MiB.
constexpr std::uint64_t size_limit = 5 * 1024 * 1024;
constexpr int older_files = 4;

#if defined(__linux__)
constexpr char const* system_name = "linux";
#elif defined(__APPLE__)
constexpr char const* system_name = "macos";
#else
constexpr char const* system_name = "unknown";
#endif
#if defined(__x86_64__)
constexpr char const* architecture = "x86_64";
#elif defined(__aarch64__)
constexpr char const* architecture = "aarch64";
#else
constexpr char const* architecture = "unknown";
#endif

// Set once and never destroyed: other threads log until the process is gone.
FileLogger* the_log = nullptr;
std::terminate_handler previous_terminate = nullptr;

fs::path file_path(fs::path const& folder, int number) {
    return folder / (number == 0 ? "AiSelkwin.log" : fmt::format("AiSelkwin.{}.log", number));
}

platform::Descriptor open_log(fs::path const& folder, int flags) {
    // O_APPEND puts each write at the end of the file, O_CLOEXEC keeps the descriptor out of
    // programs started later, and 0600 leaves the log to its owner. The extra flags are 0 for
    // going on with a file and O_TRUNC after a rotation.
    return platform::Descriptor(
        open(file_path(folder, 0).c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | flags, 0600));
}

std::string now() {
    auto const time = std::chrono::system_clock::now();
    // The whole milliseconds since the epoch, of which the last three digits are shown:
    // 1700000000007 ends in ".007".
    auto const milliseconds = std::chrono::floor<std::chrono::milliseconds>(time.time_since_epoch()).count();
    return fmt::format("{}.{:03}", local_time(time, "%Y-%m-%d %H:%M:%S"), milliseconds % 1000);
}

bool target_enabled(log::Level level, std::string_view target) {
    // "aiselkwin_core::legacy" gives "aiselkwin_core" and is logged up to Debug; other libraries
    // stop at Info. A target without "::" is compared whole, because find then gives npos.
    auto const library = target.substr(0, target.find("::"));
    bool const ours = library == "AiSelkwin" || library == "aiselkwin_core";
    return level <= (ours ? log::Level::Debug : log::Level::Info);
}

std::string_view name_of(log::Level level) {
    switch (level) {
    case log::Level::Error:
        return "ERROR";
    case log::Level::Warn:
        return "WARN";
    case log::Level::Info:
        return "INFO";
    case log::Level::Debug:
        return "DEBUG";
    case log::Level::Trace:
        break;
    }
    return "TRACE";
}

// Goes through append_bytes, past the level filter and the size check, so a panic does not start a
// new file.
void write_panic(std::string_view thread, std::string_view message, std::string_view stack) {
    the_log->append_bytes(fmt::format("{} PANIC thread '{}': {}\n{}", now(),
                                      thread.empty() ? "<unnamed>" : thread, message, stack));
}

std::string stack_trace() {
    std::array<void*, 64> frames;
    int const count = backtrace(frames.data(), static_cast<int>(frames.size()));
    // The names come in one allocated block, so a single free is enough. On failure it is null and
    // the trace stays empty.
    char** const names = backtrace_symbols(frames.data(), count);
    std::string text;
    for (int i = 0; names && i < count; ++i)
        text += fmt::format("  {}\n", names[i]);
    std::free(names);
    return text;
}

std::string text_of_current_exception() {
    try {
        // Throwing it again is the way to reach its text. Without a current exception, as after a
        // plain call of std::terminate, the last line answers.
        if (auto const exception = std::current_exception()) std::rethrow_exception(exception);
    } catch (std::exception const& error) {
        return error.what();
    } catch (...) {
        return "an exception without a text";
    }
    return "the program gave up";
}

// Exceptions that end a thread of ours arrive as panics. This is for the main thread and for broken promises
// (noexcept), where the stack still stands.
[[noreturn]] void log_and_terminate() {
    // 16 bytes hold the longest thread name on Linux with its closing zero. Filled with zeros, it
    // reads as empty if no name is given, and write_panic then shows "<unnamed>".
    std::array<char, 16> name{};
    pthread_getname_np(pthread_self(), name.data(), name.size());
    write_panic(getpid() == gettid() ? "main" : name.data(), text_of_current_exception(), stack_trace());
    // A terminate handler must not return, so abort follows in case there was none before or it
    // comes back.
    if (previous_terminate) previous_terminate();
    std::abort();
}

} // namespace

bool rotate_logs(fs::path const& folder) {
    std::error_code error;
    // From the oldest down: 3 to 4, 2 to 3, 1 to 2, then the current file to 1. The other way
    // round, each move would overwrite the next file. A gap among the older files does no harm,
    // because each rename sets the error anew.
    for (int number = older_files; number > 0; --number)
        fs::rename(file_path(folder, number - 1), file_path(folder, number), error);
    return !error; // the last one moved was the current file
}

FileLogger::FileLogger(fs::path folder, platform::Descriptor file)
    : folder_(std::move(folder)), file_(std::move(file)) {
    // The file is continued and not emptied, so what it already holds counts towards the limit.
    std::error_code error;
    auto const size = fs::file_size(file_path(folder_, 0), error);
    if (!error) written_ = size;
}

std::unique_ptr<FileLogger> FileLogger::open(fs::path const& folder) {
    std::error_code error;
    fs::create_directories(folder, error);
    if (error) return nullptr;
    // A file that is full from an earlier run is moved aside before it is opened. If that fails,
    // it is simply continued.
    auto const size = fs::file_size(file_path(folder, 0), error);
    if (!error && size >= size_limit) rotate_logs(folder);
    auto file = open_log(folder, 0);
    if (!file) return nullptr;
    return std::unique_ptr<FileLogger>(new FileLogger(folder, std::move(file)));
}

void FileLogger::log(log::Event const& event) {
    if (!target_enabled(event.level, event.target)) return;
    // Made before the lock is taken, so that other threads wait only for the writing. Two lines
    // may therefore stand in another order than their times.
    auto const line =
        fmt::format("{} {:<5} [{}] {}\n", now(), name_of(event.level), event.target, event.message);
    std::lock_guard const lock(mutex_);
    if (written_ + line.size() > size_limit) start_next_file();
    write(line);
}

void FileLogger::append_bytes(std::string_view bytes) {
    std::lock_guard const lock(mutex_);
    write(bytes);
}

// Where the old file cannot be moved aside, it goes on growing, and the next try comes as much later.
void FileLogger::start_next_file() {
    written_ = 0;
    if (!rotate_logs(folder_)) return;
    // If the new file cannot be opened, the old descriptor stays, and logging goes on in what is
    // now "AiSelkwin.1.log".
    if (auto next = open_log(folder_, O_TRUNC)) file_ = std::move(next);
}

void FileLogger::write(std::string_view bytes) {
    // Only what was written counts; a failed write is dropped without a word, as there is no other
    // place to report it.
    if (platform::write_all(file_, std::as_bytes(std::span(bytes)))) written_ += bytes.size();
}

void init_log_file(std::string_view version) {
    if (the_log) return;
    auto const data = paths::data_folder();
    auto logger = data ? FileLogger::open(*data / "logs") : nullptr;
    if (!logger) return;
    // Set before the sinks and the handler below, which use the pointer without testing it.
    the_log = logger.release();
    the_log->append_bytes(fmt::format("{} ==== AiSelkwin {} started on {}/{}, pid {}\n", now(), version,
                                      system_name, architecture, getpid()));
    log::set_panic_sink([](log::Panic const& panic) { write_panic(panic.thread, panic.message, ""); });
    previous_terminate = std::set_terminate(log_and_terminate);
    // Debug is the finest level let through here; target_enabled then holds other libraries to
    // Info.
    log::set_sink([](log::Event const& event) { the_log->log(event); }, log::Level::Debug);
}

} // namespace aiselkwin_core::logging
