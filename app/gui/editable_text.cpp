/*
 * Keeps a text as a Qt layout and answers where carets, words, rows and selections lie in it.
 * Callers count in UTF-8 bytes and Qt in UTF-16 units, so places are turned into units on the way
 * in and back into bytes on the way out, by a table that lay_out makes. The queries use the layout
 * without asking whether there is one, so lay_out has to come first. Characters are written over
 * before their buffer is let go.
 */
#include "app/gui/editable_text.h"

#include "app/gui/fonts_qt.h"
#include "core/base/secret_text.h"

#include <QTextBoundaryFinder>

namespace AiSelkwin::gui {

namespace {

// Writes into the shared buffer itself: constData does not detach, while data could make a new
// copy and leave the old one as it was. Whatever else shares the buffer loses its characters too.
void wipe(QString const& text) {
    aiselkwin_core::wipe(const_cast<QChar*>(text.constData()),
                         static_cast<std::size_t>(text.size()) * sizeof(QChar));
}

} // namespace

struct EditableText::Parts {
    QString characters;
    std::vector<std::size_t> bytes; // where each UTF-16 unit begins in the UTF-8 text, and its end
    std::optional<QTextLayout> layout;
    std::vector<Glyph> glyphs;
    aiselkwin_core::SecretText text;
    TextStyle style;
    float width = -1;
    float row_height = 1;

