#include "app/gui/edit.h"

#include "tests/support/bench.h"

namespace AiSelkwin::gui {
namespace {

using aiselkwin_core::SecretText;

constexpr Modifiers ctrl{.ctrl = true};
constexpr Modifiers shift{.shift = true};

struct Text {
    std::string text;
};

// One field of 200 points' width at the top left.
struct Field : Text, Bench {
    explicit Field(std::string given = {}, bool lines = false)
        : Text{std::move(given)}, Bench([this, lines](Ui& ui) {
              edit(ui, {0, 0, 200, lines ? 200.f : 34.f}, "name", text, {.name = "Name", .lines = lines});
          }) {
        click("Name");
        press(Key::End, ctrl);
    }
};

TEST(Edit, WritesEveryScriptAndDeletesWhatReadsAsOneCharacter) {
    Field field;
    field.type("é📷日本");
    EXPECT_EQ(field.text, "é📷日本");
    field.press(Key::Home);
    field.press(Key::Right);
    field.press(Key::Del);
    EXPECT_EQ(field.text, "é日本");
    field.press(Key::Z, ctrl);
    EXPECT_EQ(field.text, "é📷日本");
    field.press(Key::Z, {.ctrl = true, .shift = true});
    EXPECT_EQ(field.text, "é日本");

    field.text = "e\u0301👨‍👩‍👧x"; // an accent of its own; a family of three joined people
    field.frame();
    for (std::string_view left : {"e\u0301👨‍👩‍👧", "e\u0301", ""}) {
        field.press(Key::Backspace);
        EXPECT_EQ(field.text, left);
    }
}

TEST(Edit, SelectsByKeyboardAndByPointer) {
    Field field("one two three");
    field.press(Key::Left, {.ctrl = true, .shift = true});
    field.act({Cut{}});
    EXPECT_EQ(field.clipboard, "three");
    EXPECT_EQ(field.text, "one two ");

    Point const start{1, 17};
    field.act({PointerPressed{start}, PointerMoved{{199, 17}}, PointerReleased{{199, 17}}});
    field.act({Copy{}});
    EXPECT_EQ(field.clipboard, "one two ");
    field.act({PointerPressed{start}, PointerMoved{{25, 17}}, PointerReleased{{25, 17}}, Typed("ONE")});
    EXPECT_EQ(field.text, "ONE two ") << "what is typed right after the pointer replaces what it selected";
    field.press(Key::Z, ctrl);
    field.frame(Bench::click_at(start), Seconds(1));
    field.frame(Bench::click_at(start), Seconds(0.1));
    field.type("1");
    EXPECT_EQ(field.text, "1 two ");
    field.press(Key::A, ctrl);
    field.act({Paste("a\r\nb")});
    EXPECT_EQ(field.text, "a b") << "one line stays one line";
}

TEST(Edit, WrappedRowsScrollAndTheCaretKeepsItsColumn) {
    Field field("", true);
    field.type("first row");
    field.press(Key::Enter, shift);
    field.type("x");
    field.press(Key::Enter);
    field.type("third row");
    field.press(Key::Up);
    field.press(Key::Up);
    field.type("!");
    EXPECT_EQ(field.text, "first row!\nx\nthird row");
    field.press(Key::Down, shift);
    field.press(Key::Del);
    EXPECT_EQ(field.text, "first row!\nthird row");

    field.text = std::string(400, 'w');
    field.press(Key::End, ctrl);
    Frame const frame = field.frame();
    ASSERT_TRUE(frame.caret);
    EXPECT_GT(frame.caret->top, 150);
    EXPECT_LE(frame.caret->bottom, 200);
}

TEST(Edit, ShowsAnInputMethodsTextWithoutTakingItYet) {
    Field field("ab");
    field.press(Key::Left);
    field.act({Composing("にほ", 6)});
    EXPECT_TRUE(field.shows("aにほb"));
    EXPECT_EQ(field.text, "ab");
    field.act({Typed("日本"), Composing("", 0)});
    EXPECT_EQ(field.text, "a日本b");
}

TEST(Edit, TextReachesTheFieldThatHasTheFocusWhenItIsTyped) {
    std::string first, second;
    Bench bench([&](Ui& ui) {
        edit(ui, {0, 0, 200, 34}, "first", first, {.name = "First"});
        edit(ui, {0, 50, 200, 84}, "second", second, {.name = "Second"});
    });
    Point const at = bench.control("First").rect.centre();
    std::vector<Event> all = Bench::click_at(at);
    all.push_back(Typed("1"));
    all.push_back(KeyPressed{Key::Tab});
    all.push_back(Typed("2"));
    all.push_back(PointerPressed{at});
    all.push_back(PointerReleased{at});
    all.push_back(KeyPressed{Key::End});
    all.push_back(Typed("3"));
    bench.act(std::move(all));
    EXPECT_EQ(first, "13");
    EXPECT_EQ(second, "2");
}

TEST(Edit, APasswordIsNeitherShownNorCopied) {
    SecretText key("sé");
    Bench bench([&](Ui& ui) { edit(ui, {0, 0, 200, 34}, "key", key, {.name = "Key", .masked = true}); });
    bench.click("Key");
    bench.press(Key::End);
    bench.type("1");
    bench.press(Key::Left);
    bench.press(Key::Left);
    bench.press(Key::Del);
    EXPECT_EQ(key.view(), "s1");
    bench.press(Key::A, ctrl);
    bench.act({Copy{}});
    EXPECT_EQ(bench.clipboard, "");
    EXPECT_EQ(bench.control("Key").access.value, "");
    EXPECT_TRUE(bench.context.last().texts.empty());
}

TEST(Edit, TheViewMayTakeEnterBeforeTheField) {
    std::string text, sent;
    Bench bench([&](Ui& ui) {
        if (ui.context().focused() == ui.id("composer") && ui.take(Key::Enter, {}, Match::Exact))
            sent = std::exchange(text, "");
        edit(ui, {0, 0, 300, 68}, "composer", text, {.name = "Ask", .lines = true});
    });
    bench.click("Ask");
    bench.type("one");
    bench.press(Key::Enter, shift);
    bench.type("two");
    bench.press(Key::Enter);
    EXPECT_EQ(sent, "one\ntwo");
    EXPECT_EQ(text, "");
}

} // namespace
} // namespace AiSelkwin::gui
