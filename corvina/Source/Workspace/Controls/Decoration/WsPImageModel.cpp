/*
 * Registers an undo step that puts back the plugin's present picture or fit. The new value serves
 * only to name the step, so each call must come before the plugin stores that value.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsPImageModel.h"

#include "corvina/Source/Workspace/Controls/Decoration/WsPImagePlugin.h"

void WsPImageModel::setImageData(const QByteArray& data)
{
    if (const auto* picture = static_cast<WsPImagePlugin*>(plugin()))
        registerNodeAttributeUndo(
            picture->imageData(), &WsPImagePlugin::setImageData, data.isEmpty() ? tr("Remove Image") : tr("Set Image"));
}

void WsPImageModel::setStretchToFit(bool stretches)
{
    if (const auto* picture = static_cast<WsPImagePlugin*>(plugin()))
        registerNodeAttributeUndo(picture->stretchToFit(), &WsPImagePlugin::setStretchToFit,
            stretches ? tr("Stretch To Fit") : tr("Unstretch To Fit"));
}
