/*
 * Turns UTF-8 text into rows of placed glyphs by way of Qt's text layout, and keeps the results
 * from frame to frame. Fonts::layout looks a text up by its characters, style and wrap; on a miss,
 * shape composes accents, breaks rows, shortens the last one where rows are limited, and has the
 * atlas append the glyphs. Qt counts here in units layout_scale times finer than points; sizes and
 * glyph places come out in points. finish_frame advances the count by which old layouts are
 * dropped.
 */
#include "app/gui/fonts.h"

#include "app/gui/application.h"
#include "app/gui/fonts_qt.h"
#include "gui_assets_files.h"

#include <QFontDatabase>
#include <QFontMetricsF>

namespace AiSelkwin::gui {

namespace {

// Manrope's own height and depth. Rows keep them also when a word comes from another font: otherwise a
// Japanese word would move its row.
constexpr float ascent = 1.066f;
constexpr float line_height = 1.366f;

constexpr float longest_row = 1e6f; // Qt's layout counts in 26 bits

// The static's initialiser runs on the first call only, however many Fonts are made.
// QByteArray::fromRawData does not copy, so the bytes must outlive Qt's use of them.
void load_faces() {
    static bool const once = [] {
        for (auto face : {gui_assets::manrope_regular_ttf(), gui_assets::manrope_semibold_ttf(),
                          gui_assets::manrope_extrabold_ttf(), gui_assets::noto_sans_jp_ttf(),
                          gui_assets::noto_emoji_ttf()})
            QFontDatabase::addApplicationFontFromData(QByteArray::fromRawData(
                reinterpret_cast<char const*>(face.data()), static_cast<qsizetype>(face.size())));
        return true;
    }();
    static_cast<void>(once);
}

// What fits into the last allowed row, with "…" at its end whatever was left out.
QString with_ellipsis(QString rest, QFont const& font, float width) {
    QString const ellipsis = QStringLiteral("…");
    if (qsizetype const end = rest.indexOf(QChar::LineSeparator); end >= 0) rest.truncate(end);
    QFontMetricsF const metrics(font);
    QString const cut = metrics.elidedText(rest, Qt::ElideRight, width);
    if (cut != rest) return cut;
    // The text fits and elidedText left it as it was, so the mark is added by hand. If that is too
    // wide, so is the doubled text, and elidedText has to cut it and add the mark.
    if (metrics.horizontalAdvance(rest + ellipsis) <= width) return rest + ellipsis;
    return metrics.elidedText(rest + rest + ellipsis, Qt::ElideRight, width);
}

void centre_rows(QTextLayout const& text, float width) {
    for (int i = 0; i < text.lineCount(); i++) {
        QTextLine line = text.lineAt(i);
        line.setPosition({(width * layout_scale - line.naturalTextWidth()) / 2, line.y()});
    }
}

// Shortens a row that ends within a word, unless it holds nothing else.
void end_at_space(QTextLine& row, QString const& text) {
    int const end = row.textStart() + row.textLength();
    // A line separator counts as a space here, so a row that ends at a line break stays. In "see
    // well-known", broken after "well-", the last space is at 3, and narrowing the row to it moves
    // the whole word down.
    if (end == text.size() || text[end - 1].isSpace()) return;
    int const space = static_cast<int>(text.lastIndexOf(QLatin1Char(' '), end - 1));
    if (space > row.textStart()) row.setLineWidth(row.cursorToX(space) + 1);
}

TextLayout shape(std::string_view text, TextStyle const& style, Wrap wrap, GlyphAtlas& atlas) {
    auto shaped = std::make_shared<TextLayout::Shaped>();
    shaped->text = text;

    QString characters = composed(QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size())));
    characters.remove(QLatin1Char('\r'));
    characters.replace(QLatin1Char('\n'), QChar::LineSeparator);
    QFont const font = font_of(style);
    QTextLayout layout(characters, font);
    layout.setCacheEnabled(true);
    wrap.width = std::clamp(wrap.width, 1.f, longest_row);
    break_rows(layout, style, wrap);

