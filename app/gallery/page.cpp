#include "page.h"

#include "app/ui/look/brand.h"
#include "app/ui/look/drop_down.h"
#include "app/ui/look/progress_bar.h"
#include "app/ui/look/widgets.h"

#include <array>
#include <fmt/format.h>

namespace AiSelkwin::gallery {

using namespace ui::widgets;
using gui::Colour;
using gui::Flow;
using gui::Painter;
using gui::Point;
using gui::Rect;
using gui::Response;
using gui::Ui;

namespace {

constexpr float gap = 12;

auto const& palette(Ui const& ui) {
    return ui::theme::palette_for(ui.context());
}

void paint_centred(Ui const& ui, Rect rect, std::string_view text, Colour ink) {
    auto const shown = ui.layout(text, gui::strong(13));
    Point const middle = rect.centre();
    ui.painter().text({middle.x - shown.width() / 2, middle.y - shown.height() / 2}, shown, ink);
}

void card(Ui& column, std::string_view title, gui::FunctionRef<void(Ui&)> content) {
    auto const ground = [&](Painter const& painter, Rect rect) {
        paint_card(painter, palette(column), rect);
    };
    column.framed(title, gui::Insets::all(18), ground, [&](Ui& inside) {
        inside.set_gap(gap);
        section_title(inside, title);
        content(inside);
    });
}

Ui row(Ui& column, gui::Salt salt, float height = 34) {
    Ui line = column.child(column.place({column.rest().width(), height}), salt, Flow::Right);
    line.set_gap(gap);
    return line;
}

// The states that otherwise need a pointer or a keyboard.
enum class State { AtRest, PointedAt, Pressed, Focused, Disabled };
constexpr std::array<std::pair<State, char const*>, 5> states{{{State::AtRest, "at rest"},
                                                               {State::PointedAt, "pointed at"},
                                                               {State::Pressed, "pressed"},
                                                               {State::Focused, "focused"},
                                                               {State::Disabled, "disabled"}}};

template <class Paint>
void in_every_state(Ui& column, std::string_view name, gui::Size size, Paint const& paint) {
    Ui line = row(column, name, size.height);
    for (auto const& [state, label] : states) {
        Rect const cell = line.place({88, size.height});
        Ui const area = line.disabled(state == State::Disabled);
        paint(area, Response{.id = line.id({name, label}),
                             .rect = Rect::at(cell.corner(), size),
                             .enabled = area.enabled(),
                             .hovered = state == State::PointedAt,
                             .held = state == State::Pressed,
                             .focused = state == State::Focused});
    }
    column.context().set_cursor(gui::Cursor::Arrow); // nothing is really pointed at
}

void draw_folder(Painter const& painter, Point at, Colour ink) {
    std::array<Point, 11> outline{{{-8, -4.5f},
                                   {-6.5f, -6},
                                   {-2.5f, -6},
                                   {-0.5f, -3.5f},
                                   {6.5f, -3.5f},
                                   {8, -2},
                                   {8, 4.5f},
                                   {6.5f, 6},
                                   {-6.5f, 6},
                                   {-8, 4.5f},
                                   {-8, -4.5f}}};
    for (Point& corner : outline)
        corner = corner + at;
    painter.line(outline, 1.5f, ink);
}

void show_states(Ui& ui) {
    Ui names = row(ui, "names", 16);
    for (auto const& [state, label] : states)
        names.child(names.place({88, 16}), label).label(label, gui::body(12), palette(ui).ink_3);

    struct {
        ButtonKind kind;
        char const* label;
    } const kinds[] = {{ButtonKind::Primary, "Export"},
                       {ButtonKind::Secondary, "取り消す"},
                       {ButtonKind::Danger, "Delete 🗑"}};
    for (auto const& [kind, label] : kinds)
        in_every_state(ui, label, {88, 34}, [&](Ui const& area, Response const& response) {
            auto const face = paint_button(area, response, kind, 10);
            paint_centred(area, face.rect, label, face.ink);
        });
    for (ButtonKind const kind : {ButtonKind::Primary, ButtonKind::Secondary})
        in_every_state(ui, kind == ButtonKind::Primary ? "blue icon" : "icon", {34, 34},
                       [&](Ui const& area, Response const& response) {
                           auto const face = paint_button(area, response, kind, 8);
                           draw_folder(area.painter(), face.rect.centre(), face.ink);
                       });
    for (bool const on : {true, false})
        in_every_state(ui, on ? "on" : "off", {44, 34},
                       [&](Ui const& area, Response const& response) { paint_switch(area, response, on); });
}

void show_controls(Ui& ui, Page& page) {
    Ui buttons = row(ui, "buttons");
    relief_button(buttons, "Export", ButtonKind::Primary, 90);
    relief_button(buttons, "Couper les 10 premières secondes", ButtonKind::Secondary);
    relief_button(buttons, "削除", ButtonKind::Danger);
    icon_button(buttons, buttons.place({34, 34}), {.name = "Open a folder… 📁", .radius = 8}, draw_folder);

    Ui switches = row(ui, "switches");
    themed_label(switches, "Subtitles", 70);
    if (toggle_switch(switches, "Subtitles", page.subtitles).changed) page.subtitles = !page.subtitles;
    switches.space(gap);
    themed_label(switches, "音声", 40);
    if (toggle_switch(switches, "音声", page.sound).changed) page.sound = !page.sound;

    text_field(ui, page.name, "Name");
    text_field(ui, page.search, "Search this conversation… 検索 🔍");
    text_field(ui, page.key, "API key");

    static std::vector<std::string> const languages = [] {
        std::vector<std::string> list{"English", "Français", "Español", "日本語", "Emoji 🎬🎵"};
        for (int i = 6; i <= 14; i++)
            list.push_back(fmt::format("Language number {}", i));
        list[7] = "A language whose name is far too long for this button";
        return list;
    }();
    Ui lists = row(ui, "lists");
    if (auto const picked = dropdown_list(lists, "Language", page.language, languages, 170))
        page.language = *picked;
    dropdown_list(lists, "Long", 7, languages, 170);
    Ui disabled = lists.disabled();
    dropdown_list(disabled, "Disabled", 3, languages, 110);
    ui::brand::show_brand(ui);
}

void show_progress(Ui& ui) {
    auto const bar = [&](char const* name, std::optional<float> fraction, std::string_view text = {}) {
        ui::progress_bar::show(ui, ui.place({ui.rest().width(), 8}), name, fraction, text);
    };
    bar("nothing yet", 0.f);
    bar("a little", 0.02f);
    bar("more", 0.62f, "62 % · 00:41 残り");
    bar("all", 1.f);
    bar("unknown", {});
}

void show_texts(Ui& ui) {
    auto const& colours = palette(ui);
    constexpr std::string_view sample = "Aiguille ñ é 東京物語 📷 0123";
    ui.label(sample, gui::display(22), colours.ink_1);
    ui.label(sample, gui::strong(15), colours.ink_1);
    ui.label(sample, gui::body(15), colours.ink_2);
    ui.label(sample, gui::body(13), colours.ink_3);
    ui.label("Couper les 10 premières secondes de la vidéo 🎬, puis traduire les sous-titres. "
             "日本語の字幕を翻訳してください。 مرحبا",
             gui::body(14), colours.ink_1);
    Ui inks = row(ui, "inks", 18);
    struct {
        char const* name;
        Colour colour;
    } const named[] = {{"link", colours.brand_ink},
                       {"info", colours.info},
                       {"danger", colours.danger},
                       {"success", colours.success},
                       {"screen", colours.screen_ink}};
    for (auto const& [name, colour] : named)
        inks.child(inks.place({70, 18}), name).label(name, gui::strong(13), colour);
}

void show_surfaces(Ui& ui) {
    auto const& colours = palette(ui);
    struct {
        char const* name;
        Colour top, bottom, ink;
    } const surfaces[] = {
        {"raised", colours.panel_raised_top, colours.panel_raised_bottom, colours.ink_1},
        {"info", colours.info_soft_top, colours.info_soft_bottom, colours.info},
        {"danger", colours.danger_soft_top, colours.danger_soft_bottom, colours.danger},
        {"success", colours.success_soft_top, colours.success_soft_bottom, colours.success},
        {"screen", colours.screen_top, colours.screen_bottom, colours.screen_ink},
    };
    Ui line = row(ui, "surfaces", 44);
    for (auto const& [name, top, bottom, ink] : surfaces) {
        Rect const rect = line.place({88, 44});
        paint_relief(line.painter(), colours, rect, 10, {top, bottom}, {}, {});
        paint_centred(line, rect, name, ink);
    }
}

} // namespace

void show(Ui& window, Page& page) {
    ui::theme::install_tokens(window.context(), page.dark);
    ui::theme::paint_ground(window.painter(), window.rect(), page.dark);
    constexpr float margin = 20;
    window.scroll("page", window.rect(), {}, [&](Ui& ui, gui::Visible) {
        Rect const area = ui.rect().shrunk(margin);
        float const middle = area.centre().x;
        Ui left = ui.child({area.left, area.top, middle - margin / 2, area.bottom}, "left");
        Ui right = ui.child({middle + margin / 2, area.top, area.right, area.bottom}, "right");
        left.set_gap(margin);
        right.set_gap(margin);
        card(left, "Every state", show_states);
        card(left, "Surfaces", show_surfaces);
        card(left, "Progress", show_progress);
        card(right, "To try out", [&](Ui& inside) {
            Ui line = row(inside, "theme");
            themed_label(line, "Dark", 70);
            if (toggle_switch(line, "Dark", page.dark).changed) page.dark = !page.dark;
            show_controls(inside, page);
        });
        card(right, "Texts", show_texts);
        ui.place({area.width(), std::max(left.used().height, right.used().height) + 2 * margin});
    });
}

} // namespace AiSelkwin::gallery
