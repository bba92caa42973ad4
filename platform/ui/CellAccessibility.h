// Shows the cells of all CellViews to screen readers, as children of their view.
#pragma once

#include "platform/ui/AccessibleWithParts.h"

class Cell;
class CellView;

// Call it once, before the first view is created.
void showCellsToScreenReaders();

// The accessibility interface of a CellView. View classes that expose more derive from it and install a factory for
// their class name.
class AccessibleCellView : public AccessibleWithParts<Cell*> {
public:
    explicit AccessibleCellView(CellView* view);

    QAccessible::Role role() const override;

private:
    CellView* view() const;
    QList<Cell*> parts() const override;
    AccessiblePart* newInterface(Cell* const& cell) const override;
};
