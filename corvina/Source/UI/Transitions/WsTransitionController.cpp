/*
 * Holds the current overlay in a QPointer, which setWindow() replaces and the other methods check
 * or delete.
 */
#include "corvina/Source/UI/Transitions/WsTransitionController.h"

#include "corvina/Source/UI/Transitions/WsTransitionWindow.h"

WsTransitionController& WsTransitionController::sharedInstanceWithWindow(QWidget* window)
{
    auto& controller = sharedInstance();
    controller.setWindow(window);
    return controller;
}

void WsTransitionController::setWindow(QWidget* window)
{
    abort();
    if (!window)
        return;
    m_transitionWindow = new WsTransitionWindow(*window);
    // A closed overlay is deleted only later, from the event loop. Clearing the pointer here keeps
    // show() and fadeOut() from reaching it until then.
    connect(m_transitionWindow, &WsTransitionWindow::closed, this, [this] { m_transitionWindow = nullptr; });
}

WsTransitionWindow* WsTransitionController::transitionWindow() const { return m_transitionWindow; }

void WsTransitionController::show()
{
    if (m_transitionWindow)
        m_transitionWindow->show();
}

void WsTransitionController::fadeOut()
{
    if (m_transitionWindow)
        m_transitionWindow->fadeOut();
}

void WsTransitionController::abort() { delete m_transitionWindow; }
