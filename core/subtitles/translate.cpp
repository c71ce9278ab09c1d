#include "core/subtitles/translate.h"

#include "core/base/text.h"

#include <algorithm>

namespace aiselkwin_core::subtitles::translate {

bool is_language_code(std::string_view text) {
    auto const parts = text::split(text, '-');
    std::string_view const language = parts.front();
    if (language.size() < 2 || language.size() > 3 || !std::ranges::all_of(language, text::is_ascii_letter))
        return false;
    if (parts.size() == 1) return true;
    std::string_view const region = parts[1];
    return parts.size() == 2 && region.size() >= 2 && region.size() <= 8 &&
           std::ranges::all_of(region,
                               [](char c) { return text::is_ascii_letter(c) || text::is_ascii_digit(c); });
}

} // namespace aiselkwin_core::subtitles::translate
