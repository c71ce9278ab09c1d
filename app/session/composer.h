#pragma once

// What the user is writing, and the pictures that go with it. It belongs to the user: only what was really sent
// leaves it.

#include "core/media/png.h"
#include "core/providers/message.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace AiSelkwin::session {

namespace core = aiselkwin_core;

struct ComposerImage {
    std::uint64_t id = 0; // of this picture alone, so that a view can keep its texture
    core::providers::ChatImage image;
    std::optional<core::media::png::Pixels> thumbnail{}; // none: it is shown by its type
};
// Blocks while the thumbnail is made.
ComposerImage composer_image(core::providers::ChatImage image);

struct Composer {
    std::string text;
    std::vector<ComposerImage> images;
    [[nodiscard]] bool empty() const; // blank text is none
};

// At most 112 points wide and high. Only of PNG pictures.
std::optional<core::media::png::Pixels> thumbnail_of(core::providers::ChatImage const& image);

} // namespace AiSelkwin::session
