/*
 * Downloads the installer script, compares its SHA-256 with the published list, writes it to a
 * private folder and runs it with a shell. The script stays in memory until its sum matches, so
 * nothing unverified reaches the disk. Cancelling is possible up to the moment the shared phase
 * moves to the installer's start; from then on the script runs to its end or its time limit. The
 * script's own output, kept in a file, tells a lack of administrator rights from other failures.
 */
#include "core/providers/ollama_setup/install.h"

#include "core/addresses.h"
#include "core/base/log.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/files.h"
#include "core/net/client.h"
#include "core/platform/files.h"
#include "core/providers/ollama_setup/private_folder.h"
#include "core/sha256.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <fmt/format.h>

namespace aiselkwin_core::providers::ollama_setup {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using net::client::ClientError;

namespace {

constexpr log::Logger logger{"aiselkwin_core::providers::ollama_setup"};
constexpr std::string_view script_name = "install.sh";
// Both answers are collected in memory, so their size is bounded: 64 KiB for the list, 4 MiB for
// the script.
constexpr net::client::ClientConfig for_list = {
    .max_answer_bytes = 65536, .connect_timeout = 20s, .overall_timeout = 60s};
constexpr net::client::ClientConfig for_script = {
    .max_answer_bytes = 4 * 1024 * 1024, .connect_timeout = 20s, .overall_timeout = 120s};

using Sink = std::function<void(std::string_view piece, std::optional<std::uint64_t> total)>;

std::expected<void, ClientError> fetch(std::string_view address, net::client::ClientConfig const& config,
                                       InstallPlan const& plan, Sink const& sink, CancelToken const& token) {
    auto url = net::Url::parse(address);
    if (!url) return std::unexpected(net::client::InvalidUrl{url.error().text});
    // Built for each download, because the limits and the hosts that a redirect may lead to belong
    // to the client.
    auto const client = TRY(net::client::build_client(config, plan.redirect_hosts));
    auto answer = TRY(client.send({.url = *std::move(url)}, token));
    auto const total = answer.declared_length();
    // Hands the body on in pieces as they arrive. The total is empty when the server declares no
    // length, so a sink must not count on it.
    auto const take = [&](std::string_view piece) {
        sink(piece, total);
        return net::client::Reading::GoOn;
    };
    return net::client::read_answer(answer, std::nullopt, take, token);
}

std::expected<std::string, OllamaJobError> fetch_published_checksum(InstallPlan const& plan,
                                                                    CancelToken const& token) {
    std::string list;
    auto const fetched = fetch(
        plan.checksum_list_address, for_list, plan, [&](std::string_view piece, auto) { list += piece; },
        token);
    // A failed download and a list without a usable sum end in the same error type; the reason
    // tells them apart.
    auto sum = fetched ? find_sum_in_list(list, script_name) : std::nullopt;
    if (sum) return *std::move(sum);
    auto reason = fetched ? fmt::format("the list gives no SHA-256 for {}", script_name)
                          : net::client::text_of(fetched.error());
    logger.warn("ollama: the published checksum of {} could not be read ({})", script_name, reason);
    return std::unexpected(ChecksumUnreadable{std::move(reason)});
}

std::expected<std::string, OllamaJobError> fetch_script(InstallPlan const& plan, StatusSink const& report,
                                                        CancelToken const& token) {
    std::string script;
    auto const take = [&](std::string_view piece, std::optional<std::uint64_t> total) {
        script += piece;
        // Reports the running total, not the piece: pieces of 1000 and 500 bytes give 1000 and
        // then 1500.
        report(Downloading{.received = script.size(), .total = total});
    };
    auto const fetched = fetch(plan.script_address, for_script, plan, take, token);
    if (!fetched)
        return std::unexpected(Failed{"the download failed: " + net::client::text_of(fetched.error())});
    return script;
}

std::expected<std::string, OllamaJobError>
fetch_published_script(InstallPlan const& plan, StatusSink const& report, CancelToken const& token) {
    // The list comes first, so an unreadable one stops the job before the script is fetched. On a
    // mismatch the list is read once more, but the script is not: the bytes in hand must match one
    // of the two readings.
    auto published = TRY(fetch_published_checksum(plan, token));
    auto script = TRY(fetch_script(plan, report, token));
    Sha256 hash;
    hash.add(script);
    auto computed = hash.finish();
    if (computed == published) return script;
    published = TRY(fetch_published_checksum(plan, token)); // a new release may have come out meanwhile
    if (computed == published) return script;
    logger.warn("ollama: the downloaded file is not the published one; it is deleted unrun");
    return std::unexpected(ChecksumMismatch{std::move(computed), std::move(published)});
}

OllamaJobError write_failure(files::IoError const& error, fs::path const& folder, std::uint64_t needed) {
    auto const free = platform::free_space(folder);
    // A full disk and an exhausted quota get the error with numbers, provided that the free space
    // can be found out. Otherwise the system's text is passed on.
    if (free && (error.code == ENOSPC || error.code == EDQUOT)) return NotEnoughSpace{needed, *free};
    return Failed{"the file could not be written: " + error.text()};
}

// The run outlives the program, so its output goes to a file: a broken pipe would end it half-way. In its
// session of its own sudo finds no terminal to ask on. sudo's words are read below, hence the language.
process::Command run_of(fs::path const& script, fs::path const& output) {
    // After the command text, "sh" fills $0, the script is $1 and the output file $2. As arguments
    // the paths are never parsed as shell code, so spaces or quotes in them do no harm. The exec
    // replaces the outer shell, so the child that is waited for is the one running the script.
    return {.program = "/bin/sh",
            .arguments = {"-c", R"(exec /bin/sh "$1" >"$2" 2>&1)", "sh", script.native(), output.native()},
            .environment = {{"LC_ALL", "C"}},
            .output = process::Stream::Null,
            .error = process::Stream::Null,
            .outlives_program = true};
}

std::string last_line(std::string_view output) {
    // Trimming first matters, or a final newline would make the last line empty. A carriage return
    // also starts a line: "10%\r20%\n" gives "20%".
    auto const written = text::trim(output);
    return text::with_replacements(written.substr(written.find_last_of("\r\n") + 1)); // npos + 1 is 0
}

std::expected<void, OllamaJobError> run(fs::path const& script, fs::path const& output) {
    constexpr auto longest = 30min;
    auto child = process::spawn_child(run_of(script, output));
    if (!child) return std::unexpected(Failed{"the installer failed: " + child.error().text()});
    // Takes no token, so a cancellation does not interrupt the script; only the half hour does.
    auto const ending = child->wait_until(std::chrono::steady_clock::now() + longest);
    if (!ending) {
        // Ended and reaped first, so the failure is not reported while that shell still runs.
        child->end_and_reap();
        return std::unexpected(Failed{"the installer failed: did not answer in time"});
    }
    if (ending->success()) return {};
    // An unreadable output counts as empty, which leads to the general failure below with nothing
    // after its colon.
    auto const said = files::read_file(output).value_or("");
    if (needs_administrator(said)) return std::unexpected(NeedsAdministrator{});
    return std::unexpected(Failed{"the installer failed: " + last_line(said)});
}

} // namespace

InstallPlan installer_source() {
    return {.script_address = std::string(addresses::local_server_installer),
            .checksum_list_address = std::string(addresses::local_server_checksums),
            .redirect_hosts = {"ollama.com", "github.com", "githubusercontent.com"},
            .phase = {}};
}

std::expected<void, OllamaJobError> install(InstallPlan const& plan, StatusSink const& report,
                                            CancelToken const& token) {
    auto const script = TRY(fetch_published_script(plan, report, token));
    std::error_code error;
    auto const base = fs::temp_directory_path(error);
    if (error) return std::unexpected(Failed{"the file could not be written: " + error.message()});
    // Swept before this run makes its own folder, so the sweep cannot meet it.
    remove_interrupted_installs(base);
    auto const folder = PrivateFolder::make(base);
    // The folder object stays in scope until run returns, since the script and its output both lie
    // in it.
    if (!folder) return std::unexpected(write_failure(folder.error(), base, script.size()));
    auto const file = folder->path() / "ollama_install.sh";
    if (auto const written = files::create_file(file, script); !written)
        return std::unexpected(write_failure(written.error(), base, script.size()));

    // Two checks, because a cancel can show in either place: the token may be cancelled already,
    // or the page may have claimed the phase and not yet cancelled the task. Once start_installer
    // has succeeded, ask_to_cancel returns false. The status is reported after that, so nobody
    // sees Installing for a script that will not start.
    throw_if_cancelled(token);
    if (!plan.phase.start_installer()) throw Cancelled{};
    report(Installing{});
    return run(file, folder->path() / "output");
}

// Reads lines of a sum and a file name, as in "<64 hex digits>  install.sh"; "*install.sh" and
// "./install.sh" name the same file.
std::optional<std::string> find_sum_in_list(std::string_view list, std::string_view file_name) {
    constexpr std::size_t length = 64;
    std::optional<std::string> found;
    for (auto const whole_line : text::lines(list)) {
        auto const line = text::trim(whole_line);
        auto const sum = text::first_word(line);
        auto name = text::trim_start(line.substr(sum.size()));
        if (name.starts_with('*')) name.remove_prefix(1);
        if (name.starts_with("./")) name.remove_prefix(2);
        // Other files are skipped before their sums are looked at, so a malformed line of theirs
        // does no harm.
        if (name != file_name) continue;
        auto lower = text::ascii_lower(sum);
        bool const is_sum =
            lower.size() == length && lower.find_first_not_of("0123456789abcdef") == lower.npos;
        // A malformed sum for the wanted file, or two that differ, void the whole list rather than
        // letting one be picked. The same sum twice is accepted, also in another letter case, as
        // both are lowered first.
        if (!is_sum || (found && *found != lower)) return std::nullopt;
        found = std::move(lower);
    }
    return found;
}

bool needs_administrator(std::string_view output) {
    constexpr std::string_view refusals[] = {"a terminal is required",     "no tty present",
                                             "you must have a tty",        "a password is required",
                                             "authentication is required", "incorrect password attempt",
                                             "no new privileges"};
    // The phrases are in lower case, so the output must be too. Carriage returns become line
    // breaks, so that words overwritten on a terminal line are not joined with what follows.
    auto const lower = text::ascii_lower(output);
    return std::ranges::any_of(text::split(text::replace_all(lower, "\r", "\n"), '\n'), [&](auto const line) {
        // The refusal must stand on a line with sudo's own prefix. "sudo: a password is required"
        // counts, while "a password is required" alone may be the script's own words and does not.
        bool const sudo_refuses =
            line.contains("sudo: ") &&
            std::ranges::any_of(refusals, [&](std::string_view words) { return line.contains(words); });
        return sudo_refuses || line.contains("is not in the sudoers file") ||
               (line.contains("sorry, user ") && line.contains(" may not run ")) ||
               line.contains("requires superuser permissions");
    });
}

} // namespace aiselkwin_core::providers::ollama_setup
