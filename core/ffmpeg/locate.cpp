/*
 * Finds a folder whose ffmpeg and ffprobe both answer "-version", and identifies an executable by
 * its path, size and time of writing. The folders are put in order of preference without repeats,
 * and the first whose two programs answer wins. All get a short time limit first; only when none
 * has answered are the late ones asked again with a long one. Callers that ask for the same
 * folders at the same moment share one search, whose result is gone once the last of them has it.
 * likely_location takes the same order but starts no program.
 */
#include "core/ffmpeg/locate.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/text.h"
#include "core/paths.h"
#include "core/process.h"
#include "core/runtime.h"

#include <algorithm>
#include <fmt/format.h>
#include <memory>
#include <mutex>

namespace aiselkwin_core::ffmpeg {

std::string_view role_name(ExecutableRole role) {
    return role == ExecutableRole::Ffmpeg ? "ffmpeg" : "ffprobe";
}

std::string_view executable_name(ExecutableRole role) {
    return role_name(role);
}

// None when the size or the time cannot be read. With size and time beside the path, a file that
// was replaced can be told from the earlier one in the same place.
std::optional<BinaryKey> binary_key(std::filesystem::path const& executable) {
    std::error_code error;
    auto const size = std::filesystem::file_size(executable, error);
    if (error) return std::nullopt;
    auto const time = std::filesystem::last_write_time(executable, error);
    if (error) return std::nullopt;
    auto const since_1970 = std::chrono::duration_cast<std::chrono::nanoseconds>(
        std::chrono::file_clock::to_sys(time).time_since_epoch());
    // The count is stored unsigned, where a time before 1970 would turn into a huge number: -1
    // would become 2^64 - 1.
    if (since_1970.count() < 0) return std::nullopt;
    // Resolves links, so that several ways to one file give the same path. If that fails, the path
    // as given still serves.
    auto path = std::filesystem::canonical(executable, error);
    return BinaryKey{.path = error ? executable : std::move(path),
                     .size = size,
                     .modified = static_cast<std::uint64_t>(since_1970.count())};
}

namespace locate {

namespace {

namespace fs = std::filesystem;
using path_parts::display;

constexpr log::Logger logger{"aiselkwin_core::ffmpeg::locate"};
// Right after booting, or on a busy machine, the first start of a program may take its time.
constexpr std::chrono::seconds usual_answer(5), late_answer(60);

// The order is the preference: the folder from the settings, the extra ones, the installed one,
// then those of the search path. A folder named twice keeps its first place, so its programs are
// not started twice in a round.
std::vector<fs::path> candidates(FfmpegSearch const& search) {
    std::vector<fs::path> folders;
    auto const add = [&](fs::path const& folder) {
        auto const is_same = [&](fs::path const& known) { return path_parts::same(known, folder); };
        if (std::ranges::none_of(folders, is_same)) folders.push_back(folder);
    };
    if (search.settings_folder) add(*search.settings_folder);
    std::ranges::for_each(search.extra_folders, add);
    if (search.installed_folder) add(*search.installed_folder);
    std::ranges::for_each(search.path_folders, add);
    return folders;
}

struct Answer {
    std::optional<std::string> version;
    bool late = false; // it may answer yet
};

std::optional<std::string> version_in(std::string_view output, std::string_view name) {
    auto const lines = text::lines(output);
    auto const prefix = fmt::format("{} version ", name);
    if (lines.empty() || !lines.front().starts_with(prefix)) return std::nullopt;
    auto const version = text::first_word(lines.front().substr(prefix.size()));
    return version.empty() ? std::nullopt : std::optional(std::string(version));
}

Answer ask(fs::path const& executable, std::string_view name, std::chrono::steady_clock::duration limit) {
    auto const run = process::run_program(executable, {"-version"}, limit);
    if (!run) {
        logger.debug("{} rejected: {}", display(executable), process::text_of(run.error()));
        // Only a timeout is worth another try. A program that cannot be started, fails or prints
        // something else is rejected for good.
        return {.version = {}, .late = std::holds_alternative<process::TimedOut>(run.error())};
    }
    if (!run->success) {
        logger.debug("{} rejected: -version failed", display(executable));
        return {};
    }
    auto version = version_in(run->stdout_text, name);
    if (!version) logger.debug("{} rejected: not an {} banner", display(executable), name);
    return {.version = std::move(version)};
}

struct Answers {
    Answer ffmpeg, ffprobe;
};

// Both at the same time, so that a folder with programs that hang costs one time limit and not two.
Answers ask_both(fs::path const& ffmpeg, fs::path const& ffprobe, std::chrono::seconds limit) {
    // The lambda holds copies of the path and the limit, so it does not lean on this function's
    // references. An inquiry that brings no answer counts as a program without a version, and not
    // as a late one.
    runtime::Inquiry<Answer> other("ffmpeg-version",
                                   [=](CancelToken const&) { return ask(ffmpeg, "ffmpeg", limit); });
    auto answer = ask(ffprobe, "ffprobe", limit);
    return {.ffmpeg = other.answer().value_or(Answer()), .ffprobe = std::move(answer)};
}

struct Round {
    std::optional<FfmpegLocation> found;
    std::vector<fs::path> late{}; // folders whose programs have not answered yet
};

Round search_in(std::vector<fs::path> const& folders, std::chrono::seconds limit) {
    Round round;
    for (auto const& folder : folders) {
        auto const ffmpeg = folder / executable_name(ExecutableRole::Ffmpeg);
        auto const ffprobe = folder / executable_name(ExecutableRole::Ffprobe);
        std::error_code error;
        // Only ffmpeg is looked for beforehand, which spares most folders of the search path two
        // starts. A missing ffprobe shows when it is asked and gives no version.
        if (!fs::is_regular_file(ffmpeg, error)) {
            logger.debug("{} rejected: not a file", display(ffmpeg));
            continue;
        }
        auto answers = ask_both(ffmpeg, ffprobe, limit);
        auto& version = answers.ffmpeg.version;
        if (!version || !answers.ffprobe.version) {
            // One late program is enough to keep the folder for the second round, where both are
            // asked again.
            if (answers.ffmpeg.late || answers.ffprobe.late) round.late.push_back(folder);
            continue;
        }
        // Different versions are accepted with a warning, and the location bears that of ffmpeg.
        if (version != answers.ffprobe.version)
            logger.warn("{} answers {}, \"{}\" answers {}", display(ffprobe), *answers.ffprobe.version,
                        display(ffmpeg), *version);
        logger.info("ffmpeg {} found in {}", *version, display(folder));
        // Moves the version out, so the log lines that print it have to come before.
        round.found = FfmpegLocation{ffmpeg, ffprobe, *std::move(version)};
        break;
    }
    return round;
}

// Who is late is asked once more, when nobody else has answered.
std::expected<FfmpegLocation, LocateError> search_in(std::vector<fs::path> const& folders) {
    // Every folder gets its 5 s before any gets 60, so a quick ffmpeg further down the list wins
    // over a slow one above it. The late folders keep their order in the second round.
    auto round = search_in(folders, usual_answer);
    if (!round.found && !round.late.empty()) {
        logger.info("ffmpeg is there, but has not answered in {} s: the search goes on",
                    usual_answer.count());
        round = search_in(round.late, late_answer);
    }
    // Counts all the folders of the first round, not just the late ones.
    if (!round.found) return std::unexpected(LocateError{folders.size()});
    return *std::move(round.found);
}

// At the program's start the film and the window ask at the same moment.
struct SharedSearch {
    FfmpegSearch where;
    std::once_flag done{};
    // Written only inside the call_once on `done` and read only after it, which is why it needs no
    // lock of its own.
    std::expected<FfmpegLocation, LocateError> found = std::unexpected(LocateError{});
};

std::shared_ptr<SharedSearch> running_search(FfmpegSearch const& where) {
    static std::mutex mutex;
    // A weak pointer joins callers without caching: when the last one has left, the next call
    // searches anew and notices an ffmpeg that was installed meanwhile. A search in other folders
    // takes this place, while those who wait for the earlier one still hold it.
    static std::weak_ptr<SharedSearch> latest; // gone once nobody waits for it
    std::scoped_lock const lock(mutex);
    auto search = latest.lock();
    if (!search || search->where != where) {
        search = std::make_shared<SharedSearch>(where);
        latest = search;
    }
    return search;
}

} // namespace

std::string text_of(LocateError const& error) {
    return fmt::format("no folder held an ffmpeg and ffprobe that answer -version ({} tried)", error.tried);
}

FfmpegSearch search_folders(std::optional<fs::path> settings_folder, std::vector<fs::path> extra_folders) {
    FfmpegSearch search{.settings_folder = std::move(settings_folder),
                        .extra_folders = std::move(extra_folders)};
    // Without a data folder the member stays empty, and candidates leaves it out.
    if (auto const data = paths::data_folder()) search.installed_folder = *data / "ffmpeg";
    search.path_folders = paths::program_folders();
    return search;
}

std::expected<FfmpegLocation, LocateError> find_ffmpeg(FfmpegSearch const& where) {
    auto const search = running_search(where);
    // The first caller searches on its own thread; the others block here until it is done and then
    // copy the same result. This happens outside the mutex of running_search, so a search in other
    // folders need not wait.
    std::call_once(search->done, [&] { search->found = search_in(candidates(where)); });
    return search->found;
}

// Answers from the file system alone, so the version is empty and nothing shows yet that the
// programs run. find_ffmpeg may settle on another folder.
std::optional<FfmpegLocation> likely_location(FfmpegSearch const& search) {
    for (auto const& folder : candidates(search)) {
        std::error_code error;
        FfmpegLocation location{.ffmpeg = folder / executable_name(ExecutableRole::Ffmpeg),
                                .ffprobe = folder / executable_name(ExecutableRole::Ffprobe),
                                .version = {}};
        if (fs::is_regular_file(location.ffmpeg, error) && fs::is_regular_file(location.ffprobe, error))
            return location;
    }
    return std::nullopt;
}

// A timeout and a wrong banner both come back as none, since `late` is dropped here.
std::optional<std::string> read_version(fs::path const& executable, std::string_view name,
                                        std::chrono::steady_clock::duration limit) {
    return ask(executable, name, limit).version;
}

} // namespace locate
} // namespace aiselkwin_core::ffmpeg
