// What the settings' pages need of the rest of the program, and what the user is told of what could not be
// kept.

#include "app/shell/app.h"
#include "core/i18n.h"

#include <utility>

namespace AiSelkwin::shell {

using core::i18n::tr;

void App::open_settings(core::chat::SettingsTab tab) {
    settings_page_.know_ffmpeg(player_.state().ffmpeg);
    settings_page_.open(tab);
    context_.repaint();
}

// An example may be what the user asks first; it is not sent for them.
void App::meet_user(gui::Ui& window) {
    auto example = first_start_.show(window);
    if (!example) return;
    chat_.composer.text = *std::move(example);
    chat_panel_.go_to_composer();
}

// They wait for the main page, and for the first start, which may soon cover it.
void App::show_settings_notices() {
    toast_.drop_superseded();
    if (settings_page_.is_open() || first_start_.is_open() || first_start_.looking()) return;
    if (!toast_.free(context_.now())) return;
    std::vector<ui::toast::FailedKeyWrite> failed_keys;
    std::string reason;
    for (auto& failed : keys_.take_failures()) {
        failed_keys.push_back(std::move(failed.write));
        reason = std::move(failed.reason);
    }
    if (!failed_keys.empty())
        toast_.show_key_not_saved(std::move(failed_keys), reason, context_.now());
    else if (std::exchange(tell_unusable_settings_, false))
        notify(std::string(tr("Settings.UnusableAtStart")));
    else if (settings_.take_notice())
        notify(std::string(tr("Settings.SavedSessionOnly")));
}

} // namespace AiSelkwin::shell
