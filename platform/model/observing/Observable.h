// Observable properties. An object declares its keys and announces each change; observers of a key receive the old and
// the new value.
//
//     class Knob : public Object, public Observable {
//         Q_GADGET
//         Q_PROPERTY(QString name READ name WRITE setName)
//     public:
//         const QMetaObject& keys() const override { return staticMetaObject; }
//         void setName(const QString& name)
//         {
//             willChange("name");
//             m_name = name;
//             didChange("name");
//         }
//         ...
//
//     m_observation = channel->observe("keyboardLayer.name", [this](const Observable::Change& change) { ... });
//
// The key must exist: observe(), willChange() and didChange() check it as a precondition. So a misspelt key, or a class
// that does not override keys(), is logged and fails tests.
#pragma once

#include <QAnyStringView>
#include <QList>
#include <QMetaObject>
#include <QString>
#include <QStringList>
#include <QVariant>
#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "platform/model/observing/Observation.h"

class Observable {
    Q_GADGET
public:
    struct Change {
        QString path;
        QVariant oldValue;          // equals newValue if willChange() was not called
        QVariant newValue;
        QList<qsizetype> indexes;   // list members that were added, removed or replaced; empty: any may have changed
    };

    Observable() = default;
    // Observers are not copied.
    Observable(const Observable&) {}
    Observable& operator=(const Observable&) { return *this; }
    virtual ~Observable();

    // Calls `changed` after each change of the value at `path`, and `willChange` before it, always on the main thread.
    // A path can lead through properties that are an ObjectRef or a pointer ("keyboardLayer.name"), and through the
    // members of a list: "channels.name" is the list of all names. Observers are called in the order in which they were
    // added. They may be added and removed, and the object may be destroyed, during a call. Main thread only.
    Observation observe(const QString& path, std::function<void(const Change&)> changed,
        std::function<void()> willChange = {});
    // Calls `changed` with the name of each changed key, and of each key that depends on it, without reading values.
    // For views that show many keys and read them later. Main thread only.
    Observation observeKeys(std::function<void(const QString& key)> changed);

    // The properties of the class. Each class returns its own staticMetaObject. Derived classes must list the base
    // class with Q_GADGET or Q_OBJECT first.
    virtual const QMetaObject& keys() const { return staticMetaObject; }

    // Access by name. An unknown key reads as an invalid QVariant; writing returns false if the key is unknown or does
    // not accept the value.
    virtual bool hasKey(const QString& key) const;
    virtual QVariant valueForKey(const QString& key) const;
    virtual bool setValueForKey(const QVariant& value, const QString& key);
    QVariant valueForPath(const QString& path) const;
    // Follows a path from a value that may be an object, a list or a dictionary.
    static QVariant valueForPath(const QVariant& value, const QString& path);

    // Setters call these before and after the change. Changes on other threads are reported later on the main thread,
    // without the old value.
    void willChange(QAnyStringView key);
    void didChange(QAnyStringView key, const QList<qsizetype>& indexes = {});

protected:
    // The keys on which `key` depends: a change of one of them also notifies the observers of `key`.
    virtual QStringList keysAffecting(const QString& /*key*/) const { return {}; }

private:
    struct Observer;
    bool checkKey(QAnyStringView key) const;
    QStringList keysBehind(const QString& key) const;
    QStringList keysChangedWith(const QString& key) const;
    Observation add(const std::shared_ptr<Observer>& observer);

    std::vector<std::shared_ptr<Observer>> m_observers;
    std::atomic<bool> m_isObserved = false;
};

// Returns the observable object in a value (ObjectRef or pointer), or null.
Observable* observableIn(const QVariant& value);
