#include "app/platform/colour_scheme.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <QEventLoop>
#include <gtest/gtest.h>

namespace AiSelkwin::platform {

namespace {

constexpr char const* object = "/org/freedesktop/portal/desktop";
constexpr char const* settings = "org.freedesktop.portal.Settings";

// The desktop's side.
struct Portal : QDBusVirtualObject {
    QString introspect(QString const&) const override { return {}; }
    bool handleMessage(QDBusMessage const& question, QDBusConnection const& bus) override {
        // Any other question counts as unhandled, so a wrong namespace or key gets no colour
        // scheme.
        if (question.arguments() != QVariantList{"org.freedesktop.appearance", "color-scheme"}) return false;
        auto const value = QVariant::fromValue(QDBusVariant(scheme));
        // The number travels in two nested variants here, while the signal below carries it in
        // one.
        return bus.send(question.createReply(QVariant::fromValue(QDBusVariant(value))));
    }
    unsigned scheme = 1;
};

} // namespace

TEST(ColourScheme, FollowsTheDesktop) {
    int count = 1;
    char name[] = "test";
    char* arguments[] = {name, nullptr};
    QCoreApplication const application(count, arguments);
    auto desktop = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "desktop");
    Portal portal;
    ASSERT_TRUE(desktop.registerVirtualObject(object, &portal));
    ASSERT_TRUE(desktop.registerService("org.freedesktop.portal.Desktop"));

    QEventLoop loop;
    aiselkwin_core::WakeSource const window([&] { loop.quit(); });
    ColourScheme const scheme(window.wake());
    loop.exec();
    EXPECT_TRUE(scheme.prefers_dark());

    portal.scheme = 2;
    auto changed = QDBusMessage::createSignal(object, settings, "SettingChanged");
    changed << "org.freedesktop.appearance"
            << "color-scheme" << QVariant::fromValue(QDBusVariant(2U));
    desktop.send(changed);
    loop.exec();
    EXPECT_FALSE(scheme.prefers_dark());
}

} // namespace AiSelkwin::platform
