#pragma once

// The program's connection to the desktop. Made first and kept until the end.

#include <functional>
#include <memory>
#include <string>

namespace AiSelkwin::gui {

class Application {
public:
    // `id` is what the desktop knows the program by. Without a screen the process ends with exit code 1,
    // after `no_screen` has been told why.
    Application(int& argc, char** argv, std::string const& id,
                std::function<void(std::string const&)> no_screen = {});
    ~Application();
    int run(); // until the window has closed

    // What Qt finds in the environment. Only for whoever starts threads before the application: they may read it.
    static void set_environment();

private:
    struct Parts;
    std::unique_ptr<Parts> parts_;
};

// Text can only be laid out once Qt runs. Tests of views have no Application: they get one without a screen.
void ensure_application();

} // namespace AiSelkwin::gui
