/*
 * Runs ffmpeg once to turn one frame of a film into a PNG. The picture is written under a
 * temporary name in the cache folder and moved to its final name after ffmpeg has succeeded and
 * left something in it, so a reader of the final name never meets half a picture. One deadline
 * covers the whole run. When ffmpeg fails, the film and the disk are looked at before the film
 * itself is blamed.
 */
#include "core/media/thumbs/picture_run.h"

#include "core/base/result.h"
#include "core/ffmpeg/confined_input.h"
#include "core/ffmpeg/run/job.h"
#include "core/files.h"
#include "core/media/square_pixels.h"
#include "core/media/thumbs/cache.h"
#include "core/media/thumbs/private_file.h"
#include "core/platform/files.h"

#include <cerrno>
#include <fmt/format.h>
#include <unistd.h>

namespace aiselkwin_core::media::thumbs {

namespace fs = std::filesystem;

namespace {

// ffmpeg would note a film's gamma and write deep colours with two bytes a sample. Readers of PNG correct for
// both; the player does not, so the picture would differ from the film.
constexpr std::string_view plain_colours = ",format=rgb24|rgba,setparams=color_trc=unknown";

// What a nearly full disk, or a film that is out of reach by now, made ffmpeg fail with.
std::optional<process::SystemError> reason_beside_the_film(fs::path const& film, fs::path const& folder) {
    constexpr std::uint64_t room_for_any_picture = 64 << 20;
    if (access(film.c_str(), R_OK) != 0) return process::SystemError{errno};
    // A disk whose free space cannot be found out counts as roomy, so that a failed query is not
    // reported as a full disk.
    if (platform::free_space(folder).value_or(UINT64_MAX) < room_for_any_picture)
        return process::SystemError{ENOSPC};
    return std::nullopt;
}

std::vector<std::string> build_command(PictureRun const& run, fs::path const& output) {
    auto arguments = ffmpeg::confined_input(run.video, run.input_options);
    // These go before the input's own arguments. "-y" is needed because the output file already
    // exists, empty, when ffmpeg starts; without it ffmpeg would refuse to overwrite the file.
    arguments.insert(arguments.begin(), {"-hide_banner", "-nostdin", "-y"});
    // The caller's filter runs after the pixels are made square and before the colours are fixed,
    // whose text brings its own leading comma. "-update 1" lets image2 write to one plain name
    // instead of a numbered series.
    arguments.insert(arguments.end(), {"-frames:v", "1", "-vf",
                                       fmt::format("{},{}{}", square_pixels, run.filter, plain_colours),
                                       "-c:v", "png", "-f", "image2", "-update", "1", output.native()});
    return arguments;
}

} // namespace

std::string text_of(PictureError const& error) {
    return match(
        error, [](process::SystemError const& e) { return e.text(); },
        [](FfmpegFailed) { return std::string("ffmpeg did not read the video"); },
        [](KilledBySignal) { return std::string("ffmpeg was killed by a signal"); },
        [](TimedOut) { return std::string("ffmpeg did not answer in time"); });
}

std::expected<void, PictureError> make_picture(PictureRun const& run, fs::path const& picture,
                                               std::string const& key, CancelToken const& cancel) {
    auto const deadline = std::chrono::steady_clock::now() + run.limit;
    auto const folder = picture.parent_path();
    std::error_code error;
    fs::create_directories(folder, error);
    if (error) return std::unexpected(process::SystemError{error.value()});
    files::Temporary const output(temporary_picture(folder, key));
    // ffmpeg then writes into this file and keeps its mode, and the move carries the mode on to
    // the final picture.
    TRY(begin_private_file(output.path()));
    auto child = TRY(process::spawn_child({.program = run.ffmpeg,
                                           .arguments = build_command(run, output.path()),
                                           .output = process::Stream::Null,
                                           .error = process::Stream::Null,
                                           .background = run.background}));
    auto const ending = child.wait_until(deadline, cancel); // when this is left, the child is ended
    if (!ending) return std::unexpected(TimedOut{});
    if (ending->signal()) return std::unexpected(KilledBySignal{});
    // ffmpeg can end with success without having written a frame, for example after a seek beyond
    // the film's end; the file is then still empty. is_empty answers false when it fails itself,
    // so `error` is asked as well.
    if (!ending->success() || fs::is_empty(output.path(), error) || error) {
        if (auto const reason = reason_beside_the_film(run.video, folder)) return std::unexpected(*reason);
        return std::unexpected(FfmpegFailed{});
    }
    TRY(platform::move_replacing(output.path(), picture));
    return {};
}

} // namespace aiselkwin_core::media::thumbs
