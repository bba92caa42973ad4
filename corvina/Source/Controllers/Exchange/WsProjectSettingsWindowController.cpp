/*
 * Edits the project's settings directly in the document, which is the form's object, so the window
 * keeps no values of its own and its only button is Close. The rows are those that the Save As
 * options use. The title follows the document's name while the window exists.
 */
#include "corvina/Source/Controllers/Exchange/WsProjectSettingsWindowController.h"

#include <QDialogButtonBox>
#include <QPushButton>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Exchange/WsSaveAsOptionsController.h"
#include "platform/ui/Form.h"

WsProjectSettingsWindowController::WsProjectSettingsWindowController(WsDocument& document) : ProjectWindow(document)
{
    const auto showTitle = [this] {
        window()->setWindowTitle(windowTitleForDocumentDisplayName(concert().displayName()));
    };
    showTitle();
    connect(&document, &Document::displayNameChanged, this, showTitle);
    WsSaveAsOptionsController::addKindsOfFiles(form());
    form().setObject(&document);
    // Changes to other keys of the document do not count as changed settings. The observation is a
    // member, so that it lasts as long as the window.
    m_observation = document.observeKeys([&document](const QString& key) {
        if (key.startsWith("shouldCopy"))
            document.setDirty(true);
    });
    connect(buttons().addButton(QDialogButtonBox::Close), &QPushButton::clicked, window(), &QWidget::close);
}

QString WsProjectSettingsWindowController::windowTitleForDocumentDisplayName(const QString& displayName)
{
    return tr("%1 - Project Settings").arg(displayName);
}
