#pragma once

// Text that has been shaped, wrapped and measured, ready to be painted in any colour. The faces are the
// program's own; characters that none of them has come from the system's fonts.

#include "app/gui/geometry.h"

#include <cstdint>
#include <limits>
#include <memory>
#include <string>

namespace AiSelkwin::gui {

enum class Family : std::uint8_t { Body, Strong, Display }; // regular, semi-bold, extra bold

struct TextStyle {
    Family family = Family::Body;
    float size = 15;
    float spacing = 0;    // between letters, on top of the font's own
    float row_height = 0; // 0: the font's own

    friend bool operator==(TextStyle const&, TextStyle const&) = default;
};

constexpr TextStyle body(float size) {
    return {Family::Body, size};
}
constexpr TextStyle strong(float size) {
    return {Family::Strong, size};
}
constexpr TextStyle display(float size) {
    return {Family::Display, size};
}

// Without a width the text breaks only at its line feeds. What exceeds `rows` (0: any number) is cut and ends
// in "…". With whole words a row ends at a space, and not after the "-" of "-ss": only a word that is wider than
// a row breaks.
struct Wrap {
    float width = std::numeric_limits<float>::infinity();
    int rows = 0;
    bool centred = false; // each row in the middle of the widest
    bool whole_words = false;
    bool operator==(Wrap const&) const = default;
};

// Cheap to copy; it may be kept for as long as one likes.
class TextLayout {
public:
    struct Shaped;

    TextLayout() = default; // an empty text of no size
    explicit TextLayout(std::shared_ptr<Shaped const> shaped) : shaped_(std::move(shaped)) {}

    [[nodiscard]] Size size() const;
    [[nodiscard]] float width() const { return size().width; }
    [[nodiscard]] float height() const { return size().height; }
    [[nodiscard]] int rows() const;
    [[nodiscard]] bool cut() const;       // something was left out for want of room
    [[nodiscard]] float baseline() const; // of the first row, from the top
    [[nodiscard]] std::string const& text() const;
    [[nodiscard]] Shaped const* shaped() const { return shaped_.get(); }

private:
    std::shared_ptr<Shaped const> shaped_;
};

} // namespace AiSelkwin::gui