    if (wrap.rows > 0 && layout.lineCount() > wrap.rows) {
        shaped->cut = true;
        // With 2 rows allowed and 5 needed, all from the start of row 1 is shortened to one row
        // and the text is laid out anew. That row is then exempt from the width, so a rounding
        // difference between metrics and layout cannot push the "…" into a third row.
        int const start = layout.lineAt(wrap.rows - 1).textStart();
        layout.setText(characters.left(start) +
                       with_ellipsis(characters.mid(start), font, wrap.width * layout_scale));
        break_rows(layout, style, wrap, wrap.rows - 1);
    }
    RowMetrics const row = row_metrics(style);
    shaped->rows = std::max(1, layout.lineCount());
    shaped->baseline = row.baseline;
    for (int i = 0; i < layout.lineCount(); i++)
        shaped->size.width = std::max(shaped->size.width,
                                      static_cast<float>(layout.lineAt(i).naturalTextWidth()) / layout_scale);
    shaped->size.height = static_cast<float>(shaped->rows) * row.height;
    // Centres within the widest row, not the wrap width. This has to come before append_glyphs,
    // which reads the rows' places.
    if (wrap.centred) centre_rows(layout, shaped->size.width);
    atlas.append_glyphs(layout, shaped->glyphs);
    return TextLayout(std::move(shaped));
}

} // namespace

RowMetrics row_metrics(TextStyle const& style) {
    // At size 10, own is ceil(13.66) = 14. Without a row height the baseline is round(10.66) = 11;
    // with one of 20, the 6 extra points are split above and below, and it is round(10.66 + 3) =
    // 14.
    float const own = std::ceil(style.size * line_height);
    float const height = style.row_height > 0 ? style.row_height : own;
    return {height, std::round(style.size * ascent + (height - own) / 2)};
}

QFont font_of(TextStyle const& style) {
    QFont font(
        QStringList{QStringLiteral("Manrope"), QStringLiteral("Noto Sans JP"), QStringLiteral("Noto Emoji")});
    font.setWeight(style.family == Family::Body     ? QFont::Normal
                   : style.family == Family::Strong ? QFont::DemiBold
                                                    : QFont::ExtraBold);
    // Sizes thus come in quarters of a point: 13.3 becomes 53 units, which is 13.25 points. Qt
    // wants a pixel size above zero.
    font.setPixelSize(std::max(1, static_cast<int>(std::lround(style.size * layout_scale))));
    font.setHintingPreference(QFont::PreferNoHinting);
    // Names and commands are read letter by letter, but Manrope draws "--" as one dash and "->" as an arrow. Qt
    // joins no letters that have any space between them: the least that it knows is a 64th of a pixel.
    font.setLetterSpacing(QFont::AbsoluteSpacing,
                          style.spacing != 0 ? style.spacing * layout_scale : 1 / 64.f);
    return font;
}

QString composed(QString const& text, std::vector<qsizetype>* origins) {
    auto const joins = [](QChar c) { // accents, and the later parts of a Korean syllable
        return c.isMark() || (c.unicode() >= 0x1160 && c.unicode() <= 0x11ff);
    };
    if (std::none_of(text.begin(), text.end(), joins)) {
        for (qsizetype i = 0; origins && i <= text.size(); i++)
            origins->push_back(i);
        return text;
    }
    QString result;
    for (qsizetype start = 0, end = 0; start < text.size(); start = end) {
        end = std::min(start + (text[start].isHighSurrogate() ? 2 : 1), text.size());
        while (end < text.size() && joins(text[end]))
            end++;
        QString part = text.mid(start, end - start);
        if (end - start > 1) part = part.normalized(QString::NormalizationForm_C);
        // For "cafe" with a combining acute, five units become the four of "café"; origins gets 0,
        // 1, 2, 3 and, after the loop, 5. Where a part comes out longer than it was, the surplus
        // points at its last unit.
        if (origins)
            for (qsizetype i = 0; i < part.size(); i++)
                origins->push_back(std::min(start + i, end - 1));
        result += part;
    }
    if (origins) origins->push_back(text.size());
    return result;
}

