#pragma once

// Qt's events in the kit's own words. Only the window includes it.

#include "app/gui/event.h"

class QEvent;

namespace AiSelkwin::gui {

// Appends what the event says. False when it says nothing to the views.
bool translate(QEvent& event, std::vector<Event>& events);

} // namespace AiSelkwin::gui
