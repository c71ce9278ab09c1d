/*
 * Shows the controls of the last frame to Qt's accessibility layer and reports what differs
 * between frames. A Root stands for the window and a Node for one control; a Node keeps just an
 * identity and asks spoken(), which is rebuilt when the frame counter has moved, for the record
 * behind it. Requests from a client run the other way: most become a Hit in the context's remote
 * list, focus is set directly, and changed_ then asks for a frame. announce() compares the new
 * frame with announced_ and focused_, first the tree and then the focus, and sends the events
 * through tell_.
 */
#include "app/gui/accessibility.h"

#include "app/gui/context_state.h"

#include <QGuiApplication>
#include <QWindow>

namespace AiSelkwin::gui {

namespace {

QString text_of(std::string_view utf8) {
    // The size goes along because a string_view need not end in a zero byte.
    return QString::fromUtf8(utf8.data(), static_cast<qsizetype>(utf8.size()));
}

QAccessible::Role role_of(Role role) {
    switch (role) {
    case Role::None:
        return QAccessible::NoRole;
    case Role::Label:
        return QAccessible::StaticText;
    case Role::Notice:
        return QAccessible::AlertMessage;
    case Role::Picture:
        return QAccessible::Graphic;
    case Role::Link:
        return QAccessible::Link;
    case Role::Button:
        return QAccessible::Button;
    case Role::Toggle:
        return QAccessible::CheckBox;
    case Role::RadioGroup:
        return QAccessible::Grouping;
    case Role::RadioButton:
        return QAccessible::RadioButton;
    case Role::TabList:
        return QAccessible::PageTabList;
    case Role::Tab:
        return QAccessible::PageTab;
    case Role::Choice:
        return QAccessible::ComboBox;
    case Role::Edit:
        return QAccessible::EditableText;
    case Role::Slider:
        return QAccessible::Slider;
    case Role::Progress:
        return QAccessible::ProgressBar;
    case Role::List:
        return QAccessible::List;
    case Role::Row:
        return QAccessible::ListItem;
    case Role::Menu:
        return QAccessible::PopupMenu;
    case Role::MenuItem:
        return QAccessible::MenuItem;
    case Role::Dialog:
        return QAccessible::Dialog;
    case Role::Area:
        return QAccessible::Pane;
    }
    // The switch has no default, so a compiler can warn of a role without a case; such a value
    // ends here as no role.
    return QAccessible::NoRole;
}

bool is_checkable(Role role) {
    // This predicate and the two below decide what access.on means to a screen reader: checked,
    // selected or expanded. Their roles do not overlap, so one flag is never reported in two ways.
    return role == Role::Toggle || role == Role::RadioButton;
}
bool is_selectable(Role role) {
    return role == Role::Row || role == Role::Tab || role == Role::MenuItem;
}
// A button that may be on shows or hides what stands under it.
bool is_expandable(Access const& access) {
    // Asks whether `on` is set at all, not what it holds: a button with on = false is expandable
    // and at present collapsed.
    return access.role == Role::Choice || (access.role == Role::Button && access.on);
}

// A drop-down's value is what a screen reader would otherwise not say.
std::string name_of(Control const& control) {
    Access const& access = control.access;
    // A choice named Size with the value Large is spoken as "Size: Large"; without a value the
    // name stands alone. announce_tree compares this result, so another choice is reported as a
    // change of name.
    if (access.role != Role::Choice || access.value.empty()) return access.name;
    return access.name + ": " + access.value;
}

} // namespace

// A control is looked up by its identity each time: the record is another one after every frame.
class Accessibility::Node : public QAccessibleInterface,
                            public QAccessibleActionInterface,
                            public QAccessibleValueInterface,
                            public QAccessibleTextInterface,
                            public QAccessibleEditableTextInterface {
public:
    Node(Accessibility& all, Id id) : all_(all), id_(id) {}

    // Turns false as soon as a frame lacks the control, which can be before announce_tree deletes
    // the node.
    bool isValid() const override { return control() != nullptr; }
    // No QObject stands behind a control, so events about it are built from the interface instead
    // of an object.
    QObject* object() const override { return nullptr; }
    QWindow* window() const override { return &all_.window_; }
    // An empty parent identity leads to the window, since node() returns the root for it.
    QAccessibleInterface* parent() const override { return all_.node(all_.spoken().parent(id_)); }
    QAccessibleInterface* child(int index) const override {
        auto const children = all_.spoken().children(id_);
        bool const has = index >= 0 && index < static_cast<int>(children.size());
        return has ? all_.node(children[static_cast<std::size_t>(index)]) : nullptr;
    }
    QAccessibleInterface* childAt(int, int) const override { return nullptr; } // the window knows
    int childCount() const override { return static_cast<int>(all_.spoken().children(id_).size()); }
    int indexOfChild(QAccessibleInterface const* child) const override {
        auto const children = all_.spoken().children(id_);
        // Comparing pointers works because node() hands out the same interface for an identity as
        // long as it stays registered. Siblings nobody has asked for yet are registered on the
        // way.
        auto const found =
            std::find_if(children.begin(), children.end(), [&](Id id) { return all_.node(id) == child; });
        return found == children.end() ? -1 : static_cast<int>(found - children.begin());
    }

    QString text(QAccessible::Text kind) const override {
        Control const* const c = control();
        if (c && kind == QAccessible::Name) return text_of(name_of(*c));
        if (c && kind == QAccessible::Value) return text_of(c->access.value);
        return {};
    }
    void setText(QAccessible::Text, QString const&) override {}
    QRect rect() const override {
        Control const* const c = control();
        if (!c) return {};
        // Only the part inside the clip is reported. Rounding goes outwards to whole units, so
        // 10.4 to 20.2 becomes 10 to 21, and the window's origin then moves it to screen
        // coordinates.
        Rect const seen = c->rect.intersected(c->clip);
        return QRectF(seen.left, seen.top, seen.width(), seen.height())
            .toAlignedRect()
            .translated(all_.window_.mapToGlobal(QPoint()));
    }
    QAccessible::Role role() const override {
        Control const* const c = control();
        return c ? role_of(c->access.role) : QAccessible::NoRole;
    }
    QAccessible::State state() const override {
        QAccessible::State state;
        Control const* const c = control();
        // A client may still ask about a control that has gone; it gets the invalid flag and
        // nothing else.
        if (!c) {
            state.invalid = true;
            return state;
        }
        // An unset `on` counts as off. The role then picks the one flag it feeds: a toggle that is
        // on becomes checked, a row selected, a choice expanded.
        bool const on = c->access.on.value_or(false);
        state.focusable = has(c->senses, Senses::Focus);
        state.focused = c->focused;
        state.disabled = !c->enabled;
        state.checkable = is_checkable(c->access.role);
        state.checked = state.checkable && on;
        state.selectable = is_selectable(c->access.role);
        state.selected = state.selectable && on;
        state.editable = c->access.role == Role::Edit;
        state.passwordEdit = c->secret;
        state.hasPopup = c->access.role == Role::Choice;
        state.expandable = is_expandable(c->access);
        state.expanded = state.expandable && on;
        // A control scrolled out of its clip stays in the tree and is only marked.
        state.offscreen = !c->rect.meets(c->clip);
        state.modal = c->access.role == Role::Dialog;
        return state;
    }
    // The pointer leaves as void* and Qt turns it straight back into the interface asked for. Each
    // base has its own place within the object, so the cast to exactly that base must come first.
    void* interface_cast(QAccessible::InterfaceType kind) override {
        Control const* const c = control();
        if (!c) return nullptr;
        // A dialog that takes clicks still offers no action.
        if (kind == QAccessible::ActionInterface && has(c->senses, Senses::Button) &&
            c->access.role != Role::Dialog)
            return static_cast<QAccessibleActionInterface*>(this);
        // Having a range is enough to be read as a value, whatever the role; setCurrentValue is
        // stricter and accepts sliders only.
        if (kind == QAccessible::ValueInterface && c->access.range)
            return static_cast<QAccessibleValueInterface*>(this);
        if (kind == QAccessible::TextInterface && c->access.role == Role::Edit)
            return static_cast<QAccessibleTextInterface*>(this);
        if (kind == QAccessible::EditableTextInterface && c->access.role == Role::Edit)
            return static_cast<QAccessibleEditableTextInterface*>(this);
        return nullptr;
    }

    QStringList actionNames() const override { return {pressAction(), setFocusAction()}; }
    QStringList keyBindingsForAction(QString const&) const override { return {}; }
    void doAction(QString const& action) override {
        Control const* const c = control();
        if (!c || !c->enabled) return;
        if (action == setFocusAction()) {
            // A control that cannot take the focus itself passes it on to its parent.
            all_.context_.state().set_focus(has(c->senses, Senses::Focus) ? id_ : c->parent, true);
            all_.changed_();
        } else {
            // Any action name other than the one for focus counts as a press, made at the centre
            // of the whole rectangle, even if part of it is clipped.
            act({.clicked = true, .by_keyboard = true, .at = c->rect.centre()});
        }
    }

    QVariant currentValue() const override { return range().value; }
    QVariant minimumValue() const override { return range().minimum; }
    QVariant maximumValue() const override { return range().maximum; }
    QVariant minimumStepSize() const override { return range().step; }
    void setCurrentValue(QVariant const& value) override {
        Control const* const c = control();
        if (!c || !c->enabled || c->access.role != Role::Slider) return;
        // Values beyond the ends are pulled back: with a range of 0 to 100, a wish for 130 arrives
        // as 100. The slider itself is not touched here; the hit carries the value.
        act({.wanted_value = std::clamp(value.toDouble(), range().minimum, range().maximum)});
    }

    // Offsets here and in the methods below count QString's UTF-16 units, while caret and anchor
    // in the record count bytes of UTF-8; place() converts between them.
    QString text(int from, int to) const override { return value().mid(from, to - from); }
    int characterCount() const override { return static_cast<int>(value().size()); }
    int cursorPosition() const override {
        Control const* const c = control();
        return c ? place(*c, c->caret) : 0;
    }
    // The caret may stand before the anchor, so the two are put in order. There is at most one
    // selection, which is why the index is ignored.
    void selection(int, int* from, int* to) const override {
        Control const* const c = control();
        *from = c ? place(*c, std::min(c->caret, c->anchor)) : 0;
        *to = c ? place(*c, std::max(c->caret, c->anchor)) : 0;
    }
    int selectionCount() const override {
        Control const* const c = control();
        return c && c->caret != c->anchor;
    }
    // The whole text is reported as a single run without attributes.
    QString attributes(int, int* from, int* to) const override {
        *from = 0;
        *to = characterCount();
        return {};
    }
    // Single characters have no place of their own here: each gets the rectangle of the field, and
    // offsetAtPoint answers -1 for no offset.
    QRect characterRect(int) const override { return rect(); }
    int offsetAtPoint(QPoint const&) const override { return -1; }
    // With a single selection, adding one replaces it, and removing it puts both ends at the
    // caret.
    void addSelection(int from, int to) override { wish(from, to); }
    void removeSelection(int) override { wish(cursorPosition(), cursorPosition()); }
    void setSelection(int, int from, int to) override { wish(from, to); }
    void setCursorPosition(int at) override { wish(at, at); }
    void scrollToSubstring(int, int) override {}

    // Deleting is replacing with an empty text and inserting is replacing an empty stretch, so all
    // edits take the one path through replaceText.
    void deleteText(int from, int to) override { replaceText(from, to, {}); }
    void insertText(int at, QString const& text) override { replaceText(at, at, text); }
    void replaceText(int from, int to, QString const& text) override {
        QByteArray utf8 = text.toUtf8();
        aiselkwin_core::SecretText written(
            std::string_view(utf8.constData(), static_cast<std::size_t>(utf8.size())));
        // Must follow the making of `written`, which reads these bytes, and comes before the
        // buffer is released.
        aiselkwin_core::wipe(utf8.data(), static_cast<std::size_t>(utf8.size()));
        wish(from, to, std::move(written));
    }

private:
    // Null when the last frame has no such control. The pointer leads into spoken_, which a later
    // frame replaces, so fetch it anew in each method and do not store it.
    Control const* control() const { return all_.spoken().find(id_); }
    // The next frame does it.
    void act(Hit hit) {
        // The hit is queued before changed_ is called, so that the frame it asks for finds it.
        all_.context_.state().remote.emplace_back(id_, std::move(hit));
        all_.changed_();
    }
    void wish(int from, int to, std::optional<aiselkwin_core::SecretText> text = {}) {
        Control const* const c = control();
        // The one gate for all edits and caret moves: wishes for a disabled, vanished or non-edit
        // control are dropped silently.
        if (!c || !c->enabled || c->access.role != Role::Edit) return;
        Hit hit;
        // No text and an empty text differ: setSelection(1, 3) sends the stretch without a text
        // and only selects, deleteText(1, 3) sends it with an empty one and removes it.
        hit.text_wishes.push_back({from, to, std::move(text)});
        act(std::move(hit));
    }
    Range range() const {
        // Without a control or a range the callers get a default Range, so the value methods can
        // be called at any time.
        Control const* const c = control();
        return c && c->access.range ? *c->access.range : Range{};
    }
    QString value() const {
        Control const* const c = control();
        return c ? text_of(c->access.value) : QString();
    }
    static int place(Control const& c, std::size_t byte) {
        // Converts the bytes before the caret and counts the result: in "éa" the caret behind é is
        // at byte 2 but at place 1. A character of four bytes counts as two places.
        return static_cast<int>(text_of(std::string_view(c.access.value).substr(0, byte)).size());
    }

    Accessibility& all_;
    Id id_;
};

// Unlike a Node it has no identity to look up and is always valid. It also answers childAt for the
// whole window, as Nodes return nothing there.
class Accessibility::Root : public QAccessibleInterface {
public:
    explicit Root(Accessibility& all) : all_(all) {}

