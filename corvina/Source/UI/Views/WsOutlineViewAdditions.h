// The selection in a tree, as the objects that its rows represent. The model, such as an ObjectModel, returns them for
// rowObjectRole.
#pragma once

#include <QTreeView>
#include <QVariant>

#include "platform/ui/ObjectModel.h"

// The object of the selected row; invalid when no row is selected.
QVariant selectedItem(const QTreeView& outline);
// The objects of all selected rows, from top to bottom; rows without an object are left out.
QVariantList allSelectedItems(const QTreeView& outline);
// Selects the rows of these objects, in addition to the present selection or in place of it. Objects without a visible
// row are left out.
void selectItemsByExtendingSelection(QTreeView& outline, const QVariantList& items, bool extend);
