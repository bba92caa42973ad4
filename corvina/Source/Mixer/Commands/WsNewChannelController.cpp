/*
 * Makes channel strips in three ways: a batch from the choices in a sheet, one strip of a given
 * type, and strips from setting files. The first two meet in createChannel, which gets a strip
 * from the mixer model, loads the default setting of its type, configures it on request and
 * inserts it into a node. Strips from files take type and state from the file instead, and each
 * file is an undo group of its own. A default setting that fails to load is only noted in
 * m_unreadSetting, so whoever calls createChannel must call tellUnreadSetting afterwards.
 */
#include "corvina/Source/Mixer/Commands/WsNewChannelController.h"

#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <utility>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Mixer/Commands/LoadingBar.h"
#include "corvina/Source/Mixer/Commands/NewChannelConfiguration.h"
#include "corvina/Source/Mixer/Commands/NewChannelSheet.h"
#include "corvina/Source/Mixer/Models/SettingFiles.h"
#include "corvina/Source/Mixer/Models/WsConcreteChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/model/files/FileContents.h"
#include "platform/model/undo/AllOrNothing.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

// ---- The sheet -----------------------------------------------------------------------------------------------------

void WsNewChannelController::openNewChannelSheetForWindowAndDocument(QWidget* window, WsDocument& document)
{
    // The QPointer becomes null when the sheet is deleted, so this test needs no cleanup
    // elsewhere.
    if (m_sheet)
        return m_sheet->activateWindow();
    const auto& mixer = *document.mixerModel();
    auto* windowController = document.mainWindowController();
    constexpr WsChannelType types[] {
        WsChannelType::Audio, WsChannelType::Instrument, WsChannelType::ExternalInstrument, WsChannelType::Aux};
    // One type with room left is enough to open the sheet.
    const bool hasRoom =
        std::ranges::any_of(types, [&](WsChannelType type) { return mixer.countOfAvailableChannelsOfType(type) > 0; });
    if (!hasRoom) {
        Alert(Alert::Critical, tr("Can't create Channel"), tr("Maximum number of channels reached.")).runModal();
        // No sheet will emit rejected on this path, so the main window is told of the cancel here.
        if (windowController)
            windowController->didCancelCreateNewChannel();
        return;
    }
    const auto* patchList = windowController ? windowController->outlineController() : nullptr;
    m_sheet = new NewChannelSheet(m_mixerController, document, patchList && patchList->creatingNewPatch(), window);
    // Keeps the node that is current now, because the selection may change while the sheet is
    // open. The document is captured by reference and must outlive the sheet.
    connect(m_sheet, &QDialog::accepted, this,
        [this, &document, shown = document.currentNode()] { createChannels(*m_sheet, document, shown); });
    connect(m_sheet, &QDialog::rejected, this, [&document] {
        if (auto* controller = document.mainWindowController())
            controller->didCancelCreateNewChannel();
    });
    // Returns at once. The outcome arrives through the two signals, so they are connected first.
    m_sheet->open();
}

void WsNewChannelController::createChannels(
    const NewChannelSheet& sheet, WsDocument& document, const std::shared_ptr<WsAbstractNode>& shown)
{
    auto* windowController = document.mainWindowController();
    if (windowController)
        windowController->outlineController()->returnToNewPatch();
    // A copy, because choices() returns a reference into the sheet; the loop below does not depend
    // on the sheet any more.
    const auto choices = sheet.choices();
    // The captured pointer keeps the node alive, so a node that has gone is recognised by its
    // missing mixer model.
    const auto node = shown && shown->mixerModel() ? shown : document.currentNode();
    // Comes before the confirmation, so a typed name stays even if no strip is made.
    if (const auto name = sheet.newPatchName(); node && node->isPatch() && !name.isEmpty())
        node->setName(name);
    bool hasCreated = false;
    if (node && m_mixerController.confirmCreateChannels(*node)) {
        NewChannelConfiguration configuration;
        const LoadingBar bar(tr("Loading Channel..."));
        for (int i = 0; i < choices.count; ++i) {
            // Shows the share that is finished before this strip: with four strips 0, 0.25, 0.5
            // and 0.75. The cast prevents an integer division, which would give 0 each time.
            bar.show(double(i) / choices.count);
            // The operator |= does not short-circuit, so the remaining strips are still tried
            // after one fails. A single success counts as created.
            hasCreated |= createChannel(choices.type(), document, node, &configuration) != nullptr;
        }
    }
    // The loading bar has gone with its block, and the whole batch gets one message.
    tellUnreadSetting();
    // A new patch no longer waits for its first strip.
    if (windowController)
        hasCreated ? windowController->didCreateNewChannel() : windowController->didCancelCreateNewChannel();
}

// ---- One strip -----------------------------------------------------------------------------------------------------

std::shared_ptr<WsAbstractChannel> WsNewChannelController::createChannelWithTypeDocumentPerformConfiguration(
    WsChannelType type, WsDocument& document, bool performsConfiguration, const std::shared_ptr<WsAbstractNode>& node)
{
    NewChannelConfiguration configuration;
    const auto channel = createChannel(type, document, node, performsConfiguration ? &configuration : nullptr);
    tellUnreadSetting();
    // Only success is reported to the window; a failure shows in the null result.
    if (auto* controller = document.mainWindowController(); controller && channel)
        controller->didCreateNewChannel();
    return channel;
}

