// Writes and reads the fields of objects under keys. Encoding and decoding code sees only this class, so that it serves
// plain archives and those that are split over a directory alike.
#pragma once

#include <QByteArray>
#include <QString>
#include <QVariant>
#include <stdexcept>

#include "platform/model/archives/ClassRegistry.h"
#include "platform/model/values/Object.h"

class Coder;

// A damaged archive, or an object that cannot be archived. Caught where the file was opened or is saved.
class ArchiveError : public std::runtime_error {
public:
    explicit ArchiveError(const QString& text) : std::runtime_error(text.toStdString()) {}
    QString text() const { return QString::fromStdString(what()); }
};

// What the owner of a coder tells it, and what decoding code asks of the file's reader: a program derives its delegate
// from this class, and objects find it with dynamic_cast<MyDelegate*>(coder.delegate()).
class CoderDelegate {
public:
    virtual ~CoderDelegate();

    // Told of each shared object once, before it is written and after it was read; answers what takes its place.
    virtual QVariant willEncodeObject(const QVariant& object) { return object; }
    virtual QVariant didDecodeObject(const QVariant& object) { return object; }
    // Told of an object whose class is not registered. True: it reads as none, and the archive can be read.
    virtual bool leavesOutUnknownClass(const QString& /*className*/) { return false; }

    // What a split archive stores for an object that lives elsewhere: the object itself to have it written in full.
    virtual QVariant identityForExternalObject(const QVariant& object);
    // The live object for such an identity, or none.
    virtual QVariant externalObjectForIdentityClassName(const QVariant& identity, const QString& className);
};

// A coder either writes or reads; the other half of its operations throws ArchiveError.
class Coder {
public:
    virtual ~Coder();

    // Writing. A value is none, a number, a text, bytes, a date, a point, size, rectangle or colour, a list, a
    // Dictionary, a KeySet, a registered value or an object; anything else throws ArchiveError. An object that was
    // written before becomes a reference to it. A conditional object is written only when something else in the archive
    // writes it for good; otherwise it reads as none.
    virtual void encodeObjectForKey(const QVariant& value, const QString& key);
    virtual void encodeConditionalObjectForKey(const QVariant& value, const QString& key);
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
    void encodeBoolForKey(bool value, const QString& key) { encodePlainForKey(value, key); }
    void encodeIntForKey(qint32 value, const QString& key) { encodePlainForKey(value, key); }
    void encodeInt64ForKey(qint64 value, const QString& key) { encodePlainForKey(value, key); }
    void encodeFloatForKey(float value, const QString& key) { encodePlainForKey(value, key); }
    void encodeDoubleForKey(double value, const QString& key) { encodePlainForKey(value, key); }
    void encodeBytesForKey(const QByteArray& value, const QString& key) { encodePlainForKey(value, key); }

    // Reading. An absent key reads as none, 0, false or empty. Any number reads as any other number type, cut to its
    // range; decodeObjectForKey() throws ArchiveError for what was written with encodeIntForKey() and its like.
    virtual bool containsValueForKey(const QString& key);
    virtual QVariant decodeObjectForKey(const QString& key);
    // The object under the key when it is a T, else null.
    template <typename T>
    std::shared_ptr<T> decodeObjectForKey(const QString& key)
    {
        return objectIn<T>(decodeObjectForKey(key));
    }
    bool decodeBoolForKey(const QString& key);
    qint32 decodeIntForKey(const QString& key);
    qint64 decodeInt64ForKey(const QString& key);
    float decodeFloatForKey(const QString& key);
    double decodeDoubleForKey(const QString& key);
    QByteArray decodeBytesForKey(const QString& key);

    // The version that the class had when the archive was written; 0 when the archive does not say.
    virtual int versionForClassName(const QString& className);
    // The version of the whole file, where its reader has told the coder; else 0.
    virtual int version() const { return 0; }
    // From here on the archive's class of that name is read as this one.
    virtual void setClassForClassName(const ClassInfo* readAs, const QString& className);

    // Not owned; it outlives the coder.
    virtual CoderDelegate* delegate() const { return nullptr; }

    // Split coding. Where allowsSplitCoding() is true, packages are folders, archives are files in them, and external
    // objects and collections hold references to objects that live elsewhere. A plain coder ignores the structure and
    // writes everything in place, as the defaults here do.
    virtual bool allowsSplitCoding() const { return false; }
    // When writing, answers the name under which the package will be found, which differs when the name is taken: store
    // that one.
    virtual QString openPackageNamed(const QString& name) { return name; }
    virtual void closePackage() {}
    virtual void openArchiveNamed(const QString&) {}
    virtual void closeArchive() {}
    virtual void encodeExternalObjectForKey(const QVariant& object, const QString& key);
    template <typename T>
    void encodeExternalObjectForKey(const std::shared_ptr<T>& object, const QString& key)
    {
        encodeExternalObjectForKey(variantOf(object), key);
    }
    virtual QVariant decodeExternalObjectForKey(const QString& key);
    virtual void encodeExternalCollectionForKey(const QVariant& collection, const QString& key);
    virtual QVariant decodeExternalCollectionForKey(const QString& key);
    virtual void encodeAuxiliaryDataOfTypeForKey(const QByteArray& data, const QString& type, const QString& key);
    virtual QByteArray decodeAuxiliaryDataForKeyOfType(const QString& key, const QString& type);

    // What the number and byte operations above come down to: a value that stands in place, not as an object.
    virtual void encodePlainForKey(const QVariant& value, const QString& key);
    virtual QVariant decodePlainForKey(const QString& key);
};
