/*
 * Turns the events of an edit field into changes of its text, caret and selection. Edits call
 * remember before they touch the text, so that the state to go back to is the one that is kept.
 * lay_out builds a second text to be shown, with dots and unfinished input, and to_shown and
 * to_text convert between places in the two. Moves by character, word or row, and presses and
 * drags, read the latest layout, so lay_out has to run before them.
 */
#include "app/gui/editor.h"

#include "core/base/result.h"
#include "core/base/text.h"

#include <algorithm>

namespace AiSelkwin::gui {

namespace text = aiselkwin_core::text;

namespace {

constexpr std::string_view dot = "•";

} // namespace

void Editor::load(std::string_view given) {
    text_ = SecretText(given);
    caret_ = anchor_ = given.size();
    composing_.clear();
    undo_.clear();
    redo_.clear();
    // Otherwise typing right after this could count as part of an earlier step, and with the list
    // just emptied there would be nothing to go back to.
    last_deed_ = Deed::Other;
}

// One dot for each character.
Editor::SecretText Editor::as_shown(SecretText const& plain) const {
    if (!masked) return plain;
    SecretText dots;
    for (std::size_t i = text::count_characters(plain.view()); i > 0; i--)
        dots.append(dot);
    return dots;
}

void Editor::lay_out(Fonts& fonts, TextStyle const& style, float width) {
    SecretText visible = as_shown(text_);
    // Unfinished input goes into the shown copy only. The text itself stays as it is until the
    // input method delivers the result as typed.
    if (!composing_.empty()) visible.replace(to_shown(caret_), 0, as_shown(composing_).view());
    row_height_ = row_metrics(style).height;
    shown_.lay_out(fonts, visible.view(), style, width);
}

std::size_t Editor::to_shown(std::size_t byte) const {
    // A dot takes three bytes: in a masked "aéb", byte 3 lies after two characters and is shown at
    // byte 6. to_text goes back by taking the first 6 / 3 characters, which are 3 bytes long.
    return masked ? text::count_characters(text_.view().substr(0, byte)) * dot.size() : byte;
}
std::size_t Editor::to_text(std::size_t byte) const {
    return masked ? text::first_characters(text_.view(), byte / dot.size()).size() : byte;
}

Point Editor::caret_place() const {
    std::size_t composed = 0;
    if (!composing_.empty()) {
        // The input method names this place, so it is held to the length of its text before
        // anything is cut there.
        composed = std::min(composing_caret_, composing_.size());
        if (masked) composed = text::count_characters(composing_.view().substr(0, composed)) * dot.size();
    }
    return shown_.place(to_shown(caret_) + composed);
}

std::vector<Rect> Editor::selection_marks() const {
    auto const [from, to] = selection();
    return from == to ? std::vector<Rect>{} : shown_.marks(to_shown(from), to_shown(to));
}

std::vector<Rect> Editor::composing_marks() const {
    std::size_t const from = to_shown(caret_);
    return composing_.empty() ? std::vector<Rect>{} : shown_.marks(from, from + as_shown(composing_).size());
}

// Characters above 0xffff count as two units. In "é😀b", unit 3 is byte 6, and so is unit 2, since
// a place inside a pair moves to its end. Units past the text give its size.
std::size_t Editor::byte_of_unit(int utf16_unit) const {
    std::size_t byte = 0;
    for (int unit = 0; unit < utf16_unit && byte < text_.size();) {
        text::Character const character = text::character_at(text_.view(), byte);
        unit += character.value > 0xffff ? 2 : 1;
        byte += character.length;
    }
    return byte;
}

// A single line has no line feeds.
Editor::SecretText Editor::cleaned(std::string_view given) const {
    SecretText cleaned(given);
    // Runs from the end, so that a removal does not shift what is still to be looked at. In a
    // single line "a\r\nb" becomes "a b"; with several lines the line feed stays.
    for (std::size_t i = cleaned.size(); i-- > 0;) {
        char const c = cleaned.view()[i];
        if (c == '\r') cleaned.replace(i, 1, {});
        if (c == '\n' && !lines) cleaned.replace(i, 1, " ");
    }
    return cleaned;
}

void Editor::replace(Part part, std::string_view with) {
    SecretText const inserted = cleaned(with);
    // This deed never joins an earlier step, so each replacement is taken back by itself.
    remember(Deed::Other, {}, {});
    text_.replace(part.first, part.second - part.first, inserted.view());
    caret_ = anchor_ = part.first + inserted.size();
}

void Editor::select(std::size_t anchor, std::size_t caret) {
    anchor_ = std::min(anchor, text_.size());
    // Moves as if selecting, which leaves the anchor where it was just put.
    move(std::min(caret, text_.size()), true);
}

void Editor::type(std::string_view typed, Instant now) {
    // Line breaks need the cleaning that replace does. What is inserted below has none and goes in
    // as it is.
    if (caret_ != anchor_ || typed.find_first_of("\r\n") != typed.npos) return replace(selection(), typed);
    remember(Deed::Typing, typed, now);
    text_.replace(caret_, 0, typed);
    caret_ = anchor_ = caret_ + typed.size();
}

void Editor::erase_neighbour(bool forwards, bool word, Instant now) {
    if (caret_ != anchor_) return replace(selection(), {});
    // std::minmax gives references, one of them to a temporary that ends with this line, so the
    // result is copied into a Part.
    Part const part = std::minmax(caret_, neighbour(forwards, word));
    auto const [from, to] = part;
    // At either end of the text there is nothing to erase, and no step should be kept for it.
    if (from == to) return;
    if (word) return replace(part, {});
    remember(Deed::Erasing, text_.view().substr(from, to - from), now);
    text_.replace(from, to - from, {});
    caret_ = anchor_ = from;
}

// One step takes back a word, or what was done without a pause.
void Editor::remember(Deed deed, std::string_view changed, Instant now) {
    constexpr Seconds pause{1};
    constexpr std::size_t most_steps = 200;
    bool const space = text::is_space(text::character_at(changed, 0).value);
    // A space still belongs to the word before it, and the first character after it begins a new
    // step: "ab cd" typed quickly is undone as "cd", then "ab ".
    bool const goes_on = deed != Deed::Other && deed == last_deed_ && now - last_deed_at_ < pause &&
                         (space || !last_was_space_);
    last_deed_ = deed;
    last_deed_at_ = now;
    last_was_space_ = space;
    redo_.clear();
    // A run that goes on already has the state from before its first change.
    if (goes_on || secret) return;
    undo_.push_back({text_, caret_});
    if (undo_.size() > most_steps) undo_.erase(undo_.begin());
}

// Undo and redo are one exchange with the lists changed over: the present state goes onto one, and
// the newest of the other takes its place. Ending the run makes the next typing keep a step of its
// own.
void Editor::swap_state(std::vector<Step>& from, std::vector<Step>& to) {
    if (from.empty()) return;
    to.push_back({std::move(text_), caret_});
    text_ = std::move(from.back().text);
    caret_ = anchor_ = from.back().caret;
    from.pop_back();
    last_deed_ = Deed::Other;
}

void Editor::move(std::size_t to, bool selecting) {
    caret_ = to;
    if (!selecting) anchor_ = to;
    // Typing at another place must not join the step from before the move.
    last_deed_ = Deed::Other;
}

std::size_t Editor::neighbour(bool forwards, bool word) const {
    auto const step = word ? gui::Step::Word : gui::Step::Character;
    if (masked && word) return forwards ? text_.size() : 0; // where its words lie is nobody's business
    std::size_t const at = to_shown(caret_);
    return to_text(forwards ? shown_.after(at, step) : shown_.before(at, step));
}

void Editor::move_by_rows(int rows, bool selecting) {
    Point const place = shown_.place(to_shown(caret_));
    // The first of several moves sets the column, and later ones return to it after a shorter row.
    // press forgets it at any key that does not move by rows.
    float const x = wanted_x_.value_or(place.x);
    float const y = place.y + static_cast<float>(rows) * row_height_;
    // Beyond the first or last row the caret goes to the start or end of the text: with three rows
    // of 20, five rows down from y = 20 is 120, past 60.
    if (y < 0)
        move(0, selecting);
    else if (y >= static_cast<float>(shown_.rows()) * row_height_)
        move(text_.size(), selecting);
    else
        move(to_text(shown_.byte_at({x, y})), selecting);
    wanted_x_ = x;
}

bool Editor::take(Event const& event, Context& context) {
    return aiselkwin_core::match(
        event,
        [&](Typed const& typed) {
            // Else the unfinished input would still be shown beside the text that it became.
            composing_.clear();
            type(typed.text.view(), context.now());
            return true;
        },
        [&](Composing const& composing) {
            compose(composing);
            return true;
        },
        [&](KeyPressed const& key) { return press(key, context.now()); },
        [&](auto const&) { return use_clipboard(event, context); });
}

void Editor::compose(Composing const& composing) {
    // An empty text only says that composing is over, and must not cost the user the selection.
    if (!composing.text.empty() && caret_ != anchor_) replace(selection(), {});
    composing_ = composing.text;
    composing_caret_ = composing.cursor;
}

bool Editor::press(KeyPressed const& key, Instant now) {
    bool const word = key.modifiers.ctrl;
    bool const selecting = key.modifiers.shift;
    auto const [from, to] = selection();
    // Left and Right then only drop the selection and go to its edge: from 2 to 5, Left ends at 2
    // and Right at 5.
    bool const leaves_selection = from != to && !selecting;
    bool const by_rows =
        key.key == Key::Up || key.key == Key::Down || key.key == Key::PageUp || key.key == Key::PageDown;
    if (by_rows && !lines) return false;
    if (!by_rows) wanted_x_.reset();
    switch (key.key) {
    case Key::Left:
        move(leaves_selection ? from : neighbour(false, word), selecting);
        return true;
    case Key::Right:
        move(leaves_selection ? to : neighbour(true, word), selecting);
        return true;
    case Key::Up:
    case Key::Down:
        move_by_rows(key.key == Key::Up ? -1 : 1, selecting);
        return true;
    case Key::PageUp:
    case Key::PageDown:
        move_by_rows(key.key == Key::PageUp ? -page : page, selecting);
        return true;
    case Key::Home:
        // The row as it is shown, which may be a part of a wrapped line.
        move(word ? 0 : to_text(shown_.row_around(to_shown(caret_)).first), selecting);
        return true;
    case Key::End:
        move(word ? text_.size() : to_text(shown_.row_around(to_shown(caret_)).second), selecting);
        return true;
    case Key::Backspace:
    case Key::Del:
        erase_neighbour(key.key == Key::Del, word, now);
        return true;
    case Key::Enter:
        if (lines) replace(selection(), "\n");
        return lines;
    default:
        // Ctrl together with Alt is left alone, since AltGr can arrive as both and is used to type
        // characters.
        return key.modifiers.ctrl && !key.modifiers.alt && press_chord(key);
    }
}

bool Editor::press_chord(KeyPressed const& key) {
    switch (key.key) {
    case Key::A:
        select(0, text_.size());
        return true;
    case Key::Z:
        key.modifiers.shift ? swap_state(redo_, undo_) : swap_state(undo_, redo_);
        return true;
    case Key::Y:
        swap_state(redo_, undo_);
        return true;
    default:
        return false;
    }
}

bool Editor::use_clipboard(Event const& event, Context& context) {
    auto const part = selection();
    // Cut asks this too: masked text that is not copied is not removed either.
    bool const copies = part.first != part.second && !masked;
    auto const copy = [&] {
        if (copies) context.copy(std::string(text_.view().substr(part.first, part.second - part.first)));
    };
    return aiselkwin_core::match(
        event,
        [&](Copy) {
            copy();
            return true;
        },
        [&](Cut) {
            copy();
            if (copies) replace(part, {});
            return true;
        },
        [&](Paste const& paste) {
            if (!paste.text.empty()) replace(part, paste.text.view());
            return !paste.text.empty(); // a picture is the view's
        },
        [](auto const&) { return false; });
}

void Editor::press_at(Point place, int clicks, bool extend) {
    // Two clicks in a masked field take the row, since a word would show where the spaces are.
    drag_unit_ = clicks == 1 ? Unit::Character : clicks == 2 && !masked ? Unit::Word : Unit::Row;
    // The anchor stays, and the press acts as a drag that began there.
    if (extend && clicks == 1) {
        drag_start_ = {anchor_, anchor_};
        return drag_to(place);
    }
    drag_start_ = unit_at(place);
    select(drag_start_.first, drag_start_.second);
}

// What was pressed first stays selected in both directions. With the word from 4 to 7 pressed,
// going back to one from 0 to 3 selects from 7 to 0, and going on to one from 8 to 11 selects from
// 4 to 11.
void Editor::drag_to(Point place) {
    Part const reached = unit_at(place);
    if (reached.first < drag_start_.first)
        select(drag_start_.second, reached.first);
    else
        select(drag_start_.first, std::max(reached.second, drag_start_.second));
}

Editor::Part Editor::unit_at(Point place) const {
    std::size_t const byte = shown_.byte_at(place);
    Part const part = drag_unit_ == Unit::Character ? Part{byte, byte}
                      : drag_unit_ == Unit::Word    ? shown_.word_around(byte)
                                                    : shown_.row_around(byte);
    return {to_text(part.first), to_text(part.second)};
}

} // namespace AiSelkwin::gui
