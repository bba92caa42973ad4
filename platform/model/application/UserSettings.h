// The user's preferences. A value that the user has set overrides the default that the program has registered.
//
//     auto& settings = UserSettings::standard();
//     settings.registerDefaults({{"autosavingDelay", 30}});
//     const double delay = settings.doubleForKey("autosavingDelay");
//     m_observation = settings.observe("ShowSignalFlow", [this](const auto&) { update(); });
//
// Values are those of property lists: booleans, numbers, strings, bytes, dates, lists and maps. Thread-safe, but not
// real-time safe. Observers are called on the main thread.
#pragma once

#include <QMutex>
#include <QSet>
#include <QStringList>
#include <QVariantMap>

#include "platform/base/NotificationName.h"
#include "platform/base/Setting.h"
#include "platform/model/observing/Observable.h"
#include "platform/model/values/Object.h"

class UserSettings : public Object, public Observable {
public:
    // The program's settings. They are only kept in memory until open() is called, so tests never touch the user's
    // file.
    static UserSettings& standard();

    // Loads the user's values from the file and stores changes there. An unreadable file is renamed and kept.
    void open(const QString& path);
    // Adds defaults; replaces those of the same key.
    void registerDefaults(const QVariantMap& defaults);

    // Returns the user's value, otherwise the default, otherwise an invalid QVariant. Typed getters convert where it
    // makes sense ("YES" is true, "12" is 12, 2.9 is 2) and otherwise return false, 0 or an empty value.
    QVariant value(const QString& key) const;
    bool boolForKey(const QString& key) const { return setting(key).toBool(); }
    int intForKey(const QString& key) const { return setting(key).toInt(); }
    double doubleForKey(const QString& key) const { return setting(key).toDouble(); }
    QString stringForKey(const QString& key) const { return QString::fromStdString(setting(key).toString()); }

    // Changes are written to the file with a delay, on another thread. Call synchronize() before reading the file.
    void setValue(const QVariant& value, const QString& key);
    void remove(const QString& key) { setValue({}, key); }
    void synchronize();

    // Posted on the main thread when writing fails, once until it succeeds again. problem() returns the reason.
    static constexpr NotificationName<> notSavedNotification {"User Settings Not Saved Notification"};
    // Why the last changes could not be written; empty if they were.
    QString problem() const;

    // The keys with that prefix for which the user has set values, sorted.
    QStringList keysWithPrefix(const QString& prefix) const;

    bool hasKey(const QString&) const override { return true; }
    QVariant valueForKey(const QString& key) const override { return value(key); }
    bool setValueForKey(const QVariant& value, const QString& key) override;

private:
    Setting setting(const QString& key) const;

    mutable QMutex m_valuesMutex;
    QVariantMap m_values;
    QVariantMap m_defaults;
    QSet<QString> m_changedKeys;  // not written yet
    bool m_isSaved = true;
    QString m_problem;

    QMutex m_fileMutex;  // locked before the other mutex, and held while writing
    QString m_path;
};
