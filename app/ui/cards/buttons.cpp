/*
 * Decides which buttons a card offers, lays them out, and carries out the one that was clicked.
 * Offer reads the card's phase and kind and builds a list of deeds; show_buttons draws that list
 * and hands back the clicked deed without acting on it. The caller passes this deed to carry_out
 * after drawing, which calls the session's cards, pushes a wish, or changes the composer or
 * clipboard itself. Many dereferences in carry_out rest on what Offer allowed, so a change to one
 * of them has to be checked against the other.
 */
#include "app/ui/cards/buttons.h"

#include "app/ui/look/widgets.h"
#include "app/ui/look/wrapped_rows.h"
#include "core/base/extensions.h"
#include "core/ffmpeg/gate/file_names.h"
#include "core/ffmpeg/reading.h"
#include "core/i18n.h"

#include <string_view>
#include <utility>
#include <vector>

namespace AiSelkwin::ui::cards {

namespace {

namespace core = aiselkwin_core;
namespace phase = session::card_phase;
using core::i18n::tr;
using session::ActionCard;
using widgets::ButtonKind;

// The key does double work: Offer only names the text, and show_buttons translates it when the row
// is measured and drawn.
struct CardButton {
    Deed deed;
    std::string_view key; // of its text
    ButtonKind kind = ButtonKind::Secondary;
    bool enabled = true;
};

// In the order in which people need them: what a card is for comes first.
class Offer {
public:
    // The order of these calls is the order on screen. show_buttons relies on it too, since
    // outside the Done phase the first button's row is what must stay in sight.
    explicit Offer(ActionCard const& card)
        : card_(card), command_(card.as<session::card_kind::FfmpegCommand>()) {
        if (auto const* const done = card.in<phase::Done>()) add_results(*done);
        add_start();
        if (card.in<phase::ModelMissing>())
            add(Deed::FetchModel, "Transcribe.DownloadModel", ButtonKind::Primary);
        if (card.in<phase::NobodyListens>())
            add(Deed::ChooseListener, "Chat.OpenProviderSettings", ButtonKind::Primary);
        if (command_) add_uses();
        if (card.can_be_cancelled()) add(Deed::Cancel, "Card.Cancel");
        if (command_ && can_be_kept()) add(Deed::SavePreset, "Card.SavePreset");
    }
    std::vector<CardButton> buttons;

private:
    void add(Deed deed, std::string_view key, ButtonKind kind = ButtonKind::Secondary, bool enabled = true) {
        buttons.push_back({deed, key, kind, enabled});
    }

    // A result whose presence is not yet known counts as absent, so its buttons stand there
    // disabled and nothing shifts once the answer comes. Reencode does not depend on the file: it
    // waits while the work on its name is under way.
    void add_results(phase::Done const& done) {
        bool const is_there = done.is_there.value_or(false);
        auto const result = [&](Deed deed, std::string_view key) {
            add(deed, key, ButtonKind::Secondary, is_there);
        };
        if (core::media::extensions::kind_of_extension(done.output) == core::media::MediaKind::Video) {
            result(Deed::Read, "Card.Read");
            result(Deed::Compare, "Card.Compare");
        }
        result(Deed::Open, "Card.Open");
        result(Deed::ShowInFolder, "Card.ShowInFolder");
        if (card_.offers_reencode())
            add(Deed::Reencode, "Card.Reencode", ButtonKind::Primary, !done.name.under_way());
    }

    void add_start() {
        // One line that would run is enough for the button. A batch in which none would, such as
        // an empty one, gets no Run at all.
        if (auto const* const batch = card_.in<phase::Batch>()) {
            bool any = false;
            for (std::size_t line = 0; line < batch->lines.size(); ++line)
                any = any || batch->runs(line);
            if (any) add(Deed::Run, "Card.Run", ButtonKind::Primary);
        }
        auto const* const ready = card_.in<phase::Ready>();
        if (!ready) return;
        // An open question replaces Run altogether, so the work cannot start past it. Little room
        // has its own wording; any other question is worded as a replacement.
        if (ready->question)
            return add(Deed::Confirm,
                       ready->question == phase::Question::LittleRoom ? "Card.ConfirmRunAnyway"
                                                                      : "Card.Replace",
                       ButtonKind::Primary);
        // Only FFmpeg commands are checked for room, so other kinds count as fitting. A lack of
        // room here changes the wording but does not hold the work back.
        bool const fits = !command_ || !command_->checked->lack_of_room();
        add(Deed::Run, fits ? "Card.Run" : "Card.RunAnyway", ButtonKind::Primary);
    }

    // Of the command, as it stands.
    void add_uses() {
        auto const* const ready = card_.in<phase::Ready>();
        auto const* const refused = card_.in<phase::Refused>();
        // A preview under way hides its own button, so a second one cannot be asked for meanwhile.
        // A film of zero length offers no preview either.
        if (ready && !ready->preview.under_way() && !card_.film->media.duration.is_zero() &&
            makes_what_plays())
            add(Deed::Preview, "Card.Preview");
        if (ready || refused || card_.in<phase::Failed>() || card_.in<phase::Dismissed>())
            add(Deed::Edit, "Card.Edit");
        add(Deed::Copy, "Card.Copy");
        // A refused command can be saved elsewhere only if the refusal was about its folders;
        // another folder would not help with other reasons.
        if (ready || (refused && refused->outside_folders)) add(Deed::SaveElsewhere, "Card.SaveElsewhere");
    }

