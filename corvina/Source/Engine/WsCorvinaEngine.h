// The performance engine of a concert: it knows the concert's nodes and which of them is played, and hands work from
// one thread of the program to another. From any thread but those that play, where nothing else is said.
//
// Made with make<WsCorvinaEngine>(). Its owner calls exit() before it lets go of it.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

#include "corvina/Source/Engine/WsCorvinaConfiguration.h"
#include "corvina/Source/Mappings/MappingEvents.h"
#include "corvina/Source/Models/WsWindowMode.h"
#include "corvina/Source/UI/Containers/WsNonBlockingQueue.h"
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

// Hears of the controllers that mappings send on to the instruments, on the calculate thread.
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

    // What a part has made of a controller.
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

    // A plug-in asks something of the program, by an index that is no parameter's; or it has other parameters now.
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

    // A controller has moved, or screen controls have got another one, or none.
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

    // Other mappings are in force for a screen control.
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

    // Lets the process thread begin its work. Called when a concert has been read.
    void beginProcessing();
    // Ends the process thread and waits until it has. Nothing is played any more. A second call has no effect.
    void exit();

    std::shared_ptr<WsFolderEngine> concertNode() const;
    void setConcertNode(const std::shared_ptr<WsFolderEngine>& node);
    // The node that holds the layout's own settings.
    std::shared_ptr<WsNodeEngine> defaultsNode() const;
    void setDefaultsNode(const std::shared_ptr<WsNodeEngine>& node);
    // The node that is played, or none. Choosing it again announces it again. A patch that defers patch changes stays
    // until all keys and the sustain pedal are up; the last node that was chosen meanwhile follows it.
    std::shared_ptr<WsNodeEngine> currentNode() const;
    void setCurrentNode(const std::shared_ptr<WsNodeEngine>& node);
    // The same for a current node that is about to go: never waits.
    void replaceCurrentNode(const std::shared_ptr<WsNodeEngine>& node);
    // After nodes have left the concert: a controller can choose one while it is being deleted. In its place `node` is
    // played, or the concert if that has gone, too.
    void leaveDeletedNode(const std::shared_ptr<WsNodeEngine>& node);
    // The node that waits to follow the current one, or else that one.
    std::shared_ptr<WsNodeEngine> chosenNode() const;

    // The neighbours of a node that can be played, in the order of the concert, where the first follows the last. A
    // patch is skipped when it is disabled itself, whatever its set is. Null when there is none.
    std::shared_ptr<WsNodeEngine> nextPatchAfterNode(const std::shared_ptr<WsNodeEngine>& node) const;
    std::shared_ptr<WsNodeEngine> previousPatchAfterNode(const std::shared_ptr<WsNodeEngine>& node) const;
    // The same for enabled sets. The previous one is a set that has an enabled child, as long as there is such a set.
    std::shared_ptr<WsNodeEngine> nextSetAfterNode(const std::shared_ptr<WsNodeEngine>& node) const;
    std::shared_ptr<WsNodeEngine> previousSetAfterNode(const std::shared_ptr<WsNodeEngine>& node) const;

    // The patch that a program change selects: the first enabled one that has the number. Null when there is none, when
    // the chosen node has the number itself, and while the layout is edited.
    std::shared_ptr<WsNodeEngine> patchForProgramChange(int program) const;

    // What an action mapping does to the current node: `flipped` for a button that is pressed, or a control that
    // crosses its middle; `value` is the number of a patch, set or program, counted as it is shown. Steps lead on from
    // the chosen node. The process thread makes the change, once for all steps that it finds.
    void executeActionTypeValueFlipped(int actionIndex, int value, bool flipped);

    // Nodes or their mappings have come, gone or moved, and the settings of a node have changed. Both are announced
    // with the next delivery to the main thread, once for any number of calls. The first forgets a node that waits.
    void updatedNodes();
    void reconfigureNodes() { m_nodesWereReconfigured = true; }

    // Has the process thread bring the configuration up to date.
    void updatePelionConfiguration(WsCorvinaConfiguration::UpdateMode mode);
    WsCorvinaConfiguration& corvinaConfiguration() { return m_configuration; }
    // What the MIDI thread plays through while the document is the active one.
    PartPlayer& partPlayer() { return *m_partPlayer; }
    // The mappings that are in force: see Mapping/MappingEngine.h.
    MappingEngine& mappingEngine() { return *m_mappingEngine; }

    // ---- Mappings ---------------------------------------------------------------------------------------------------

    // Has the screen controls and the hardware show the value of all mappings that equal this one. The second is for a
    // value that is new: it is announced on the main thread, too, and lights what needs momentary feedback.
    void sendValueUpdatesForMapping(const std::shared_ptr<WsParameterMapping>& mapping);
    void parameterValueDidChange(const std::shared_ptr<WsParameterMapping>& mapping);
    // The screen control has been lit for long enough.
    void resetMomentaryFeedback(const std::shared_ptr<WsParameterMapping>& mapping, const Key& identity);

    // Tell the mappings that are in force: actions on the process thread, lists on the calculate thread.
    void mappingEventWithInfo(const QString& event, const MappingEventInfo& info = {});
    void listEvent(const QString& event);
    // Calls the mapping's setupObject() at the next turn of the main thread.
    void setupActionParameterMapping(const std::shared_ptr<WsParameterMapping>& mapping);

    // Has the main window controller's slot of that name called on the main thread, unless the layout is being edited
    // then. The slot takes (const MappingCommand&), or can be called without arguments.
    void performMWCActionWithSelectorControllerAndMapping(const QByteArray& selector,
        const std::optional<WsController>& controller, const std::shared_ptr<WsParameterMapping>& mapping,
        int32_t outgoingLongValue = 0);

    // ---- Controllers ------------------------------------------------------------------------------------------------

    // A message has come in: its controller counts as seen, and the screen, the main thread and actions hear of it.
    // Also on the MIDI thread.
    void addMidiActivityInputObject(MIDIActivity activity);

    // The controllers that have moved since the document was opened, with their last values.
    std::optional<WsController> seenControllerOfController(const WsController& controller) const;
    void addSeenController(const WsController& controller);
    // A screen control has got this controller: it shows where the controller stands, and the configuration follows.
    void updateAssignmentWithController(const WsController& controller);
    // The controllers whose type has been found out.
    std::optional<WsController> learnedControllerOfController(const WsController& controller) const;
    void addLearnedController(const WsController& controller);
    void removeLearnedController(const WsController& controller);
    void resetSeenAndLearnedControllers();

    // Observers are not owned. One that is removed is not called any more, but a call that has begun is not waited for:
    // it goes on the calculate thread, or while that cannot tick.
    void addMidiActivityOutputObserver(WsMidiActivityOutputObserver* observer);
    void removeMidiActivityOutputObserver(WsMidiActivityOutputObserver* observer);

    // ---- Threads ----------------------------------------------------------------------------------------------------

    // Has the process thread look for work. Also on threads that play.
    void wakeProcessThread() { m_processSemaphore.post(); }

    // 1 layout, 2 edit, 3 perform, 4 full screen.
    WsWindowMode windowMode() const { return m_windowMode; }
    void setWindowMode(WsWindowMode mode) { m_windowMode = mode; }

    // Where the parts of the workspace hear of changes, on the calculate thread, whoever posts. That thread binds the
    // centre at its start and unbinds it at its end.
    ThreadNotificationCenter& workspaceCenter() { return m_workspaceCenter; }
    template <typename Details>
    void postNotificationOnWorkspaceThreadWithUserInfoDict(
        NotificationName<Details> name, NotificationDetails<Details> details = NoDetails())
    {
        m_workspaceCenter.post(name, this, std::move(details));
    }
    // Has the screen control show the mapping's value again, or with `reloading` all that it shows of the mapping.
    void calculateThreadUpdateParameterWithIdentityReloading(
        const std::shared_ptr<WsMapping>& mapping, const Key& identity, bool reloading);
    // Posts on the default centre, on the main thread: at once when called there, else with the next delivery.
    template <typename Details>
    void postNotificationOnMainThread(
        NotificationName<Details> name, NotificationDetails<Details> details = NoDetails())
    {
        passOnToMainThread({name, this, std::move(details)});
    }

    // Hand the threads what waits for them: the main thread 25 times a second, the calculate thread at each of its
    // ticks.
    void mainThreadDeliverInDocument(ConcertDocument* document);
    // In its place while a menu is open or the mouse holds something: only runs the actions that are urgent.
    void mainThreadDeliverUrgentActions(ConcertDocument* document);
    void calculateThreadDeliverWithSetup(const std::shared_ptr<WsHardwareSetup>& setup);

