// Writes an object graph into a single archive: a property list in the keyed-archive format, which other tools can
// read. Equal content that shares the same collections gives equal bytes. Use it from one thread at a time.
//
//     KeyedArchiver archiver;
//     archiver.encodeIntForKey(7, "Version");
//     archiver.encodeObjectForKey(patch, "patch");
//     const QByteArray data = archiver.finishEncoding();
#pragma once

#include <QHash>
#include <functional>
#include <vector>

#include "platform/model/archives/Coder.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/values/Key.h"

class KeyedArchiver : public Coder {
public:
    explicit KeyedArchiver(PropertyListFormat format = PropertyListFormat::Binary) : m_format(format) {}

    PropertyListFormat outputFormat() const { return m_format; }
    virtual void setOutputFormat(PropertyListFormat format) { m_format = format; }
    CoderDelegate* delegate() const override { return m_delegate; }
    virtual void setDelegate(CoderDelegate* delegate) { m_delegate = delegate; }

    // Returns the archive, including the versions of its classes under "_classVersions". Encode nothing afterwards.
    QByteArray finishEncoding();
    // See archiveLayout::numValuesIn().
    quint64 numValues() const;

    // Returns an archive of a single value, for KeyedUnarchiver::unarchivedObject().
    static QByteArray archivedData(const QVariant& value, PropertyListFormat format = PropertyListFormat::Binary,
        CoderDelegate* delegate = nullptr);

    using Coder::encodeConditionalObjectForKey;
    using Coder::encodeObjectForKey;
    void encodeObjectForKey(const QVariant& value, const QString& key) override;
    void encodeConditionalObjectForKey(const QVariant& value, const QString& key) override;
    void encodePlainForKey(const QVariant& value, const QString& key) override;

private:
    struct Written {
        ObjectRef object;   // keeps the object alive, so that its address stays unique
        quint32 index = 0;
    };
    // Several values can share their members. They are written once, as they are read: a list that repeats a large one
    // thousands of times could otherwise be opened, but not saved.
    struct Collection {
        QVariant value;  // keeps the members alive, so that their address stays unique
        quint32 index = 0;
    };
    struct Conditional {
        ObjectRef object;
        quint32 owner;      // 0 for the archive's top level
        QString key;
    };

    // These write a value, unless the archive already contains it, and return its index in $objects.
    quint32 indexOf(const QVariant& value);
    quint32 indexOfObject(const std::shared_ptr<Object>& object);
    quint32 indexOfText(const QString& text);
    quint32 indexOfClass(const ClassInfo& info);

    // These append to $objects, or fill an entry in it, and return the index.
    quint32 write(const QVariant& content);
    quint32 writeValue(const QVariant& value);
    quint32 writeFields(quint32 index, const ClassInfo& info, const std::function<void()>& encode);
    quint32 writeCollection(const char* className, const QVariantList& members, const QVariantList* keys = nullptr);

    PropertyListFormat m_format;
    CoderDelegate* m_delegate = nullptr;

    QVariantList m_objects { QStringLiteral("$null") };
    QVariantMap m_top;
    QVariantMap* m_fields = &m_top;     // fields of the object that is being written
    quint32 m_owner = 0;
    int m_depth = 0;

    QHash<const Object*, Written> m_written;
    QHash<const void*, Collection> m_collections;  // by the address of their first member
    QHash<QString, quint32> m_texts;
    QHash<QString, quint32> m_classes;
    QVariantMap m_classVersions;
    std::vector<Conditional> m_conditionals;
};
