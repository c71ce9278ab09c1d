#include "core/platform/child.h"

#include "core/base/channel.h"
#include "core/base/thread.h"

#include <cerrno>
#include <climits>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <linux/close_range.h>
#include <poll.h>
#include <string>
#include <sys/eventfd.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <system_error>
#include <unistd.h>
#include <utility>

namespace aiselkwin_core::platform {

namespace {

using Started = std::expected<pid_t, SystemError>;

// Everything the child needs, prepared before it exists: between vfork and exec nothing may be allocated.
struct Prepared {
    std::vector<std::string> texts;
    std::vector<char*> arguments, environment;
    std::string folder;
    int streams[3] = {-1, -1, -1};
    bool background = false, outlives = false;
};

constexpr int nicer_in_background = 10; // than the program, which may be nice itself

// When the memory runs out, the kernel then ends a child of ours, and neither the program nor the desktop.
void offer_as_first_to_end() {
    int const file = open("/proc/self/oom_score_adj", O_WRONLY | O_CLOEXEC);
    if (file < 0) return;
    (void)!write(file, "1000", 4);
    close(file);
}

// The child until exec, or until it has reported why there is none. It shares the parent's memory.
[[noreturn]] void become(Prepared const& prepared, int report, pid_t parent) {
    auto const fail = [&] {
        int const code = errno;
        (void)!write(report, &code, sizeof code);
        _exit(127);
    };
    if (prepared.outlives) {
        if (setsid() < 0) fail();
    } else {
        if (setpgid(0, 0) != 0) fail();
        if (prctl(PR_SET_PDEATHSIG, SIGKILL) != 0) fail();
        if (getppid() != parent) _exit(127); // the program died before prctl took effect
        offer_as_first_to_end();
    }
    if (prepared.background) setpriority(PRIO_PROCESS, 0, getpriority(PRIO_PROCESS, 0) + nicer_in_background);
    for (int i = 0; i < 3; ++i)
        if (dup2(prepared.streams[i], i) < 0) fail();
    if (!prepared.folder.empty() && chdir(prepared.folder.c_str()) != 0) fail();
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC); // everything else, the report pipe too, closes on exec
    for (int s = 1; s < NSIG; ++s)
        if (s != SIGKILL && s != SIGSTOP) signal(s, SIG_DFL);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    execvpe(prepared.arguments[0], prepared.arguments.data(), prepared.environment.data());
    fail();
    _exit(127);
}

Started fork_and_exec(Prepared const& prepared) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return std::unexpected(SystemError{errno});
    Descriptor const read_end(ends[0]);
    Descriptor write_end(ends[1]);
    pid_t const parent = getpid();
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before); // no handler of ours may run in the child
    pid_t const child = vfork(); // fork would copy the tables of a large program: 25 ms instead of 0.5
    if (child == 0) become(prepared, write_end.get(), parent);
    int const fork_error = errno;
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    write_end.close();
    if (child < 0) return std::unexpected(SystemError{fork_error});
    int code = 0;
    ssize_t count = 0;
    while ((count = read(read_end.get(), &code, sizeof code)) < 0 && errno == EINTR) {
    }
    if (count == sizeof code) {
        waitpid(child, nullptr, 0);
        return std::unexpected(SystemError{code});
    }
    return child;
}

struct Order {
    Prepared const* prepared;
    Sender<Started> answer;
};

// Never ends: a child's death signal fires when the thread that started it is gone.
Sender<Order> const& spawner() {
    static auto const& orders = *new Sender<Order>([] {
        signal(SIGPIPE, SIG_IGN); // a child that ended must not end the program that writes to it
        auto [sender, receiver] = channel<Order>();
        auto const thread = start_thread("slk-spawner", [receiver = std::move(receiver)]() mutable {
            while (auto order = receiver.receive())
                order->answer.send(fork_and_exec(*order->prepared));
        });
        return thread ? sender : Sender<Order>();
    }());
    return orders;
}

