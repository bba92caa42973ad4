// The layout of a keyed archive, as its writer and its reader share it. The archive is a property list:
//     $version   100000
//     $archiver  "NSKeyedArchiver"
//     $top       the values that were encoded outside of any object, by key
//     $objects   every object once; the first is "$null"
// A shared or plain object is a dictionary of its fields with a $class; a field holds a number or bytes in place, or an
// ArchiveUid, the place of another object in $objects. Texts, and numbers that stand as objects, are members of
// $objects themselves. A class is a dictionary with its $classname and, from itself to the root, its $classes.
#pragma once

#include <QString>

namespace archiveLayout {

// Objects lie in each other at most this deep, when written as when read.
constexpr int maxDepth = 1000;

inline const QString null = QStringLiteral("$null");

// The key of an archive's only value, and that of the versions of its classes.
inline const QString rootKey = QStringLiteral("root");
inline const QString classVersionsKey = QStringLiteral("_classVersions");

// The layout's own keys begin with "$"; a field whose name does too gets a second one.
inline QString escaped(const QString& key)
{
    return key.startsWith('$') ? '$' + key : key;
}

}  // namespace archiveLayout
