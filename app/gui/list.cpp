/*
 * Shows rows of equal height, running little more than those in view, and turns clicks and keys
 * into selections. A run first brings the remembered place and anchor within the rows, then takes
 * clicks on the rows of the last frame, then keys, and draws last, so that the frame already shows
 * the result. The selection itself is not kept here: changes go out in the outcome, and the caller
 * says through each ListRow what is selected.
 */
#include "app/gui/list.h"

#include "app/gui/context_state.h"

#include <algorithm>
#include <cmath>

namespace AiSelkwin::gui {

namespace {

constexpr std::string_view row_salt = "row";

// Place and anchor are row numbers, not Ids: when a row is inserted above, they stay on the same
// number.
struct ListMemory {
    std::size_t place = 0;
    std::size_t anchor = 0;                       // a selection with Shift reaches from here to the place
    std::vector<std::pair<Id, std::size_t>> rows; // as the user saw them
};

class ListRun {
public:
    ListRun(Ui const& ui, Rect rect, Salt salt, ListOptions const& options, ListMemory& memory)
        : ui_(ui), rect_(rect), salt_(salt), options_(options), memory_(memory) {}

    ListOutcome run(FunctionRef<ListRow(std::size_t)> row,
                    FunctionRef<void(Ui&, Response const&, std::size_t)> show) {
        bool const with_focus = options_.keys == ListKeys::WithFocus;
        outcome_.response =
            ui_.sense(rect_, salt_, with_focus ? Senses::Focus | Senses::Arrows : Senses::Nothing,
                      {Role::List, options_.name});
        has_keys_ = options_.keys == ListKeys::Always || outcome_.response.focused;
        memory_.place = last_row(memory_.place);
        memory_.anchor = last_row(memory_.anchor);
        // A place from the caller wins whenever it differs from the remembered one. So the caller
        // has to take over outcome.place, or the next frame undoes what the keys did.
        if (options_.place && last_row(*options_.place) != memory_.place)
            go_to(memory_.anchor = last_row(*options_.place));
        if (options_.reveal) reveal_ = last_row(*options_.reveal);
        // In an empty list the place is 0, which is no row, so neither clicks nor keys may be
        // read.
        if (ui_.enabled() && options_.rows > 0) {
            take_clicks(row);
            if (has_keys_) take_keys();
        }
        show_rows(row, show);
        outcome_.place = memory_.place;
        return std::move(outcome_);
    }

private:
    std::size_t last_row(std::size_t row) const {
        // With 5 rows, 9 becomes 4. With none the result is 0, as the max keeps the unsigned
        // subtraction from wrapping.
        return std::min(row, std::max<std::size_t>(options_.rows, 1) - 1);
    }
    // Clicks set the place without this, so that the list does not scroll under the pointer.
    void go_to(std::size_t row) {
        memory_.place = row;
        reveal_ = row;
    }
    void select(std::size_t first, std::size_t last, RowsSelected::How how) {
        outcome_.selected.push_back({std::min(first, last), std::max(first, last), how});
    }
    void select_to(std::size_t row, Modifiers modifiers) {
        // Shift leaves the anchor alone, so ranges turn around it: from anchor 4, Shift to row 7
        // selects 4 to 7, and then Shift to row 2 selects 2 to 4.
        if (options_.several && modifiers.shift)
            return select(memory_.anchor, row, modifiers.ctrl ? RowsSelected::Added : RowsSelected::Alone);
        memory_.anchor = row;
        select(row, row, options_.several && modifiers.ctrl ? RowsSelected::Turned : RowsSelected::Alone);
    }

    // What the user clicked is a row of the last frame, also when this frame's wheel takes it out of view.
    void take_clicks(FunctionRef<ListRow(std::size_t)> row) {
        Context::State& state = ui_.context().state();
        for (auto const& [id, index] : memory_.rows) {
            auto const found = state.hits.find(id);
            // The rows may have been sorted or removed since the user saw them. Unless the same
            // row still stands at that number, the click is dropped rather than given to another
            // row.
            if (found == state.hits.end() || index >= options_.rows || id_of(row(index)) != id) continue;
            Hit const& hit = found->second;
            // A secondary click moves the place but leaves the selection and the anchor as they
            // are.
            if (hit.clicked || hit.secondary_clicked) memory_.place = index;
            if (!hit.clicked) continue;
            select_to(index, hit.modifiers);
            outcome_.clicked = index;
            if (hit.double_clicked && hit.modifiers == Modifiers{}) outcome_.opened = index;
        }
    }

    void take_keys() {
        ui_.take<KeyPressed>([this](KeyPressed const& key) {
            // False leaves the key to others. Presses are handled one by one, each starting from
            // the place that the one before it reached.
            if (key.modifiers.alt) return false;
            if (auto const row = led_to(key.key)) {
                go_to(*row);
                // Ctrl moves without selecting.
                if (!options_.several || !key.modifiers.ctrl || key.modifiers.shift)
                    select_to(*row, key.modifiers);
                return true;
            }
            if (key.key == Key::Enter && !key.repeated) {
                outcome_.opened = memory_.place;
                return true;
            }
            if (!options_.several || !key.modifiers.ctrl) return false;
            // Going through select_to turns the row at the place, or, with Shift as well, adds the
            // range from the anchor.
            if (key.key == Key::Space) select_to(memory_.place, key.modifiers);
            if (key.key == Key::A) select(0, options_.rows - 1, RowsSelected::Alone);
            return key.key == Key::Space || key.key == Key::A;
        });
    }

