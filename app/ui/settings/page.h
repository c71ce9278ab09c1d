#pragma once

// The settings, a page that fills the window. The tabs edit drafts, which the program gets with Save; what one sees at
// once, such as the theme, holds at once. Closing forgets the drafts.

#include "app/ui/settings/general_tab.h"
#include "core/chat/ui_command.h"

namespace AiSelkwin::ui::settings {

class SettingsPage {
public:
    using Tab = aiselkwin_core::chat::SettingsTab;

    SettingsPage(SettingsStore& store, session::Wishes& wishes) : general_(store, wishes) {}

    void open(Tab tab); // one that is open only changes its tab
    void close() { open_ = false; }
    [[nodiscard]] bool is_open() const { return open_; }
    void show(gui::Ui const& window);

private:
    void show_tab(gui::Ui& area);

    bool open_ = false;
    Tab tab_ = Tab::General;
    GeneralTab general_;
};

} // namespace AiSelkwin::ui::settings
