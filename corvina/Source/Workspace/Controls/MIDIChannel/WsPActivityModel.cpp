/*
 * Registers undo for the two colour settings of the lamp. Each setter hands over the value that
 * holds before the change, with the plugin's own setter to put it back.
 */
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityModel.h"

#include "corvina/Source/Workspace/Controls/Base/NodeColor.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"

void WsPActivityModel::setObjectColor(const QColor&)
{
    // The new colour is unused, since undo needs only the stored one.
    if (const auto* lamp = static_cast<WsPActivityPlugin*>(plugin()))
        registerNodeAttributeUndo(nodeColor::storedColor(lamp->performanceDict()), &WsPActivityPlugin::setObjectColor,
            tr("Set Object Color"));
}

void WsPActivityModel::setOverrideObjectColor(bool overrides)
{
    if (const auto* lamp = static_cast<WsPActivityPlugin*>(plugin()))
        registerNodeAttributeUndo(lamp->overrideObjectColor(), &WsPActivityPlugin::setOverrideObjectColor,
            overrides ? tr("Enable Custom Color") : tr("Disable Custom Color"));
}
