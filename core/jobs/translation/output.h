#pragma once

// Where a translated subtitle file goes: beside its source, under a name that nothing has yet.

#include "core/jobs/translation.h"
#include "core/subtitles/document.h"

#include <cstdint>
#include <filesystem>
#include <string>

namespace aiselkwin_core::chat::translation {

// "film.en.srt" becomes "film.fr.srt", at the second attempt "film.2.fr.srt".
std::string default_name(TranslationRequest const& request, subtitles::SubtitleFormat format,
                         std::uint32_t attempt);

// The output that the request wishes for, when it is free, visible, of the source's format and inside its
// folder; else the first free default.
std::filesystem::path choose_output(TranslationRequest const& request, subtitles::SubtitleFormat format);

} // namespace aiselkwin_core::chat::translation
