#include "corvina/Source/Mixer/Views/WsNewChannelController.h"

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsPreferences.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/ui/Alert.h"

namespace {

void putPianoInto(WsAbstractChannel& channel)
{
    // The catalogue begins with the sampler itself; players of certain instruments follow.
    int32_t sampler = 0;
    while (sampler < PnPlugInCount() && !DfPlugIn(sampler).isSampler())
        ++sampler;
    if (!channel.setCurrentPlugInIndexForSlot(sampler, 0))
        return;
    const auto piano = WsPreferences::getSupportFileInFolderWithDocument(
        "Electric Piano.ovt", WsPreferences::samplerInstrumentFolderName, false);
    if (!piano.isEmpty())
        channel.loadSettingFromFileForSlot(piano, 0);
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
        putPianoInto(*channel);
    configureChannelForNode(*channel, *node);
    node->insertChannelAtIndexInteractively(channel, index, true);
    return channel;
}

void WsNewChannelController::configureChannelForNode(WsAbstractChannel& channel, const WsAbstractNode& node)
{
    if (channel.hasMIDIInput())
        channel.setColor(node.leastUsedLayerColor());
    channel.setShouldCreateSignalFlowAuxes(true);
}
