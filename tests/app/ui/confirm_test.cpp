/*
 * Drives a yes-or-no question with clicks and keys on a test screen and checks which answer comes
 * out, and that a notice of work in progress lets nothing through. Each frame draws an Undo button
 * that opens the question, then asks; answers other than Pending pile up until a test collects
 * them. Tests open the question, act on it, then collect, so that no answer is left over for the
 * next round.
 */
#include "app/ui/look/confirm.h"
#include "app/ui/look/widgets.h"
#include "screen.h"

#include <gtest/gtest.h>

using namespace AiSelkwin;
using gui::Key;
using ui::confirm::Answer;
using ui::test::Screen;

namespace {

struct Question {
    std::string text = "Put « film.mp4 » in the trash?";
    ui::confirm::ConfirmState state{};
    std::vector<Answer> answers{};

    // Declared last because its lambda reads the members above, which must exist before the first
    // drawing. It captures this, so a Question must not be copied or moved.
    Screen screen{[this](gui::Ui& ui) {
        if (ui::widgets::relief_button(ui, "Undo", ui::widgets::ButtonKind::Secondary).clicked) state.open();
        auto const answer = ui::confirm::ask(ui, state, text, "Delete", "Keep");
        if (answer != Answer::Pending) answers.push_back(answer);
    }};

    void open() {
        state.open();
        screen.frame();
        // Clicks that come right after the question opens are ignored, so a second has to pass
        // before a test can act on it.
        screen.after(1);
    }
    Answer answer() { // to what was done since the last one
        screen.frame();
        Answer const last = answers.empty() ? Answer::Pending : answers.back();
        EXPECT_LE(answers.size(), 1u);
        // The question must stay up exactly as long as it has no answer.
        EXPECT_EQ(state.shown, last == Answer::Pending);
        answers.clear();
        return last;
    }
};

std::string long_text(std::string const& first) {
    std::string text = first;
    for (int i = 0; i < 100; i++)
        text += "\nfile " + std::to_string(i);
    return text;
}

} // namespace

TEST(Confirm, OnlyTheButtonConfirms) {
    Question question;
    gui::Point const outside{5, 300};
    struct {
        char const* what;
        std::function<void(Screen&)> act;
        Answer answer;
    } const cases[] = {
        {"nothing", [](Screen&) {}, Answer::Pending},
        {"a click on the question",
         [](Screen& s) {
             // Nine above the corner of the button lies on the question but on neither button.
             s.click(s.control("Delete").rect.corner() - gui::Point{0, 9});
         },
         Answer::Pending},
        {"Enter", [](Screen& s) { s.key(Key::Enter); }, Answer::Cancelled},
        {"Enter after a click that left the buttons",
         [](Screen& s) {
             s.click(s.control("Delete").rect.corner() - gui::Point{0, 9});
             s.key(Key::Enter);
         },
         Answer::Cancelled},
        {"Escape", [](Screen& s) { s.key(Key::Escape); }, Answer::Cancelled},
        {"a click beside it", [&](Screen& s) { s.click(outside); }, Answer::Cancelled},
        {"Keep", [](Screen& s) { s.click("Keep"); }, Answer::Cancelled},
        {"Delete", [](Screen& s) { s.click("Delete"); }, Answer::Confirmed},
        {"Delete by keyboard",
         [](Screen& s) {
             // The focus starts on Keep, which is why Enter alone cancels; one Tab moves it to
             // Delete.
             s.key(Key::Tab);
             s.key(Key::Enter);
         },
         Answer::Confirmed},
    };
    for (auto const& c : cases) {
        // A Pending case leaves the question up and the next case acts on that same one; only an
        // answered question is opened again.
        if (!question.state.shown) question.open();
        c.act(question.screen);
        EXPECT_EQ(question.answer(), c.answer) << c.what;
    }
}

TEST(Confirm, ADoubleClickThatAsksDoesNotAnswer) {
    Question question;
    gui::Point const undo = question.screen.control("Undo").rect.centre();
    question.screen.click(undo);
    question.screen.after(0.05);
    // Same point, 0.05 s after the click that asked: it must be swallowed. After a further second
    // the same click counts and cancels.
    question.screen.click(undo);
    EXPECT_EQ(question.answer(), Answer::Pending);
    question.screen.after(1);
    question.screen.click(undo);
    EXPECT_EQ(question.answer(), Answer::Cancelled);
}

TEST(Confirm, ALongTextScrollsUnderItsHeadingAndStartsAtTheTop) {
    Question question;
    question.text = long_text("These files go:");
    // The second round finds the list at its top again only if opening resets the scrolling that
    // the first round left behind.
    for (int round = 0; round < 2; round++) {
        question.open();
        auto const& screen = question.screen;
        float const heading = screen.text("These files go:").top;
        auto const buttons = screen.control("Keep").rect;
        EXPECT_LT(buttons.bottom, 600);
        // Gives 0 if no painted text begins with the first file.
        auto const list_top = [&] {
            for (auto const& painted : screen.context.last().texts)
                if (painted.text.starts_with("file 0")) return painted.rect.top;
            return 0.f;
        };
        float const top = list_top();
        EXPECT_GT(top, heading);
        question.screen.key(Key::PageDown);
        question.screen.key(Key::Down);
        question.screen.after(1);
        EXPECT_LT(list_top(), top - 300);
        EXPECT_EQ(screen.text("These files go:").top, heading);
        EXPECT_TRUE(screen.control("Keep").focused);
        question.screen.key(Key::Escape);
        // Takes the Cancelled that Escape caused; left in place, it would make two answers in the
        // second round.
        question.answer();
    }
}

TEST(Confirm, AWorkingNoticeCannotBeLeft) {
    int clicks = 0;
    Screen screen([&](gui::Ui& ui) {
        clicks += ui::widgets::relief_button(ui, "Undo", ui::widgets::ButtonKind::Secondary).clicked;
        ui::confirm::show_working(ui, "film.mp4", "Moving the files to the trash…");
    });
    // Wait out the time in which a fresh question ignores clicks, so that it is the notice itself
    // that stops these.
    screen.after(1);
    screen.click("Undo");
    screen.click(screen.text("Moving the files to the trash…").centre());
    screen.key(Key::Escape);
    EXPECT_EQ(clicks, 0);
    EXPECT_TRUE(screen.context.last().shows("film.mp4"));
}
