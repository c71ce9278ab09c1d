// Menus, dialogs, notices and tooltips: areas that lie over the view that opens them.

#include "app/gui/context_state.h"

namespace AiSelkwin::gui {

namespace {

constexpr float window_margin = 4;

// Moved so that it lies inside the window, as far as it fits.
Rect inside_window(Rect rect, Rect window) {
    // The far edge is pulled in first, then the near edge has the last word. With limits 4 and
    // 796, an area from 620 to 820 moves by -24. One from 100 to 1000 is too long and moves by
    // -96, so that its start stays visible and its end is cut off.
    auto const shift = [](float low, float high, float least, float most) {
        return std::max(std::min(0.f, most - high), least - low);
    };
    window = window.shrunk(window_margin);
    return rect.moved({shift(rect.left, rect.right, window.left, window.right),
                       shift(rect.top, rect.bottom, window.top, window.bottom)});
}

// An area whose height is that of what was placed in it. It is measured once before it shows.
class GrownArea {
public:
    // The height is a reference into the context's memory, so what one frame measures is what the
    // next one lays out with.
    GrownArea(Context& context, Id id) : context_(context), height_(context.memory<float>(id)) {}

    float height() const { return height_; }
    // Nothing painted into an empty clip can be seen or clicked.
    Rect clip() const { return height_ > 0 ? context_.area() : Rect{}; }
    // Content that grows from 120 to 150 is still laid out with 120 in this frame, and the repaint
    // corrects it. The content must come to the same height when nothing changes, or each frame
    // would ask for another.
    void measured(Ui const& area) {
        if (area.used().height == height_) return;
        height_ = area.used().height;
        context_.repaint();
    }

private:
    Context& context_;
    float& height_;
};

void paint_menu_ground(Painter const& painter, Rect rect, Visuals const& visuals) {
    constexpr float corner = 10;
    painter.soft(rect.moved({0, 4}), corner, 16, black * 0.3f, rect);
    painter.fill(rect, corner, visuals.ground);
    painter.stroke(rect, corner, 1, visuals.line);
}

// Of the controls from that one on.
void focus_first(Context::State& state, std::size_t from) {
    // Disabled controls are passed over. If none is fit, the focus stays where it was.
    for (Control const& control : std::span(state.record.controls).subspan(from))
        if (control.enabled && has(control.senses, Senses::Focus)) return state.set_focus(control.id, true);
}

// Registers the layer, which input reads in the next frame to route events and to find presses
// outside. The ground senses clicks so that those between the items do not fall through to what
// lies below. Escape is taken after the content has run, which lets a control inside use it first.
// True means that the popup should close.
bool show_popup(Ui menu, int layer, Id owner, std::string name, FunctionRef<void(Ui&)> content) {
    Context::State& state = menu.context().state();
    state.open_layer(menu.id(), layer, menu.rect(), owner, false);
    Ui inside =
        menu.part_of(menu.sense(menu.rect(), "ground", Senses::Clicks, {Role::Menu, std::move(name)}));
    content(inside);
    bool const escape = menu.take(Key::Escape) > 0;
    return escape || state.dismissed.contains(menu.id());
}

} // namespace

// Nothing here remembers that the popup is open: the caller calls this in each frame while it is,
// and stops after true. The layer counts from that of the opener, so a popup inside a popup lies
// above it. A press on the owner does not dismiss it, which leaves the owner's own click free to
// close it.
bool Ui::popup(Salt salt, Rect place, Id owner, FunctionRef<void(Ui&)> content) const {
    int const layer = layer_ + layers::popup;
    Painter const painter(context_->state().canvas, layer, context_->area());
    return show_popup({*context_, id(salt), place, painter, layer}, layer, owner, {}, content);
}

// Has to be called after the owner was sensed in this frame, since its name is looked up in the
// current record. Whether and where the menu is open is remembered under an Id made from the
// owner's. The content returns true when something was chosen, which closes the menu.
void Ui::context_menu(Response const& owner, float width, FunctionRef<bool(Ui&)> content) const {
    constexpr Insets margin = Insets::all(6);
    struct Menu {
        bool open = false;
        Point at;
    };
    Id const menu_id = Salt("context menu").in(owner.id);
    Context::State& state = context_->state();
    Menu& menu = context_->memory<Menu>(menu_id);
    GrownArea area(*context_, menu_id);
    // The frame that only measures registers the layer too, so this is true from the second frame
    // on.
    bool const shown = std::any_of(state.last_open_layers.begin(), state.last_open_layers.end(),
                                   [menu_id](OpenLayer const& open) { return open.id == menu_id; });
    // The sum, unlike ||, takes both keys even when the first was pressed, so neither is left for
    // others.
    bool const by_key = owner.focused && take(Key::Menu) + take(Key::F10, {.shift = true}, Match::Exact) > 0;
    // An owner that reaches below the visible part gets its menu at the edge of the clip instead.
    if (by_key)
        menu = {true, {owner.rect.left + 16, std::min(owner.rect.bottom, painter_.clip().bottom)}};
    else if (owner.secondary_clicked)
        menu = {true, owner.at};
    else if (owner.clicked || !shown) // its owner may have been out of view for a while
        menu.open = false;
    if (!menu.open) return;

    int const layer = layer_ + layers::popup;
    Painter const painter(state.canvas, layer, area.clip());
    Rect const place = inside_window(
        Rect::at(menu.at, {width + margin.left + margin.right, area.height() + margin.top + margin.bottom}),
        context_->area());
    paint_menu_ground(painter, place, context_->visuals());
    // What is recorded from here on belongs to the menu, so focus_first cannot pick a control of
    // the view.
    std::size_t const first = state.record.controls.size();
    bool chosen = false;
    Control const* const control = state.record.find(owner.id);
    std::string const name = control ? control->access.name : std::string();
    bool const left = show_popup({*context_, menu_id, place, painter, layer}, layer, {}, name, [&](Ui& ui) {
        Ui inside = ui.child(place.without(margin), "items");
        chosen = content(inside);
        area.measured(inside);
    });
    if (by_key) focus_first(state, first);
    // A secondary click elsewhere on the owner dismisses the menu and opens it at the new place in
    // the same frame, so that dismissal must not close it.
    if (chosen || (left && !owner.secondary_clicked)) {
        menu.open = false;
        context_->repaint();
    }
}

bool Ui::modal(Salt salt, ModalOptions const& options, FunctionRef<void(Ui&)> content) const {
    Context::State& state = context_->state();
    Id const dialog = id(salt);
    // The first dialog of a frame gets layers::dialog, the second twice that, so one opened by
    // another's content lies above it.
    int const layer = layers::dialog * ++state.dialogs;
    Rect const window = context_->area();
    state.open_layer(dialog, layer, window, {}, true);

    Ui const shade(*context_, dialog, window, Painter(state.canvas, layer, window), layer);
    shade.painter().fill(window.grown(1), 0, options.shade);
    // Because the shade also senses drags, a press that moves beyond the click tolerance is no
    // click and does not close the dialog. The ground is sensed later and lies on top, so clicks
    // on the box do not count as beside it.
    Response const beside = shade.sense(window, "shade", Senses::Clicks | Senses::Drags, {});

    GrownArea area(*context_, dialog);
    // In a window 800 high a box of 300 starts at 250. One taller than the window starts at 0, so
    // its top stays in reach.
    float const top = options.top.value_or(std::max(window.centre().y - area.height() / 2, 0.f));
    Rect const box = Rect::at({window.centre().x - options.width / 2, top}, {options.width, area.height()});
    Ui ui(*context_, dialog, box, Painter(state.canvas, layer, area.clip()), layer);
    Response const ground =
        ui.sense(box, "ground", Senses::Clicks | Senses::Drags, {Role::Dialog, options.title});
    Ui inside = ui.part_of(ground).with_heir(heir_);
    content(inside);
    area.measured(inside);
    // The second half of a double click that opened the dialog lands on the shade and must not
    // close it at once. Closing is up to the caller, and Escape is not looked at here.
    return beside.clicked && !beside.second_half;
}

// No open layer is registered, so the keyboard stays with what lies below.
Ui Ui::overlay(Rect rect, Salt salt) const {
    Painter const painter(context_->state().canvas, layers::notice, context_->area());
    return {*context_, id(salt), rect, painter, layers::notice};
}

// Has to be called in each frame in which the control is shown: that is how the wait begins, and
// how it is reset once the pointer leaves.
void Ui::tooltip(Response const& over, std::string_view text) const {
    constexpr Seconds patience{0.5};
    constexpr float widest = 300;
    constexpr Insets margin{8, 5, 8, 5};
    struct Since {
        std::optional<Instant> hovered;
    };
    std::optional<Instant>& since = context_->memory<Since>(over.id).hovered;
    if (!over.pointed || over.held || text.empty()) {
        since.reset();
        return;
    }
    if (!since) since = context_->now();
    // After 0.2 seconds this asks for a frame in another 0.3, since a resting pointer brings none
    // by itself.
    if (Seconds const waited = context_->now() - *since; waited < patience)
        return context_->repaint_after(patience - waited);

    TextLayout const shown = layout(text, body(13), {.width = widest});
    Rect const window = context_->area();
    Size const size{shown.width() + margin.left + margin.right, shown.height() + margin.top + margin.bottom};
    Rect box = Rect::at({over.at.x + 10, over.at.y + 20}, size);
    // Pushing the box up only as far as needed would put it under the pointer. With the pointer at
    // 780 and a height of 30, it moves from 800 to 744 and ends 6 points above the pointer.
    if (box.bottom > window.bottom - window_margin)
        box = box.moved({0, -size.height - 26}); // above the pointer
    box = inside_window(box, window);
    Visuals const& visuals = context_->visuals();
    Painter const painter(context_->state().canvas, layers::tooltip, window);
    painter.soft(box.moved({0, 2}), 6, 8, black * 0.3f, box);
    painter.fill(box, 6, visuals.ground);
    painter.stroke(box, 6, 1, visuals.line);
    painter.text({box.left + margin.left, box.top + margin.top}, shown, visuals.ink);
}

} // namespace AiSelkwin::gui