    // A binary search, so the offsets must be in rising order. A byte inside a character gives the
    // unit after it: in "aé" the offsets are 0, 1 and 3, and byte 2 gives unit 2, the end. A byte
    // beyond the text would give a unit that the table does not have.
    int unit(std::size_t byte) const {
        return static_cast<int>(std::lower_bound(bytes.begin(), bytes.end(), byte) - bytes.begin());
    }
    std::size_t byte(int unit) const { return bytes[static_cast<std::size_t>(unit)]; }
    QTextLine line_of(std::size_t byte) const { return layout->lineForTextPosition(unit(byte)); }
    // The layout shares the characters, so both are gone at once.
    void forget() {
        layout.reset();
        wipe(characters);
        characters = QString();
    }
};

EditableText::EditableText() : parts_(std::make_unique<Parts>()) {}
EditableText::~EditableText() {
    if (!parts_->characters.isEmpty()) parts_->forget();
}

void EditableText::lay_out(Fonts& fonts, std::string_view text, TextStyle const& style, float width) {
    Parts& p = *parts_;
    if (p.layout && p.text.view() == text && p.style == style && p.width == width) return;
    // Assigning new characters would free the old buffer with the text still in it.
    if (!p.characters.isEmpty()) p.forget();
    p.text = aiselkwin_core::SecretText(text);
    p.style = style;
    p.width = width;
    p.row_height = row_metrics(style).height;

    QString given = QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
    std::vector<std::size_t> bytes;
    std::size_t byte = 0;
    // Adds up the UTF-8 length of each unit: "aé€" gives the offsets 0, 1 and 3, and 6 for the
    // end.
    for (QChar const c : std::as_const(given)) {
        bytes.push_back(byte);
        // The second half of a pair adds nothing: the first one counted all four bytes.
        byte += c.unicode() < 0x80    ? 1u
                : c.unicode() < 0x800 ? 2u
                : c.isHighSurrogate() ? 4u
                : c.isLowSurrogate()  ? 0u
                                      : 3u;
    }
    bytes.push_back(byte);
    std::vector<qsizetype> origins;
    p.characters = composed(given, &origins);
    // Both may share one buffer, and wiping it would then take the characters that are about to be
    // laid out.
    if (p.characters.constData() != given.constData()) wipe(given);
    given = QString(); // else writing to the characters would leave a copy behind
    p.bytes.clear();
    for (qsizetype const origin : origins)
        p.bytes.push_back(bytes[static_cast<std::size_t>(origin)]);
    // Qt breaks a row at this separator, not at a line feed. Either is one unit, so the table
    // still holds.
    for (QChar& c : p.characters)
        if (c == QLatin1Char('\n')) c = QChar::LineSeparator;

    p.layout.emplace(p.characters, font_of(style));
    // Qt otherwise drops most of its work when the layout ends, though glyphs and caret places are
    // asked for afterwards.
    p.layout->setCacheEnabled(true);
    break_rows(*p.layout, style, {.width = width});
    p.glyphs.clear();
    fonts.parts().atlas.append_glyphs(*p.layout, p.glyphs);
}

int EditableText::rows() const {
    return std::max(1, parts_->layout->lineCount());
}

float EditableText::width() const {
    float width = 0;
    for (int i = 0; i < parts_->layout->lineCount(); i++)
        width =
            std::max(width, static_cast<float>(parts_->layout->lineAt(i).naturalTextWidth()) / layout_scale);
    return width;
}

std::vector<Glyph> const& EditableText::glyphs() const {
    return parts_->glyphs;
}

Point EditableText::place(std::size_t byte) const {
    QTextLine const line = parts_->line_of(byte);
    if (!line.isValid()) return {};
    return {static_cast<float>(line.cursorToX(parts_->unit(byte))) / layout_scale,
            static_cast<float>(line.lineNumber()) * parts_->row_height};
}

std::size_t EditableText::byte_at(Point place) const {
    int const rows = parts_->layout->lineCount();
    if (rows == 0) return 0;
    // Places above or below the text count for its first or last row: with three rows of 20, y =
    // 75 gives 3, which is held to 2.
    float const row = std::clamp(std::floor(place.y / parts_->row_height), 0.f, static_cast<float>(rows - 1));
    return parts_->byte(parts_->layout->lineAt(static_cast<int>(row)).xToCursor(place.x * layout_scale));
}

std::size_t EditableText::before(std::size_t byte, Step step) const {
    auto const mode = step == Step::Word ? QTextLayout::SkipWords : QTextLayout::SkipCharacters;
    return parts_->byte(parts_->layout->previousCursorPosition(parts_->unit(byte), mode));
}

std::size_t EditableText::after(std::size_t byte, Step step) const {
    auto const mode = step == Step::Word ? QTextLayout::SkipWords : QTextLayout::SkipCharacters;
    return parts_->byte(parts_->layout->nextCursorPosition(parts_->unit(byte), mode));
}

std::pair<std::size_t, std::size_t> EditableText::word_around(std::size_t byte) const {
    QTextBoundaryFinder finder(QTextBoundaryFinder::Word, parts_->characters);
    int const unit = parts_->unit(byte);
    finder.setPosition(unit);
    // On a boundary the word that begins there is taken. The end of the text has none, so the
    // finder goes back: in "ab cd", byte 5 gives 3 to 5.
    qsizetype const start =
        finder.isAtBoundary() && unit < parts_->characters.size() ? unit : finder.toPreviousBoundary();
    finder.setPosition(std::max<qsizetype>(start, 0));
    qsizetype const end = finder.toNextBoundary();
    // Without a boundary to be found, as in an empty text, Qt answers -1.
    if (start < 0 || end < 0) return {byte, byte};
    return {parts_->byte(static_cast<int>(start)), parts_->byte(static_cast<int>(end))};
}

std::pair<std::size_t, std::size_t> EditableText::row_around(std::size_t byte) const {
    QTextLine const line = parts_->line_of(byte);
    if (!line.isValid()) return {0, 0};
    int end = line.textStart() + line.textLength();
    // The place after a wrapped row's last character is shown at the start of the next row.
    if (line.lineNumber() + 1 < parts_->layout->lineCount())
        end = parts_->layout->previousCursorPosition(end);
    return {parts_->byte(line.textStart()), parts_->byte(end)};
}

std::vector<Rect> EditableText::marks(std::size_t from, std::size_t to) const {
    std::vector<Rect> marks;
    int const first = parts_->unit(from);
    int const last = parts_->unit(to);
    for (int i = 0; i < parts_->layout->lineCount(); i++) {
        QTextLine const line = parts_->layout->lineAt(i);
        // Each row takes its share of the range: units 2 to 7 over rows of 0 to 5 and 5 to 9
        // become 2 to 5 and 5 to 7.
        int const start = std::max(first, line.textStart());
        int const end = std::min(last, line.textStart() + line.textLength());
        if (start >= end) continue;
        float const a = static_cast<float>(line.cursorToX(start)) / layout_scale;
        float const b = static_cast<float>(line.cursorToX(end)) / layout_scale;
        float const top = static_cast<float>(i) * parts_->row_height;
        // In text that runs from right to left, the later place is the left edge.
        marks.push_back({std::min(a, b), top, std::max(a, b), top + parts_->row_height});
    }
    return marks;
}

} // namespace AiSelkwin::gui
