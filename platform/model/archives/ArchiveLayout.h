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

}  // namespace archiveLayout