private:
    std::unique_ptr<PartPlayer> makePartPlayer();

    void process();
    void changeToWaitingNode();
    void announceNewNode();
    void updateConfiguration();
    void letWait(const std::shared_ptr<WsNodeEngine>& next);
    void passOnToMainThread(Notification notification);
    void deliverNotifications();
    // With m_nodeLock.
    bool mustWait(const std::shared_ptr<WsNodeEngine>& next) const;
    bool isInConcert(std::shared_ptr<WsNodeEngine> node) const;
    bool isDeleted(const std::shared_ptr<WsNodeEngine>& node) const;
    std::function<QObject*()> commandTargetOf(ConcertDocument* document) const;

    mutable std::mutex m_nodeLock;
    std::shared_ptr<WsFolderEngine> m_concertNode;
    std::shared_ptr<WsNodeEngine> m_defaultsNode;
    std::shared_ptr<WsNodeEngine> m_currentNode;
    std::shared_ptr<WsNodeEngine> m_waitingNode;

    // In this order, as each uses those before it.
    const std::unique_ptr<Deliveries> m_deliveries;
    const std::unique_ptr<PartPlayer> m_partPlayer;
    const std::unique_ptr<MappingEngine> m_mappingEngine;
    WsCorvinaConfiguration m_configuration;
    std::atomic<WsWindowMode> m_windowMode = WsWindowMode::None;

    WsNonBlockingQueue<Notification> m_mainThreadNotifications;
    std::atomic<bool> m_nodesWereUpdated = false;
    std::atomic<bool> m_nodesWereReconfigured = false;

    ThreadNotificationCenter m_workspaceCenter;
    std::atomic<bool> m_workspaceHearsOfNewNode = false;  // at the next tick
    bool m_workspaceShowsNewNode = false;                 // since the last tick; of the calculate thread
    Observation m_visualParameterObservation;

    std::atomic<unsigned> m_configurationUpdates = 0;  // a bit for each mode that was asked for
    std::atomic<bool> m_isProcessing = false;
    std::atomic<bool> m_shouldExit = false;
    Semaphore m_processSemaphore;
    std::thread m_processThread;
};

// A thread that takes the engine's deliveries, as the calculate thread does, marks itself at its start.
void WsEngineMarkDispatchThread();
bool WsEngineIsDispatchThread();
