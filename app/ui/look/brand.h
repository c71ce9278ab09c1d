#pragma once

// The maker's signature: the word "by", engraved, and a button with the maker's logo and name that opens the
// maker's web site.

#include "app/gui/texture.h"
#include "app/gui/ui.h"

#include <optional>

namespace AiSelkwin::ui::brand {

gui::Response show_brand(gui::Ui&);

// Missing only if the program's own picture cannot be read, which is logged once.
std::optional<gui::Picture> const& logo();

// Each new pixel is the mean of those it covers, where transparent ones have no say in the colour. Made for
// the exact size on the screen, a small logo stays sharper than one that the graphics card shrinks.
gui::Picture shrunk(gui::Picture const&, std::uint32_t side);

} // namespace AiSelkwin::ui::brand
