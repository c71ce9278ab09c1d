/*
 * Lays out one message of the chat as a bubble, and shows it with its blocks, its marks for the
 * search and its copy button. lay_out comes first and splits the text into items, each with its
 * own layout and its byte range in the message. find_words turns a match into marks in one of
 * these items, and open_words opens the block that holds it. show then works from the stored
 * sizes, so whatever changes an item's height has to call measure. A new layout drops the marks,
 * which then have to be found again.
 */
#include "app/ui/chat/message.h"

#include "app/session/search.h"
#include "app/ui/chat/fences.h"
#include "app/ui/look/theme.h"
#include "app/ui/look/widgets.h"
#include "core/base/json.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>
#include <fmt/ranges.h>
#include <nlohmann/json.hpp>
#include <string_view>
#include <utility>

namespace AiSelkwin::ui::chat {

namespace {

namespace core = aiselkwin_core;
using core::i18n::tr;
using gui::Colour;
using gui::Point;
using gui::Rect;
using session::RowKind;
using theme::ThemePalette;

constexpr gui::TextStyle plain_text = gui::body(14);
constexpr gui::TextStyle block_text = gui::body(13);
constexpr gui::TextStyle block_title = gui::strong(13);

constexpr float across = 12, down = 8; // margins of the bubble
constexpr float gap = 6;               // between its items
constexpr float title_height = 24;
constexpr float block_margin = 8;
constexpr float copy_side = 22;
// The button's 22 and a gap of 4 above it.
constexpr float room_for_copy = 26;

struct Look {
    // A transparent fill or border is not painted at all.
    Colour fill, border, ink;
};

Look look_of(RowKind kind, ThemePalette const& palette) {
    switch (kind) {
    case RowKind::User:
        return {palette.brand_strong, gui::transparent, palette.on_brand};
    case RowKind::Answer:
        return {palette.panel_raised, palette.line, palette.ink_1};
    case RowKind::Note:
        return {gui::transparent, gui::transparent, palette.ink_3};
    case RowKind::Error:
        return {palette.danger_soft, palette.danger, palette.ink_1};
    case RowKind::ActionNote:
        return {palette.well, palette.line, palette.ink_2};
    case RowKind::ActionFailed:
        return {palette.well, palette.danger, palette.ink_2};
    }
    return {};
}

std::string_view without_outer_line_feeds(std::string_view text) {
    auto const first = text.find_first_not_of("\r\n");
    // The empty literal does not point into the message. split therefore skips such a text before
    // it reckons offsets from the pointer.
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of("\r\n") + 1 - first);
}

// Empty for every block that is no action. While one streams, its end is missing.
std::string action_in(std::string_view block) {
    auto const trimmed = core::text::trim(block);
    // Spares the parser every block that cannot be an object, and one that is still streaming in
    // most of its states.
    if (!trimmed.starts_with('{') || !trimmed.ends_with('}')) return {};
    auto const read = core::json::parse(trimmed, core::json::DuplicateKeys::LastWins);
    return read ? core::json::as_text(core::json::member(*read, "action")).value_or("") : "";
}

void paint_triangle(gui::Painter const& painter, Point middle, bool open, Colour colour) {
    if (open)
        painter.polygon({middle + Point{-4, -2.4f}, middle + Point{4, -2.4f}, middle + Point{0, 2.8f}},
                        colour);
    else
        painter.polygon({middle + Point{-2.4f, -4}, middle + Point{2.8f, 0}, middle + Point{-2.4f, 4}},
                        colour);
}

void paint_sheets(gui::Painter const& painter, Point middle, Colour colour) {
    constexpr float line = 1.4f;
    painter.stroke({middle.x - 3, middle.y - 3, middle.x + 5, middle.y + 6.5f}, 2, line, colour);
    painter.line({middle + Point{-5.5f, 3}, middle + Point{-5.5f, -5.5f}, middle + Point{2.5f, -5.5f},
                  middle + Point{2.5f, -3}},
                 line, colour);
}

void paint_tick(gui::Painter const& painter, Point middle, Colour colour) {
    painter.line({middle + Point{-4.5f, 0.5f}, middle + Point{-1.5f, 3.5f}, middle + Point{5, -3.5f}}, 1.8f,
                 colour);
}

} // namespace

float Message::Item::height() const {
    // A closed block is as high as its title, though its text is laid out already.
    if (!is_block) return text.size().height;
    return open ? title_height + text.size().height + block_margin : title_height;
}

void Message::lay_out(gui::Context& context, session::ChatRow const& row, float room) {
    // Before the early return, as this can change while the text stays the same.
    just_said_ = row.just_said;
    if (room == room_ && row.text == text_ && row.kind == kind_) return;
    room_ = room;
    text_ = row.text;
    kind_ = row.kind;
    // A bubble takes at most 85 % of the room: of 600 that is 510, less both margins 486 for the
    // items. In a very narrow room the items still get 40.
    split(context, std::max(0.85f * room - 2 * across, 40.f));
}

