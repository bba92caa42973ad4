// Reads the archives that KeyedArchiver writes. Objects are created on first access, and only of classes in the
// ClassRegistry. Use it from one thread at a time.
#pragma once

#include <QHash>
#include <optional>
#include <vector>

#include "platform/model/archives/Coder.h"
#include "platform/model/values/Key.h"

class KeyedUnarchiver : public Coder {
public:
    // All functions, including this constructor, throw ArchiveError if the archive is damaged.
    explicit KeyedUnarchiver(const QByteArray& data);

    CoderDelegate* delegate() const override { return m_delegate; }
    void setDelegate(CoderDelegate* delegate) { m_delegate = delegate; }
    int versionForClassName(const QString& className) override;
    void setClassForClassName(const ClassInfo* readAs, const QString& className) override;

    // Returns the value in an archive from KeyedArchiver::archivedData().
    static QVariant unarchivedObject(const QByteArray& data, CoderDelegate* delegate = nullptr);
    // See archiveLayout::numValuesIn().
    quint64 numValues() const;

    using Coder::decodeObjectForKey;
    bool containsValueForKey(const QString& key) override;
    QVariant decodeObjectForKey(const QString& key) override;
    QVariant decodePlainForKey(const QString& key) override;

private:
    struct Entry {
        QVariant value;
        quint64 size = 0;   // number of values in it, recursively; a shared object counts as one
        enum { Unread, Reading, Read } state = Unread;
    };

    QVariant objectAt(quint32 index);
    void read(Entry& entry, const QVariantMap& fields);
    void readSharedObject(Entry& entry, const ClassInfo& info);
    // Reads built-in classes, such as lists; returns nullopt for others.
    std::optional<QVariant> readPlatformValue(const QString& className);
    QVariantList referredObjects(const QString& key);

    CoderDelegate* m_delegate = nullptr;
    QHash<QString, const ClassInfo*> m_classes;
    QVariantMap m_classVersions;

    QVariantList m_objects;
    std::vector<Entry> m_entries;       // one for each of them
    QVariantMap m_top;
    const QVariantMap* m_fields = &m_top;   // fields of the object that is being read
    Entry* m_entry = nullptr;               // its entry; null at the top level
    int m_depth = 0;
};
