// The file browser as its user meets it, on real folders.

#include "app/ui/files/files_view.h"
#include "app/ui/look/theme.h"
#include "core/base/path_parts.h"
#include "core/i18n.h"
#include "tests/support/live_screen.h"
#include "tests/support/media.h"
#include "tests/support/temporary_folder.h"

#include <fmt/format.h>

namespace AiSelkwin::ui::test {
namespace {

namespace fs = std::filesystem;
namespace core = aiselkwin_core;
using aiselkwin_tests::TemporaryFolder;
using core::i18n::tr;
using core::i18n::tr_args;
using gui::Key;
using Names = std::vector<std::string>;

// Drives one FilesView over a temporary folder in a window of 900 by 700. Folders are read and
// files copied over several frames, so a test sends its events in a frame and then waits with
// until for the names or the message it expects.
class Browser : public AiSelkwin::test::LiveScreen {
public:
    explicit Browser(std::initializer_list<std::string_view> names = {}) {
        size = {900, 700};
        // The lambda keeps this, so a Browser has to stay where it was built. It also checks in
        // each frame that show returns false, so any test that draws would fail on a true.
        draw = [this](gui::Ui& ui) {
            theme::install_tokens(ui.context(), false);
            files.take_in();
            EXPECT_FALSE(files.show(ui));
        };
        // Each file holds its own name as its content. After a copy or a rename the content still
        // tells which file it came from, as with "a (1).mp4" holding "a.mp4".
        for (auto const name : names)
            folder.file(name, name);
        go_to(folder.path());
    }
    // Asking for a folder does not show it at once, so this waits until the view names it. The
    // frame after that draws its rows, which at and click_row need.
    void go_to(fs::path const& path) {
        files.go_to_folder(path);
        until([&] { return files.folder() == path; });
        frame();
    }
    void until_names(Names const& names) {
        until([&] { return files.names() == names; });
        frame();
    }
    void until_says(std::string const& message) {
        until([&] { return shows(message); });
    }
    void add_fifty_films() { // more than the list can show
        // Counted before the files are made, since the wait below is for this number plus fifty:
        // with one file already listed it waits for 51. The folder must have been read by now, or
        // the sum comes out wrong.
        auto const before = files.names().size();
        for (int i = 0; i < 50; i++)
            folder.file(fmt::format("film {:02}.mp4", i));
        files.refresh_folder();
        until([&] { return files.names().size() == before + 50; });
        frame();
    }
    // Finds the centre of the first text in the last frame that equals row exactly. Folders are
    // drawn with a slash, so one that names() calls "inside" is "inside/" here. A row that is not
    // drawn is reported as a failure, but the test goes on with a default point.
    gui::Point at(std::string_view row) const {
        for (auto const& text : context.last().texts)
            if (text.text == row) return text.rect.centre();
        ADD_FAILURE() << row << " is not shown";
        return {};
    }
    void click_row(std::string_view row, gui::Modifiers modifiers = {}) {
        auto const place = at(row);
        frame({gui::PointerMoved{place}, gui::PointerPressed{place, gui::Button::Primary, modifiers},
               gui::PointerReleased{place, gui::Button::Primary, modifiers}});
    }
    // Picks an item from the menu of a row. The frame after the secondary click draws the menu, so
    // that click can find the item by its text.
    void choose(std::string_view row, std::string_view item) {
        auto const place = at(row);
        frame({gui::PointerMoved{place}, gui::PointerPressed{place, gui::Button::Secondary},
               gui::PointerReleased{place, gui::Button::Secondary}});
        frame();
        click(item);
        frame();
    }
    // The second, empty frame draws what the key has changed, so a test can look at the screen
    // straight away.
    void key(Key key, gui::Modifiers modifiers = {}) {
        frame({gui::KeyPressed{key, modifiers}});
        frame();
    }
    void type(std::string_view text) { frame({gui::Typed{text}}); }
    std::string clipboard() const { // as it was last set
        std::string text;
        // Runs through all requests and lets later ones overwrite earlier ones, so the last text
        // set is what remains. It is empty if nothing was copied.
        for (auto const& request : requests)
            if (auto const* const set = std::get_if<gui::SetClipboard>(&request)) text = set->text;
        return text;
    }
    // Reads the rows that are marked as on in the last frame, in the order they were drawn. It
    // therefore needs a frame after whatever changed the selection.
    Names selected() const {
        Names names;
        for (auto const& control : context.last().controls)
            if (control.access.role == gui::Role::Row && control.access.on == true)
                names.push_back(control.access.name);
        return names;
    }

