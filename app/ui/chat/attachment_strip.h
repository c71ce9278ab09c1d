#pragma once

// The pictures that go with the message being written, each with a button that takes it away. What two rows
// don't hold is scrolled. In a strip that is lower than one row they are smaller.

#include "app/gui/ui.h"
#include "app/session/composer.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace AiSelkwin::ui::chat {

class AttachmentStrip {
public:
    static constexpr float least_height = 32;
    static float height(std::size_t images, float width);
    void show(gui::Ui const& panel, gui::Rect place, std::vector<session::ComposerImage>& images);

private:
    void show_tile(gui::Ui const& panel, gui::Rect tile, session::ComposerImage const& image);

    std::map<std::uint64_t, gui::Texture> textures_; // by the picture's id
};

} // namespace AiSelkwin::ui::chat