// Finishes the strip before the node receives it. Returns null without a node, which is only
// logged, or if the model refuses, which shows the model's reason to the user.
std::shared_ptr<WsAbstractChannel> WsNewChannelController::createChannel(WsChannelType type, WsDocument& document,
    const std::shared_ptr<WsAbstractNode>& node, NewChannelConfiguration* configuration)
{
    if (!node) {
        logText("No selected node for channel create");
        return nullptr;
    }
    // Worked out anew for each strip, since the one inserted before has changed the node.
    const auto index = m_mixerController.insertionIndex(*node);
    QString error;
    const auto channel = document.mixerModel()->createChannelWithType(type, &error);
    if (!channel) {
        Alert(Alert::Warning, tr("Can't create Channel"), error).runModal();
        return nullptr;
    }
    const auto setting = WsPreferences::defaultChannelStripPathForChannelType(type);
    // A type without a default setting file is normal: the strip stays as the model made it, and
    // no message follows.
    if (QFile::exists(setting)) {
        if (!channel->loadChannelStripWithContentsOfFileRestoreInputMonitoring(setting, true))
            m_unreadSetting = QFileInfo(setting).fileName();
        // Set after loading, so the default icon of the type wins over any that the setting
        // brings.
        channel->setIconID(WsConcreteChannel::defaultIconIDForType(type));
    }
    // Follows the setting, so that the configuration is applied on top of it.
    if (configuration)
        configuration->configureChannelForNode(*channel, *node);
    node->insertChannelAtIndexInteractively(channel, index, true);
    return channel;
}

// An empty strip is silent. Shows one message for all strips of a command, which does not have to be answered.
void WsNewChannelController::tellUnreadSetting()
{
    // Clears the member while reading it, so a failure is told once and not again after the next
    // command.
    const auto name = std::exchange(m_unreadSetting, {});
    if (!name.isEmpty())
        Alert(Alert::Warning, tr("The new channel strip is empty."),
            tr("It begins with the default setting \"%1\", which could not be loaded. Choose another setting in the "
               "library, and \"Use as Default Setting\" in its menu.")
                .arg(nameInText(name)))
            .openFor(m_mixerController.window(), [](auto) {});
}

// ---- Setting files -------------------------------------------------------------------------------------------------

bool WsNewChannelController::canCreateChannelsWithCSTPathsAtIndexInNode(
    const QStringList& paths, qsizetype index, const WsAbstractNode& node)
{
    // An index equal to the count appends: with three channels, 3 is accepted and 4 is not. Only
    // the file names are examined here; the contents are checked when the channel is made.
    return index <= node.countOfNormalChannels()
        && std::ranges::all_of(paths, [](const QString& path) { return path.endsWith(".cst", Qt::CaseInsensitive); });
}

bool WsNewChannelController::createChannelsWithCSTPathsAtIndexInNode(
    const QStringList& paths, qsizetype index, WsAbstractNode& node, bool interactively)
{
    NewChannelConfiguration configuration;
    // Stops at the first file for which the lambda returns false. An empty list gives true.
    return std::ranges::all_of(paths, [&](const QString& path) {
        QString error;
        // A null channel makes this group fail, so only what this file registered is undone.
        const bool isMade = allOrNothing(*node.document()->undoManager(), [&] {
            return createChannelWithCSTPathAtIndexInNode(path, index, node, interactively, configuration, error)
                != nullptr;
        });
        // Keeps the files in their order: starting at index 2, three files go to 2, 3 and 4.
        ++index;
        if (!isMade)
            Alert(Alert::Warning, tr("Can't create Channel"), error).runModal();
        return isMade;
    });
}

std::shared_ptr<WsAbstractChannel> WsNewChannelController::createChannelWithCSTPathAtIndexInNode(const QString& path,
    qsizetype index, WsAbstractNode& node, bool interactively, NewChannelConfiguration& configuration, QString& error)
{
    const QFileInfo info(path);
    // A file that cannot be read becomes empty data and is left to the type check below.
    const auto data = contentsOfFile(path, largest::setting).value_or(QByteArray());
    const auto type = WsConcreteChannel::channelTypeForChannelStripDataDocument(data, node.document());
    const auto unusable =
        tr("\"%1\" is no channel strip setting that can be used here.").arg(nameInText(info.fileName()));
    // Set in advance for the returns that follow. The text remains after a success, so callers
    // must test the returned pointer, not the error.
    error = unusable;
    if (!type || !node.canAddChannelsOfTypeInteractively(*type, true))
        return nullptr;
    std::shared_ptr<WsAbstractChannel> channel;
    {
        // The block removes the bar before the configuration below, which may open a question.
        const LoadingBar bar(tr("Loading Channel..."));
        channel = node.mixerModel()->createChannelWithType(*type, &error);
        if (!channel)
            return nullptr;
        // The model could write its own reason into the error, so the general text is restored for
        // the next step.
        error = unusable;
        if (!channel->setChannelStripFromDataWithNameCategoryPathInteractively(
                data, info.fileName(), WsAbstractChannel::categoryOfChannelStrip(data), path, true))
            return nullptr;
    }
    configuration.configureChannelForNode(*channel, node);  // this may ask the user
    node.insertChannelAtIndexInteractively(channel, index, interactively);
    return channel;
}
