/*
 * Encodes a picture as PNG in memory and then writes it to the path, turning an error of either
 * step into a text that names the file.
 */
#include "app/script/screenshot.h"

#include "core/base/path_parts.h"
#include "core/files.h"
#include "core/media/png.h"

#include <array>
#include <fmt/format.h>

namespace AiSelkwin::script {

namespace core = aiselkwin_core;

std::expected<void, ScreenshotError> write_screenshot(std::filesystem::path const& path,
                                                      gui::Picture const& picture) {
    // Encoding comes before the write, so a picture that cannot be encoded leaves a file already
    // at the path untouched.
    auto const file = core::media::png::encode(picture.width, picture.height, picture.pixels);
    std::string const name = core::path_parts::display(path);
    if (!file)
        return std::unexpected(
            ScreenshotError{fmt::format("cannot write {} ({})", name, file.error().reason)});
    if (auto const written = core::files::write_atomic(path, *file); !written)
        return std::unexpected(
            ScreenshotError{fmt::format("cannot create {} ({})", name, written.error().text())});
    return {};
}

} // namespace AiSelkwin::script
