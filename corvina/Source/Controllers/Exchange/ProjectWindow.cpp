/*
 * Builds an empty dialog, which derived classes fill through form() and buttons() in their
 * constructors before centreAndShow() places it.
 */
#include "corvina/Source/Controllers/Exchange/ProjectWindow.h"

#include <QDialog>
#include <QDialogButtonBox>
#include <QVBoxLayout>

#include "platform/ui/Form.h"
#include "platform/ui/ignoreUndoKeys.h"
#include "platform/ui/stayAbove.h"

ProjectWindow::ProjectWindow(WsDocument& document)
    : WindowController(std::make_unique<QDialog>()),
      m_concert(document),
      m_form(new Form),
      m_buttons(new QDialogButtonBox)
{
    ignoreUndoKeys(*window());
    auto* column = new QVBoxLayout(window());
    column->addWidget(m_form);
    column->addWidget(m_buttons);
    // Deletion is deferred, so a button's slot that closes the window can still run to its end.
    connect(static_cast<QDialog*>(window()), &QDialog::finished, this, &QObject::deleteLater);
}

void ProjectWindow::centreAndShow(const QWidget* mainWindow)
{
    // The size must be final before the move, as the position is computed from it.
    window()->adjustSize();
    if (mainWindow)
        window()->move(mainWindow->frameGeometry().center() - window()->rect().center());
    stayAbove(*window(), mainWindow);
    showWindow();
}
