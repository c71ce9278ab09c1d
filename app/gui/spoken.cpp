/*
 * Turns the record of one painted frame into a flat list of controls, with a label made for
 * painted text that no control speaks for. The constructor builds that list once, in painting
 * order; the queries then search it from end to end. Where two controls answer equally well to a
 * place or to the focus, the later one wins, so the order matters.
 */
#include "app/gui/spoken.h"

#include <algorithm>

namespace AiSelkwin::gui {

namespace {

// Whoever hears the control's name needs no more of what is painted in it.
bool speaks_for(Control const& control, PaintedText const& text) {
    // A part of the name or value is enough: "3" counts as named by a control called "Track 13".
    auto const named = [&] {
        return control.access.name.find(text.text) != std::string::npos ||
               control.access.value.find(text.text) != std::string::npos;
    };
    // Groups never speak for a text in them, so it becomes a label of its own. A row covers only
    // what it names, and its other columns become labels. A button, by the default, covers
    // whatever is painted in it.
    switch (control.access.role) {
    case Role::None:
    case Role::Dialog:
    case Role::Area:
    case Role::List:
    case Role::Menu:
    case Role::RadioGroup:
    case Role::TabList:
        return false;
    case Role::Label:
    case Role::Notice:
    case Role::Picture:
    case Role::Row:
        return named();
    default:
        return true;
    }
}

bool holds_others(Role role) {
    return role == Role::Dialog || role == Role::Area || role == Role::List || role == Role::Menu ||
           role == Role::Row;
}

// Only the text recorded just before is compared, so the first of two equal, overlapping texts
// stays and the second is dropped.
bool is_shadow_of(PaintedText const& text, PaintedText const& other) {
    return text.text == other.text && text.layer == other.layer && text.rect.contains(other.rect.centre());
}

class Texts {
public:
    explicit Texts(Record const& frame) : frame_(frame) {}

    // Those painted before that control came, as labels.
    void append_before(std::size_t control, std::vector<Control>& all) {
        // The cursor only moves forward: calls need ascending control numbers, and the texts must
        // be recorded with `controls_before` never falling.
        for (; next_ < frame_.texts.size() && frame_.texts[next_].controls_before <= control; next_++)
            if (auto label = label_for(next_)) all.push_back(*std::move(label));
    }

private:
    std::optional<Control> label_for(std::size_t index) {
        PaintedText const& text = frame_.texts[index];
        Rect const seen = text.rect.intersected(text.clip);
        bool const blank = text.text.find_first_not_of(" \n") == std::string::npos;
        if (blank || seen.empty()) return {};
        if (index > 0 && is_shadow_of(text, frame_.texts[index - 1])) return {};
        Id parent;
        // Controls recorded after the text count too. The first that speaks for it ends the
        // search, while a later group replaces an earlier one as parent: a list recorded after its
        // dialog wins.
        for (Control const& control : frame_.controls) {
            Rect const shown = control.rect.intersected(control.clip);
            if (control.layer != text.layer || !shown.contains(seen.centre())) continue;
            if (speaks_for(control, text)) return {};
            if (holds_others(control.access.role)) parent = control.id;
        }
        // By its number in its area: a clock keeps its identity while its text changes, and while subtitles come
        // and go elsewhere.
        Id const area = Salt(text.area).in(parent);
        // Only texts that become labels are counted, so a dropped shadow does not shift the
        // numbers of those after it.
        Id const id = Salt("painted text", ++siblings_[area]).in(area);
        return Control{.id = id,
                       .parent = parent,
                       .access = {Role::Label, text.text},
                       .rect = text.rect,
                       .clip = text.clip,
                       .layer = text.layer};
    }

    Record const& frame_;
    std::size_t next_ = 0;
    std::unordered_map<Id, int> siblings_;
};

} // namespace

Spoken::Spoken(Record const& frame) {
    Texts texts(frame);
    for (std::size_t i = 0; i < frame.controls.size(); i++) {
        texts.append_before(i, controls_);
        // Controls without a role are left out, but `i` still counts them, as the texts were
        // numbered against the full record.
        if (frame.controls[i].access.role != Role::None) controls_.push_back(frame.controls[i]);
    }
    texts.append_before(frame.controls.size(), controls_);
}

Control const* Spoken::find(Id id) const {
    auto const found =
        std::find_if(controls_.begin(), controls_.end(), [id](Control const& c) { return c.id == id; });
    // The pointer leads into this object's own list and is good only as long as that list is.
    return found == controls_.end() ? nullptr : &*found;
}

Id Spoken::parent(Id id) const {
    Control const* const control = find(id);
    return control && find(control->parent) ? control->parent : Id{};
}

std::vector<Id> Spoken::children(Id parent) const {
    std::vector<Id> children;
    // Asked for the window, it also gives controls whose parent is not in the list, such as one
    // without a role. Otherwise nobody could reach them.
    for (Control const& control : controls_)
        if (control.parent == parent || (!parent && !find(control.parent))) children.push_back(control.id);
    return children;
}

Control const* Spoken::at(Point place) const {
    Control const* top = nullptr;
    for (Control const& control : controls_)
        if (control.rect.contains(place) && control.clip.contains(place) &&
            (!top || control.layer >= top->layer))
            top = &control;
    return top;
}

Control const* Spoken::focused() const {
    auto const found =
        std::find_if(controls_.rbegin(), controls_.rend(), [](Control const& c) { return c.focused; });
    return found == controls_.rend() ? nullptr : &*found;
}

} // namespace AiSelkwin::gui
