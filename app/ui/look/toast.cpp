/*
 * Keeps at most one notice and paints it in the title row until its time is up. Setting a notice
 * replaces the old one, but failures to store a key are gathered across notices, so that the
 * message can go early once all of them are outdated. Drawing also clears an expired notice.
 */
#include "app/ui/look/toast.h"

#include "app/ui/look/theme.h"
#include "core/i18n.h"

#include <iterator>
#include <utility>

namespace AiSelkwin::ui::toast {

namespace {

constexpr auto lifetime = std::chrono::seconds(4);

// The notice lies between the name and the brand line of the title row.
constexpr float room_left = 20 + 230;
constexpr float room_right = 20 + 300;
constexpr float least_width = 120;
constexpr gui::Point margin{16, 9};

// Tries 13-point text in three rows, then 11-point in four; what still does not fit stays cut.
gui::TextLayout fitted(gui::Ui const& window, std::string const& text, float width) {
    auto const usual = window.layout(text, gui::body(13), {.width = width, .rows = 3});
    if (!usual.cut()) return usual;
    return window.layout(text, {.size = 11, .row_height = 14}, {.width = width, .rows = 4});
}

} // namespace

void Toast::set(std::string text, gui::Instant now) {
    shown_ = Shown{.text = std::move(text), .until = now + lifetime};
}

void Toast::show_key_not_saved(std::vector<FailedKeyWrite> failed, std::string_view reason,
                               gui::Instant now) {
    // When free() is false, shown_ is sure to hold a notice, which makes the access valid.
    // Failures of an expired notice are not carried over.
    std::vector<FailedKeyWrite> all = free(now) ? std::vector<FailedKeyWrite>{} : std::move(shown_->failed);
    all.insert(all.end(), std::make_move_iterator(failed.begin()), std::make_move_iterator(failed.end()));
    set(aiselkwin_core::i18n::tr_args("Settings.KeyNotSaved", {reason}), now);
    // Has to follow set(), which starts a fresh notice with an empty list.
    shown_->failed = std::move(all);
}

// Notices without failed keys are left alone.
void Toast::drop_superseded() {
    if (!shown_ || shown_->failed.empty()) return;
    std::erase_if(shown_->failed, [](FailedKeyWrite const& write) { return write.superseded(); });
    if (shown_->failed.empty()) shown_.reset();
}

void Toast::draw(gui::Ui const& window) {
    gui::Context& context = window.context();
    if (!shown_) return;
    if (context.now() >= shown_->until) {
        shown_.reset();
        return;
    }
    gui::Rect const all = window.rect();
    float const left = all.left + room_left;
    // In a window 800 wide the room runs from 250 to 480. At 500 the right end would be 180, so it
    // is held at 250 and the least width applies, centred there.
    float const right = std::max(left, all.right - room_right);
    auto const text = fitted(window, shown_->text, std::max(right - left, least_width) - 2 * margin.x);
    gui::Size const size{std::max(text.width() + 2 * margin.x, least_width), text.height() + 2 * margin.y};
    gui::Rect const box = gui::Rect::at({(left + right - size.width) / 2, all.top + 6}, size);

    gui::Ui const area = window.overlay(box, "toast");
    auto const& palette = theme::palette_for(context);
    area.sense(box, "text", gui::Senses::Nothing, {gui::Role::Notice, shown_->text});
    area.painter().fill(box, 10, palette.panel_raised);
    area.painter().stroke(box, 10, 1, palette.line);
    area.painter().text(box.corner() + margin, text, palette.ink_1);
    // Asks for a frame at the moment of expiry, so the notice goes even without input.
    context.repaint_after(shown_->until - context.now());
}

} // namespace AiSelkwin::ui::toast
