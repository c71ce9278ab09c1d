/*
 * Gives the program a chance to save when a signal or a lost display ends it. For signals, tell()
 * writes to an eventfd on which a thread blocks, and that thread does what a handler may not: it
 * logs and calls close. For the display, LostDisplay keeps its function in save_at_exit, and
 * leave() calls it if the program exits while the object lives.
 */
#include "app/platform/ending.h"

#include "core/base/log.h"
#include "core/base/thread.h"

#include <cerrno>
#include <csignal>
#include <cstdint>
#include <cstdlib>
#include <sys/eventfd.h>
#include <unistd.h>
#include <utility>

namespace AiSelkwin::platform::ending {

namespace {

constexpr aiselkwin_core::log::Logger logger{"AiSelkwin::platform::ending"};

int signalled = -1; // a counter of the system's: almost nothing else may be touched in a signal's handler

void tell(int signal) {
    // write may change errno, and the interrupted code may be about to read its own.
    int const before = errno;
    auto const number = static_cast<std::uint64_t>(signal);
    [[maybe_unused]] auto const written = write(signalled, &number, sizeof number);
    errno = before;
}

std::function<void()> save_at_exit;

void leave() {
    if (!save_at_exit) return;
    logger.warn("the display is gone: the program ends");
    std::exchange(save_at_exit, nullptr)();
    std::_Exit(1); // other threads still run, and they use what an ordinary exit would destroy
}

} // namespace

void on_signal(aiselkwin_core::Wake close) {
    signalled = eventfd(0, EFD_CLOEXEC);
    if (signalled < 0) return;
    auto const thread = aiselkwin_core::start_thread("slk-ending", [close = std::move(close)] {
        std::uint64_t number = 0;
        while (read(signalled, &number, sizeof number) < 0)
            if (errno != EINTR) return;
        logger.info("signal {}: the window closes", number);
        close();
    });
    // Without a reader no handler is set: a signal would then be swallowed, while the default
    // action still ends the program.
    if (!thread) return;
    for (int const signal : {SIGTERM, SIGINT, SIGHUP}) {
        struct sigaction before {};
        sigaction(signal, nullptr, &before);
        if (before.sa_handler == SIG_IGN) continue; // nohup, or a shell's background job
        struct sigaction action {};
        action.sa_handler = tell;
        // The first signal restores the default action, so the same signal again ends the program
        // even if close hangs.
        action.sa_flags = static_cast<int>(SA_RESETHAND) | SA_RESTART;
        sigaction(signal, &action, nullptr);
    }
}

LostDisplay::LostDisplay(std::function<void()> save) {
    save_at_exit = std::move(save);
    // Registered once, however many objects are made: a later one only replaces the function.
    static int const registered = std::atexit(leave);
    static_cast<void>(registered);
}

LostDisplay::~LostDisplay() {
    save_at_exit = nullptr;
}

} // namespace AiSelkwin::platform::ending
