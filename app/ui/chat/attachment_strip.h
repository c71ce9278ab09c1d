#pragma once

// The pictures that go with the message being written, each with a button that takes it away.

#include "app/gui/ui.h"
#include "app/session/composer.h"

#include <cstdint>
#include <map>
#include <vector>

namespace AiSelkwin::ui::chat {

class AttachmentStrip {
public:
    static constexpr float height = 56;

    void show(gui::Ui const& panel, gui::Rect place, std::vector<session::ComposerImage>& images);

private:
    void show_tile(gui::Ui const& panel, gui::Rect tile, session::ComposerImage const& image);

    std::map<std::uint64_t, gui::Texture> textures_; // by the picture's id
};

} // namespace AiSelkwin::ui::chat
