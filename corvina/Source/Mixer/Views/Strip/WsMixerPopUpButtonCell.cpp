/*
 * Opens a menu on a single click and still allows a double click. The open menu receives the
 * second press, so perform() attaches a SecondPress filter to it, which closes the menu and sends
 * the double click back to the button.
 */
#include "corvina/Source/Mixer/Views/Strip/WsMixerPopUpButtonCell.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QMouseEvent>

#include "platform/ui/CellView.h"

// Receives the second press of a double click, which goes to the menu that the first one has opened.
class WsMixerPopUpButtonCell::SecondPress : public QObject {
public:
    // The menu owns this filter, which in turn keeps the button alive while the menu exists.
    SecondPress(QMenu* menu, std::shared_ptr<WsMixerPopUpButtonCell> button)
        : QObject(menu), m_menu(menu), m_button(std::move(button))
    {
        m_sinceFirst.start();
        menu->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject* /*menu*/, QEvent* event) override
    {
        if (event->type() != QEvent::MouseButtonPress && event->type() != QEvent::MouseButtonDblClick)
            return false;
        const auto point = static_cast<QMouseEvent*>(event)->globalPosition();
        const auto* view = m_button->view();
        // Presses inside the menu, outside the button or after the double-click interval are left
        // to the menu. The view may be gone by now, so it is checked before its coordinates are
        // used.
        if (m_menu->geometry().contains(point.toPoint()) || !view
            || !m_button->frame().contains(view->mapFromGlobal(point))
            || m_sinceFirst.hasExpired(QApplication::doubleClickInterval()))
            return false;
        const auto button = m_button;  // this object is deleted with the menu
        m_menu->close();
        button->perform(Click::Double);
        return true;
    }

private:
    QMenu* m_menu;
    const std::shared_ptr<WsMixerPopUpButtonCell> m_button;
    QElapsedTimer m_sinceFirst;
};

QMenu* WsMixerPopUpButtonCell::popUp(std::unique_ptr<QMenu> menu, const Cell& cell)
{
    if (!menu || !cell.view())
        return nullptr;
    auto* shown = menu.release();
    // The flags are passed on because setParent() without them would turn the menu from a popup
    // window into an ordinary child widget.
    shown->setParent(cell.view(), shown->windowFlags());
    shown->setAttribute(Qt::WA_DeleteOnClose);
    shown->popup(cell.view()->mapToGlobal(cell.frame().bottomLeft().toPoint()));
    return shown;
}

void WsMixerPopUpButtonCell::perform(Click click)
{
    // Without a double-click action, a double click opens the menu just as a single one does.
    if (click != Click::Single && (click != Click::Double || hasDoubleAction()))
        return WsMixerButtonCell::perform(click);
    auto* shown = popUp(menu ? menu() : nullptr, *this);
    if (shown && hasDoubleAction())
        new SecondPress(shown, std::static_pointer_cast<WsMixerPopUpButtonCell>(shared_from_this()));
}
