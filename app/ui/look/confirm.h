#pragma once

// The question before something that cannot be taken back, and the notice while it is done. Both lie over the
// whole window and are called in every frame that shows them:
//
//     if (wants_to_delete) question.open();
//     if (confirm::ask(window, question, tr("…Question"), tr("…Delete"), tr("…Cancel")) == Answer::Confirmed)
//         delete_it();

#include "app/gui/ui.h"

#include <string_view>

namespace AiSelkwin::ui::confirm {

// The question's place in the state of whoever asks it.
struct ConfirmState {
    bool shown = false;
    bool first_frame = false;

    void open() { shown = first_frame = true; }
};

enum class Answer : std::uint8_t { Pending, Cancelled, Confirmed };

// Pending, and nothing drawn, while the question is not open. An answer closes it. Enter, Escape and a click
// beside the question all cancel: only its button confirms.
Answer ask(gui::Ui const& window, ConfirmState&, std::string_view question, std::string_view confirm_label,
           std::string_view cancel_label);

// Keeps the user from everything else. `label` says what is being done, on a button that cannot be pressed.
void show_working(gui::Ui const& window, std::string_view message, std::string_view label);

} // namespace AiSelkwin::ui::confirm
