// Writes and reads the fields of objects under keys. Encoding and decoding code sees only this class, so that it serves
// plain archives and those that are split over a directory alike.
#pragma once

#include <QByteArray>
#include <QString>
#include <QVariant>
#include <stdexcept>

#include "platform/model/Object.h"

// A damaged archive. Caught where the file was opened.
class ArchiveError : public std::runtime_error {
public:
    explicit ArchiveError(const QString& text) : std::runtime_error(text.toStdString()) {}
    QString text() const { return QString::fromStdString(what()); }
};

class Coder {
public:
    virtual ~Coder();

    // Writing. An object that was written before becomes a reference to it. A conditional object is written only when
    // something else in the archive writes it for good; otherwise it reads as none.
    virtual void encodeObjectForKey(const QVariant& value, const QString& key) = 0;
    virtual void encodeConditionalObjectForKey(const QVariant& value, const QString& key) = 0;
    virtual void encodeBoolForKey(bool value, const QString& key) = 0;
    virtual void encodeIntForKey(qint32 value, const QString& key) = 0;
    virtual void encodeInt64ForKey(qint64 value, const QString& key) = 0;
    virtual void encodeFloatForKey(float value, const QString& key) = 0;
    virtual void encodeDoubleForKey(double value, const QString& key) = 0;
    virtual void encodeBytesForKey(const QByteArray& value, const QString& key) = 0;
    template <typename T>
    void encodeObjectForKey(const std::shared_ptr<T>& object, const QString& key)
    {
        encodeObjectForKey(variantOf(object), key);
    }
    template <typename T>
    void encodeConditionalObjectForKey(const std::shared_ptr<T>& object, const QString& key)
    {
        encodeConditionalObjectForKey(variantOf(object), key);
    }

    // Reading. An absent key reads as none, 0, false or empty. Any number reads as any other number type;
    // decodeObjectForKey() throws ArchiveError for a number that was written with encodeIntForKey() and its like.
    virtual bool containsValueForKey(const QString& key) = 0;
    virtual QVariant decodeObjectForKey(const QString& key) = 0;
    virtual bool decodeBoolForKey(const QString& key) = 0;
    virtual qint32 decodeIntForKey(const QString& key) = 0;
    virtual qint64 decodeInt64ForKey(const QString& key) = 0;
    virtual float decodeFloatForKey(const QString& key) = 0;
    virtual double decodeDoubleForKey(const QString& key) = 0;
    virtual QByteArray decodeBytesForKey(const QString& key) = 0;
    // The object under the key when it is a T, else null.
    template <typename T>
    std::shared_ptr<T> decodeObjectForKey(const QString& key)
    {
        return objectIn<T>(decodeObjectForKey(key));
    }
    // The version that the class had when the archive was written; 0 when the archive does not say.
    virtual int versionForClassName(const QString& className);

    // Split coding. Where allowsSplitCoding() is true, packages are folders, archives are files in them, and external
    // objects and collections hold references to objects that live elsewhere. A plain coder ignores the structure and
    // writes everything in place, as the defaults here do.
    virtual bool allowsSplitCoding() const { return false; }
    virtual void openPackageNamed(const QString&) {}
    virtual void closePackage() {}
    virtual void openArchiveNamed(const QString&) {}
    virtual void closeArchive() {}
    virtual void encodeExternalObjectForKey(const QVariant& object, const QString& key);
    virtual QVariant decodeExternalObjectForKey(const QString& key);
    virtual void encodeExternalCollectionForKey(const QVariant& collection, const QString& key);
    virtual QVariant decodeExternalCollectionForKey(const QString& key);
    virtual void encodeAuxiliaryDataOfTypeForKey(const QByteArray& data, const QString& type, const QString& key);
    virtual QByteArray decodeAuxiliaryDataForKeyOfType(const QString& key, const QString& type);
};
