// Shows the cells of all CellViews to screen readers, as children of their view.
#pragma once

#include <QAccessibleWidget>
#include <map>
#include <memory>
#include <vector>

class Cell;
class CellView;

// Called once, before the first view is asked for.
void showCellsToScreenReaders();

// A view as screen readers get it. A class of views that can say more of itself derives from this and installs a factory
// for its own name.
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
