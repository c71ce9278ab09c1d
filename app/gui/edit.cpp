#include "app/gui/edit.h"

#include "app/gui/context_state.h"
#include "app/gui/editable_text.h"
#include "core/base/result.h"
#include "core/base/text.h"

namespace AiSelkwin::gui {

namespace {

using aiselkwin_core::SecretText;

constexpr std::string_view dot = "•";

struct Snapshot {
    SecretText text;
    std::size_t caret;
};

// One field's text and what the user is doing with it. It holds a copy of the text that is wiped, since the
// field may be for a password.
class Editor {
public:
    SecretText text;
    std::size_t caret = 0;
    std::size_t anchor = 0; // the selection lies between it and the caret
    SecretText composing;   // shown at the caret, not yet part of the text
    std::size_t composing_caret = 0;
    Point scrolled;
    EditableText shown;
    float row_height = 1;
    bool lines = false;
    bool masked = false;

    std::pair<std::size_t, std::size_t> selection() const { return std::minmax(caret, anchor); }
    bool has_selection() const { return caret != anchor; }

    void load(std::string_view given) {
        text = SecretText(given);
        caret = anchor = given.size();
        undo_.clear();
        redo_.clear();
    }

    void lay_out(Fonts& fonts, TextStyle const& style, float width) {
        SecretText visible = text;
        if (masked) {
            visible.clear();
            for (std::size_t i = aiselkwin_core::text::count_characters(text.view()); i > 0; i--)
                visible.append(dot);
        }
        if (!composing.empty()) visible.replace(to_shown(caret), 0, composing.view());
        row_height = row_metrics(style).height;
        shown.lay_out(fonts, visible.view(), style, width);
    }

    void insert(std::string_view given, bool typed) {
        SecretText const cleaned = clean(given);
        remember(typed);
        auto const [from, to] = selection();
        text.replace(from, to - from, cleaned.view());
        caret = anchor = from + cleaned.size();
    }

    void erase(std::size_t from, std::size_t to) {
        if (from == to) return;
        remember(false);
        text.replace(from, to - from, {});
        caret = anchor = from;
    }

    void move(std::size_t to, bool selecting) {
        caret = to;
        if (!selecting) anchor = to;
        typing_ = false;
    }

    void undo() { swap_state(undo_, redo_); }
    void redo() { swap_state(redo_, undo_); }

    bool press(KeyPressed const& key);
    bool clipboard(Event const& event, Context& context);

    // A masked text shows one dot for each character.
    std::size_t to_shown(std::size_t byte) const {
        if (!masked) return byte;
        return aiselkwin_core::text::count_characters(text.view().substr(0, byte)) * dot.size();
    }
    std::size_t to_text(std::size_t byte) const {
        if (!masked) return byte;
        return aiselkwin_core::text::first_characters(text.view(), byte / dot.size()).size();
    }

private:
    static constexpr std::size_t most_steps = 200;

    // A single line has no line feeds.
    SecretText clean(std::string_view given) const {
        SecretText cleaned(given);
        for (std::size_t i = cleaned.size(); i-- > 0;) {
            char const c = cleaned.view()[i];
            if (c == '\r') cleaned.replace(i, 1, {});
            if (c == '\n' && !lines) cleaned.replace(i, 1, " ");
        }
        return cleaned;
    }
    void remember(bool typed) {
        if (!(typed && typing_)) {
            undo_.push_back({text, caret});
            if (undo_.size() > most_steps) undo_.erase(undo_.begin());
        }
        redo_.clear();
        typing_ = typed;
    }
    void swap_state(std::vector<Snapshot>& from, std::vector<Snapshot>& to) {
        if (from.empty()) return;
        to.push_back({std::move(text), caret});
        text = std::move(from.back().text);
        caret = anchor = from.back().caret;
        from.pop_back();
        typing_ = false;
    }
    std::size_t neighbour(bool forwards, bool word) const {
        Step const step = word ? Step::Word : Step::Character;
        if (masked && word) return forwards ? text.size() : 0; // where its words lie is nobody's business
        std::size_t const at = to_shown(caret);
        return to_text(forwards ? shown.after(at, step) : shown.before(at, step));
    }
    void move_by_row(int rows, bool selecting);

