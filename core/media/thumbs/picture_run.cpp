#include "core/media/thumbs/picture_run.h"

#include "core/base/path_parts.h"
#include "core/base/result.h"
#include "core/ffmpeg/run/job.h"
#include "core/media/thumbs/cache.h"
#include "core/platform/files.h"

#include <fmt/format.h>

namespace aiselkwin_core::media::thumbs {

namespace fs = std::filesystem;

namespace {

// Gone with this object, unless it was moved to its final name before.
struct TemporaryFile {
    fs::path path;
    ~TemporaryFile() {
        std::error_code ignored;
        fs::remove(path, ignored);
    }
};

// ffmpeg would note a film's gamma and write deep colours with two bytes a sample. Readers of PNG correct for
// both; the player does not, so the picture would differ from the film.
constexpr std::string_view plain_colours = ",format=rgb24|rgba,setparams=color_trc=unknown";

std::vector<std::string> build_command(PictureRun const& run, fs::path const& output) {
    std::vector<std::string> arguments{"-hide_banner", "-nostdin", "-y"};
    arguments.insert(arguments.end(), run.input_options.begin(), run.input_options.end());
    arguments.insert(arguments.end(), {"-i", path_parts::absolute(run.video).native(), "-frames:v", "1",
                                       "-vf", fmt::format("{}{}", run.filter, plain_colours), "-c:v", "png",
                                       "-f", "image2", "-update", "1", output.native()});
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
    TemporaryFile const output{temporary_picture(folder, key)};
    auto child = TRY(process::spawn_child({.program = run.ffmpeg,
                                           .arguments = build_command(run, output.path),
                                           .output = process::Stream::Null,
                                           .error = process::Stream::Null,
                                           .background = run.background}));
    auto const ending = child.wait_until(deadline, cancel); // when this is left, the child is ended
    if (!ending) return std::unexpected(TimedOut{});
    if (ending->signal()) return std::unexpected(KilledBySignal{});
    if (!ending->success() || !fs::is_regular_file(output.path, error))
        return std::unexpected(FfmpegFailed{});
    TRY(platform::move_replacing(output.path, picture));
    return {};
}

} // namespace aiselkwin_core::media::thumbs
