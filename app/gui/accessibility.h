#pragma once

// Offers what a frame shows to screen readers, dictation and the like through the desktop. The window is the
// root; who belongs to whom below it is said by Spoken. Only the window includes it.

#include "app/gui/context.h"
#include "app/gui/spoken.h"

#include <QAccessible>
#include <map>

class QWindow;

namespace AiSelkwin::gui {

class Accessibility {
public:
    using Tell = void (*)(QAccessibleEvent*);
    // `changed` draws a frame after a screen reader pressed or set something.
    Accessibility(QWindow& window, Context& context, std::function<void()> changed,
                  Tell teller = &QAccessible::updateAccessibility);
    ~Accessibility();
    Accessibility(Accessibility const&) = delete;
    Accessibility& operator=(Accessibility const&) = delete;

    QAccessibleInterface* root() const;
    void announce(); // after each frame that somebody listens to: what changed since the last one

private:
    class Root;
    class Node;
    Spoken const& spoken() const;            // of the last frame
    QAccessibleInterface* node(Id id) const; // the window itself for none
    void tell(QAccessibleEvent&& event) const { tell_(&event); }
    void announce_tree(Spoken const& before);
    void announce_focus();
    void announce_value(Control const& focused);
    void announce_text(Control const& focused);

    QWindow& window_;
    Context& context_;
    std::function<void()> changed_;
    Tell tell_;
    mutable QAccessible::Id root_ = 0;
    mutable std::map<std::uint64_t, QAccessible::Id> nodes_;
    mutable Spoken spoken_;
    mutable std::uint64_t spoken_frame_ = 0;
    Spoken announced_;
    std::optional<Control> focused_; // as it was announced
};

} // namespace AiSelkwin::gui
