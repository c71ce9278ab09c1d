#pragma once

// What the user does, as the views see it: one list for each frame, in order, each with its own position, so
// that a press and its release count even when both fall between two frames.

#include "app/gui/geometry.h"
#include "core/base/secret_text.h"

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string_view>
#include <variant>
#include <vector>

namespace AiSelkwin::gui {

// Letters are named by their capital, whatever Shift does. Keys that the program never asks for are `other`.
// clang-format off
enum class Key : std::uint8_t {
    other,
    escape, tab, enter, backspace, insert, del, space,
    left, right, up, down, home, end, page_up, page_down,
    comma, period, question, plus, minus, slash,
    digit_0, digit_1, digit_2, digit_3, digit_4, digit_5, digit_6, digit_7, digit_8, digit_9,
    a, b, c, d, e, f, g, h, i, j, k, l, m, n, o, p, q, r, s, t, u, v, w, x, y, z,
    f1, f2, f3, f4, f5, f6, f7, f8, f9, f10, f11, f12,
};
// clang-format on

struct Modifiers {
    bool ctrl = false;
    bool shift = false;
    bool alt = false;

    friend constexpr bool operator==(Modifiers, Modifiers) = default;
};

enum class Button : std::uint8_t { primary, secondary, middle };

struct PointerMoved {
    Point at;
};
struct PointerPressed {
    Point at;
    Button button = Button::primary;
    Modifiers modifiers{};
};
struct PointerReleased {
    Point at;
    Button button = Button::primary;
    Modifiers modifiers{};
};
struct PointerGone {}; // it left the window
struct Scrolled {      // by wheel or touchpad
    Point at;
    Point by; // how far the content moves: a turn towards the user is negative
    Modifiers modifiers{};
};

struct KeyPressed {
    Key key = Key::other;
    Modifiers modifiers{};
    bool repeated = false; // held down
};
struct KeyReleased {
    Key key = Key::other;
    Modifiers modifiers{};
};

// What is typed or pasted may be a password: it is wiped from memory with the event.
struct Typed {
    explicit Typed(std::string_view characters) : text(characters) {}
    aiselkwin_core::SecretText text;
};
struct Composing { // an input method's unfinished text; empty when it is done
    explicit Composing(std::string_view characters, std::size_t cursor_byte)
        : text(characters), cursor(cursor_byte) {}
    aiselkwin_core::SecretText text;
    std::size_t cursor;
};
struct Copy {};
struct Cut {};
struct Paste {
    explicit Paste(std::string_view characters) : text(characters) {}
    aiselkwin_core::SecretText text;
};

struct FilesHovering { // dragged over the window from elsewhere
    Point at;
    std::vector<std::filesystem::path> files;
};
struct FilesLeft {};
struct FilesDropped {
    Point at;
    std::vector<std::filesystem::path> files;
};

using Event =
    std::variant<PointerMoved, PointerPressed, PointerReleased, PointerGone, Scrolled, KeyPressed,
                 KeyReleased, Typed, Composing, Copy, Cut, Paste, FilesHovering, FilesLeft, FilesDropped>;

} // namespace AiSelkwin::gui
