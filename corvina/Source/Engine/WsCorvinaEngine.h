// The performance engine of a concert. It knows the concert's nodes and which of them is played, and passes work
// between the threads of the program. Not real-time safe, unless noted otherwise.
//
// Create it with make<WsCorvinaEngine>(). The owner must call exit() before releasing it.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "corvina/Source/Engine/WsCorvinaConfiguration.h"
#include "corvina/Source/Foundation/WsNonBlockingQueue.h"
#include "corvina/Source/Mappings/MappingEvents.h"
#include "corvina/Source/Models/WsWindowMode.h"
#include "platform/base/Semaphore.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/model/values/Key.h"

class ConcertDocument;
class Deliveries;
class MappingEngine;
class PartPlayer;
class WsFolderEngine;
class WsHardwareSetup;
class WsMapping;
class WsNodeEngine;
class WsParameterMapping;

// Is told which controllers mappings send to the instruments. Calculate thread.
class WsMidiActivityOutputObserver {
public:
    virtual ~WsMidiActivityOutputObserver() = default;
    virtual void outputActivityControllerEvent(const WsController& controller) = 0;
};

class WsCorvinaEngine : public Object {
public:
    // ---- Notifications on the default centre and the main thread, with the engine as sender -------------------------

    static constexpr NotificationName<> currentNodeChangingNotification {"Document Current Node Changing Notification"};
    static constexpr NotificationName<> currentNodeChangedNotification {"Document Current Node Changed Notification"};
    // The stage has drawn the new node.
    static constexpr NotificationName<> finishedNodeChangeNotification {"WsWorkspaceThreadFinishedNodeChange"};
    // See updatedNodes() and reconfigureNodes().
    static constexpr NotificationName<> nodesUpdatedNotification {"Document Nodes Updated Notification"};
    static constexpr NotificationName<> nodeReconfiguredNotification {"Document Node Reconfigured Notification"};

    // A controller before and after the controller transform of a part.
    struct TransformedController {
        WsController input;
        WsController output;
    };
    static constexpr NotificationName<TransformedController> MIDIFeedbackNotification {"MIDI Feedback Notification"};

    // The user has touched a parameter of a strip or plug-in.
    struct ParameterTouch {
        std::shared_ptr<WsParameterMapping> mapping;
    };
    static constexpr NotificationName<ParameterTouch> parameterTouchedNotification {"Parameter Touched Notification"};
    // The value of a mapping has changed, by whatever means.
    static constexpr NotificationName<ParameterTouch> parameterValueChangedNotification {
        "Main Thread Parameter Value Changed"};

    static constexpr NotificationName<MIDIActivity> MIDIActivityNotification {"MIDI Activity Notification"};

    struct TempoChange {
        float value = 120;  // beats per minute
    };
    static constexpr NotificationName<TempoChange> tempoNotification {"Tempo Notification"};
    struct MasterMute {
        bool boolValue = false;
    };
    static constexpr NotificationName<MasterMute> masterMuteNotification {"Master Mute Notification"};

    // A plug-in sends a request to the program, with an index that belongs to no parameter; or its parameters have
    // changed.
    struct ParameterHint {
        int32_t ginst = -1;
        int32_t slot = 0;
        int32_t parameterIndex = 0;
    };
    static constexpr NotificationName<ParameterHint> parameterHintSpecialNotification {
        "WsPluginShellParameterHintSpecialNotification"};
    static constexpr NotificationName<> parametersReconfiguredNotification {
        "WsPluginShellParametersReconfiguredNotification"};

    // ---- Notifications on workspaceCenter() and the calculate thread ------------------------------------------------
    //
    // WsKeyboardLayer::visualParameterChangedNotification is passed on there, too.

    static constexpr NotificationName<> workspaceCurrentNodeChangedNotification {"WsWorkspaceThreadCurrentNodeChanged"};
    static constexpr NotificationName<> workspaceMIDIReconfiguredNotification {"WsWorkspaceThreadMIDIReconfigured"};