    std::vector<Snapshot> undo_, redo_;
    bool typing_ = false;           // further characters belong to the same step
    std::optional<float> wanted_x_; // kept while moving through shorter rows
};

void Editor::move_by_row(int rows, bool selecting) {
    Point const place = shown.place(to_shown(caret));
    float const x = wanted_x_.value_or(place.x);
    float const y = place.y + static_cast<float>(rows) * row_height;
    if (y < 0)
        move(0, selecting);
    else if (y >= static_cast<float>(shown.rows()) * row_height)
        move(text.size(), selecting);
    else
        move(to_text(shown.byte_at({x, y})), selecting);
    wanted_x_ = x;
}

// Whether the key meant something here; others may still want the rest.
bool Editor::press(KeyPressed const& key) {
    bool const word = key.modifiers.ctrl;
    bool const selecting = key.modifiers.shift;
    auto const [from, to] = selection();
    if (key.key != Key::Up && key.key != Key::Down) wanted_x_.reset();
    switch (key.key) {
    case Key::Left:
        move(has_selection() && !selecting ? from : neighbour(false, word), selecting);
        return true;
    case Key::Right:
        move(has_selection() && !selecting ? to : neighbour(true, word), selecting);
        return true;
    case Key::Up:
    case Key::Down:
        if (!lines) return false;
        move_by_row(key.key == Key::Up ? -1 : 1, selecting);
        return true;
    case Key::Home:
        move(key.modifiers.ctrl ? 0 : to_text(shown.row_around(to_shown(caret)).first), selecting);
        return true;
    case Key::End:
        move(key.modifiers.ctrl ? text.size() : to_text(shown.row_around(to_shown(caret)).second), selecting);
        return true;
    case Key::Backspace:
        has_selection() ? erase(from, to) : erase(neighbour(false, word), caret);
        return true;
    case Key::Del:
        has_selection() ? erase(from, to) : erase(caret, neighbour(true, word));
        return true;
    case Key::Enter:
        if (!lines) return false;
        insert("\n", false);
        return true;
    default:
        break;
    }
    if (!key.modifiers.ctrl || key.modifiers.alt) return false;
    switch (key.key) {
    case Key::A:
        anchor = 0;
        caret = text.size();
        return true;
    case Key::Z:
        selecting ? redo() : undo();
        return true;
    case Key::Y:
        redo();
        return true;
    default:
        return false;
    }
}

bool Editor::clipboard(Event const& event, Context& context) {
    auto const [from, to] = selection();
    bool const copies = has_selection() && !masked;
    return aiselkwin_core::match(
        event,
        [&](Copy) {
            if (copies) context.copy(std::string(text.view().substr(from, to - from)));
            return true;
        },
        [&, from = from, to = to](Cut) {
            if (!copies) return true;
            context.copy(std::string(text.view().substr(from, to - from)));
            erase(from, to);
            return true;
        },
        [&](Paste const& paste) {
            insert(paste.text.view(), false);
            return true;
        },
        [](auto const&) { return false; });
}

void read_keyboard(Editor& editor, Ui const& ui, auto const& lay_out) {
    ui.take_events([&](Event const& event) {
        bool taken = false;
        if (auto const* typed = std::get_if<Typed>(&event)) {
            editor.composing.clear();
            editor.insert(typed->text.view(), true);
            taken = true;
        } else if (auto const* composing = std::get_if<Composing>(&event)) {
            if (editor.has_selection()) editor.erase(editor.selection().first, editor.selection().second);
            editor.composing = composing->text;
            editor.composing_caret = composing->cursor;
            taken = true;
        } else if (auto const* key = std::get_if<KeyPressed>(&event)) {
            taken = editor.press(*key);
        } else {
            taken = editor.clipboard(event, ui.context());
        }
        if (taken) lay_out();
        return taken;
    });
}

void read_pointer(Editor& editor, Response const& response, Hit const* hit, Point origin) {
    auto const byte_at = [&](Point place) { return editor.to_text(editor.shown.byte_at(place - origin)); };
    if (hit && hit->pressed) editor.move(byte_at(hit->pressed_at), hit->modifiers.shift);
    if (response.dragged != Point{}) editor.move(byte_at(response.at), true);
    if (!hit || editor.masked) return;
    if (hit->double_clicked) std::tie(editor.anchor, editor.caret) = editor.shown.word_around(editor.caret);
    if (hit->triple_clicked) std::tie(editor.anchor, editor.caret) = editor.shown.row_around(editor.caret);
}

Response edit_text(Ui const& ui, Rect rect, Salt salt, Editor& editor, EditOptions const& options) {
    Context& context = ui.context();
    Context::State& state = context.state();
    Visuals const& visuals = context.visuals();
    Rect const inside = rect.without(options.margins);
    auto const lay_out = [&] {
        editor.lay_out(state.fonts, options.style,
                       options.lines ? std::max(inside.width(), 1.f)
                                     : std::numeric_limits<float>::infinity());
    };
    lay_out();
    float const row = editor.row_height;

    Response response = ui.sense(rect, salt, Senses::Clicks | Senses::Drags | Senses::Focus | Senses::Arrows,
                                 {Role::Edit, options.name});
    std::size_t const control = state.record.controls.size() - 1;
    SecretText const before = editor.text;
    // A single line stands in the middle of its field.
    float const drop = options.lines ? 0 : std::round((inside.height() - row) / 2);
    auto const origin = [&] { return inside.corner() - editor.scrolled + Point{0, drop}; };
    auto const hit = state.hits.find(response.id);
    // The pointer comes first: whoever selects a word and types within one frame wants it replaced.
    read_pointer(editor, response, hit == state.hits.end() ? nullptr : &hit->second, origin());
    if (response.focused) {
        read_keyboard(editor, ui, lay_out);
    } else if (!editor.composing.empty()) {
        editor.composing.clear();
        lay_out();
    }
    response.changed = editor.text != before;
    if (response.changed) context.repaint();

    std::size_t const shown_caret =
        editor.to_shown(editor.caret) + (editor.composing.empty() ? 0 : editor.composing_caret);
    Point const caret = editor.shown.place(shown_caret);
    float const content = static_cast<float>(editor.shown.rows()) * row;
    float const room = options.lines ? std::max(0.f, content - inside.height()) : 0;
    if (room > 0)
        state.scroll_areas.push_back({response.id, state.record.controls[control].layer, rect, room});
    if (auto const wheel = state.wheel.find(response.id); wheel != state.wheel.end())
        editor.scrolled.y += wheel->second;
    else if (response.focused && (response.changed || !state.input.events.empty() || response.gained_focus)) {
        auto const follow = [](float scrolled, float first, float last) {
            return std::min(std::max(scrolled, last),
                            first); // the caret's beginning matters more than its end
        };
        editor.scrolled.y = follow(editor.scrolled.y, caret.y, caret.y + row - inside.height());
        editor.scrolled.x = follow(editor.scrolled.x, caret.x, caret.x + 2 - inside.width());
    }
    editor.scrolled.y = std::clamp(editor.scrolled.y, 0.f, room);
    editor.scrolled.x = options.lines ? 0 : std::max(0.f, editor.scrolled.x);
    state.scrolls[response.id].target = editor.scrolled.y;

    Painter const painter =
        ui.painter().clipped({inside.left - 1, inside.top, inside.right + 2, inside.bottom});
    auto const mark = [&](std::size_t from, std::size_t to, float top, float bottom, Colour colour) {
        for (Rect const& r : editor.shown.marks(from, to))
            painter.fill(Rect{r.left, r.top + top, r.right, r.top + bottom}.moved(origin()), 0, colour);
    };
    Colour const ink = options.ink.value_or(visuals.ink);
    if (auto const [from, to] = editor.selection(); from != to)
        mark(editor.to_shown(from), editor.to_shown(to), 0, row, visuals.selection);
    painter.glyphs(origin(), editor.shown.glyphs(), row, ink);
    if (std::size_t const from = editor.to_shown(editor.caret); !editor.composing.empty())
        mark(from, from + editor.composing.size(), row - 2, row - 1, ink);
    if (response.focused) {
        Rect const bar = Rect::at(origin() + caret, {2, row});
        painter.fill(bar, 0, visuals.caret);
        state.output.caret = bar;
    }
    if (response.hovered) context.set_cursor(Cursor::Text);
    if (float const dragged = scroll_bar(ui, {inside.left, inside.top, rect.right, inside.bottom},
                                         response.id, editor.scrolled.y, content);
        dragged != 0) {
        editor.scrolled.y = std::clamp(editor.scrolled.y + dragged, 0.f, room);
        context.repaint();
    }
    if (!editor.masked) {
        Control& shown = state.record.controls[control];
        shown.access.value = editor.text.view();
        shown.caret = editor.caret;
        shown.anchor = editor.anchor;
        std::string visible(editor.text.view());
        visible.insert(editor.caret, editor.composing.view());
        if (!visible.empty())
            state.record.texts.push_back({std::move(visible), Rect::at(origin(), {inside.width(), content}),
                                          painter.clip(), shown.layer});
    }
    return response;
}

template <class Text>
Response edit_any(Ui const& ui, Rect rect, Salt salt, Text& text, EditOptions const& options) {
    auto& editor = ui.context().memory<std::shared_ptr<Editor>>(ui.id(salt));
    if (!editor) editor = std::make_shared<Editor>();
    std::string_view given;
    if constexpr (std::is_same_v<Text, SecretText>)
        given = text.view();
    else
        given = text;
    if (editor->text.view() != given) editor->load(given);
    editor->lines = options.lines;
    editor->masked = options.masked;
    Response const response = edit_text(ui, rect, salt, *editor, options);
    if (response.changed) text = Text(editor->text.view());
    return response;
}

} // namespace

Response edit(Ui const& ui, Rect rect, Salt salt, std::string& text, EditOptions const& options) {
    return edit_any(ui, rect, salt, text, options);
}

Response edit(Ui const& ui, Rect rect, Salt salt, SecretText& text, EditOptions const& options) {
    return edit_any(ui, rect, salt, text, options);
}

} // namespace AiSelkwin::gui
