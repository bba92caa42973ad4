/*
 * Shows one of two pictures, with a matching accessible name, and changes them only when the state
 * differs from the stored one.
 */
#include "corvina/Source/UI/Views/WsInstantZoomificationButton.h"

#include "resources/KxResources/KxResources.h"

// Starts with the opposite state, because resetImage() returns early if nothing changes and would
// leave a new button without a picture.
WsInstantZoomificationButton::WsInstantZoomificationButton(bool isMaxedOut, QWidget* parent)
    : QToolButton(parent), m_zoomedOut(!isMaxedOut)
{
    setAutoRaise(true);
    resetImage(isMaxedOut);
}

void WsInstantZoomificationButton::resetImage(bool isMaxedOut)
{
    if (std::exchange(m_zoomedOut, isMaxedOut) == isMaxedOut)
        return;
    const auto image = PelionImageFromName(isMaxedOut ? "StageSize_Zoom" : "StageSize_Fit");
    setIcon(image.icon());
    setIconSize(image.size());
    setAccessibleName(isMaxedOut ? tr("Zoom In") : tr("Zoom to Fit"));
}
