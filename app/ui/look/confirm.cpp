#include "app/ui/look/confirm.h"

#include "app/ui/look/dialog.h"
#include "app/ui/look/widgets.h"

#include <string>
#include <utility>

namespace AiSelkwin::ui::confirm {

using gui::Ui;
using widgets::ButtonKind;

namespace {

constexpr float above_buttons = 18;
constexpr float button_height = 34;

// The confirming button stands at the right edge. The other one gets the keyboard first.
Answer show_buttons(Ui& inside, std::string_view confirm_label, std::string_view cancel_label, bool first) {
    Ui row = inside.child(inside.place({inside.rest().width(), button_height}), "buttons", gui::Flow::Left);
    row.set_gap(12); // the focus ring fits between them
    auto const confirm = widgets::relief_button(row, confirm_label, ButtonKind::Danger, 0, "confirm");
    auto const cancel = widgets::relief_button(row, cancel_label, ButtonKind::Primary, 0, "cancel");
    if (first) inside.context().focus(cancel.id);
    // Whoever asks with a double click has not read the question yet.
    if (confirm.second_half || cancel.second_half) return Answer::Pending;
    if (cancel.clicked) return Answer::Cancelled;
    return confirm.clicked ? Answer::Confirmed : Answer::Pending;
}

// Enter reaches this place when neither button has the keyboard.
bool dismissed_by_key(Ui const& ui) {
    return ui.take<gui::KeyPressed>([](gui::KeyPressed const& press) {
        return press.key == gui::Key::Escape || (press.key == gui::Key::Enter && !press.repeated);
    }) > 0;
}

} // namespace

Answer ask(Ui const& window, ConfirmState& state, std::string_view question, std::string_view confirm_label,
           std::string_view cancel_label) {
    if (!state.shown) return Answer::Pending;
    bool const first = std::exchange(state.first_frame, false);
    Answer answer = Answer::Pending;
    std::string const title(question.substr(0, question.find('\n')));
    bool const beside = message::show_dialog(window, "question", {.title = title}, [&](Ui& inside) {
        message::show_dialog_text(inside, question, first);
        inside.space(above_buttons);
        answer = show_buttons(inside, confirm_label, cancel_label, first);
        if (dismissed_by_key(inside)) answer = Answer::Cancelled;
    });
    if (beside) answer = Answer::Cancelled;
    if (answer != Answer::Pending) {
        state = {};
        window.context().repaint();
    }
    return answer;
}

void show_working(Ui const& window, std::string_view message, std::string_view label) {
    message::show_dialog(window, "working", {.title = std::string(label)}, [&](Ui& inside) {
        message::show_dialog_text(inside, message, false);
        inside.space(above_buttons);
        // Inactive, but not as faint as other buttons are then: it is what there is to read.
        gui::Size const size{widgets::button_width(inside.context(), label), button_height};
        Ui const inactive = inside.disabled();
        auto const button = inactive.sense(inside.place(size), "label", gui::Senses::Nothing,
                                           {gui::Role::Button, std::string(label)});
        auto const face = widgets::paint_button(inactive, button, ButtonKind::Secondary, 10);
        widgets::paint_centred(inactive, face.rect, inside.layout(label, gui::strong(13)),
                               theme::palette_for(inside.context()).ink_3);
    });
}

} // namespace AiSelkwin::ui::confirm
