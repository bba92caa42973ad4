/*
 * Turns the flat object table of a keyed archive back into a graph of values, on demand. The
 * constructor parses the property list into m_objects and m_top. A decode call then looks up its
 * key in the fields of the object being read, and objectAt() follows the reference into the table
 * and keeps the result for later references. While an object is read, read() points m_fields and
 * m_entry at it, and the class functions it calls come back through the same decode methods, so
 * the recursion runs through this shared state. Damage found on the way ends in an ArchiveError.
 */
#include "platform/model/archives/KeyedUnarchiver.h"

#include <QScopeGuard>

#include "platform/base/LargestSizes.h"
#include "platform/model/archives/ArchiveLayout.h"
#include "platform/model/archives/PropertyList.h"

namespace {

[[noreturn]] void refuse(const QString& problem)
{
    throw ArchiveError(QStringLiteral("The archive is damaged: %1").arg(problem));
}

// An invalid variant has another meta type, so a missing field gives nullopt just like a plain
// value does.
std::optional<quint32> referenceIn(const QVariant& value)
{
    if (value.metaType() != QMetaType::fromType<ArchiveUid>())
        return std::nullopt;
    return static_cast<const ArchiveUid*>(value.constData())->index;
}

}  // namespace

KeyedUnarchiver::KeyedUnarchiver(const QByteArray& data)
{
    QString problem;
    const auto archive = readPropertyList(data, &problem).toMap();
    if (const auto objects = archive.value("$objects"); objects.typeId() == QMetaType::QVariantList)
        m_objects = objects.toList();  // toList() would split a string into its characters
    m_top = archive.value("$top").toMap();
    // Catches both data that could not be parsed, where `problem` has the reason, and a readable
    // property list without a usable object list.
    if (m_objects.isEmpty())
        refuse(problem.isEmpty() ? QStringLiteral("it holds no objects.") : problem);
    // The vector must not be resized after this: objectAt(), read() and m_entry hold references
    // into it across recursive calls.
    m_entries.resize(size_t(m_objects.size()));
    // m_fields still points at m_top here. If the archive has no versions, the map stays empty and
    // versionForClassName() returns 0.
    m_classVersions = decodeObjectForKey(archiveLayout::classVersionsKey).toMap();
}

QVariant KeyedUnarchiver::unarchivedObject(const QByteArray& data, CoderDelegate* delegate)
{
    KeyedUnarchiver unarchiver(data);
    unarchiver.setDelegate(delegate);
    return unarchiver.decodeObjectForKey(archiveLayout::rootKey);
}

quint64 KeyedUnarchiver::numValues() const { return archiveLayout::numValuesIn(m_objects); }

int KeyedUnarchiver::versionForClassName(const QString& className)
{
    return m_classVersions.value(className).toInt();
}

void KeyedUnarchiver::setClassForClassName(const ClassInfo* readAs, const QString& className)
{
    // Consulted before the ClassRegistry, and a null `readAs` falls back to it. Entries that have
    // already been read keep their values, so call this before decoding.
    m_classes[className] = readAs;
}

bool KeyedUnarchiver::containsValueForKey(const QString& key)
{
    return m_fields->contains(archiveLayout::escaped(key));
}

QVariant KeyedUnarchiver::decodeObjectForKey(const QString& key)
{
    const auto value = m_fields->value(archiveLayout::escaped(key));
    if (!value.isValid())
        return {};
    if (const auto index = referenceIn(value))
        return objectAt(*index);
    refuse(QStringLiteral("\"%1\" is no object.").arg(key));
}

QVariant KeyedUnarchiver::decodePlainForKey(const QString& key)
{
    // Takes both forms: a value stored in the field itself, and a reference to one in the object
    // table. A missing key gives an invalid variant.
    const auto value = m_fields->value(archiveLayout::escaped(key));
    const auto index = referenceIn(value);
    return index ? objectAt(*index) : value;
}

QVariant KeyedUnarchiver::objectAt(quint32 index)
{
    if (index >= m_entries.size())
        refuse(QStringLiteral("it refers to an object that it does not hold."));
    auto& entry = m_entries[index];
    // Lists and value types stay in this state until they are complete, so a list that refers to
    // its own index ends here. Shared objects are marked as Read early and may form cycles.
    if (entry.state == Entry::Reading)
        refuse(QStringLiteral("a value contains itself."));
    if (entry.state == Entry::Unread) {
        const auto& content = m_objects.at(index);
        entry.size = 1;
        if (content.typeId() == QMetaType::QVariantMap)
            read(entry, content.toMap());
        else if (content.typeId() == QMetaType::QVariantList || referenceIn(content))
            refuse(QStringLiteral("it holds an object without a class."));
        else if (content != archiveLayout::null)
            entry.value = content;
        entry.state = Entry::Read;
    }
    // read() has restored m_entry by now, so this is the object that holds the reference. Repeated
    // references add the full size again: a list of three numbers has size 4, and a list that
    // refers to it twice has 1 + 4 + 4 = 9. This catches small archives that would unfold into
    // huge values.
    if (m_entry) {
        m_entry->size += entry.size;
        if (m_entry->size > largest::valuesInArchive)  // of lists that contain each other repeatedly
            refuse(QStringLiteral("a value is too large."));
    }
    return entry.value;
}

