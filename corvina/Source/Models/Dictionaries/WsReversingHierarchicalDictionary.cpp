#include "corvina/Source/Models/Dictionaries/WsReversingHierarchicalDictionary.h"

#include <algorithm>
#include <mutex>

#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/model/archives/Coder.h"

namespace {

bool holds(const QVariantList& list, const ObjectRef& object)
{
    return std::ranges::any_of(list, [&](const auto& member) { return ObjectRef(objectIn(member)) == object; });
}

}  // namespace

QVariantList WsReversingHierarchicalDictionary::objectsForKey(const Key& key) const
{
    const std::shared_lock lock(m_rwlock);
    return _objectsForKey(key);
}

void WsReversingHierarchicalDictionary::setObjectAtIndexForKey(const ObjectRef& object, size_t index, const Key& key)
{
    const std::unique_lock lock(m_rwlock);
    _setObjectAtIndexForKey(object, index, key);
}

void WsReversingHierarchicalDictionary::addObjectForKey(const ObjectRef& object, const Key& key)
{
    const std::unique_lock lock(m_rwlock);
    _setObjectAtIndexForKey(object, size_t(_objectsForKey(key).size()), key);
}

void WsReversingHierarchicalDictionary::_setObjectAtIndexForKey(const ObjectRef& object, size_t index, const Key& key)
{
    auto list = _objectsForKey(key);
    if (!object || (holds(list, object) && !m_optimizingNode))
        return;
    if (index < size_t(list.size())) {
        auto& slot = list[qsizetype(index)];
        _removeReverse(slot, key);
        slot = QVariant::fromValue(object);
    } else {
        list.append(QVariant::fromValue(object));
    }
    m_storeDict.insert(key, list);
    _addReverse(object, key);
}

void WsReversingHierarchicalDictionary::insertObjectAtIndexForKey(const ObjectRef& object, size_t index, const Key& key)
{
    const std::unique_lock lock(m_rwlock);
    auto list = _objectsForKey(key);
    if (!object || holds(list, object))
        return;
    list.insert(qsizetype(std::min(index, size_t(list.size()))), QVariant::fromValue(object));
    m_storeDict.insert(key, list);
    _addReverse(object, key);
}

void WsReversingHierarchicalDictionary::removeObjectAtIndexForKey(size_t index, const Key& key)
{
    const std::unique_lock lock(m_rwlock);
    auto list = _objectsForKey(key);
    if (index < size_t(list.size()))
        _removeReverse(list.takeAt(qsizetype(index)), key);
    if (list.isEmpty())
        m_storeDict.remove(key);
    else
        m_storeDict.insert(key, list);
}

void WsReversingHierarchicalDictionary::removeObjectsForKey(const Key& key)
{
    const std::unique_lock lock(m_rwlock);
    _removeObjectsForKey(key);
}

void WsReversingHierarchicalDictionary::_removeObjectsForKey(const Key& key)
{
    const auto removed = _objectsForKey(key);
    for (const auto& object : removed)
        _removeReverse(object, key);
    m_storeDict.remove(key);
}

void WsReversingHierarchicalDictionary::_removeReverse(const QVariant& object, const Key& key)
{
    const auto removed = objectIn(object);
    const auto [begin, end] = std::as_const(m_reverseMap).equal_range(removed->hash());
    const auto place = std::find_if(
        begin, end, [&](const Place& one) { return one.object.get() == removed && one.key == key; });
    if (place != end)
        m_reverseMap.erase(place);
}

void WsReversingHierarchicalDictionary::setObjectsForKey(const QVariantList& objects, const Key& key)
{
    const std::unique_lock lock(m_rwlock);
    _removeObjectsForKey(key);
    for (const auto& object : objects)
        _setObjectAtIndexForKey(objectIn(object), size_t(_objectsForKey(key).size()), key);
}

void WsReversingHierarchicalDictionary::addEntriesFromDictionary(const Dictionary& lists)
{
    for (auto list = lists.begin(); list != lists.end(); ++list)
        for (const auto& object : list->toList())
            addObjectForKey(objectIn(object), list.key());
}

QVariantList WsReversingHierarchicalDictionary::objectEnumerator() const
{
    const auto lists = _dictionaryEntries();
    QVariantList objects;
    for (const auto& list : lists)
        objects += list.toList();
    return objects;
}

WsReversingHierarchicalDictionary::CountedKeys WsReversingHierarchicalDictionary::reverseMapObjectForKey(
    const ObjectRef& object) const
{
    const std::shared_lock lock(m_rwlock);
    return _reverseMapObjectForKey(object);
}

WsReversingHierarchicalDictionary::CountedKeys WsReversingHierarchicalDictionary::_reverseMapObjectForKey(
    const ObjectRef& object) const
{
    CountedKeys keys;
    const auto [begin, end] = m_reverseMap.equal_range(object ? object->hash() : 0);
    for (auto place = begin; place != end; ++place)
        if (place->object == object)
            ++keys[place->key];
    return keys;
}

KeySet WsReversingHierarchicalDictionary::allReverseKeysForObject(const ObjectRef& object) const
{
    const std::shared_lock lock(m_rwlock);
    return _allReverseKeysForObject(object);
}

