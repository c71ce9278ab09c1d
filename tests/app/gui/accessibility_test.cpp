// Looks at views as a screen reader does: through the tree that the desktop gets, and the events that it hears.

#include "app/gui/accessibility.h"
#include "app/gui/edit.h"
#include "app/gui/list.h"
#include "tests/support/bench.h"

#include <QWindow>

namespace AiSelkwin::gui {
namespace {

// Stands outside of Reader because hear is a plain function that is given the event and nothing
// else. Reader empties it when it is built and again at the start of after, so tests do not hear
// each other.
std::vector<std::string> heard;

// An empty name marks a kind of event that these tests leave out; hear drops it before it reaches
// the list.
std::string name_of(QAccessible::Event kind) {
    switch (kind) {
    case QAccessible::Focus:
        return "focus";
    case QAccessible::ObjectShow:
        return "show";
    case QAccessible::NameChanged:
        return "name";
    case QAccessible::ValueChanged:
        return "value";
    case QAccessible::TextInserted:
        return "inserted";
    case QAccessible::TextRemoved:
        return "removed";
    case QAccessible::TextUpdated:
        return "updated";
    default:
        return {};
    }
}

// Writes an event as one line of kind, name and, for changed text, the difference, such as
// "inserted Text +é". The casts hold only behind the check of the type, which says what class the
// event has.
void hear(QAccessibleEvent* event) {
    std::string line = name_of(event->type());
    if (line.empty()) return;
    line += " " + event->accessibleInterface()->text(QAccessible::Name).toStdString();
    if (event->type() == QAccessible::TextInserted)
        line += " +" + static_cast<QAccessibleTextInsertEvent*>(event)->textInserted().toStdString();
    if (event->type() == QAccessible::TextRemoved)
        line += " -" + static_cast<QAccessibleTextRemoveEvent*>(event)->textRemoved().toStdString();
    heard.push_back(line);
}

struct Reader : Bench {
    explicit Reader(std::function<void(Ui&)> view) : Bench(std::move(view)) {
        // What the view shows at first is told here and then thrown away, so tests hear only what
        // changes afterwards.
        tree.announce();
        heard.clear();
    }

    QWindow window;
    // Declared after the window, which it is given: members are built in the order they stand in,
    // and torn down in reverse.
    Accessibility tree{window, context, [] {}, hear};