    // A controller has moved, or screen controls were assigned to another controller or to none.
    struct ControllerChange {
        KeySet identities;  // of the screen controls
        std::optional<WsController> controller;
        std::optional<WsController> oldController {};
    };
    static constexpr NotificationName<ControllerChange> workspaceControllerChangedNotification {
        "WsWorkspaceThreadControllerChanged"};

    struct ParameterUpdate {
        std::shared_ptr<WsMapping> mapping;
        Key identity;         // of the screen control
        bool reload = false;  // more than the value may have changed
    };
    static constexpr NotificationName<ParameterUpdate> workspaceParameterUpdatedNotification {
        "WsWorkspaceThreadParameterUpdated"};

    // A screen control has other active mappings.
    struct EffectiveParameterChange {
        Key identity;
    };
    static constexpr NotificationName<EffectiveParameterChange> workspaceEffectiveParameterChangedNotification {
        "WsWorkspaceThreadEffectiveParameterChanged"};

    struct KeyboardSetupChange {
        int keyboardIndex = 0;
    };
    static constexpr NotificationName<KeyboardSetupChange> workspaceKeyboardSetupChangedNotification {
        "WsWorkspaceThreadEffectiveKeyboardSetupChanged"};

    // ---- The engine -------------------------------------------------------------------------------------------------

    WsCorvinaEngine();
    ~WsCorvinaEngine() override;
    void init() override;
    void teardown() override;

    // Starts the work of the process thread. Call when the concert has been read.
    void beginProcessing();
    // Ends the process thread and waits for it. Nothing is played afterwards. Further calls have no effect.
    void exit();

    std::shared_ptr<WsFolderEngine> concertNode() const;
    void setConcertNode(const std::shared_ptr<WsFolderEngine>& node);
    // The node that holds the layout's own settings.
    std::shared_ptr<WsNodeEngine> defaultsNode() const;
    void setDefaultsNode(const std::shared_ptr<WsNodeEngine>& node);
    // The node that is played, or null. Setting the current node again announces it again. A patch that defers patch
    // changes stays until all keys and the sustain pedal are released; then the node that was set last follows.
    std::shared_ptr<WsNodeEngine> currentNode() const;
    void setCurrentNode(const std::shared_ptr<WsNodeEngine>& node);
    // Like setCurrentNode(), but never waits. For a current node that is about to be deleted.
    void replaceCurrentNode(const std::shared_ptr<WsNodeEngine>& node);
    // Call after nodes were deleted, as a controller may have chosen one of them meanwhile. Plays `node` instead, or
    // the concert if `node` was deleted, too.
    void leaveDeletedNode(const std::shared_ptr<WsNodeEngine>& node);
    // While the user types, the main thread makes the next change, whichever thread asks for it: observers of
    // currentNodeChangingNotification first store the text in the patch for which it was typed.
    void setIsTyping(bool isTyping) { m_isTyping = isTyping; }
    // In microseconds. If the main thread is busy for longer, the change does not wait for it. Only tests set it.
    static inline std::atomic<uint64_t> longestWaitForTyping = 100'000;
    // The node that waits to become current, or else the current node.
    std::shared_ptr<WsNodeEngine> chosenNode() const;

    // The nearest patch that can be played, in the order of the concert, where the first node follows the last. Skips
    // patches that are disabled themselves, but not those of disabled sets. Null if there is none.
    std::shared_ptr<WsNodeEngine> nextPatchAfterNode(const std::shared_ptr<WsNodeEngine>& node) const;
    std::shared_ptr<WsNodeEngine> previousPatchAfterNode(const std::shared_ptr<WsNodeEngine>& node) const;
    // The same for enabled sets. previousSetAfterNode() prefers sets that have an enabled child.
    std::shared_ptr<WsNodeEngine> nextSetAfterNode(const std::shared_ptr<WsNodeEngine>& node) const;
    std::shared_ptr<WsNodeEngine> previousSetAfterNode(const std::shared_ptr<WsNodeEngine>& node) const;

    // The first enabled patch that has this program change number. Null if there is none, if the chosen node already
    // has the number, and while the layout is being edited.
    std::shared_ptr<WsNodeEngine> patchForProgramChange(int program) const;

