#include "app/gui/accessibility.h"

#include "app/gui/context_state.h"

#include <QGuiApplication>
#include <QWindow>

namespace AiSelkwin::gui {

namespace {

QString text_of(std::string_view utf8) {
    return QString::fromUtf8(utf8.data(), static_cast<qsizetype>(utf8.size()));
}

QAccessible::Role role_of(Role role) {
    switch (role) {
    case Role::None:
        return QAccessible::NoRole;
    case Role::Label:
        return QAccessible::StaticText;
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
    }
    return QAccessible::NoRole;
}

bool is_checkable(Role role) {
    return role == Role::Toggle || role == Role::RadioButton;
}
bool is_selectable(Role role) {
    return role == Role::Row || role == Role::Tab || role == Role::MenuItem;
}

} // namespace

// A control is looked up by its identity each time: the record is another one after every frame.
class Accessibility::Node : public QAccessibleInterface,
                            public QAccessibleActionInterface,
                            public QAccessibleValueInterface,
                            public QAccessibleTextInterface {
public:
    Node(Accessibility& all, Id id) : all_(all), id_(id) {}

    bool isValid() const override { return control() != nullptr; }
    QObject* object() const override { return nullptr; }
    QWindow* window() const override { return &all_.window_; }
    QAccessibleInterface* parent() const override { return all_.root(); }
    QAccessibleInterface* child(int) const override { return nullptr; }
    QAccessibleInterface* childAt(int, int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(QAccessibleInterface const*) const override { return -1; }

    QString text(QAccessible::Text kind) const override {
        Control const* const c = control();
        if (c && kind == QAccessible::Name) return text_of(c->access.name);
        if (c && kind == QAccessible::Value) return text_of(c->access.value);
        return {};
    }
    void setText(QAccessible::Text, QString const&) override {}
    QRect rect() const override {
        Control const* const c = control();
        if (!c) return {};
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
        if (!c) {
            state.invalid = true;
            return state;
        }
        bool const on = c->access.on.value_or(false);
        state.focusable = has(c->senses, Senses::Focus);
        state.focused = c->focused;
        state.disabled = !c->enabled;
        state.checkable = is_checkable(c->access.role);
        state.checked = state.checkable && on;
        state.selectable = is_selectable(c->access.role);
        state.selected = state.selectable && on;
        state.editable = c->access.role == Role::Edit;
        state.offscreen = !c->rect.meets(c->clip);
        state.modal = c->access.role == Role::Dialog;
        return state;
    }
    void* interface_cast(QAccessible::InterfaceType kind) override {
        Control const* const c = control();
        if (!c) return nullptr;
        if (kind == QAccessible::ActionInterface && has(c->senses, Senses::Button) &&
            c->access.role != Role::Dialog)
            return static_cast<QAccessibleActionInterface*>(this);
        if (kind == QAccessible::ValueInterface && c->access.range)
            return static_cast<QAccessibleValueInterface*>(this);
        if (kind == QAccessible::TextInterface && c->access.role == Role::Edit)
            return static_cast<QAccessibleTextInterface*>(this);
        return nullptr;
    }

    QStringList actionNames() const override { return {pressAction(), setFocusAction()}; }
    QStringList keyBindingsForAction(QString const&) const override { return {}; }
    void doAction(QString const& action) override {
        Control const* const c = control();
        if (!c || !c->enabled) return;
        if (action == setFocusAction())
            all_.context_.state().set_focus(id_, true);
        else
            all_.context_.state().remote.push_back(
                {id_, {.clicked = true, .by_keyboard = true, .at = c->rect.centre()}});
        all_.changed_();
    }

    QVariant currentValue() const override { return range().value; }
    QVariant minimumValue() const override { return range().minimum; }
    QVariant maximumValue() const override { return range().maximum; }
    QVariant minimumStepSize() const override { return range().step; }
    void setCurrentValue(QVariant const& value) override {
        Control const* const c = control();
        if (!c || !c->enabled || c->access.role != Role::Slider) return;
        double const wanted = std::clamp(value.toDouble(), range().minimum, range().maximum);
        all_.context_.state().remote.push_back({id_, {.wanted_value = wanted}});
        all_.changed_();
    }

    QString text(int from, int to) const override { return value().mid(from, to - from); }
    int characterCount() const override { return static_cast<int>(value().size()); }
    int cursorPosition() const override {
        Control const* const c = control();
        return c ? place(*c, c->caret) : 0;
    }
    void selection(int, int* from, int* to) const override {
        Control const* const c = control();
        *from = c ? place(*c, std::min(c->caret, c->anchor)) : 0;
        *to = c ? place(*c, std::max(c->caret, c->anchor)) : 0;
    }
    int selectionCount() const override {
        Control const* const c = control();
        return c && c->caret != c->anchor;
    }
    QString attributes(int, int* from, int* to) const override {
        *from = 0;
        *to = characterCount();
        return {};
    }
    QRect characterRect(int) const override { return rect(); }
    int offsetAtPoint(QPoint const&) const override { return -1; }
    void addSelection(int, int) override {}
    void removeSelection(int) override {}
    void setSelection(int, int, int) override {}
    void setCursorPosition(int) override {}
    void scrollToSubstring(int, int) override {}

private:
    Control const* control() const { return all_.context_.last().find(id_); }
    Range range() const {
        Control const* const c = control();
        return c && c->access.range ? *c->access.range : Range{};
    }
    QString value() const {
        Control const* const c = control();
        return c ? text_of(c->access.value) : QString();
    }
    static int place(Control const& c, std::size_t byte) {
        return static_cast<int>(text_of(std::string_view(c.access.value).substr(0, byte)).size());
    }

    Accessibility& all_;
    Id id_;
};

class Accessibility::Root : public QAccessibleInterface {
public:
    explicit Root(Accessibility& all) : all_(all) {}

    bool isValid() const override { return true; }
    QObject* object() const override { return &all_.window_; }
    QWindow* window() const override { return &all_.window_; }
    QAccessibleInterface* parent() const override { return QAccessible::queryAccessibleInterface(qApp); }
    QAccessibleInterface* childAt(int x, int y) const override {
        QPoint const inside = all_.window_.mapFromGlobal(QPoint(x, y));
        Control const* const c =
            all_.context_.last().under({static_cast<float>(inside.x()), static_cast<float>(inside.y())});
        return c && c->access.role != Role::None ? node(c->id) : nullptr;
    }
    QAccessibleInterface* child(int index) const override {
        auto const shown = all_.shown();
        return index >= 0 && index < static_cast<int>(shown.size())
                   ? node(shown[static_cast<std::size_t>(index)])
                   : nullptr;
    }
    int childCount() const override { return static_cast<int>(all_.shown().size()); }
    int indexOfChild(QAccessibleInterface const* child) const override {
        auto const shown = all_.shown();
        auto const found = std::find_if(shown.begin(), shown.end(), [&](Id id) { return node(id) == child; });
        return found == shown.end() ? -1 : static_cast<int>(found - shown.begin());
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
        Control const* const focused = all_.context_.focused_control();
        return focused ? node(focused->id) : nullptr;
    }
    QAccessibleInterface* node(Id id) const {
        QAccessible::Id& known = all_.nodes_[id.value];
        if (!known) known = QAccessible::registerAccessibleInterface(new Node(all_, id));
        return QAccessible::accessibleInterface(known);
    }

private:
    Accessibility& all_;
};

Accessibility::Accessibility(QWindow& window, Context& context, std::function<void()> changed)
    : window_(window), context_(context), changed_(std::move(changed)) {}

Accessibility::~Accessibility() {
    for (auto const& [id, node] : nodes_)
        QAccessible::deleteAccessibleInterface(node);
    if (root_) QAccessible::deleteAccessibleInterface(root_);
}

QAccessibleInterface* Accessibility::root() const {
    if (!root_) root_ = QAccessible::registerAccessibleInterface(new Root(const_cast<Accessibility&>(*this)));
    return QAccessible::accessibleInterface(root_);
}

std::vector<Id> Accessibility::shown() const {
    std::vector<Id> shown;
    for (Control const& control : context_.last().controls)
        if (control.access.role != Role::None) shown.push_back(control.id);
    return shown;
}

void Accessibility::announce() {
    if (!QAccessible::isActive()) return;
    std::vector<Id> now = shown();
    if (now != announced_) {
        announced_ = std::move(now);
        std::erase_if(nodes_, [&](auto const& known) {
            if (std::find(announced_.begin(), announced_.end(), Id{known.first}) != announced_.end())
                return false;
            QAccessible::deleteAccessibleInterface(known.second);
            return true;
        });
        QAccessibleEvent event(root(), QAccessible::ObjectReorder);
        QAccessible::updateAccessibility(&event);
    }
    announce_focus(context_.focused_control());
}

void Accessibility::announce_focus(Control const* focused) {
    if (!focused) return focused_.reset();
    auto* const node = static_cast<Root*>(root())->node(focused->id);
    auto const tell = [&](auto event) { QAccessible::updateAccessibility(&event); };
    if (!focused_ || focused_->id != focused->id) {
        tell(QAccessibleEvent(node, QAccessible::Focus));
    } else {
        if (focused_->access.on != focused->access.on) {
            QAccessible::State changed;
            changed.checked = is_checkable(focused->access.role);
            changed.selected = is_selectable(focused->access.role);
            tell(QAccessibleStateChangeEvent(node, changed));
        }
        if (focused->access.range && focused_->access.range->value != focused->access.range->value)
            tell(QAccessibleValueChangeEvent(node, focused->access.range->value));
        if (focused->access.role == Role::Edit && focused_->access.value != focused->access.value)
            tell(QAccessibleTextUpdateEvent(node, 0, text_of(focused_->access.value),
                                            text_of(focused->access.value)));
        else if (focused->access.role == Role::Edit && focused_->caret != focused->caret)
            tell(QAccessibleTextCursorEvent(node, static_cast<Node*>(node)->cursorPosition()));
    }
    focused_ = *focused;
}

} // namespace AiSelkwin::gui
