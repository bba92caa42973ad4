/*
 * Gives a row its default behaviour and walks the tree of items for the two searches. Both go
 * depth first through an item's rows and create the next column's items with childrenAtIndex() as
 * they descend. The search by tag and reference builds the path on its way back up; the text
 * search keeps its position in the caller's WsBrowserMatch, so that a later call can resume there.
 */
#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "platform/base/Log.h"

WsBrowserItems WsBrowserItem::childrenAtIndex(int)
{
    logMessage("WsBrowserItem -childrenAtIndex: has to be overridden if -isLeafAtIndex: is overridden, too");
    return {};
}

void WsBrowserItem::updateCellAtIndex(WsBrowserCell& cell, int)
{
    cell.isEnabled = m_isEnabled;
    cell.title = m_title;
    if (m_image)
        cell.setSmallImage(m_image);
}

bool WsBrowserItem::isEqualWithTagAndReferenceAtIndex(int tag, const QVariant& reference, int index)
{
    // The reference is asked for only if the tag fits. Two invalid references are equal, so an
    // invalid one finds a row that has none.
    return tag == m_tag && reference == selectionReferenceAtIndex(index);
}

bool WsBrowserItem::findInItemAtIndex(const QString& text, int index)
{
    const auto reference = selectionReferenceAtIndex(index);
    // The title counts only for a row without a reference; a reference that is no string, such as
    // a number, never matches.
    const auto name = reference.isValid() ? reference : QVariant(m_title);
    return name.metaType() == QMetaType::fromType<QString>() && name.toString().contains(text, Qt::CaseInsensitive);
}

std::shared_ptr<WsBrowserItem> WsBrowserItem::setSelectionWithTagAndReferenceAndReturnPath(
    int tag, const QVariant& reference, WsBrowserPath& path, int* index)
{
    const int rows = count();
    for (int row = 0; row < rows; ++row) {
        if (index)
            *index = row;
        if (isEqualWithTagAndReferenceAtIndex(tag, reference, row))
            return self(this);
        if (isLeafAtIndex(row) || !mayHoldTagAtIndex(tag, row))
            continue;
        int rowsBefore = 0;
        for (const auto& child : childrenAtIndex(row)) {
            int childRow = 0;
            if (const auto found =
                    child->setSelectionWithTagAndReferenceAndReturnPath(tag, reference, path, &childRow)) {
                // The child's row counts from its own first row, the column's from the first item:
                // after an item with 3 rows, row 1 of the next is row 4.
                path.rows.prepend(rowsBefore + childRow);
                path.items.prepend(child);
                return found;
            }
            rowsBefore += child->count();
        }
    }
    return nullptr;
}

std::shared_ptr<WsBrowserItem> WsBrowserItem::searchForItem(const QString& text, WsBrowserMatch& match)
{
    const int rows = count();
    for (int row = 0; row < rows; ++row) {
        if (!isLeafAtIndex(row)) {
            if (!isWorthSearchingAtIndex(row, match.folders))
                continue;
            for (const auto& child : childrenAtIndex(row))
                if (const auto found = child->searchForItem(text, match))
                    return found;
        } else if (findInItemAtIndex(text, row)) {
            const auto reference = selectionReferenceAtIndex(row);
            // Until the last match is met again, other leaves that contain the text are passed
            // over.
            if (match.tag == m_tag && match.reference == reference) {
                // This is the last match. Continue with the next one.
                match.tag = WsBrowserMatch::none;
                match.reference = {};
            } else if (match.tag == WsBrowserMatch::none) {
                match.tag = m_tag;
                match.reference = reference;
                return self(this);
            }
        }
    }
    return nullptr;
}

bool WsBrowserItem::performAction(const WsBrowserRow& row) const
{
    if (!m_action)
        return false;
    m_action(row);
    return true;
}
