#include "corvina/Source/Mixer/Views/Strip/WsMixerPopUpButtonCell.h"

#include <QApplication>

#include "platform/ui/CellView.h"

QMenu* WsMixerPopUpButtonCell::popUp(std::unique_ptr<QMenu> menu, const Cell& cell)
{
    if (!menu || !cell.view())
        return nullptr;
    auto* shown = menu.release();
    shown->setParent(cell.view(), shown->windowFlags());
    shown->setAttribute(Qt::WA_DeleteOnClose);
    shown->popup(cell.view()->mapToGlobal(cell.frame().bottomLeft().toPoint()));
    return shown;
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
    if (const auto* shown = popUp(menu ? menu() : nullptr, *this)) {
        // After a choice the next click is a first one.
        const auto self = std::static_pointer_cast<WsMixerPopUpButtonCell>(shared_from_this());
        QObject::connect(shown, &QMenu::triggered, shown, [self] { self->m_sinceOpened.invalidate(); });
    }
}
