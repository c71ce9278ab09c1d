/*
 * Places items from left to right, wrapping to a new row when the next would pass the width.
 */
#include "app/ui/look/wrapped_rows.h"

namespace AiSelkwin::ui::chat_view {

WrappedRows wrap_rows(float max_width, float row_height, float gap, float row_gap,
                      std::span<float const> widths) {
    WrappedRows rows;
    gui::Point next;
    for (float const width : widths) {
        // With width 100 and gap 10, a second item of 50 would end at 110, so it wraps.
        if (next.x > 0 && next.x + width > max_width) next = {0, next.y + row_height + row_gap};
        rows.items.push_back(gui::Rect::at(next, {width, row_height}));
        rows.height = next.y + row_height;
        next.x += width + gap;
    }
    return rows;
}

} // namespace AiSelkwin::ui::chat_view
