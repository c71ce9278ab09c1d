#pragma once

// Language, theme, and what the start does. All of it holds at once, without Save. Where the older edition's
// settings are still on the machine, they can be taken over again.

#include "app/session/settings_store.h"
#include "app/session/wish.h"
#include "app/ui/look/confirm.h"

#include <filesystem>
#include <optional>
#include <string_view>

namespace AiSelkwin::ui::settings {

class GeneralTab {
public:
    GeneralTab(SettingsStore& store, session::Wishes& wishes) : store_(&store), wishes_(&wishes) {}

    void open(); // looks for the older edition's settings
    void show(gui::Ui& area);
    // The question over the whole page. True when the program has other settings now.
    [[nodiscard]] bool ask(gui::Ui const& window);
    [[nodiscard]] bool asking() const { return question_.shown; }

private:
    struct Outcome {
        std::string_view text; // the key of an interface text
        bool done;
    };
    void show_language(gui::Ui row);
    void show_theme(gui::Ui row);
    void show_reopening(gui::Ui row);
    void show_older_edition(gui::Ui& area);
    bool reimport();

    SettingsStore* store_;
    session::Wishes* wishes_;
    std::optional<std::filesystem::path> older_settings_;
    confirm::ConfirmState question_;
    std::optional<Outcome> outcome_; // of the last reimport
};

} // namespace AiSelkwin::ui::settings