void KeyedUnarchiver::read(Entry& entry, const QVariantMap& fields)
{
    // Each level uses the call stack, so this limit has to be checked before anything is read
    // recursively.
    if (m_depth >= largest::nestedObjects)
        refuse(QStringLiteral("its objects lie too deep in each other."));
    // The class entry is looked up in m_objects directly, not through objectAt(), so it is neither
    // decoded as a value nor counted in the size.
    const auto classIndex = referenceIn(fields.value("$class"));
    if (!classIndex || *classIndex >= m_entries.size())
        refuse(QStringLiteral("it holds an object without a class."));
    const auto className = m_objects.at(*classIndex).toMap().value("$classname").toString();

    ++m_depth;
    auto* outerFields = std::exchange(m_fields, &fields);
    auto* outerEntry = std::exchange(m_entry, &entry);
    // Runs on exceptions too. Otherwise m_fields would point to a map that is gone once objectAt()
    // has returned.
    const auto leave = qScopeGuard([&] {
        --m_depth;
        m_fields = outerFields;
        m_entry = outerEntry;
    });
    entry.state = Entry::Reading;
    try {
        // Built-in collections, strings, data and nulls come first, so setClassForClassName()
        // cannot replace them.
        if (auto value = readPlatformValue(className)) {
            entry.value = *value;
            return;
        }
        const auto* info = m_classes.value(className);
        if (!info)
            info = ClassRegistry::find(className);
        if (info && info->decodeValue)
            entry.value = info->decodeValue(*this);
        else if (info && info->create)
            readSharedObject(entry, *info);
        else if (!info && m_delegate && m_delegate->leavesOutUnknownClass(className))
            entry.value = {};
        else
            refuse(QStringLiteral("it names the unknown class \"%1\".").arg(className));
    } catch (...) {
        // Makes the entry Unread again. Otherwise a later request would report that the value
        // contains itself.
        entry = {};
        throw;
    }
}

void KeyedUnarchiver::readSharedObject(Entry& entry, const ClassInfo& info)
{
    // Store the object first: objects that it reads may refer back to it.
    const auto object = info.create();
    entry.value = variantOf(object);
    entry.state = Entry::Read;
    // What initWithCoder() returns replaces the stored object for later references. The delegate
    // is asked only about a valid result.
    auto value = variantOf(object->initWithCoder(*this));
    entry.value = m_delegate && value.isValid() ? m_delegate->didDecodeObject(value) : value;
    // Drops what objectAt() added while the object read its members: ten references to this object
    // add ten to a list, however much it holds.
    entry.size = 1;
}

std::optional<QVariant> KeyedUnarchiver::readPlatformValue(const QString& className)
{
    if (!className.startsWith("NS"))
        return std::nullopt;
    // "NSMutableArray" and "NSArray" both become "Array", so mutable and immutable variants are
    // read alike.
    const auto name = className.startsWith("NSMutable") ? className.sliced(9) : className.sliced(2);
    if (name == "Array")
        return referredObjects("NS.objects");
    if (name == "Dictionary") {
        const auto keys = referredObjects("NS.keys");
        const auto values = referredObjects("NS.objects");
        if (keys.size() != values.size())
            refuse(QStringLiteral("a dictionary has not as many keys as values."));
        Dictionary dictionary;
        if (!keys.isEmpty())
            dictionary.reserve(keys.size());  // reserve(0) would allocate memory
        for (qsizetype i = 0; i < keys.size(); ++i)
            dictionary.insert(Key::fromVariant(keys[i]), values[i]);
        return QVariant::fromValue(dictionary);
    }
    if (name == "Set") {
        KeySet set;
        for (const auto& member : referredObjects("NS.objects"))
            set.insert(Key::fromVariant(member));
        return QVariant::fromValue(set);
    }
    if (name == "String")
        return decodePlainForKey("NS.string").toString();
    if (name == "Data")
        return decodePlainForKey("NS.data").toByteArray();
    // An optional that holds an invalid variant: the class is known and its value is null, whereas
    // nullopt lets read() search further.
    if (name == "Null")
        return QVariant();
    return std::nullopt;
}

QVariantList KeyedUnarchiver::referredObjects(const QString& key)
{
    // A missing field gives an empty list, and so an empty collection.
    const auto references = m_fields->value(key).toList();
    QVariantList objects;
    objects.reserve(references.size());
    for (const auto& reference : references) {
        const auto index = referenceIn(reference);
        if (!index)
            refuse(QStringLiteral("a collection holds something that is no object."));
        objects.append(objectAt(*index));
    }
    return objects;
}