    // Runs an action that changes the current node. `flipped`: a button was pressed, or a control has crossed its
    // middle. `value`: the number of a patch, set or program, as displayed. Steps start at the chosen node. The process
    // thread changes the node once for all steps that have accumulated.
    void executeActionTypeValueFlipped(int actionIndex, int value, bool flipped);

    // Call updatedNodes() when nodes or their mappings have come, gone or moved; a waiting node that has gone is not
    // played any more. Call reconfigureNodes() when the settings of a node have changed. Each is announced once with
    // the next delivery to the main thread, however often it was called.
    void updatedNodes();
    void reconfigureNodes() { m_nodesWereReconfigured = true; }

    // Has the process thread update the configuration.
    void updatePelionConfiguration(WsCorvinaConfiguration::UpdateMode mode);
    WsCorvinaConfiguration& corvinaConfiguration() { return m_configuration; }
    // Used by the MIDI thread while the document is the active one.
    PartPlayer& partPlayer() { return *m_partPlayer; }
    // Owns the active mappings: see Mapping/MappingEngine.h.
    MappingEngine& mappingEngine() { return *m_mappingEngine; }

    // ---- Mappings ---------------------------------------------------------------------------------------------------

    // Update the screen controls and the hardware of all mappings that equal this one. parameterValueDidChange() is for
    // a new value: it also announces the value on the main thread, and lights controls that need momentary feedback.
    void sendValueUpdatesForMapping(const std::shared_ptr<WsParameterMapping>& mapping);
    void parameterValueDidChange(const std::shared_ptr<WsParameterMapping>& mapping);
    // Ends the momentary feedback of a screen control.
    void resetMomentaryFeedback(const std::shared_ptr<WsParameterMapping>& mapping, const Key& identity);

    // Notify the active mappings: actions on the process thread, lists on the calculate thread.
    void mappingEventWithInfo(const QString& event, const MappingEventInfo& info = {});
    void listEvent(const QString& event);
    // Calls the mapping's setupObject() at the next turn of the main thread.
    void setupActionParameterMapping(const std::shared_ptr<WsParameterMapping>& mapping);

    // Calls the main window controller's slot of that name on the main thread, unless the layout is being edited then.
    // The slot takes (const MappingCommand&) or no arguments.
    void performMWCActionWithSelectorControllerAndMapping(const QByteArray& selector,
        const std::optional<WsController>& controller, const std::shared_ptr<WsParameterMapping>& mapping,
        int32_t outgoingLongValue = 0);

    // ---- Controllers ------------------------------------------------------------------------------------------------

    // Call for each incoming message. Records its controller as seen, and notifies the screen, the main thread and
    // actions. Real-time safe.
    void addMidiActivityInputObject(MIDIActivity activity);

    // The controllers that have moved since the document was opened, with their last values.
    std::optional<WsController> seenControllerOfController(const WsController& controller) const;
    // Call when a screen control was assigned to this controller: it shows the controller's position, and the
    // configuration is updated.
    void updateAssignmentWithController(const WsController& controller);
    // The controllers whose type was detected.
    void addLearnedController(const WsController& controller);
    void resetLearnedControllers();

    // Observers are not owned. After removal an observer is not called again, but a call in progress is not waited for.
    // So destroy observers on the calculate thread, or while that thread cannot tick.
    void addMidiActivityOutputObserver(WsMidiActivityOutputObserver* observer);
    void removeMidiActivityOutputObserver(WsMidiActivityOutputObserver* observer);

    // ---- Threads ----------------------------------------------------------------------------------------------------

    // Wakes the process thread. Real-time safe.
    void wakeProcessThread() { m_processSemaphore.post(); }

    // 1 layout, 2 edit, 3 perform, 4 full screen.
    WsWindowMode windowMode() const { return m_windowMode; }
    void setWindowMode(WsWindowMode mode) { m_windowMode = mode; }

