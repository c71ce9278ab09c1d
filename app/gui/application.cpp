#include "app/gui/application.h"

#include "core/base/log.h"

#include <QApplication>
#include <cstdlib>

namespace AiSelkwin::gui {

namespace {

constexpr aiselkwin_core::log::Logger logger{"AiSelkwin::gui::application"};
std::function<void(std::string const&)> no_screen_handler;

void take_message(QtMsgType kind, QMessageLogContext const&, QString const& message) {
    std::string const text = message.toStdString();
    if (kind == QtFatalMsg) { // Qt would end the program with a crash report
        logger.error("{}", text);
        // Qt's advice for want of a display is to install the program again.
        bool const no_display = message.contains("no Qt platform plugin could be initialized");
        if (no_screen_handler) no_screen_handler(no_display ? "there is no display to open it on" : text);
        std::_Exit(1);
    }
    if (kind == QtDebugMsg)
        logger.trace("{}", text);
    else
        logger.debug("{}", text);
}

} // namespace

struct Application::Parts {
    Parts(int& argc, char** argv) : application(argc, argv) {}
    QApplication application;
};

Application::Application(int& argc, char** argv, std::string const& id,
                         std::function<void(std::string const&)> no_screen) {
    no_screen_handler = std::move(no_screen);
    qInstallMessageHandler(take_message);
    set_environment();
    QGuiApplication::setDesktopFileName(QString::fromStdString(id));
    parts_ = std::make_unique<Parts>(argc, argv);
}

void Application::set_environment() {
    // A screen reader that starts after the program finds it only if the bridge is there already.
    constexpr char const* bridge = "QT_LINUX_ACCESSIBILITY_ALWAYS_ON";
    if (qgetenv(bridge) != "1") qputenv(bridge, "1");
}

Application::~Application() = default;

int Application::run() {
    return QApplication::exec();
}

void ensure_application() {
    if (QCoreApplication::instance()) return;
    qputenv("QT_QPA_PLATFORM", "offscreen");
    static int count = 1;
    static char name[] = "views";
    static char* arguments[] = {name, nullptr};
    new QGuiApplication(count, arguments); // until the process ends
}

} // namespace AiSelkwin::gui
