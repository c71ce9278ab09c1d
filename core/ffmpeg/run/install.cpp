/*
 * Gives finished output its final name, in one of two ways. A single file goes through
 * install_output, which either refuses a taken name or sets the earlier file aside, moves the new
 * one in and then discards the old. The numbered files of a work folder go through
 * install_work_outputs, one by one. Failures become a RunError. flush_output is a step of its own,
 * which the caller has to take before the naming.
 */
#include "core/ffmpeg/run/install.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/base/text.h"

#include <algorithm>
#include <cerrno>
#include <fmt/format.h>

namespace aiselkwin_core::ffmpeg::run {

namespace fs = std::filesystem;

namespace {

constexpr log::Logger logger{"aiselkwin_core::ffmpeg::run"};

// Told like ffmpeg's own words: the user reads in their language that the disk is full, and no model is asked.
std::unexpected<RunError> failure(std::string_view what, std::string_view reason) {
    // The reason has to travel in the lines, as text_of tells only how many there are.
    return std::unexpected<RunError>(Failed{{fmt::format("{}: {}", what, reason)}, 0});
}
std::unexpected<RunError> not_in_place(std::string_view reason) {
    return failure("the output did not get its name", reason);
}

std::expected<void, RunError> install_new(fs::path const& finished, fs::path const& output,
                                          Moves const& moves) {
    auto const moved = moves.no_replace(finished, output);
    if (moved) return {};
    if (moved.error().code == EEXIST) return std::unexpected(OutputAppeared{});
    return not_in_place(moved.error().text());
}

// The earlier file, while and after the new one gets its name.
struct SetAside {
    fs::path path;       // restored from the trash, it appears there, beside the new file
    bool is_second_name; // it has its first one, too, which therefore is never without a file
};

std::unexpected<RunError> not_set_aside(std::string_view reason) {
    return failure("the old output was not set aside", reason);
}

// Looks for a free name beside the output: clip.mp4 becomes clip.old.mp4, then clip.old-2.mp4, up
// to 999. The stem is cut to leave room for the ending within 255 bytes.
std::expected<SetAside, RunError> set_aside(fs::path const& output, Moves const& moves) {
    auto const stem = path_parts::stem(output).value_or("");
    auto const extension = path_parts::extension(output);
    for (int attempt = 1; attempt < 1000; ++attempt) {
        auto ending = attempt == 1 ? std::string(".old") : fmt::format(".old-{}", attempt);
        if (extension) ending += "." + *extension;
        auto aside = path_parts::with_file_name(
            output, std::string(text::first_bytes(stem, 255 - ending.size())) + ending);
        auto const named = moves.second_name(output, aside);
        if (named) return SetAside{std::move(aside), true};
        // Only a taken name leads on to the next number. After any other error the file is renamed
        // instead, and from then until the new file moves in, the output's name stands empty.
        if (named.error().code == EEXIST) continue;
        auto const moved = moves.no_replace(output, aside); // the disk has no hard links
        if (moved) return SetAside{std::move(aside), false};
        if (moved.error().code != EEXIST) return not_set_aside(moved.error().text());
    }
    return not_set_aside("no free name");
}

// Where there is a trash, nothing is deleted for good because it is full or busy just now.
void throw_away(fs::path const& replaced, Moves const& moves) {
    auto const thrown = moves.to_trash(replaced);
    if (thrown) return;
    std::error_code error;
    if (!thrown.error().there_is_none)
        logger.warn("the trash did not take the replaced output ({}), it stays as {}", thrown.error().detail,
                    path_parts::display(replaced));
    else if (!fs::remove(replaced, error))
        logger.warn("could not remove the replaced output {}: {}", path_parts::display(replaced),
                    error.message());
}

std::expected<void, RunError> install_replacing(fs::path const& finished, fs::path const& output,
                                                Moves const& moves) {
    std::error_code error;
    auto const replace = [&]() -> std::expected<void, RunError> {
        auto const replaced = moves.replacing(finished, output);
        return replaced ? std::expected<void, RunError>() : not_in_place(replaced.error().text());
    };
    // symlink_status does not follow links, so a link, a folder or an absent output goes straight
    // to the move; only a regular file is set aside.
    if (fs::symlink_status(output, error).type() != fs::file_type::regular) return replace();
    auto const earlier = set_aside(output, moves);
    if (!earlier) {
        // If the earlier file vanished in the meantime, there is nothing left to replace, and a
        // file that appears now was not the one confirmed: hence install_new.
        bool const is_gone = !fs::exists(fs::symlink_status(output, error));
        return is_gone ? install_new(finished, output, moves) : std::unexpected(earlier.error());
    }
    auto const moved = moves.replacing(finished, output);
    if (moved) {
        throw_away(earlier->path, moves);
        return {};
    }
    // The output still has its first name here, so removing the second loses nothing.
    if (earlier->is_second_name) {
        fs::remove(earlier->path, error);
        return not_in_place(moved.error().text());
    }
    // The earlier file was renamed, so it must get its name back, but not over a file that has
    // appeared there since. If that fails it stays where it is, and the error says where.
    auto const restored = moves.no_replace(earlier->path, output);
    if (restored) return not_in_place(moved.error().text());
    auto const kept_at = path_parts::display(earlier->path);
    logger.error("could not restore {} from {}: {}", path_parts::display(output), kept_at,
                 restored.error().text());
    return not_in_place(fmt::format("{}; old output kept at {}", moved.error().text(), kept_at));
}

} // namespace

std::expected<void, RunError> flush_output(TempOutput const& finished) {
    auto const& flush =
        finished.kind == TempOutput::Kind::Folder ? platform::flush_whole_disk : platform::flush_to_disk;
    auto const flushed = flush(finished.path);
    if (!flushed) return failure("the output did not reach the disk", flushed.error().text());
    return {};
}

std::expected<void, RunError> install_output(fs::path const& finished, fs::path const& output,
                                             bool replace_confirmed, Moves const& moves) {
    return replace_confirmed ? install_replacing(finished, output, moves)
                             : install_new(finished, output, moves);
}

std::expected<std::vector<fs::path>, IoError> work_outputs(fs::path const& work_folder) {
    std::vector<fs::path> files;
    std::error_code error;
    for (fs::directory_iterator entry(work_folder, error), end; !error && entry != end;
         entry.increment(error)) {
        auto const status = entry->symlink_status(error);
        if (error) break;
        if (status.type() == fs::file_type::regular) files.push_back(entry->path());
    }
    // The loop ends on an error just as it does after the last entry, so a list cut short has to
    // be refused here.
    if (error) return std::unexpected(IoError{error.value(), error.message()});
    // Sorted as text: out-10.png comes before out-2.png unless the numbers are padded.
    std::ranges::sort(files);
    return files;
}

std::expected<std::vector<fs::path>, RunError> install_work_outputs(fs::path const& work_folder,
                                                                    fs::path const& output) {
    auto const files = work_outputs(work_folder);
    if (!files) return not_in_place(files.error().text);
    std::vector<fs::path> installed;
    for (auto const& file : *files) {
        auto const destination = path_parts::with_file_name(output, file.filename().native());
        // If the third of three names is taken, the first two files are deleted from their
        // destinations and the third stays in the work folder. An empty work folder gives an empty
        // list, not an error.
        if (auto moved = install_new(file, destination, {}); !moved) {
            std::error_code ignored;
            for (auto const& earlier : installed)
                fs::remove(earlier, ignored);
            return std::unexpected(std::move(moved).error());
        }
        installed.push_back(destination);
    }
    return installed;
}

} // namespace aiselkwin_core::ffmpeg::run
