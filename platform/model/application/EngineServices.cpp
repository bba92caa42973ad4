/*
 * Plugs the Qt application into the engine's own interfaces: a source of settings, a dispatcher
 * for the main thread and a listener for notices. Installing them comes first; from then on the
 * engine's requests arrive here on whichever thread makes them. Settings go straight to
 * UserSettings, while calls and notices are moved to the main thread through the application
 * object.
 */
#include "platform/model/application/EngineServices.h"

#include <QCoreApplication>
#include <QTimer>

#include "platform/base/Notices.h"
#include "platform/base/Settings.h"
#include "platform/model/application/RunOnMainThread.h"
#include "platform/model/application/SettingVariant.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

class EngineSettings : public settings::Source {
public:
    Setting value(std::string_view key) const override
    {
        // The key is passed with its length, as a string_view need not end with a null character.
        return settingFrom(UserSettings::standard().value(QString::fromUtf8(key.data(), qsizetype(key.size()))));
    }
    void setValue(std::string_view key, const Setting& value) override
    {
        UserSettings::standard().setValue(variantFrom(value), QString::fromUtf8(key.data(), qsizetype(key.size())));
    }
};

class EventLoopDispatcher : public MainThreadDispatcher {
public:
    void callAfter(std::chrono::microseconds delay, std::function<void()> call) override
    {
        auto* application = QCoreApplication::instance();
        if (!application)  // the program is ending
            return;
        if (delay.count() <= 0) {
            // Queued even on the main thread, so the call does not run inside callAfter().
            QMetaObject::invokeMethod(application, std::move(call), Qt::QueuedConnection);
            return;
        }
        // A timer has to be started on the thread on which it fires.
        const auto time = std::chrono::ceil<std::chrono::milliseconds>(delay);
        // Rounded up to whole milliseconds: 1500 µs become 2 ms, and 1 µs becomes 1 ms instead of
        // 0. From another thread, the time counts from when the main thread gets to this.
        const auto start = [application, time, call = std::move(call)] {
            QTimer::singleShot(time, Qt::CoarseTimer, application, call);
        };
        if (isMainThread())
            start();
        else
            QMetaObject::invokeMethod(application, start, Qt::QueuedConnection);
    }
};

void postOnMainThread(const Notice& notice)
{
    // Holds a copy of the notice, as the queued post runs after this function has returned.
    const auto post = [notice] {
        NotificationCenter::defaultCenter().passOn(
            {notice.name, NotificationSender::engineObject(notice.sender), notice.details});
    };
    if (isMainThread())
        post();
    else if (auto* application = QCoreApplication::instance())
        QMetaObject::invokeMethod(application, post, Qt::QueuedConnection);
}

}  // namespace

void installEngineServices()
{
    settings::install(std::make_shared<EngineSettings>());
    installMainThread(std::make_shared<EventLoopDispatcher>());
    static const notices::Listener listener(postOnMainThread);
}
