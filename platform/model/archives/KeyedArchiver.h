// Writes a graph of objects into one archive: a property list in the keyed-archive layout, which other tools can read.
// Equal content gives equal bytes. From one thread at a time.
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

    // The bytes of the archive, with the versions of the classes in it under "_classVersions". Nothing is encoded after
    // it.
    QByteArray finishEncoding();

    // An archive of one value, which KeyedUnarchiver::unarchivedObject() reads.
    static QByteArray archivedData(const QVariant& value, PropertyListFormat format = PropertyListFormat::Binary,
        CoderDelegate* delegate = nullptr);

    using Coder::encodeConditionalObjectForKey;
    using Coder::encodeObjectForKey;
    void encodeObjectForKey(const QVariant& value, const QString& key) override;
    void encodeConditionalObjectForKey(const QVariant& value, const QString& key) override;
    void encodePlainForKey(const QVariant& value, const QString& key) override;

private:
    struct Written {
        ObjectRef object;   // kept, so that no later object gets its address
        quint32 index = 0;
    };
    struct Conditional {
        ObjectRef object;
        quint32 owner;      // 0 for the archive's top level
        QString key;
    };

    // Each writes a value, unless it stands in the archive already, and answers its place in the list of objects.
    quint32 indexOf(const QVariant& value);
    quint32 indexOfObject(const std::shared_ptr<Object>& object);
    quint32 indexOfText(const QString& text);
    quint32 indexOfClass(const ClassInfo& info);

    // Add to that list, or fill a place in it, and answer the place.
    quint32 write(const QVariant& content);
    quint32 writeFields(quint32 index, const ClassInfo& info, const std::function<void()>& encode);
    quint32 writeCollection(const char* className, const QVariantList& members, const QVariantList* keys = nullptr);

    PropertyListFormat m_format;
    CoderDelegate* m_delegate = nullptr;

    QVariantList m_objects { QStringLiteral("$null") };
    QVariantMap m_top;
    QVariantMap* m_fields = &m_top;     // of the object that is being written
    quint32 m_owner = 0;
    int m_depth = 0;

    QHash<const Object*, Written> m_written;
    QHash<QString, quint32> m_texts;
    QHash<QString, quint32> m_classes;
    QVariantMap m_classVersions;
    std::vector<Conditional> m_conditionals;
};
