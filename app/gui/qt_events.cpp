/*
 * Translates Qt's window events into the kit's own. The entry is translate, which appends to the
 * caller's list without clearing it and returns whether the event was dealt with; true may come
 * with nothing appended, as for a repeated key release. One Qt event can yield several entries,
 * and their order matters: a key press comes before the text it types, and committed text before
 * the composition that follows it. The clipboard is read at the moment of pasting, so its content
 * travels inside the event.
 */
#include "app/gui/qt_events.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QImage>
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <QMimeData>
#include <QUrl>
#include <optional>

namespace AiSelkwin::gui {

namespace {

Point point_of(QPointF p) {
    return {static_cast<float>(p.x()), static_cast<float>(p.y())};
}

Modifiers modifiers_of(Qt::KeyboardModifiers m) {
    return {m.testFlag(Qt::ControlModifier), m.testFlag(Qt::ShiftModifier), m.testFlag(Qt::AltModifier)};
}

Button button_of(Qt::MouseButton button) {
    // Buttons other than left and right, such as the side buttons, count as the middle one.
    return button == Qt::LeftButton    ? Button::Primary
           : button == Qt::RightButton ? Button::Secondary
                                       : Button::Middle;
}

Key key_of(int key) {
    // Maps a run of Qt keys by its offset, so the letters, digits and function keys of Key must
    // stand in Qt's order without gaps: Key_C is two after Key_A and becomes Key::A plus 2.
    auto const in_row = [key](int first, int last, Key to) -> std::optional<Key> {
        if (key < first || key > last) return std::nullopt;
        return static_cast<Key>(static_cast<int>(to) + key - first);
    };
    if (auto const letter = in_row(Qt::Key_A, Qt::Key_Z, Key::A)) return *letter;
    if (auto const digit = in_row(Qt::Key_0, Qt::Key_9, Key::Digit0)) return *digit;
    if (auto const function = in_row(Qt::Key_F1, Qt::Key_F12, Key::F1)) return *function;
    switch (key) {
    case Qt::Key_Escape:
        return Key::Escape;
    case Qt::Key_Tab:
    // Qt reports Shift+Tab as a key of its own; key_pressed makes sure that Shift is set with it.
    case Qt::Key_Backtab:
        return Key::Tab;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        return Key::Enter;
    case Qt::Key_Backspace:
        return Key::Backspace;
    case Qt::Key_Insert:
        return Key::Insert;
    case Qt::Key_Delete:
        return Key::Del;
    case Qt::Key_Space:
        return Key::Space;
    case Qt::Key_Menu:
        return Key::Menu;
    case Qt::Key_Left:
        return Key::Left;
    case Qt::Key_Right:
        return Key::Right;
    case Qt::Key_Up:
        return Key::Up;
    case Qt::Key_Down:
        return Key::Down;
    case Qt::Key_Home:
        return Key::Home;
    case Qt::Key_End:
        return Key::End;
    case Qt::Key_PageUp:
        return Key::PageUp;
    case Qt::Key_PageDown:
        return Key::PageDown;
    case Qt::Key_Comma:
        return Key::Comma;
    case Qt::Key_Period:
        return Key::Period;
    case Qt::Key_Question:
        return Key::Question;
    case Qt::Key_Plus:
        return Key::Plus;
    case Qt::Key_Minus:
        return Key::Minus;
    case Qt::Key_Slash:
        return Key::Slash;
    default:
        return Key::Other;
    }
}

// Text from Qt may be a password: the bytes made on the way are wiped.
template <class Kind, class... More> Kind with_text(QString const& text, More... more) {
    QByteArray utf8 = text.toUtf8();
    // The event is built before the wipe and must hold its own copy of the bytes, as the buffer
    // ends with this function.
    Kind event(std::string_view(utf8.constData(), static_cast<std::size_t>(utf8.size())), more...);
    aiselkwin_core::wipe(utf8.data(), static_cast<std::size_t>(utf8.size()));
    return event;
}

// A name is bytes, and need not be the UTF-8 that a QString can hold: the address has them all.
std::filesystem::path path_of(QUrl const& address) {
    // The fully encoded address is plain ASCII, so toLatin1 loses nothing, and decoding the
    // percent signs restores the bytes as they were: a lone byte E9 travels as %E9 and comes back
    // as one byte.
    return QByteArray::fromPercentEncoding(address.path(QUrl::FullyEncoded).toLatin1()).toStdString();
}

// Keeps the order of the addresses and drops those that are not local. Null data gives an empty
// list.
std::vector<std::filesystem::path> files_of(QMimeData const* data) {
    std::vector<std::filesystem::path> files;
    if (data)
        for (QUrl const& url : data->urls())
            if (url.isLocalFile()) files.push_back(path_of(url));
    return files;
}

// Many programs offer a picture together with a text that stands for it, such as a table: then the text counts.
Paste pasted() {
    QClipboard const& clipboard = *QGuiApplication::clipboard();
    auto paste = with_text<Paste>(clipboard.text());
    paste.files = files_of(clipboard.mimeData());
    // Files are filled in either way; a picture is looked for only when there is no text. If the
    // clipboard offers nothing, the result is an empty Paste.
    if (!paste.text.empty()) return paste;
    // Converting a null image gives a null image again, so one test covers both a missing picture
    // and a failed conversion. A picture of 3 by 2 pixels becomes 24 bytes, in the order red,
    // green, blue, alpha.
    if (QImage const image = clipboard.image().convertToFormat(QImage::Format_RGBA8888); !image.isNull()) {
        auto const* const bytes = image.constBits(); // rows of four-byte pixels have no gaps
        paste.picture = std::make_shared<Picture const>(Picture{static_cast<std::uint32_t>(image.width()),
                                                                static_cast<std::uint32_t>(image.height()),
                                                                {bytes, bytes + image.sizeInBytes()}});
    }
    return paste;
}

void key_pressed(QKeyEvent& key, std::vector<Event>& events) {
    // Shift+Delete is a deletion here, not the Cut that some desktops make of it.
    if (key.matches(QKeySequence::Copy)) return void(events.push_back(Copy{}));
    // Copy, Cut and Paste return at once, so no KeyPressed or Typed follows for the same key.
    // Shift+Delete falls through and arrives as Del with Shift.
    if (key.matches(QKeySequence::Cut) && key.key() != Qt::Key_Delete) return void(events.push_back(Cut{}));
    if (key.matches(QKeySequence::Paste)) return void(events.push_back(pasted()));

    Modifiers modifiers = modifiers_of(key.modifiers());
    modifiers.shift = modifiers.shift || key.key() == Qt::Key_Backtab;
    events.push_back(KeyPressed{key_of(key.key()), modifiers, key.isAutoRepeat(),
                                std::chrono::milliseconds(key.timestamp())});
    bool const chord = modifiers.ctrl && !modifiers.alt; // both together is how some keyboards type "@"
    QString const text = key.text();
    // Enter, Backspace and the like carry control characters as their text, which isPrint keeps
    // out. A character beyond U+FFFF comes as two units, the first of which does not count as
    // printable by itself; the second branch lets it through.
    if (!text.isEmpty() && !chord && text.front().isPrint())
        events.push_back(with_text<Typed>(text));
    else if (!text.isEmpty() && !chord && text.front().isHighSurrogate())
        events.push_back(with_text<Typed>(text));
}

void composed(QInputMethodEvent& composed, std::vector<Event>& events) {
    // The commit ends the previous composition, so it goes first. Composing is sent even when
    // empty, which tells the receiver that nothing is being composed any more.
    if (!composed.commitString().isEmpty()) events.push_back(with_text<Typed>(composed.commitString()));
    QString const text = composed.preeditString();
    qsizetype caret = text.size();
    for (QInputMethodEvent::Attribute const& attribute : composed.attributes())
        if (attribute.type == QInputMethodEvent::Cursor) caret = attribute.start;
    // Qt counts the caret in UTF-16 units, the event in bytes of UTF-8: a caret after the first of
    // two Chinese characters is 1 there and usually 3 here. Without a cursor attribute it stands
    // at the end.
    events.push_back(with_text<Composing>(text, static_cast<std::size_t>(text.left(caret).toUtf8().size())));
}

// A wheel's notch moves by 60 points; touchpads tell their own distance where the desktop passes it on.
Point scrolled_by(QWheelEvent const& wheel) {
    if (wheel.phase() != Qt::NoScrollPhase && !wheel.pixelDelta().isNull())
        return point_of(wheel.pixelDelta());
    // Qt reports an ordinary notch as 120, hence the half.
    return point_of(wheel.angleDelta()) * 0.5f;
}

} // namespace

bool translate(QEvent& event, std::vector<Event>& events) {
    switch (event.type()) {
    case QEvent::MouseMove:
        events.push_back(PointerMoved{point_of(static_cast<QMouseEvent&>(event).position())});
        return true;
    case QEvent::MouseButtonPress: {
        auto const& mouse = static_cast<QMouseEvent&>(event);
        events.push_back(PointerPressed{point_of(mouse.position()), button_of(mouse.button()),
                                        modifiers_of(mouse.modifiers()),
                                        std::chrono::milliseconds(mouse.timestamp())});
        return true;
    }
    case QEvent::MouseButtonDblClick: // comes on top of its second press
        // Taken without an event: passing it on would count one press twice.
        return true;
    case QEvent::MouseButtonRelease: {
        auto const& mouse = static_cast<QMouseEvent&>(event);
        events.push_back(PointerReleased{point_of(mouse.position()), button_of(mouse.button()),
                                         modifiers_of(mouse.modifiers())});
        return true;
    }
    case QEvent::Leave:
        events.push_back(PointerGone{});
        return true;
    case QEvent::Wheel: {
        auto const& wheel = static_cast<QWheelEvent&>(event);
        events.push_back(
            Scrolled{point_of(wheel.position()), scrolled_by(wheel), modifiers_of(wheel.modifiers())});
        return true;
    }
    case QEvent::KeyPress:
        key_pressed(static_cast<QKeyEvent&>(event), events);
        return true;
    case QEvent::KeyRelease: {
        auto const& key = static_cast<QKeyEvent&>(event);
        // A held key makes Qt send releases between the repeated presses. They are dropped, so one
        // KeyReleased arrives when the key really goes up, while the presses come through marked
        // as repeats.
        if (!key.isAutoRepeat())
            events.push_back(KeyReleased{key_of(key.key()), modifiers_of(key.modifiers())});
        return true;
    }
    case QEvent::InputMethod:
        composed(static_cast<QInputMethodEvent&>(event), events);
        return true;
    case QEvent::DragEnter:
    case QEvent::DragMove: {
        // Qt's enter event derives from its move event, so one cast serves both.
        auto& drag = static_cast<QDragMoveEvent&>(event);
        auto files = files_of(drag.mimeData());
        // A drag without local files is left to the caller: nothing is appended and the drop
        // action stays as it was.
        if (files.empty()) return false;
        events.push_back(FilesHovering{point_of(drag.position()), std::move(files)});
        drag.setDropAction(Qt::CopyAction);
        return true;
    }
    case QEvent::DragLeave:
        events.push_back(FilesLeft{});
        return true;
    case QEvent::Drop: {
        auto& drop = static_cast<QDropEvent&>(event);
        auto files = files_of(drop.mimeData());
        if (files.empty()) return false;
        events.push_back(FilesDropped{point_of(drop.position()), std::move(files)});
        // Reports a copy to the source, which might remove its files after a move.
        drop.setDropAction(Qt::CopyAction);
        return true;
    }
    default:
        return false;
    }
}

} // namespace AiSelkwin::gui
