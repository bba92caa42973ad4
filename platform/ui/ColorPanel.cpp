#include "platform/ui/ColorPanel.h"

#include <QColorDialog>
#include <QPointer>
#include <QSignalBlocker>

namespace {

QPointer<QColorDialog> panel;
QPointer<QWidget> panelOwner;
QString panelName;  // the owner's
QMetaObject::Connection panelConnection;

void setOwner(QWidget* owner, const QColor& color, std::function<void(const QColor&)> take)
{
    QObject::disconnect(panelConnection);
    panelOwner = owner;
    panelName = owner->accessibleName();
    ColorPanel::showColor(owner, color);
    panelConnection = QObject::connect(panel, &QColorDialog::currentColorChanged, owner, std::move(take));
}

}  // namespace

void ColorPanel::open(QWidget* owner, const QColor& color, std::function<void(const QColor&)> take)
{
    if (!panel || panel->parentWidget() != owner->window()) {
        delete panel;
        panel = new QColorDialog(owner->window());
        panel->setOptions(QColorDialog::NoButtons | QColorDialog::ShowAlphaChannel | QColorDialog::DontUseNativeDialog);
    }
    setOwner(owner, color, std::move(take));
    panel->show();
    panel->raise();
}

void ColorPanel::goOn(QWidget* owner, const QColor& color, std::function<void(const QColor&)> take)
{
    const bool isFree = panel && panel->isVisible() && (!panelOwner || !panelOwner->isVisible());
    if (isFree && panel->parentWidget() == owner->window() && panelName == owner->accessibleName())
        setOwner(owner, color, std::move(take));
}

void ColorPanel::showColor(const QWidget* owner, const QColor& color)
{
    if (!panel || panelOwner != owner || panel->currentColor() == color)
        return;
    const QSignalBlocker blocker(panel);
    panel->setCurrentColor(color);
}
