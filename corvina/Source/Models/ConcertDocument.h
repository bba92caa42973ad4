// What the concert's model (nodes, channels, mappings, the performance engine) needs of the document that owns it.
// Implemented by WsDocument, which adds files and windows. Main thread only.
#pragma once

#include <QList>
#include <memory>

#include "pelionpro/core/PnTypes.h"
#include "platform/base/NotificationName.h"
#include "platform/model/values/Key.h"
#include "platform/ui/Document.h"

class CPnPluginManager;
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

    // From the main window's learn controller: the user learns what drives a screen control, and has done so.
    static constexpr NotificationName<> learnEnabledNotification {"Document Learn Enabled Notification"};
    static constexpr NotificationName<> learnDisabledNotification {"Document Learn Disabled Notification"};

    struct TunerState {
        bool state = false;  // the tuner is shown
    };
    static constexpr NotificationName<TunerState> tunerChangedNotification {"Tuner Changed Notification"};

    struct ChannelStateChange {
        WsChannelStateReason reason = WsChannelStateReason::StripChanged;
        std::shared_ptr<WsChannelID> channelID;
    };
    static constexpr NotificationName<ChannelStateChange> channelStateChangedNotification {"DfChannelStateChanged"};

    // ---- The parts of the concert -----------------------------------------------------------------------------------

    // Null before they are made and after the document has closed.
    virtual const std::shared_ptr<WsConcert>& concert() const = 0;
    virtual const std::shared_ptr<WsMixerModel>& mixerModel() const = 0;
    virtual const std::shared_ptr<WsCorvinaEngine>& corvinaEngine() const = 0;
    // Which controllers drive the layout's screen controls; null without a layout.
    virtual const std::shared_ptr<WsHardwareSetup>& hardwareSetup() const = 0;
    // The node that stands for the layout while that is edited.
    virtual const std::shared_ptr<WsLayoutProxy>& layoutProxyNode() const = 0;
    // The identities of the layout's screen controls.
    virtual QList<Key> screenControls() const = 0;

    // The concert's project in the engine framework; null until it is open. Any thread.
    virtual PNDOCUMENT pelionDocument() const = 0;
    // See PnPanLaw. Does nothing without an open project.
    virtual void setPanLaw(int panLaw) = 0;
    // Opens the windows of plug-ins.
    virtual CPnPluginManager* pluginManager() const = 0;
    // Carries out the commands that screen controls and controllers are mapped to; null without a window.
    virtual QObject* commandTarget() const = 0;

    // ---- Nodes ------------------------------------------------------------------------------------------------------

    // The node that is played, or null.
    virtual std::shared_ptr<WsAbstractNode> currentNode() const = 0;
    // The same, but while the layout is edited the node that was played before.
    virtual std::shared_ptr<WsAbstractNode> lastPlayedNode() const { return currentNode(); }

    // Folders call these before nodes come into the concert and leave it. Another node is played in place of one that
    // goes.
    virtual void nodesWillBeAdded(const QList<std::shared_ptr<WsAbstractNode>>& nodes) = 0;
    virtual void nodesWillBeDeleted(const QList<std::shared_ptr<WsAbstractNode>>& nodes) = 0;

    // Which node of the model belongs to a node of the engine. The nodes themselves keep this up to date.
    virtual void setNodeForEngineNode(
        const std::shared_ptr<WsAbstractNode>& node, const std::shared_ptr<WsNodeEngine>& twin) = 0;
    virtual void removeEngineNode(const std::shared_ptr<WsNodeEngine>& twin) = 0;
    virtual std::shared_ptr<WsAbstractNode> nodeFromEngineNode(const std::shared_ptr<WsNodeEngine>& twin) const = 0;

    // ---- Changes ----------------------------------------------------------------------------------------------------

    // Dirty: closing asks whether to save. Changes that register undo make the document dirty by themselves; others
    // call setDirty(). Half dirty: there is something to save, but nothing worth asking for, such as the window's
    // place.
    virtual void setDirty(bool dirty) = 0;
    virtual void setHalfDirty(bool halfDirty) = 0;

    // Channels ask this before they announce changes.
    virtual bool willPostNotifications() const = 0;

signals:
    // Undo or redo is about to change a mapping of the layout: time to show the layout for editing.
    void layoutWillChange();
};
