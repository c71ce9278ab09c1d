/*
 * Asks the desktop's settings portal over the session bus for the colour scheme and keeps the last
 * valid answer. A question goes out at construction and again after a change signal. When its
 * answer arrives the watcher calls wake, and the next prefers_dark() takes the answer in. Nothing
 * here waits: until a valid answer is there, the value from before stays in force.
 */
#include "app/platform/colour_scheme.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QDBusVariant>
#include <QTimer>

namespace AiSelkwin::platform {

namespace {

constexpr char const* service = "org.freedesktop.portal.Desktop";
constexpr char const* object = "/org/freedesktop/portal/desktop";
constexpr char const* settings = "org.freedesktop.portal.Settings";
constexpr char const* appearance = "org.freedesktop.appearance";
constexpr unsigned dark = 1;

// The portal wraps the value twice.
QVariant unwrapped(QVariant value) {
    // The loop ends at the first value that is no QDBusVariant, so one wrapping works as well as
    // two.
    while (value.canConvert<QDBusVariant>())
        value = qvariant_cast<QDBusVariant>(value).variant();
    return value;
}

} // namespace

struct ColourScheme::Portal {
    explicit Portal(aiselkwin_core::Wake given) : wake(std::move(given)) {
        changed.setSingleShot(true);
        QObject::connect(&changed, &QTimer::timeout, &changed, [this] { ask(); });
        // The timer is the signal's receiver because Portal is no QObject and start() is already a
        // slot. Its interval is zero, so signals that come before it fires share one question.
        bus.connect(service, object, settings, "SettingChanged", QStringList(appearance), QString(), &changed,
                    SLOT(start()));
        ask();
    }

    void ask() {
        auto question = QDBusMessage::createMethodCall(service, object, settings, "Read");
        question << QString(appearance) << QString("color-scheme");
        // Replacing the watcher drops an older question, whose late answer can then no longer
        // count.
        answer = std::make_unique<QDBusPendingCallWatcher>(bus.asyncCall(question));
        QObject::connect(answer.get(), &QDBusPendingCallWatcher::finished, answer.get(), [this] { wake(); });
    }

    // The answer counts as soon as it is there, also before the first turn of the event loop: a window that
    // opens light and turns dark would flash.
    void take_answer() {
        if (!answer || !answer->isFinished()) return;
        QDBusPendingReply<QDBusVariant> const reply = *answer;
        // An error keeps the earlier value. Of the numbers only 1 is dark: 0 and 2 give false, and
        // so does a value that is no number, which converts to 0.
        if (reply.isValid()) prefers_dark = unwrapped(reply.value().variant()).toUInt() == dark;
    }

    QDBusConnection bus = QDBusConnection::sessionBus();
    aiselkwin_core::Wake wake;
    QTimer changed; // started by the portal's signal
    std::unique_ptr<QDBusPendingCallWatcher> answer;
    bool prefers_dark = false;
};

ColourScheme::ColourScheme(aiselkwin_core::Wake wake) : portal_(std::make_unique<Portal>(std::move(wake))) {}
ColourScheme::~ColourScheme() = default;

bool ColourScheme::prefers_dark() const {
    portal_->take_answer();
    return portal_->prefers_dark;
}

} // namespace AiSelkwin::platform
