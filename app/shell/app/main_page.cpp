// The page that people work on: the player, with the conversation and the film's folder beside it.

#include "app/shell/app.h"

namespace AiSelkwin::shell {

void App::show_main_page(gui::Ui& window) {
    bool over_files = false; // where the file browser takes what is dropped
    ui::SideViews const side{
        .ffmpeg = ffmpeg_.presence(),
        .chat = [&](gui::Ui& card) { chat_panel_.show(card, chat_, wishes_, ready_texts()); },
        .composer = chat_panel_.composer(),
        .browser =
            [&](gui::Ui& card) {
                over_files = context_.pointer() && card.rect().contains(*context_.pointer());
                return files_.show(card) ? ui::FoldWish::Fold : ui::FoldWish::Stay;
            },
        .refresh_folder = [&] { files_.refresh_folder(); },
        .open_settings = [&] { open_settings(core::chat::SettingsTab::General); },
        .open_log = [this] { log_page_.open(); },
        .works = [&](gui::Ui const& footer,
                     gui::Rect place) { chat_panel_.show_batch_progress(footer, place, chat_); }};
    gui::Rect below = window.rect();
    below.top += updates_.show_banner(window);
    main_window_.show(window.child(below, "main page"), player_, side);
    if (!context_.hovering_files().empty() && !over_files) ui::show_drop_veil(window);
}

} // namespace AiSelkwin::shell
