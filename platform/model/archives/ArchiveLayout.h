// The format of keyed archives, shared by their writer and reader. An archive is a property list:
//     $version   100000
//     $archiver  "NSKeyedArchiver"
//     $top       the values that were encoded outside of any object, by key
//     $objects   every object once; the first is "$null"
// An object is a dictionary of its fields with a $class. A field holds a number or bytes directly, or an ArchiveUid:
// the index of another object in $objects. Strings, and numbers that are encoded as objects, are members of $objects
// themselves. A class is a dictionary with its $classname and $classes, the list of class names from itself to the
// root.
#pragma once

#include <QString>
#include <QVariant>

#include "platform/base/LargestSizes.h"

namespace archiveLayout {

inline const QString null = QStringLiteral("$null");

// Keys of an archive's single value and of the versions of its classes.
inline const QString rootKey = QStringLiteral("root");
inline const QString classVersionsKey = QStringLiteral("_classVersions");

// Reserved keys begin with "$"; a field name that begins with "$" gets a second one.
inline QString escaped(const QString& key)
{
    return key.startsWith('$') ? '$' + key : key;
}

// How many values these $objects count as: see largest::valuesInConcert. A number that several lists refer to is
// written once for each, and still counts the same.
inline quint64 numValuesIn(const QVariantList& objects)
{
    quint64 count = 0;
    for (const auto& object : objects) {
        const auto* fields =
            object.typeId() == QMetaType::QVariantMap ? static_cast<const QVariantMap*>(object.constData()) : nullptr;
        if (!fields)
            continue;
        count += largest::valuesOfObject;
        for (const auto& field : *fields)
            if (field.typeId() == QMetaType::QVariantList)
                count += largest::valuesOfMember * quint64(static_cast<const QVariantList*>(field.constData())->size());
    }
    return count;
}

}  // namespace archiveLayout
