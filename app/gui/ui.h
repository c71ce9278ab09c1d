#pragma once

// An area of the window for one frame: a rectangle, an identity, a clip and a layer. A view gets one, places
// its controls in rectangles that it computed, reads what happened to them, and paints:
//
//     Rect const box = Rect::at({right - 34, bottom - 34}, {28, 28});
//     Response const send = ui.sense(box, "send", Senses::Button, {Role::Button, tr("Chat.Send")});
//     ui.painter().fill(box, 8, send.hovered ? bright : plain);
//     if (send.clicked) submit();
//
// It is cheap to copy. Children share nothing with it but what they were given.

#include "app/gui/context.h"
#include "app/gui/painter.h"

namespace AiSelkwin::gui {

struct Response {
    Id id;
    Rect rect;
    bool enabled = false;
    bool hovered = false; // enabled, and the pointer is over it and over nothing that covers it
    bool held = false;    // pressed and not yet released
    bool pressed = false; // the press came in this frame
    bool clicked = false; // released where it was pressed, or Enter, Space or a screen reader's press
    bool double_clicked = false;
    // The click came right after another one at its place, whatever stood there, or Enter right after Enter. It may not
    // be meant for a control that has only just come there: "Delete" behind a page's "Close".
    bool second_half = false;
    bool by_keyboard = false; // the click
    bool secondary_clicked = false;
    bool focused = false;
    bool gained_focus = false;
    bool changed = false;               // for controls that hold a value
    bool pointed = false;               // as hovered, but also when it is disabled: tooltips say why
    Point at;                           // the pointer: at its release in this frame, or else now
    Point dragged;                      // how far since the last frame, while held
    Modifiers modifiers;                // at the click
    std::optional<double> wanted_value; // set by a screen reader
};

// Where place() puts the next rectangle.
enum class Flow : std::uint8_t { Down, Right, Left };

struct Visible { // what a scrolled area shows of its content
    float top = 0;
    float bottom = 0;
};
struct ScrollOptions {
    std::optional<float> content{}; // its height; without it, it reaches as far as what is placed in it
    bool stick_to_end = false;      // follows growing content while its end is in view
    std::optional<float> keep{};    // ... as long as what stands here stays in view, too
    std::optional<float> jump_to{}; // this offset, at once
    float scroll_by = 0;            // smoothly, as the wheel does
    std::string name{};             // with one, Tab reaches the area and the arrows and Page keys move it
};
struct ScrollState {
    float offset = 0;
    float content = 0;
    bool at_end = true;
    bool focused = false; // its keys move it
};

struct ModalOptions {
    std::string title{};        // announced when it opens
    float width = 0;            // its height is that of what is placed in it
    std::optional<float> top{}; // else it stands in the middle
    Colour shade{8, 8, 8, 180}; // over everything behind it
};

enum class Reveal : std::uint8_t { Nearest, Centre };

class Ui {
public:
    Ui(Context& context, Id id, Rect rect, Painter painter, int layer);

    [[nodiscard]] Context& context() const { return *context_; }
    [[nodiscard]] Painter const& painter() const& { return painter_; }
    [[nodiscard]] Painter painter() && { return painter_; } // outlives an area that was made only for it
    [[nodiscard]] Rect rect() const { return rect_; }
    [[nodiscard]] bool enabled() const { return enabled_; }
    [[nodiscard]] Id id() const { return id_; }
    [[nodiscard]] Id id(Salt salt) const { return salt.in(id_); } // what sense() gives a control of that salt

    // It may paint outside of `rect`.
    [[nodiscard]] Ui child(Rect rect, Salt salt, Flow flow = Flow::Down) const;
    [[nodiscard]] Ui clipped(Rect to) const;
    [[nodiscard]] Ui disabled(bool disabled = true) const; // its controls are shown but take nothing
    // Its controls belong to that one, as tabs to their bar, for those who do not see where they stand.
    [[nodiscard]] Ui part_of(Response const& whole) const;
    // Where the keyboard goes when one of its controls, or of the dialogs that it opens, had it and is gone,
    // and no view gives it to somebody else.
    [[nodiscard]] Ui with_heir(Id heir) const;
    // The same at once, for a control that stays a while after it was pressed.
    void leave_to_heir() const;

