/*
 * Makes channels, either of a given type or from channel strip setting files, and inserts them
 * into a node. Both ways keep the same order: the mixer model creates the channel, a setting is
 * loaded if there is one, configureChannelForNode() adapts the channel, and then it is inserted.
 * Adapting after loading lets the colour chosen for the node prevail over the one in the setting.
 * If a channel cannot be created, an alert gives the reason.
 */
#include "corvina/Source/Mixer/Views/WsNewChannelController.h"

#include <QFile>
#include <QFileInfo>
#include <algorithm>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsPreferences.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsConcreteChannel.h"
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
    // Without a sampler in slot 0 there is nothing that could load the piano. If the piano's file
    // is not found, the sampler stays without it.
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
    const auto setting = WsPreferences::defaultChannelStripPathForChannelType(type);
    // This is also false when a default setting exists but cannot be loaded, so a software channel
    // gets the piano then, too.
    const bool hasSetting =
        !setting.isEmpty() && channel->loadChannelStripWithContentsOfFileRestoreInputMonitoring(setting, true);
    if (channel->isSoftware() && !hasSetting)
        putPianoInto(*channel);
    configureChannelForNode(*channel, *node);
    node->insertChannelAtIndexInteractively(channel, index, true);
    return channel;
}

bool WsNewChannelController::canCreateChannelsWithCSTPathsAtIndexInNode(
    const QStringList& paths, qsizetype index, const WsAbstractNode& node)
{
    // The end counts as a place: with 3 normal channels, index 3 is accepted and 4 is not. Of the
    // files just the names are checked here; their contents are examined when the channel is made.
    return index <= node.countOfNormalChannels()
        && std::ranges::all_of(paths, [](const QString& path) { return path.endsWith(".cst", Qt::CaseInsensitive); });
}

bool WsNewChannelController::createChannelsWithCSTPathsAtIndexInNode(
    const QStringList& paths, qsizetype index, WsAbstractNode& node, bool interactively)
{
    for (const auto& path : paths) {
        QString error;
        const auto channel = createChannelWithCSTPath(path, node, error);
        if (!channel) {
            Alert(Alert::Warning, tr("Can't create Channel"), error).runModal();
            return false;
        }
        // The channels keep the order of the paths: three files from index 2 on go to 2, 3 and 4.
        // Those inserted before a file that fails stay.
        node.insertChannelAtIndexInteractively(channel, index++, interactively);
    }
    return true;
}

std::shared_ptr<WsAbstractChannel> WsNewChannelController::createChannelWithCSTPath(
    const QString& path, const WsAbstractNode& node, QString& error)
{
    const QFileInfo info(path);
    QFile file(path);
    // A file that cannot be read gives empty data, which then goes through the same checks as
    // unsuitable contents.
    const auto data = info.isFile() && file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    const auto type = WsConcreteChannel::channelTypeForChannelStripDataDocument(data, node.document());
    const auto unusable = tr("\"%1\" is no channel strip setting that can be used here.").arg(info.fileName());
    error = unusable;
    if (!type || !node.canAddChannelsOfTypeInteractively(*type, true))
        return nullptr;
    const auto channel = node.mixerModel()->createChannelWithType(*type, &error);
    if (!channel)
        return nullptr;
    // Set again, because createChannelWithType() was given the same string and may have changed
    // it.
    error = unusable;
    if (!channel->setChannelStripFromDataWithNameCategoryPathInteractively(
            data, info.fileName(), WsAbstractChannel::categoryOfChannelStrip(data), path, true))
        return nullptr;
    configureChannelForNode(*channel, node);
    return channel;
}

void WsNewChannelController::configureChannelForNode(WsAbstractChannel& channel, const WsAbstractNode& node)
{
    if (channel.hasMIDIInput())
        channel.setColor(node.leastUsedLayerColor());
    channel.setShouldCreateSignalFlowAuxes(true);
}
