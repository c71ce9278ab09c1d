/*
 * Runs a text field for one frame: the caller's string goes into a lasting Editor, input changes
 * that, and the result is painted, recorded and copied back. The Editor stays in the context's
 * memory under the field's id and keeps the text, selection and scroll position between frames,
 * while a Field exists for a single call. Places depend on the layout and on the scroll position,
 * so the text is laid out before input is read and again before anything is scrolled or painted.
 */
#include "app/gui/edit.h"

#include "app/gui/context_state.h"
#include "app/gui/editor.h"

#include <algorithm>

namespace AiSelkwin::gui {

namespace {

using aiselkwin_core::SecretText;

constexpr float caret_width = 2;

// How far a place lies beyond a stretch, to either side.
float beyond(float place, float from, float to) {
    return place < from ? place - from : std::max(0.f, place - to);
}

class Field {
public:
    Field(Ui const& ui, Rect rect, EditOptions const& options, Editor& editor)
        : ui_(ui), context_(ui.context()), state_(ui.context().state()), rect_(rect), options_(options),
          editor_(editor), inside_(rect.without(options.margins)) {}

    EditResponse run(Salt salt) {
        // One row less than fit, so that a row of the old page stays in sight: 100 points with
        // rows of 20 give 4. Even a very low field moves by one.
        editor_.page =
            std::max(1, static_cast<int>(inside_.height() / row_metrics(options_.style).height) - 1);
        lay_out();
        response_ = ui_.sense(rect_, salt, Senses::Clicks | Senses::Drags | Senses::Focus | Senses::Arrows,
                              {Role::Edit, options_.name});
        // An index and not a pointer, because the record's list may grow and move before report()
        // needs the control.
        control_ = state_.record.controls.size() - 1;
        // A copy, taken after the caller's text has been loaded: only what the user or assistive
        // technology does counts as a change, and typing that is undone within the frame does not.
        SecretText const before = editor_.text();
        if (response_.gained_focus && options_.select_first > 0) editor_.select(0, options_.select_first);
        // The pointer comes first: whoever selects a word and types within one frame wants it replaced.
        read_hits();
        if (response_.focused)
            read_keyboard();
        else if (!editor_.composing().empty())
            editor_.stop_composing();
        lay_out();
        response_.changed = editor_.text() != before;
        // Views drawn earlier in this frame may still show the old text.
        if (response_.changed) context_.repaint();
        scroll();
        paint();
        report();
        return {response_, editor_.text().empty() && editor_.composing().empty()};
    }

private:
    // A single line gets endless width and so never wraps; it scrolls sideways instead. With
    // several lines the width is kept at 1 or more, even when the margins use up the whole field.
    void lay_out() {
        float const width =
            options_.lines ? std::max(inside_.width(), 1.f) : std::numeric_limits<float>::infinity();
        editor_.lay_out(state_.fonts, options_.style, width);
    }
    float content_height() const { return static_cast<float>(editor_.shown().rows()) * editor_.row_height(); }
    // A single line stands in the middle of its field.
    Point origin() const {
        // In whole points: a row of 20 in a height of 31 begins 6 down.
        float const drop = options_.lines ? 0 : std::round((inside_.height() - editor_.row_height()) / 2);
        return inside_.corner() - editor_.scrolled + Point{0, drop};
    }

    void read_hits() {
        auto const found = state_.hits.find(response_.id);
        if (found == state_.hits.end() || !response_.enabled) {
            // A pointer that rests outside the field makes no new hit, yet the text has to go on
            // moving under it.
            if (response_.held) scroll_with_drag();
            return;
        }
        Hit const& hit = found->second;
        if (hit.pressed) {
            // Where the button went down, not where the pointer is by now: both can happen in one
            // frame, and the selection has to begin at the first place.
            editor_.press_at(hit.pressed_at - origin(), hit.presses, hit.modifiers.shift);
            editor_.dragged = false;
        }
        if (hit.dragged != Point{}) {
            editor_.dragged = true;
            editor_.drag_to(response_.at - origin());
        }
        if (response_.held) scroll_with_drag();
        for (TextWish const& wish : hit.text_wishes) {
            // Converted anew for each wish, since the one before may have changed the text. A
            // replacement needs its ends in order, while a selection is passed on as given.
            std::size_t const from = editor_.byte_of_unit(wish.from), to = editor_.byte_of_unit(wish.to);
            if (wish.text)
                editor_.replace(std::minmax(from, to), wish.text->view());
            else
                editor_.select(from, to);
        }
    }

