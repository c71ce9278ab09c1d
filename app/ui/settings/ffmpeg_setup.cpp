/*
 * Lays out and draws the panel that is shown while ffmpeg is missing. Each part is first measured
 * and added to CentredRows with a function that draws it; only when all heights are known does
 * show_in() place the block and call those functions. The download's state decides which rows
 * there are, and clicks go to the Ffmpeg object or, for choosing a folder, into the wishes.
 */
#include "app/ui/settings/ffmpeg_setup.h"

#include "app/ui/look/progress_bar.h"
#include "app/ui/look/widgets.h"
#include "app/ui/settings/parts.h"
#include "core/i18n.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;
using gui::Rect;

namespace {

constexpr float gap = 14, button_height = 34;

// The rows that there are, in the middle of the area.
class CentredRows {
public:
    using Show = std::function<void(Rect)>;
    void add(gui::Size size, Show show, float below = gap) {
        rows_.push_back({size, below, std::move(show)});
    }
    void show_in(Rect area) const {
        // Begins with minus the last row's gap, which has nothing below it. Rows of 20 and 34 with
        // a gap of 14 give -14 + 34 + 48 = 68. At least one row must have been added, since back()
        // needs one.
        float height = -rows_.back().below;
        for (auto const& row : rows_)
            height += row.size.height + row.below;
        // With the centre at 100 and a height of 68 the first row starts at 66 and the second at
        // 66 + 20 + 14 = 100.
        float top = area.centre().y - height / 2;
        for (auto const& row : rows_) {
            row.show(Rect::at({area.centre().x - row.size.width / 2, top}, row.size));
            top += row.size.height + row.below;
        }
    }

private:
    struct Row {
        gui::Size size;
        float below;
        Show show;
    };
    std::vector<Row> rows_;
};

} // namespace

void show_ffmpeg_setup(gui::Ui& ui, session::Ffmpeg& ffmpeg, session::Wishes& wishes) {
    auto const& palette = theme::palette_for(ui.context());
    // Leaves 16 on either side, but never wraps narrower than 80: an area 100 wide gives 80, not
    // 68.
    gui::Wrap const wrap{.width = std::max(ui.rect().width() - 32, 80.f), .centred = true};
    CentredRows rows;
    auto const add_text = [&](std::string_view text, float size, gui::Colour colour, float below = gap) {
        auto const layout = ui.layout(text, gui::body(size), wrap);
        // Layout and colour are captured by value, because they are gone when the row is drawn at
        // the end.
        rows.add(
            layout.size(),
            [&ui, layout, colour](Rect row) { ui.painter().text(row.corner(), layout, colour); }, below);
    };
    add_text(i18n::tr("FfmpegSetup.Missing"), 15, palette.ink_2);

    auto const downloaded = ffmpeg.downloaded();
    bool const busy = downloaded.has_value(), offered = busy || ffmpeg.can_download();
    if (busy) {
        // The progress is a fraction: 0.256 is shown as 26.
        auto const percent = std::to_string(std::lround(100 * *downloaded));
        add_text(i18n::tr_args("FfmpegSetup.Downloading", {percent}), 13, palette.ink_2, 6);
        rows.add({std::min(wrap.width, 260.f), 8}, [&](Rect row) {
            progress_bar::show(ui, row, i18n::tr("FfmpegSetup.Download"), static_cast<float>(*downloaded));
        });
    }
    if (offered) {
        auto const label = i18n::tr(busy ? "FfmpegSetup.Cancel" : "FfmpegSetup.Download");
        auto const kind = busy ? widgets::ButtonKind::Secondary : widgets::ButtonKind::Primary;
        rows.add({widgets::button_width(ui.context(), label), button_height},
                 [&ui, &ffmpeg, label, kind, busy](Rect row) {
                     // Cancelling stays possible throughout, while a new download has to wait
                     // until a running search is over.
                     gui::Ui button = ui.child(row, "download").disabled(!busy && ffmpeg.searching_since());
                     if (widgets::relief_button(button, label, kind, 0, "download").clicked)
                         busy ? ffmpeg.cancel_download() : ffmpeg.download();
                 });
    }
    auto const message = ffmpeg.message();
    // A message from ffmpeg goes first. Without one, the hint that there is no build appears only
    // if no download is offered; otherwise the text is empty and gets no row.
    auto const said = message.value_or(offered ? "" : std::string(i18n::tr("FfmpegSetup.NoBuild")));
    if (!said.empty()) {
        auto const layout = ui.layout(said, gui::body(13), wrap);
        rows.add(layout.size(), [&, layout](Rect row) {
            ui.sense(row, "message", gui::Senses::Nothing, {gui::Role::Notice, said});
            ui.painter().text(row.corner(), layout, message ? palette.danger : palette.ink_2);
        });
    }
    auto const choose = ui.layout(i18n::tr("FfmpegSetup.ChooseFolder"), gui::body(13), wrap);
    rows.add(choose.size(), [&](Rect row) {
        if (settings::link(ui.disabled(busy), row, choose).clicked)
            wishes.push(session::wish::PickFfmpegFolder{});
    });
    // Has to run before this function returns, as some rows hold references to its local
    // variables.
    rows.show_in(ui.rect());
}

} // namespace AiSelkwin::ui
