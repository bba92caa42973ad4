/*
 * Lets observers follow a key, or a path of keys through several objects, and reads and writes
 * values by the names of Qt properties. An observer watches the first key of its path in one
 * object and leaves the rest to inner observers in the objects found there, which are set up anew
 * whenever that key changes. Setters call willChange() before a change, which stores the old
 * value, and didChange() after it, which reports old and new. Observers are called on the
 * application's thread; changes made on other threads are queued for it.
 */
#include "platform/model/observing/Observable.h"

#include <QCoreApplication>
#include <QMetaProperty>
#include <QThread>
#include <algorithm>
#include <optional>

#include "platform/base/Log.h"
#include "platform/model/values/Key.h"

// One observer of one path. The path's first key belongs to the object; the rest is observed in the objects that the
// key leads to, by observers of their own.
struct Observable::Observer : std::enable_shared_from_this<Observer> {
    Observable* object = nullptr;  // null when the object or the observation has ended
    QString path;
    QStringList keys;  // the first key and those it depends on
    // For the path "a.b.c", the first key is "a" and this is "b.c".
    QString rest;
    std::function<void(const Observable::Change&)> changed;
    std::function<void()> willChange;
    std::function<void(const QString&)> keyChanged;  // observes all keys, and has no path
    // Stored by the first willChange() and taken by the next change. Empty in between.
    std::optional<QVariant> oldValue;
    // Clearing this ends the observations in the objects further along the path.
    std::vector<Observation> inner;

    // Needed again after each change of the key, since it may then lead to other objects. In a
    // list, members that cannot be observed are skipped.
    void observeRest()
    {
        inner.clear();
        if (rest.isEmpty())
            return;
        const auto value = object->valueForKey(keys.first());
        if (auto* next = observableIn(value)) {
            observeRestIn(*next, false);
        } else if (value.metaType() == QMetaType::fromType<QVariantList>()) {
            for (const auto& member : value.toList()) {
                if (auto* observable = observableIn(member))
                    observeRestIn(*observable, true);
            }
        }
    }

    void observeRestIn(Observable& next, bool isMember)
    {
        // A strong pointer would close a circle: this observer owns the inner observation, which
        // owns these functions.
        const auto self = weak_from_this();
        inner.push_back(next.observe(
            rest,
            [self, isMember](const Observable::Change& change) {
                if (const auto observer = self.lock())
                    observer->tellChange(isMember ? QList<qsizetype>() : change.indexes);
            },
            [self] {
                if (const auto observer = self.lock())
                    observer->tellWillChange();
            }));
    }

    void tellWillChange()
    {
        if (!object)
            return;
        // If several changes are announced before one is reported, the oldest value counts.
        if (!oldValue)
            oldValue = object->valueForPath(path);
        if (willChange)
            willChange();
    }

    void tellChange(const QList<qsizetype>& indexes)
    {
        if (!object)
            return;
        const auto newValue = object->valueForPath(path);
        // Without an announced change, the new value also serves as the old one.
        const auto before = std::exchange(oldValue, std::nullopt).value_or(newValue);
        changed({path, before, newValue, indexes});
    }

    void end()
    {
        if (!object)
            return;
        // Clearing the pointer first makes a second call do nothing, and also stops a round of
        // notifications that still has this observer in its copy of the list.
        auto& observed = *std::exchange(object, nullptr);
        std::erase(observed.m_observers, shared_from_this());
        observed.m_isObserved = !observed.m_observers.empty();
        inner.clear();
    }
};

Observable::~Observable()
{
    // Observations may outlive the object. With a null pointer, ending them later does not touch
    // it.
    for (const auto& observer : m_observers) {
        observer->object = nullptr;
        observer->inner.clear();
    }
}

Observation Observable::observe(
    const QString& path, std::function<void(const Change&)> changed, std::function<void()> willChange)
{
    const auto observer = std::make_shared<Observer>();
    observer->object = this;
    observer->path = path;
    // A change of any key that the first one depends on is reported as a change of this path.
    observer->keys = keysBehind(path.section('.', 0, 0));
    for (const auto& key : std::as_const(observer->keys))
        checkKey(key);
    observer->rest = path.section('.', 1);
    observer->changed = std::move(changed);
    observer->willChange = std::move(willChange);
    observer->observeRest();
    return add(observer);
}

Observation Observable::observeKeys(std::function<void(const QString& key)> changed)
{
    // Its `keys` stay empty, so willChange() passes it over.
    const auto observer = std::make_shared<Observer>();
    observer->object = this;
    observer->keyChanged = std::move(changed);
    return add(observer);
}

Observation Observable::add(const std::shared_ptr<Observer>& observer)
{
    m_observers.push_back(observer);
    m_isObserved = true;
    return Observation([observer] { observer->end(); });
}

// Called for every change, so it finds properties without allocating.
bool Observable::checkKey(QAnyStringView key) const
{
    const auto& properties = keys();
    for (int i = properties.propertyCount(); i-- > 0;) {
        if (key == QLatin1StringView(properties.property(i).name()))
            return true;
    }
    // Only a key that is no property costs a string.
    const auto name = key.toString();
    return hasKey(name)
        || satisfied(false, qUtf8Printable(QStringLiteral("%1 has the key \"%2\"").arg(properties.className(), name)));
}

