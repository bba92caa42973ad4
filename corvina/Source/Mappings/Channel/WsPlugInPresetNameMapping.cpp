/*
 * Shows the plug-in's setting without folder and last extension, so "Warm.Pad.x" becomes
 * "Warm.Pad"; the value is ignored.
 */
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNameMapping.h"

#include <QFileInfo>

#include "corvina/Source/Mixer/Models/DfPlugIn.h"

QString WsPlugInPresetNameMapping::stringForLongValue(int32_t /*value*/) const
{
    const auto target = plugInForText();
    return target ? QFileInfo(target->settingName()).completeBaseName() : QString();
}
