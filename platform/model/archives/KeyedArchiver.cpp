/*
 * Turns a graph of values into the flat $objects list of a keyed archive, where everything refers
 * to everything else by index. indexOf() is the centre: it returns the index of a value and writes
 * it first if necessary, and encoding an object's fields leads back to it through
 * encodeObjectForKey(). m_fields and m_owner name the object whose fields are being written, and
 * writeFields() switches them for each nested one. Tables of written objects, texts, classes and
 * shared collections keep these from being written again. finishEncoding() comes last, as it
 * settles the conditional references and produces the bytes.
 */
#include "platform/model/archives/KeyedArchiver.h"

#include <QScopeGuard>
#include <algorithm>
#include <memory>

#include "platform/base/LargestSizes.h"
#include "platform/model/archives/ArchiveLayout.h"

namespace {

QVariant reference(quint32 index)
{
    return QVariant::fromValue(ArchiveUid { index });
}

// Gives sets and dictionaries an order in the archive that does not depend on how the container
// stores them.
QList<Key> sorted(QList<Key> keys)
{
    std::sort(keys.begin(), keys.end());
    return keys;
}

template <typename Collection>
const void* sharedPlace(const QVariant& value)
{
    const auto& collection = *static_cast<const Collection*>(value.constData());
    // Copies of a Qt container share their memory until one is changed, so the address of the
    // first member identifies the contents. An empty container has no first member to point to.
    return collection.isEmpty() || collection.isDetached() ? nullptr : std::addressof(*collection.constBegin());
}

// Where the members of a list, set or dictionary lie in memory. Null if no other value shares them.
const void* placeOfSharedMembers(const QVariant& value)
{
    const auto type = value.metaType();
    return type == QMetaType::fromType<QVariantList>() ? sharedPlace<QVariantList>(value)
        : type == QMetaType::fromType<Dictionary>()    ? sharedPlace<Dictionary>(value)
        : type == QMetaType::fromType<KeySet>()        ? sharedPlace<KeySet>(value)
                                                       : nullptr;
}

}  // namespace

QByteArray KeyedArchiver::archivedData(const QVariant& value, PropertyListFormat format, CoderDelegate* delegate)
{
    KeyedArchiver archiver(format);
    archiver.setDelegate(delegate);
    archiver.encodeObjectForKey(value, archiveLayout::rootKey);
    return archiver.finishEncoding();
}

void KeyedArchiver::encodeObjectForKey(const QVariant& value, const QString& key)
{
    m_fields->insert(archiveLayout::escaped(key), reference(indexOf(value)));
}

void KeyedArchiver::encodeConditionalObjectForKey(const QVariant& value, const QString& key)
{
    const auto object = objectIn(value);
    if (!object) {
        encodeObjectForKey(value, key);
        return;
    }
    // Index 0 is "$null". It stands in until finishEncoding() knows whether the object was
    // written, which may happen long after this call.
    m_fields->insert(archiveLayout::escaped(key), reference(0));
    m_conditionals.push_back({ object, m_owner, archiveLayout::escaped(key) });
}

void KeyedArchiver::encodePlainForKey(const QVariant& value, const QString& key)
{
    m_fields->insert(archiveLayout::escaped(key), value);
}

QByteArray KeyedArchiver::finishEncoding()
{
    // This adds entries to $objects itself, so it must happen before the property list is put
    // together.
    if (!m_classVersions.isEmpty())
        encodeObjectForKey(m_classVersions, archiveLayout::classVersionsKey);
    for (const auto& [object, owner, key] : m_conditionals) {
        // An object that nothing else encoded has no entry here, which gives index 0 and thus
        // null.
        const auto index = m_written.value(object.get().get()).index;
        if (owner == 0) {
            m_top[key] = reference(index);
        } else {
            // toMap() returns a copy, so the changed fields have to be put back.
            auto fields = m_objects[owner].toMap();
            fields[key] = reference(index);
            m_objects[owner] = fields;
        }
    }
    QString problem;
    const auto data = writePropertyList(QVariantMap {
        { "$version", 100000 },
        { "$archiver", "NSKeyedArchiver" },
        { "$top", m_top },
        { "$objects", m_objects },
    }, m_format, &problem);
    if (data.isEmpty())
        throw ArchiveError(problem);
    return data;
}

quint64 KeyedArchiver::numValues() const { return archiveLayout::numValuesIn(m_objects); }

quint32 KeyedArchiver::indexOf(const QVariant& value)
{
    if (!value.isValid())
        return 0;
    ++m_depth;
    const auto leave = qScopeGuard([this] { --m_depth; });
    // Each level of nesting takes several C++ calls, so the limit ends the recursion with an error
    // that can be caught before the stack runs out. The guard above lowers the count again even
    // when this throws.
    if (m_depth > largest::nestedObjects)
        throw ArchiveError(QStringLiteral("The objects lie too deep in each other to be archived."));

    const auto* place = placeOfSharedMembers(value);
    if (!place)
        return writeValue(value);
    if (const auto found = m_collections.constFind(place); found != m_collections.constEnd())
        return found->index;
    const auto index = writeValue(value);
    // The value is kept with its index so that its memory stays in use. Otherwise a later
    // collection could get the same address and be mistaken for this one.
    m_collections.insert(place, {value, index});
    return index;
}

