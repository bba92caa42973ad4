// Shows the cells of all CellViews to screen readers, as children of their view.
#pragma once

#include <memory>

#include "platform/ui/AccessibleWithParts.h"

class Cell;
class CellView;

// Call it once, before the first view is created.
void showCellsToScreenReaders();
// Views whose cells can be reached by keys call this when the keys go to another cell. Screen readers read it out.
// Null: to none.
void setCellWithKeys(CellView& view, const std::shared_ptr<Cell>& cell);

// The accessibility interface of a CellView. View classes that expose more derive from it and install a factory for
// their class name.
class AccessibleCellView : public AccessibleWithParts<Cell*> {
public:
    explicit AccessibleCellView(CellView* view);

    QAccessible::Role role() const override;
    QString text(QAccessible::Text kind) const override;

    std::shared_ptr<Cell> cellWithKeys() const { return m_cellWithKeys.lock(); }

private:
    friend void setCellWithKeys(CellView& view, const std::shared_ptr<Cell>& cell);

    CellView* view() const;
    QList<Cell*> parts() const override;
    AccessiblePart* newInterface(Cell* const& cell) const override;

    std::weak_ptr<Cell> m_cellWithKeys;
};