KeySet WsReversingHierarchicalDictionary::_allReverseKeysForObject(const ObjectRef& object) const
{
    const auto own = _reverseMapObjectForKey(object);
    KeySet keys(own.keyBegin(), own.keyEnd());
    if (const auto parent = _parentMap())
        keys += parent->allReverseKeysForObject(object);
    return keys;
}

KeySet WsReversingHierarchicalDictionary::effectiveReverseKeysForObject(const ObjectRef& object) const
{
    const std::shared_lock lock(m_rwlock);
    auto keys = _allReverseKeysForObject(object);
    if (const auto defaults = _defaultsMap())
        keys += defaults->allReverseKeysForObject(object);
    keys.removeIf([&](const Key& key) { return !holds(_effectiveObjectForKey(key).toList(), object); });
    return keys;
}

KeySet WsReversingHierarchicalDictionary::nonDefaultEffectiveMappedKeys() const
{
    const std::shared_lock lock(m_rwlock);
    return _nonDefaultEffectiveMappedKeys();
}

KeySet WsReversingHierarchicalDictionary::_nonDefaultEffectiveMappedKeys() const
{
    KeySet keys(m_storeDict.keyBegin(), m_storeDict.keyEnd());
    if (const auto parent = _parentMap())
        keys += parent->nonDefaultEffectiveMappedKeys();
    return keys;
}

KeySet WsReversingHierarchicalDictionary::effectiveMappedKeys() const
{
    const std::shared_lock lock(m_rwlock);
    auto keys = _nonDefaultEffectiveMappedKeys();
    if (const auto defaults = _defaultsMap())
        keys += defaults->nonDefaultEffectiveMappedKeys();
    return keys;
}

QString WsReversingHierarchicalDictionary::reverseMapDescription() const
{
    const std::shared_lock lock(m_rwlock);
    QStringList lines;
    for (const auto& place : m_reverseMap)
        lines.append(QStringLiteral("    %1 = %2;\n").arg(place.object->description(), place.key.description()));
    lines.sort();
    return QStringLiteral("{\n%1}").arg(lines.join(QString()));
}

QVariant WsReversingHierarchicalDictionary::objectForKey(const Key&) const
{
    logText("Not supported for this object type. (objectForKey:)");
    return {};
}

void WsReversingHierarchicalDictionary::setObjectForKey(const QVariant&, const Key&)
{
    logText("Not supported for this object type. (setObject:forKey:)");
}

std::shared_ptr<WsMaskedDictionary> WsReversingHierarchicalDictionary::copy() const
{
    const auto copy = std::make_shared<WsReversingHierarchicalDictionary>();
    copy->copyFrom(*this);
    return copy;
}

std::shared_ptr<Object> WsReversingHierarchicalDictionary::copyConvertingObjects(const ObjectConversion& convert) const
{
    const auto copy = std::make_shared<WsReversingHierarchicalDictionary>();
    copy->copyFrom(*this);
    const auto lists = _dictionaryEntries();
    for (auto list = lists.begin(); list != lists.end(); ++list)
        copy->setObjectsForKey(convert(*list).toList(), list.key());
    const std::shared_lock lock(m_rwlock);
    copy->m_overrideDict = m_overrideDict;
    return copy;
}

void WsReversingHierarchicalDictionary::encodeWithCoder(Coder& coder) const
{
    std::shared_lock lock(m_rwlock);
    const bool isTooLarge = m_reverseMap.size() > largest::mappingsInNode;
    lock.unlock();
    if (isTooLarge)  // it could not be read again
        throw ArchiveError(QStringLiteral("A patch has more than %1 mappings.").arg(largest::mappingsInNode));
    WsHierarchicalDictionary::encodeWithCoder(coder);
}

// In older archives, an entry can be a single mapping instead of a list.
std::shared_ptr<Object> WsReversingHierarchicalDictionary::initWithCoder(Coder& coder)
{
    WsHierarchicalDictionary::initWithCoder(coder);
    m_reverseMap.clear();
    qsizetype numObjects = 0;
    for (auto entry = m_storeDict.begin(); entry != m_storeDict.end();) {
        QVariantList objects = objectIn(*entry) ? QVariantList {*entry} : entry->toList();
        objects.removeIf([](const QVariant& object) { return !objectIn(object); });
        if ((numObjects += objects.size()) > largest::mappingsInNode)
            throw ArchiveError(QStringLiteral("The archive holds more mappings than any layout has."));
        for (const auto& object : objects)
            _addReverse(objectIn(object), entry.key());
        *entry = objects;
        entry = objects.isEmpty() ? m_storeDict.erase(entry) : std::next(entry);
    }
    return self(this);
}

std::shared_ptr<WsReversingHierarchicalDictionary> WsReversingHierarchicalDictionary::_parentMap() const
{
    return std::dynamic_pointer_cast<WsReversingHierarchicalDictionary>(_parentDictionary());
}

std::shared_ptr<WsReversingHierarchicalDictionary> WsReversingHierarchicalDictionary::_defaultsMap() const
{
    return std::dynamic_pointer_cast<WsReversingHierarchicalDictionary>(_defaultsDictionary());
}
