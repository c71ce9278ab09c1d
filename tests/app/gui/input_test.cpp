/*
 * Runs small views on a bench and checks who gets the clicks, the keys, the wheel and the
 * keyboard's focus. Each view is a closure that is called anew for a frame: it reads locals of its
 * test, such as whether a dialog is open, and writes what its controls answered back into them. A
 * test therefore changes a local, sends a frame or an event through the bench, and compares
 * afterwards. Clicks are added up or latched in a flag, because the answer of a later frame would
 * overwrite a plain assignment.
 */
#include "app/gui/edit.h"
#include "tests/support/bench.h"

namespace AiSelkwin::gui {
namespace {

// The name serves twice: as the control's id within its Ui and, in the role, as the text by which
// the bench finds it. The rect comes from the flow of the Ui, so the order of calls decides where
// the buttons stand.
Response button(Ui& ui, std::string_view name) {
    Rect const rect = ui.place({100, 30});
    ui.painter().text(rect.corner(), ui.layout(name, strong(13)), black);
    return ui.sense(rect, name, Senses::Button, {Role::Button, std::string(name)});
}

TEST(Input, APressAndItsReleaseWithinOneFrameAreAClick) {
    int clicks = 0, double_clicks = 0;
    Bench bench([&](Ui& ui) {
        Response const send = button(ui, "Send");
        clicks += send.clicked;
        double_clicks += send.double_clicked;
    });
    bench.click("Send");
    EXPECT_EQ(clicks, 1);
    EXPECT_EQ(double_clicks, 0);

    // Only the second press is near enough in time to count as double.
    Point const at = bench.control("Send").rect.centre();
    bench.frame(Bench::click_at(at));
    bench.frame(Bench::click_at(at), Seconds(0.1));
    // One from click() and one from each of the two frames, 1 + 2 = 3: the second half of a double
    // click is still a click.
    EXPECT_EQ(clicks, 3);
    EXPECT_EQ(double_clicks, 1);
}

// "Close" goes with its first click, and bares "Delete".
TEST(Input, TellsTheSecondHalfOfADoubleClickWhoeverGotTheFirst) {
    Point const away{400, 400}, here{50, 15};
    auto const click = Bench::click_at(here);
    // A click is two events, the press and the release, so "twice" brings four of them in a single
    // frame.
    std::vector<Event> const enter{KeyPressed{Key::Enter}}, twice{click[0], click[1], click[0], click[1]};
    struct {
        std::string_view what;
        std::vector<Event> first, between, second;
        double later;
        // What the click that reaches "Delete" has to report, although the first half went to
        // "Close", a control with another id.
        bool second_half;
    } const cases[] = {
        {"a double click", click, {}, click, 0.1, true},
        {"two clicks", click, {}, click, 0.6, false},
        {"a click somewhere else in between",
         click,
         {PointerMoved{away}, PointerMoved{here}},
         click,
         0.1,
         false},
        {"more than a double click", twice, {}, twice, 0.1, true},
        {"Enter twice", enter, {}, enter, 0.1, true},
        {"Enter, and later again", enter, {}, enter, 0.6, false},
        {"Enter, Tab, Enter", enter, {KeyPressed{Key::Tab}}, enter, 0.1, false},
    };
    for (auto const& c : cases) {
        bool covered = true;
        std::vector<bool> deleted;
        Bench bench([&](Ui& ui) {
            Response const top = button(ui, covered ? "Close" : "Delete");
            // Reads "covered" before the next line clears it; in the other order the click that
            // closes would be recorded as a deletion too.
            if (top.clicked && !covered) deleted.push_back(top.second_half);
            if (top.clicked) covered = false;
            // The id changes along with the name, so the focus is set again in each frame. This
            // lets the Enter cases reach "Delete" without a Tab, and undoes the Tab of the last
            // case.
            ui.context().focus(top.id);
        });
        bench.frame();
        bench.frame(c.first);
        EXPECT_FALSE(covered) << c.what;
        bench.frame(c.between, Seconds(0.01));
        // A frame in which "Delete" already stands before the second input comes. The pauses add
        // up: 0.01 + 0.01 + 0.1 seconds make a double click, with 0.6 at the end they do not.
        bench.frame({}, Seconds(0.01));
        bench.frame(c.second, Seconds(c.later));
        // Compares the whole vector, so "Delete" must have been clicked in exactly one frame, even
        // where that frame brought two clicks.
        EXPECT_EQ(deleted, std::vector{c.second_half}) << c.what;
    }
}

TEST(Input, ADisabledControlTakesNothingButCanExplainItself) {
    bool clicked = false, hovered = false, pointed = false;
    Bench bench([&](Ui& ui) {
        // A second Ui for the same place: what is made through it is disabled, while "ui" itself
        // stays as it was.
        Ui off = ui.disabled();
        Response const send = button(off, "Send");
        clicked |= send.clicked;
        hovered |= send.hovered;
        pointed |= send.pointed;
    });
    bench.click("Send");
    bench.press(Key::Tab);
    bench.press(Key::Enter);
    EXPECT_FALSE(clicked);
    EXPECT_FALSE(hovered);
    // "pointed" still tells that the pointer is there, which a tooltip can build on, while
    // "hovered" stays false so that nothing looks ready to be clicked.
    EXPECT_TRUE(pointed);
    EXPECT_FALSE(bench.context.focused());
}

TEST(Input, TheKeyboardReachesEveryControl) {
    std::string pressed;
    Bench bench([&](Ui& ui) {
        // Made before "Above" though it lies lower. Tab comes to "Above" last, so it does not go
        // by height between the two.
        Ui row = ui.child({0, 100, 800, 130}, "row", Flow::Right);
        for (auto name : {"One", "Two", "Three"})
            if (button(row, name).clicked) pressed += name;
        if (button(ui, "Above").clicked) pressed += "Above";
    });
    // The fifth name shows that Tab starts over after the last control.
    for (auto name : {"One", "Two", "Three", "Above", "One"}) {
        bench.press(Key::Tab);
        EXPECT_TRUE(bench.control(name).focused) << name;
    }
    bench.press(Key::Tab, {.shift = true});
    EXPECT_TRUE(bench.control("Above").focused);
    // Arrows go by place, not by the order of Tab: down from "Above" to "One" in the row at 100,
    // then right to "Two". Space and Enter each press it, hence "TwoTwo".
    bench.press(Key::Down);
    EXPECT_TRUE(bench.control("One").focused);
    bench.press(Key::Right);
    bench.press(Key::Space);
    bench.press(Key::Enter);
    EXPECT_EQ(pressed, "TwoTwo");
    bench.press(Key::Escape);
    EXPECT_FALSE(bench.context.focused());
}

TEST(Input, TabLeadsThroughARowAsItIsReadAndGoesOnWhereAControlHasGone) {
    bool has_stop = true, asks = false;
    Bench bench([&](Ui& ui) {
        if (asks)
            ui.modal("question", {.width = 200}, [&](Ui& question) {
                // One click ends both the dialog and "Middle", the control that had the keyboard
                // before the dialog opened.
                if (button(question, "Yes").clicked) asks = has_stop = false;
            });
        Ui row = ui.child({0, 0, 800, 30}, "row", Flow::Left);
        // With Flow::Left the first button made stands rightmost, so reading order runs against
        // the order of calls. The string_view makes the comparison one of text; two plain literals
        // would be compared by address.
        for (auto name : {"Right", "Middle", "Left"})
            if (has_stop || name != std::string_view("Middle")) button(row, name);
        Ui below = ui.child({0, 100, 800, 130}, "below");
        button(below, "Below");
    });
    auto const expect_next = [&](std::string_view name, bool backwards = false) {
        bench.press(Key::Tab, {.shift = backwards});
        EXPECT_TRUE(bench.control(name).focused) << name;
    };
    expect_next("Left");
    expect_next("Middle");
    // Takes "Middle" away while it has the keyboard. The focus is gone after that, but its place
    // is remembered: the next Tab leads to "Right", as it would have from "Middle".
    has_stop = false;
    bench.frame();
    bench.frame();
    EXPECT_FALSE(bench.context.focused());
    expect_next("Right");
    expect_next("Below");
    expect_next("Right", true);
    has_stop = true;
    expect_next("Middle", true);
    // The same going backwards: from the place of "Middle" the way leads to "Left".
    has_stop = false;
    bench.frame();
    bench.frame();
    expect_next("Left", true);

    has_stop = true;
    expect_next("Middle");
    asks = true;
    bench.frame();
    expect_next("Yes");
    bench.press(Key::Enter);
    // Closing the dialog would give the keyboard back to "Middle", which went with the same click,
    // so Tab goes on from where it stood.
    expect_next("Right");
}

TEST(Input, WhoeverHasGoneLeavesTheKeyboardToItsHeir) {
    struct {
        std::string_view button; // is pressed, and goes with what it did
        bool asks;               // first, in a dialog
        // What the field holds in the end: the typed text if the keyboard was passed on to it,
        // nothing if the button had no heir.
        std::string_view written;
    } const cases[] = {
        {"Heard", false, "at once"},
        {"Heard", true, "at once"},
        {"Alone", false, ""},
        {"Alone", true, ""},
    };
    for (auto const& c : cases) {
        SCOPED_TRACE(testing::Message() << c.button << (c.asks ? " asks" : ""));
        bool there = true, question = false;
        std::string text;
        Bench bench([&](Ui& ui) {
            Id const field = edit(ui, ui.place({100, 30}), "field", text, {.name = "Field"}).id;
            // Controls made through "area" name the field as their heir. The dialog below is made
            // from "area" too, so its "Yes" passes the keyboard on in the same way.
            Ui area = c.button == "Heard" ? ui.with_heir(field) : ui;
            // Assigns to one of two flags: without a dialog "there" becomes false and the button
            // goes at once; with one "question" becomes true and the button stays until "Yes".
            if (there && button(area, c.button).clicked) (c.asks ? question : there) = c.asks;
            if (question)
                area.modal("question", {.width = 200}, [&](Ui& box) {
                    if (button(box, "Yes").clicked) question = there = false;
                });
        });
        bench.press(Key::Tab);
        bench.press(Key::Tab);
        ASSERT_TRUE(bench.control(c.button).focused);
        if (c.asks) {
            bench.press(Key::Enter);
            bench.press(Key::Tab);
        }
        // Both events come in one batch, so the text must find the field although the button, or
        // the dialog, goes only with the Enter right before it.
        bench.act({KeyPressed{Key::Enter}, Typed("at once")}); // by somebody quick
        EXPECT_FALSE(there);
        EXPECT_EQ(text, c.written);
    }
}

TEST(Input, ViewsTakeKeysByTheModifiersThatMatter) {
    struct {
        Modifiers wanted, pressed;
        // Usual overlooks a Shift or Alt that was not asked for, but not a Ctrl, and a modifier
        // that was asked for must be down. Exact allows no difference at all.
        Match match;
        bool taken;
    } const cases[] = {
        {{}, {.shift = true, .alt = true}, Match::Usual, true},
        {{}, {.ctrl = true}, Match::Usual, false},
        {{.shift = true}, {}, Match::Usual, false},
        {{.ctrl = true}, {.ctrl = true}, Match::Usual, true},
        {{}, {.shift = true}, Match::Exact, false},
        {{}, {}, Match::Exact, true},
    };
    for (auto const& c : cases) {
        int taken = 0, left = 0;
        Bench bench([&](Ui& ui) {
            taken += ui.take(Key::Enter, c.wanted, c.match);
            // Comes second on purpose: it gets the key only if the line above left it, which shows
            // that a key once taken is gone for whoever asks later.
            left += ui.take(Key::Enter, c.pressed, Match::Exact);
        });
        bench.press(Key::Enter, c.pressed);
        EXPECT_EQ(taken, c.taken);
        EXPECT_EQ(left, !c.taken);
    }
}

TEST(Layers, MenusAndQuestionsTakeTheKeysBeforeWhatLiesUnderThem) {
    int escapes = 0;
    bool menu_open = false, question = false, under = false, chosen = false;
    Bench bench([&](Ui& ui) {
        escapes += ui.take(Key::Escape); // asks first, and still comes last
        Response const menu = button(ui, "Menu");
        if (menu.clicked) menu_open = !menu_open;
        if (button(ui, "Under").clicked) under = true;
        // The popup answers true when it wants to close, on Escape or a click outside. It is given
        // the id of "Menu" so that a click there is left to the toggle above.
        if (menu_open && ui.popup("menu", {0, 40, 200, 140}, menu.id, [&](Ui& list) {
                if (button(list, "Copy").clicked) chosen = true;
            }))
            menu_open = false;
        if (question) {
            Ui const shell = ui;
            shell.modal("question", {.title = "Sure?", .width = 300}, [&](Ui& box) {
                if (button(box, "Keep").clicked || box.take(Key::Escape)) question = false;
            });
        }
    });
    bench.click("Menu");
    EXPECT_TRUE(bench.shows("Copy"));
    bench.click("Copy"); // it lies over "Under"
    EXPECT_TRUE(chosen);
    EXPECT_FALSE(under);
    bench.press(Key::Escape);
    EXPECT_FALSE(bench.shows("Copy"));
    EXPECT_EQ(escapes, 0);
    bench.press(Key::Escape);
    EXPECT_EQ(escapes, 1);

    bench.click("Menu");
    bench.click("Menu");
    EXPECT_FALSE(menu_open) << "its owner closes it, instead of closing and opening it again";
    bench.click("Menu");
    bench.act(Bench::click_at({700, 500}));
    EXPECT_FALSE(menu_open);

    question = true;
    // The flag alone changes nothing on the screen; the view has to run again before "Keep" can be
    // found.
    bench.act({});
    EXPECT_TRUE(bench.shows("Keep"));
    bench.click("Under");
    EXPECT_FALSE(under);
    bench.press(Key::Tab);
    EXPECT_TRUE(bench.control("Keep").focused);
    bench.press(Key::Escape);
    EXPECT_FALSE(question);
    // Still 1 from before: the dialog took this Escape, though the view asks for it first.
    EXPECT_EQ(escapes, 1);
}

TEST(Scroll, OnlyTheRowsInViewAreMade) {
    int first = -1, last = -1;
    Bench bench([&](Ui& ui) {
        ui.scroll("files", {0, 0, 300, 380}, {.content = 2000 * 38}, [&](Ui& list, Visible visible) {
            first = static_cast<int>(visible.top / 38);
            // Rounded up, so that a row of which just a part is in view is made as well.
            last = static_cast<int>(std::ceil(visible.bottom / 38));
            for (int i = first; i < last; i++)
                list.sense(
                    Rect::at({list.rect().left, list.rect().top + static_cast<float>(i) * 38}, {300, 38}), i,
                    Senses::Clicks, {Role::Row, std::to_string(i)});
        });
    });
    // Making the bench has already run the view, otherwise both would still be -1. 380 / 38 gives
    // ten rows.
    EXPECT_EQ(first, 0);
    EXPECT_EQ(last, 10);
    bench.act({Scrolled{{50, 50}, {0, -60}}});
    bench.frame();
    // Scrolled by 60, the view spans 60 to 440: 60 / 38 = 1.6 goes down to 1, 440 / 38 = 11.6 goes
    // up to 12, and row 1 starts at 38 - 60 = -22.
    EXPECT_EQ(first, 1);
    EXPECT_EQ(last, 12);
    EXPECT_EQ(bench.control("1").rect.top, -22);
}

TEST(Scroll, ItsEndStaysInViewUntilTheUserScrollsUp) {
    int rows = 30;
    ScrollState state;
    Bench bench([&](Ui& ui) {
        state = ui.scroll("chat", {0, 0, 300, 200}, {.stick_to_end = true}, [&](Ui& list, Visible) {
            list.set_gap(0);
            for (int i = 0; i < rows; i++)
                list.place({300, 20});
        });
    });
    // 30 rows of 20 less the 200 in view; without a gap the numbers stay even. With 40 rows the
    // end is at 600. Scrolled back by 100 it stays at 500, though 50 rows would put the end at
    // 800.
    EXPECT_EQ(state.offset, 400);
    rows = 40;
    bench.act({});
    EXPECT_EQ(state.offset, 600);
    bench.act({Scrolled{{50, 50}, {0, 100}}});
    bench.frame();
    rows = 50;
    bench.act({});
    EXPECT_EQ(state.offset, 500);
}

TEST(Scroll, ItsEndIsFollowedOnlyAsFarAsWhatMustStayInView) {
    int rows = 10;
    ScrollState state;
    std::optional<float> keep;
    Bench bench([&](Ui& ui) {
        ScrollOptions const options{
            .content = 20.f * static_cast<float>(rows), .stick_to_end = true, .keep = keep};
        state = ui.scroll("chat", {0, 0, 300, 200}, options, [](Ui&, Visible) {});
    });
    auto const grow_to = [&](int count) {
        rows = count;
        bench.act({});
        return state.offset;
    };
    keep = 160;
    // The end is at 15 * 20 - 200 = 100, before the 160 to be kept. With 30 rows it would be at
    // 400, so the following stops at 160.
    EXPECT_EQ(grow_to(15), 100);
    EXPECT_EQ(grow_to(30), 160);
    bench.act({Scrolled{{50, 50}, {0, -1000}}}); // the user reads on
    while (state.offset < 400)
        bench.frame();
    // Once the user has gone past "keep" to the end, it no longer holds the view back: 35 * 20 -
    // 200 = 500.
    EXPECT_EQ(grow_to(35), 500);
    keep.reset();
    EXPECT_EQ(grow_to(40), 600);
}

TEST(Scroll, ANamedAreaIsMovedByTheKeyboard) {
    ScrollState state;
    Bench bench([&](Ui& ui) {
        state = ui.scroll("about", {0, 0, 300, 200}, {.name = "About"}, [&](Ui& text, Visible) {
            text.label("Licences", body(13), black);
            text.place({300, 1000});
        });
    });
    bench.press(Key::Tab);
    ASSERT_TRUE(state.focused);
    float const end = state.content - 200;
    struct {
        Key key;
        // Each case starts where the one before ended. A page is 160, the 200 in view less 40, and
        // an arrow moves by 40; at the end a further page changes nothing.
        float offset;
    } const cases[] = {{Key::PageDown, 160}, {Key::Down, 200},    {Key::End, end},
                       {Key::PageDown, end}, {Key::Up, end - 40}, {Key::Home, 0}};
    for (auto const& c : cases) {
        bench.press(c.key);
        // Three seconds in steps, for the movement to come to rest before the offset is compared.
        for (int i = 0; i < 30; i++)
            bench.frame({}, Seconds(0.1));
        EXPECT_EQ(state.offset, c.offset);
    }
}

} // namespace
} // namespace AiSelkwin::gui