void break_rows(QTextLayout& text, TextStyle const& style, Wrap const& wrap, int unbroken) {
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    text.setTextOption(option);
    RowMetrics const metrics = row_metrics(style);
    text.beginLayout();
    for (int row = 0;; row++) {
        QTextLine line = text.createLine();
        if (!line.isValid()) break;
        line.setLineWidth((row == unbroken ? longest_row : wrap.width) * layout_scale);
        if (wrap.whole_words) end_at_space(line, text.text());
        // The ascent depends on the fonts in the row, so it is read only after the width has
        // settled its text. Subtracting it puts the baseline on a fixed grid: with height 14 and
        // baseline 11, row 2 has it at 39 points, 156 units.
        line.setPosition({0, (static_cast<float>(row) * metrics.height + metrics.baseline) * layout_scale -
                                 line.ascent()});
    }
    text.endLayout();
}

Fonts::Fonts() {
    // Qt's font database needs an application object, so this comes first.
    ensure_application();
    load_faces();
    parts_ = std::make_unique<Parts>();
}

Fonts::~Fonts() = default;

// Equal keys must hash alike, so a field may go in here only if Equal compares it. std::hash gives
// 0 and -0, which compare equal, the same value.
std::size_t Fonts::Parts::Hash::operator()(KeyView const& key) const {
    std::size_t hash = std::hash<std::string_view>()(key.text);
    for (float const part : {static_cast<float>(key.style.family), key.style.size, key.style.spacing,
                             key.style.row_height, key.wrap.width, static_cast<float>(key.wrap.rows),
                             static_cast<float>(key.wrap.centred), static_cast<float>(key.wrap.whole_words)})
        hash = hash * 31 + std::hash<float>()(part);
    return hash;
}

bool Fonts::Parts::Equal::operator()(KeyView const& a, KeyView const& b) const {
    return a.text == b.text && a.style == b.style && a.wrap == b.wrap;
}

TextLayout Fonts::layout(std::string_view text, TextStyle const& style, Wrap wrap) {
    auto found = parts_->layouts.find(Parts::KeyView(text, style, wrap));
    if (found == parts_->layouts.end())
        found = parts_->layouts
                    .emplace(Parts::Key{std::string(text), style, wrap},
                             Parts::Entry{shape(text, style, wrap, parts_->atlas)})
                    .first;
    found->second.last_used = parts_->frame;
    return found->second.layout;
}

GlyphImage Fonts::image(Glyph const& glyph, float density, int quarter) {
    return parts_->atlas.image(glyph, density, quarter);
}

Fonts::ChangedRows Fonts::take_changes() {
    return parts_->atlas.take_changes();
}

bool Fonts::finish_frame() {
    constexpr std::size_t many_layouts = 1000;
    std::uint64_t const frame = ++parts_->frame;
    if (parts_->layouts.size() > many_layouts) {
        // At frame 500, layouts last used before 440 go. In the first 60 frames the min keeps the
        // subtraction from wrapping below zero: oldest is then 0 and nothing goes.
        std::uint64_t const oldest = frame - std::min<std::uint64_t>(frame, 60);
        std::erase_if(parts_->layouts,
                      [oldest](auto const& entry) { return entry.second.last_used < oldest; });
    }
    return parts_->atlas.start_over_if_full();
}

// Without a shaped text, this and the accessors below answer with zero, false or an empty string.
Size TextLayout::size() const {
    return shaped_ ? shaped_->size : Size{};
}
int TextLayout::rows() const {
    return shaped_ ? shaped_->rows : 0;
}
bool TextLayout::cut() const {
    return shaped_ && shaped_->cut;
}
float TextLayout::baseline() const {
    return shaped_ ? shaped_->baseline : 0;
}
std::string const& TextLayout::text() const {
    static std::string const none;
    return shaped_ ? shaped_->text : none;
}

} // namespace AiSelkwin::gui
