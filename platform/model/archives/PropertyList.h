// Property lists: trees of plain values in definition files, archives and on the clipboard, in the standard binary and
// XML formats. Thread-safe.
//
// A value is a QVariantMap (or a Dictionary with string keys), a QVariantList, a string, bytes, a number, a bool, a
// date or an ArchiveUid.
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

// Serialises a value; equal values give equal bytes. Returns empty data, with the reason in `error`, if it exceeds a
// limit of LargestSizes.h, or contains a type that property lists do not support. Characters that XML cannot represent
// are dropped in that format.
QByteArray writePropertyList(const QVariant& value, PropertyListFormat format, QString* error = nullptr);

// Parses either format. Returns an invalid QVariant, with the reason in `error`, if the data are damaged or exceed a
// limit.
QVariant readPropertyList(const QByteArray& data, QString* error = nullptr);
