#pragma once

// What the gallery shows: every control in every state, and the texts and colours that they are made of.

#include "app/gui/ui.h"
#include "core/base/secret_text.h"

#include <string>

namespace AiSelkwin::gallery {

struct Page {
    bool dark = false;
    bool subtitles = true, sound = false;
    std::string name = "Été à Kyōto 京都 🎬", search;
    aiselkwin_core::SecretText key{"a secret"};
    std::size_t language = 1;
};

void show(gui::Ui&, Page&);

} // namespace AiSelkwin::gallery