void Message::split(gui::Context& context, float width) {
    std::size_t count = 0;
    width_ = height_ = 0;
    // The marks belong to the old layouts, and their index to the old items.
    words_.reset();
    for (Segment const& segment : split_fences(text_)) {
        auto const shown = segment.is_block ? segment.text : without_outer_line_feeds(segment.text);
        if (!segment.is_block && core::text::trim(shown).empty()) continue;
        // Items are used again by their position. A block that the user opened stays open while
        // the text grows or the width changes.
        if (count == items_.size()) items_.emplace_back();
        Item& item = items_[count++];
        item.is_block = segment.is_block;
        // Offsets and not views, in bytes of the whole message, as the search gives its matches.
        item.start = static_cast<std::size_t>(shown.data() - text_.data());
        item.end = item.start + shown.size();
        if (segment.is_block) {
            // Parsed only when the block has changed, not for a new width.
            if (item.source != shown) item.action = action_in(shown);
            item.source = shown;
            item.text.lay_out(context, shown, block_text, width - 2 * block_margin);
        } else {
            item.text.lay_out(context, shown, plain_text, width);
        }
        // A block takes the full width, so the bubble does not change its width when one opens.
        // Plain text takes only what its longest line needs.
        width_ = std::max(width_, segment.is_block ? width : item.text.size().width);
    }
    items_.resize(count);
    measure();
}

void Message::measure() {
    height_ = 0;
    if (items_.empty()) return;
    // A text of 40 and a closed block of 24 make 16 + 6 + 64 = 86, and 112 in an answer, with the
    // room for the copy button.
    height_ = 2 * down + gap * static_cast<float>(items_.size() - 1);
    for (Item const& item : items_)
        height_ += item.height();
    if (kind_ != RowKind::Answer) return;
    width_ = std::max(width_, copy_side);
    height_ += room_for_copy;
}

void Message::find_words(gui::Context& context, std::string_view words) {
    // The marks stay until other words are sought or split drops them. Without items there is
    // nothing to mark, and the step back from the end below would have nowhere to go.
    if (items_.empty() || (words_ && words_->text == words)) return;
    auto const [from, to] = session::first_match(text_, words);
    // The first item that ends no earlier than the match does.
    auto item = std::ranges::find_if(items_, [to](Item const& i) { return to <= i.end; });
    if (item == items_.end()) --item; // in the last block's fence
    auto const in_item = [&](std::size_t byte) {
        // A match may begin or end outside the item, in a fence. For an item from 10 to 50, a
        // match from 4 to 16 is marked from 0 to 6.
        return std::clamp(byte, item->start, item->end) - item->start;
    };
    words_ = Words{.text = std::string(words),
                   .item = static_cast<std::size_t>(item - items_.begin()),
                   .marks = item->text.marks(context, in_item(from), in_item(to))};
}

void Message::open_words() {
    if (!words_) return;
    // Has no effect on plain text, whose height does not depend on it.
    items_[words_->item].open = true;
    measure();
}

// Blocks are heard as they are seen: by their titles, and whole once they are open.
std::string Message::text_beside_blocks() const {
    std::vector<std::string_view> parts;
    for (Item const& item : items_)
        if (!item.is_block)
            parts.push_back(std::string_view(text_).substr(item.start, item.end - item.start));
    return fmt::to_string(fmt::join(parts, "\n"));
}

// Who does not see an answer hears it once it is complete, and not again whenever the page comes back.
void Message::tell(gui::Ui const& row, Rect bubble) {
    bool const tells =
        just_said_ && (!std::exchange(told_, true) || row.context().last().find(row.id("said")));
    auto const role = tells || kind_ == RowKind::Error ? gui::Role::Notice : gui::Role::Label;
    if (auto text = text_beside_blocks(); !text.empty())
        row.sense(bubble, tells ? "said" : "text", gui::Senses::Nothing,
                  {.role = role, .name = std::move(text)});
}

// Needs words_, which show has checked. Gives the place of the first mark, or a dot at the text's
// corner where there is none.
Rect Message::mark_words(gui::Ui const& row, Point text) const {
    // The ground of one's own messages is as blue as the ring.
    bool const on_brand = kind_ == RowKind::User && !items_[words_->item].is_block;
    Colour const colour = on_brand ? gui::black : theme::palette_for(row.context()).focus_ring;
    for (Rect const& mark : words_->marks)
        row.painter().fill(mark.moved(text).grown(1), 3, colour * 0.3f);
    return words_->marks.empty() ? Rect::at(text, {1, 1}) : words_->marks.front().moved(text);
}

