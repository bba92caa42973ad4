// Shows the cells of all CellViews to screen readers, as children of their view.
#pragma once

#include <QAccessibleWidget>
#include <map>
#include <memory>
#include <vector>

class Cell;
class CellView;

// Call it once, before the first view is created.
void showCellsToScreenReaders();

// The accessibility interface of a CellView. View classes that expose more derive from it and install a factory for
// their class name.
class AccessibleCellView : public QAccessibleWidget {
public:
    explicit AccessibleCellView(CellView* view);
    ~AccessibleCellView() override;

    QAccessible::Role role() const override;
    int childCount() const override;
    QAccessibleInterface* child(int index) const override;
    int indexOfChild(const QAccessibleInterface* child) const override;
    QAccessibleInterface* childAt(int x, int y) const override;

private:
    CellView* view() const;
    std::vector<std::shared_ptr<Cell>> shownCells() const;
    QAccessibleInterface* interfaceOf(const std::shared_ptr<Cell>& cell) const;

    mutable std::map<std::weak_ptr<Cell>, QAccessible::Id, std::owner_less<>> m_ids;
};
