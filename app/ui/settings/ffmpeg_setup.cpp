#include "app/ui/settings/ffmpeg_setup.h"

#include "app/ui/look/progress_bar.h"
#include "app/ui/look/widgets.h"
#include "core/i18n.h"

#include <algorithm>
#include <cmath>
#include <string>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;
using gui::Rect;

namespace {

constexpr float gap = 14, button_height = 34;

} // namespace

void show_ffmpeg_setup(gui::Ui& ui, session::Ffmpeg& ffmpeg, session::Wishes& wishes) {
    auto const& palette = theme::palette_for(ui.context());
    Rect const area = ui.rect();
    gui::Wrap const wrap{.width = std::max(area.width() - 32, 80.f), .centred = true};
    auto const missing = ui.layout(i18n::tr("FfmpegSetup.Missing"), gui::body(15), wrap);
    double const downloaded = ffmpeg.downloaded().value_or(0);
    bool const busy = ffmpeg.downloaded().has_value(), offered = busy || ffmpeg.can_download();
    std::string const said =
        ffmpeg.message().value_or(offered ? "" : std::string(i18n::tr("FfmpegSetup.NoBuild")));
    auto const message = ui.layout(said, gui::body(13), wrap);
    auto const choose = ui.layout(i18n::tr("FfmpegSetup.ChooseFolder"), gui::body(13), wrap);
    auto const progress =
        ui.layout(i18n::tr_args("FfmpegSetup.Downloading", {std::to_string(std::lround(100 * downloaded))}),
                  gui::body(13), wrap);

    float const height = missing.height() + gap + (busy ? progress.height() + 6 + 8 + gap : 0) +
                         (offered ? button_height + gap : 0) + (said.empty() ? 0 : message.height() + gap) +
                         choose.height();
    float top = area.centre().y - height / 2;
    auto const place = [&](gui::Size size, float below = gap) {
        Rect const row = Rect::at({area.centre().x - size.width / 2, top}, size);
        top = row.bottom + below;
        return row;
    };
    ui.painter().text(place(missing.size()).corner(), missing, palette.ink_2);
    if (busy) {
        ui.painter().text(place(progress.size(), 6).corner(), progress, palette.ink_2);
        progress_bar::show(ui, place({std::min(wrap.width, 260.f), 8}), i18n::tr("FfmpegSetup.Download"),
                           static_cast<float>(downloaded));
    }

    if (offered) {
        auto const label = i18n::tr(busy ? "FfmpegSetup.Cancel" : "FfmpegSetup.Download");
        auto const room = place({widgets::button_width(ui.context(), label), button_height});
        gui::Ui button = ui.child(room, "download").disabled(!busy && ffmpeg.searching_since());
        auto const kind = busy ? widgets::ButtonKind::Secondary : widgets::ButtonKind::Primary;
        if (widgets::relief_button(button, label, kind, 0, "download").clicked)
            busy ? ffmpeg.cancel_download() : ffmpeg.download();
    }

    if (!said.empty()) {
        Rect const row = place(message.size());
        ui.sense(row, "message", gui::Senses::Nothing, {gui::Role::Notice, said});
        ui.painter().text(row.corner(), message, ffmpeg.message() ? palette.danger : palette.ink_2);
    }

    gui::Ui const choosing = ui.disabled(busy);
    Rect const link = place(choose.size());
    auto const response =
        choosing.sense(link, "ffmpeg-choose-folder", gui::Senses::Button, {gui::Role::Link, choose.text()});
    ui.painter().text(link.corner(), choose, busy ? palette.ink_3 : palette.brand_ink);
    if (response.hovered || response.focused)
        ui.painter().fill({link.left, link.bottom - 1, link.right, link.bottom}, 0, palette.brand_ink);
    if (response.hovered) ui.context().set_cursor(gui::Cursor::Hand);
    if (response.clicked) wishes.push(session::wish::PickFfmpegFolder{});
}

} // namespace AiSelkwin::ui
