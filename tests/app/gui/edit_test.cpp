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
        press(Key::end, ctrl);
    }
};

TEST(Edit, WritesEveryScriptAndDeletesWhatReadsAsOneCharacter) {
    Field field;
    field.type("é📷日本");
    EXPECT_EQ(field.text, "é📷日本");
    field.press(Key::home);
    field.press(Key::right);
    field.press(Key::del);
    EXPECT_EQ(field.text, "é日本");
    field.press(Key::z, ctrl);
    EXPECT_EQ(field.text, "é📷日本");
    field.press(Key::z, {.ctrl = true, .shift = true});
    EXPECT_EQ(field.text, "é日本");

    field.text = "e\u0301👨‍👩‍👧x"; // an accent of its own; a family of three joined people
    field.frame();
    for (std::string_view left : {"e\u0301👨‍👩‍👧", "e\u0301", ""}) {
        field.press(Key::backspace);
        EXPECT_EQ(field.text, left);
    }
}

TEST(Edit, SelectsByKeyboardAndByPointer) {
    Field field("one two three");
    field.press(Key::left, {.ctrl = true, .shift = true});
    field.act({Cut{}});
    EXPECT_EQ(field.clipboard, "three");
    EXPECT_EQ(field.text, "one two ");

    Point const start{1, 17};
    field.act({PointerPressed{start}, PointerMoved{{199, 17}}, PointerReleased{{199, 17}}});
    field.act({Copy{}});
    EXPECT_EQ(field.clipboard, "one two ");
    field.act({PointerPressed{start}, PointerMoved{{25, 17}}, PointerReleased{{25, 17}}, Typed("ONE")});
    EXPECT_EQ(field.text, "ONE two ") << "what is typed right after the pointer replaces what it selected";
    field.press(Key::z, ctrl);
    field.frame(Bench::click_at(start), Seconds(1));
    field.frame(Bench::click_at(start), Seconds(0.1));
    field.type("1");
    EXPECT_EQ(field.text, "1 two ");
    field.press(Key::a, ctrl);
    field.act({Paste("a\r\nb")});
    EXPECT_EQ(field.text, "a b") << "one line stays one line";
}

TEST(Edit, WrappedRowsScrollAndTheCaretKeepsItsColumn) {
    Field field("", true);
    field.type("first row");
    field.press(Key::enter, shift);
    field.type("x");
    field.press(Key::enter);
    field.type("third row");
    field.press(Key::up);
    field.press(Key::up);
    field.type("!");
    EXPECT_EQ(field.text, "first row!\nx\nthird row");
    field.press(Key::down, shift);
    field.press(Key::del);
    EXPECT_EQ(field.text, "first row!\nthird row");

    field.text = std::string(400, 'w');
    field.press(Key::end, ctrl);
    Frame const frame = field.frame();
    ASSERT_TRUE(frame.caret);
    EXPECT_GT(frame.caret->top, 150);
    EXPECT_LE(frame.caret->bottom, 200);
}

TEST(Edit, ShowsAnInputMethodsTextWithoutTakingItYet) {
    Field field("ab");
    field.press(Key::left);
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
    all.push_back(KeyPressed{Key::tab});
    all.push_back(Typed("2"));
    all.push_back(PointerPressed{at});
    all.push_back(PointerReleased{at});
    all.push_back(KeyPressed{Key::end});
    all.push_back(Typed("3"));
    bench.act(std::move(all));
    EXPECT_EQ(first, "13");
    EXPECT_EQ(second, "2");
}

TEST(Edit, APasswordIsNeitherShownNorCopied) {
    SecretText key("sé");
    Bench bench([&](Ui& ui) { edit(ui, {0, 0, 200, 34}, "key", key, {.name = "Key", .masked = true}); });
    bench.click("Key");
    bench.press(Key::end);
    bench.type("1");
    bench.press(Key::left);
    bench.press(Key::left);
    bench.press(Key::del);
    EXPECT_EQ(key.view(), "s1");
    bench.press(Key::a, ctrl);
    bench.act({Copy{}});
    EXPECT_EQ(bench.clipboard, "");
    EXPECT_EQ(bench.control("Key").access.value, "");
    EXPECT_TRUE(bench.context.last().texts.empty());
}

TEST(Edit, TheViewMayTakeEnterBeforeTheField) {
    std::string text, sent;
    Bench bench([&](Ui& ui) {
        if (ui.context().focused() == ui.id("composer") && ui.take(Key::enter, {}, Match::exact))
            sent = std::exchange(text, "");
        edit(ui, {0, 0, 300, 68}, "composer", text, {.name = "Ask", .lines = true});
    });
    bench.click("Ask");
    bench.type("one");
    bench.press(Key::enter, shift);
    bench.type("two");
    bench.press(Key::enter);
    EXPECT_EQ(sent, "one\ntwo");
    EXPECT_EQ(text, "");
}

} // namespace
} // namespace AiSelkwin::gui
