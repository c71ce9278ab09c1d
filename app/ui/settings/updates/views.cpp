// The card in the About tab, and the banner.

#include "app/ui/look/widgets.h"
#include "app/ui/settings/parts.h"
#include "app/ui/settings/updates.h"
#include "core/base/result.h"
#include "core/base/text.h"
#include "core/i18n.h"

#include <algorithm>

namespace AiSelkwin::ui::settings {

namespace {

using core::i18n::tr;
using core::i18n::tr_args;
using widgets::ButtonKind;

// Wraps, and scrolls where it is higher than that.
void show_notes(gui::Ui& area, std::string const& notes, float highest) {
    // The text wraps 12 short of the full width, and never at less than 1: a width of 400 gives
    // 388, and one of 10 gives 1 instead of a negative number.
    auto const text = area.layout(notes, gui::body(13), {.width = std::max(area.rest().width() - 12, 1.f)});
    // Low text takes only its own height. With a limit of 90, text of 60 gets 60, while text of
    // 200 gets 90 and scrolls.
    gui::Rect const room = area.place({area.rest().width(), std::min(text.height(), highest)});
    area.scroll(
        "notes", room, {.content = text.height(), .name = "notes"}, [&](gui::Ui& inside, gui::Visible) {
            inside.painter().text(inside.rect().corner(), text, theme::palette_for(inside.context()).ink_2);
            // Painting alone leaves nothing that can be found by name, so the same area is also
            // declared as a label. It reacts to no input.
            inside.sense(gui::Rect::at(inside.rect().corner(), text.size()), "text", gui::Senses::Nothing,
                         {gui::Role::Label, notes});
        });
}

void show_link(gui::Ui& row, std::optional<std::string> const& link, ButtonKind kind) {
    // Without a link the condition stops before the button is drawn, so it takes no room in the
    // row.
    if (link && widgets::relief_button(row, tr("Update.See"), kind).clicked)
        row.context().ask(gui::OpenLink{*link});
}

} // namespace

void Updates::show_card(gui::Ui& card) {
    auto const& palette = theme::palette_for(card.context());
    widgets::section_title(card, tr("About.UpdatesSection"));
    gui::Ui line = row(card, "check");
    line.set_gap(12);
    // Disabled during a check, so that a second click can't start another.
    gui::Ui button = line.disabled(checking());
    if (widgets::relief_button(button, tr("About.Check"), ButtonKind::Primary, 90).clicked) check_now();

    struct Said {
        std::string text;
        gui::Colour ink;
    };
    // A running check goes before the stored answer, which is still that of the question before.
    Said const said = checking()
                          ? Said{std::string(tr("About.Checking")), palette.ink_2}
                          : core::match(
                                answer_,
                                [&](NotChecked) {
                                    return Said{"", palette.ink_2};
                                },
                                [&](UpToDate) {
                                    return Said{std::string(tr("About.UpToDate")), palette.ink_1};
                                },
                                [&](CheckFailed) {
                                    return Said{std::string(tr("About.CheckFailed")), palette.ink_2};
                                },
                                [&](Offer const& offer) {
                                    return Said{tr_args("Update.Available", {offer.version}), palette.ink_1};
                                });
    // Left out during a check, so that the old offer's link and notes vanish together with its
    // text.
    auto const* const offer = checking() ? nullptr : std::get_if<Offer>(&answer_);
    // Filled from the right: the link takes its place first, and the text is then fitted into what
    // is left.
    gui::Ui right = line.child(button.rest(), "answer", gui::Flow::Left);
    if (offer) show_link(right, offer->link, ButtonKind::Secondary);
    gui::Rect const room = right.rest();
    auto const text = line.layout(said.text, gui::strong(14), {.width = room.width(), .rows = 2});
    // Centred on the row's middle: with the middle at 20 and a text 16 high, the top is at 12.
    gui::Rect const place = gui::Rect::at({room.left, room.centre().y - text.height() / 2}, text.size());
    line.painter().text(place.corner(), text, said.ink);
    if (!said.text.empty()) line.sense(place, "said", gui::Senses::Nothing, {gui::Role::Notice, said.text});
    if (offer && offer->changelog) show_notes(card, *offer->changelog, 90);
}

float Updates::show_banner(gui::Ui const& window) {
    if (!offer_) return 0;
    auto const& palette = theme::palette_for(window.context());
    gui::Rect const all = window.rect();
    // Copied, because a press in show_banner_row() may drop the offer before the notes below it
    // are drawn.
    std::string const notes = offer_->changelog.value_or("");
    // A line break makes notes long, and so does a count above 120: a single line of 120
    // characters is still short, one of 121 is not.
    bool const long_notes = notes.contains('\n') || core::text::count_characters(notes) > 120;
    // Settled before the row is drawn, so a click on the notes button opens or closes them at the
    // next drawing.
    bool const open = notes_shown_ && long_notes;
    // Reaches down to the window's bottom, since the height is known only once the card has been
    // laid out.
    gui::Ui band =
        window.child({all.left + page_margin, all.top + page_margin, all.right - page_margin, all.bottom},
                     "update banner");
    float height = 0;
    // The background has to lie beneath the card but needs its height. So the card is drawn by the
    // first function, which sets the height, and the second one, which reads it, fills in behind.
    window.painter().under(
        [&] {
            card(band, "card", [&](gui::Ui& inside) {
                show_banner_row(row(inside, "row"), long_notes);
                if (open) show_notes(inside, notes, 140);
            });
            height = page_margin + band.used().height;
        },
        [&] {
            window.painter().fill({all.left, all.top, all.right, all.top + height}, 0, palette.bg_top);
        });
    return height;
}

void Updates::show_banner_row(gui::Ui line, bool long_notes) {
    auto const& palette = theme::palette_for(line.context());
    // A copy, since the offer itself may be dropped at the end, while the row still uses its
    // version and notes.
    Offer const offer = *offer_;
    // Spans the whole row and fills it from the right, so the link is outermost and the title gets
    // the room that remains.
    gui::Ui buttons = line.child(line.rect(), "buttons", gui::Flow::Left);
    auto const pressed = [&](std::string_view text, gui::Salt salt) {
        return widgets::relief_button(buttons, tr(text), ButtonKind::Secondary, 0, salt).clicked;
    };
    show_link(buttons, offer.link, ButtonKind::Primary);
    // Ignore and Later are only noted here, and take effect once the row is complete.
    bool const ignored = pressed("Update.Ignore", "ignore");
    bool const put_off = pressed("Update.Later", "later");
    if (long_notes && pressed(notes_shown_ ? "Update.HideNotes" : "Update.ShowNotes", "notes"))
        notes_shown_ = !notes_shown_;

    gui::Rect const room = buttons.rest();
    float const middle = room.centre().y;
    // A square of 8 with corners of 4 is a round dot. It ends 8 from the left edge, and the title
    // starts at 18, which leaves a gap of 10.
    line.painter().fill(gui::Rect::around({room.left + 4, middle}, {8, 8}), 4, palette.brand_strong);
    auto const title = line.layout(tr_args("Update.Available", {offer.version}), gui::strong(14));
    gui::Rect const place = gui::Rect::at({room.left + 18, middle - title.height() / 2}, title.size());
    line.painter().text(place.corner(), title, palette.ink_1);
    line.sense(place, "title", gui::Senses::Nothing, {gui::Role::Notice, title.text()});

    float const notes_left = place.right + 14;
    // The preview gives way to the opened notes, and needs more than 24 of width. If the room ends
    // at 600 and the title at 570, the preview would start at 584 with 16 left, and is not drawn.
    if (offer.changelog && !(long_notes && notes_shown_) && room.right - notes_left > 24) {
        auto const first = core::text::trim(core::text::split(*offer.changelog, '\n').front());
        auto const text = line.layout(first, gui::body(13), {.width = room.right - notes_left, .rows = 1});
        line.painter().text({notes_left, middle - text.height() / 2}, text, palette.ink_2);
    }

    // Ignoring is stored with the version and so outlasts this run, and record() passes it on when
    // it looks for an offer. Later is kept only in memory, but stops every further offer until the
    // program ends.
    if (ignored) store_->change([&](auto& settings) { settings.update_dismissed_version = offer.version; });
    later_ = later_ || put_off;
    // Without an offer show_banner() returns 0, so the banner is gone at the next drawing.
    if (ignored || put_off) offer_.reset();
}

} // namespace AiSelkwin::ui::settings
