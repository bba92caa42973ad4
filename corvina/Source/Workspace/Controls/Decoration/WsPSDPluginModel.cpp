/*
 * Carries the visibility of the frame through edits, copies and archives. An edit passes through
 * changeAttribute() with a name for the undo step, whereas decoding writes the field directly,
 * since loading a layout is no edit.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsPSDPluginModel.h"

#include "corvina/Source/Workspace/Controls/Decoration/WsPSDPlugin.h"
#include "platform/model/archives/Coder.h"

void WsPSDPluginModel::setHideBackground(bool hides)
{
    changeAttribute(
        m_hideBackground, hides, &WsPSDPlugin::setHideBackground, hides ? tr("Hide Frame") : tr("Show Frame"));
}

void WsPSDPluginModel::copyAttributesTo(WsPluginModel& other) const
{
    WsPluginModel::copyAttributesTo(other);
    // The cast is unchecked, so the other model must be a WsPSDPluginModel too.
    static_cast<WsPSDPluginModel&>(other).setHideBackground(hideBackground());
}

void WsPSDPluginModel::encodeWithCoder(Coder& coder) const
{
    WsPluginModel::encodeWithCoder(coder);
    coder.encodeBoolForKey(m_hideBackground, "hideBackground");
}

std::shared_ptr<Object> WsPSDPluginModel::initWithCoder(Coder& coder)
{
    m_hideBackground = coder.decodeBoolForKey("hideBackground");
    return WsPluginModel::initWithCoder(coder);
}
