/*
 * Sends a notice to the desktop's notification service over the session bus and logs an error if
 * one comes back.
 */
#include "app/platform/notify.h"

#include "core/base/log.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QString>
#include <QStringList>
#include <QVariantMap>

namespace AiSelkwin::platform::notify {

namespace {

constexpr aiselkwin_core::log::Logger logger{"AiSelkwin::platform::notify"};

} // namespace

void show(std::string const& title, std::string const& text) {
    // The types matter as much as the values: D-Bus sends them as the call's signature, and the
    // service expects an unsigned id and a signed time.
    constexpr unsigned replaces_none = 0;
    constexpr int desktops_own_time = -1;
    // The title serves twice, as the program's name and as the heading. Only the body is escaped:
    // "a<b" is sent as "a&lt;b".
    auto call =
        QDBusMessage::createMethodCall("org.freedesktop.Notifications", "/org/freedesktop/Notifications",
                                       "org.freedesktop.Notifications", "Notify");
    // Desktops read the body as markup, and file names may hold anything.
    call << QString::fromStdString(title) << replaces_none << QString() << QString::fromStdString(title)
         << QString::fromStdString(text).toHtmlEscaped() << QStringList() << QVariantMap()
         << desktops_own_time;
    // Nobody owns the watcher, so it deletes itself after the answer, and later rather than at
    // once because its own signal is still running.
    auto* const answer = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(call));
    QObject::connect(answer, &QDBusPendingCallWatcher::finished, answer, [answer] {
        if (QDBusPendingReply<unsigned> const reply = *answer; reply.isError())
            logger.debug("notify: the desktop shows no system notice here ({})",
                         reply.error().message().toStdString());
        answer->deleteLater();
    });
}

} // namespace AiSelkwin::platform::notify
