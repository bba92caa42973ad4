// The keys of a dictionary, where each value that is a dictionary opens the next column. Main thread only.
#pragma once

#include <QVariantMap>

#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

class WsBrowserDictionaryItem : public WsBrowserItem {
public:
    // Suffixes of keys, which are not shown. The first tells a leaf from a group of the same name; the second also
    // marks a leaf that is read-only.
    static constexpr QLatin1StringView leafExtension {"          ZZZ magic extension"};
    static constexpr QLatin1StringView lockedExtension {"          ZZZ magic extension locked"};

    // Lists the dictionary to which the keys lead; empty if they lead nowhere.
    WsBrowserDictionaryItem(WsBrowserMainController* parent, const QString& title, int tag,
        const QVariantMap& dictionary, const Picture& image = {}, const QStringList& keyPath = {});

    int count() override { return int(m_sortedKeys.size()); }
    bool isLeafAtIndex(int index) override;
    WsBrowserItems childrenAtIndex(int index) override;
    void updateCellAtIndex(WsBrowserCell& cell, int index) override;
    // The value.
    QVariant selectionReferenceAtIndex(int index) override { return m_keyDictionary.value(m_sortedKeys[index]); }
    bool findInItemAtIndex(const QString& text, int index) override;

private:
    QVariantMap m_baseDictionary;
    QStringList m_keyPath;
    QVariantMap m_keyDictionary;
    QStringList m_sortedKeys;
};
