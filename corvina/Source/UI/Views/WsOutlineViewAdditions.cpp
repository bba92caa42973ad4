/*
 * Translates between the selection of a tree and the objects of its rows. Reading and selecting
 * both walk the rows from shownRows(), so rows inside collapsed parents take no part. The
 * selection model may be missing, which counts as an empty selection.
 */
#include "corvina/Source/UI/Views/WsOutlineViewAdditions.h"

#include <QItemSelection>

namespace {

// The visible rows, from top to bottom.
QModelIndexList shownRows(const QTreeView& outline)
{
    // An empty model gives an invalid first index, and indexBelow() gives one after the last row,
    // so both end the loop.
    QModelIndexList rows;
    if (const auto* model = outline.model()) {
        for (auto row = model->index(0, 0, outline.rootIndex()); row.isValid(); row = outline.indexBelow(row))
            rows.append(row);
    }
    return rows;
}

}  // namespace

// The current row wins if it is selected: with rows 2 and 5 selected and 5 current, the result is
// the object of row 5. Otherwise it is the first object from the top.
QVariant selectedItem(const QTreeView& outline)
{
    const auto current = outline.currentIndex().siblingAtColumn(0);
    if (current.isValid() && outline.selectionModel()->isSelected(current))
        return current.data(rowObjectRole);
    return allSelectedItems(outline).value(0);
}

QVariantList allSelectedItems(const QTreeView& outline)
{
    const auto selection = outline.selectionModel() ? outline.selectionModel()->selection() : QItemSelection();
    if (selection.isEmpty())
        return {};
    // Inspectors ask for each of their values, so a single row, if it is visible, is found without looking at all
    // others.
    const bool isOneRow = selection.size() == 1 && selection.first().height() == 1;
    const auto single = isOneRow ? QModelIndex(selection.first().topLeft()).siblingAtColumn(0) : QModelIndex();
    // An invalid index, or a row in a collapsed parent, has no valid rectangle and leads to the
    // full walk.
    const auto rows = outline.visualRect(single).isValid() ? QModelIndexList {single} : shownRows(outline);
    QVariantList items;
    for (const auto& row : rows) {
        const auto item = row.data(rowObjectRole);
        if (item.isValid() && outline.selectionModel()->isSelected(row))
            items.append(item);
    }
    return items;
}

void selectItemsByExtendingSelection(QTreeView& outline, const QVariantList& items, bool extend)
{
    if (!outline.selectionModel())
        return;
    QItemSelection selection;
    for (const auto& row : shownRows(outline)) {
        if (items.contains(row.data(rowObjectRole)))
            selection.select(row, row);
    }
    const auto how = extend ? QItemSelectionModel::Select : QItemSelectionModel::ClearAndSelect;
    // With no matching row, this clears the selection unless `extend` is set. The current index
    // stays where it is.
    outline.selectionModel()->select(selection, how | QItemSelectionModel::Rows);
}
