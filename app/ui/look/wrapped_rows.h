#pragma once

// Items of known widths in rows that wrap, as words do: the chips above the composer, the buttons of a card.
// It draws nothing, so a view knows how much room the rows need before it shows them.

#include "app/gui/geometry.h"

#include <span>
#include <vector>

namespace AiSelkwin::ui::chat_view {

struct WrappedRows {
    std::vector<gui::Rect> items; // in the given order, from the corner of the whole block
    float height = 0;
};
// An item wider than `max_width` has a row of its own and reaches beyond it.
WrappedRows wrap_rows(float max_width, float row_height, float gap, float row_gap,
                      std::span<float const> widths);

} // namespace AiSelkwin::ui::chat_view
