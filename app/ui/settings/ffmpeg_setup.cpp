#include "app/ui/settings/ffmpeg_setup.h"

#include "app/ui/look/theme.h"
#include "core/base/log.h"
#include "core/base/thread.h"
#include "core/i18n.h"

#include <algorithm>

namespace AiSelkwin::ui {

using namespace aiselkwin_core;
using gui::Rect;

namespace {
constexpr log::Logger logger{"AiSelkwin::ui::ffmpeg_setup"};
}

void FfmpegSetup::start_locate(ffmpeg::locate::FfmpegSearch search,
                               std::optional<std::filesystem::path> folder,
                               std::optional<std::string> failure_message) {
    searches_.push_back({std::move(search), std::move(folder), std::move(failure_message)});
    if (searches_.size() == 1) start_next();
}

void FfmpegSetup::start_next() {
    tasks_.start(
        "ffmpeg-locate",
        [where = searches_.front().where](CancelToken const&) {
            auto found = ffmpeg::locate::find_ffmpeg(where);
            if (!found) logger.info("ffmpeg not found ({})", ffmpeg::locate::text_of(found.error()));
            return found ? std::optional(*std::move(found)) : std::nullopt;
        },
        [this](std::optional<std::optional<Location>> answer) {
            auto const search = std::move(searches_.front());
            searches_.pop_front();
            finish(search, answer.value_or(std::nullopt));
            if (!searches_.empty()) start_next();
        });
}

void FfmpegSetup::finish(Search const& search, std::optional<Location> location) {
    if (!location) {
        not_found();
        message_ = search.failure_message;
        return;
    }
    if (search.folder_to_save) wishes_->push(session::wish::KeepFfmpegFolder{*search.folder_to_save});
    found(*std::move(location));
    just_found_ = true;
}

bool FfmpegSetup::poll() {
    tasks_.take_in();
    return std::exchange(just_found_, false);
}

void FfmpegSetup::found(Location location) {
    presence_ = std::move(location);
    message_.reset();
}

void FfmpegSetup::not_found() {
    if (!std::holds_alternative<Location>(presence_)) presence_ = NotFound{};
}

void FfmpegSetup::show(gui::Ui& ui) {
    constexpr float gap = 14;
    auto const& palette = theme::palette_for(ui.context());
    Rect const area = ui.rect();
    gui::Wrap const wrap{.width = std::max(area.width() - 32, 80.f)};
    auto const missing = ui.layout(i18n::tr("FfmpegSetup.Missing"), gui::body(15), wrap);
    auto const message = ui.layout(message_.value_or(""), gui::body(13), wrap);
    auto const choose = ui.layout(i18n::tr("FfmpegSetup.ChooseFolder"), gui::body(13), wrap);

    float const height = missing.height() + gap + (message_ ? message.height() + gap : 0) + choose.height();
    float top = area.centre().y - height / 2;
    auto const place = [&](gui::TextLayout const& text) {
        Rect const row = Rect::at({area.centre().x - text.width() / 2, top}, text.size());
        top = row.bottom + gap;
        return row;
    };
    ui.painter().text(place(missing).corner(), missing, palette.ink_2);
    if (message_) {
        Rect const row = place(message);
        ui.sense(row, "message", gui::Senses::Nothing, {gui::Role::Notice, *message_});
        ui.painter().text(row.corner(), message, palette.danger);
    }

    Rect const link = place(choose);
    auto const response =
        ui.sense(link, "ffmpeg-choose-folder", gui::Senses::Button, {gui::Role::Link, choose.text()});
    ui.painter().text(link.corner(), choose, palette.brand_ink);
    if (response.hovered || response.focused)
        ui.painter().fill({link.left, link.bottom - 1, link.right, link.bottom}, 0, palette.brand_ink);
    if (response.hovered) ui.context().set_cursor(gui::Cursor::Hand);
    if (response.clicked) wishes_->push(session::wish::PickFfmpegFolder{});
}

} // namespace AiSelkwin::ui
