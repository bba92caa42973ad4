// What is selected in a tree, as the objects that its rows stand for. The model, such as an ObjectModel, answers them under
// rowObjectRole.
#pragma once

#include <QTreeView>
#include <QVariant>

#include "platform/ui/ObjectModel.h"

// The object of the selected row; invalid when no row is selected.
QVariant selectedItem(const QTreeView& outline);
// The objects of all selected rows, from top to bottom; rows without an object are left out.
QVariantList allSelectedItems(const QTreeView& outline);
// Selects the rows of these objects, besides those that are selected already or in their place. Objects whose row does
// not show are left out.
void selectItemsByExtendingSelection(QTreeView& outline, const QVariantList& items, bool extend);