    TemporaryFolder folder;
    // Members are built in this order and destroyed in reverse. The wishes must stand before
    // files, which is given them when it is built.
    session::Wishes wishes;
    files::FilesView files{context.wake(), wishes};
};

// A file that cannot be read yields "missing", so a comparison with the expected content also
// fails when the file is not there.
std::string content(fs::path const& path) {
    return core::files::read_file(path).value_or("missing");
}

} // namespace

TEST(Files, SortsByEachColumnWithFoldersFirst) {
    Browser browser;
    auto const make = [&](std::string_view name, std::size_t bytes, int days_old) {
        auto const path = browser.folder.file(name, std::string(bytes, 'x'));
        fs::last_write_time(path, fs::file_time_type::clock::now() - std::chrono::days(days_old));
    };
    // "b" before "Z" shows that case does not count, as plain byte order would put the capital
    // first.
    fs::create_directories(browser.folder.path() / "b");
    fs::create_directories(browser.folder.path() / "Z");
    make("a2.mp4", 5, 1);
    make("A.mp4", 10, 3);
    make("Éclair.mp3", 10, 2);
    browser.files.refresh_folder();
    browser.until_names({"b", "Z", "A.mp4", "a2.mp4", "Éclair.mp3"});
    // Each click starts from the order the one before it left. The second click on a heading turns
    // the order round, but folders stay on top as b, Z. By size, A.mp4 and Éclair.mp3 tie at 10
    // bytes and go by name; downwards the tie is reversed too. By date the oldest comes first: 3,
    // 2, then 1 day.
    struct {
        std::string column; // as a screen reader hears it
        Names order;
    } const clicks[] = {
        {tr_args("FileBrowser.SortedUpwards", {tr("FileBrowser.Name")}),
         {"b", "Z", "Éclair.mp3", "a2.mp4", "A.mp4"}},
        {std::string(tr("FileBrowser.Size")), {"b", "Z", "a2.mp4", "A.mp4", "Éclair.mp3"}},
        {tr_args("FileBrowser.SortedUpwards", {tr("FileBrowser.Size")}),
         {"b", "Z", "Éclair.mp3", "A.mp4", "a2.mp4"}},
        {std::string(tr("FileBrowser.Modified")), {"b", "Z", "A.mp4", "Éclair.mp3", "a2.mp4"}}};
    for (auto const& [column, order] : clicks) {
        browser.click(column);
        browser.frame(); // the heading tells the new order
        EXPECT_EQ(browser.files.names(), order);
    }
}

TEST(Files, NamesSizesAsPeopleReadThem) {
    // The cases sit at the edges: 1023 is still in bytes and 1024 is the first KB. There is one
    // decimal at 1.5 and none at 10. TB is the largest unit, so 2 << 50 bytes, which is 2 × 1024
    // TB, reads 2048 TB.
    struct {
        std::uint64_t bytes;
        std::string_view text;
    } const cases[] = {{0, "0 B"},       {1023, "1023 B"},     {1024, "1.0 KB"},
                       {1536, "1.5 KB"}, {10 * 1024, "10 KB"}, {2ull << 50, "2048 TB"}};
    for (auto const& [bytes, text] : cases)
        EXPECT_EQ(files::size_text(bytes), text);
}

TEST(Files, OpensWhatIsDoubleClicked) {
    Browser browser({"film.mp4", "words.srt"});
    browser.folder.file("inside/deep.mp4", "x");
    browser.files.refresh_folder();
    browser.until_names({"inside", "film.mp4", "words.srt"});
    // Subtitles are listed, but a double click on them asks for nothing. Taking the wishes here
    // also makes sure that the next take holds only what the film brought.
    browser.double_click(browser.at("words.srt"));
    EXPECT_TRUE(browser.wishes.take().empty());
    browser.double_click(browser.at("film.mp4"));
    auto const wishes = browser.wishes.take();
    // An assertion that ends the test, because front() on an empty list would be undefined.
    ASSERT_EQ(wishes.size(), 1);
    EXPECT_EQ(std::get<session::wish::OpenVideo>(wishes.front()).video, browser.folder.path() / "film.mp4");
    browser.double_click(browser.at("inside/"));
    browser.until_names({"deep.mp4"});
    browser.click(tr("FileBrowser.ParentDir"));
    browser.until_names({"inside", "film.mp4", "words.srt"});
}

TEST(Files, SaysWhatItCannotRead) {
    Browser browser({"film.mp4"});
    fs::remove_all(browser.folder.path()); // a stick that was pulled
    browser.click(tr("FileBrowser.Refresh"));
    browser.until_says(std::string(tr("FileBrowser.Unreadable")));
    // The old rows must go as well, and not stay beside the message.
    EXPECT_TRUE(browser.files.names().empty());
}

TEST(Files, RenamesOnlyWithEnterInItsOwnField) {
    Browser browser({"a.mp4", "b.mp4"});
    browser.click_row("a.mp4");
    browser.key(Key::F2);
    browser.type("new"); // in place of the name before its extension
    EXPECT_TRUE(browser.shows("new.mp4"));

    // With the focus taken from the field, Enter must not finish the rename. The half-made name is
    // dropped and the file keeps its old one.
    browser.context.focus({});
    browser.key(Key::Enter); // meant for something else
    EXPECT_TRUE(fs::exists(browser.folder.path() / "a.mp4"));
    EXPECT_FALSE(browser.shows("new.mp4"));

    browser.key(Key::F2);
    browser.type("new");
    browser.key(Key::Enter);
    browser.until_names({"b.mp4", "new.mp4"});
    // The selection follows the file to its new name, which is why the next F2 needs no click.
    EXPECT_EQ(browser.selected(), Names{"new.mp4"});

    // Now new.mp4 is to become b.mp4, which is there already. The rename has to fail with that
    // reason, and the content of b.mp4 shows that it was not overwritten.
    browser.key(Key::F2);
    browser.type("b");
    browser.key(Key::Enter);
    auto const taken = core::files::text_of(core::files::Exists{browser.folder.path() / "b.mp4"});
    browser.until([&] { return browser.shows(tr_args("FileBrowser.RenameFailed", {taken})); });
    EXPECT_EQ(content(browser.folder.path() / "b.mp4"), "b.mp4");

    browser.key(Key::F2);
    browser.type("gone");
    browser.key(Key::Escape);
    EXPECT_FALSE(browser.shows("gone.mp4"));
    EXPECT_TRUE(fs::exists(browser.folder.path() / "new.mp4"));
}

TEST(Files, LeavesNamesThatNobodyChanged) {
    // One name has a colon, the other has bytes that are not valid UTF-8. Enter on an unchanged
    // name has to be accepted without holding it to the rules for new names.
    Names const names{"16:9.mp4", "\xE9t\xE9.mp4"}; // neither could be given here
    Browser browser({names[0], names[1]});
    for (auto const& name : names) {
        // The row shows a readable form of the name, so the raw bytes would not be found on the
        // screen.
        browser.click_row(core::path_parts::display(name));
        browser.key(Key::F2);
        ASSERT_TRUE(browser.context.typing());
        browser.key(Key::Enter);
        // Nothing is meant to change, so there is no condition for until to wait for. Instead,
        // work under way gets up to twenty seconds to end before the checks.
        browser.files.finish_by(std::chrono::steady_clock::now() + std::chrono::seconds(20));
        browser.frame();
        EXPECT_FALSE(browser.context.typing());
        EXPECT_TRUE(fs::exists(browser.folder.path() / name));
        for (auto const& text : browser.context.last().texts)
            EXPECT_FALSE(text.text.contains("16:9.mp4 »")) << text.text;
    }
}

TEST(Files, KeepsRoomForNamesInANarrowWindow) {
    // The name is 22 characters long and is also the content of the file, hence the "22 B" looked
    // for below.
    std::string const name = "the name of a film.mp4";
    Browser browser({name});
    struct {
        float width;
        bool size, modified;
    } const cases[] = {{900, true, true}, {400, true, false}, {280, false, false}};
    for (auto const& c : cases) {
        browser.size.width = c.width;
        browser.frame();
        EXPECT_EQ(browser.shows(tr("FileBrowser.Size")), c.size) << c.width;
        EXPECT_EQ(browser.shows("22 B"), c.size) << c.width;
        EXPECT_EQ(browser.shows(tr("FileBrowser.Modified")), c.modified) << c.width;
        for (auto const& text : browser.context.last().texts)
            if (text.text == name) {
                EXPECT_GE(text.rect.width(), 120) << c.width;
            }
    }
}

TEST(Files, ShowsTheRowThatIsRenamed) {
    Browser browser({"a.mp4"});
    browser.add_fifty_films();
    // a.mp4 sorts before all the films, so scrolling down takes the selected row out of view. F2
    // must bring it back, or the user would type into a field that cannot be seen.
    browser.click_row("a.mp4");
    browser.frame({gui::Scrolled{browser.at("film 05.mp4"), {0, -1000}}});
    browser.until([&] { return !browser.shows("a.mp4"); });
    browser.key(Key::F2);
    browser.until([&] { return browser.context.typing() && browser.shows("a.mp4"); });
}

TEST(Files, KeepsAHalfTypedNameThatIsScrolledOutOfView) {
    Browser browser({"a.mp4"});
    browser.add_fifty_films();
    // Taken while the list is at its top. Once it has scrolled, film 05 is no longer drawn and at
    // would fail.
    auto const middle = browser.at("film 05.mp4");
    auto const scroll_away = [&] {
        browser.frame({gui::Scrolled{middle, {0, -1000}}});
        browser.until([&] { return browser.shows("film 35.mp4"); });
    };
    // A field that is scrolled away can still have the focus, so this also asks whether its centre
    // lies within the part of the list that is visible.
    auto const in_view = [&](std::string_view name) {
        auto const* const field = browser.context.focused_control();
        return field && field->access.value == name && field->clip.contains(field->rect.centre());
    };
    browser.click_row("a.mp4");
    browser.key(Key::F2);
    browser.type("ne");
    scroll_away();
    EXPECT_FALSE(in_view("ne.mp4"));
    // The letter still reaches the field out of view, after "ne", and brings it back on the screen
    // as new.mp4.
    browser.type("w");
    browser.until([&] { return in_view("new.mp4"); });

    scroll_away();
    browser.click_row("film 30.mp4"); // the user has turned to something else
    // Far more than the way back, so the list ends at its top. a.mp4 shows under its old name and
    // without a field, since the click on another row has ended the rename.
    browser.frame({gui::Scrolled{middle, {0, 5000}}});
    browser.until([&] { return browser.shows("a.mp4"); });
    EXPECT_FALSE(browser.context.typing());
}

TEST(Files, CopiesAndMovesWithoutReplacing) {
    Browser browser({"a.mp4", "b.mp4"});
    // Takes the folder from the path of the file made in it. That file has the same name as one of
    // those copied, but other content.
    auto const there = browser.folder.file("there/a.mp4", "another").parent_path();
    browser.click_row("a.mp4");
    browser.click_row("b.mp4", {.ctrl = true});
    browser.frame({gui::Copy{}});
    auto const text = browser.clipboard();
    // One path to a line, with b.mp4 first although a.mp4 was clicked before it.
    EXPECT_EQ(text,
              (browser.folder.path() / "b.mp4").string() + "\n" + (browser.folder.path() / "a.mp4").string());

    browser.go_to(there);
    // The view pastes files only while the clipboard still holds the text it set itself. Other
    // text brings a message and leaves the folder as it was.
    browser.frame({gui::Paste{"something else"}});
    browser.frame();
    EXPECT_TRUE(browser.shows(tr("FileBrowser.ClipboardChanged")));
    browser.frame({gui::Paste{text}});
    browser.until_says(tr_args("FileBrowser.PastedCount", {"2"}));
    browser.until_names({"a (1).mp4", "a.mp4", "b.mp4"});
    // The file that was there keeps its name and content, and the newcomer gets the number.
    EXPECT_EQ(content(there / "a.mp4"), "another");
    EXPECT_EQ(content(there / "a (1).mp4"), "a.mp4");

    browser.click_row("a (1).mp4");
    browser.frame({gui::Cut{}});
    browser.go_to(browser.folder.path());
    browser.choose("b.mp4", tr("FileBrowser.Paste"));
    browser.until_says(tr_args("FileBrowser.MovedCount", {"1"}));
    EXPECT_FALSE(fs::exists(there / "a (1).mp4"));
    EXPECT_EQ(content(browser.folder.path() / "a (1).mp4"), "a.mp4");
    auto const told = browser.wishes.take();
    // A single wish in all: the move reports the new place of the file, while the two copies
    // before it reported nothing.
    ASSERT_EQ(told.size(), 1);
    EXPECT_EQ(std::get<session::wish::FileMoved>(told.front()).to, browser.folder.path() / "a (1).mp4");
}

TEST(Files, KeepsWhatCouldNotBePastedForAnotherTry) {
    Browser browser({"a.mp4", "b.mp4"});
    auto const there = browser.folder.path() / "there";
    fs::create_directories(there);
    browser.click_row("a.mp4");
    browser.click_row("b.mp4", {.ctrl = true});
    browser.frame({gui::Copy{}});
    auto const text = browser.clipboard();
    // Out of the way under another name, a.mp4 cannot be read, so the first paste brings b.mp4
    // alone.
    fs::rename(browser.folder.path() / "a.mp4", browser.folder.path() / "away");
    browser.go_to(there);
    browser.frame({gui::Paste{text}});
    browser.until_names({"b.mp4"});
    fs::rename(browser.folder.path() / "away", browser.folder.path() / "a.mp4");
    // The same text again brings only what is still owed. If b.mp4 were pasted a second time, it
    // would appear as "b (1).mp4" and the names would not match.
    browser.frame({gui::Paste{text}});
    browser.until_names({"a.mp4", "b.mp4"});
}

TEST(Files, SaysWhatWasNotPastedToWhoHasGoneOnMeanwhile) {
    Browser browser({"a.mp4"});
    auto const next = browser.folder.path() / "next", gone = browser.folder.path() / "a.mp4";
    fs::create_directory(next);
    browser.click_row("a.mp4");
    browser.frame({gui::Copy{}});
    fs::remove(gone);
    browser.frame({gui::Paste{browser.clipboard()}});
    bool reads = true; // the next folder, for longer than the paste takes
    // The old draw is copied into the new one before it is replaced, as the lambda would otherwise
    // call itself without end. Asking for the next folder in each frame keeps it from being
    // reached until reads is false.
    browser.draw = [&, draw = browser.draw](gui::Ui& ui) {
        if (reads) browser.files.go_to_folder(next);
        draw(ui);
    };
    // Makes the same copy fail directly, to get the exact words of the reason. The message then
    // says that 0 of 1 were pasted.
    auto const reason = core::files::copy_into_folder(gone, next, {}).error().text();
    auto const message = tr_args("FileBrowser.PastedPartly", {"0", "1", reason});
    browser.until_says(message);
    reads = false;
    browser.until([&] { return browser.files.folder() == next; });
    browser.frame();
    // Arriving in the next folder must not wipe the message about the last one.
    EXPECT_TRUE(browser.shows(message));
}

TEST(Files, CopiesWhatIsDroppedOnTheList) {
    Browser browser({"a.mp4"});
    TemporaryFolder elsewhere;
    auto const film = elsewhere.file("dropped.mp4", "x");
    auto const list = browser.at("a.mp4");
    browser.frame({gui::FilesDropped{.at = list, .files = {film}}});
    browser.until_names({"a.mp4", "dropped.mp4"});
    EXPECT_TRUE(browser.shows(tr_args("FileBrowser.DroppedCount", {"1"})));
    // Dropping copies and does not move, so the source stays.
    EXPECT_TRUE(fs::exists(film));
}

TEST(Files, AsksBeforeEachFileGoesToTheTrash) {
    Browser browser({"a.mp4", "b.mp4", "c.mp4"});
    browser.click_row("a.mp4");
    browser.click_row("c.mp4", {.shift = true});
    browser.key(Key::Del, {.shift = true}); // no short cut around the trash
    browser.click(tr("FileBrowser.Trash"));
    // One yes covers one file: a.mp4 is gone, and b.mp4 has a question of its own. Escape there
    // ends the whole round, so c.mp4 is kept without being asked about.
    browser.until_names({"b.mp4", "c.mp4"});
    browser.until([&] { return browser.shows(tr_args("FileBrowser.TrashQuestion", {"b.mp4"})); });
    browser.key(Key::Escape);
    browser.frame();
    EXPECT_FALSE(browser.context.dialog_open());
    EXPECT_EQ(browser.files.names(), (Names{"b.mp4", "c.mp4"}));
}

TEST(Files, ShowsAPictureAndDetailsOfEachFilm) {
    Browser browser;
    fs::copy_file(aiselkwin_tests::small_film(), browser.folder.path() / "film.mp4");
    browser.folder.file("broken.mp4", "no film");
    browser.files.refresh_folder();
    browser.until([&] { return !browser.context.texture_names().empty(); });
    browser.frame();
    // Two files but one texture, as broken.mp4 holds only text and gives no picture.
    EXPECT_EQ(browser.context.texture_names(), Names{"file-thumbnail"});
    // The details are known by their × sign alone, so their exact wording is free to change.
    EXPECT_TRUE(std::ranges::any_of(browser.context.last().texts, [](auto const& text) {
        return text.text.find("×") != std::string::npos;
    }));
}

TEST(Files, KeepsWhatIsSelectedWhenACopyToAnotherFolderEnds) {
    Browser browser({"a.mp4"});
    TemporaryFolder elsewhere;
    auto const film = elsewhere.file("film.mp4", "");
    fs::resize_file(film, 64ull << 30); // still under way when the next folder shows
    browser.frame({gui::FilesDropped{.at = browser.at("a.mp4"), .files = {film}}});
    // The copy goes into the first folder while this one is on show, so its end must leave the
    // selection here alone.
    browser.go_to(elsewhere.path());
    browser.click_row("film.mp4");
    browser.files.finish_by(std::chrono::steady_clock::now() + std::chrono::seconds(20));
    browser.frame();
    EXPECT_EQ(browser.selected(), Names{"film.mp4"});
}

TEST(Files, GivesUpACopyAtTheEndOfTheRun) {
    Browser browser;
    TemporaryFolder elsewhere;
    auto const film = elsewhere.file("film.mp4", "");
    fs::resize_file(film, 64ull << 30); // nobody waits for so much, and it takes no room at its source
    browser.folder.file("a.mp4", "x");
    browser.files.refresh_folder();
    browser.until_names({"a.mp4"});
    browser.frame({gui::FilesDropped{.at = browser.at("a.mp4"), .files = {film}}});
    // Waits for the second entry, which shows that the copy has begun to write. Without it the
    // test could pass with no copy to give up.
    browser.until([&] { return std::distance(fs::directory_iterator(browser.folder.path()), {}) == 2; });
    browser.files.finish_by(std::chrono::steady_clock::now() + std::chrono::seconds(20));
    // Only a.mp4 is left, so the unfinished copy has been removed too.
    EXPECT_EQ(std::distance(fs::directory_iterator(browser.folder.path()), {}), 1);
}

} // namespace AiSelkwin::ui::test
