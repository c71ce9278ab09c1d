#pragma once

// What the settings' tabs and the first start are made of: cards below each other, and rows of controls in
// them.

#include "app/gui/ui.h"
#include "core/base/secret_text.h"
#include "core/providers/catalog.h"

#include <string_view>

namespace AiSelkwin::ui::settings {

constexpr float row_height = 34;
constexpr float label_width = 150; // of the column before a row's controls
constexpr float page_margin = 20;  // at least; the shadows of the cards fall there
constexpr float card_gap = 12;

// Cards that scroll where they are too high for the page. The result is the place of the row of buttons under
// them.
gui::Rect show_cards(gui::Ui& page, gui::Salt, gui::FunctionRef<void(gui::Ui&)> cards);
// As wide as the area, and as high as what is placed in it.
void card(gui::Ui& area, gui::Salt, gui::FunctionRef<void(gui::Ui&)> content);
// Its controls go from left to right.
gui::Ui row(gui::Ui& card, gui::Salt);
// A small line under the controls of the row before it; it keeps its room while there is nothing to say.
void note(gui::Ui& card, gui::Salt, std::string_view text, gui::Colour ink);
// A field for an API key, and the button that shows what is in it. They leave the width `beside` free. The
// field's response comes back.
gui::Response key_field(gui::Ui& row, aiselkwin_core::SecretText& key, bool& shown, std::string_view name,
                        float button_minimum, float beside = 0);
gui::Response link(gui::Ui const& ui, gui::Rect place, gui::TextLayout const& text);
// A line under the key's field, for who has no key yet: to the page where the provider gives them out. Nothing where
// there is none.
void key_page_link(gui::Ui& card, aiselkwin_core::providers::ProviderEntry const& provider, float indent = 0);

} // namespace AiSelkwin::ui::settings