    bool isValid() const override { return true; }
    QObject* object() const override { return &all_.window_; }
    QWindow* window() const override { return &all_.window_; }
    QAccessibleInterface* parent() const override { return QAccessible::queryAccessibleInterface(qApp); }
    QAccessibleInterface* childAt(int x, int y) const override {
        // Clients ask in screen coordinates, Spoken is asked in those of the window.
        QPoint const inside = all_.window_.mapFromGlobal(QPoint(x, y));
        Control const* const c =
            all_.spoken().at({static_cast<float>(inside.x()), static_cast<float>(inside.y())});
        return c ? all_.node(c->id) : nullptr;
    }
    QAccessibleInterface* child(int index) const override {
        // The empty identity stands for the window, so these are the controls at the top level.
        auto const children = all_.spoken().children({});
        bool const has = index >= 0 && index < static_cast<int>(children.size());
        return has ? all_.node(children[static_cast<std::size_t>(index)]) : nullptr;
    }
    int childCount() const override { return static_cast<int>(all_.spoken().children({}).size()); }
    int indexOfChild(QAccessibleInterface const* child) const override {
        auto const children = all_.spoken().children({});
        auto const found =
            std::find_if(children.begin(), children.end(), [&](Id id) { return all_.node(id) == child; });
        return found == children.end() ? -1 : static_cast<int>(found - children.begin());
    }
    QString text(QAccessible::Text kind) const override {
        return kind == QAccessible::Name ? all_.window_.title() : QString();
    }
    void setText(QAccessible::Text, QString const&) override {}
    QRect rect() const override { return all_.window_.geometry(); }
    QAccessible::Role role() const override { return QAccessible::Window; }
    QAccessible::State state() const override {
        QAccessible::State state;
        state.active = all_.window_.isActive();
        return state;
    }
    QAccessibleInterface* focusChild() const override {
        Control const* const focused = all_.spoken().focused();
        return focused ? all_.node(focused->id) : nullptr;
    }

private:
    Accessibility& all_;
};

Accessibility::Accessibility(QWindow& window, Context& context, std::function<void()> changed, Tell teller)
    : window_(window), context_(context), changed_(std::move(changed)), tell_(teller) {}

Accessibility::~Accessibility() {
    // Qt's registry owns the interfaces and they refer back to this object, so they have to be
    // deleted before it goes.
    for (auto const& [id, node] : nodes_)
        QAccessible::deleteAccessibleInterface(node);
    if (root_) QAccessible::deleteAccessibleInterface(root_);
}

QAccessibleInterface* Accessibility::root() const {
    // Made at the first request, with 0 meaning not yet. Qt takes ownership of the interface; only
    // its id is kept.
    if (!root_) root_ = QAccessible::registerAccessibleInterface(new Root(const_cast<Accessibility&>(*this)));
    return QAccessible::accessibleInterface(root_);
}

QAccessibleInterface* Accessibility::node(Id id) const {
    if (!id) return root();
    // A new entry starts as 0, which marks an identity not registered so far. Any identity gets a
    // node, even one the last frame lacks; that node reports itself as invalid.
    QAccessible::Id& known = nodes_[id.value];
    if (!known)
        known = QAccessible::registerAccessibleInterface(new Node(const_cast<Accessibility&>(*this), id));
    return QAccessible::accessibleInterface(known);
}

Spoken const& Accessibility::spoken() const {
    // Many questions within one frame share one Spoken. While the counter is still 0, the empty
    // one from the start is returned.
    if (std::uint64_t const frame = context_.state().frames; spoken_frame_ != frame) {
        spoken_frame_ = frame;
        spoken_ = Spoken(context_.last());
    }
    return spoken_;
}

void Accessibility::announce() {
    // The exchange stores the new frame in announced_ and hands over the old one, which lives
    // until announce_tree returns. The focus comes second, so that a new control is reported in
    // the tree before it is reported as focused.
    announce_tree(std::exchange(announced_, spoken()));
    announce_focus();
}

void Accessibility::announce_tree(Spoken const& before) {
    // Starts with all controls of the old frame and loses each one met again. From A, B to B, C it
    // drops B, finds C new and is left with A, which is gone.
    std::unordered_map<Id, Control const*> known;
    for (Control const& control : before.all())
        known.emplace(control.id, &control);
    // Differing counts show that something came or went. With equal counts, a control that left
    // must have been replaced by a new one, which the loop notices.
    bool reordered = known.size() != announced_.all().size();
    std::vector<Control const*> appeared;
    for (Control const& control : announced_.all()) {
        auto const was = known.find(control.id);
        bool const renamed = was != known.end() && name_of(*was->second) != name_of(control);
        bool const speaks = control.access.role == Role::Notice || control.access.role == Role::Dialog;
        if (renamed) tell(QAccessibleEvent(node(control.id), QAccessible::NameChanged));
        // A notice whose text changes is treated like one that has just appeared, so it is read
        // out again.
        if (speaks && (renamed || was == known.end())) appeared.push_back(&control);
        reordered = reordered || was == known.end();
        if (was != known.end()) known.erase(was);
    }
    for (auto const& [id, control] : known) // gone
        if (auto const found = nodes_.find(id.value); found != nodes_.end()) {
            QAccessible::deleteAccessibleInterface(found->second);
            nodes_.erase(found);
        }
    // One event at the root covers the whole tree. It goes out after the deletions and before the
    // ObjectShow events, so a client learns of the new tree before it is pointed to something in
    // it.
    if (reordered) tell(QAccessibleEvent(root(), QAccessible::ObjectReorder));
    for (Control const* control : appeared) // screen readers read out notices and dialogs that begin to show
        tell(QAccessibleEvent(node(control->id), QAccessible::ObjectShow));
}

void Accessibility::announce_focus() {
    Control const* const focused = announced_.focused();
    // Forgetting the last focus makes its return to the same control an event again.
    if (!focused) return focused_.reset();
    // A newly focused control gets the focus event alone; there is no earlier state of it to
    // compare with.
    if (!focused_ || focused_->id != focused->id) {
        tell(QAccessibleEvent(node(focused->id), QAccessible::Focus));
    } else {
        if (focused_->access.on != focused->access.on) {
            // The event names the flags that changed, not their new values; those are read from
            // state().
            QAccessible::State changed;
            changed.checked = is_checkable(focused->access.role);
            changed.selected = is_selectable(focused->access.role);
            changed.expanded = is_expandable(focused->access);
            tell(QAccessibleStateChangeEvent(node(focused->id), changed));
        }
        if (focused->access.range) announce_value(*focused);
        if (focused->access.role == Role::Edit) announce_text(*focused);
    }
    // A copy, because the record belongs to one frame only. It comes last, as the comparisons
    // above need the previous one.
    focused_ = *focused;
}

// What changes by itself, such as the position in a film, would be talked about without end.
void Accessibility::announce_value(Control const& focused) {
    // Needs focused_ and the new range to be set, as announce_focus ensures. A change 0.4 seconds
    // after the user acted is told, one after 0.6 seconds is not.
    constexpr Seconds by_the_user{0.5};
    if (context_.now() - context_.state().acted_at > by_the_user) return;
    if (focused_->access.range && focused_->access.range->value == focused.access.range->value) return;
    // If the value has a text, that text must change too: a slider moving from 50.1 to 50.3 stays
    // silent while both read "50 %".
    if (!focused.access.value.empty() && focused_->access.value == focused.access.value) return;
    tell(QAccessibleValueChangeEvent(node(focused.id), focused.access.range->value));
}

// Only the difference: a screen reader speaks what was typed, not the whole text again.
void Accessibility::announce_text(Control const& focused) {
    QAccessibleInterface* const field = node(focused.id);
    // The cast holds only for a control with an identity; an empty one would yield the Root.
    auto const& places = static_cast<Node const&>(*field);
    QString const before = text_of(focused_->access.value), now = text_of(focused.access.value);
    if (before != now) {
        // Strips the common start, then the common end. From "cat" to "cart" start is 2 and end is
        // 1, which leaves "r" inserted at 2. The end may use only what the start left over: from
        // "aa" to "aaa" the two would otherwise overlap and give negative lengths.
        auto const shorter = std::min(before.size(), now.size());
        qsizetype start = 0, end = 0;
        while (start < shorter && before[start] == now[start])
            start++;
        while (end < shorter - start && before[before.size() - 1 - end] == now[now.size() - 1 - end])
            end++;
        QString const removed = before.mid(start, before.size() - start - end);
        QString const inserted = now.mid(start, now.size() - start - end);
        int const at = static_cast<int>(start);
        if (removed.isEmpty())
            tell(QAccessibleTextInsertEvent(field, at, inserted));
        else if (inserted.isEmpty())
            tell(QAccessibleTextRemoveEvent(field, at, removed));
        else
            tell(QAccessibleTextUpdateEvent(field, at, removed, inserted));
    }
    // Changed text also reports the cursor, since the same byte may now be another place.
    if (focused_->caret != focused.caret || before != now)
        tell(QAccessibleTextCursorEvent(field, places.cursorPosition()));
    // The caret counts as well as the anchor, because the selection runs between them. A collapsed
    // one is reported with equal ends.
    if (focused_->anchor != focused.anchor || focused_->caret != focused.caret) {
        int from = 0, to = 0;
        places.selection(0, &from, &to);
        tell(QAccessibleTextSelectionEvent(field, from, to));
    }
}

} // namespace AiSelkwin::gui
