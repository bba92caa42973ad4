#include "corvina/Source/Mixer/Views/WsNewChannelController.h"

#include <algorithm>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/base/Bytes.h"
#include "platform/ui/Alert.h"

namespace {

void putSamplerInto(WsAbstractChannel& channel)
{
    for (int32_t i = 0; i < PnPlugInCount(); ++i)
        if (PnPlugInRecordAt(i)->typeCode == bytes::fourCC("SAM1")) {
            channel.setCurrentPlugInIndexForSlot(i, 0);
            return;
        }
}

}  // namespace

std::shared_ptr<WsAbstractChannel> WsNewChannelController::createChannelWithTypeDocumentAtIndex(
    WsChannelType type, WsDocument& document, qsizetype index)
{
    const auto node = document.currentNode();
    if (!node)
        return nullptr;
    QString error;
    const auto channel = document.mixerModel()->createChannelWithType(type, &error);
    if (!channel) {
        Alert(Alert::Warning, tr("Can't create Channel"), error).runModal();
        return nullptr;
    }
    if (channel->isSoftware())
        putSamplerInto(*channel);
    configureChannelForNode(*channel, *node);
    node->insertChannelAtIndexInteractively(channel, index, true);
    return channel;
}

void WsNewChannelController::configureChannelForNode(WsAbstractChannel& channel, const WsAbstractNode& node)
{
    if (channel.hasMIDIInput())
        channel.setColor(node.leastUsedLayerColor());
}
