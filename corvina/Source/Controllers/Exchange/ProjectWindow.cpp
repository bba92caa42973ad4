#include "corvina/Source/Controllers/Exchange/ProjectWindow.h"

#include <QDialogButtonBox>
#include <QEvent>
#include <QVBoxLayout>

#include "platform/ui/Form.h"
#include "platform/ui/stayAbove.h"

ProjectWindow::ProjectWindow(WsDocument& document)
    : WindowController(std::make_unique<QWidget>(nullptr, Qt::Dialog)),
      m_concert(document),
      m_form(new Form),
      m_buttons(new QDialogButtonBox)
{
    auto* column = new QVBoxLayout(window());
    column->addWidget(m_form);
    column->addWidget(m_buttons);
}

void ProjectWindow::centreAndShow(const QWidget* mainWindow)
{
    window()->adjustSize();
    if (mainWindow)
        window()->move(mainWindow->frameGeometry().center() - window()->rect().center());
    stayAbove(*window(), mainWindow);
    showWindow();
}

bool ProjectWindow::eventFilter(QObject* receiver, QEvent* event)
{
    if (receiver == window() && event->type() == QEvent::Close)
        deleteLater();
    return WindowController::eventFilter(receiver, event);
}
