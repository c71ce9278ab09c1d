#pragma once

// The pictures that a scripted run leaves behind.

#include "app/gui/texture.h"

#include <expected>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>

namespace AiSelkwin::script {

struct ScreenshotError {
    std::string text;
};
[[nodiscard]] std::expected<void, ScreenshotError> write_screenshot(std::filesystem::path const& path,
                                                                    gui::Picture const& picture);

} // namespace AiSelkwin::script
