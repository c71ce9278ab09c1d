#pragma once

// Places and sizes on the window, in points: one point is one pixel on a plain screen and more on a dense
// one. The origin is the window's top left corner, y grows downwards.

#include <algorithm>
#include <cmath>
#include <optional>

namespace AiSelkwin::gui {

struct Point {
    float x = 0;
    float y = 0;

    friend constexpr bool operator==(Point, Point) = default;
    friend constexpr Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
    friend constexpr Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
    friend constexpr Point operator*(Point a, float factor) { return {a.x * factor, a.y * factor}; }
};

struct Size {
    float width = 0;
    float height = 0;

    friend constexpr bool operator==(Size, Size) = default;
};

struct Insets {
    float left = 0;
    float top = 0;
    float right = 0;
    float bottom = 0;

    static constexpr Insets all(float d) { return {d, d, d, d}; }
    static constexpr Insets sides(float across, float down) { return {across, down, across, down}; }
};

struct Rect {
    float left = 0;
    float top = 0;
    float right = 0;
    float bottom = 0;

    static constexpr Rect at(Point corner, Size size) {
        return {corner.x, corner.y, corner.x + size.width, corner.y + size.height};
    }
    static constexpr Rect around(Point centre, Size size) {
        return at({centre.x - size.width / 2, centre.y - size.height / 2}, size);
    }

    constexpr float width() const { return right - left; }
    constexpr float height() const { return bottom - top; }
    constexpr Size size() const { return {width(), height()}; }
    constexpr Point corner() const { return {left, top}; }
    constexpr Point centre() const { return {(left + right) / 2, (top + bottom) / 2}; }
    constexpr bool empty() const { return !(right > left && bottom > top); }
    constexpr bool contains(Point p) const {
        return p.x >= left && p.x < right && p.y >= top && p.y < bottom;
    }
    constexpr bool meets(Rect const& o) const {
        return left < o.right && o.left < right && top < o.bottom && o.top < bottom;
    }

    constexpr Rect moved(Point by) const { return {left + by.x, top + by.y, right + by.x, bottom + by.y}; }
    constexpr Rect grown(float d) const { return {left - d, top - d, right + d, bottom + d}; }
    constexpr Rect shrunk(float d) const { return grown(-d); }
    constexpr Rect without(Insets const& i) const {
        return {left + i.left, top + i.top, right - i.right, bottom - i.bottom};
    }
    // Empty, but never inside out, when the two do not meet.
    constexpr Rect intersected(Rect const& o) const {
        Rect const both{std::max(left, o.left), std::max(top, o.top), std::min(right, o.right),
                        std::min(bottom, o.bottom)};
        return {both.left, both.top, std::max(both.left, both.right), std::max(both.top, both.bottom)};
    }

    friend constexpr bool operator==(Rect const&, Rect const&) = default;
};

// Where a picture of this size goes in an area, as large as it can be; nowhere when either is empty.
constexpr std::optional<Rect> fitted(Size picture, Rect const& area) {
    if (area.empty() || !(picture.width > 0 && picture.height > 0)) return std::nullopt;
    float const scale = std::min(area.width() / picture.width, area.height() / picture.height);
    return Rect::around(area.centre(), {picture.width * scale, picture.height * scale});
}

} // namespace AiSelkwin::gui
