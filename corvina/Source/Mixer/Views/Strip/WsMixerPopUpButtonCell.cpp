#include "corvina/Source/Mixer/Views/Strip/WsMixerPopUpButtonCell.h"

#include <QApplication>

#include "platform/ui/CellView.h"

void WsMixerPopUpButtonCell::popUp(std::unique_ptr<QMenu> menu, const Cell& cell)
{
    if (!menu || !cell.view())
        return;
    auto* shown = menu.release();
    shown->setParent(cell.view(), shown->windowFlags());
    shown->setAttribute(Qt::WA_DeleteOnClose);
    shown->popup(cell.view()->mapToGlobal(cell.frame().bottomLeft().toPoint()));
}

void WsMixerPopUpButtonCell::perform(Click click)
{
    // The menu had the second press first, and has passed it on as a single one.
    const bool isSecond = m_sinceOpened.isValid() && !m_sinceOpened.hasExpired(QApplication::doubleClickInterval());
    m_sinceOpened.invalidate();
    if (hasDoubleAction() && (click == Click::Double || (click == Click::Single && isSecond)))
        return doubleAction();
    if (click == Click::Alternate || click == Click::Drag)
        return WsMixerButtonCell::perform(click);
    m_sinceOpened.start();
    popUp(menu ? menu() : nullptr, *this);
}
