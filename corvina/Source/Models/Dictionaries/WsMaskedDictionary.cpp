/*
 * Keeps a node's values, override flags and contains flags in three dictionaries behind one
 * reader-writer lock. The public lookups take the lock and pass on to protected functions that
 * expect it to be held; subclasses change the lookup by overriding those.
 */
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"

#include <algorithm>
#include <mutex>

#include "platform/model/archives/Coder.h"

QVariant WsMaskedDictionary::objectForKey(const Key& key) const
{
    const std::shared_lock lock(m_rwlock);
    return _objectForKey(key);
}

void WsMaskedDictionary::setObjectForKey(const QVariant& value, const Key& key)
{
    const std::unique_lock lock(m_rwlock);
    if (value.isValid())
        m_storeDict.insert(key, value);
    else
        m_storeDict.remove(key);
}

void WsMaskedDictionary::removeObjectForKey(const Key& key)
{
    const std::unique_lock lock(m_rwlock);
    m_storeDict.remove(key);
}

void WsMaskedDictionary::addEntriesFromDictionary(const Dictionary& entries)
{
    const std::unique_lock lock(m_rwlock);
    // Keys that exist already get the new value; flags are not touched.
    m_storeDict.insert(entries);
}

Dictionary WsMaskedDictionary::_dictionaryEntries() const
{
    // Unlike the protected functions with an underscore, this one takes the lock itself, so it
    // must not be called with m_rwlock held.
    const std::shared_lock lock(m_rwlock);
    return m_storeDict;
}

void WsMaskedDictionary::setOverrideForKey(bool overrides, const Key& key)
{
    const std::unique_lock lock(m_rwlock);
    // A false is stored as an entry, too. It reads like a missing flag, but saysNothing() returns
    // false from then on.
    m_overrideDict.insert(key, overrides);
}

bool WsMaskedDictionary::overrideForKey(const Key& key) const
{
    const std::shared_lock lock(m_rwlock);
    return _overrideForKey(key);
}

void WsMaskedDictionary::setContainsForKey(bool contains, const Key& key)
{
    const std::unique_lock lock(m_rwlock);
    m_containsDictionary.insert(key, contains);
}

bool WsMaskedDictionary::containsForKey(const Key& key) const
{
    const std::shared_lock lock(m_rwlock);
    return _containsForKey(key);
}

bool WsMaskedDictionary::saysNothing() const
{
    const std::shared_lock lock(m_rwlock);
    return _saysNothing();
}

QVariant WsMaskedDictionary::activeObjectForKey(const Key& key) const
{
    const std::shared_lock lock(m_rwlock);
    return _activeObjectForKey(key);
}

QVariant WsMaskedDictionary::effectiveObjectForKey(const Key& key) const
{
    const std::shared_lock lock(m_rwlock);
    return _effectiveObjectForKey(key);
}

QVariant WsMaskedDictionary::effectiveObjectForKeyReturnedOwner(
    const Key& key, std::shared_ptr<WsNodeEngine>& owner) const
{
    // An override may ask another node's dictionary while this lock is held, which is why the lock
    // order matters.
    const std::shared_lock lock(m_rwlock);
    return _effectiveObjectForKeyReturnedOwner(key, owner);
}

bool WsMaskedDictionary::effectiveObjectExistsForKey(const Key& key) const
{
    std::shared_ptr<WsNodeEngine> owner;
    // In a dictionary that inherits, a value that only the layout has does not count here, though
    // effectiveObjectForKey() returns it.
    return effectiveObjectForKeyReturnedOwner(key, owner).isValid();
}

std::shared_ptr<WsNodeEngine> WsMaskedDictionary::ownerForEffectiveObjectForKey(const Key&) const
{
    return nullptr;
}

std::shared_ptr<WsMaskedDictionary> WsMaskedDictionary::copy() const
{
    const auto copy = std::make_shared<WsMaskedDictionary>();
    copy->copyFrom(*this);
    return copy;
}

void WsMaskedDictionary::copyFrom(const WsMaskedDictionary& source)
{
    // The source must be another object, because addEntriesFromDictionary() locks this one. The
    // contains flags are then written without this object's lock, which relies on copy() passing a
    // new dictionary that no other thread knows yet. Entries are merged, so the target must also
    // start empty to become a true copy.
    const std::shared_lock lock(source.m_rwlock);
    addEntriesFromDictionary(source.m_storeDict);
    m_containsDictionary = source.m_containsDictionary;
}

QString WsMaskedDictionary::description() const
{
    // Works on a snapshot, so the descriptions of the values run without the lock and may read
    // this dictionary.
    const auto entries = _dictionaryEntries();
    auto keys = entries.keys();
    // Sorted, so that the text does not depend on the order in which the dictionary returns its
    // keys.
    std::sort(keys.begin(), keys.end());
    QString text;
    for (const auto& key : keys) {
        const auto value = entries.value(key);
        const auto object = objectIn(value);
        text += QStringLiteral("    %1 = %2;\n")
                    .arg(key.description(), object ? object->description() : value.toString());
    }
    return QStringLiteral("{\n%1}").arg(text);
}

void WsMaskedDictionary::encodeWithCoder(Coder& coder) const
{
    // One lock covers all three copies, so that the archive gets values and flags of the same
    // moment.
    std::shared_lock lock(m_rwlock);
    const auto values = m_storeDict;
    const auto overrides = m_overrideDict;
    const auto contains = m_containsDictionary;
    lock.unlock();  // encoding a value may read other settings
    coder.encodeObjectForKey(QVariant::fromValue(values), "storeDict");
    coder.encodeObjectForKey(QVariant::fromValue(overrides), "overrideDict");
    coder.encodeObjectForKey(QVariant::fromValue(contains), "containsDictionary");
}

std::shared_ptr<Object> WsMaskedDictionary::initWithCoder(Coder& coder)
{
    const auto values = coder.containsValueForKey("realDict") ? "realDict" : "storeDict";  // older files say realDict
    // If the decoded variant holds no Dictionary, value() gives an empty one; for the flags below,
    // that means all read as false.
    m_storeDict = coder.decodeObjectForKey(values).value<Dictionary>();
    m_overrideDict = coder.decodeObjectForKey("overrideDict").value<Dictionary>();
    m_containsDictionary = coder.decodeObjectForKey("containsDictionary").value<Dictionary>();
    return self(this);
}

QVariant WsMaskedDictionary::_activeObjectForKey(const Key& key) const
{
    // A stored 5 without the contains flag is invalid here, while objectForKey() still returns 5.
    return _containsForKey(key) ? _objectForKey(key) : QVariant();
}

// Here the contains flag decides. WsHierarchicalDictionary replaces this with a lookup that goes
// by the override flag and ignores the contains flag.
QVariant WsMaskedDictionary::_effectiveObjectForKeyReturnedOwner(
    const Key& key, std::shared_ptr<WsNodeEngine>& owner) const
{
    owner.reset();
    return _activeObjectForKey(key);
}

QVariant WsMaskedDictionary::_effectiveObjectForKey(const Key& key) const
{
    // The owner is needed only for the call. Since that call is virtual, a subclass that overrides
    // it changes this lookup as well.
    std::shared_ptr<WsNodeEngine> owner;
    return _effectiveObjectForKeyReturnedOwner(key, owner);
}
