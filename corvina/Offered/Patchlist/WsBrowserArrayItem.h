// A row for each text. Main thread only.
#pragma once

#include <QStringList>

#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

class WsBrowserArrayItem : public WsBrowserItem {
public:
    WsBrowserArrayItem(WsBrowserMainController* parent, const QString& title, int tag, const QStringList& array)
        : WsBrowserItem(parent, title, tag), m_baseArray(array)
    {
    }

    int count() override { return int(m_baseArray.size()); }
    // The text itself is the reference, so equal texts in two rows can't be told apart by it. The
    // index must be below count().
    QVariant selectionReferenceAtIndex(int index) override { return m_baseArray[index]; }
    void updateCellAtIndex(WsBrowserCell& cell, int index) override
    {
        // Comes first, so that the text set below replaces any title that the base class gives the
        // cell.
        WsBrowserItem::updateCellAtIndex(cell, index);
        cell.title = m_baseArray[index];
    }

private:
    QStringList m_baseArray;
};
