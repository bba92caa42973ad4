/*
 * Shows nested maps as browser columns, with each row an index into the sorted keys of one map.
 * The constructor walks from the base map along the key path; opening a row makes a new item from
 * the same base map with that row's key added to the path.
 */
#include "corvina/Source/Patchlist/Browser/WsBrowserDictionaryItem.h"

#include <algorithm>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "resources/KxResources/KxResources.h"

WsBrowserDictionaryItem::WsBrowserDictionaryItem(WsBrowserMainController* parent, const QString& title, int tag,
    const QVariantMap& dictionary, const Picture& image, const QStringList& keyPath)
    : WsBrowserItem(parent, title, tag, image)
    , m_baseDictionary(dictionary)
    , m_keyPath(keyPath)
    , m_keyDictionary(dictionary)
{
    // A missing key or a value that is not a map becomes an empty map here and stays empty for the
    // remaining keys, so the column has no rows.
    for (const auto& key : keyPath)
        m_keyDictionary = m_keyDictionary.value(key).toMap();
    m_sortedKeys = m_keyDictionary.keys();
    std::ranges::sort(m_sortedKeys, [](const auto& a, const auto& b) { return numericCompare(a, b) < 0; });
}

bool WsBrowserDictionaryItem::isLeafAtIndex(int index)
{
    // The type decides, so an empty map is still a group.
    return selectionReferenceAtIndex(index).metaType() != QMetaType::fromType<QVariantMap>();
}

WsBrowserItems WsBrowserDictionaryItem::childrenAtIndex(int index)
{
    return {std::make_shared<WsBrowserDictionaryItem>(
        parent(), title(), tag(), m_baseDictionary, image(), m_keyPath + QStringList(m_sortedKeys[index]))};
}

void WsBrowserDictionaryItem::updateCellAtIndex(WsBrowserCell& cell, int index)
{
    WsBrowserItem::updateCellAtIndex(cell, index);
    cell.title = m_sortedKeys[index];
    // Only the title is cut; m_sortedKeys keeps the whole key, which the lookup of the value
    // needs.
    const bool isLocked = cell.title.endsWith(lockedExtension);
    if (isLocked)
        cell.title.chop(lockedExtension.size());
    else if (cell.title.endsWith(leafExtension))
        cell.title.chop(leafExtension.size());
    if (!isLeafAtIndex(index))
        cell.setSmallIconForFolder();
    else if (isLocked)
        cell.setSmallImage(PelionImageFromName("Icon_ReadOnly"));
}

bool WsBrowserDictionaryItem::findInItemAtIndex(const QString& text, int index)
{
    return m_sortedKeys[index].contains(text, Qt::CaseInsensitive);
}
