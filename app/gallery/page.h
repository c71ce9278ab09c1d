#pragma once

// What the gallery shows: every control in every state, and the texts and colours that they are made of.

#include "app/gui/ui.h"
#include "app/ui/look/confirm.h"
#include "app/ui/look/toast.h"
#include "app/ui/player/transport.h"
#include "core/base/secret_text.h"

#include <set>
#include <span>
#include <string>

namespace AiSelkwin::gallery {

// What the controls hold.
struct Page {
    bool dark = false;
    std::string alone{}; // the one part that is shown, by its name

    bool subtitles = true, sound = false;
    std::string name = "Été à Kyōto 京都 🎬", search;
    std::string lines =
        "Couper les 10 premières secondes.\n日本語の字幕を翻訳してください。\n\n"
        "A third paragraph that is long enough to be wrapped, more than once in a narrow field.";
    aiselkwin_core::SecretText key{"a secret"};
    std::size_t language = 1, theme = 0, tab = 0;
    std::set<std::size_t> selected_files{2};

    ui::transport::TransportState transport{
        .timeline_marks = {{aiselkwin_core::seconds(30)},
                           {aiselkwin_core::seconds(50), aiselkwin_core::seconds(70)}}};
    aiselkwin_core::Duration position = aiselkwin_core::seconds(60);
    std::uint8_t volume = 80;

    bool dialog = false, working = false;
    ui::confirm::ConfirmState question{};
    ui::toast::Toast toast{};
};

// A part of the page that can also be looked at alone.
struct Part {
    char const* name;
    void (*show)(gui::Ui&, Page&);
};
std::span<Part const> parts();

void show(gui::Ui&, Page&);

} // namespace AiSelkwin::gallery