    // Placing one after the other.
    Rect place(Size size);
    void space(float length);
    void set_gap(float gap) { gap_ = gap; } // between placed rectangles, 8 at first
    [[nodiscard]] Rect rest() const;        // what is left of the area
    [[nodiscard]] Size used() const;        // how far the placed rectangles reach
    // Wrapped at the area's width, placed, painted.
    Response label(std::string_view text, TextStyle const& style, Colour colour, Wrap wrap = {});
    // Content with a margin and a ground painted under it, as high as the content.
    Rect framed(Salt salt, Insets const& margin, FunctionRef<void(Painter const&, Rect)> ground,
                FunctionRef<void(Ui&)> content);

    [[nodiscard]] TextLayout layout(std::string_view text, TextStyle const& style, Wrap wrap = {}) const {
        return context_->layout(text, style, wrap);
    }

    // Every control comes from here. Where two lie over each other, the later one gets the pointer.
    Response sense(Rect rect, Salt salt, Senses senses, Access access) const;

    // The events of this frame that are meant for this layer, in order: an open menu or dialog keeps the
    // keyboard from what lies under it. Taken events are gone for everybody. The calls give the number of
    // those taken.
    [[nodiscard]] std::span<Event const> events() const;
    int take(Key key, Modifiers modifiers = {}, Match match = Match::Usual) const;
    int take_events(FunctionRef<bool(Event const&)> which) const;
    template <class Kind, class Which> int take(Which const& which) const {
        return take_events([&](Event const& event) {
            auto const* kind = std::get_if<Kind>(&event);
            return kind && which(*kind);
        });
    }
    template <class Kind> int take() const {
        return take<Kind>([](Kind const&) { return true; });
    }

    // `content` gets an area that is moved up by the scroll offset: row i of a list belongs at
    // rect().top + i * pitch, and only the rows in `visible` need to be made.
    ScrollState scroll(Salt salt, Rect rect, ScrollOptions const& options,
                       FunctionRef<void(Ui&, Visible)> content) const;
    // Scrolls every area around it, smoothly. Controls that get the focus by keyboard are revealed by
    // themselves.
    void reveal(Rect rect, Reveal reveal = Reveal::Nearest) const;

    // A menu over everything but dialogs, shown for as long as it is called. True when the user wants to be
    // rid of it: Escape, or a click that is neither in it nor on its owner.
    [[nodiscard]] bool popup(Salt salt, Rect place, Id owner, FunctionRef<void(Ui&)> content) const;
    // A menu at the pointer after a secondary click on `owner`, or beside it after the Menu key or Shift+F10.
    // It has a ground already. `content` tells whether something was chosen.
    void context_menu(Response const& owner, float width, FunctionRef<bool(Ui&)> content) const;
    // A question or a page that must be dealt with first. True when the shade beside it was clicked, but not by the
    // second half of the double click that opened it.
    bool modal(Salt salt, ModalOptions const& options, FunctionRef<void(Ui&)> content) const;
    // An area over everything, for notices. It takes no keys.
    [[nodiscard]] Ui overlay(Rect rect, Salt salt) const;
    void tooltip(Response const& over, std::string_view text) const; // also over disabled controls

private:
    friend class Layers;
    Context* context_;
    Id id_;
    Rect rect_;
    Painter painter_;
    int layer_;
    Id whole_{}; // of which its controls are parts
    Id heir_{};  // of the keyboard
    bool enabled_ = true;
    Flow flow_ = Flow::Down;
    float gap_ = 8;
    float next_ = 0; // along the flow
    Size used_{};
};

} // namespace AiSelkwin::gui
