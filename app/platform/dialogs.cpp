#include "app/platform/dialogs.h"

#include "core/i18n.h"

#include <QFile>
#include <QFileDialog>
#include <QGuiApplication>
#include <QLibraryInfo>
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

} // namespace

aiselkwin_core::Receiver<Choice> ask(Question const& question, aiselkwin_core::Wake wake) {
    speak(aiselkwin_core::i18n::language());
    auto [sender, receiver] = aiselkwin_core::channel<Choice>(std::move(wake));
    QWindow* const owner = QGuiApplication::topLevelWindows().value(0); // the program's window is the first
    auto* const dialog = new QFileDialog(nullptr, QString::fromStdString(question.title));
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->winId(); // makes the window that can lie over ours, which may fill the screen
    dialog->windowHandle()->setTransientParent(owner);
    dialog->setFileMode(question.filter ? QFileDialog::ExistingFile : QFileDialog::Directory);
    if (question.filter) dialog->setNameFilter(name_filter(*question.filter));
    std::error_code ignored;
    if (question.start && std::filesystem::is_directory(*question.start, ignored))
        dialog->setDirectory(QFile::decodeName(question.start->c_str()));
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
    return std::move(receiver);
}

} // namespace AiSelkwin::platform::dialogs