quint32 KeyedArchiver::writeValue(const QVariant& value)
{
    const auto type = value.metaType();
    if (type == QMetaType::fromType<ObjectRef>()) {
        const auto object = objectIn(value);
        return object ? indexOfObject(object) : 0;
    }
    if (type == QMetaType::fromType<QString>())
        return indexOfText(value.toString());
    if (type == QMetaType::fromType<QVariantList>() || type == QMetaType::fromType<QStringList>())
        return writeCollection("NSArray", value.toList());
    QVariantList keys, members;
    if (type == QMetaType::fromType<KeySet>()) {
        for (const auto& key : sorted(value.value<KeySet>().values()))
            members.append(key.toVariant());
        return writeCollection("NSSet", members);
    }
    if (type == QMetaType::fromType<Dictionary>() || type == QMetaType::fromType<QVariantMap>()) {
        const auto dictionary = value.value<Dictionary>();
        // Keys and members are appended in step: the key at a position in NS.keys belongs to the
        // member at the same position in NS.objects.
        for (const auto& key : sorted(dictionary.keys())) {
            keys.append(key.toVariant());
            members.append(dictionary[key]);
        }
        return writeCollection("NSDictionary", members, &keys);
    }
    if (const auto* info = ClassRegistry::infoOf(type))
        return writeFields(write({}), *info, [&] { info->encodeValue(value, *this); });
    // A number or bytes. Types that property lists do not support are rejected later.
    return write(value);
}

quint32 KeyedArchiver::indexOfObject(const std::shared_ptr<Object>& object)
{
    if (const auto found = m_written.constFind(object.get()); found != m_written.constEnd())
        return found->index;

    if (m_delegate) {
        const auto replacement = m_delegate->willEncodeObject(variantOf(object));
        // The replacement goes through indexOf() and is offered to the delegate in turn, so the
        // delegate must return it unchanged then; two objects that replace each other would
        // recurse up to the depth limit. An invalid replacement is written as null.
        if (objectIn(replacement) != object) {
            const auto index = indexOf(replacement);
            m_written.insert(object.get(), { object, index });
            return index;
        }
    }
    const auto* info = ClassRegistry::infoOf(*object);
    if (!info) {
        const auto name = ClassRegistry::nameOf(*object);
        throw ArchiveError(QStringLiteral("Objects of the class %1 cannot be archived.").arg(name));
    }
    const auto index = write({});
    // The index is reserved and recorded before the fields are encoded, so that cycles end: if a
    // parent has index 5 and its child refers back to it, the child finds 5 here instead of
    // encoding the parent again.
    m_written.insert(object.get(), { object, index });
    return writeFields(index, *info, [&] { object->encodeWithCoder(*this); });
}

quint32 KeyedArchiver::indexOfText(const QString& text)
{
    if (const auto found = m_texts.constFind(text); found != m_texts.constEnd())
        return *found;
    // The string "$null" stands for null in $objects, so a real string with this text needs another form.
    const auto index = text == archiveLayout::null
        ? writeFields(write({}), { .name = "NSString" }, [&] { encodePlainForKey(text, "NS.string"); })
        : write(text);
    m_texts.insert(text, index);
    return index;
}

quint32 KeyedArchiver::indexOfClass(const ClassInfo& info)
{
    if (const auto found = m_classes.constFind(info.name); found != m_classes.constEnd())
        return *found;
    QStringList names;
    // Versions are collected for the base classes too, as each may have encoded fields of its own.
    // A class C of version 2 with a base B of version 0 lists C, B and NSObject, but only C gets a
    // version.
    for (const auto* each = &info; each; each = each->base) {
        names.append(each->name);
        if (each->version != 0)
            m_classVersions[each->name] = each->version;
    }
    names.append("NSObject");
    const auto index = write(QVariantMap { { "$classname", info.name }, { "$classes", names } });
    m_classes.insert(info.name, index);
    return index;
}

quint32 KeyedArchiver::write(const QVariant& content)
{
    // References hold positions in this list, so entries may be filled in later but must not be
    // removed or moved.
    m_objects.append(content);
    return quint32(m_objects.size() - 1);
}

// Fills the entry `index`, which is reserved for this object, with the fields that `encode` writes.
quint32 KeyedArchiver::writeFields(quint32 index, const ClassInfo& info, const std::function<void()>& encode)
{
    QVariantMap fields { { "$class", reference(indexOfClass(info)) } };
    // Nested objects call this function again while `encode` runs. The guard returns to the outer
    // object's fields afterwards, also if an ArchiveError passes through.
    auto* outerFields = std::exchange(m_fields, &fields);
    const auto outerOwner = std::exchange(m_owner, index);
    const auto leave = qScopeGuard([&] {
        m_fields = outerFields;
        m_owner = outerOwner;
    });
    encode();
    // Stored only now, by index: nested objects append to m_objects meanwhile, which can move its
    // entries in memory.
    m_objects[index] = fields;
    return index;
}

quint32 KeyedArchiver::writeCollection(const char* className, const QVariantList& members, const QVariantList* keys)
{
    const auto references = [this](const QVariantList& values) {
        QVariantList list;
        list.reserve(values.size());
        for (const auto& value : values)
            list.append(reference(indexOf(value)));
        return list;
    };
    return writeFields(write({}), { .name = className }, [&] {
        if (keys)
            m_fields->insert("NS.keys", references(*keys));
        m_fields->insert("NS.objects", references(members));
    });
}
