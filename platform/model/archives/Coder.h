// Writes and reads the fields of objects under keys. Objects only use this interface, so the same code serves
// single-file archives and those that are split into a folder.
#pragma once

#include <QByteArray>
#include <QString>
#include <QVariant>
#include <stdexcept>

#include "platform/model/archives/ClassRegistry.h"
#include "platform/model/values/Object.h"

class Coder;

// Thrown for damaged archives and for objects that cannot be archived. Caught by the code that opens or saves the file.
class ArchiveError : public std::runtime_error {
public:
    explicit ArchiveError(const QString& text) : std::runtime_error(text.toStdString()) {}
    QString text() const { return QString::fromStdString(what()); }
};

// Hooks for the owner of a coder, and context for the objects that are decoded: a program derives its delegate from
// this class, and objects access it with dynamic_cast<MyDelegate*>(coder.delegate()).
class CoderDelegate {
public:
    virtual ~CoderDelegate();

    // Called once for each shared object, before it is written or after it was read. Returns the object to use instead.
    virtual QVariant willEncodeObject(const QVariant& object) { return object; }
    virtual QVariant didDecodeObject(const QVariant& object) { return object; }
    // Called for an object of an unregistered class. Return true to read it as null and go on; otherwise reading fails.
    virtual bool leavesOutUnknownClass(const QString& /*className*/) { return false; }

    // Returns what a split archive stores as a reference to an object that is saved elsewhere. Return the object itself
    // to write it in full.
    virtual QVariant identityForExternalObject(const QVariant& object);
    // Returns the existing object for such a reference, or an invalid QVariant.
    virtual QVariant externalObjectForIdentityClassName(const QVariant& identity, const QString& className);
};

// A coder is either for writing or for reading; the functions for the other direction throw ArchiveError.
class Coder {
public:
    virtual ~Coder();

    // Writing. A value is empty, a number, a string, bytes, a date, a point, size, rectangle or colour, a list, a
    // Dictionary, a KeySet, a registered value type or an object; anything else throws ArchiveError. An object is
    // written once; later occurrences are references to it. A conditional object is only written if something else in
    // the archive encodes it unconditionally; otherwise it reads as null.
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

    // Reading. A missing key reads as null, 0, false or empty. Numbers are converted between types and clamped to the
    // range of the type. decodeObjectForKey() throws ArchiveError for values that were written with encodeIntForKey()
    // and similar functions.
    virtual bool containsValueForKey(const QString& key);
    virtual QVariant decodeObjectForKey(const QString& key);
    // Returns the object for the key if it is a T, otherwise null.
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

    // The version of the class when the archive was written; 0 if the archive does not state it.
    virtual int versionForClassName(const QString& className);
    // The version of the whole file, if the code that reads it has set one; otherwise 0.
    virtual int version() const { return 0; }
    // Reads objects of the archive's class `className` as `readAs` from now on.
    virtual void setClassForClassName(const ClassInfo* readAs, const QString& className);

    // Not owned; must outlive the coder.
    virtual CoderDelegate* delegate() const { return nullptr; }

    // Split archives. If allowsSplitCoding() is true, packages are folders, archives are files in them, and external
    // objects and collections are stored as references to objects that are saved elsewhere. A single-file coder ignores
    // this structure and writes everything in place, as these default implementations do.
    virtual bool allowsSplitCoding() const { return false; }
    // When writing, returns the actual name of the package, which differs from `name` if that is taken. Store the
    // returned name.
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

    // All functions for numbers and bytes above call these: the value is stored directly in the field, not as an
    // object.
    virtual void encodePlainForKey(const QVariant& value, const QString& key);
    virtual QVariant decodePlainForKey(const QString& key);
};
