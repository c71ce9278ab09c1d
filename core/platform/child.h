#pragma once

// Starting and ending child processes. Every child is a process group of its own and dies with the program,
// however the program dies, unless it was asked to outlive it. All children are started by one permanent
// thread, because Linux ends a child with the thread that started it. Linux ends no grandchildren: a program that
// turns out to be a script gets a guard, which ends the whole group when the program dies.

#include "core/base/cancel.h"

#include <chrono>
#include <cstdint>
#include <expected>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace aiselkwin_core::platform {

// A file descriptor with one owner.
class Descriptor {
public:
    Descriptor() = default;
    explicit Descriptor(int number) : number_(number) {}
    Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(number_, other.number_);
        return *this;
    }
    ~Descriptor() { close(); }
    void close();
    [[nodiscard]] int get() const { return number_; }
    explicit operator bool() const { return number_ >= 0; }

private:
    int number_ = -1;
};

struct SystemError {
    int code = 0;
    [[nodiscard]] std::string text() const; // "No such file or directory"
};

enum class Stream { Null, Inherit, Pipe };

struct Command {
    std::filesystem::path program; // a bare name is looked up in PATH
    std::vector<std::string> arguments;
    std::map<std::string, std::optional<std::string>> environment; // changes; none removes a variable
    std::filesystem::path folder;                                  // empty: the program's own
    Stream input = Stream::Null;
    Stream output = Stream::Inherit;
    Stream error = Stream::Inherit;
    bool background = false;       // runs below normal priority
    bool outlives_program = false; // in a session of its own, not ended with the program
};

// A program can be started without standard streams. The next files that it opens would then bear their numbers,
// and children would write into them: call this before anything is opened.
void open_missing_streams();

// How a child ended.
struct Ending {
    int exit_code = 0; // minus the signal's number when a signal ended it
    [[nodiscard]] bool success() const { return exit_code == 0; }
    [[nodiscard]] std::optional<int> signal() const {
        return exit_code < 0 ? std::optional(-exit_code) : std::nullopt;
    }
};

// Destroying a child that was not waited for ends it, unless it outlives the program.
class Child {
public:
    Child(Child&& other) noexcept;
    Child& operator=(Child&& other) noexcept;
    ~Child();

    [[nodiscard]] std::int64_t id() const { return id_; }
    Descriptor input, output, error; // the program's ends of the pipes that were asked for

    [[nodiscard]] std::optional<Ending> try_wait(); // none: still running
    [[nodiscard]] std::optional<Ending> wait_until(std::chrono::steady_clock::time_point deadline,
                                                   CancelToken const& token = {}); // none: still running
    Ending wait();
    void end_group(); // SIGKILL to the child and all that it started; harmless when it has ended
    void end_and_reap();

private:
    friend std::expected<Child, SystemError> start(Command const&);
    explicit Child(std::int64_t id, bool outlives) : id_(id), outlives_(outlives) {}
    std::int64_t id_ = 0;
    bool outlives_ = false;
    Descriptor ended_; // a pidfd: readable once the child is over
    std::optional<Ending> ending_;
    std::unique_ptr<Child> guard_;
};

[[nodiscard]] std::expected<Child, SystemError> start(Command const& command);

bool is_running(int process); // any process of the system; files left behind often name theirs

// Pipes between the program and its children. A broken pipe is an error, never a signal.
[[nodiscard]] std::expected<std::size_t, SystemError> read_some(Descriptor const& from,
                                                                std::span<std::byte> into); // 0: the end
[[nodiscard]] std::expected<void, SystemError> write_all(Descriptor const& to,
                                                         std::span<std::byte const> bytes);

} // namespace aiselkwin_core::platform
