/*
 * Draws its one button through a cell and decides when that cell looks hovered. Enter, leave and
 * deactivation events, like a change of the setting, all end in updateMouseOverState(). A redraw
 * of the cell also updates the linked view, if there is one.
 */
#include "corvina/Source/UI/Views/WsButtonControl.h"

#include <QEvent>
#include <QGuiApplication>

#include "frameworks/KxCore/ui/JxTexturedWindow.h"

WsButtonControl::WsButtonControl(QWidget* parent) : WsSwitchButtonView(parent)
{
    m_cell->willRedraw = [this] {
        if (m_displayClientView)
            m_displayClientView->update();
    };
}

WsButtonControl* WsButtonControl::windowButton(JxWindowButton type, WsImageSet image, WsImageSet edited)
{
    // Has no parent yet, so the caller must place it in a window or delete it.
    auto* button = new WsButtonControl;
    button->cell().setImageID(image);
    button->cell().editedImageID = edited;
    // The window is looked up at the click, so the button can be put into its window after this
    // call.
    button->cell().action = [button, type](Click) { performWindowButton(type, *button->window()); };
    button->resize(imageInSet(image).size());
    return button;
}

void WsButtonControl::setMouseOverEnabled(bool isEnabled)
{
    m_mouseOverEnabled = isEnabled;
    updateMouseOverState(underMouse());
}

bool WsButtonControl::event(QEvent* event)
{
    if (event->type() == QEvent::Enter)
        updateMouseOverState(true);
    else if (event->type() == QEvent::Leave || event->type() == QEvent::WindowDeactivate)
        updateMouseOverState(false);
    return WsSwitchButtonView::event(event);
}

void WsButtonControl::updateMouseOverState(bool isInside)
{
    m_cell->setMouseOver(m_mouseOverEnabled && isInside && qGuiApp->applicationState() == Qt::ApplicationActive);
}
