/*
 * Runs a shortened copy of an approved command into a fresh private folder and hands back the
 * first file it wrote. The folder object is made before ffmpeg starts and travels with the result,
 * so an early return on failure drops it and its contents. Folder names carry the id of the
 * process that made them, which is how the first preview of a later run can tell leftovers from
 * folders still in use.
 */
#include "core/jobs/preview.h"

#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/ffmpeg/reading.h"
#include "core/ffmpeg/run/hardening.h"
#include "core/ffmpeg/run/install.h"
#include "core/i18n.h"
#include "core/process.h"

#include <atomic>
#include <cerrno>
#include <chrono>
#include <fmt/format.h>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>

namespace aiselkwin_core::jobs::preview {

namespace {

namespace fs = std::filesystem;
using ffmpeg::gate::OutputKind;
using ffmpeg::gate::PreparedCommand;
using platform::SystemError;

// The same five seconds stand as the text "5" in make_preview; change both together.
constexpr Duration previewed = seconds(5);
constexpr auto time_to_run = std::chrono::seconds(180);
constexpr int attempts = 1000;

// The id of the process that made it: "1234-0".
std::optional<pid_t> maker_of(fs::path const& folder) {
    // Both halves must be numbers and the first above zero, so "notes" or "12-x" gives none and
    // the sweep leaves such a folder alone.
    auto const name = folder.filename().native();
    auto const parts = text::split_once(name, "-");
    if (!parts || !numbers::parse<std::uint64_t>(parts->second)) return std::nullopt;
    auto const id = numbers::parse<pid_t>(parts->first);
    return id && *id > 0 ? id : std::nullopt;
}

// The system's temporary folder belongs to everybody: only a real folder of our own will do.
std::expected<fs::path, std::string> base_folder() {
    std::error_code error;
    auto const base = fs::temp_directory_path(error) / "aiselkwin-preview";
    // Two names are tried. If the plain one belongs to another user, mkdir reports EEXIST, the
    // ownership check fails, and user 1000 goes on to "aiselkwin-preview-1000".
    for (auto const& path : {base, fs::path(base) += fmt::format("-{}", geteuid())}) {
        // A folder that exists already is the usual case after the first run, so EEXIST is left to
        // the check below.
        if (mkdir(path.c_str(), 0700) != 0 && errno != EEXIST)
            return std::unexpected(SystemError{errno}.text());
        if (files::is_own_folder(path)) return path;
    }
    return std::unexpected(SystemError{EEXIST}.text());
}

std::expected<PreviewFolder, std::string> make_folder() {
    static std::once_flag swept;
    static std::atomic<std::uint64_t> next = 0;
    auto const base = base_folder();
    if (!base) return std::unexpected("the preview folder could not be created: " + base.error());
    // Swept once per process, and only after a base was found, so a failed first attempt does not
    // use up the sweep.
    std::call_once(swept, [&] { remove_stale_previews(*base); });
    for (int attempt = 0; attempt < attempts; ++attempt) {
        // maker_of reads this format back, so the two must agree. The counter is shared by all
        // calls: process 1234 makes "1234-0", then "1234-1".
        auto path = *base / fmt::format("{}-{}", getpid(), next++);
        // mkdir never adopts an existing folder, so success means a new, empty one. A name left by
        // an earlier process with the same id only costs one attempt.
        if (mkdir(path.c_str(), 0700) == 0) return PreviewFolder(std::move(path));
        if (errno != EEXIST)
            return std::unexpected("the preview folder could not be created: " + SystemError{errno}.text());
    }
    return std::unexpected("no free name in the preview folder");
}

// Where ffmpeg writes: with a counter for numbered pictures and parts.
fs::path target_in(PreviewFolder const& folder, PreparedCommand const& command) {
    // An output "out.mkv" becomes "preview.mkv", and "shot_%04d.png" becomes "preview_%03d.png".
    // The extension is kept because ffmpeg chooses the format by it.
    auto const name = command.output_kind == OutputKind::Single ? "preview" : "preview_%03d";
    return path_parts::with_extension(folder.path() / name,
                                      path_parts::extension(command.output).value_or(""));
}

// Success is an exit without error within the time limit. Running out of time shows as an empty
// `ending`, cancelling as an exception; both end the child before returning, so it no longer
// writes into a folder about to be removed.
std::expected<void, std::string> run(process::Command const& command, CancelToken const& cancel) {
    auto child = process::spawn_child(command);
    if (!child) return std::unexpected("the preview could not run: " + child.error().text());
    try {
        auto const ending = child->wait_until(std::chrono::steady_clock::now() + time_to_run, cancel);
        if (ending && ending->success()) return {};
        if (ending) return std::unexpected("ffmpeg did not write the preview: nothing to show");
    } catch (Cancelled const&) {
        child->end_and_reap();
        return std::unexpected("the preview was cancelled: nothing to show");
    }
    child->end_and_reap();
    return std::unexpected("the preview did not answer in time: nothing to show");
}

} // namespace

void remove_stale_previews(fs::path const& base) {
    std::error_code error;
    for (fs::directory_iterator entry(base, error), end; !error && entry != end; entry.increment(error)) {
        auto const maker = maker_of(entry->path());
        // symlink_status does not follow links, so a link with a fitting name is passed over.
        // Folders of this very process stay too, since it is running.
        if (!maker || !fs::is_directory(entry->symlink_status())) continue;
        if (!platform::is_running(*maker)) files::discard(entry->path());
    }
}

std::expected<Preview, std::string> make_preview(PreparedCommand command, fs::path const& ffmpeg,
                                                 CancelToken const& cancel) {
    if (ffmpeg::reading::copies_video(command.output_options))
        return std::unexpected(std::string(i18n::tr("Card.PreviewNotNeeded")));
    auto folder = TRY(make_folder());
    // A shorter cut stays as short as it is.
    if (ffmpeg::reading::stretch(command).length.value_or(Duration::longest()) > previewed)
        command.output_options.insert(command.output_options.end(), {"-t", "5"});

    auto const target = target_in(folder, command);
    process::Command child{.program = ffmpeg,
                           .arguments = {"-hide_banner", "-nostdin", "-n"},
                           .folder = path_parts::parent(command.input).value_or(""),
                           .output = process::Stream::Null,
                           .error = process::Stream::Null};
    auto const arguments = ffmpeg::run::harden_args(command, target);
    child.arguments.insert(child.arguments.end(), arguments.begin(), arguments.end());
    TRY(run(child, cancel));

    auto const files = ffmpeg::run::work_outputs(folder.path());
    std::error_code error;
    // A good exit code does not prove that there is a picture, so the first file must have
    // content. On failure file_size returns a huge number, not 0, hence the separate look at
    // `error`.
    if (!files || files->empty() || fs::file_size(files->front(), error) == 0 || error)
        return std::unexpected("ffmpeg wrote no preview: nothing to show");
    return Preview{std::move(folder), files->front()};
}

} // namespace aiselkwin_core::jobs::preview