    // The workspace receives notifications here, always on the calculate thread, whichever thread posts them. The
    // calculate thread binds the centre when it starts and unbinds it when it ends.
    ThreadNotificationCenter& workspaceCenter() { return m_workspaceCenter; }
    template <typename Details>
    void postNotificationOnWorkspaceThreadWithUserInfoDict(
        NotificationName<Details> name, NotificationDetails<Details> details = NoDetails())
    {
        m_workspaceCenter.post(name, this, std::move(details));
    }
    // Updates the mapping's value on the screen control; with `reloading`, everything that it shows of the mapping.
    void calculateThreadUpdateParameterWithIdentityReloading(
        const std::shared_ptr<WsMapping>& mapping, const Key& identity, bool reloading);
    // Posts on the default centre, on the main thread: at once if called there, else with the next delivery.
    template <typename Details>
    void postNotificationOnMainThread(
        NotificationName<Details> name, NotificationDetails<Details> details = NoDetails())
    {
        passOnToMainThread({name, this, std::move(details)});
    }

    // Deliver waiting work to the calling thread. The main thread calls this 25 times a second, the calculate thread at
    // each tick.
    void mainThreadDeliverInDocument(ConcertDocument* document);
    // Replaces mainThreadDeliverInDocument() while a menu is open or the mouse holds something: runs only urgent
    // actions.
    void mainThreadDeliverUrgentActions(ConcertDocument* document);
    void calculateThreadDeliverWithSetup(const std::shared_ptr<WsHardwareSetup>& setup);

    // ---- Offered: Corvina does not call these ----

    std::optional<WsController> learnedControllerOfController(const WsController& controller) const;
    void removeLearnedController(const WsController& controller);
    void addSeenController(const WsController& controller);

private:
    std::unique_ptr<PartPlayer> makePartPlayer();

    void process();
    void changeToWaitingNode();
    bool changeOnMainThread();
    void announceNewNode();
    void updateConfiguration();
    // Null is ignored.
    void selectOnProcessThread(const std::shared_ptr<WsNodeEngine>& next);
    void passOnToMainThread(Notification notification);
    void deliverNotifications();
    // Call these with m_nodeLock held. mustWaitForKeys(): whether the patch changes only when all keys are released.
    bool mustWaitForKeys(const std::shared_ptr<WsNodeEngine>& next) const;
    bool isInConcert(std::shared_ptr<WsNodeEngine> node) const;
    bool isDeleted(const std::shared_ptr<WsNodeEngine>& node) const;
    std::function<QObject*()> commandTargetOf(ConcertDocument* document) const;

    mutable std::mutex m_nodeLock;
    std::shared_ptr<WsFolderEngine> m_concertNode;
    std::shared_ptr<WsNodeEngine> m_defaultsNode;
    std::shared_ptr<WsNodeEngine> m_currentNode;
    std::shared_ptr<WsNodeEngine> m_waitingNode;
    std::atomic<bool> m_isTyping = false;
    std::atomic<bool> m_isChangingOnMainThread = false;
    uint64_t m_changeRequestedAt = 0;  // from the main thread; process thread only

    // The order matters: each member uses those before it.
    const std::unique_ptr<Deliveries> m_deliveries;
    const std::unique_ptr<PartPlayer> m_partPlayer;
    const std::unique_ptr<MappingEngine> m_mappingEngine;
    WsCorvinaConfiguration m_configuration;
    std::atomic<WsWindowMode> m_windowMode = WsWindowMode::None;

    WsNonBlockingQueue<Notification> m_mainThreadNotifications;
    std::atomic<bool> m_nodesWereUpdated = false;
    std::atomic<bool> m_nodesWereReconfigured = false;

    ThreadNotificationCenter m_workspaceCenter;
    std::atomic<bool> m_workspaceHearsOfNewNode = false;  // announced there at the next tick
    bool m_workspaceShowsNewNode = false;                 // since the last tick; calculate thread only
    Observation m_visualParameterObservation;

    std::atomic<unsigned> m_configurationUpdates = 0;  // a bit for each requested mode
    std::atomic<bool> m_isProcessing = false;
    std::atomic<bool> m_shouldExit = false;
    Semaphore m_processSemaphore;
    std::thread m_processThread;
};

// Threads that take deliveries of the engine, such as the calculate thread, must mark themselves when they start.
void WsEngineMarkDispatchThread();

// ---- Offered: Corvina does not call these ----

bool WsEngineIsDispatchThread();
