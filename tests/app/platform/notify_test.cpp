/*
 * Takes the place of the desktop's notification service on the session bus and records the
 * arguments of the call that arrives. The test shows one notification, then runs the service's
 * loop until the handler has stored the arguments and quit it.
 */
#include "app/platform/notify.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <QEventLoop>
#include <gtest/gtest.h>

namespace AiSelkwin::platform {

namespace {

// The desktop's side.
struct Notifications : QDBusVirtualObject {
    QString introspect(QString const&) const override { return {}; }
    bool handleMessage(QDBusMessage const& call, QDBusConnection const& bus) override {
        shown = call.arguments();
        loop.quit();
        return bus.send(call.createReply(1U));
    }
    QVariantList shown;
    QEventLoop loop;
};

} // namespace

TEST(Notify, ShowsNamesAsTheyAre) {
    int count = 1;
    char name[] = "test";
    char* arguments[] = {name, nullptr};
    QCoreApplication const application(count, arguments);
    auto desktop = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "notifications");
    Notifications notifications;
    ASSERT_TRUE(desktop.registerVirtualObject("/org/freedesktop/Notifications", &notifications));
    ASSERT_TRUE(desktop.registerService("org.freedesktop.Notifications"));
    notify::show("The program", "<b>cut & paste</b>.mp4 is ready");
    notifications.loop.exec();
    // The size is asserted first because the checks below index the list. Title and body are the
    // fourth and fifth arguments; only the body is expected with its markup characters escaped.
    ASSERT_EQ(notifications.shown.size(), 8);
    EXPECT_EQ(notifications.shown[3].toString(), "The program");
    EXPECT_EQ(notifications.shown[4].toString(), "&lt;b&gt;cut &amp; paste&lt;/b&gt;.mp4 is ready");
}

} // namespace AiSelkwin::platform
