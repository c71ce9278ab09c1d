#pragma once

// The ways in which the system ends the program: a signal of the session, of a terminal (Ctrl+C) or of another
// program, or a display that is gone. Left alone, each would lose what is saved at the end.

#include "core/base/wake.h"

#include <functional>

namespace AiSelkwin::platform::ending {

// Called for the first signal, on a thread of its own. A second one ends the program at once.
void on_signal(aiselkwin_core::Wake close);

// Qt leaves the program from within when its connection to the display breaks. `save` is then called on the
// window's thread, for as long as this object lives.
class LostDisplay {
public:
    explicit LostDisplay(std::function<void()> save);
    ~LostDisplay();
    LostDisplay(LostDisplay const&) = delete;
    LostDisplay& operator=(LostDisplay const&) = delete;
};

} // namespace AiSelkwin::platform::ending
