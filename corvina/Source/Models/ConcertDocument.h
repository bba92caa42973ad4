// The interface between the concert's model (nodes, channels, mappings, the performance engine) and the document that
// owns it. WsDocument implements it, and adds files and windows. Main thread only.
#pragma once

#include <QList>
#include <memory>

#include "pelionpro/core/PnTypes.h"
#include "platform/base/NotificationName.h"
#include "platform/model/undo/Document.h"
#include "platform/model/values/Key.h"

class WsAbstractNode;
class WsChannelID;
class WsConcert;
class WsCorvinaEngine;
class WsHardwareSetup;
class WsLayoutProxy;
class WsMixerModel;
class WsNodeEngine;

enum class WsChannelStateReason { StripChanged, OutputChanged, NumChaChanged, SendChanged };

class ConcertDocument : public Document {
    Q_OBJECT
public:
    // ---- Notifications, with the document as sender -----------------------------------------------------------------

    static constexpr NotificationName<> didLoadNotification {"Document Did Load Notification"};

    struct TransportState {
        bool isPlaying = false;
    };
    static constexpr NotificationName<TransportState> transportStateDidChangeNotification {
        "Document Transport State Did Change"};

    // Posted by the main window's learn controller when learn mode for a screen control starts and ends.
    static constexpr NotificationName<> learnEnabledNotification {"Document Learn Enabled Notification"};
    static constexpr NotificationName<> learnDisabledNotification {"Document Learn Disabled Notification"};

    struct TunerState {
        bool state = false;  // the tuner is visible
    };
    static constexpr NotificationName<TunerState> tunerChangedNotification {"Tuner Changed Notification"};

    struct ChannelStateChange {
        WsChannelStateReason reason = WsChannelStateReason::StripChanged;
        std::shared_ptr<WsChannelID> channelID;
    };
    static constexpr NotificationName<ChannelStateChange> channelStateChangedNotification {"DfChannelStateChanged"};

    // ---- The parts of the concert -----------------------------------------------------------------------------------

    // Null before they are created, and after the document has closed.
    virtual const std::shared_ptr<WsConcert>& concert() const = 0;
    virtual const std::shared_ptr<WsMixerModel>& mixerModel() const = 0;
    virtual const std::shared_ptr<WsCorvinaEngine>& corvinaEngine() const = 0;
    // The assignments of controllers to the layout's screen controls; null without a layout.
    virtual const std::shared_ptr<WsHardwareSetup>& hardwareSetup() const = 0;
    // Represents the layout while it is edited.
    virtual const std::shared_ptr<WsLayoutProxy>& layoutProxyNode() const = 0;
    // The identities of the layout's screen controls.
    virtual QList<Key> screenControls() const = 0;

    // The concert's project in the engine framework; null until it is open. Any thread.
    virtual PNDOCUMENT pelionDocument() const = 0;
    // See PnPanLaw. Does nothing without an open project.
    virtual void setPanLaw(int panLaw) = 0;
    // Runs commands that are mapped to screen controls and controllers; null without a window.
    virtual QObject* commandTarget() const = 0;

    // ---- Nodes ------------------------------------------------------------------------------------------------------

    // The node that is played, or null.
    virtual std::shared_ptr<WsAbstractNode> currentNode() const = 0;
    // Like currentNode(); but while the layout is edited, the node that was played before.
    virtual std::shared_ptr<WsAbstractNode> lastPlayedNode() const { return currentNode(); }

    // Folders call these before nodes are added to the concert or removed from it. If the current node is removed,
    // another one is played.
    virtual void nodesWillBeAdded(const QList<std::shared_ptr<WsAbstractNode>>& nodes) = 0;
    virtual void nodesWillBeDeleted(const QList<std::shared_ptr<WsAbstractNode>>& nodes) = 0;

    // Registers the model's node for a node of the engine. The nodes do this themselves.
    virtual void setNodeForEngineNode(
        const std::shared_ptr<WsAbstractNode>& node, const std::shared_ptr<WsNodeEngine>& twin) = 0;
    virtual void removeEngineNode(const std::shared_ptr<WsNodeEngine>& twin) = 0;
    virtual std::shared_ptr<WsAbstractNode> nodeFromEngineNode(const std::shared_ptr<WsNodeEngine>& twin) const = 0;

    // ---- Changes ----------------------------------------------------------------------------------------------------

    // Dirty: closing asks whether to save. Changes that register undo set this automatically; others must call
    // setDirty(). Half dirty: there are minor changes to save, such as the window's position, which do not justify a
    // question.
    virtual void setDirty(bool dirty) = 0;
    virtual void setHalfDirty(bool halfDirty) = 0;

    // Channels check this before they post notifications.
    virtual bool willPostNotifications() const = 0;

signals:
    // Emitted before undo or redo changes a mapping of the layout, so that the layout can be shown for editing.
    void layoutWillChange();
};
