// Creates channel strips: single ones, several with the New Channel Strip sheet, and strips from setting files. They
// get the settings that the user has last chosen in the sheet. Main thread only.
#pragma once

#include <QObject>
#include <QPointer>
#include <memory>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

class NewChannelConfiguration;
class NewChannelSheet;
class WsDocument;
class WsMixerViewController;

class WsNewChannelController : public QObject {
    Q_OBJECT
public:
    // The mixer must outlive this object.
    explicit WsNewChannelController(WsMixerViewController& mixerController) : m_mixerController(mixerController) {}

    // Opens the sheet for the window, unless it is already open or no more channels of any type can be created. The
    // main window's controller is notified whether strips were created or not.
    void openNewChannelSheetForWindowAndDocument(QWidget* window, WsDocument& document);

    // Adds a strip to the node, after the selected one. Null if there can be no more. Without `performsConfiguration`,
    // the strip keeps the state of its default setting.
    std::shared_ptr<WsAbstractChannel> createChannelWithTypeDocumentPerformConfiguration(WsChannelType type,
        WsDocument& document, bool performsConfiguration, const std::shared_ptr<WsAbstractNode>& node);

    // ---- Setting files ----

    // Whether the paths are channel strip settings, and `index` is a valid position among the node's normal channels.
    static bool canCreateChannelsWithCSTPathsAtIndexInNode(
        const QStringList& paths, qsizetype index, const WsAbstractNode& node);
    // Adds a channel for each file. At the first file that fails, the user gets a message, and this returns false; the
    // channels of the files before it stay. `interactively`: the mixer selects the new strips and takes the keyboard
    // focus.
    static bool createChannelsWithCSTPathsAtIndexInNode(
        const QStringList& paths, qsizetype index, WsAbstractNode& node, bool interactively = true);
    // Adds a single one; if it returns null, `error` has the reason. To discard the channel or what a failure has left,
    // the caller undoes what was registered.
    static std::shared_ptr<WsAbstractChannel> createChannelWithCSTPathAtIndexInNode(const QString& path,
        qsizetype index, WsAbstractNode& node, bool interactively, NewChannelConfiguration& configuration,
        QString& error);

private:
    std::shared_ptr<WsAbstractChannel> createChannel(WsChannelType type, WsDocument& document,
        const std::shared_ptr<WsAbstractNode>& node, NewChannelConfiguration* configuration);
    // In `shown`, the node for which the sheet was opened; if that has gone, in the current one.
    void createChannels(
        const NewChannelSheet& sheet, WsDocument& document, const std::shared_ptr<WsAbstractNode>& shown);
    void tellUnreadSetting();

    WsMixerViewController& m_mixerController;
    QPointer<NewChannelSheet> m_sheet;
    QString m_unreadSetting;  // the default setting, if it could not be loaded into a new strip
};