    // While a drag rests beyond the edge the text goes on, the faster the further out.
    void scroll_with_drag() {
        constexpr float speed = 8; // lengths of the way beyond the edge in a second
        Point const out{beyond(response_.at.x, inside_.left, inside_.right),
                        options_.lines ? beyond(response_.at.y, inside_.top, inside_.bottom) : 0};
        if (!editor_.dragged || out == Point{}) return;
        float const frame = 1 / 60.f;
        // 30 points beyond the edge give 30 * 8 / 60 = 4 points a frame, about 240 in a second.
        editor_.scrolled = editor_.scrolled + out * (speed * frame);
        clamp_scroll();
        // Taking `out` away again puts the place on the field's edge, so the selection ends at
        // text that can be seen. origin() already includes the new scroll position here.
        editor_.drag_to(response_.at - out - origin());
        // A resting pointer sends no events, so the movement has to order its own frames.
        context_.repaint_after(Seconds(frame));
    }

    void read_keyboard() {
        ui_.take_events([&](Event const& event) {
            bool const taken = editor_.take(event, context_);
            // The next event of the same frame may be an arrow key, which needs the rows as they
            // are after this one.
            if (taken) lay_out();
            return taken;
        });
    }

    // A single line has no way to go down and several lines none across, so clamp_scroll holds one
    // of the two directions at 0.
    float room() const { return options_.lines ? std::max(0.f, content_height() - inside_.height()) : 0; }
    void clamp_scroll() {
        float const across =
            options_.lines ? 0 : std::max(0.f, editor_.shown().width() + caret_width - inside_.width());
        editor_.scrolled.x = std::clamp(editor_.scrolled.x, 0.f, across);
        editor_.scrolled.y = std::clamp(editor_.scrolled.y, 0.f, room());
    }
    // The caret stays in view when it moves, and not when the wheel turned away from it.
    void scroll() {
        // The next frame's wheel is matched with these areas. A field whose text fits adds none.
        if (room() > 0)
            state_.scroll_areas.push_back(
                {response_.id, state_.record.controls[control_].layer, rect_, room()});
        Point const caret = editor_.caret_place();
        // The exchange stands first so that it runs every time. The caret's place is thus
        // remembered even when the wheel wins below, and the next frame does not jump back to it.
        bool const moved = std::exchange(editor_.followed, caret) != caret || response_.gained_focus;
        if (auto const wheel = state_.wheel.find(response_.id); wheel != state_.wheel.end()) {
            editor_.scrolled.y += wheel->second;
        } else if (response_.focused && (moved || response_.changed)) {
            ui_.reveal(rect_); // the wheel may have carried the whole field away
            // `first` puts the caret at the near edge, `last` at the far one. In a height of 100,
            // a caret at 150 in a row of 20 gives 150 and 70: an offset of 0 becomes 70, 90 stays
            // and 200 becomes 150.
            auto const follow = [](float scrolled, float first, float last) {
                // The caret's beginning matters more than its end.
                return std::min(std::max(scrolled, last), first);
            };
            editor_.scrolled.y =
                follow(editor_.scrolled.y, caret.y, caret.y + editor_.row_height() - inside_.height());
            editor_.scrolled.x = follow(editor_.scrolled.x, caret.x, caret.x + caret_width - inside_.width());
        }
        // After both ways of scrolling, and also when neither happened: deleted text can leave the
        // old offset too large.
        clamp_scroll();
        state_.scrolls[response_.id].target = editor_.scrolled.y;
    }

