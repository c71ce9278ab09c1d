/*
 * Hands paths to the desktop, either to open them or to show them selected in their folder.
 * reveal() asks the file manager over the session bus and returns at once; a watcher takes the
 * answer later. On an error it opens the parent folder through open_path(), which cannot loop,
 * because the Open mode does not lead back to reveal().
 */
#include "app/platform/file_manager.h"

#include "core/base/log.h"
#include "core/base/path_parts.h"
#include "core/platform/files.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDesktopServices>
#include <QFile>
#include <QUrl>

namespace AiSelkwin::platform {

namespace {

constexpr aiselkwin_core::log::Logger logger{"AiSelkwin::platform"};

QUrl url_of(std::filesystem::path const& path) {
    std::error_code ignored;
    return QUrl::fromLocalFile(QFile::decodeName(std::filesystem::absolute(path, ignored).c_str()));
}

// Desktops without the service for it at least show the folder.
void reveal(std::filesystem::path const& path) {
    auto call =
        QDBusMessage::createMethodCall("org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                                       "org.freedesktop.FileManager1", "ShowItems");
    call << QStringList{url_of(path).toString(QUrl::FullyEncoded)} << QString();
    // The watcher has no parent and frees itself in the lambda. The path is captured by value,
    // since the caller's reference may be gone when the answer comes.
    auto* const answer = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(call));
    QObject::connect(answer, &QDBusPendingCallWatcher::finished, answer, [answer, path] {
        if (QDBusPendingReply<> const reply = *answer; reply.isError()) {
            logger.warn("platform: Reveal failed for {}: {}", aiselkwin_core::path_parts::display(path),
                        reply.error().message().toStdString());
            if (auto const folder = aiselkwin_core::path_parts::parent(path)) open_path(*folder);
        }
        answer->deleteLater();
    });
}

} // namespace

void open_in_explorer(ExplorerMode mode, std::filesystem::path const& path) {
    if (mode == ExplorerMode::Reveal) return reveal(path);
    if (!QDesktopServices::openUrl(url_of(path)))
        logger.warn("platform: Open failed for {}: no program opens it",
                    aiselkwin_core::path_parts::display(path));
}

bool open_with_program(std::filesystem::path const& file) {
    // True means that a program is known for the file, not that it has started: a failure to open
    // is only logged.
    if (!aiselkwin_core::platform::has_program_for(file)) return false;
    open_path(file);
    return true;
}

void open_path(std::filesystem::path const& path) {
    open_in_explorer(ExplorerMode::Open, path);
}

} // namespace AiSelkwin::platform
