/*
 * Lays out and paints the main page in every frame, and turns keys, clicks and drags into calls on
 * the player and on the callbacks in SideViews. MainWindow::show gathers the wanted card sizes,
 * has main_layout place the cards, takes the shortcuts, and then shows title, player, browser,
 * chat, footer and help in that order. The free functions paint one part each, and several return
 * what the user did there, which MainWindow then stores or acts on. A handle or fold button
 * changes the stored sizes after the layout has been computed, so the cards follow with the next
 * layout.
 */
#include "app/ui/main_window.h"

#include "app/gui/keys.h"
#include "app/ui/help.h"
#include "app/ui/look/brand.h"
#include "app/ui/look/dialog.h"
#include "app/ui/look/relief.h"
#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/base/result.h"
#include "core/i18n.h"
#include "core/version.h"

#include <cmath>
#include <fmt/format.h>
#include <numbers>

namespace AiSelkwin::ui {

namespace {

namespace core = aiselkwin_core;
using core::i18n::tr;
using gui::Key;
using theme::ThemePalette;

// Shared by card() and usual_player_area(), which have to agree on where a card's content begins.
constexpr float card_padding = 18;

// Paints the card over the whole rectangle and returns a child that covers the inside only, so
// that content keeps clear of the edge.
gui::Ui card(gui::Ui const& window, gui::Rect rect, std::string_view salt) {
    widgets::paint_card(window.painter(), theme::palette_for(window.context()), rect);
    return window.child(rect.shrunk(card_padding), salt);
}

// The line before a card, which is dragged or pushed with the arrow keys. Gives what the card is to measure once
// the user has moved it.
std::optional<float> split_handle(gui::Ui const& window, gui::Rect rect, gui::Rect card,
                                  std::string_view name) {
    using gui::Senses;
    // Used for the arrow keys below and also given as the slider's step, so that the announced
    // step is the real one.
    constexpr float by_key = 20;
    // The direction follows from the geometry: a card that begins to the right of the line is
    // sized by width (the chat), any other by height (the browser).
    bool const vertical = card.left >= rect.right;
    float const size = vertical ? card.width() : card.height();
    float const most = vertical ? window.rect().width() : window.rect().height();
    // These two ids are fixed because MainWindow::show_browser moves the focus to "browser-handle"
    // by that name.
    auto const response = window.sense(rect, vertical ? "chat-handle" : "browser-handle",
                                       Senses::Drags | Senses::Focus | Senses::Arrows,
                                       {.role = gui::Role::Slider,
                                        .name = std::string(name),
                                        .range = gui::Range{.value = size, .maximum = most, .step = by_key}});
    bool const pointed = response.hovered || response.held;
    auto const& palette = theme::palette_for(window.context());
    float const thickness = response.focused ? 3 : 1;
    gui::Size const line =
        vertical ? gui::Size{thickness, rect.height()} : gui::Size{rect.width(), thickness};
    window.painter().fill(gui::Rect::around(rect.centre(), line), 0,
                          pointed || response.focused ? palette.focus_ring : palette.line);
    if (pointed) window.context().set_cursor(vertical ? gui::Cursor::ResizeAcross : gui::Cursor::ResizeDown);

    // The card's far edge stays put, so its size is the distance from there to the pointer: with
    // the right edge at 1000 and the pointer at x = 640 the chat is to be 360 wide. A press
    // without movement gives no size here; otherwise a mere click would replace the usual height
    // with a fixed one.
    if (response.held && response.dragged != gui::Point{})
        return vertical ? card.right - response.at.x : card.bottom - response.at.y;
    if (response.wanted_value) return static_cast<float>(*response.wanted_value);
    // The arrows are taken only while the handle has the focus; otherwise they stay for other
    // controls.
    if (!response.focused) return std::nullopt;
    // Left and Up enlarge, because the card lies to the right of the line or below it. Two presses
    // of Left on a chat 380 wide give 380 + 20 * 2 = 420.
    int const steps = vertical ? window.take(Key::Left) - window.take(Key::Right)
                               : window.take(Key::Up) - window.take(Key::Down);
    // Opposite presses cancel out, and then nothing is returned, so the caller leaves its stored
    // size alone.
    return steps == 0 ? std::nullopt : std::optional(size + by_key * static_cast<float>(steps));
}

// What is left of the file browser when it is folded. True when it is to open again.
bool folded_browser(gui::Ui const& window, gui::Rect rect) {
    constexpr float radius = 14;
    auto const& palette = theme::palette_for(window.context());
    auto const response =
        window.sense(rect, "browser-folded", gui::Senses::Button,
                     {.role = gui::Role::Button, .name = std::string(tr("FileBrowser.Unfold"))});
    // Keyboard focus lights the bar just as the pointer does, so both kinds of user see the same
    // state.
    bool const lit = response.hovered || response.focused;
    widgets::paint_relief(window.painter(), palette, rect, radius, {palette.panel_top, palette.panel_bottom},
                          {}, {.hover = lit ? 0.5f : 0});
    gui::Colour const ink = lit ? palette.focus_ring : palette.ink_1;
    auto const label = window.layout(tr("Nav.FileBrowser"), gui::strong(15));
    float const middle = rect.centre().y;
    window.painter().text({rect.left + card_padding, middle - label.height() / 2}, label, ink);
    // Three points make a chevron that points upwards, since y grows downwards: its middle lies
    // 2.5 above the centre line and its ends 2.5 below.
    gui::Point const tip{rect.right - 25, middle};
    window.painter().line({tip + gui::Point{-5, 2.5f}, tip + gui::Point{0, -2.5f}, tip + gui::Point{5, 2.5f}},
                          1.6f, ink);
    if (response.focused) widgets::paint_focus_ring(window, rect, radius);
    if (response.hovered) window.context().set_cursor(gui::Cursor::Hand);
    window.tooltip(response, tr("FileBrowser.Unfold"));
    return response.clicked;
}

void paint_gear(gui::Painter const& painter, gui::Point middle, gui::Colour ink) {
    constexpr float turn = 2 * std::numbers::pi_v<float>;
    // The rim and the hole of the gear.
    for (float const radius : {7.f, 2.6f})
        painter.stroke(gui::Rect::around(middle, {2 * radius, 2 * radius}), radius, 1.5f, ink);
    // Eight teeth, an eighth of a turn apart. Each starts at 6.5, inside the rim's stroke around
    // radius 7, so that no gap shows between tooth and rim.
    for (int tooth = 0; tooth < 8; tooth++) {
        float const angle = turn * static_cast<float>(tooth) / 8;
        gui::Point const out{std::cos(angle), std::sin(angle)};
        painter.line({middle + out * 6.5f, middle + out * 10.5f}, 2.2f, ink);
    }
}

// True when the settings are to open.
bool show_title(gui::Ui const& window, gui::Rect row) {
    ThemePalette const& palette = theme::palette_for(window.context());
    auto const name = window.layout(tr("App.Title"), gui::display(22));
    window.painter().text(row.corner(), name, palette.ink_1);
    auto const subtitle = window.layout(tr("App.Subtitle"), {gui::Family::Strong, 11, 1.2f});
    // The subtitle is painted twice: first shifted by engrave_dy in the engraving colour, then in
    // its own ink on top. The other order would put the engraving over the letters.
    gui::Point const below = row.corner() + gui::Point{0, name.height()};
    window.painter().text(below + gui::Point{0, palette.engrave_dy}, subtitle, palette.engrave);
    window.painter().text(below, subtitle, palette.ink_3);
    // This child is filled from the right, so the brand, shown first, takes the outer end and the
    // settings button stands to its left.
    gui::Ui right_end = window.child(row, "brand", gui::Flow::Left);
    right_end.set_gap(12);
    brand::show_brand(right_end);
    return widgets::icon_button(right_end, right_end.place({34, 34}), {.name = tr("Nav.Settings")},
                                paint_gear)
        .clicked;
}

std::string ffmpeg_text(session::Ffmpeg::Presence const& presence) {
    return core::match(
        presence, [](session::Ffmpeg::NotSearched) { return std::string(tr("Main.Ffmpeg")); },
        [](session::Ffmpeg::NotFound) { return std::string(tr("Main.FfmpegAbsent")); },
        [](session::Ffmpeg::Location const& found) {
            return core::i18n::tr_args("Main.FfmpegVersion", {found.version});
        });
}

// The link to the activity log, which ends at `right`. Gives where it begins.
float show_log_link(gui::Ui const& window, gui::Rect row, float right, SideViews const& side) {
    auto const& palette = theme::palette_for(window.context());
    auto const text = window.layout(tr("Log.Button"), gui::body(12.5f));
    gui::Rect const place =
        gui::Rect::at({right - text.width(), row.centre().y - text.height() / 2}, text.size());
    // The area that reacts is larger than the text: the full height of the row and 8 more on the
    // left. The returned edge is that of the text, so whoever places something before the link
    // must leave more than 8.
    auto const response = window.sense({place.left - 8, row.top, right, row.bottom}, "log",
                                       gui::Senses::Button, {.role = gui::Role::Link, .name = text.text()});
    bool const lit = response.hovered || response.focused;
    gui::Colour const ink = lit ? palette.focus_ring : palette.ink_3;
    window.painter().text(place.corner(), text, ink);
    if (lit) window.painter().line({{place.left, place.bottom}, {right, place.bottom}}, 1, ink);
    if (response.hovered) window.context().set_cursor(gui::Cursor::Hand);
    if (response.clicked && side.open_log) side.open_log();
    return place.left;
}

// Fills the row from both ends towards the middle: version and FFmpeg on the left, the hint about
// the shortcuts and the log link on the right. What remains between them goes to side.works, which
// therefore has to come last.
void show_footer(gui::Ui const& window, gui::Rect row, session::Ffmpeg::Presence const& ffmpeg,
                 SideViews const& side) {
    gui::Colour const ink = theme::palette_for(window.context()).ink_3;
    // Returns the edge that faces the middle of the row, where the next piece continues. A text
    // 100 wide painted from the right at x = 800 begins at 700 and gives 700; painted from the
    // left it would give 900.
    auto const paint = [&](std::string_view text, float x, bool from_right = false) {
        auto const line = window.layout(text, gui::body(12.5f));
        float const left = from_right ? x - line.width() : x;
        window.painter().text({left, row.centre().y - line.height() / 2}, line, ink);
        return from_right ? left : left + line.width();
    };
    std::string const version = fmt::format("v{}", core::program_version);
    float const end = paint(version, row.left);
    // Reacts to nothing; the call only gives the painted version a role and a name.
    window.sense({row.left, row.top, end, row.bottom}, "version", gui::Senses::Nothing,
                 {.role = gui::Role::Label, .name = version});
    constexpr float gap = 16;
    float const left = paint(ffmpeg_text(ffmpeg), end + gap) + gap;
    float const hint = paint(tr("Main.Shortcuts"), row.right, true);
    float const link = show_log_link(window, row, hint - 20, side);
    // The gap of 16 before the link also clears the 8 by which the link's reacting area reaches
    // out to the left.
    if (side.works) side.works(window, {left, row.top, link - gap, row.bottom});
}

// One that is still opening counts: the cards would move twice.
bool holds_film(PlayerView const& player) {
    auto const status = player.open_status();
    return std::holds_alternative<open_status::Loaded>(status) ||
           std::holds_alternative<open_status::Opening>(status);
}

// A key of the main window, what it needs of the keyboard focus, and what it does.
struct Shortcut {
    Key key;
    gui::Modifiers modifiers;
    // Any works whatever has the focus. NotOnArrows gives way to a focused control that senses
    // arrows, and Nowhere to any focused control; take_shortcut makes an exception for lists.
    enum class Focus { Any, NotOnArrows, Nowhere } focus; // sliders and lists keep the arrows
    TransportCommand command;
};

// The first row that fits a press wins, so the order matters: were the plain Left row above the
// one with Shift, Shift+Left would go back 5 seconds instead of 1. The table is built at the first
// call and shared from then on.
std::vector<Shortcut> const& transport_shortcuts() {
    using enum Shortcut::Focus;
    using core::seconds;
    // Chords first: a plain key also matches with Shift held.
    static std::vector<Shortcut> const table = {
        {Key::I, {}, Any, transport::MarkIn{}},
        {Key::O, {}, Any, transport::MarkOut{}},
        {Key::Comma, {}, Any, transport::StepBack{}},
        {Key::Period, {}, Any, transport::StepForward{}},
        {Key::Space, {}, Nowhere, transport::Toggle{}},
        {Key::Left, {.shift = true}, NotOnArrows, transport::SeekBack{seconds(1)}},
        {Key::Right, {.shift = true}, NotOnArrows, transport::SeekForward{seconds(1)}},
        {Key::Left, {.ctrl = true}, NotOnArrows, transport::SeekBack{seconds(10)}},
        {Key::Right, {.ctrl = true}, NotOnArrows, transport::SeekForward{seconds(10)}},
        {Key::Left, {}, Nowhere, transport::SeekBack{seconds(5)}},
        {Key::Right, {}, Nowhere, transport::SeekForward{seconds(5)}},
        {Key::Home, {}, NotOnArrows, transport::Start{}},
        {Key::End, {}, NotOnArrows, transport::End{}},
    };
    return table;
}

} // namespace

void MainWindow::take_shortcuts(gui::Ui const& window, PlayerView& player, SideViews const& side) {
    gui::Context& context = window.context();
    if (context.typing()) return;
    window.take<gui::KeyPressed>(
        [&](gui::KeyPressed const& press) { return take_shortcut(context, press, player, side); });
}

// Whether the press meant something here.
bool MainWindow::take_shortcut(gui::Context& context, gui::KeyPressed const& press, PlayerView& player,
                               SideViews const& side) {
    using gui::matches;
    // Without a callback the press goes on through the checks below, and is not claimed here.
    if (side.refresh_folder && matches(press, Key::F5)) {
        side.refresh_folder();
        return true;
    }
    if (matches(press, Key::M)) {
        player.toggle_mute();
        return true;
    }
    if (matches(press, Key::F)) {
        context.ask(gui::SetFullScreen{true});
        return true;
    }
    // The assignment is also the result: it opens the help and reports the press as used.
    if (matches(press, Key::Question) || matches(press, Key::F1)) return help_open_ = true;
    // Escape stays with whoever else wants it when there is nothing to leave or to clear.
    if (matches(press, Key::Escape)) {
        // One Escape does one thing, full screen first. In full screen with markers set, the first
        // press leaves full screen and the second clears the markers.
        bool const full_screen = context.window().full_screen;
        if (full_screen)
            context.ask(gui::SetFullScreen{false});
        else if (player.has_markers())
            player.route_command(transport::ClearMarkers{});
        else
            return false;
        return true;
    }
    gui::Control const* const focused = context.focused_control();
    // A list goes up and down only: whoever has opened a film from it plays and seeks without leaving it.
    bool const crosses_list =
        focused && focused->access.role == gui::Role::List && press.key != Key::Home && press.key != Key::End;
    bool const busy = focused && !crosses_list;
    bool const keeps_arrows = busy && gui::has(focused->senses, gui::Senses::Arrows);
    for (auto const& shortcut : transport_shortcuts()) {
        if (!matches(press, shortcut.key, shortcut.modifiers)) continue;
        // A row that must give way is skipped rather than ending the search. If no other row fits,
        // the result is false and the press is left to the focused control.
        if (shortcut.focus != Shortcut::Focus::Any && keeps_arrows) continue;
        if (shortcut.focus == Shortcut::Focus::Nowhere && busy) continue;
        player.route_command(shortcut.command);
        return true;
    }
    return false;
}

// Called only while the help is open. The dialog can close itself by key, or show_dialog can
// report that it is to go.
void MainWindow::show_help(gui::Ui const& window) {
    message::DialogOptions const options{
        .title = std::string(tr("Help.Title")), .width = help::overlay_width, .margin = 18, .corner = 20};
    bool const beside = message::show_dialog(window, "help", options, [&](gui::Ui& dialog) {
        help::show_overlay(dialog);
        // Added up rather than joined with ||, which would stop at the first key found and leave
        // the other presses waiting for someone else.
        if (dialog.take(Key::Escape) + dialog.take(Key::Question) + dialog.take(Key::F1)) help_open_ = false;
    });
    if (beside) help_open_ = false;
    // The dialog has already been shown in this frame, so another one is needed to make it
    // disappear.
    if (!help_open_) window.context().repaint();
}

// Expects side.browser to be set, which show() checks. It shows either the folded bar or the
// handle with the card, never both.
void MainWindow::show_browser(gui::Ui const& window, MainLayout const& layout, bool folded,
                              SideViews const& side) {
    // The button goes; who pressed it by keyboard goes on with what takes its place.
    auto const fold = [&](bool wanted) {
        // From here on the user's choice is stored, and the height of the window no longer decides
        // whether the browser is folded.
        browser_folded_ = wanted;
        // Without a focused control nothing is focused here either. The names must stay those that
        // folded_browser and split_handle pass to sense(), or the focus would go to a control that
        // does not exist.
        if (window.context().focused())
            window.context().focus(window.id(wanted ? "browser-folded" : "browser-handle"));
    };
    if (folded) {
        if (folded_browser(window, layout.browser)) fold(false);
        return;
    }
    // An empty result means that the handle was not moved, and the stored height stays, even if it
    // is none.
    if (auto const height =
            split_handle(window, layout.browser_handle, layout.browser, tr("Nav.BrowserHeight")))
        browser_height_ = height;
    gui::Ui browser = card(window, layout.browser, "browser");
    // The fold takes effect with the next layout; in this frame the open browser has been shown
    // already.
    if (side.browser(browser) == FoldWish::Fold) fold(true);
}

gui::Rect usual_player_area(gui::Size window) {
    using enum CardSizes::Browser;
    // Assumes a film, an open chat and no stored choices, with the same height limit that show()
    // applies when there is a film.
    CardSizes const wanted{.film = true,
                           .browser = window.height < lowest_unfolded_with_film ? Folded : Open,
                           .browser_height = {},
                           .chat_width = usual_chat_width};
    // Shrunk as card() does it, so the result is the player's own area and not that of its card.
    return main_layout({0, 0, window.width, window.height}, wanted).player.shrunk(card_padding);
}

MainLayout MainWindow::show(gui::Ui const& window, PlayerView& player, SideViews const& side) {
    theme::paint_ground(window.painter(), window.rect(), window.context().dark());
    CardSizes wanted{.film = holds_film(player), .browser_height = browser_height_};
    using enum CardSizes::Browser;
    // The browser folds at a different window height when a film needs room too.
    float const lowest = wanted.film ? lowest_unfolded_with_film : lowest_unfolded;
    // A stored choice beats the height of the window. Without one, the browser is folded while the
    // window is lower than the limit, and opens again when it grows.
    if (side.browser)
        wanted.browser = browser_folded_.value_or(window.rect().height() < lowest) ? Folded : Open;
    // Without a chat the width keeps its default; chat_width_ is remembered for when a chat is
    // there.
    if (side.chat) wanted.chat_width = chat_width_;
    MainLayout const layout = main_layout(window.rect(), wanted);
    // Runs before any control is shown, so the shortcuts see each press first. That is why
    // take_shortcut has to look at the focus and leave some keys alone.
    take_shortcuts(window, player, side);
    // show_title stands first because it also paints the title; with the operands swapped, a
    // missing callback would leave the row empty.
    if (show_title(window, layout.title) && side.open_settings) side.open_settings();
    gui::Ui playing = card(window, layout.player, "player");
    player.show(playing, side.composer);
    // Passes what was decided for this layout rather than browser_folded_, which may be empty.
    if (side.browser) show_browser(window, layout, wanted.browser == Folded, side);
    if (side.chat) {
        if (auto const width = split_handle(window, layout.chat_handle, layout.chat, tr("Nav.ChatWidth")))
            chat_width_ = *width;
        gui::Ui chat = card(window, layout.chat, "chat");
        side.chat(chat);
    }
    show_footer(window, layout.footer, side.ffmpeg, side);
    // Shown last, after everything it is to lie over, and in the same frame in which a shortcut
    // opened it.
    if (help_open_) show_help(window);
    return layout;
}

void show_drop_veil(gui::Ui const& window) {
    ThemePalette const& palette = theme::palette_for(window.context());
    gui::Rect const all = window.rect();
    // An overlay of the window's full size, so that it covers the cards whatever their layout is.
    gui::Ui const veil = window.overlay(all, "drop-veil");
    gui::Painter const& painter = veil.painter();
    painter.fill(all, 0, palette.bg * (190 / 255.f));
    painter.stroke(all.shrunk(12), 16, 2, palette.focus_ring);
    auto const text = veil.layout(tr("Drop.Veil"), gui::strong(18));
    // The 28 are twice the margin of 14 at which the text is painted below; they must change
    // together to keep the text centred.
    gui::Rect const box = gui::Rect::around(all.centre(), {text.width() + 28, text.height() + 28});
    painter.fill(box, 10, palette.panel_raised);
    painter.stroke(box, 10, 1, palette.line);
    painter.text(box.corner() + gui::Point{14, 14}, text, palette.ink_1);
    // Gives the painted text a role and a name without reacting to any input.
    veil.sense(box, "text", gui::Senses::Nothing, {.role = gui::Role::Label, .name = text.text()});
}

} // namespace AiSelkwin::ui
