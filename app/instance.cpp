/*
 * Lets the first copy of the program on a data folder receive commands from later ones. It takes a
 * file lock, opens a loopback listener, writes the port and a fresh token into the folder, and
 * serves connections one after another on a thread. A sender reads that file, connects and writes
 * one line, which the thread checks and passes on through a channel. The lock alone decides who is
 * first, so a failure to listen does not give it up. On shutdown the stop flag must be set before
 * the listener is stopped, because the thread looks at it after each accept.
 */
#include "app/instance.h"

#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/files.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <sys/random.h>
#include <utility>

namespace AiSelkwin::instance {

namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr core::log::Logger logger{"AiSelkwin::instance"};

constexpr auto longest_message_time = 1s;
// Token, spaces, command word and line feed take 42 bytes of an openhex message. That leaves 16342
// digits, a path of 8171 bytes, about twice Linux's PATH_MAX of 4096.
constexpr std::size_t longest_message = 16384;
constexpr auto connect_time = 1s;
constexpr auto longest_shutdown = 500ms;
constexpr std::size_t token_digits = 32;

InstanceError error_of(platform::SystemError const& error) {
    return {.text = error.text()};
}

std::expected<std::string, InstanceError> new_token() {
    std::array<std::uint64_t, 2> random{};
    // A short read counts as a failure too, since part of the token would then stay zero.
    if (getrandom(random.data(), sizeof random, 0) != ssize_t(sizeof random))
        return std::unexpected(error_of({errno}));
    // The padding keeps each half at 16 digits even for a small number: 10 becomes
    // 000000000000000a. read_address() refuses a token of another length.
    return fmt::format("{:016x}{:016x}", random[0], random[1]);
}

// The time it takes does not tell where the first difference lies.
bool same_token(std::string_view a, std::string_view b) {
    // Only the length can end the comparison early, and it is the same for each token that
    // new_token() makes.
    if (a.size() != b.size()) return false;
    unsigned difference = 0;
    for (std::size_t i = 0; i < a.size(); ++i)
        difference |= static_cast<unsigned>(a[i] ^ b[i]);
    return difference == 0;
}

// Takes two digits for each byte, so 2f61 gives "/a". Empty input, an odd count or a pair that
// does not parse gives nothing at all, not a partial result.
std::optional<std::string> from_hexadecimal(std::string_view digits) {
    if (digits.empty() || digits.size() % 2 != 0) return std::nullopt;
    std::string bytes;
    for (std::size_t i = 0; i < digits.size(); i += 2) {
        auto const byte = core::numbers::parse<unsigned char>(digits.substr(i, 2), 16);
        if (!byte) return std::nullopt;
        bytes += static_cast<char>(*byte);
    }
    return bytes;
}

std::optional<InstanceCommand> open_command(std::string_view path) {
    // A relative path would be looked up from the running copy's working directory, not the
    // sender's. A null byte would cut the path short in system calls.
    bool const names_a_file = path.starts_with('/') && !path.contains('\0');
    return names_a_file ? std::optional<InstanceCommand>(Open{path}) : std::nullopt;
}

// None when the message is late, cut or too long.
std::optional<std::string> read_message(platform::Connection connection) {
    // One deadline holds for the whole message, so a sender that trickles single bytes cannot keep
    // the thread from the next connection for long.
    auto const deadline = Clock::now() + longest_message_time;
    std::string message;
    std::array<char, 1024> piece;
    for (;;) {
        auto const count = connection.read_some(piece, deadline);
        if (!count) return std::nullopt;
        if (*count == 0) return message;
        message.append(piece.data(), *count);
        if (message.size() > longest_message) return std::nullopt;
        // One connection carries one command: whatever follows the first line feed is dropped.
        if (auto const end = message.find('\n'); end != std::string::npos) return message.substr(0, end + 1);
    }
}

void serve(platform::Listener const& listener, std::atomic<bool> const& stop, std::string const& token,
           core::Sender<InstanceCommand> const& commands) {
    // Only the first refused message is logged, so that a stream of them does not fill the log.
    bool warned = false;
    for (;;) {
        auto connection = listener.accept();
        // Looked at before the connection, since an accept that was stopped may come back without
        // one.
        if (stop) return;
        if (!connection) {
            // A failing accept can fail again at once, and the pause keeps the loop from spinning.
            core::sleep_for(100ms, {});
            continue;
        }
        auto const message = read_message(std::move(*connection));
        if (auto command = message ? parse_message(*message, token) : std::nullopt)
            commands.send(std::move(*command));
        else if (!std::exchange(warned, true))
            logger.warn("an unknown, oversized, late or unauthenticated instance message was ignored");
    }
}

struct Address {
    std::uint16_t port;
    std::string token;
};

std::expected<Address, InstanceError> read_address(fs::path const& data_folder) {
    auto const content = core::files::read_file(data_folder / "instance.port");
    if (!content) return std::unexpected(InstanceError{.text = content.error().text()});
    std::string_view const text = core::text::trim(*content);
    // Splits at the first white space. Without any, the token comes out empty and is refused by
    // its length below.
    auto const space = std::ranges::find_if(
        text, [](char c) { return core::text::is_space(static_cast<unsigned char>(c)); });
    std::string_view port(text.begin(), space);
    std::string_view const token = core::text::trim({space, text.end()});
    if (port.starts_with('+')) port.remove_prefix(1);
    auto const number = core::numbers::parse<std::uint16_t>(port);
    if (!number || *number == 0 || token.size() != token_digits || !from_hexadecimal(token))
        return std::unexpected(InstanceError{.text = "unreadable instance.port"});
    return Address{.port = *number, .token = std::string(token)};
}

} // namespace