    std::optional<std::size_t> led_to(Key key) const {
        // One row less than fit, so that a row of the old page stays in view: a height of 300 with
        // a pitch of 24 gives 12 - 1 = 11. At least 1, or a low list would not move.
        auto const page =
            static_cast<std::size_t>(std::max(1.f, std::floor(rect_.height() / options_.pitch) - 1));
        std::size_t const place = memory_.place;
        switch (key) {
        case Key::Up:
            // Row numbers are unsigned, so the step is cut to what is left above: from row 0 it is
            // 0.
            return place - std::min<std::size_t>(place, 1);
        case Key::Down:
            return last_row(place + 1);
        case Key::PageUp:
            return place - std::min(place, page);
        case Key::PageDown:
            return last_row(place + page);
        case Key::Home:
            return 0;
        case Key::End:
            return last_row(options_.rows);
        default:
            return std::nullopt;
        }
    }

    void show_rows(FunctionRef<ListRow(std::size_t)> row,
                   FunctionRef<void(Ui&, Response const&, std::size_t)> show) {
        memory_.rows.clear();
        ScrollOptions scroll{.content = static_cast<float>(options_.rows) * options_.pitch};
        if (reveal_) scroll_to(*reveal_, scroll);
        ui_.scroll(salt_, rect_, scroll, [&](Ui& content, Visible visible) {
            auto const row_at = [&](float y) {
                return static_cast<std::size_t>(std::max(0.f, y) / options_.pitch);
            };
            // Counts one spare row below the edge. With a pitch of 20 and 30 to 130 visible, the
            // count is 8 - 1 = 7, which gives rows 1 to 7. If there are only 7 rows, the end is 7
            // and the first moves back to 0.
            std::size_t const count =
                row_at(visible.bottom + options_.pitch - 0.01f) + 1 - row_at(visible.top);
            outcome_.end = std::min(options_.rows, row_at(visible.top) + count);
            outcome_.first = outcome_.end - std::min(outcome_.end, count);
            Ui const rows = content.part_of(outcome_.response);
            auto const show_at = [&](std::size_t i) { show_row(rows, i, row(i), show); };
            auto const& typed = options_.typed;
            // This row is run even out of view, so that its controls are made in each frame and
            // the focus can find them again. It comes before or after the others to keep the order
            // of the rows, and must be a row of the list.
            if (typed && *typed < outcome_.first) show_at(*typed);
            for (std::size_t i = outcome_.first; i < outcome_.end; i++)
                show_at(i);
            if (typed && *typed >= outcome_.end) show_at(*typed);
        });
    }

    // Smoothly, except when the list was not shown before.
    void scroll_to(std::size_t row, ScrollOptions& scroll) const {
        // These are the scroll positions that put the row at the upper and at the lower edge;
        // between them it is in full view. With a pitch of 20 and a height of 100, row 10 gives
        // 200 and 120: a target of 250 moves by -50, one of 50 by 70, and one of 150 not at all. A
        // new list jumps to 160, with the row in the middle. Measuring from the target, not from
        // where a running movement is, lets quick presses add up.
        float const top = static_cast<float>(row) * options_.pitch;
        float const below = top + options_.pitch - rect_.height();
        if (!ui_.context().last().find(outcome_.response.id))
            scroll.jump_to = (top + below) / 2;
        else if (float const target = ui_.context().state().scrolls[ui_.id(salt_)].target; top < target)
            scroll.scroll_by = top - target;
        else
            scroll.scroll_by = std::max(0.f, below - target);
    }

    void show_row(Ui const& rows, std::size_t index, ListRow const& row,
                  FunctionRef<void(Ui&, Response const&, std::size_t)> show) {
        Rect const place =
            Rect::at({rows.rect().left, rows.rect().top + static_cast<float>(index) * options_.pitch},
                     {rows.rect().width(), options_.pitch});
        Ui area = rows.child(place, row.salt);
        Response response =
            area.sense(place, row_salt, Senses::Clicks, {options_.role, row.name, {}, row.selected});
        memory_.rows.emplace_back(response.id, index);
        // The row senses no focus of its own: it counts as focused when the list has the keys and
        // this is its place. The record is changed before show runs, because back() is this row
        // only until show adds controls.
        response.focused = has_keys_ && index == memory_.place;
        // Under a search field the row is heard, though the field has the keys.
        ui_.context().state().record.controls.back().focused =
            response.focused ||
            (options_.keys == ListKeys::Never && index == memory_.place && ui_.context().typing());
        show(area, response, index);
    }
    // Must build the same Id that sensing gives the row in show_row, or take_clicks would
    // recognise no row.
    Id id_of(ListRow const& row) const { return Salt(row_salt).in(row.salt.in(ui_.id(salt_))); }

    Ui const& ui_;
    Rect rect_;
    Salt salt_;
    ListOptions const& options_;
    ListMemory& memory_;
    ListOutcome outcome_;
    bool has_keys_ = false;
    std::optional<std::size_t> reveal_;
};

} // namespace

ListOutcome list(Ui const& ui, Rect rect, Salt salt, ListOptions const& options,
                 FunctionRef<ListRow(std::size_t)> row,
                 FunctionRef<void(Ui&, Response const&, std::size_t)> show) {
    // The memory hangs on the list's Id, so two lists in one Ui need different salts. The run
    // itself lives for this call only.
    return ListRun(ui, rect, salt, options, ui.context().memory<ListMemory>(ui.id(salt))).run(row, show);
}

} // namespace AiSelkwin::gui
