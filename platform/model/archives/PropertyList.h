// Property lists: trees of plain values as definition files, archives and the pasteboard hold them, in the two forms
// that other tools read too. From any thread.
//
// A value is a QVariantMap (a Dictionary with text keys is written alike), a QVariantList, a text, bytes, a number, a
// bool, a date or an ArchiveUid.
#pragma once

#include <QByteArray>
#include <QMetaType>
#include <QString>
#include <QVariant>

enum class PropertyListFormat { Xml = 100, Binary = 200 };

// A reference from one object of a keyed archive to another; nothing else uses it.
struct ArchiveUid {
    quint32 index = 0;
    friend bool operator==(const ArchiveUid&, const ArchiveUid&) = default;
};
Q_DECLARE_METATYPE(ArchiveUid)

// Lists and dictionaries lie at most this deep in each other, when read as when written.
constexpr int maxPropertyListDepth = 512;

// The bytes of a value; equal values give equal bytes. Empty, with the reason in `error`, when there is something in it
// that property lists have no form for. Characters that XML cannot hold are left out there.
QByteArray writePropertyList(const QVariant& value, PropertyListFormat format, QString* error = nullptr);

// The value in bytes of either format; invalid, with the reason in `error`, when they are damaged, nest too deep, or
// would grow out of all proportion.
QVariant readPropertyList(const QByteArray& data, QString* error = nullptr);
