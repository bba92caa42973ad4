// The key of a model dictionary: a string or an identity object.
#pragma once

#include <QHash>
#include <QSet>
#include <QVariant>

#include "platform/model/values/Object.h"

class Key {
public:
    Key() = default;
    Key(const QString& text) : m_text(text) {}
    Key(const char* text) : m_text(QString::fromUtf8(text)) {}
    template <typename T>
    Key(const std::shared_ptr<T>& identity) : m_identity(identity)
    {
    }

    bool isText() const { return !m_identity; }
    const QString& text() const { return m_text; }
    // Returns the identity object if it is a T, otherwise null.
    template <typename T>
    std::shared_ptr<T> identity() const
    {
        return m_identity.as<T>();
    }
    // Converts the key to a QVariant and back, for collections and archives. Values that cannot be keys become an empty
    // string.
    QVariant toVariant() const { return m_identity ? m_identity.toVariant() : QVariant(m_text); }
    static Key fromVariant(const QVariant& value);
    QString description() const { return m_identity ? m_identity->description() : m_text; }

    friend bool operator==(const Key& a, const Key& b) { return a.m_text == b.m_text && a.m_identity == b.m_identity; }
    // A stable order for archives and lists, the same in every run: strings first.
    friend bool operator<(const Key& a, const Key& b)
    {
        return a.isText() == b.isText() ? a.description() < b.description() : a.isText();
    }
    friend size_t qHash(const Key& key, size_t seed = 0)
    {
        return key.m_identity ? qHash(key.m_identity, seed) : qHash(key.m_text, seed);
    }

private:
    QString m_text;
    ObjectRef m_identity;
};

// The dictionary and set types of archives; lists are QVariantList. A QVariantMap is also written as a dictionary, and
// QVariant::toMap() returns the entries with string keys of one that was read.
using Dictionary = QHash<Key, QVariant>;
using KeySet = QSet<Key>;

// Registers the QVariant conversions between Dictionary and QVariantMap.
bool registerDictionaryConversions();
inline const bool dictionaryConversions = registerDictionaryConversions();
