#pragma once

// The log calls, for every level. Where the lines go is one process-wide sink, set once by whoever owns the
// log file; before that, and in tests that set none, they are dropped.

#include <fmt/format.h>
#include <functional>
#include <string_view>

namespace aiselkwin_core::log {

enum class Level { Error, Warn, Info, Debug, Trace };

struct Event {
    Level level;
    std::string_view target; // the module path of the file that speaks
    std::string_view message;
};

// Called from any thread, also from two at once. The sink lives until the process ends.
using Sink = std::function<void(Event const&)>;

// Later events are neither formatted nor delivered when they lie below `most_detailed`.
void set_sink(Sink sink, Level most_detailed);
[[nodiscard]] bool wanted(Level level);
void write(Level level, std::string_view target, std::string_view message);

// An exception that nobody caught, by the thread that it ended. Without a sink of its own it becomes an error
// event.
struct Panic {
    std::string_view thread;
    std::string_view message;
};
using PanicSink = std::function<void(Panic const&)>;
void set_panic_sink(PanicSink sink);
void panic(Panic const& panic);

// A file's voice: `constexpr log::Logger logger{"aiselkwin_core::process"};` and then
// `logger.warn("child {} left out: {}", id, reason)`.
class Logger {
public:
    constexpr explicit Logger(std::string_view target) : target_(target) {}

    template <class... Args> void error(fmt::format_string<Args...> text, Args&&... args) const {
        speak(Level::Error, text, args...);
    }
    template <class... Args> void warn(fmt::format_string<Args...> text, Args&&... args) const {
        speak(Level::Warn, text, args...);
    }
    template <class... Args> void info(fmt::format_string<Args...> text, Args&&... args) const {
        speak(Level::Info, text, args...);
    }
    template <class... Args> void debug(fmt::format_string<Args...> text, Args&&... args) const {
        speak(Level::Debug, text, args...);
    }
    template <class... Args> void trace(fmt::format_string<Args...> text, Args&&... args) const {
        speak(Level::Trace, text, args...);
    }

private:
    template <class... Args> void speak(Level level, fmt::string_view text, Args&... args) const {
        if (wanted(level)) write(level, target_, fmt::vformat(text, fmt::make_format_args(args...)));
    }
    std::string_view target_;
};

} // namespace aiselkwin_core::log