std::optional<Rect> Message::show(gui::Ui const& row, bool is_found) {
    ThemePalette const& palette = theme::palette_for(row.context());
    Look const look = look_of(kind_, palette);
    Rect bubble = Rect::at(row.rect().corner(), {width_ + 2 * across, height_});
    if (kind_ == RowKind::User) bubble = bubble.moved({row.rect().width() - bubble.width(), 0});
    gui::Painter const& painter = row.painter();
    tell(row, bubble);
    // Only the painting depends on this. Blocks, text and the copy button are sensed out of view
    // too, and the place of the found words is still given, so the caller can learn where they
    // are.
    bool const visible = painter.shows(bubble);
    if (visible) {
        if (look.fill.alpha > 0) painter.fill(bubble, 12, look.fill);
        if (look.border.alpha > 0) painter.stroke(bubble, 12, 1, look.border);
    }
    std::optional<Rect> words;
    Point next = bubble.corner() + Point{across, down};
    for (std::size_t i = 0; i < items_.size(); i++) {
        Item& item = items_[i];
        Rect const place = Rect::at(next, {width_, item.height()});
        next.y = place.bottom + gap;
        // Read before show_block, where a click may turn it over: the text has to match the place
        // that was reckoned above. The new height counts from the next frame.
        bool const shows_text = !item.is_block || item.open;
        if (item.is_block) show_block(row, place, item, i);
        if (!shows_text) continue;
        Point const text = place.corner() + (item.is_block ? Point{block_margin, title_height} : Point{});
        if (is_found && words_ && words_->item == i) words = mark_words(row, text); // under the letters
        if (visible) item.text.paint(painter, text, item.is_block ? palette.ink_1 : look.ink);
    }
    if (kind_ == RowKind::Answer)
        show_copy_button(row, Rect::at({bubble.right - across - copy_side, bubble.bottom - down - copy_side},
                                       {copy_side, copy_side}));
    if (is_found) // one's own messages are as blue as the frame of the others
        painter.stroke(bubble, 12, 2, kind_ == RowKind::User ? palette.ink_1 : palette.brand_strong);
    return words;
}

void Message::show_block(gui::Ui const& row, Rect place, Item& item, std::size_t index) {
    ThemePalette const& palette = theme::palette_for(row.context());
    std::string const title = item.action.empty() ? std::string(tr("Chat.CodeBlock"))
                                                  : core::i18n::tr_args("Chat.ActionBlock", {item.action});
    Rect const head = Rect::at(place.corner(), {place.width(), title_height});
    // Only the title is a button, so a click on the open text does not close the block.
    auto const response = row.sense(head, {"block", index}, gui::Senses::Button,
                                    {.role = gui::Role::Button, .name = title, .on = item.open});
    if (item.open)
        row.sense({place.left, head.bottom, place.right, place.bottom}, {"block text", index},
                  gui::Senses::Nothing, {.role = gui::Role::Label, .name = item.source});
    if (row.painter().shows(place)) {
        gui::Painter const& painter = row.painter();
        painter.fill(place, 8, palette.well);
        painter.stroke(place, 8, 1, palette.line);
        paint_triangle(painter, {head.left + 12, head.centre().y}, item.open, palette.ink_2);
        // 22 on the left for the triangle and 8 on the right.
        auto const label = row.layout(title, block_title, {.width = head.width() - 30, .rows = 1});
        painter.text({head.left + 22, head.centre().y - label.height() / 2}, label, palette.ink_2);
        if (response.focused) widgets::paint_focus_ring(row, place, 8);
    }
    if (!response.clicked) return;
    item.open = !item.open;
    measure();
    row.context().repaint();
}

void Message::show_copy_button(gui::Ui const& row, Rect place) {
    constexpr gui::Seconds said{1.4};
    gui::Context& context = row.context();
    bool const copied = context.now() < copied_until_;
    // Nothing else may cause a frame when the time is over, and the tick would stay.
    if (copied) context.repaint_after(copied_until_ - context.now());
    std::string_view const name = tr(copied ? "Chat.Copied" : "Chat.Copy");
    auto const response =
        row.sense(place, "copy", gui::Senses::Button, {.role = gui::Role::Button, .name = std::string(name)});
    if (response.clicked) {
        // The whole message as it was written, with its fences and closed blocks.
        context.copy(text_);
        // 1.4 seconds are a fraction, which the clock's own duration may not take without a cast.
        copied_until_ = context.now() + std::chrono::duration_cast<gui::Instant::duration>(said);
        context.repaint();
    }
    // Only after the sensing, so that the button exists out of view as well.
    if (!row.painter().shows(place)) return;
    ThemePalette const& palette = theme::palette_for(context);
    auto const motion = widgets::control_motion(row, response);
    // At rest the button is its glyph alone.
    if (motion.hover > 0 || motion.press > 0 || response.focused)
        widgets::paint_relief(row.painter(), palette, place, 6, widgets::domed(palette, motion.hover), {},
                              motion);
    if (copied)
        paint_tick(row.painter(), place.centre(), palette.success);
    else
        paint_sheets(row.painter(), place.centre(), row.enabled() ? palette.ink_2 : palette.ink_3);
    if (response.focused) widgets::paint_focus_ring(row, place, 6);
    if (response.hovered) context.set_cursor(gui::Cursor::Hand);
    row.tooltip(response, name);
}

} // namespace AiSelkwin::ui::chat
