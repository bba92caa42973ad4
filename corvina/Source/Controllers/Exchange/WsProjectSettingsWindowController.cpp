#include "corvina/Source/Controllers/Exchange/WsProjectSettingsWindowController.h"

#include <QDialogButtonBox>
#include <QPushButton>

#include "corvina/Source/Controllers/WsDocument.h"
#include "platform/ui/Form.h"

WsProjectSettingsWindowController::WsProjectSettingsWindowController(WsDocument& document) : ProjectWindow(document)
{
    const auto showTitle = [this] {
        window()->setWindowTitle(windowTitleForDocumentDisplayName(concert().displayName()));
    };
    showTitle();
    connect(&document, &Document::displayNameChanged, this, showTitle);
    form().checkBox(tr("Copy sampler instruments"), "shouldCopyOVTFiles");
    form().checkBox(tr("Copy samples"), "shouldCopyOVTSamples");
    form().checkBox(tr("Copy impulse responses"), "shouldCopyHalvernFiles");
    form().checkBox(tr("Copy Drumwell samples"), "shouldCopyDrumwellFiles");
    form().checkBox(tr("Copy Playback and Loopback files"), "shouldCopyLoopPlaybackFiles");
    form().setObject(&document);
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
