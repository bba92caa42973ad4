/*
 * Qt asks the installed factory for the interface of a CellView, and that interface creates an
 * AccessibleCell for each visible cell with a name or tool tip. An AccessibleCell holds its cell
 * weakly, so it can outlive it and has to check isValid() before it reads from it. The cell that
 * the keys have reached is stored in the interface of the view, where the state of each part looks
 * it up to report the focus.
 */
#include "platform/ui/CellAccessibility.h"

#include <algorithm>

#include "platform/ui/CellView.h"

namespace {

class AccessibleCell : public AccessiblePart, public QAccessibleActionInterface {
public:
    explicit AccessibleCell(const std::weak_ptr<Cell>& cell) : m_cell(cell) {}

    // Turns false when the cell is deleted, and also when it is merely removed, since
    // CellView::remove() and the view's destructor set the cell's view to null.
    bool isValid() const override { return view(); }

    QRect rect() const override
    {
        if (!isValid())
            return {};
        const auto frame = cell()->frame().toAlignedRect();
        return {view()->mapToGlobal(frame.topLeft()), frame.size()};
    }

    QAccessible::Role role() const override
    {
        if (!isValid() || !cell()->isClickable() || cell()->isTitle)
            return QAccessible::StaticText;
        return cell()->isTab ? QAccessible::PageTab : QAccessible::Button;
    }

    QAccessible::State state() const override
    {
        QAccessible::State state;
        state.invalid = !isValid();
        // A disabled view disables its cells for screen readers, whatever their own flag says;
        // doAction() checks the same two conditions.
        state.disabled = isValid() && !(cell()->isEnabled() && view()->isEnabled());
        state.pressed = isValid() && cell()->isPressed();
        state.selectable = isValid() && cell()->isTab;
        state.selected = isValid() && cell()->isSelected();
        const auto* owner = isValid() ? dynamic_cast<const AccessibleCellView*>(parent()) : nullptr;
        // Without a cell with keys, cellWithKeys() is null and differs from the cell, which exists
        // if there is an owner.
        state.focused = owner && owner->cellWithKeys() == cell();
        state.focusable = state.focused;
        return state;
    }

    QString text(QAccessible::Text kind) const override
    {
        if (!isValid())
            return {};
        switch (kind) {
        case QAccessible::Name:
            return cell()->accessibleName.isEmpty() ? cell()->toolTip : cell()->accessibleName;
        case QAccessible::Description: {
            // Begins with the value, because Qt does not pass QAccessible::Value on to screen readers on Linux.
            QStringList parts {cell()->accessibleValue()};
            if (cell()->isSelected() && !cell()->isTab)  // screen readers do not tell it of buttons
                parts.append(CellView::tr("selected"));
            // Without an accessible name, the tool tip already serves as the name and is not
            // repeated. A selected button with the name "Solo", the value "on" and the tool tip
            // "Mutes the others" gives "on, selected, Mutes the others".
            if (cell()->toolTip != text(QAccessible::Name))
                parts.append(cell()->toolTip);
            // Drops empty texts as well as null ones, because QString compares them as equal.
            parts.removeAll(QString());
            parts.removeDuplicates();
            return parts.join(", ");
        }
        case QAccessible::Value:
            return cell()->accessibleValue();
        default:
            return {};
        }
    }

    void* interface_cast(QAccessible::InterfaceType type) override
    {
        // The cast is needed because the result is a void pointer: the action interface is the
        // second base class, whose address differs from that of the object.
        return type == QAccessible::ActionInterface ? static_cast<QAccessibleActionInterface*>(this) : nullptr;
    }
    QStringList actionNames() const override
    {
        return isValid() && cell()->isClickable() ? QStringList {pressAction()} : QStringList();
    }
    void doAction(const QString& name) override
    {
        // Holds the cell until click() returns, as its action may remove it from the view. The
        // pointer can be null, so isValid() is tested before it is used.
        const auto pressed = cell();
        if (name == pressAction() && isValid() && pressed->isEnabled() && view()->isEnabled())
            pressed->click();
    }
    QStringList keyBindingsForAction(const QString&) const override { return {}; }

private:
    std::shared_ptr<Cell> cell() const { return m_cell.lock(); }
    CellView* view() const override
    {
        const auto shown = cell();
        return shown ? shown->view() : nullptr;
    }

    std::weak_ptr<Cell> m_cell;
};

}  // namespace

AccessibleCellView::AccessibleCellView(CellView* view) : AccessibleWithParts(view, QAccessible::Grouping) {}

CellView* AccessibleCellView::view() const { return static_cast<CellView*>(widget()); }

QAccessible::Role AccessibleCellView::role() const
{
    // A single tab makes the whole view a tab list, which also changes the order of parts().
    const bool hasTabs = std::ranges::any_of(view()->cells(), &Cell::isTab);
    return hasTabs ? QAccessible::PageTabList : QAccessibleWidget::role();
}

// A view without a name has that of its title.
QString AccessibleCellView::text(QAccessible::Text kind) const
{
    const auto text = AccessibleWithParts::text(kind);
    if (kind != QAccessible::Name || !text.isEmpty())
        return text;
    // Takes the first title in the order of adding, even if it is hidden. Only its accessible name
    // counts, not its tool tip.
    const auto title = std::ranges::find_if(view()->cells(), &Cell::isTitle);
    return title == view()->cells().end() ? text : (*title)->accessibleName;
}

QList<Cell*> AccessibleCellView::parts() const
{
    QList<Cell*> shown;
    for (const auto& cell : view()->cells()) {
        if (!cell->isHidden() && !(cell->accessibleName.isEmpty() && cell->toolTip.isEmpty()))
            shown.append(cell.get());
    }
    // Tabs are reported from left to right: those added at 80, 0 and 40 come as 0, 40 and 80. The
    // sort is stable, so cells with the same left edge keep their order.
    if (role() == QAccessible::PageTabList)  // tabs can be dragged past each other
        std::ranges::stable_sort(shown, {}, [](const Cell* cell) { return cell->frame().left(); });
    return shown;
}

AccessiblePart* AccessibleCellView::newInterface(Cell* const& cell) const
{
    return new AccessibleCell(cell->weak_from_this());
}

void setCellWithKeys(CellView& view, const std::shared_ptr<Cell>& cell)
{
    // Creates the interface if the view has none yet. The result is null if accessibility offers
    // none or a factory returned another class; then nothing is stored.
    auto* shown = dynamic_cast<AccessibleCellView*>(QAccessible::queryAccessibleInterface(&view));
    if (!shown)
        return;
    // Stored before the event is sent, so that a screen reader that asks for the state in response
    // finds the new cell focused. A null cell clears the focus without an event.
    shown->m_cellWithKeys = cell;
    if (auto* part = cell ? shown->focusChild() : nullptr) {
        QAccessibleEvent event(part, QAccessible::Focus);
        QAccessible::updateAccessibility(&event);
    }
}

void showCellsToScreenReaders()
{
    // Qt tries the class name of an object first and then those of its base classes, so views
    // derived from CellView get this interface too, unless a factory for their own name comes
    // first.
    QAccessible::installFactory([](const QString& className, QObject* object) -> QAccessibleInterface* {
        return className == "CellView" ? new AccessibleCellView(static_cast<CellView*>(object)) : nullptr;
    });
}
