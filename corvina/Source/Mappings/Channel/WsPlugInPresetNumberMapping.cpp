/*
 * Numbers a plug-in's setting files by their position in a list that readPlugIn() copies, so that
 * value, limit and text need no access to the folders. To load one, the requested number is
 * stored, the engine is given an action, and loadPreset() looks the number up in the list.
 */
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNumberMapping.h"

#include <QFileInfo>

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Models/ConcertDocument.h"

void WsPlugInPresetNumberMapping::readPlugIn(DfPlugIn& plugIn) { m_settingPaths = plugIn.settingPaths(); }

uint32_t WsPlugInPresetNumberMapping::controlFlags() const
{
    const auto target = plugIn();
    return target && target->isSampler() ? ControlFlag::NotAutomatable : 0;
}

int32_t WsPlugInPresetNumberMapping::longValue() const
{
    const auto target = plugIn();
    const auto position = target ? settingPaths().indexOf(target->fullSettingPath()) : -1;
    return position < 0 ? notFound : int32_t(position);
}

// Five files give 4; an empty list gives 0 instead of -1.
int32_t WsPlugInPresetNumberMapping::maxLongValue() const { return std::max(int32_t(settingPaths().size()) - 1, 0); }

float WsPlugInPresetNumberMapping::floatValue() const
{
    // notFound lies far above maxLongValue() and must not be turned into a fraction.
    return longValue() == notFound ? 0 : WsParameterMapping::floatValue();
}

QString WsPlugInPresetNumberMapping::stringForLongValue(int32_t value) const
{
    // value() returns an empty path for a number outside the list, such as notFound.
    return plugInForText() ? QFileInfo(settingPaths().value(value)).fileName() : QString();
}

QString WsPlugInPresetNumberMapping::stringValue() const
{
    const auto target = plugInForText();
    return target ? QFileInfo(target->settingName()).completeBaseName() : QString();
}

void WsPlugInPresetNumberMapping::loadPlugInSettingFromControllerWithIndex(
    const std::optional<WsController>& from, int32_t index)
{
    // Stored before the action is sent, as loadPreset() reads it. A later request replaces one
    // still waiting.
    m_plugInSettingIndex = index;
    const auto strip = channel();
    if (const auto* document = strip ? strip->document() : nullptr) {
        document->corvinaEngine()->performMWCActionWithSelectorControllerAndMapping(
            "loadPresetThruMapping", from, self(this), index);
    }
}

void WsPlugInPresetNumberMapping::loadPreset()
{
    const auto path = settingPaths().value(m_plugInSettingIndex);
    if (const auto target = plugIn(); target && !path.isEmpty())
        target->loadSettingFromFile(path);
}
