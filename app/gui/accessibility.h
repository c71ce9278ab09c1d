#pragma once

// Offers the record of controls to screen readers through the desktop: the window is the root, every control
// with a role is a child of it. Only the window includes it.

#include "app/gui/context.h"

#include <QAccessible>
#include <map>

class QWindow;

namespace AiSelkwin::gui {

class Accessibility {
public:
    // `changed` draws a frame after a screen reader pressed or set something.
    Accessibility(QWindow& window, Context& context, std::function<void()> changed);
    ~Accessibility();
    Accessibility(Accessibility const&) = delete;
    Accessibility& operator=(Accessibility const&) = delete;

    QAccessibleInterface* root() const;
    void announce(); // after each frame: what changed since the last one

private:
    class Root;
    class Node;
    std::vector<Id> shown() const;
    void announce_focus(Control const* focused);

    QWindow& window_;
    Context& context_;
    std::function<void()> changed_;
    mutable QAccessible::Id root_ = 0;
    mutable std::map<std::uint64_t, QAccessible::Id> nodes_;
    std::vector<Id> announced_;
    std::optional<Control> focused_; // as it was announced
};

} // namespace AiSelkwin::gui