    // Goes down before it goes on, and returns the first item of that name or null; the item it
    // starts from is not compared. On its way it checks that parent and child agree about each
    // other, so any search also tests the shape of the tree up to the match.
    static QAccessibleInterface* find(QAccessibleInterface* in, std::string_view name) {
        for (int i = 0; i < in->childCount(); i++) {
            QAccessibleInterface* const child = in->child(i);
            EXPECT_EQ(child->parent(), in);
            EXPECT_EQ(in->indexOfChild(child), i);
            if (child->text(QAccessible::Name).toStdString() == name) return child;
            if (auto* const found = find(child, name)) return found;
        }
        return nullptr;
    }
    QAccessibleInterface* find(std::string_view name) const { return find(tree.root(), name); }
    // What is heard of these events.
    std::vector<std::string> after(std::vector<Event> events, Seconds later = Seconds(1)) {
        heard.clear();
        frame(std::move(events), later);
        tree.announce();
        // A second frame without time passing, because a view may answer an event after it has
        // already described itself. The film slider below raises its position only once sense has
        // been given the old one, so the new value is told on the next run.
        frame({}, Seconds(0));
        tree.announce();
        return heard;
    }
};

// "focused selected": the states that matter here.
std::string states(QAccessibleInterface const& item) {
    // The words come in a fixed order, which the expected strings must follow. States that come in
    // pairs are named when off too: a radio button gives "focusable unchecked", a plain button
    // just "focusable", so an item that is off differs from one that cannot be on.
    QAccessible::State const state = item.state();
    std::string all;
    auto const add = [&](bool on, std::string_view name) {
        if (on) all += (all.empty() ? "" : " ") + std::string(name);
    };
    add(state.disabled, "disabled");
    add(state.focusable, "focusable");
    add(state.focused, "focused");
    add(state.checkable, state.checked ? "checked" : "unchecked");
    add(state.selectable, state.selected ? "selected" : "unselected");
    add(state.expandable, state.expanded ? "open" : "closed");
    add(state.editable, "editable");
    add(state.passwordEdit, "secret");
    add(state.modal, "modal");
    return all;
}

TEST(Accessibility, EveryKindOfControlSaysWhatItIs) {
    auto const plain = [](Access access, Senses senses) {
        return [=](Ui& ui) { ui.sense(ui.place({100, 30}), "control", senses, access); };
    };
    // Puts the control into a named whole through part_of, so that its parent in the tree is "All"
    // and not an item without a name.
    auto const part = [](Role whole, Access access) {
        return [=](Ui& ui) {
            Response const all = ui.sense(ui.rect(), "all", Senses::Nothing, {whole, "All"});
            ui.part_of(all).sense(ui.place({100, 30}), "one", Senses::Button, access);
        };
    };
    // Only the middle one of three rows is named "It" and selected, so a state given to the wrong
    // row shows up.
    auto const rows = [](Ui& ui) {
        list(
            ui, ui.rect(), "list", {.name = "All", .rows = 3},
            [](std::size_t i) {
                return ListRow{i, i == 1 ? "It" : "Other", i == 1};
            },
            [](Ui&, Response const&, std::size_t) {});
    };
    std::string text = "value";
    aiselkwin_core::SecretText key("value");
    // An empty parent expects the item above to have no name. The field acts says whether the item
    // offers an action interface, which is expected of controls but not of labels, notices,
    // progress bars and dialogs.
    struct {
        std::function<void(Ui&)> view;
        std::string_view name;
        QAccessible::Role role;
        std::string_view states;
        std::string_view parent{};
        bool acts = true;
    } const cases[] = {
        {plain({Role::Label, "It"}, Senses::Nothing), "It", QAccessible::StaticText, "", "", false},
        {plain({Role::Notice, "It"}, Senses::Nothing), "It", QAccessible::AlertMessage, "", "", false},
        {plain({Role::Button, "It"}, Senses::Button), "It", QAccessible::Button, "focusable"},
        {[&](Ui& ui) {
             // The disabled Ui is a temporary, while the view wants a reference that can be
             // changed. Held by the pointer, it lives until the end of the whole statement, and so
             // through the call.
             plain({Role::Button, "It"}, Senses::Button)(*std::make_unique<Ui>(ui.disabled()));
         },
         "It", QAccessible::Button, "disabled focusable"},
        {plain({Role::Button, "It", {}, true}, Senses::Button), "It", QAccessible::Button, "focusable open"},
        {plain({Role::Toggle, "It", {}, true}, Senses::Button), "It", QAccessible::CheckBox,
         "focusable checked"},
        {plain({Role::Choice, "It", "this", false}, Senses::Button), "It: this", QAccessible::ComboBox,
         "focusable closed"},
        {plain({Role::Slider, "It", "5 %", {}, Range{5, 0, 100, 5}}, Senses::Drags | Senses::Focus), "It",
         QAccessible::Slider, "focusable"},
        {plain({Role::Progress, "It", "5 %", {}, Range{5, 0, 100}}, Senses::Nothing), "It",
         QAccessible::ProgressBar, "", "", false},
        {part(Role::TabList, {Role::Tab, "It", {}, true}), "It", QAccessible::PageTab, "focusable selected",
         "All"},
        {part(Role::RadioGroup, {Role::RadioButton, "It", {}, false}), "It", QAccessible::RadioButton,
         "focusable unchecked", "All"},
        {rows, "It", QAccessible::ListItem, "selected", "All"},
        {[&](Ui& ui) { edit(ui, ui.rect(), "edit", text, {.name = "It"}); }, "It", QAccessible::EditableText,
         "focusable editable"},
        {[&](Ui& ui) { edit(ui, ui.rect(), "edit", key, {.name = "It"}); }, "It", QAccessible::EditableText,
         "focusable editable secret"},
        {[](Ui& ui) { ui.modal("ask", {.title = "It", .width = 100}, [](Ui&) {}); }, "It",
         QAccessible::Dialog, "modal", "", false},
        {[&](Ui& ui) {
             // The button has to hang below the dialog in the tree, not beside it.
             ui.modal("ask", {.title = "Sure?", .width = 100}, [&](Ui& box) {
                 plain({Role::Button, "It"}, Senses::Button)(box);
             });
         },
         "It", QAccessible::Button, "focusable", "Sure?"},
    };
    for (auto const& c : cases) {
        // A new Reader for each case, so that no focus and no item is left over from the view
        // before.
        Reader const reader(c.view);
        auto* const item = reader.find(c.name);
        // Ends the test when nothing is found, as the lines below follow the pointer.
        ASSERT_TRUE(item) << c.name << " of role " << c.role;
        EXPECT_EQ(item->role(), c.role);
        EXPECT_EQ(states(*item), c.states) << c.role;
        EXPECT_EQ(item->parent()->text(QAccessible::Name).toStdString(), c.parent) << c.role;
        EXPECT_EQ(item->actionInterface() != nullptr, c.acts) << c.role;
    }
}

TEST(Accessibility, EveryPaintedTextIsThereOnce) {
    std::string clock = "00:01", subtitle;
    Reader reader([&](Ui& ui) {
        auto const write = [&](Point at, std::string_view text) {
            ui.painter().text(at, ui.layout(text, body(13)), black);
        };
        // Painted through a child of its own, unlike the clock: the test expects its words to
        // cause no event when they change, while a change of the clock is heard.
        ui.child(ui.rect(), "subtitle").painter().text({0, 250}, ui.layout(subtitle, body(13)), black);
        // The same words three times, at most 4 apart in either direction, which must come out as
        // one item.
        write({0, 0}, "An empty page");
        write({0, 1}, "An empty page"); // engraved, with an edge around it
        write({4, -3}, "An empty page");
        write({0, 300}, clock);
        // The word is painted at 5, 55, inside of the button that has the same name, so it must
        // not be listed again beside it.
        ui.sense({0, 50, 100, 80}, "send", Senses::Button, {Role::Button, "Send"});
        write({5, 55}, "Send");
        list(
            ui, {0, 100, 300, 200}, "files", {.name = "Files", .rows = 1},
            [](std::size_t) {
                return ListRow{"a", "film.mp4"};
            },
            [&](Ui& row, Response const&, std::size_t) {
                // Repeats the name of the row and is left out for that reason. The size beside it
                // says something new and becomes a child of the row.
                write(row.rect().corner(), "film.mp4");
                write(row.rect().corner() + Point{200, 0}, "3 MB");
            });
        write({0, 330}, " "); // keeps a line free
        write({0, 350}, "Heading");
        // Without the clip the card would reach from 340 to 450 and hold the heading at 350. Only
        // 400 to 450 can be seen, so the heading must stay right under the root.
        ui.clipped({0, 400, 300, 500}) // a card that is scrolled half under the heading
            .sense({0, 340, 300, 450}, "card", Senses::Nothing, {Role::Area, "Card"});
    });
    std::vector<std::string> all;
    // A std::function, because the lambda has to call itself by name. An item is noted before its
    // children, which gives the order compared below.
    std::function<void(QAccessibleInterface*)> const walk = [&](QAccessibleInterface* in) {
        for (int i = 0; i < in->childCount(); i++) {
            all.push_back(in->child(i)->text(QAccessible::Name).toStdString());
            walk(in->child(i));
        }
    };
    walk(reader.tree.root());
    // The order is that of painting, not from top to bottom: the clock stands at 300 and still
    // comes before the button at 50. The lone space and the empty subtitle are not in it.
    EXPECT_EQ(all, (std::vector<std::string>{"An empty page", "00:01", "Send", "Files", "film.mp4", "3 MB",
                                             "Heading", "Card"}));
    EXPECT_EQ(reader.find("Heading")->parent(), reader.tree.root());
    EXPECT_EQ(reader.find("3 MB")->parent(), reader.find("film.mp4"));

    // The pointer is kept to show that new words in the same place rename the item. A new item
    // instead would make a reader lose its place once a second.
    auto* const time = reader.find("00:01");
    clock = "00:02";
    EXPECT_EQ(reader.after({}), std::vector<std::string>{"name 00:02"});
    EXPECT_EQ(reader.find("00:02"), time);
    subtitle = "Hello!";
    EXPECT_EQ(reader.after({}), std::vector<std::string>{});
    EXPECT_EQ(reader.find("00:02"), time);
}

TEST(Accessibility, NoticesAndDialogsAreAnnouncedAndFilmsAreNot) {
    std::string notice;
    double position = 0;
    bool asks = false;
    Reader reader([&](Ui& ui) {
        if (!notice.empty()) ui.sense(ui.place({100, 30}), "notice", Senses::Nothing, {Role::Notice, notice});
        Response const film = ui.sense(
            ui.place({100, 30}), "film", Senses::Drags | Senses::Focus | Senses::Arrows,
            {Role::Slider, "Position", std::to_string(int(position)), {}, Range{position, 0, 100, 5}});
        // The position moves by keys only while the slider has the focus; the test moves it from
        // outside to stand for playing.
        if (film.focused) position += 5 * ui.take(Key::Right);
        if (asks)
            ui.modal("ask", {.title = "Sure?", .width = 100}, [](Ui& box) {
                // Asks for the focus whenever the dialog is drawn, so "No" has it from the moment
                // the question appears.
                box.context().focus(
                    box.sense(box.place({90, 30}), "no", Senses::Button, {Role::Button, "No"}).id);
            });
    });
    notice = "Saved";
    EXPECT_EQ(reader.after({}), std::vector<std::string>{"show Saved"});
    // The notice keeps its id and gets other words, so it is both renamed and shown again. With
    // the name alone, the second message could pass unheard.
    notice = "Not saved";
    EXPECT_EQ(reader.after({}), (std::vector<std::string>{"name Not saved", "show Not saved"}));

    EXPECT_EQ(reader.after({KeyPressed{Key::Tab}}), std::vector<std::string>{"focus Position"});
    EXPECT_EQ(reader.after({KeyPressed{Key::Right}}), std::vector<std::string>{"value Position"});
    // Takes the position from 5 to about 25 and its written value with it, yet nothing may be
    // heard. The key before made the same kind of change and was told, so it is not the change
    // itself that counts.
    for (int i = 0; i < 50; i++) {
        position += 0.4;
        EXPECT_TRUE(reader.after({}).empty()) << "it plays";
    }
    asks = true;
    EXPECT_EQ(reader.after({}), (std::vector<std::string>{"show Sure?", "focus No"}));
    // Closing the dialog gives the focus back to the slider that had it before, and that is told
    // too.
    asks = false;
    EXPECT_EQ(reader.after({}), std::vector<std::string>{"focus Position"});
}

TEST(Accessibility, ListsTellTheRowAndFieldsTheDifference) {
    std::string text = "one two";
    Reader reader([&](Ui& ui) {
        edit(ui, {0, 0, 200, 34}, "edit", text, {.name = "Text"});
        list(
            ui, {0, 100, 300, 200}, "files", {.name = "Files", .rows = 500},
            [](std::size_t i) {
                return ListRow{i, std::to_string(i)};
            },
            [](Ui&, Response const&, std::size_t) {});
    });
    reader.click("Text");
    // Tells what the click did before the next step starts to listen. Otherwise the new focus
    // could be heard together with the letter, and the count would not be one.
    reader.tree.announce();
    EXPECT_EQ(reader.after({Typed("x")}).size(), 1u);
    // Changes the text from outside while the field has the focus, together with a key that only
    // moves the caret; both must come as a single event. After it, the difference is counted from
    // the new text: Backspace tells just the "e".
    text = "one two three";
    EXPECT_EQ(reader.after({KeyPressed{Key::End}}).size(), 1u);
    EXPECT_EQ(reader.after({KeyPressed{Key::Backspace}}), std::vector<std::string>{"removed Text -e"});
    EXPECT_EQ(reader.after({Typed("é")}), std::vector<std::string>{"inserted Text +é"});

    // The focus is told as being on a row, not on the list around it, so a reader says where in
    // the 500 rows the user is.
    EXPECT_EQ(reader.after({KeyPressed{Key::Tab}}), std::vector<std::string>{"focus 0"});
    EXPECT_EQ(reader.after({KeyPressed{Key::Down}}), std::vector<std::string>{"focus 1"});
}

TEST(Accessibility, APressShowsWhatItChangedAndReachesNothingUnderADialog) {
    int opened = 0;
    bool asks = false;
    Reader reader([&](Ui& ui) {
        // The number is laid out before the button can add to it, so a press shows only when the
        // view runs again. That run is what the check for "1" depends on.
        ui.painter().text({0, 100}, ui.layout(std::to_string(opened), body(13)), black);
        opened += ui.sense({0, 0, 90, 30}, "open", Senses::Button, {Role::Button, "Open"}).clicked;
        if (asks) ui.modal("ask", {.title = "Sure?", .width = 100}, [](Ui&) {});
    });
    // Presses as a screen reader would, through the action interface and not with a pointer, and
    // then lets the view answer. The button must be in the tree, as the result of find is followed
    // unchecked.
    auto const press = [&] {
        reader.find("Open")->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
        reader.act({});
    };
    press();
    EXPECT_TRUE(reader.shows("1"));
    asks = true;
    // Draws the dialog before the press. The button can still be found beneath it, but its action
    // must no longer reach the view.
    reader.frame();
    press();
    EXPECT_EQ(opened, 1);
}

TEST(Accessibility, DictationWritesAndSelects) {
    std::string text = "📷 two";
    Reader reader([&](Ui& ui) { edit(ui, {0, 0, 200, 34}, "edit", text, {.name = "Text"}); });
    auto* const field = reader.find("Text");
    // Both changes are asked for before a frame runs, and the text is compared only after it. The
    // offset 0 of the second therefore counts in the text that the first leaves behind.
    field->editableTextInterface()->deleteText(0, 2); // the picture counts two
    field->editableTextInterface()->insertText(0, QStringLiteral("one"));
    reader.frame();
    EXPECT_EQ(text, "one two");
    field->textInterface()->setSelection(0, 4, 7);
    reader.frame();
    // All letters take one byte by now, so the offsets given to the interface and those kept by
    // the control are the same numbers, here around "two".
    EXPECT_EQ(reader.control("Text").anchor, 4u);
    EXPECT_EQ(reader.control("Text").caret, 7u);
    field->textInterface()->setCursorPosition(1);
    reader.frame();
    EXPECT_EQ(field->textInterface()->cursorPosition(), 1);
}

} // namespace
} // namespace AiSelkwin::gui
