/*
 * Runs one frame around the views. Input is matched with what the last frame showed, the views
 * paint and record into the current frame, then the focus is settled and the two records change
 * places. Everything lives in one State, which the other methods read or write while the views
 * draw. Requests, the cursor and the wish for another frame gather in its output, which frame()
 * hands over at the end, so they have to be made during a frame.
 */
#include "app/gui/context.h"

#include "app/gui/context_state.h"
#include "app/gui/keys.h"
#include "app/gui/texture_data.h"
#include "core/base/text.h"

namespace AiSelkwin::gui {

namespace {

constexpr Id window_id{1};

// Views may already have painted what the input changed further down: such a frame is followed by another
// one.
bool changes_something(Event const& event) {
    // Were pointer movements counted, each would cost a second frame. frame() catches those that
    // matter by comparing the controls under the pointer.
    return !std::holds_alternative<PointerMoved>(event) && !std::holds_alternative<KeyReleased>(event);
}

} // namespace

Context::Context() : state_(std::make_unique<State>()) {}
Context::~Context() = default;

Frame Context::frame(FrameInput input, FunctionRef<void(Ui&)> draw) {
    State& s = *state_;
    s.frames++;
    s.input = std::move(input);
    s.output = {};
    s.canvas.start(s.input.density);
    s.record.texts.clear();
    s.record.controls.clear();
    s.open_layers.clear();
    s.scroll_areas.clear();
    s.dialogs = 0;
    // Asked before read_input, so the answer is about what was waiting when the frame began.
    bool const acted_remotely = !s.remote.empty();
    s.read_input();
    bool const again =
        acted_remotely || std::any_of(s.input.events.begin(), s.input.events.end(), changes_something);
    if (again || !s.hits.empty()) s.acted_at = s.input.now;

    Ui ui(*this, window_id, area(), Painter(s.canvas, layers::window, area()), layers::window);
    draw(ui);

    s.move_focus();
    s.settle_focus();
    // Only now, since the views and both focus steps still need the frame before as `last`. The
    // older record stays in `record` until the next frame clears it.
    std::swap(s.record, s.last);
    std::swap(s.open_layers, s.last_open_layers);
    std::swap(s.scroll_areas, s.last_scroll_areas);
    // Without the pointer moving, a menu that opened or content that scrolled can put another
    // control under it. One more frame lets that control show it.
    bool const moved_under_pointer = s.pointer && s.controls_at(*s.pointer) != s.pointed;
    bool const missing_glyphs = s.fonts.finish_frame();
    if (again || moved_under_pointer || missing_glyphs || !s.postponed.empty()) s.repaint_at(s.input.now);
    return std::move(s.output);
}

Record const& Context::last() const {
    return state_->last;
}
Instant Context::now() const {
    return state_->input.now;
}
Rect Context::area() const {
    return Rect::at({}, state_->input.size);
}
float Context::density() const {
    return state_->input.density;
}
WindowState const& Context::window() const {
    return state_->input.window;
}
std::optional<Point> Context::pointer() const {
    return state_->pointer;
}
std::vector<std::filesystem::path> const& Context::hovering_files() const {
    return state_->hovering_files;
}

// Counts only while a frame runs: frame() begins by emptying the output.
void Context::ask(WindowRequest request) {
    state_->output.requests.push_back(std::move(request));
}
std::string Context::copy(std::string_view text) {
    namespace characters = aiselkwin_core::text;
    std::string copied;
    // Goes by whole characters and not by bytes, so one that takes several bytes is kept or
    // dropped as a whole.
    for (std::size_t at = 0; at < text.size();) {
        auto const c = characters::character_at(text, at);
        if (c.value == U'\n' || c.value == U'\t' || !characters::is_control(c.value))
            copied += text.substr(at, c.length);
        at += c.length;
    }
    ask(SetClipboard{copied});
    return copied;
}

void Context::set_cursor(Cursor cursor) {
    state_->output.cursor = cursor;
}

TextLayout Context::layout(std::string_view text, TextStyle const& style, Wrap wrap) {
    return state_->fonts.layout(text, style, wrap);
}

Texture Context::texture(std::string name, TextureContent content) {
    auto data = std::make_shared<Texture::Data>();
    data->name = std::move(name);
    // The list only watches textures and does not keep them alive. Dropping the dead ones here
    // keeps it from growing with every texture ever made.
    std::erase_if(state_->textures, [](auto const& t) { return t.expired(); });
    state_->textures.push_back(data);
    Texture texture(std::move(data));
    texture.replace(std::move(content));
    return texture;
}

std::vector<std::string> Context::texture_names() const {
    std::vector<std::string> names;
    for (auto const& texture : state_->textures)
        if (auto const data = texture.lock()) names.push_back(data->name);
    return names;
}

// A new slot is empty until memory() fills it. The map never moves its elements, so a reference
// stays good while other slots are added.
std::any& Context::memory_slot(Id id) {
    return state_->memory[id];
}

float Context::animate(Id id, bool on, Seconds whole_way) {
    float const end = on ? 1 : 0;
    // A control seen for the first time starts at its end and does not move.
    auto& animation = state_->animations.try_emplace(id, Animation{end, on, now()}).first->second;
    // A movement begins with the frame that changed its direction, however long nothing was drawn before.
    if (std::exchange(animation.on, on) != on) animation.at = now();
    if (animation.value != end) {
        // The step covers the time since the last call: with a whole way of 0.2 s and 0.05 s gone
        // by, 0.25. A second call in the same frame adds nothing, and a change of direction goes
        // on from the value reached.
        auto const step = static_cast<float>((now() - animation.at) / whole_way);
        animation.value = std::clamp(animation.value + (on ? step : -step), 0.f, 1.f);
        if (animation.value != end) repaint();
    }
    animation.at = now();
    return animation.value;
}

void Context::repaint_after(Seconds delay) {
    // Rounded up, so that the frame does not come just before the delay is over.
    state_->repaint_at(now() + std::chrono::ceil<Instant::duration>(delay));
}
aiselkwin_core::Wake Context::wake() const {
    return state_->wake;
}

void Context::focus(Id id) {
    state_->set_focus(id, false);
}
Id Context::focused() const {
    return state_->focus;
}
// Points into the last frame's record, so it must not be kept beyond this frame.
Control const* Context::focused_control() const {
    return state_->focus ? state_->last.find(state_->focus) : nullptr;
}
bool Context::typing() const {
    Control const* const control = focused_control();
    return control && control->access.role == Role::Edit;
}
bool Context::dialog_open() const {
    // A menu over the window lies at 10 and does not count; one over the first dialog lies above
    // 100 and does.
    return state_->keyboard_layer() >= layers::dialog;
}

// Removes the presses from all layers and gives their number. Views drawn later no longer find
// them, but those drawn earlier have had their chance.
int Context::take(Key key, Modifiers modifiers, Match match) {
    int taken = 0;
    for (auto& [layer, events] : state_->events)
        taken += static_cast<int>(std::erase_if(
            events, [&](Event const& event) { return is_press(event, key, modifiers, match); }));
    return taken;
}

void Context::filter_input(std::function<void(std::vector<Event>&)> filter) {
    state_->filter = std::move(filter);
}

void Context::set_visuals(bool dark, Visuals const& visuals) {
    // The flag is the index: 0 holds the light set, 1 the dark one. No frame is asked for here,
    // unlike in set_dark.
    state_->visuals[dark] = visuals;
}
void Context::set_dark(bool dark) {
    if (state_->dark != dark) repaint();
    state_->dark = dark;
}
bool Context::dark() const {
    return state_->dark;
}
Visuals const& Context::visuals() const {
    return state_->visuals[state_->dark];
}

} // namespace AiSelkwin::gui
