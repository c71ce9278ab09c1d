#pragma once

// Brings over the settings of the older desktop edition: by itself at the first start, and later when the
// user asks for it. Its API keys are another matter, see keys.h.

#include "core/settings.h"

#include <filesystem>
#include <optional>
#include <span>
#include <string_view>

namespace aiselkwin_core::legacy {

namespace fs = std::filesystem;

// None when there is nothing to import: then the settings file, if any, is loaded as usual. Otherwise the
// settings are saved already.
std::optional<settings::Settings> import_on_first_start(fs::path const& settings_file,
                                                        std::span<fs::path const> folders);

// The older settings in place of the present ones, of which only the presets and what was done once and for
// all are kept. None when the older file cannot be read.
std::optional<settings::Settings> reimport_settings(fs::path const& old_file, fs::path const& settings_file);

std::optional<fs::path> find_old_config(std::span<fs::path const> folders);

settings::Settings map_old_settings(std::string_view old_file);

} // namespace aiselkwin_core::legacy
