// The implementation behind LiveMIDI.h. Receives events from the ports, releases held notes when a port goes offline
// or is suspended, sends events through their controllers' scripts, and passes them to the PartPlayer of the active
// concert. It also plays and records MIDI files, and follows and sends MIDI clock.
//
// The MIDI thread is JACK's process thread. While no JACK server runs, a thread of this layer takes its place.
// Functions of the MIDI thread neither lock nor allocate. All others are for the main thread unless noted otherwise.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "corvina/Source/Engine/ExpressionPedals.h"
#include "corvina/Source/Engine/Files/MIDIFilePlayer.h"
#include "corvina/Source/Engine/Files/MIDIRecorder.h"
#include "corvina/Source/Engine/HeldControls.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/LoopWatch.h"
#include "corvina/Source/Engine/MidiInputs.h"
#include "corvina/Source/Engine/Performance.h"
#include "corvina/Source/Engine/Scripts/ControllerScripts.h"
#include "corvina/Source/Engine/Time/MIDIClock.h"
#include "platform/base/HandoffQueue.h"
#include "platform/base/MainThread.h"
#include "platform/base/Published.h"
#include "platform/base/RealTimeThread.h"
#include "platform/base/Semaphore.h"
#include "platform/jack/JackClient.h"
#include "platform/midi/MidiPorts.h"
#include "platform/model/values/Guarded.h"

class MidiLayer final : public JackPart, public std::enable_shared_from_this<MidiLayer> {
public:
    struct InjectedEvent {
        WsMIDIPortReference port;
        CEv event;
        bool hasOwnInput;  // also if that is all ports
    };

    explicit MidiLayer(JackClient& jack);
    ~MidiLayer() override;

    // Blocks until the scripts have described their controllers.
    void start();
    // Call before the ports are destroyed.
    void endScripts();

    // When one of these returns, the MIDI thread no longer uses the previous handler or engine.
    void setHandler(WsMIDIInputActivityHandler handler);
    void setEngine(const std::shared_ptr<WsCorvinaEngine>& engine);

    // Not real-time safe.
    void inject(const InjectedEvent& event);
    void suspend(int32_t slot, bool isSuspended);
    MIDIInputUse useOfInput(int32_t slot) const;
    // Resumes all inputs, except those that turn out to be in a loop.
    void panic(bool forgetsExpression);
    // Wakes the MIDI thread. Any thread.
    void wake() { m_wake.post(); }
    // Call when an event has been sent to a port. Any thread.
    static void didSend(const CEv& event);
    // The time of the event that the calling thread is processing; 0 if there is none. Any thread.
    static uint64_t timeOfRunningEvent();

    MidiPorts& ports() { return m_ports; }
    // Null after endScripts(). Any thread.
    std::shared_ptr<ControllerScripts> scripts() const { return m_scripts; }
    MIDIFilePlayer& filePlayer() { return m_filePlayer; }
    MIDIRecorder& recorder() { return m_recorder; }

private:
    // In each JACK cycle, sends before the JackParts that are added after it.
    class EarlySender final : public JackPart {
    public:
        EarlySender(JackClient& jack, std::function<void(const JackCycle&)> send);
        ~EarlySender() override;

    private:
        void send(const JackCycle& cycle) override { m_send(cycle); }

        JackClient& m_jack;
        const std::function<void(const JackCycle&)> m_send;
    };

    // ---- MIDI thread. `cycle` is null while no JACK server runs

    void hear(const JackCycle& cycle) override;
    void sendClockOf(const JackCycle& cycle);
    WsCorvinaEngine* playedEngine() const;
    void runEventsOf(const JackCycle* cycle);
    void runWhatScriptsReturn(int32_t slot, MidiInput& source, const JackCycle* cycle);
    void playFile(const JackCycle* cycle);
    MIDIInput firstKeyboard() const;
    InjectedEvent atFirstKeyboard(const CEv& event);
    void runAt(WsMIDIPortReference port, CEv event, uint64_t time, const JackCycle* cycle, bool isRecorded = true);
    MidiMessageQueue::Label labelNow() const;
    void receive(const MidiPacket& packet);
    void cutOff(MidiInput& source);
    void keepPosition(WsMIDIPortReference port, const CEv& event);
    // In microseconds since the first period, for a frame of the present one.
    uint64_t playedTimeOf(uint32_t frame) const;
    void runRequests();
    void endIfLost(MidiInput& source) const;
    void endIfAsked(int32_t slot, MidiInput& source);
    // Returns whether anything was held there.
    bool endPort(WsMIDIPortReference port);
    void arrive(WsMIDIPortReference port, MidiInput& source, const CEv& event);
    void forgetDevicesReplacedBy(const MidiInput& keyboard);
    void run(WsMIDIPortReference port, const CEv& event, bool isRecorded = true);
    void followClock(WsMIDIPortReference port, const CEv& event);

    // ---- JACK's client thread

    void serverIsGone() override;
    void serverComes() override;

    // ---- Any thread, not real-time safe

    void end(MidiInput& source);
    void followPorts();

    // ---- Threads of the scripts

    void setRoute(WsMIDIPortReference port, ScriptRoute* route);
    void scriptsAreUpToDate(bool haveChanged);

    // ---- Main thread

    void announcePorts(bool haveDescriptionsChanged = false);
    void announceLoops();

    JackClient& m_jack;
    bool m_hasHeard = false;  // hear() has run in this cycle, so the layer is fully constructed
    ClockSender m_clockSender;
    EarlySender m_turnOfClock;
    MidiPorts m_ports;
    ClockFollower m_clockFollower;
    std::shared_ptr<void> m_listening;
    std::mutex m_following;              // held by followPorts()
    std::vector<MidiPort> m_knownPorts;  // as last announced on the main thread
    MainThreadTimer m_loopTimer {std::chrono::milliseconds(500), [this] {
                                     announceLoops();
                                     m_recorder.collect();
                                 }};

    MidiInputs m_inputs {midiGracePeriod()};
    Published<WsMIDIInputActivityHandler> m_handler {midiGracePeriod()};
    Published<std::shared_ptr<WsCorvinaEngine>> m_engine {midiGracePeriod()};
    HandoffQueue<InjectedEvent> m_injected {1024};
    MIDIFilePlayer m_filePlayer;
    MIDIRecorder m_recorder;
    ExpressionPedals m_pedals;                   // of the hardware
    std::atomic<bool> m_mustTellPedals = false;  // the first patch of another concert begins at their positions
    HeldControls m_held;                         // from all incoming events
    HeldControls m_heldOnScreen;
    MIDIInput m_screenInput;  // the input that plays what is held on the screen
    int32_t m_period = 0;     // MIDI thread only
    double m_playedTime = 0;  // all periods before this one, in microseconds
    double m_periodTime = 0;  // the last period, in microseconds
    uint64_t m_timeOfInput = 0;  // the played time of the last packet
    LoopWatch m_loopWatch;

    Guarded<std::shared_ptr<ControllerScripts>> m_scripts;
    bool m_haveScriptsBegun = false;  // for the thread of the scripts only
    Semaphore m_areScriptsReady;

    std::optional<Reader> m_reader;
    Semaphore m_wake;
    std::atomic<bool> m_endsStandIn = false;
    std::optional<RealTimeThread> m_standIn;
};
