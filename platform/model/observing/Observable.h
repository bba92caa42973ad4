// Values that others can watch. An object names its keys, announces each change of one, and whoever observes the key is
// told the old value and the new one.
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
// That the object has the key is a precondition of observe(), willChange() and didChange(). So a misspelt key is logged
// and fails a test, and so does a class that has forgotten keys().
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
        QVariant oldValue;          // equals newValue when no willChange() came first
        QVariant newValue;
        QList<qsizetype> indexes;   // which members of a list came, went or were replaced; empty: all of it may differ
    };

    Observable() = default;
    // Observers stay with the object that they observe.
    Observable(const Observable&) {}
    Observable& operator=(const Observable&) { return *this; }
    virtual ~Observable();

    // Calls `changed` after each change of the path's value, and `willChange` before it, always on the main thread. A
    // path leads through properties that are an ObjectRef or a pointer, "keyboardLayer.name", and through each member
    // of a list: "channels.name" is the list of all names. Observers are told in the order in which they came. They may
    // come and go, and the object may end, while they are told. Main thread only.
    Observation observe(const QString& path, std::function<void(const Change&)> changed,
        std::function<void()> willChange = {});
    // Calls `changed` with the name of each key that has changed, and of each that depends on it, without reading a
    // value. For whoever shows many keys and reads them later. Main thread only.
    Observation observeKeys(std::function<void(const QString& key)> changed);

    // The properties of the class. Each class returns its own staticMetaObject; the class that has Q_GADGET or Q_OBJECT
    // stands first among the bases of those derived from it.
    virtual const QMetaObject& keys() const { return staticMetaObject; }

    // Values by name. An unknown key reads as none; writing answers whether there is such a key that takes the value.
    virtual bool hasKey(const QString& key) const;
    virtual QVariant valueForKey(const QString& key) const;
    virtual bool setValueForKey(const QVariant& value, const QString& key);
    QVariant valueForPath(const QString& path) const;
    // The same for a value that may be an object, a list or a dictionary.
    static QVariant valueForPath(const QVariant& value, const QString& path);

    // Setters call these around the change. A change made on another thread is told later, without its old value.
    void willChange(QAnyStringView key);
    void didChange(QAnyStringView key, const QList<qsizetype>& indexes = {});

protected:
    // The keys whose change also changes `key`.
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

// The observable object that a value holds, as an ObjectRef or as a pointer, or null.
Observable* observableIn(const QVariant& value);
