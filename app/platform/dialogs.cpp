#include "app/platform/dialogs.h"

#include "core/base/thread.h"
#include "core/i18n.h"

#include <QFile>
#include <QFileDialog>
#include <QGuiApplication>
#include <QLibraryInfo>
#include <QTimer>
#include <QTranslator>
#include <QWindow>
#include <memory>

namespace AiSelkwin::platform::dialogs {

namespace {

// Extensions are given in both cases: the desktop's dialogs compare them exactly.
QString name_filter(FileFilter const& filter) {
    QStringList patterns;
    for (auto const& extension : filter.extensions) {
        auto const text = QString::fromStdString(extension);
        patterns << "*." + text << "*." + text.toUpper();
    }
    return QString::fromStdString(filter.name) + " (" + patterns.join(' ') + ")";
}

// Qt's own texts, which only these dialogs show, follow the program's language and not the desktop's.
void speak(aiselkwin_core::i18n::Lang language) {
    using enum aiselkwin_core::i18n::Lang;
    static auto* const texts = new QTranslator(QCoreApplication::instance());
    QCoreApplication::removeTranslator(texts);
    char const* const file = language == Fr ? "qtbase_fr" : language == Es ? "qtbase_es" : "qtbase_en";
    if (texts->load(file, QLibraryInfo::path(QLibraryInfo::TranslationsPath)))
        QCoreApplication::installTranslator(texts);
}

void open(Question const& question, aiselkwin_core::Sender<Choice> sender) {
    speak(aiselkwin_core::i18n::language());
    QWindow* const owner = QGuiApplication::topLevelWindows().value(0); // the program's window is the first
    auto* const dialog = new QFileDialog(nullptr, QString::fromStdString(question.title));
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    // GTK ties its own to our window under X11 only; elsewhere it would vanish behind the window that waits for it.
    if (QGuiApplication::platformName().startsWith(QLatin1String("wayland")))
        dialog->setOption(QFileDialog::DontUseNativeDialog);
    dialog->winId(); // makes the window that can lie over ours, which may fill the screen
    dialog->windowHandle()->setTransientParent(owner);
    dialog->setFileMode(question.filter ? QFileDialog::ExistingFile : QFileDialog::Directory);
    if (question.filter) dialog->setNameFilter(name_filter(*question.filter));
    if (question.start) dialog->setDirectory(QFile::decodeName(question.start->c_str()));
    auto const answer = std::make_shared<aiselkwin_core::Sender<Choice>>(std::move(sender));
    QObject::connect(dialog, &QDialog::finished, dialog, [dialog, answer](int result) {
        auto const files = dialog->selectedFiles();
        if (result == QDialog::Accepted && !files.isEmpty())
            answer->send(std::filesystem::path(QFile::encodeName(files.front()).toStdString()));
        else
            answer->send(std::nullopt);
        answer->close();
    });
    dialog->open();
}

// Asks on a thread whether the dialog can begin where it should: a folder on a network that has gone away does not
// answer. Then it begins elsewhere.
class Opening : public QObject {
public:
    Opening(Question question, aiselkwin_core::Sender<Choice> answer)
        : QObject(QCoreApplication::instance()), question_(std::move(question)), answer_(std::move(answer)) {
        constexpr std::chrono::seconds patience{1};
        auto [found, is_there] = aiselkwin_core::channel<bool>(looked_.wake());
        is_there_ = std::move(is_there);
        auto const started = aiselkwin_core::start_thread(
            "slk-dialog-folder", [folder = *question_.start, found = std::move(found)] {
                std::error_code ignored;
                found.send(std::filesystem::is_directory(folder, ignored));
            });
        QTimer::singleShot(started ? patience : patience.zero(), this, [this] { finish(); });
    }

private:
    void finish() {
        if (!answer_) return;
        if (!is_there_.try_receive().value_or(false)) question_.start.reset();
        open(question_, std::exchange(answer_, {}));
        deleteLater();
    }

    Question question_;
    aiselkwin_core::Sender<Choice> answer_;
    aiselkwin_core::Receiver<bool> is_there_;
    aiselkwin_core::WakeSource looked_{[this] {
        QMetaObject::invokeMethod(
            this, [this] { finish(); }, Qt::QueuedConnection);
    }};
};

} // namespace

aiselkwin_core::Receiver<Choice> ask(Question const& question, aiselkwin_core::Wake wake) {
    auto [sender, receiver] = aiselkwin_core::channel<Choice>(std::move(wake));
    if (question.start)
        new Opening(question, std::move(sender)); // until its dialog opens
    else
        open(question, std::move(sender));
    return std::move(receiver);
}

} // namespace AiSelkwin::platform::dialogs
