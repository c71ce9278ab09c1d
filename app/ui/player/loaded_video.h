#pragma once

// Everything that belongs to the one video in the player, from its opening until another one takes its place.

#include "app/ui/player/chips.h"
#include "app/ui/player/playback.h"
#include "app/ui/player/sound_shape.h"
#include "core/i18n.h"
#include "core/player/markers.h"
#include "core/player/opened_video.h"
#include "core/player/tracks.h"
#include "core/runtime.h"

namespace AiSelkwin::ui {

struct LoadedVideo {
    std::shared_ptr<aiselkwin_core::player::OpenedVideo const> film;
    gui::Size shown_size; // of the picture, upright and with square points; empty for a sound
    Playback playback;
    aiselkwin_core::player::Tracks tracks;
    aiselkwin_core::runtime::Tasks tasks;
    bool subtitle_failed = false; // until the next choice
    bool is_gone = false;         // its file, when it was last looked for
    sound_view::SoundShape sound_shape{};

    aiselkwin_core::player::markers::Markers markers{}; // in their order, when both are set
    std::vector<SuggestionChip> chips{};
    std::vector<std::filesystem::path> gone{}; // since the film was opened
    aiselkwin_core::i18n::Lang chips_language{};

    [[nodiscard]] bool has_picture() const { return playback.controller().media().has_picture; }
    [[nodiscard]] aiselkwin_core::Duration duration() const { return film->media.duration; }
    [[nodiscard]] aiselkwin_core::Duration position() const { return playback.controller().position(); }

    void select_subtitle(std::optional<std::size_t> choice);
    void forget_files(std::filesystem::path const& gone);   // one, or a folder, that is in the trash
    void take_in_answers(aiselkwin_core::Wake const& wake); // once a frame
    void suggest(); // the chips anew, in the language of the interface
};

} // namespace AiSelkwin::ui