void add_environment(Prepared& prepared, Command const& command) {
    for (char** variable = environ; *variable; ++variable) {
        std::string_view const text = *variable;
        if (!command.environment.contains(std::string(text.substr(0, text.find('=')))))
            prepared.texts.emplace_back(text);
    }
    for (auto const& [name, value] : command.environment)
        if (value) prepared.texts.push_back(name + "=" + *value);
}

int wait_status_to_exit_code(siginfo_t const& info) {
    return info.si_code == CLD_EXITED ? info.si_status : -info.si_status;
}

// A script that stands for the program, as distributions have them, runs the real one as its own child.
bool runs_through_another(std::filesystem::path const& program, pid_t child) {
    std::error_code error;
    auto const running = std::filesystem::read_symlink("/proc/" + std::to_string(child) + "/exe", error);
    if (error) return false;
    auto const file = std::filesystem::canonical(program, error);
    return running.filename() != (error ? program : file).filename();
}

// Waits for the end of the program, which closes the pipe without a word, and ends what it left running.
std::unique_ptr<Child> start_guard(pid_t group) {
    auto guard = start({.program = "/bin/sh",
                        .arguments = {"-c", "read -r over || kill -s KILL -- \"-$0\"", std::to_string(group)},
                        .input = Stream::Pipe,
                        .output = Stream::Null,
                        .error = Stream::Null,
                        .outlives_program = true});
    return guard ? std::make_unique<Child>(*std::move(guard)) : nullptr;
}

} // namespace

void open_missing_streams() {
    for (int const stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(stream, F_GETFD) < 0) (void)!open("/dev/null", O_RDWR); // takes the lowest free number
}

void Descriptor::close() {
    if (number_ >= 0) ::close(number_);
    number_ = -1;
}

std::string SystemError::text() const {
    return std::generic_category().message(code);
}

std::expected<Child, SystemError> start(Command const& command) {
    if (!spawner()) return std::unexpected(SystemError{EAGAIN});
    Prepared prepared;
    prepared.background = command.background;
    prepared.outlives = command.outlives_program;
    prepared.folder = command.folder.native();
    prepared.texts.push_back(command.program.native());
    for (auto const& argument : command.arguments) {
        if (argument.find('\0') != std::string::npos) return std::unexpected(SystemError{EINVAL});
        prepared.texts.push_back(argument);
    }
    std::size_t const argument_count = prepared.texts.size();
    add_environment(prepared, command);
    for (std::size_t i = 0; i < prepared.texts.size(); ++i)
        (i < argument_count ? prepared.arguments : prepared.environment).push_back(prepared.texts[i].data());
    prepared.arguments.push_back(nullptr);
    prepared.environment.push_back(nullptr);

    Descriptor const null(open("/dev/null", O_RDWR | O_CLOEXEC));
    if (!null) return std::unexpected(SystemError{errno});
    Descriptor ours[3], theirs[3];
    Stream const wanted[3] = {command.input, command.output, command.error};
    for (int i = 0; i < 3; ++i) {
        prepared.streams[i] = wanted[i] == Stream::Inherit ? i : null.get();
        if (wanted[i] != Stream::Pipe) continue;
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) return std::unexpected(SystemError{errno});
        ours[i] = Descriptor(ends[i == 0 ? 1 : 0]);
        theirs[i] = Descriptor(ends[i == 0 ? 0 : 1]);
        prepared.streams[i] = theirs[i].get();
    }

    auto [answer, started] = channel<Started>();
    spawner().send({&prepared, std::move(answer)});
    auto const id = started.receive().value_or(std::unexpected(SystemError{EAGAIN}));
    if (!id) return std::unexpected(id.error());
    Child child(*id, command.outlives_program);
    child.ended_ = Descriptor(static_cast<int>(syscall(SYS_pidfd_open, *id, 0)));
    child.input = std::move(ours[0]);
    child.output = std::move(ours[1]);
    child.error = std::move(ours[2]);
    if (!command.outlives_program && runs_through_another(command.program, *id))
        child.guard_ = start_guard(*id);
    return child;
}