// `key`, followed by all keys that it depends on, directly or through others.
QStringList Observable::keysBehind(const QString& key) const
{
    QStringList found {key};
    // The list grows while it is gone through. If a depends on b, and b on a and c, it becomes a,
    // b, c; the check for known keys ends such circles.
    for (qsizetype i = 0; i < found.size(); ++i) {
        for (const auto& other : keysAffecting(found[i])) {
            if (!found.contains(other))
                found.append(other);
        }
    }
    return found;
}

// `key` and all keys that depend on it.
QStringList Observable::keysChangedWith(const QString& key) const
{
    QStringList changed {key};
    // Asks the opposite question of keysBehind(): if b depends on a, and c on b, a change of a
    // yields a, b, c. Only properties are found as dependent keys.
    for (int i = 0; i < keys().propertyCount(); ++i) {
        const QString other = keys().property(i).name();
        if (other != key && !keysAffecting(other).isEmpty() && keysBehind(other).contains(key))
            changed.append(other);
    }
    return changed;
}

void Observable::willChange(QAnyStringView key)
{
    // On other threads no old value is stored, since the observers hear of the change only later.
    if (!checkKey(key) || !m_isObserved || QThread::currentThread() != QCoreApplication::instance()->thread())
        return;
    // A copy, because observers may begin or end observations while they are called. Ended ones
    // have a null object and are skipped.
    const auto observers = m_observers;
    const auto name = key.toString();
    for (const auto& observer : observers) {
        if (observer->keys.contains(name))
            observer->tellWillChange();
    }
}

void Observable::didChange(QAnyStringView key, const QList<qsizetype>& indexes)
{
    if (!checkKey(key) || !m_isObserved)
        return;
    const auto name = key.toString();
    if (QThread::currentThread() != QCoreApplication::instance()->thread()) {
        const auto* object = dynamic_cast<const Object*>(this);
        // The queued call holds this pointer, so the object lives until its observers have been
        // told. An object without shared ownership cannot be kept, and its change is not passed
        // on.
        const auto self = object ? object->weak_from_this().lock() : nullptr;
        if (satisfied(self != nullptr, "only shared objects change on other threads"))
            QMetaObject::invokeMethod(
                QCoreApplication::instance(), [this, self, name, indexes] { didChange(name, indexes); },
                Qt::QueuedConnection);
        return;
    }
    const auto observers = m_observers;
    std::optional<QStringList> changedKeys;  // the same for all observers
    for (const auto& observer : observers) {
        if (!observer->object)
            continue;
        if (observer->keyChanged) {
            if (!changedKeys)
                changedKeys = keysChangedWith(name);
            for (const auto& changed : std::as_const(*changedKeys)) {
                // Checked for each key, as the call before may have ended the observation.
                if (observer->object)
                    observer->keyChanged(changed);
            }
        } else if (observer->keys.contains(name)) {
            // Comes before the report, so that the inner observers already follow the new objects
            // when the observer hears of the change.
            observer->observeRest();
            observer->tellChange(
                observer->rest.isEmpty() && name == observer->keys.first() ? indexes : QList<qsizetype>());
        }
    }
}

bool Observable::hasKey(const QString& key) const
{
    return keys().indexOfProperty(key.toUtf8()) >= 0;
}

QVariant Observable::valueForKey(const QString& key) const
{
    // An unknown key has the index -1, which gives an invalid property.
    const auto property = keys().property(keys().indexOfProperty(key.toUtf8()));
    if (!property.isValid())
        return {};
    if (const auto* object = dynamic_cast<const QObject*>(this))
        return property.read(object);
    // Reading from a gadget takes an untyped address. The cast yields the start of the complete
    // object, which can differ from that of this base class.
    return property.readOnGadget(dynamic_cast<const void*>(this));
}

bool Observable::setValueForKey(const QVariant& value, const QString& key)
{
    const auto property = keys().property(keys().indexOfProperty(key.toUtf8()));
    if (!property.isValid() || !property.isWritable())
        return false;
    if (auto* object = dynamic_cast<QObject*>(this))
        return property.write(object, value);
    return property.writeOnGadget(dynamic_cast<void*>(this), value);
}

QVariant Observable::valueForPath(const QString& path) const
{
    return valueForPath(valueForKey(path.section('.', 0, 0)), path.section('.', 1));
}

// Takes one key from the path per step. A list is not a step of its own: the whole remaining path
// is applied to each member, so "clips.name" with two clips gives a list of two names. Members
// without a value stay as invalid entries, which keeps the positions.
QVariant Observable::valueForPath(const QVariant& value, const QString& path)
{
    if (path.isEmpty() || !value.isValid())
        return value;
    if (const auto* object = observableIn(value))
        return object->valueForPath(path);
    if (value.metaType() == QMetaType::fromType<QVariantList>()) {
        QVariantList values;
        for (const auto& member : value.toList())
            values.append(valueForPath(member, path));
        return values;
    }
    const auto key = path.section('.', 0, 0);
    // Any other type converts to an empty map, and the result is invalid.
    const auto member = value.metaType() == QMetaType::fromType<Dictionary>() ? value.value<Dictionary>().value(key)
                                                                             : value.toMap().value(key);
    return valueForPath(member, path.section('.', 1));
}

// Null if the value holds nothing observable. The pointer owns nothing, so something else has to
// keep the object alive while it is used.
Observable* observableIn(const QVariant& value)
{
    if (value.metaType() == QMetaType::fromType<Observable*>())
        return value.value<Observable*>();
    if (value.metaType().flags() & QMetaType::PointerToQObject)
        return dynamic_cast<Observable*>(value.value<QObject*>());
    return dynamic_cast<Observable*>(objectIn(value).get());
}