    void paint() {
        Visuals const& visuals = context_.visuals();
        Colour const ink = options_.ink.value_or(visuals.ink);
        float const row = editor_.row_height();
        // The order is the stacking: selection, glyphs, the line under composed text, then the
        // caret.
        Painter const painter = text_painter();
        for (Rect const& mark : editor_.selection_marks())
            painter.fill(mark.moved(origin()), 0, visuals.selection);
        painter.glyphs(origin(), editor_.shown().glyphs(), row, ink);
        for (Rect const& mark : editor_.composing_marks())
            painter.fill(Rect{mark.left, mark.bottom - 2, mark.right, mark.bottom - 1}.moved(origin()), 0,
                         ink);
        if (response_.focused) {
            Rect const bar = Rect::at(origin() + editor_.caret_place(), {caret_width, row});
            painter.fill(bar, 0, visuals.caret);
            // The window passes this place on to the input method, together with whether the text
            // is secret.
            state_.output.caret = bar;
            state_.output.secret = editor_.secret || editor_.masked;
        }
        if (response_.hovered) context_.set_cursor(Cursor::Text);
        if (float const dragged = scroll_bar(ui_, {inside_.left, inside_.top, rect_.right, inside_.bottom},
                                             response_.id, editor_.scrolled.y, content_height());
            dragged != 0) {
            // The text has already been painted at the old offset, so the drag shows in the next
            // frame.
            editor_.scrolled.y = std::clamp(editor_.scrolled.y + dragged, 0.f, room());
            context_.repaint();
        }
    }
    Painter text_painter() const {
        // Wider than the text by 2 at the right, so that a caret after a full row is not cut off.
        return ui_.painter().clipped({inside_.left - 1, inside_.top, inside_.right + 2, inside_.bottom});
    }

    void report() {
        Control& shown = state_.record.controls[control_];
        shown.secret = editor_.secret || editor_.masked;
        // Leaves before the value, the caret or the visible text gets into the record: of a secret
        // field it only tells that it is one.
        if (shown.secret) return;
        shown.access.value = editor_.text().view();
        shown.caret = editor_.caret();
        shown.anchor = editor_.anchor();
        std::string visible(editor_.text().view());
        // Text still being composed is not part of the editor's text, but the user sees it at the
        // caret, so the record shows it there.
        visible.insert(editor_.caret(), editor_.composing().view());
        if (!visible.empty())
            state_.record.texts.push_back(
                {std::move(visible), Rect::at(origin(), {inside_.width(), content_height()}),
                 text_painter().clip(), shown.layer, state_.record.controls.size()});
    }

    Ui const& ui_;
    Context& context_;
    Context::State& state_;
    Rect rect_;
    EditOptions const& options_;
    Editor& editor_;
    Rect inside_;
    Response response_;
    std::size_t control_ = 0; // in the record
};

template <class Text>
EditResponse edit_any(Ui const& ui, Rect rect, Salt salt, Text& text, EditOptions const& options) {
    // The slot holds a shared pointer because std::any takes only what can be copied.
    auto& editor = ui.context().memory<std::shared_ptr<Editor>>(ui.id(salt));
    if (!editor) editor = std::make_shared<Editor>();
    constexpr bool secret = std::is_same_v<Text, SecretText>;
    std::string_view given;
    if constexpr (secret)
        given = text.view();
    else
        given = text;
    editor->lines = options.lines;
    editor->masked = options.masked;
    editor->secret = secret;
    // The caller's string decides: if it was changed elsewhere since the last frame, the editor
    // takes it over before any input is read.
    if (editor->text().view() != given) {
        if (options.keeps_steps)
            editor->replace({0, editor->text().size()}, given);
        else
            editor->load(given);
    }
    EditResponse const response = Field(ui, rect, options, *editor).run(salt);
    // Written only after a change, so a caller's string is otherwise left alone. `given` looks
    // into that string and must not be used after this.
    if (response.changed) text = Text(editor->text().view());
    return response;
}

} // namespace

EditResponse edit(Ui const& ui, Rect rect, Salt salt, std::string& text, EditOptions const& options) {
    return edit_any(ui, rect, salt, text, options);
}

EditResponse edit(Ui const& ui, Rect rect, Salt salt, SecretText& text, EditOptions const& options) {
    return edit_any(ui, rect, salt, text, options);
}

int rows_in_edit(Context& context, float width, std::string_view text, EditOptions const& options) {
    // The same width as Field::lay_out uses for several lines, so a field can be made as high as
    // its text: 200 wide with margins of 8 on both sides leaves 184. Empty text still counts as
    // one row.
    float const inside = width - options.margins.left - options.margins.right;
    return std::max(1, context.layout(text, options.style, {.width = std::max(inside, 1.f)}).rows());
}

} // namespace AiSelkwin::gui