Child::Child(Child&& other) noexcept
    : input(std::move(other.input)), output(std::move(other.output)), error(std::move(other.error)),
      id_(std::exchange(other.id_, 0)), outlives_(other.outlives_), ended_(std::move(other.ended_)),
      ending_(other.ending_), guard_(std::move(other.guard_)) {}

Child& Child::operator=(Child&& other) noexcept {
    std::swap(input, other.input);
    std::swap(output, other.output);
    std::swap(error, other.error);
    std::swap(id_, other.id_);
    std::swap(outlives_, other.outlives_);
    std::swap(ended_, other.ended_);
    std::swap(ending_, other.ending_);
    std::swap(guard_, other.guard_);
    return *this;
}

Child::~Child() {
    if (id_ != 0 && !ending_ && !outlives_) end_and_reap();
}

std::optional<Ending> Child::try_wait() {
    if (ending_) return ending_;
    siginfo_t info{};
    int result = 0;
    while ((result = waitid(P_PID, static_cast<id_t>(id_), &info, WEXITED | WNOHANG)) != 0 &&
           errno == EINTR) {
    }
    if (result != 0)
        ending_ = Ending{.exit_code = -SIGKILL}; // not ours to wait for any more: it is over all the same
    else if (info.si_pid != 0)
        ending_ = Ending{.exit_code = wait_status_to_exit_code(info)};
    if (ending_ && guard_) std::exchange(guard_, nullptr)->end_and_reap();
    return ending_;
}

std::optional<Ending> Child::wait_until(std::chrono::steady_clock::time_point deadline,
                                        CancelToken const& token) {
    Descriptor const cancelled(token.stop_possible() ? eventfd(0, EFD_CLOEXEC) : -1);
    std::stop_callback const on_cancel(token, [&] { (void)!eventfd_write(cancelled.get(), 1); });
    for (;;) {
        if (auto const ending = try_wait()) return ending;
        throw_if_cancelled(token);
        auto const now = std::chrono::steady_clock::now();
        if (now >= deadline) return std::nullopt;
        auto const left = std::chrono::ceil<std::chrono::milliseconds>(deadline - now).count();
        pollfd waits[2] = {{ended_.get(), POLLIN, 0}, {cancelled.get(), POLLIN, 0}};
        int const longest = ended_ ? INT_MAX : 10; // without a pidfd there is only asking again
        poll(waits, 2, static_cast<int>(std::min<std::int64_t>(left, longest)));
    }
}

Ending Child::wait() {
    return *wait_until(std::chrono::steady_clock::time_point::max());
}

void Child::end_group() {
    // The group outlives its leader when grandchildren run on; its id is free again only after the leader was
    // reaped.
    if (id_ != 0 && !ending_) kill(static_cast<pid_t>(-id_), SIGKILL);
}

void Child::end_and_reap() {
    end_group();
    input.close();
    wait();
}

bool is_running(int process) {
    return process > 0 && (kill(process, 0) == 0 || errno != ESRCH);
}

std::expected<std::size_t, SystemError> read_some(Descriptor const& from, std::span<std::byte> into) {
    for (;;) {
        ssize_t const count = read(from.get(), into.data(), into.size());
        if (count >= 0) return static_cast<std::size_t>(count);
        if (errno != EINTR) return std::unexpected(SystemError{errno});
    }
}

std::expected<void, SystemError> write_all(Descriptor const& to, std::span<std::byte const> bytes) {
    while (!bytes.empty()) {
        ssize_t const count = write(to.get(), bytes.data(), bytes.size());
        if (count < 0 && errno != EINTR) return std::unexpected(SystemError{errno});
        if (count > 0) bytes = bytes.subspan(static_cast<std::size_t>(count));
    }
    return {};
}

} // namespace aiselkwin_core::platform
