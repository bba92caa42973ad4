#include "platform/ui/ColorPanel.h"

#include <QColorDialog>
#include <QPointer>
#include <QSignalBlocker>

namespace {

QPointer<QColorDialog> panel;
QPointer<QWidget> panelOwner;
QMetaObject::Connection panelConnection;

}  // namespace

void ColorPanel::open(QWidget* owner, const QColor& color, std::function<void(const QColor&)> take)
{
    if (!panel || panel->parentWidget() != owner->window()) {
        delete panel;
        panel = new QColorDialog(owner->window());
        panel->setOptions(QColorDialog::NoButtons | QColorDialog::ShowAlphaChannel | QColorDialog::DontUseNativeDialog);
    }
    QObject::disconnect(panelConnection);
    panelOwner = owner;
    showColor(owner, color);
    panelConnection = QObject::connect(panel, &QColorDialog::currentColorChanged, owner, std::move(take));
    panel->show();
    panel->raise();
}

void ColorPanel::showColor(const QWidget* owner, const QColor& color)
{
    if (!panel || panelOwner != owner || panel->currentColor() == color)
        return;
    const QSignalBlocker blocker(panel);
    panel->setCurrentColor(color);
}
