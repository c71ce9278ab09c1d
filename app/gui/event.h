#pragma once

// What the user does, as the views see it: one list for each frame, in order, each with its own position, so
// that a press and its release count even when both fall between two frames.

#include "app/gui/geometry.h"
#include "app/gui/texture.h"
#include "core/base/secret_text.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string_view>
#include <variant>
#include <vector>

namespace AiSelkwin::gui {

// Letters are named by their capital, whatever Shift does. Keys that the program never asks for are `other`.
// clang-format off
enum class Key : std::uint8_t {
    Other,
    Escape, Tab, Enter, Backspace, Insert, Del, Space, Menu,
    Left, Right, Up, Down, Home, End, PageUp, PageDown,
    Comma, Period, Question, Plus, Minus, Slash,
    Digit0, Digit1, Digit2, Digit3, Digit4, Digit5, Digit6, Digit7, Digit8, Digit9,
    A, B, C, D, E, F, G, H, I, J, K, L, M, N, O, P, Q, R, S, T, U, V, W, X, Y, Z,
    F1, F2, F3, F4, F5, F6, F7, F8, F9, F10, F11, F12,
};
// clang-format on

struct Modifiers {
    bool ctrl = false;
    bool shift = false;
    bool alt = false;

    friend constexpr bool operator==(Modifiers, Modifiers) = default;
};

enum class Button : std::uint8_t { Primary, Secondary, Middle };

struct PointerMoved {
    Point at;
};
struct PointerPressed {
    Point at;
    Button button = Button::Primary;
    Modifiers modifiers{};
    std::optional<std::chrono::milliseconds> time{}; // by the desktop's clock, else that of the frame
};
struct PointerReleased {
    Point at;
    Button button = Button::Primary;
    Modifiers modifiers{};
};
struct PointerGone {}; // it left the window
struct Scrolled {      // by wheel or touchpad
    Point at;
    Point by; // how far the content moves: a turn towards the user is negative
    Modifiers modifiers{};
};

struct KeyPressed {
    Key key = Key::Other;
    Modifiers modifiers{};
    bool repeated = false;                           // held down
    std::optional<std::chrono::milliseconds> time{}; // as a pointer's press
    bool second_half = false; // Enter or Space, right after one of them: the context finds out
};
struct KeyReleased {
    Key key = Key::Other;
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
    std::vector<std::filesystem::path> files{}; // copied in a file manager; the text names them too
    std::shared_ptr<Picture const> picture{};   // where there is no text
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
