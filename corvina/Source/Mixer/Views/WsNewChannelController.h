// Makes channel strips: one of a type, several with the New Channel Strip sheet, and those of setting files. They begin
// with what the user has chosen in the sheet last. Main thread only.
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
    // The mixer outlives it.
    explicit WsNewChannelController(WsMixerViewController& mixerController) : m_mixerController(mixerController) {}

    // Shows the sheet in front of the window, unless it is open or there can be no further channel of any type. The main
    // window's controller is told when strips were made, and when none were.
    void openNewChannelSheetForWindowAndDocument(QWidget* window, WsDocument& document);

    // Adds a strip behind the selected one. Null when there can be no further one. Without configuration it is as its
    // default setting leaves it.
    std::shared_ptr<WsAbstractChannel> createChannelWithTypeDocumentPerformConfiguration(
        WsChannelType type, WsDocument& document, bool performsConfiguration);

    // ---- Setting files ----

    // Whether the paths name channel strip settings, and the node has that place among its normal channels.
    static bool canCreateChannelsWithCSTPathsAtIndexInNode(
        const QStringList& paths, qsizetype index, const WsAbstractNode& node);
    // Adds a channel for each file. False at the first that fails, which the user is told, and which leaves nothing behind.
    // `interactively` has the mixer select them and take the keyboard.
    static bool createChannelsWithCSTPathsAtIndexInNode(
        const QStringList& paths, qsizetype index, WsAbstractNode& node, bool interactively = true);
    // One of them, with the reason when it is null. Whoever does not keep it, or got none, takes back what was registered.
    static std::shared_ptr<WsAbstractChannel> createChannelWithCSTPathAtIndexInNode(const QString& path, qsizetype index,
        WsAbstractNode& node, bool interactively, NewChannelConfiguration& configuration, QString& error);

private:
    std::shared_ptr<WsAbstractChannel> createChannel(WsChannelType type, WsDocument& document,
        const std::shared_ptr<WsAbstractNode>& node, NewChannelConfiguration* configuration);
    void createChannels(const NewChannelSheet& sheet, WsDocument& document);
    void tellUnreadSetting();

    WsMixerViewController& m_mixerController;
    QPointer<NewChannelSheet> m_sheet;
    QString m_unreadSetting;  // the default setting that a new strip could not take
};
