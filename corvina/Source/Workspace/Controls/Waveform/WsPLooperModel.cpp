/*
 * Changes, copies and archives the ruler setting, and leaves the other attributes to the base
 * class.
 */
#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperModel.h"

#include "corvina/Source/Workspace/Controls/Waveform/WsPLooperPlugin.h"
#include "platform/model/archives/Coder.h"

void WsPLooperModel::setHideRuler(bool hides)
{
    changeAttribute(m_hideRuler, hides, &WsPLooperPlugin::setHideRuler, hides ? tr("Hide Ruler") : tr("Show Ruler"));
}

void WsPLooperModel::copyAttributesTo(WsPluginModel& other) const
{
    WsPAttributesModel::copyAttributesTo(other);
    // The other model must be a WsPLooperModel too, since the cast is not checked. The setter is
    // used so that the copy counts as a change there.
    static_cast<WsPLooperModel&>(other).setHideRuler(hideRuler());
}

void WsPLooperModel::encodeWithCoder(Coder& coder) const
{
    coder.encodeBoolForKey(m_hideRuler, "hideRuler");
    WsPAttributesModel::encodeWithCoder(coder);
}

std::shared_ptr<Object> WsPLooperModel::initWithCoder(Coder& coder)
{
    const auto result = WsPAttributesModel::initWithCoder(coder);
    // The key must match the one in encodeWithCoder.
    m_hideRuler = coder.decodeBoolForKey("hideRuler");
    return result;
}
