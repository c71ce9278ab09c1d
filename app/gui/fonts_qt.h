#pragma once

// What the kit's own sources share of Qt's side of the fonts. No other header includes it.

#include "app/gui/fonts.h"

#include <QFont>
#include <QRawFont>
#include <QTextLayout>

namespace AiSelkwin::gui {

// QFont knows whole pixels only. Text is laid out this many times as large and scaled down again.
inline constexpr float layout_scale = 4;

QFont font_of(TextStyle const& style);

// A letter followed by an accent, as file names from macOS have it, becomes the one character of both where
// there is one: our faces have no accents of their own, and one from another font misses its letter. `origins`
// gets the place of each character in the given text, and its end.
QString composed(QString const& text, std::vector<qsizetype>* origins = nullptr);

// Breaks the text into rows of equal height, whichever fonts they need. `unbroken` is a row that keeps all
// that is left, however wide.
void break_rows(QTextLayout& text, TextStyle const& style, Wrap const& wrap, int unbroken = -1);

// The pictures of glyphs, one after the other in rows.
class GlyphAtlas {
public:
    GlyphAtlas();
    std::uint16_t font_index(QRawFont const& font);
    void append_glyphs(QTextLayout const& text, std::vector<Glyph>& glyphs);
    GlyphImage image(Glyph const& glyph, float density, int quarter);
    Fonts::ChangedRows take_changes();
    bool start_over_if_full();

private:
    void clear();
    GlyphImage draw(QRawFont const& font, std::uint32_t index, float density, int quarter);

    std::vector<QRawFont> fonts_;
    std::unordered_map<std::uint64_t, GlyphImage> images_;
    std::vector<std::uint8_t> pixels_;
    int x_ = 0, y_ = 0, row_height_ = 0;
    int changed_first_ = 0, changed_end_ = 0;
    bool full_ = false;
};

struct Fonts::Parts {
    GlyphAtlas atlas;

    struct Key {
        std::string text;
        TextStyle style;
        Wrap wrap;
    };
    struct KeyView {
        std::string_view text;
        TextStyle style;
        Wrap wrap;
        KeyView(std::string_view t, TextStyle const& s, Wrap w) : text(t), style(s), wrap(w) {}
        KeyView(Key const& key) : text(key.text), style(key.style), wrap(key.wrap) {}
    };
    struct Hash {
        using is_transparent = void;
        std::size_t operator()(KeyView const& key) const;
    };
    struct Equal {
        using is_transparent = void;
        bool operator()(KeyView const& a, KeyView const& b) const;
    };
    struct Entry {
        TextLayout layout;
        std::uint64_t last_used = 0;
    };
    std::unordered_map<Key, Entry, Hash, Equal> layouts;
    std::uint64_t frame = 0;
};

} // namespace AiSelkwin::gui
