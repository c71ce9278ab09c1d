#pragma once

// The renderer's side of a Texture.

#include "app/gui/texture.h"

#include <optional>

namespace AiSelkwin::gui {

// Names of OpenGL textures whose owners have gone. They are deleted between two frames.
using Discarded = std::vector<std::uint32_t>;

struct Texture::Data {
    Data() = default;
    Data(Data const&) = delete;
    Data& operator=(Data const&) = delete;
    ~Data() {
        if (discarded) discarded->insert(discarded->end(), names.begin(), names.end());
    }

    std::string name;
    std::optional<TextureContent> content; // not yet sent to the graphics card
    std::uint64_t stamp = 0;               // another one for each content of each texture
    std::uint32_t width = 0;
    std::uint32_t height = 0;

    // Set by the renderer.
    std::vector<std::uint32_t> names;   // one, or one for each plane
    std::vector<std::uint64_t> extents; // what they were made for
    std::optional<std::array<std::array<float, 4>, 3>> to_rgb;
    bool opaque = false;
    std::shared_ptr<Discarded> discarded;
};

} // namespace AiSelkwin::gui
