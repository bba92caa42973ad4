// The key of a dictionary of the model: a text or an identity object.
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
    // The identity when the key is a T, else null.
    template <typename T>
    std::shared_ptr<T> identity() const
    {
        return m_identity.as<T>();
    }
    // The key as a value in a collection or an archive, and back; a value that can be no key gives an empty text.
    QVariant toVariant() const { return m_identity ? m_identity.toVariant() : QVariant(m_text); }
    static Key fromVariant(const QVariant& value);
    QString description() const { return m_identity ? m_identity->description() : m_text; }

    friend bool operator==(const Key& a, const Key& b) { return a.m_text == b.m_text && a.m_identity == b.m_identity; }
    // An order for archives and listings, which should not change from one run to the next: texts first.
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

// The dictionary and the set that archives read and write; lists are QVariantList. A QVariantMap is written as a
// dictionary too, and QVariant::toMap() answers the text keys of one that was read.
using Dictionary = QHash<Key, QVariant>;
using KeySet = QSet<Key>;

// Teaches QVariant the conversions between Dictionary and QVariantMap.
bool registerDictionaryConversions();
inline const bool dictionaryConversions = registerDictionaryConversions();