std::expected<InstanceLock, LockFailure> acquire_lock(fs::path const& data_folder) {
    std::error_code error;
    fs::create_directories(data_folder, error);
    if (error) return std::unexpected(InstanceError{.text = error.message()});
    auto lock = core::platform::FileLock::take(data_folder / "instance.lock");
    if (lock) return InstanceLock{.data_folder = data_folder, .lock = std::move(*lock)};
    // This code means that someone else holds the lock. Other codes are real failures and must not
    // pass for a running copy.
    if (lock.error().code == EAGAIN) return std::unexpected(AnotherCopyRuns{});
    return std::unexpected(error_of(lock.error()));
}

core::platform::FileLock::Probe lock_is_held(fs::path const& data_folder) {
    return core::platform::FileLock::probe(data_folder / "instance.lock");
}

InstanceGuard::InstanceGuard(InstanceLock lock, core::Wake wake) : lock_(std::move(lock)) {
    if (auto const started = listen(std::move(wake)); !started) {
        // The listener may have opened before a later step failed. Dropping it leaves
        // stop_listening() nothing to do.
        listener_ = nullptr;
        error = started.error();
    }
}

// The order matters: the port is known only once the listener is open, and the receiver is in
// place before the thread can send into it.
std::expected<void, InstanceError> InstanceGuard::listen(core::Wake wake) {
    auto listener = platform::Listener::open();
    if (!listener) return std::unexpected(error_of(listener.error()));
    listener_ = std::make_shared<platform::Listener const>(std::move(*listener));
    auto token = TRY(new_token());
    // Only the user can read what write_atomic writes: whoever knows the token can make this copy open files.
    auto const written = core::files::write_atomic(lock_.data_folder / "instance.port",
                                                   fmt::format("{} {}\n", listener_->port(), token));
    if (!written) return std::unexpected(InstanceError{.text = written.error().text()});
    auto [sender, receiver] = core::channel<InstanceCommand>(std::move(wake));
    commands = std::move(receiver);
    // The thread shares the listener and the stop flag and owns its token and sender. It touches
    // nothing of the guard, so it can outlive it when the join runs out of time.
    auto thread = core::start_thread(
        "slk-instance", [listener = listener_, stop = stop_, token = std::move(token),
                         sender = std::move(sender)] { serve(*listener, *stop, token, sender); });
    if (!thread) return std::unexpected(InstanceError{.text = thread.error().detail});
    thread_ = *thread;
    return {};
}

InstanceGuard::~InstanceGuard() {
    stop_listening();
}

void InstanceGuard::stop_listening() {
    // Taking the pointer out makes a second call, such as the destructor's, do nothing.
    auto const listener = std::exchange(listener_, nullptr);
    if (!listener) return;
    *stop_ = true;
    listener->stop();
    std::error_code ignored;
    fs::remove(lock_.data_folder / "instance.port", ignored);
    // Reading a message may take 1 s, longer than the 500 ms waited here, so a thread in the
    // middle of one can be left behind.
    if (!thread_.join_for(longest_shutdown))
        logger.warn("instance thread still running after {}ms, left behind", longest_shutdown.count());
}

std::string encode_command(InstanceCommand const& command) {
    return core::match(
        command, [](Show) -> std::string { return "show\n"; }, [](Quit) -> std::string { return "quit\n"; },
        [](Open const& open) {
            std::string text = "openhex ";
            // "/a" becomes "openhex 2f61". The cast matters where char is signed, as a byte like
            // 0xc3 would be negative there.
            for (char const c : open.video.native())
                text += fmt::format("{:02x}", static_cast<unsigned char>(c));
            return text + '\n';
        });
}

std::optional<InstanceCommand> parse_message(std::string_view message, std::string_view token) {
    auto const parts = core::text::split_once(message, " ");
    // The token is checked before the command is looked at. The UTF-8 test sees the hexadecimal
    // digits, not the bytes they stand for, so other paths still get through.
    if (!parts || !same_token(parts->first, token) || !core::text::is_valid_utf8(parts->second))
        return std::nullopt;
    std::string_view text = parts->second;
    if (text.ends_with('\n')) text.remove_suffix(1);
    if (text == "show") return Show{};
    if (text == "quit") return Quit{};
    if (text.starts_with("openhex ")) {
        auto const path = from_hexadecimal(text.substr(8));
        return path ? open_command(*path) : std::nullopt;
    }
    // A plain path is accepted as well, though encode_command() writes the hexadecimal form. It
    // has to be UTF-8, unlike the other.
    return text.starts_with("open ") ? open_command(text.substr(5)) : std::nullopt;
}

// Success means that the message was written, not that it was accepted: no answer is read.
std::expected<void, InstanceError> send_to_running(fs::path const& data_folder,
                                                   InstanceCommand const& command) {
    auto const address = TRY(read_address(data_folder));
    auto connection = platform::connect_loopback(address.port, connect_time);
    if (!connection) return std::unexpected(error_of(connection.error()));
    if (auto const sent = connection->write_all(address.token + ' ' + encode_command(command)); !sent)
        return std::unexpected(error_of(sent.error()));
    if (auto const finished = connection->finish_writing(); !finished)
        return std::unexpected(error_of(finished.error()));
    return {};
}

} // namespace AiSelkwin::instance
