#pragma once

// What a translation of subtitles is asked for: so far, the language.

#include <string_view>

namespace aiselkwin_core::subtitles::translate {

// "fr", "eng", "pt-BR", "zh-Hant": two or three letters, perhaps with one region or script.
bool is_language_code(std::string_view text);

} // namespace aiselkwin_core::subtitles::translate
