#pragma once

// What a Context keeps, for the kit's own sources.

#include "app/gui/canvas.h"
#include "app/gui/context.h"
#include "app/gui/ui.h"

#include <unordered_map>
#include <unordered_set>

namespace AiSelkwin::gui {

// Layers from the window upwards. What lies over a layer gets a higher number.
namespace layers {
inline constexpr int window = 0;
inline constexpr int popup = 10;   // above the layer that opened it
inline constexpr int dialog = 100; // the first one; each further one lies 100 higher
inline constexpr int notice = 1'000'000;
inline constexpr int tooltip = notice + 1;
} // namespace layers

// Assistive technology writes, or without a text selects, in an edit field. By UTF-16
// units, as they count.
struct TextWish {
    int from;
    int to;
    std::optional<aiselkwin_core::SecretText> text{};
};

// What happened to one control in this frame.
struct Hit {
    bool pressed = false;
    int presses = 0; // one soon after the other on the same place, up to three
    bool released = false;
    bool clicked = false;
    bool double_clicked = false;
    bool second_half = false;
    bool by_keyboard = false;
    bool secondary_clicked = false;
    Point at;
    Point pressed_at;
    Point dragged;
    Modifiers modifiers;
    std::optional<double> wanted_value;
    std::vector<TextWish> text_wishes;
};

// A menu or dialog that the last frame showed.
struct OpenLayer {
    Id id;
    int layer;
    Rect rect;
    Id owner;   // a click on it is no click beside the menu
    bool modal; // a dialog
};

// Who had the keyboard when a menu or dialog opened, and gets it back.
struct CoveredFocus {
    Id layer_id;
    int layer;
    bool modal;
    Id focus;
    Id before_focus; // should the focused control go meanwhile
};

// By the primary button. It is forgotten once the pointer leaves its place.
struct LastPress {
    Id control; // none on bare ground
    Point at;
    std::chrono::milliseconds time;
};

struct ScrollArea {
    Id id;
    int layer;
    Rect rect;
    float room; // how far it can be scrolled
};

struct ScrollMemory {
    float offset = 0;
    float target = 0; // where a smooth movement leads
    float content = 0;
    bool at_end = true;
    bool past_kept = false; // the user has gone on to the very end
    Instant moved_at{};
};

struct Animation {
    float value;
    bool on;
    Instant at;
};

struct Context::State {
    State() : canvas(fonts, record) {}

    // This frame.
    std::uint64_t frames = 0; // so far
    FrameInput input;
    Frame output;
    Fonts fonts;
    Canvas canvas;
    Record record;
    std::vector<OpenLayer> open_layers;
    std::vector<ScrollArea> scroll_areas;
    std::vector<Id> scrolling; // the areas around what is being drawn, outermost first
    int dialogs = 0;

    // What the last frame showed, with which this frame's input is matched.
    Record last;
    std::vector<OpenLayer> last_open_layers;
    std::vector<ScrollArea> last_scroll_areas;

    // Input.
    std::function<void(std::vector<Event>&)> filter;
    std::vector<Event> postponed;                       // to the next frame, which may have moved the focus
    std::unordered_map<int, std::vector<Event>> events; // by the layer that they are meant for
    std::unordered_map<Id, Hit> hits;
    std::unordered_map<Id, float> wheel;    // for scroll areas
    std::unordered_set<Id> dismissed;       // menus with a click beside them
    std::vector<std::pair<Id, Hit>> remote; // from assistive technology, for the next frame
    std::vector<std::filesystem::path> hovering_files;
    Instant acted_at{}; // the user did something else than move the pointer
    std::optional<Point> pointer;
    std::vector<Id> pointed; // the controls under it
    Id held;                 // by the primary button
    Id held_secondary;
    bool moved_far = false; // since the press: a drag, no click
    Point pressed_at;
    std::optional<LastPress> last_press;
    int press_count = 0; // on the same control
    bool second_half = false;
    std::optional<std::chrono::milliseconds> last_press_by_key; // forgotten once another key is pressed

    // The keyboard's focus.
    Id focus;
    Id before_focus; // the control before the focused one: Tab goes on from there once that one has gone
    Id focus_seen;   // who has been told
    std::unordered_map<Id, Id> heirs; // of those that have had the focus
    std::vector<CoveredFocus> covered_focus;
    bool focus_by_keyboard = false;
    bool pressed_by_key = false; // a control, in the last frame: what that changed is still to be shown
    int frames_without_focused = 0;

    // Kept while the program runs.
    std::unordered_map<Id, std::any> memory;
    std::unordered_map<Id, Animation> animations;
    std::unordered_map<Id, ScrollMemory> scrolls;
    std::vector<std::weak_ptr<Texture::Data>> textures;
    aiselkwin_core::Wake wake;
    Visuals visuals[2]{{},
                       {.ink = {237, 238, 241, 255},
                        .ground = {56, 59, 66, 255},
                        .line = {61, 64, 71, 255},
                        .selection = {46, 60, 101, 255},
                        .caret = {142, 168, 242, 255},
                        .scroll_bar = Colour::straight(142, 145, 152, 130),
                        .scroll_bar_held = Colour::straight(142, 145, 152, 230)}};
    bool dark = false;

    int keyboard_layer() const; // of the topmost menu or dialog that the user saw, or the window itself
    void repaint_at(Instant when) { output.next = std::min(output.next.value_or(when), when); }
    void set_focus(Id id, bool by_keyboard);
    void open_layer(Id id, int layer, Rect rect, Id owner, bool modal);
    bool lies_under_dialog(Id control) const;
    std::vector<Id> controls_at(Point point) const;

    // The steps of a frame around the views.
    void read_input();
    void move_focus(); // by what the views left of Tab, the arrows and Escape
    void settle_focus();

private:
    void read_pointer(Event const& event);
    void press(PointerPressed const& press);
    void count_press(PointerPressed const& press);
    bool near_last_press(Point at) const;
    bool is_second_half(KeyPressed const& key);
    void focus_by_press(Control const* pressed);
    void release(PointerReleased const& release);
    void scroll(Scrolled const& scrolled);
    int layer_at(Point point) const;
    void deliver(Event event);
};

// The bar at the right edge of a scrolled area, if it needs one. Gives how far the user drags the content.
float scroll_bar(Ui const& ui, Rect rect, Id area, float shown, float content);

} // namespace AiSelkwin::gui
