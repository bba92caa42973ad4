// The user's preferences, in layers: what the user has chosen holds over the defaults that the program registers.
//
//     auto& settings = UserSettings::standard();
//     settings.registerDefaults({{"autosavingDelay", 30}});
//     const double delay = settings.doubleForKey("autosavingDelay");
//     m_observation = settings.observe("ShowSignalFlow", [this](const auto&) { update(); });
//
// Values are what a property list holds: truth values, numbers, texts, bytes, dates, lists and maps. From any thread
// but those that play; observers are told on the main thread.
#pragma once

#include <QMutex>
#include <QStringList>
#include <QVariantMap>

#include "platform/base/NotificationName.h"
#include "platform/base/Setting.h"
#include "platform/model/observing/Observable.h"
#include "platform/model/values/Object.h"

class UserSettings : public Object, public Observable {
public:
    // Those of the program. They stand in memory until the program opens its file, so tests never touch the user's.
    static UserSettings& standard();

    // Reads the user's values from the file, and stores them there from now on. A file that cannot be read is kept
    // under another name.
    void open(const QString& path);
    // Adds to the defaults; a key that is there already gets the new value.
    void registerDefaults(const QVariantMap& defaults);

    // The user's value, else the default, else none. The typed reads take one for the other where it makes sense: the
    // text "YES" is true, "12" is 12, 2.9 is 2; what cannot be read so is false, 0 or empty.
    QVariant value(const QString& key) const;
    bool boolForKey(const QString& key) const { return setting(key).toBool(); }
    int intForKey(const QString& key) const { return setting(key).toInt(); }
    double doubleForKey(const QString& key) const { return setting(key).toDouble(); }
    QString stringForKey(const QString& key) const { return QString::fromStdString(setting(key).toString()); }

    // Another thread writes changes to the file soon after; whoever reads the file next calls synchronize() first.
    void setValue(const QVariant& value, const QString& key);
    void remove(const QString& key) { setValue({}, key); }
    void synchronize();

    // Posted on the main thread when changes could not be written for the first time, and for the first time since they
    // last could. problem() says why.
    static constexpr NotificationName<> notSavedNotification {"User Settings Not Saved Notification"};
    // Empty when the last changes were written.
    QString problem() const;

    // The keys that the user has values for and that begin so, in order.
    QStringList keysWithPrefix(const QString& prefix) const;

    bool hasKey(const QString&) const override { return true; }
    QVariant valueForKey(const QString& key) const override { return value(key); }
    bool setValueForKey(const QVariant& value, const QString& key) override;

private:
    Setting setting(const QString& key) const;

    mutable QMutex m_valuesMutex;
    QVariantMap m_values;
    QVariantMap m_defaults;
    bool m_isSaved = true;
    QString m_problem;

    QMutex m_fileMutex;  // taken before the other, and held while writing
    QString m_path;
};
