#pragma once

// What lasts from one frame to the next: focus, animations, scroll positions, laid-out texts, and the record
// of what the last frame showed. It needs no window, so a view is tested by giving frame() some events and
// reading last(). All of it belongs to the window thread; other threads use wake().

#include "app/gui/colour.h"
#include "app/gui/event.h"
#include "app/gui/function_ref.h"
#include "app/gui/record.h"
#include "app/gui/text_layout.h"
#include "app/gui/texture.h"
#include "app/gui/time.h"
#include "core/base/wake.h"

#include <any>
#include <functional>
#include <memory>
#include <typeinfo>

namespace AiSelkwin::gui {

class Ui;

enum class Cursor : std::uint8_t { Arrow, Hand, Text, Move, ResizeAcross, ResizeDown, Wait, Forbidden };

// The window as the desktop sees it, in points of the desktop. What the desktop does not tell is missing.
struct WindowState {
    bool active = true; // has the keyboard
    bool minimised = false;
    bool maximised = false;
    bool full_screen = false;
    std::optional<Rect> inner;            // without the frame
    std::optional<Rect> outer;            // with it
    std::optional<Point> outer_pixels;    // the frame's corner in pixels
    std::optional<Size> screen;           // the one that the window is on
    std::vector<Rect> screens;            // all of them, in the desktop's order
    std::uint32_t largest_texture = 8192; // the longest side of a picture that can be shown, in pixels
    std::chrono::milliseconds double_click_time{400};
    float double_click_distance = 5;
};

// What views ask of the window. It is done after the frame; a test finds it in Frame::requests.
struct CloseWindow {};
struct ShowWindow {}; // visible, not minimised, in front, with the keyboard
struct RequestAttention {};
struct SetFullScreen {
    bool on;
};
struct MoveWindow {
    Point outer_corner;
};
struct ResizeWindow {
    Size inner;
};
struct SetClipboard {
    std::string text;
};
struct OpenLink { // with the desktop's browser
    std::string address;
};
struct TakePicture { // of the next frame; `done` is called once, or dropped with the window
    std::function<void(Picture)> done;
};
using WindowRequest = std::variant<CloseWindow, ShowWindow, RequestAttention, SetFullScreen, MoveWindow,
                                   ResizeWindow, SetClipboard, OpenLink, TakePicture>;

// The few colours that the kit paints with by itself: edit fields, scroll bars, tooltips.
struct Visuals {
    Colour ink{20, 21, 24, 255};
    Colour ground{200, 201, 204, 255}; // of a tooltip
    Colour line{151, 152, 157, 255};
    Colour selection{134, 147, 188, 255};
    Colour caret{35, 70, 166, 255};
    Colour scroll_bar = Colour::straight(92, 94, 99, 130);
    Colour scroll_bar_held = Colour::straight(92, 94, 99, 230);
};

// How the modifiers of a key press are compared with the wanted ones.
enum class Match : std::uint8_t {
    Usual, // Ctrl as wanted; Shift and Alt only matter when they are wanted: "?" needs Shift on many
           // keyboards
    Exact,
};

struct FrameInput {
    std::vector<Event> events{};
    Instant now{};
    Size size{1093, 614};
    float density = 1; // pixels in a point
    WindowState window{};
};

// What the window does after a frame.
struct Frame {
    std::optional<Instant> next; // when to draw again though nothing happens
    Cursor cursor = Cursor::Arrow;
    std::optional<Rect> caret; // where text is being typed: an input method opens its window there
    bool secret = false;       // what is typed there is not for the input method to show or to learn
    std::vector<WindowRequest> requests;
};

class Context {
public:
    Context();
    ~Context();
    Context(Context const&) = delete;
    Context& operator=(Context const&) = delete;

    Frame frame(FrameInput input, FunctionRef<void(Ui&)> draw);
    // What the user sees now: inside a frame, that is the frame before.
    [[nodiscard]] Record const& last() const;

    [[nodiscard]] Instant now() const; // the same throughout a frame
    [[nodiscard]] Rect area() const;   // of the whole window
    [[nodiscard]] float density() const;
    [[nodiscard]] WindowState const& window() const;
    [[nodiscard]] std::optional<Point> pointer() const; // none while it is elsewhere
    // Files that are being dragged over the window, from when they enter until they leave or fall.
    [[nodiscard]] std::vector<std::filesystem::path> const& hovering_files() const;

    void ask(WindowRequest request);
    // Gives what the clipboard gets: line breaks and tabs stay, but a terminal would obey other control characters.
    std::string copy(std::string_view text);
    void set_cursor(Cursor cursor); // for this frame

    [[nodiscard]] TextLayout layout(std::string_view text, TextStyle const& style, Wrap wrap = {});
    [[nodiscard]] Texture texture(std::string name, TextureContent content);
    [[nodiscard]] std::vector<std::string> texture_names() const; // of those that still exist

    // A value that lasts while the program runs, made on first use.
    template <class T> T& memory(Id id) {
        std::any& slot = memory_slot(Salt(typeid(T).hash_code()).in(id));
        if (!slot.has_value()) slot = T{};
        return *std::any_cast<T>(&slot);
    }
    // Goes from 0 to 1 while `on` holds and back when it does not, and draws frames until it has arrived.
    float animate(Id id, bool on, Seconds whole_way);
    void repaint() { repaint_after(Seconds(0)); }
    void repaint_after(Seconds delay);               // the earliest wish counts
    [[nodiscard]] aiselkwin_core::Wake wake() const; // draws a frame, from any thread

    void focus(Id id); // the keyboard's; Id{} lets go of it
    [[nodiscard]] Id focused() const;
    [[nodiscard]] Control const* focused_control() const; // as the last frame showed it
    [[nodiscard]] bool typing() const;                    // an edit field has the focus
    [[nodiscard]] bool dialog_open() const; // Ui::modal keeps the keyboard from the views under it

    // Takes a key from whichever layer it is meant for: shortcuts that hold everywhere. Views use Ui::take.
    int take(Key key, Modifiers modifiers = {}, Match match = Match::Usual);
    // Runs over each frame's events before anybody sees them: scripted runs take the pointer over with it.
    void filter_input(std::function<void(std::vector<Event>&)> filter);

    // Two sets of colours, and which of them holds.
    void set_visuals(bool dark, Visuals const& visuals);
    void set_dark(bool dark);
    [[nodiscard]] bool dark() const;
    [[nodiscard]] Visuals const& visuals() const;

    struct State;
    [[nodiscard]] State& state() const { return *state_; } // the kit's own

private:
    std::any& memory_slot(Id id);
    std::unique_ptr<State> state_;
};

} // namespace AiSelkwin::gui
