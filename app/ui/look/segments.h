#pragma once

// A few choices side by side in one sunken bar, of which one holds: the tabs of a page, or a small choice such
// as the theme.

#include "app/ui/look/widgets.h"

namespace AiSelkwin::ui::widgets {

enum class SegmentKind { Choice, Tabs }; // what those are told who do not see the bar

struct SegmentOptions {
    SegmentKind kind = SegmentKind::Choice;
    float minimum_width = 0; // of each segment
};

// A click chooses, and so do the arrows, from the segment that has the keyboard. The result is a choice that
// differs from `selected`. All segments are as wide as the longest text needs, or as the area has room for.
// `label` is not painted.
std::optional<std::size_t> segments(gui::Ui&, std::string_view label, std::size_t selected,
                                    std::span<std::string const> items, SegmentOptions const& = {});

} // namespace AiSelkwin::ui::widgets
