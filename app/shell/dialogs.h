#pragma once

// The file dialogs that the application has open, at most one for each purpose. A second question for the
// same purpose is dropped: the first dialog is still there to be answered.

#include "app/platform/dialogs.h"

#include <filesystem>
#include <functional>
#include <map>
#include <string>

namespace AiSelkwin::shell {

// Shows one; platform::dialogs::ask in the program, a test's own answers otherwise.
using AskForFile = std::function<aiselkwin_core::Receiver<platform::dialogs::Choice>(
    platform::dialogs::Question const&, aiselkwin_core::Wake)>;

class Dialogs {
public:
    using Then = std::function<void(std::filesystem::path const& chosen)>;

    Dialogs(AskForFile ask, aiselkwin_core::Wake wake) : ask_(std::move(ask)), wake_(std::move(wake)) {}

    void start(std::string const& purpose, platform::dialogs::Question const& question, Then then);
    void take_in(); // once a frame: what was chosen

private:
    struct Open {
        aiselkwin_core::Receiver<platform::dialogs::Choice> answer;
        Then then;
    };
    AskForFile ask_;
    aiselkwin_core::Wake wake_;
    std::map<std::string, Open> open_;
};

} // namespace AiSelkwin::shell
