#include "corvina/Source/Workspace/Standard/Workspace/WsPluginGroups.h"

#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "platform/model/Coder.h"

void WsPluginGroups::encodeWithCoder(Coder& coder) const
{
    const KeySet plates(m_backgroundObjectsSet.begin(), m_backgroundObjectsSet.end());
    coder.encodeObjectForKey(QVariant::fromValue(plates), "backgroundObjectsSet");
}

std::shared_ptr<Object> WsPluginGroups::initWithCoder(Coder& coder)
{
    for (const auto& plate : coder.decodeObjectForKey("backgroundObjectsSet").value<KeySet>())
        if (auto control = plate.identity<WsPluginFactory>(); control && control->isBackgroundObject())
            m_backgroundObjectsSet.push_back(std::move(control));
    return self(this);
}
