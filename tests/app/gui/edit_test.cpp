/*
 * Drives text fields through a test bench, as a user would with keys, pointer, clipboard and input
 * method, and compares the text that the view owns. The view is run again for each frame, so the
 * text may also be changed between frames from outside, and the field has to cope with that. Many
 * tests depend on the time given to a frame or on the order of events within one, since both
 * decide what counts as a double click, as one step to undo, or as typed into which field.
 */
#include "app/gui/edit.h"

#include "app/gui/fonts.h"
#include "tests/support/bench.h"

namespace AiSelkwin::gui {
namespace {

using aiselkwin_core::SecretText;

constexpr Modifiers ctrl{.ctrl = true};
constexpr Modifiers shift{.shift = true};

// A base and not a member of Field, because bases are built in order: this way the text exists
// before the bench gets a view that writes to it.
struct Text {
    std::string text;
};

// One field of 200 points' width at the top left.
struct Field : Text, Bench {
    explicit Field(std::string given = {}, bool lines = false)
        : Text{std::move(given)}, Bench([this, lines](Ui& ui) {
              edit(ui, {0, 0, 200, lines ? 200.f : 34.f}, "name", text, {.name = "Name", .lines = lines});
          }) {
        // Gives the field the focus and puts the caret behind the given text, which is where the
        // tests start from.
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

    // The text is replaced from outside while the field has the focus. The first Backspace is
    // expected to take the "x", so the caret has to be at the end of the new text.
    field.text = "e\u0301👨‍👩‍👧x"; // an accent of its own; a family of three joined people
    field.frame();
    // Three presses for eight code points: the "x", then the family with its two joiners, then the
    // letter with its accent.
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

    // Half the height of the 34 points of the field, so the pointer is on the row of text.
    Point const start{1, 17};
    field.act({PointerPressed{start}, PointerMoved{{199, 17}}, PointerReleased{{199, 17}}});
    field.act({Copy{}});
    EXPECT_EQ(field.clipboard, "one two ");
    field.act({PointerPressed{start}, PointerMoved{{25, 17}}, PointerReleased{{25, 17}}, Typed("ONE")});
    EXPECT_EQ(field.text, "ONE two ") << "what is typed right after the pointer replaces what it selected";
    field.press(Key::Z, ctrl);
    // The long pause keeps this click apart from the drag before it. The next one, 0.1 seconds
    // later, makes a double click that selects "one", which the "1" replaces.
    field.frame(Bench::click_at(start), Seconds(1));
    field.frame(Bench::click_at(start), Seconds(0.1));
    field.type("1");
    EXPECT_EQ(field.text, "1 two ");
    field.press(Key::A, ctrl);
    // The two characters of the line break become one space, not two.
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
    // The caret goes up from column 9 through a row of one letter and must come out at column 9
    // again, behind "first row". Had it kept the column of the short row, the mark would land
    // after the "f".
    field.press(Key::Up);
    field.press(Key::Up);
    field.type("!");
    EXPECT_EQ(field.text, "first row!\nx\nthird row");
    // Selects from the end of the first row to the end of the "x" below, so what is deleted is the
    // break and the letter.
    field.press(Key::Down, shift);
    field.press(Key::Del);
    EXPECT_EQ(field.text, "first row!\nthird row");

    // A word without any space has to be broken within itself, and it fills more than the 200
    // points of height. The caret at its end must have been scrolled into view.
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
    // The 6 counts bytes, three for each of the two letters, and so puts the caret behind both.
    field.act({Composing("にほ", 6)});
    EXPECT_TRUE(field.shows("aにほb"));
    EXPECT_EQ(field.text, "ab");
    // The final text arrives together with an empty composition, which clears what was only shown;
    // otherwise both would stand in the field.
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
    // All of this happens within one frame, so the focus has to move between the events and not at
    // the end of the frame. End puts the "3" behind the "1" wherever the second click set the
    // caret.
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

TEST(Edit, OnlyClicksOnTheSamePlaceCountTogether) {
    Field field("one two three four");
    Point const first{3, 17}, second{60, 17};
    field.frame(Bench::click_at(first));
    field.frame(Bench::click_at(second), Seconds(0.1));
    field.type("X");
    // The 18 letters and the new one. Had the second click selected a word, the "X" would have
    // replaced it and the text would be shorter.
    EXPECT_EQ(field.text.size(), 19u) << field.text << ": two clicks on two places select nothing";

    field.text = "one two three four";
    field.frame();
    // The times carried by the events count here, not that of the frame, which is the same for
    // both clicks.
    std::vector<Event> slow; // within one frame of a busy machine, yet a second apart
    slow.push_back(PointerPressed{first, Button::Primary, {}, std::chrono::milliseconds(1000)});
    slow.push_back(PointerReleased{first});
    slow.push_back(PointerPressed{first, Button::Primary, {}, std::chrono::milliseconds(2000)});
    slow.push_back(PointerReleased{first});
    field.act(std::move(slow));
    field.type("X");
    EXPECT_EQ(field.text.size(), 19u) << field.text;
}

TEST(Edit, ADragAfterADoubleClickGoesOnInWords) {
    Field field("one two three four");
    // Measured with the layout that the field uses, so that the drag ends inside of "three" and
    // not at its edge. The whole word must be taken nevertheless.
    float const middle_of_three = 17 + field.context.layout("one two th", {}).width();
    field.frame(Bench::click_at({40, 17}));
    std::vector<Event> events;
    events.push_back(PointerPressed{{40, 17}});
    events.push_back(PointerMoved{{middle_of_three - 17, 17}});
    events.push_back(PointerReleased{{middle_of_three - 17, 17}});
    field.frame(std::move(events), Seconds(0.1));
    field.act({Copy{}});
    EXPECT_EQ(field.clipboard, "two three");
}

TEST(Edit, ScrollsWhileADragRestsBeyondTheEdge) {
    std::string long_line;
    for (int i = 100; i < 200; i++)
        long_line += std::to_string(i) + " ";
    Field field(long_line);
    field.press(Key::Home);
    // The pointer is held 50 points beyond the right edge and then not moved again, so the
    // scrolling must come from time passing: 600 frames of a 60th of a second, ten seconds for 400
    // characters.
    field.frame({PointerPressed{{100, 17}}, PointerMoved{{250, 17}}});
    for (int i = 0; i < 600; i++)
        field.frame({}, Seconds(1 / 60.));
    field.frame({PointerReleased{{250, 17}}});
    field.act({Copy{}});
    EXPECT_TRUE(field.clipboard.ends_with("199 ")) << field.clipboard;
}

TEST(Edit, AShortenedTextStaysInView) {
    Field field;
    std::string words;
    for (int i = 0; i < 40; i++)
        words += "word ";
    field.act({Paste(words)});
    // Of the 200 characters pasted, 15 remain, which fit into the field. A scroll offset left over
    // from the long text would hide their beginning.
    for (int i = 0; i < 185; i++)
        field.press(Key::Backspace);
    EXPECT_EQ(field.text, "word word word ");
    field.frame();
    EXPECT_EQ(field.context.last().texts.back().rect.left, 0) << "the whole of it";
}

TEST(Edit, OneStepTakesBackAWordOrWhatWasDoneWithoutAPause) {
    Field field;
    // Sends one byte at a time, so it is good for ASCII only. The 0.1 seconds between letters are
    // short enough to belong to one step.
    auto const type = [&](std::string_view letters) {
        for (char const& c : letters)
            field.frame({Typed(std::string_view(&c, 1))}, Seconds(0.1));
    };
    type("one two");
    // The pause ends the step, so the "s" is taken back alone though it belongs to the same word.
    field.frame({}, Seconds(3));
    type("s");
    for (std::string_view left : {"one two", "one ", ""}) {
        field.press(Key::Z, ctrl);
        EXPECT_EQ(field.text, left);
    }
    type("one two");
    // Takes " two" and then the "e" of the word before. They come back the other way round, in two
    // steps split at the word: first the "e", then the rest.
    for (int i = 0; i < 5; i++)
        field.frame({KeyPressed{Key::Backspace}}, Seconds(0.1));
    EXPECT_EQ(field.text, "on");
    field.press(Key::Z, ctrl);
    EXPECT_EQ(field.text, "one");
    field.press(Key::Z, ctrl);
    EXPECT_EQ(field.text, "one two");
}

TEST(Edit, AnAccentOfItsOwnIsShownOnItsLetterAndStaysInTheText) {
    Context context;
    // As many glyphs as with the ready-made letter means that the accent is not drawn as one of
    // its own.
    EXPECT_EQ(context.layout("cafe\u0301", {}).shaped()->glyphs.size(),
              context.layout("café", {}).shaped()->glyphs.size());
    Field field("cafe\u0301s");
    // The first step passes the "s", the second the "e" with its accent as one, so the dash lands
    // before the letter. The text keeps the two code points apart.
    field.press(Key::Left);
    field.press(Key::Left);
    field.type("-");
    EXPECT_EQ(field.text, "caf-e\u0301s");
}

TEST(Edit, GrowsWithItsTextAndMovesByPages) {
    EditOptions const options{.margins = Insets::all(10), .lines = true};
    Context context;
    EXPECT_EQ(rows_in_edit(context, 300, "", options), 1);
    // A line break at the end opens a row, since the caret can stand on it.
    EXPECT_EQ(rows_in_edit(context, 300, "one\n", options), 2);
    EXPECT_GT(rows_in_edit(context, 300, std::string(200, 'w'), options), 5);

    Field field("", true);
    field.text = "0";
    for (int i = 1; i < 30; i++)
        field.text += "\n" + std::to_string(i);
    field.press(Key::Home, ctrl);
    field.press(Key::PageDown);
    field.press(Key::PageDown);
    field.press(Key::PageUp);
    field.type("x");
    // A page is one row less than fits, so one row stays in sight from page to page. Two pages
    // down and one up leave the caret one page from the top, on the row whose number is the page
    // size.
    int const page = static_cast<int>(200 / context.layout("0", {}).height()) - 1;
    EXPECT_NE(field.text.find("x" + std::to_string(page) + "\n"), field.text.npos) << field.text;
}

TEST(Edit, PastedPicturesAreTheViews) {
    std::string text;
    int pictures = 0;
    Bench bench([&](Ui& ui) {
        edit(ui, {0, 0, 200, 34}, "name", text, {.name = "Name"});
        // The field runs first and has the focus, yet must leave a paste with a picture for the
        // view to take.
        pictures += ui.take<Paste>([](Paste const& paste) { return paste.picture != nullptr; });
    });
    bench.click("Name");
    Paste paste("");
    paste.picture = std::make_shared<Picture const>();
    std::vector<Event> events;
    events.push_back(std::move(paste));
    bench.act(std::move(events));
    EXPECT_EQ(pictures, 1);
}

TEST(Edit, AKeyIsNobodyElsesAlsoWhileItIsShown) {
    SecretText key;
    bool masked = true;
    Bench bench([&](Ui& ui) { edit(ui, {0, 0, 200, 34}, "key", key, {.name = "Key", .masked = masked}); });
    bench.click("Key");
    bench.type("sk-1");
    // Whether the key is masked or readable, it must stay out of the texts of the frame and out of
    // what a screen reader gets, also while something is being composed.
    for (bool const hidden : {true, false}) {
        masked = hidden;
        EXPECT_TRUE(bench.frame({Composing("abc", 3)}).secret);
        EXPECT_TRUE(bench.context.last().texts.empty());
        EXPECT_EQ(bench.control("Key").access.value, "");
        EXPECT_TRUE(bench.control("Key").secret);
    }
    bench.act({Composing("", 0)});
    bench.press(Key::Z, ctrl);
    EXPECT_EQ(key.view(), "sk-1") << "no copies are kept to be undone";
    // The new key replaces the typed one while the field is in use, and the next letter has to go
    // behind it, not to where the caret was in the old one.
    key = SecretText("late"); // read from the keyring while the field has the focus
    bench.type("r");
    EXPECT_EQ(key.view(), "later");
}

TEST(Edit, APasswordIsNeitherShownNorCopied) {
    SecretText key("sé");
    Bench bench([&](Ui& ui) { edit(ui, {0, 0, 200, 34}, "key", key, {.name = "Key", .masked = true}); });
    bench.click("Key");
    bench.press(Key::End);
    bench.type("1");
    // Two steps back from the end of "sé1" stand before the "é", which takes two bytes. Del must
    // take both, or half a letter would be left in the key.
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
        // Asked before edit runs, or the field would take Enter as a line break. The exact match
        // without modifiers leaves Shift and Enter to the field, which does break the line.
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
    // The view asks for Enter before the field has written anything in this frame, so it may get
    // the key only once "three" is in the text, and "four" must wait until the text has been sent.
    bench.act({Typed("three"), KeyPressed{Key::Enter}, Typed("four")});
    EXPECT_EQ(sent, "three") << "in the order typed, also within one frame";
    EXPECT_EQ(text, "four");
}

TEST(Clipboard, GetsNothingThatATerminalWouldObey) {
    // The escape character, the carriage return and U+0085 are control characters and go. Line
    // break and tab stay, and so does "[2J", which is plain text without the escape before it.
    Bench bench([](Ui& ui) { ui.context().copy("ls\x1b[2J\r\n\tcaf\u00e9\u0085"); });
    bench.frame();
    EXPECT_EQ(bench.clipboard, "ls[2J\n\tcaf\u00e9");
}

} // namespace
} // namespace AiSelkwin::gui
