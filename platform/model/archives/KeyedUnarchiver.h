// Reads the archives that KeyedArchiver writes. Objects are made when they are first asked for, and of classes in the
// ClassRegistry only. From one thread at a time.
#pragma once

#include <QHash>
#include <optional>
#include <vector>

#include "platform/model/archives/Coder.h"
#include "platform/model/values/Key.h"

class KeyedUnarchiver : public Coder {
public:
    // Every operation, this one too, throws ArchiveError when it meets damage.
    explicit KeyedUnarchiver(const QByteArray& data);

    CoderDelegate* delegate() const override { return m_delegate; }
    void setDelegate(CoderDelegate* delegate) { m_delegate = delegate; }
    int versionForClassName(const QString& className) override;
    void setClassForClassName(const ClassInfo* readAs, const QString& className) override;

    // The value in an archive that KeyedArchiver::archivedData() made.
    static QVariant unarchivedObject(const QByteArray& data, CoderDelegate* delegate = nullptr);

    using Coder::decodeObjectForKey;
    bool containsValueForKey(const QString& key) override;
    QVariant decodeObjectForKey(const QString& key) override;
    QVariant decodePlainForKey(const QString& key) override;

private:
    struct Entry {
        QVariant value;
        quint64 size = 0;   // of the value, with all values in it; a shared object counts as one
        enum { Unread, Reading, Read } state = Unread;
    };

    QVariant objectAt(quint32 index);
    void read(Entry& entry, const QVariantMap& fields);
    void readSharedObject(Entry& entry, const ClassInfo& info);
    // The value when the class is one of the layout's own, such as a list.
    std::optional<QVariant> readPlatformValue(const QString& className);
    QVariantList referredObjects(const QString& key);

    CoderDelegate* m_delegate = nullptr;
    QHash<QString, const ClassInfo*> m_classes;
    QVariantMap m_classVersions;

    QVariantList m_objects;
    std::vector<Entry> m_entries;       // one for each of them
    QVariantMap m_top;
    const QVariantMap* m_fields = &m_top;   // of the object that is being read
    Entry* m_entry = nullptr;               // its entry; none at the top level
    int m_depth = 0;
};
