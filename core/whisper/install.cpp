/*
 * Fetches a speech model into a folder, checks it against the size and digest of its catalogue
 * entry, and gives it its final name only then. install_model() refuses an unfit entry, prepares
 * the client and the folder, and waits for its turn at the registry entry of the destination. The
 * caller whose turn finds no outcome runs download() and stores what came of it; the others return
 * that stored outcome. Progress travels through the same entry to all who subscribed.
 */
#include "core/whisper/install.h"

#include "core/base/log.h"
#include "core/base/numbers.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/download_registry.h"
#include "core/files.h"
#include "core/platform/child.h"
#include "core/platform/files.h"

#include <algorithm>
#include <chrono>
#include <fmt/format.h>
#include <string_view>
#include <unistd.h>
#include <vector>

namespace aiselkwin_core::whisper {

namespace fs = std::filesystem;
using path_parts::display;

namespace {

// The size limit has to stay above the largest model in the catalogue, which has 3'095'033'483
// bytes.
constexpr log::Logger logger{"aiselkwin_core::whisper"};
constexpr net::client::ClientConfig large_files{.max_answer_bytes = 4'294'967'295,
                                                .connect_timeout = std::chrono::seconds(15),
                                                .overall_timeout = std::chrono::hours(4)};

using Outcome = std::expected<fs::path, ModelInstallError>;

// The name becomes a path, and the digest is what makes the download safe.
bool is_valid_model_entry(WhisperModel const& model) {
    constexpr std::string_view begin = "ggml-", end = ".bin";
    auto const is_digit = [](char c) { return text::is_ascii_digit(c) || (c >= 'a' && c <= 'f'); };
    // The digest must be 64 digits in lower case; capitals are refused. The name must be longer
    // than its 5 + 4 fixed characters, so "ggml-.bin" fails, and without separators or ".." it
    // can't lead out of the folder.
    return model.sha256.size() == 64 && std::ranges::all_of(model.sha256, is_digit) &&
           model.file.size() > begin.size() + end.size() && model.file.starts_with(begin) &&
           model.file.ends_with(end) && model.file.find_first_of("/\\") == model.file.npos &&
           !model.file.contains("..");
}

// download() appends the process number, a hyphen and the time, as in
// ".ggml-tiny.bin.part-4242-17". remove_orphans() reads the process number back, so the two must
// change together.
std::string part_prefix(WhisperModel const& model) {
    return fmt::format(".{}.part-", model.file);
}

// Of programs that ended before their download did. Another copy of this one may still be at it.
void remove_orphans(WhisperModel const& model, fs::path const& folder) {
    auto const prefix = part_prefix(model);
    std::vector<fs::path> orphans;
    std::error_code error;
    // A folder that can't be read ends the loop and is no error: cleaning up is not a condition
    // for the download.
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        auto const name = entry->path().filename().native();
        if (!name.starts_with(prefix) || !files::is_plain_file(entry->path())) continue;
        // Without a second hyphen the count becomes huge and substr() takes the rest of the name.
        // A name without a readable number counts as an orphan; one with the number of a running
        // process, this one included, stays.
        auto const process = numbers::parse<int>(
            std::string_view(name).substr(prefix.size(), name.find('-', prefix.size()) - prefix.size()));
        if (!process || !platform::is_running(*process)) orphans.push_back(entry->path());
    }
    // Removed after the walk, because it is unspecified whether a directory iterator notices
    // changes made while it runs.
    for (auto const& orphan : orphans)
        if (files::discard(orphan)) logger.info("orphan partial file {} removed", display(orphan));
}

Outcome download(net::client::HttpClient const& client, WhisperModel const& model, fs::path const& folder,
                 checked_download::DownloadEntry& entry, CancelToken const& token) {
    entry.reset_progress();
    remove_orphans(model, folder);
    // The partial file lies in the destination's own folder, so the move at the end stays within
    // one file system. Process number and time keep two downloads from sharing a name.
    files::Temporary const part(folder /
                                fmt::format("{}{}-{}", part_prefix(model), getpid(),
                                            std::chrono::system_clock::now().time_since_epoch().count()));
    auto const report = [&](std::uint64_t written) {
        entry.publish(static_cast<double>(written) / static_cast<double>(model.size));
    };
    if (auto const done = checked_download::fetch_verified(client, model.address, part.path(), model.size,
                                                           model.sha256, report, token);
        !done)
        return std::unexpected(ModelDownload{done.error()});
    auto const path = folder / model.file;
    // Reached only with a verified file, so the final name never stands for a partial download.
    if (auto const moved = platform::move_replacing(part.path(), path); !moved)
        return std::unexpected(ModelInstall{moved.error().text()});
    logger.info("Whisper model {} installed in {}", model.file, display(folder));
    entry.publish(1);
    return path;
}

} // namespace

std::string text_of(ModelInstallError const& error) {
    return match(
        error, [](InvalidModel const& e) { return "invalid Whisper model: " + e.file; },
        [](ModelDownload const& e) {
            return "Whisper model download: " + checked_download::text_of(e.reason);
        },
        [](ModelInstall const& e) { return "Whisper model installation failed: " + e.detail; });
}

std::expected<fs::path, ModelInstallError> install_model(WhisperModel const& model, fs::path const& folder,
                                                         std::function<void(double)> const& progress,
                                                         CancelToken const& token) {
    if (!is_valid_model_entry(model)) return std::unexpected(InvalidModel{std::string(model.file)});
    auto const client = net::client::build_client(large_files, {"huggingface.co", "hf.co"});
    if (!client) return std::unexpected(ModelDownload{checked_download::Download{client.error()}});
    std::error_code error;
    fs::create_directories(folder, error);
    if (error) return std::unexpected(ModelInstall{error.message()});

    // The destination path is what callers share: the same folder and file lead to the same entry.
    auto const entry =
        checked_download::destination_entry(checked_download::absolute_path(folder, model.file));
    // Subscribing comes before the wait for a turn, so a caller that only waits still hears the
    // progress of the one that downloads.
    auto const watching = checked_download::subscribe(entry, progress);
    auto turn = entry->turn(token);
    // A stored outcome may be a failure: those who waited get that too and don't try again. The
    // type asked for here must be the one that set_outcome() stores.
    if (auto const* const done = turn.outcome<Outcome>()) return *done;
    auto outcome = download(*client, model, folder, *entry, token);
    turn.set_outcome(outcome); // not reached when this caller was cancelled: the next one downloads
    return outcome;
}

} // namespace aiselkwin_core::whisper
