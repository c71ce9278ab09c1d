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
constexpr gui::Seconds double_click{0.4};

// The confirming button stands at the right edge. The other one gets the keyboard first.
Answer show_buttons(Ui& inside, std::string_view confirm_label, std::string_view cancel_label, bool first) {
    Ui row = inside.child(inside.place({inside.rest().width(), button_height}), "buttons", gui::Flow::Left);
    bool const confirmed =
        widgets::relief_button(row, confirm_label, ButtonKind::Danger, 0, "confirm").clicked;
    auto const cancel = widgets::relief_button(row, cancel_label, ButtonKind::Primary, 0, "cancel");
    if (first) inside.context().focus(cancel.id);
    if (cancel.clicked) return Answer::Cancelled;
    return confirmed ? Answer::Confirmed : Answer::Pending;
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
    gui::Instant const now = window.context().now();
    bool const first = std::exchange(state.first_frame, false);
    if (first) state.since = now;
    Answer answer = Answer::Pending;
    std::string const title(question.substr(0, question.find('\n')));
    bool const beside = message::show_dialog(window, "question", {.title = title}, [&](Ui& inside) {
        message::show_dialog_text(inside, question, first);
        inside.space(above_buttons);
        answer = show_buttons(inside, confirm_label, cancel_label, first);
        if (dismissed_by_key(inside)) answer = Answer::Cancelled;
    });
    // Whoever asks with a double click would otherwise see the question flash by.
    if (beside && now - state.since >= double_click) answer = Answer::Cancelled;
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
        gui::Rect const place = inside.place({inside.rest().width(), button_height});
        Ui inactive = inside.child(place, "button").disabled();
        widgets::relief_button(inactive, label, ButtonKind::Secondary);
    });
}

} // namespace AiSelkwin::ui::confirm
