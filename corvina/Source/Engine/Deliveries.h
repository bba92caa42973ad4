// Outboxes of the engine, one for each of the process, main and calculate threads, and the last value of each
// controller.
//
// The main thread may be busy saving, and the calculate thread runs only with a stage. So memory for values is bounded:
// a new value replaces the older one of the same thing, also for a script or preset that follows a knob. Other commands
// are all kept. Nothing is posted or called while the lock is held. Not real-time safe, unless noted otherwise.
#pragma once

#include <QSet>
#include <mutex>
#include <vector>

#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"

class Deliveries {
public:
    // The engine outlives it.
    explicit Deliveries(WsCorvinaEngine& engine) : m_engine(engine) {}

    // ---- From the MIDI thread

    WsNonBlockingQueue<PartPlayer::PatchRequest> programChanges {128};             // for the process thread
    WsNonBlockingQueue<WsCorvinaEngine::TransformedController> transformed {256};  // for the main thread
    void addInputActivity(MIDIActivity activity);

    // ---- For the process thread

    void addMappingEvent(const QString& event, const MappingEventInfo& info)
    {
        m_mappingEvents.addObject({event, info});
    }
    void deliverOnProcessThread();

    // ---- For the main thread

    void addCommand(const QByteArray& selector, const MappingCommand& command)
    {
        m_commands.addObject({selector, command});
    }
    void valueDidChange(const std::shared_ptr<WsParameterMapping>& mapping);
    // `receiver` returns the object that carries out the commands. Null drops what a musician has done, which would
    // come too late; a mapping that asks for the range of its script still gets it later. Commands that are not urgent
    // can wait for a later call.
    enum class Which { All, Urgent };
    void deliverCommands(Which which, const std::function<QObject*()>& receiver);
    void deliverOnMainThread();

    // ---- For the calculate thread

    void showController(const WsController& controller);
    void showValue(const Key& identity, const std::shared_ptr<WsMapping>& mapping);
    // `first` is the screen control's first mapping now, or null.
    void mappingsDidChange(const Key& identity, const std::shared_ptr<WsMapping>& first);
    void addOutputActivity(WsController controller, WsMIDIPortReference port);
    void addListEvent(const QString& event);
    void addOutputObserver(WsMidiActivityOutputObserver* observer);
    void removeOutputObserver(WsMidiActivityOutputObserver* observer);
    void deliverOnCalculateThread(const WsHardwareSetup* setup);

    // ---- Controllers, with their last values

    enum class Known { Seen, Learned };
    std::optional<WsController> find(Known how, const WsController& controller) const;
    void add(Known how, const WsController& controller);
    void remove(Known how, const WsController& controller);
    void forgetLearnedControllers();

private:
    struct ForMainThread {
        std::vector<MIDIActivity> activity;
        QSet<std::shared_ptr<WsParameterMapping>> changedValues;
    };
    struct ForCalculateThread {
        std::vector<MIDIActivity> activity;
        QHash<Key, WsCorvinaEngine::ParameterUpdate> updates;
        QHash<WsControllerKey, WsController> outputActivity;
        QStringList listEvents;
    };

    using Command = std::pair<QByteArray, MappingCommand>;
    void addWaitingCommand(Command command);
    std::optional<Command> takeCommand(Which which);

    template <typename Pending>
    Pending take(Pending& pending)
    {
        const std::lock_guard lock(m_lock);
        return std::exchange(pending, {});
    }
    void tellOutputObservers(const WsController& controller);

    WsCorvinaEngine& m_engine;
    WsNonBlockingQueue<MIDIActivity> m_inputActivity {8192};
    std::atomic<bool> m_hasInputActivity = false;
    WsNonBlockingQueue<std::pair<QString, MappingEventInfo>> m_mappingEvents {16};
    WsNonBlockingQueue<Command> m_commands {16};
    std::vector<Command> m_waitingCommands;  // of the main thread

    mutable std::mutex m_lock;
    ForMainThread m_forMainThread;
    ForCalculateThread m_forCalculateThread;
    QList<WsMidiActivityOutputObserver*> m_outputObservers;
    std::array<QHash<WsControllerKey, WsController>, 2> m_controllers;  // by Known
};