    // Five seconds of a still picture would be gone at once.
    [[nodiscard]] bool makes_what_plays() const {
        return !core::ffmpeg::gate::is_image_extension(command_->checked->command.output.native());
    }

    // A command with an open question cannot be kept as a preset until it is answered, while one
    // that has run to its end can.
    [[nodiscard]] bool can_be_kept() const {
        auto const* const ready = card_.in<phase::Ready>();
        return (ready && !ready->question) || card_.in<phase::Done>();
    }

    ActionCard const& card_;
    session::card_kind::FfmpegCommand const* command_;
};

// A question takes the place of the button that raised it, and its keyboard.
gui::Salt salt_of(Deed deed) {
    return std::to_underlying(deed == Deed::Confirm ? Deed::Run : deed);
}

} // namespace

// Widths are measured first because the wrapping, and with it the height of the block, follows
// from them. The block is taken from the layout in one piece, and the rows' items, which are
// relative to its origin, are then moved to its corner. Callers index the result by label, so the
// order must stay the same.
std::vector<gui::Ui> place_buttons(gui::Ui& ui, std::vector<std::string_view> const& labels) {
    constexpr float height = 34, gap = 8;
    std::vector<float> widths;
    for (auto const label : labels)
        widths.push_back(widgets::button_width(ui.context(), label));
    auto const rows = chat_view::wrap_rows(ui.rest().width(), height, gap, gap, widths);
    gui::Rect const block = ui.place({ui.rest().width(), rows.height});
    std::vector<gui::Ui> places;
    for (gui::Rect const& item : rows.items)
        places.push_back(ui.child(item.moved(block.corner()), "buttons"));
    return places;
}

ButtonRow show_buttons(gui::Ui& ui, ActionCard const& card) {
    auto const buttons = Offer(card).buttons;
    std::vector<std::string_view> labels;
    for (auto const& button : buttons)
        labels.push_back(tr(button.key));
    auto const places = place_buttons(ui, labels);
    ButtonRow row{.end = ui.rest().top};
    // In the Done phase the last button's bottom edge counts, so that wrapped rows are seen too;
    // otherwise the first row will do. Without buttons the end stays at the top of the remaining
    // space.
    if (!places.empty()) row.end = (card.in<phase::Done>() ? places.back() : places.front()).rect().bottom;
    for (std::size_t i = 0; i < buttons.size(); ++i) {
        CardButton const& button = buttons[i];
        gui::Ui place = places[i].disabled(!button.enabled);
        auto const response = widgets::relief_button(place, labels[i], button.kind, 0, salt_of(button.deed));
        // The tooltip explains a missing file, which is why Reencode is left out: it is disabled
        // for another reason.
        if (!button.enabled && button.deed != Deed::Reencode) ui.tooltip(response, tr("Card.FileMissing"));
        // The first half may have been for "Run" where "Cancel" stands now, or for what lay over the card.
        if (response.clicked && !response.second_half) row.clicked = button.deed;
        // These three deeds set work going, and the card's view passes the button's id on to its
        // caller.
        if (button.deed == Deed::Run || button.deed == Deed::Confirm || button.deed == Deed::FetchModel)
            row.starts = response.id;
    }
    return row;
}

void carry_out(Deed deed, ActionCard const& card, gui::Context& context, session::ChatView& chat,
               session::Wishes& wishes) {
    auto& cards = chat.cards();
    auto const* const command = card.as<session::card_kind::FfmpegCommand>();
    auto const id = card.id;
    // Who watches something in the player pauses it with Space. The comparison takes a button's keyboard over.
    if (deed == Deed::Read || deed == Deed::Preview || (deed == Deed::Compare && context.typing()))
        context.focus({});
    // Each deed has its case and there is no default, so a compiler can warn when a new deed is
    // forgotten here. The deeds that dereference result_file() are offered in the Done phase only,
    // and enabled only once the file is known to be there.
    switch (deed) {
    case Deed::Read:
        return wishes.push(session::wish::OpenVideo{.video = *card.result_file()});
    case Deed::Compare:
        return wishes.push(session::wish::Compare{
            .result = *card.result_file(),
            .source = card.film,
            .offset = command ? core::ffmpeg::reading::source_offset(command->checked->command)
                              : core::Duration()});
    case Deed::Open:
        return wishes.push(session::wish::OpenFile{*card.result_file()});
    case Deed::ShowInFolder:
        return wishes.push(session::wish::ShowInFolder{*card.result_file()});
    case Deed::Reencode:
        return cards.reencode(id);
    case Deed::Run:
        return cards.run(id);
    case Deed::Confirm:
        return cards.confirm(id);
    case Deed::FetchModel:
        return cards.fetch_model(id);
    case Deed::ChooseListener:
        return wishes.push(session::wish::ChooseListener{});
    case Deed::Preview:
        return cards.preview(id);
    case Deed::Edit:
        // Takes the place of whatever the composer holds. A checked command comes back as it was
        // written; without a check the card's own line is used.
        chat.composer.text = command && command->checked ? command->written : card.command_line;
        return;
    case Deed::Copy:
        return (void)context.copy(card.shell_command());
    case Deed::SaveElsewhere:
        return wishes.push(session::wish::PickOutputFolder{id});
    case Deed::Cancel:
        return cards.cancel(id);
    // Nothing to do here: show_card has already opened the name field by the time this is called.
    case Deed::SavePreset:
        return;
    }
}

} // namespace AiSelkwin::ui::cards
