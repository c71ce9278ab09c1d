#pragma once

// What a scripted run sees of the program, and what it does to it: the same operations that a hand would reach.

#include "app/gui/context.h"
#include "app/session/chat_view.h"
#include "app/session/wish.h"
#include "app/ui/player/player_view.h"
#include "core/chat/ui_command.h"

#include <functional>
#include <string>
#include <vector>

namespace AiSelkwin::script {

struct Stage {
    gui::Context& context;
    ui::PlayerView& player;
    session::ChatView& chat;
    session::Wishes& wishes;
    std::vector<std::string> browser_names;                    // of the files beside the film, as shown
    std::function<void(session::ProviderChoice)> use_provider; // in place of the settings'
    std::function<void(aiselkwin_core::chat::SettingsTab)> open_settings;
};

} // namespace AiSelkwin::script
