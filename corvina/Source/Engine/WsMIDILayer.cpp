/*
 * Takes MIDI packets from the ports, parses them and runs each event through recorder, handler and
 * part player, directly or by way of the port's script. MidiLayer does this in receive() for
 * packets and in runEventsOf() for script results, injected events and a played file. Other
 * threads hand work over through atomic flags, published tables and a queue. State is kept by
 * slot: slot 0 stands for all ports, and port n has slot n + 1. The free functions at the end
 * reach the one layer through g_layer, which is null before WsMIDIStartup() and after
 * WsMIDIShutdown().
 */
#include "corvina/Source/Engine/WsMIDILayer.h"

#include <QCoreApplication>
#include <QThread>
#include <QVariant>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/Files/MIDIFilePlayer.h"
#include "corvina/Source/Engine/Files/MIDIRecorder.h"
#include "corvina/Source/Engine/HeldControls.h"
#include "corvina/Source/Engine/Mapping/MappingTable.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/Scripts/ControllerScripts.h"
#include "corvina/Source/Engine/Time/MIDIClock.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/base/Clock.h"
#include "platform/base/HandoffQueue.h"
#include "platform/base/Log.h"
#include "platform/base/MainThread.h"
#include "platform/base/Published.h"
#include "platform/base/RealTimeThread.h"
#include "platform/base/Semaphore.h"
#include "platform/jack/JackClient.h"
#include "platform/midi/MidiMessage.h"
#include "platform/midi/MidiPorts.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/model/values/Guarded.h"

namespace {

constexpr int priority = 5;  // that of a client of the audio server

// This many packets within this time are more than a cable carries.
constexpr int packetsOfLoop = 2500;
constexpr uint64_t timeOfLoop = 625'000;

struct InjectedEvent {
    WsMIDIPortReference port;
    CEv event;
};

// What the MIDI thread keeps of each slot of the port table.
struct Input {
    std::atomic<bool> isSuspended = false;
    std::atomic<bool> isLoopUntold = false;
    std::atomic<bool> hasEnded = false;  // what is held there ends
    std::atomic<bool> isOnline = false;
    std::atomic<bool> wentWithServer = false;  // when it last went
    std::atomic<ScriptRoute*> route = nullptr;  // through the script of the port, if it has one
    MidiParser parser;
    int packets = 0;
    uint64_t firstPacket = 0;
};
using Inputs = std::vector<std::shared_ptr<Input>>;

// When the event came in that the calling thread is running; 0 when it runs none.
thread_local uint64_t t_timeOfEvent = 0;

WsMIDIPortReference portInSlot(int32_t slot)
{
    return slot == 0 ? WsMIDIPortReference::all() : WsMIDIPortReference {WsMIDIPortReference::Hardware, slot};
}

// The windows follow one another instead of sliding. If the 2500th packet comes 600,000
// microseconds after the first, that is a loop; after 700,000 it is none. Either way the count
// returns to 0 and the next packet opens a new window.
bool hasLoop(Input& input, uint64_t time)
{
    if (input.packets == 0)
        input.firstPacket = time;
    if (++input.packets < packetsOfLoop)
        return false;
    input.packets = 0;
    return time - input.firstPacket < timeOfLoop;
}

// Takes its turn at sending in each cycle ahead of the parts that are added after it.
class EarlySender final : public JackPart {
public:
    EarlySender(JackClient& jack, std::function<void(const JackCycle&)> send) : m_jack(jack), m_send(std::move(send))
    {
        m_jack.add(*this);
    }
    ~EarlySender() override { m_jack.remove(*this); }

private:
    void send(const JackCycle& cycle) override { m_send(cycle); }

    JackClient& m_jack;
    const std::function<void(const JackCycle&)> m_send;
};

class MidiLayer final : public JackPart, public std::enable_shared_from_this<MidiLayer> {
public:
    explicit MidiLayer(JackClient& jack)
        : m_jack(jack), m_turnOfClock(jack, [this](const auto& cycle) { sendClockOf(cycle); }), m_ports(jack)
    {
        // The layer begins as though no server ran, so that m_reader is there before JACK can call
        // hear(), which uses it without a test.
        serverIsGone();
        m_jack.add(*this);
    }

    ~MidiLayer() override
    {
        endScripts();
        m_ports.setReceiver(nullptr);
        m_jack.remove(*this);
        serverComes();
    }

    MidiPorts& ports() { return m_ports; }

    // Not part of the constructor, because scriptsAreUpToDate() needs weak_from_this(), which
    // gives nothing until a shared_ptr owns the layer. The slots come first, since setRoute() and
    // receive() look them up.
    void start()
    {
        m_knownPorts = m_ports.ports();
        followPorts(m_knownPorts);
        const auto scripts = std::make_shared<ControllerScripts>(ControllerScripts::Outputs {
            .setRoute = [this](auto port, ScriptRoute* route) { setRoute(port, route); },
            .hasResults = [this] { m_wake.post(); },
            .isUpToDate = [this](bool haveChanged) { scriptsAreUpToDate(haveChanged); },
        });
        m_scripts = scripts;
        m_listening = m_ports.listen([this, scripts = scripts.get()](const std::vector<MidiPort>& ports) {
            followPorts(ports);
            scripts->portsDidChange();
        });
        m_ports.setReceiver([this](const MidiPacket& packet) { receive(packet); });
        // Whoever asks for the controllers from now on finds them described.
        scripts->portsDidChange();
        m_areScriptsReady.wait();
        tellOfPorts();
        m_loopTimer.start();
    }

    void setHandler(WsMIDIInputActivityHandler handler)
    {
        m_handler.publish(handler ? std::make_unique<WsMIDIInputActivityHandler>(std::move(handler)) : nullptr);
    }

    // When this returns, the MIDI thread has left the one before.
    void setEngine(const std::shared_ptr<WsCorvinaEngine>& engine)
    {
        m_engine.publish(engine ? std::make_unique<std::shared_ptr<WsCorvinaEngine>>(engine) : nullptr);
    }

    void inject(const InjectedEvent& event)
    {
        m_injected.add(event);
        m_wake.post();
    }

    void wake() { m_wake.post(); }

    // Null at the end.
    std::shared_ptr<ControllerScripts> scripts() const { return m_scripts; }
    // Before the ports go.
    void endScripts()
    {
        // The listener holds a bare pointer to the scripts, so it has to go before they do.
        m_listening.reset();
        m_scripts = nullptr;
    }
    MIDIFilePlayer& filePlayer() { return m_filePlayer; }
    MIDIRecorder& recorder() { return m_recorder; }

    void suspend(int32_t slot, bool isSuspended)
    {
        const auto source = input(slot);
        if (!source)
            return;
        // Suspended first, ended second: the other way round, a note could come in between the two
        // and stay held, as its end would then be dropped.
        source->isSuspended = isSuspended;
        if (isSuspended)
            end(*source);
    }

    // Null for a slot that is not there.
    std::shared_ptr<Input> input(int32_t slot)
    {
        std::lock_guard lock(m_inputsLock);
        const auto index = static_cast<size_t>(slot);
        return index < m_allInputs.size() ? m_allInputs[index] : nullptr;
    }

    void liftSuspensions()
    {
        std::lock_guard lock(m_inputsLock);
        for (const auto& each : m_allInputs)
            each->isSuspended = false;
    }

private:
    void end(Input& source)
    {
        source.hasEnded = true;
        m_wake.post();
    }

    // On the MIDI thread, as all up to playingInput().
    void hear(const JackCycle& cycle) override
    {
        m_hasHeard = true;
        runEventsOf(&cycle);
        ++m_period;
        // Counts frames instead of reading a clock: 256 frames at 48,000 a second add 5333.3
        // microseconds.
        m_playedTime += cycle.frames * 1e6 / cycle.rate;
    }

    void sendClockOf(const JackCycle& cycle)
    {
        // m_turnOfClock joins JACK while later members are still being built, and leaves it after
        // the layer itself has. Without a hear() in the same cycle m_reader may not be there, so
        // nothing is sent.
        if (!std::exchange(m_hasHeard, false))
            return;
        const Pass pass(*m_reader);
        auto* engine = playedEngine();
        if (!engine)
            return m_clockSender.send(nullptr, nullptr, cycle);
        const auto* performance = engine->partPlayer().attend();
        m_clockSender.send(performance, engine->corvinaConfiguration().pelionDocument(), cycle);
    }

    WsCorvinaEngine* playedEngine() const
    {
        const auto* engine = m_engine.get();
        return engine ? engine->get() : nullptr;
    }

    // What has not just come in at a port; without a cycle while no server runs.
    void runEventsOf(const JackCycle* cycle)
    {
        // Engine, slots, handler and routes are read as bare pointers below. Whoever replaces one
        // can wait for this pass to end before the old one goes.
        const Pass pass(*m_reader);
        // Ends come first, so that they do not cut off notes that are only started further down.
        attend();
        const auto* inputs = m_inputs.get();
        for (size_t slot = 0; inputs && slot < inputs->size(); ++slot)
            runWhatScriptsReturn(int32_t(slot), *(*inputs)[slot], cycle);
        while (const auto injected = m_injected.take()) {
            auto* source = playingInput(injected->port.index);
            if (source && !source->isSuspended)
                arrive(injected->port, *source, injected->event);
        }
        playFile(cycle);
    }

    // Each message is as late as the others: one period.
    void runWhatScriptsReturn(int32_t slot, Input& source, const JackCycle* cycle)
    {
        auto* route = source.route.load();
        if (!route)
            return;
        const auto port = portInSlot(slot);
        // The length of a period, about 5333 microseconds for 256 frames at 48,000 a second. Added
        // to an event's time, it puts what came early in the last period equally early in this
        // one.
        const uint64_t delay = cycle ? cycle->timeOf(cycle->frames) - cycle->time : 0;
        const auto runLate = [&](const CEv& event, uint64_t time) {
            if (!source.isSuspended)
                runAt(port, event, time + delay, cycle);
        };
        const auto endAll = [&] { endPort(port); };
        // Asked once, so that the bound below and the branch after it agree; a later failure waits
        // for the next pass.
        const bool hasFailed = route->hasFailed();
        // INT32_MAX lies beyond the period numbers in use, so nothing is held back when no server
        // runs or the script has failed.
        route->takeResults(cycle && !hasFailed ? m_period : INT32_MAX, runLate, endAll);
        if (!hasFailed)
            return;
        // What has waited for the script comes now. But keys would sound too late.
        endPort(port);
        const auto runUnlessKey = [&](const CEv& event, uint64_t time) {
            if (!event.isNoteOn())
                runLate(event, time);
        };
        route->takeUnseen(runUnlessKey, endAll);
        // setRoute() may have put in another route meanwhile, and that one must stay.
        source.route.compare_exchange_strong(route, nullptr);
    }

    // Without a cycle the slice of the file is one microsecond long and starts now. Passing
    // isRecorded as false keeps the file out of both the recording and m_held.
    void playFile(const JackCycle* cycle)
    {
        const uint64_t now = microsecondsNow();
        auto* engine = playedEngine();
        const auto* performance = engine ? engine->partPlayer().attend() : nullptr;
        const bool hasKeyboard = performance && !performance->keyboards.empty();
        m_filePlayer.run(cycle ? cycle->time : now, cycle ? cycle->timeOf(cycle->frames) : now + 1,
            hasKeyboard ? performance->keyboards.front().port : WsMIDIPortReference::all(),
            [&](WsMIDIPortReference port, const CEv& event, uint64_t time) { runAt(port, event, time, cycle, false); });
    }

    void runAt(WsMIDIPortReference port, CEv event, uint64_t time, const JackCycle* cycle, bool isRecorded = true)
    {
        // The time is rounded to a frame and back, so that what is sent meanwhile leaves at the
        // frame where the event sounds. Without a cycle both are 0, and timeOfEvent() takes the
        // present.
        event.frame = cycle ? cycle->frameAt(time) : 0;
        t_timeOfEvent = cycle ? cycle->timeOf(event.frame) : 0;
        run(port, event, isRecorded);
        t_timeOfEvent = 0;
    }

    static uint64_t timeOfEvent() { return t_timeOfEvent ? t_timeOfEvent : microsecondsNow(); }
    MidiMessageQueue::Label labelNow() const { return {.time = timeOfEvent(), .number = m_period}; }

    void receive(const MidiPacket& packet)
    {
        const Pass pass(*m_reader);
        const int32_t slot = packet.port + 1;
        auto* source = playingInput(slot);
        if (!source || source->isSuspended)
            return;
        // endIfAsked() follows at once, so what was held ends before the bytes of this same packet
        // are run.
        if (packet.isInterruption)
            source->hasEnded = true;
        endIfAsked(slot, *source);
        // The packet that completes the count is dropped. Later ones fail the test above, so
        // attend() has to carry out the end that is asked for here.
        if (hasLoop(*source, packet.time)) {
            source->isSuspended = true;
            source->isLoopUntold = true;
            source->hasEnded = true;
            return;
        }
        t_timeOfEvent = packet.time;
        for (const uint8_t byte : packet.bytes) {
            if (auto event = source->parser.add(byte)) {
                event->frame = packet.frame;
                arrive(portInSlot(slot), *source, *event);
            }
        }
        t_timeOfEvent = 0;
    }

    void attend()
    {
        auto* engine = playedEngine();
        const auto* inputs = m_inputs.get();
        if (!engine || !inputs)
            return;
        for (size_t slot = 0; slot < inputs->size(); ++slot)
            endIfAsked(int32_t(slot), *(*inputs)[slot]);
        engine->partPlayer().attend();
    }

    void endIfAsked(int32_t slot, Input& source)
    {
        // Without an engine the request stays until there is one. The plain read comes first, so
        // that the usual case costs no atomic exchange.
        if (!playedEngine() || !source.hasEnded || !source.hasEnded.exchange(false))
            return;
        endPort(portInSlot(slot));
        auto* route = source.route.load();
        // The script must learn of the end in its turn among the events. If that cannot be added,
        // the flag goes up again for another try.
        if (route && !route->addEnd(labelNow()))
            source.hasEnded = true;
    }

    // Keyboards on the screen and the recording learn of it, too.
    void endPort(WsMIDIPortReference port)
    {
        m_held.letGo(port, [this](WsMIDIPortReference from, const CEv& event) {
            m_recorder.add(from, event, timeOfEvent());
            const auto* handler = m_handler.get();
            if (handler && event.isNoteOff())
                (*handler)(from, event);
        });
        if (auto* engine = playedEngine())
            engine->partPlayer().endPort(port);
    }

    // The port's script decides what of it is run. The tempo cannot wait for that.
    void arrive(WsMIDIPortReference port, Input& source, const CEv& event)
    {
        auto* route = source.route.load();
        // Clock pulses and active sensing skip the script; the clock alone brings 48 a second at
        // 120 beats a minute. Start and stop go to the script and also straight to followClock().
        const bool isPulse = event.status == midi::Clock || event.status == midi::ActiveSensing;
        if (!route || isPulse)
            run(port, event);
        else if (!route->add(event, labelNow()))
            source.hasEnded = true;  // the script is far behind, and the end of a key may be lost
        if (midi::isRealTime(event.status))
            followClock(port, event);
    }

    void run(WsMIDIPortReference port, const CEv& event, bool isRecorded = true)
    {
        // endPort() can let go only of what is noted here.
        if (isRecorded) {
            m_recorder.add(port, event, timeOfEvent());
            (void)m_held.note(port, event);
        }
        if (const auto* handler = m_handler.get())
            (*handler)(port, event);
        if (auto* engine = playedEngine())
            engine->partPlayer().play(port, event);
    }

    void followClock(WsMIDIPortReference port, const CEv& event)
    {
        auto* engine = playedEngine();
        if (!engine)
            return;
        const auto* performance = engine->partPlayer().attend();
        const auto project = engine->corvinaConfiguration().pelionDocument();
        // Besides its own time the event gets its place in what has been played: frame 480 at
        // 48,000 a second adds 10,000 microseconds. Taking at least 1 as the rate avoids a
        // division by 0.
        const double played = m_playedTime + event.frame * 1e6 / std::max(m_jack.rate(), 1U);
        if (performance
            && m_clockFollower.follow(*performance, project, port, event.status, {timeOfEvent(), uint64_t(played)}))
            engine->wakeProcessThread();
    }

    Input* playingInput(int32_t slot) const
    {
        // Goes by the published table, as the MIDI thread must not wait for m_inputsLock. A
        // negative slot turns into a huge index and gives null, too.
        const auto* inputs = m_inputs.get();
        const auto index = static_cast<size_t>(slot);
        return inputs && index < inputs->size() ? (*inputs)[index].get() : nullptr;
    }

    // While no server runs, a thread of the layer's own takes the place of JACK's. That can have ended anywhere, also
    // within a pass, so the next one gets a new reader.
    void serverIsGone() override
    {
        m_reader.emplace(WsMIDIEvents());
        m_standIn.emplace("midi", priority, [this] {
            while (true) {
                // Microseconds. Nobody wakes the thread for the next event of a file, so it looks
                // by itself.
                constexpr uint64_t stepOfFile = 1000;
                if (m_filePlayer.isPlaying())
                    m_wake.waitFor(stepOfFile);
                else
                    m_wake.wait();
                if (m_endsStandIn)
                    return;
                runEventsOf(nullptr);
            }
        });
    }

    void serverComes() override
    {
        m_endsStandIn = true;
        m_wake.post();
        m_standIn.reset();
        m_endsStandIn = false;
    }

    // On the thread that finds the change: notes must not hang until the main thread has time.
    void followPorts(const std::vector<MidiPort>& ports)
    {
        // The slots must be there, as input() is used untested below. Ports numbered 0 to 2 need
        // slots 1 to 3, so together with slot 0 there are four.
        addInputs(ports.size());
        for (const auto& port : ports) {
            const auto source = input(port.number + 1);
            if (!source->isOnline.exchange(port.isOnline) || port.isOnline)
                continue;
            source->wentWithServer = !m_jack.isOnline();
            end(*source);
        }
    }

    // Slots only come, so it does not matter which of two calls is the later one.
    void addInputs(size_t ports)
    {
        std::lock_guard lock(m_inputsLock);
        if (m_allInputs.size() > ports)
            return;
        while (m_allInputs.size() <= ports)
            m_allInputs.push_back(std::make_shared<Input>());
        m_inputs.publish(std::make_unique<Inputs>(m_allInputs));
    }

    // On the threads of the scripts, as the next.
    void setRoute(WsMIDIPortReference port, ScriptRoute* route)
    {
        const auto source = input(port.index);
        source->route = route;
        // Keys that went the other way would come up on this one.
        end(*source);
        // The route is cleared before the wait, so later passes cannot find it, and those that may
        // still use it are over when this returns. The caller can then destroy it.
        if (!route)
            WsMIDIEvents().wait();
    }

    void scriptsAreUpToDate(bool haveChanged)
    {
        // The first report comes while start() blocks the main thread, so it posts the semaphore;
        // a call queued for that thread could not run before the wait is over.
        if (!std::exchange(m_haveScriptsBegun, true)) {
            m_areScriptsReady.post();
            return;
        }
        // A weak pointer, because the layer can be gone by the time the main thread gets to this
        // call.
        callOnMainThread([weak = weak_from_this(), haveChanged] {
            if (const auto layer = weak.lock())
                layer->tellOfPorts(haveChanged);
        });
    }

    // Main thread.
    void tellOfPorts(bool haveDescriptionsChanged = false)
    {
        const auto before = std::exchange(m_knownPorts, m_ports.ports());
        if (before == m_knownPorts && !haveDescriptionsChanged)
            return;
        auto& center = NotificationCenter::defaultCenter();
        MIDIInputsRemoved removed;
        // Indexes of the old list fit the new one because ports keep their place and the list does
        // not get shorter.
        for (size_t i = 0; i < before.size(); ++i) {
            if (m_knownPorts[i].isOnline || !before[i].isOnline || !before[i].isSource)
                continue;
            // When the server dies, nobody has unplugged anything.
            const auto source = input(m_knownPorts[i].number + 1);
            if (m_jack.isOnline() && source && !source->wentWithServer)
                removed.ports.append(portInSlot(m_knownPorts[i].number + 1));
        }
        if (!removed.ports.isEmpty())
            center.post(MIDIObjectRemovedNotification, nullptr, removed);
        center.post(MIDIConfChangedNotification);
    }

    void tellOfLoops()
    {
        // The MIDI thread must not post notifications, so it leaves a flag, and this finds it
        // within about 200 milliseconds.
        for (int32_t slot = 0; const auto source = input(slot); ++slot) {
            if (source->isLoopUntold.exchange(false))
                NotificationCenter::defaultCenter().post(MIDILoopDetectedNotification, nullptr, {portInSlot(slot)});
        }
    }

    JackClient& m_jack;
    bool m_hasHeard = false;  // in this cycle: the layer is whole, and takes its turns
    ClockSender m_clockSender;
    // Declared ahead of m_ports, so that the clock's turn comes before that of any part the ports
    // add.
    EarlySender m_turnOfClock;
    MidiPorts m_ports;
    ClockFollower m_clockFollower;
    std::shared_ptr<void> m_listening;
    std::vector<MidiPort> m_knownPorts;  // those that the main thread was told of
    MainThreadTimer m_loopTimer {std::chrono::milliseconds(200), [this] {
                                     tellOfLoops();
                                     m_recorder.collect();
                                 }};

    std::mutex m_inputsLock;
    Inputs m_allInputs;
    Published<Inputs> m_inputs {WsMIDIEvents()};  // the same, for the MIDI thread
    Published<WsMIDIInputActivityHandler> m_handler {WsMIDIEvents()};
    Published<std::shared_ptr<WsCorvinaEngine>> m_engine {WsMIDIEvents()};
    HandoffQueue<InjectedEvent> m_injected {1024};
    MIDIFilePlayer m_filePlayer;
    MIDIRecorder m_recorder;
    HeldControls m_held;      // of what has come in
    int32_t m_period = 0;     // of the MIDI thread
    double m_playedTime = 0;  // all periods before this one, in microseconds

    Guarded<std::shared_ptr<ControllerScripts>> m_scripts;
    bool m_haveScriptsBegun = false;  // of the scripts' thread
    Semaphore m_areScriptsReady;

    std::optional<Reader> m_reader;
    Semaphore m_wake;
    std::atomic<bool> m_endsStandIn = false;
    std::optional<RealTimeThread> m_standIn;
};

std::shared_ptr<MidiLayer> g_layer;
std::recursive_mutex g_lock;
WsDocument* g_documentOfHandler = nullptr;
Guarded<std::shared_ptr<WsCorvinaEngine>> g_engine;  // of the active document

// Waits for room where many messages are sent at a time.
void sendAtLast(WsMIDIPortReference port, const CEv& event)
{
    // Gives up after 50 tries, about 50 milliseconds for a port that takes nothing. It sleeps, so
    // the MIDI thread must not call it.
    for (int i = 0; i < 50 && !WsMIDISendEvent(port, event); ++i)
        sleepMicroseconds(1000);
}

void silenceStrips(PNDOCUMENT project)
{
    for (const int32_t strip : PnStripInstances(project)) {
        if (PnTypeOfInstance(strip) != kPnInstStrip)
            continue;
        // Cutting off the sound would not be enough: a pedal left down or a bend left standing
        // would change the notes that follow.
        PnSendCorvinaEvent(project, strip, eventFromMessage(midi::ControlChange, midi::Sustain, 0));
        PnSendCorvinaEvent(project, strip, eventFromMessage(midi::ControlChange, midi::AllSoundOff, 0));
        PnSendCorvinaEvent(project, strip, eventFromMessage(midi::PitchBend, 0, midi::middleValue));
        PnRestoreExpression(project, strip);
    }
}

void silence(WsMIDIPortReference port, bool noteByNote)
{
    // With MIDI's 16 channels and 128 keys this makes 64 messages, or 2112 with noteByNote: 16
    // times three controllers, a pitch bend and 128 note offs.
    for (int channel = 1; channel <= midi::channelCount; ++channel) {
        for (const uint8_t controller : {midi::Sustain, midi::AllNotesOff, midi::AllSoundOff})
            sendAtLast(port, eventFromMessage(midi::ControlChange, controller, 0).onChannel(channel));
        sendAtLast(port, eventFromMessage(midi::PitchBend, 0, midi::middleValue).onChannel(channel));
        for (uint8_t note = 0; noteByNote && note < midi::keyCount; ++note)
            sendAtLast(port, eventFromMessage(midi::NoteOff, note, 0).onChannel(channel));
    }
}

}  // namespace

void WsMIDIStartup(JackClient& jack)
{
    if (g_layer)
        return;
    // start() comes last: it needs the layer to be owned already, and scripts that it sets going
    // may send through the ports made known here.
    g_layer = std::make_shared<MidiLayer>(jack);
    WsMIDISetPorts(&g_layer->ports());
    g_layer->start();
}

void WsMIDIShutdown()
{
    // Scripts end while the ports can still be reached; the layer's destructor calls this again
    // and finds nothing left.
    if (g_layer)
        g_layer->endScripts();
    WsMIDISetPorts(nullptr);
    g_layer.reset();
    g_engine = nullptr;
    g_documentOfHandler = nullptr;
}

void WsMIDILock() { g_lock.lock(); }

void WsMIDIUnlock() { g_lock.unlock(); }

void WsMIDISetActiveDocument(WsDocument* document)
{
    // A handler registered beforehand for this same document stays. One of another document goes
    // even when no layer runs.
    if (document != g_documentOfHandler)
        WsMIDIRegisterInputActivityHandler(document, nullptr);
    if (!g_layer)
        return;
    const auto engine = document ? document->corvinaEngine() : nullptr;
    const auto before = g_engine.exchange(engine);
    if (before == engine)
        return;
    g_layer->filePlayer().play(nullptr);
    g_layer->setEngine(engine);
    if (engine)
        WsMIDIShowPatch(*engine);
    if (!before)
        return;
    before->partPlayer().endAll();
    // In place of the MIDI thread, which has left it. The concert's own thread may still publish what is to be played.
    Reader reader(WsMIDIEvents());
    const Pass pass(reader);
    before->partPlayer().attend();
}

void WsMIDIRegisterInputActivityHandler(WsDocument* document, WsMIDIInputActivityHandler handler)
{
    g_documentOfHandler = document;
    if (g_layer)
        g_layer->setHandler(std::move(handler));
}

void WsMIDIInjectEvent(WsMIDIPortReference port, uint8_t status, uint8_t first, uint8_t second)
{
    if (g_layer)
        g_layer->inject({port, eventFromMessage(status, first, second)});
}

void WsMIDISetPortInputSuspended(WsMIDIPortReference port, bool isOnline)
{
    if (g_layer && WsMIDIPortToIndex(port) >= 0)
        g_layer->suspend(port.index, !isOnline);
}

bool WsMIDISendEvent(WsMIDIPortReference port, const CEv& event)
{
    auto* ports = WsMIDIPorts();
    std::array<uint8_t, 3> room;
    const auto message = messageFromEvent(event, room);
    // Slots are one above port numbers: slot 3 is port 2. t_timeOfEvent is 0 on threads that run
    // no event and while an injected one is run.
    return ports && port.type == WsMIDIPortReference::Hardware && !message.empty()
        && ports->send(port.index - 1, message, t_timeOfEvent);
}

void WsMIDIPanic(bool externals, bool allNotesOff)
{
    if (QThread::currentThread() != QCoreApplication::instance()->thread()) {
        logText("WsMIDIPanic has to be called from the main thread");
        return;
    }
    if (!g_layer)
        return;
    g_layer->liftSuspensions();
    // Stopped before the ends are asked for; otherwise the file could start new notes after them.
    g_layer->filePlayer().play(nullptr);
    if (const auto engine = g_engine.get()) {
        engine->partPlayer().endAll();
        silenceStrips(engine->corvinaConfiguration().pelionDocument());
    }
    for (const auto& port : g_layer->ports().ports()) {
        if (externals && port.isOnline && !port.isSource)
            silence({WsMIDIPortReference::Hardware, port.number + 1}, allNotesOff);
    }
}

bool WsMIDIControllerPassesThrough(WsMIDIPortReference port, const WsController&)
{
    const auto description = controllerDescriptionOf(port);
    // An answer can be missing for two reasons: the port has no description, or its script leaves
    // the matter open. The setting decides in both.
    const auto ofScript = description ? description->passesThrough : std::nullopt;
    return ofScript ? *ofScript : UserSettings::standard().boolForKey("AutoPassThrough");
}

int32_t WsMIDIGetTempo(PNDOCUMENT project)
{
    // Rounded, not cut off: 120 beats give 1200000, and 98.76546 give 987655 instead of 987654.
    return int32_t(std::lround(10000 * (project ? PnTransportGetTempo(project) : 120)));
}

void WsMIDITapTempo(PNDOCUMENT project, uint64_t time)
{
    // One series of taps serves all projects, guarded because taps can come from several threads.
    static Guarded<TapTempo> taps;
    if (const auto tempo = taps.update([=](TapTempo& each) { return each.tap(time ? time : microsecondsNow()); }))
        PnTransportSetTempo(project, *tempo);
}

void WsMIDIShowPatch(const WsCorvinaEngine& engine)
{
    const auto scripts = g_layer ? g_layer->scripts() : nullptr;
    if (!scripts)
        return;
    // Under the lock, so that an engine that is being left does not overwrite what the next one shows.
    g_engine.update([&](const std::shared_ptr<WsCorvinaEngine>& active) {
        const auto node = engine.currentNode();
        if (&engine != active.get() || !node || node == engine.defaultsNode())
            return;
        // A patch right below the concert has the concert as parent, which is no set, so that name
        // stays empty.
        const auto set = node->parent();
        const auto concert = engine.concertNode();
        scripts->show({.patch = titleOf(*node),
            .set = set && set != concert ? set->name() : QString(),
            .concert = concert ? concert->name() : QString(),
            .program = node->hasProgramChangeNumber() ? node->programChangeNumber() : -1});
    });
}

bool WsMIDIShowValue(const mapping::Control& control, const WsController& output, const CEv& message)
{
    const auto scripts = g_layer ? g_layer->scripts() : nullptr;
    if (!scripts || !scripts->hasDisplay(output.port()))
        return false;
    // Of several mappings the first alone gives the text; without one it is empty, and colour and
    // message still go to the display.
    const auto* record = control.records.empty() ? nullptr : &control.records.front();
    const auto text = record && record->parameter ? record->parameter->stringValue() : QString();
    const auto color = control.color.toRgb();
    return scripts->show(output.port(),
        {.controller = output, .text = text, .red = color.red(), .green = color.green(), .blue = color.blue(),
            .message = message});
}

bool WsMIDIPlayMIDIFile(const QByteArray& data)
{
    auto file = readMidiFile(std::span(reinterpret_cast<const uint8_t*>(data.constData()), size_t(data.size())));
    if (!file || !g_layer)
        return false;
    auto song = std::make_unique<MIDIFilePlayer::Song>();
    for (const auto& device : file->devices) {
        const auto ports = g_layer->ports().ports();
        // Among inputs of the same name the first is taken. An unknown() for a device that is not
        // found keeps the ports in step with the devices.
        const auto port = std::ranges::find_if(
            ports, [&](const MidiPort& each) { return each.isSource && each.name == device; });
        song->ports.push_back(port == ports.end() ? WsMIDIPortReference::unknown() : portInSlot(port->number + 1));
    }
    song->file = std::move(*file);
    g_layer->filePlayer().play(std::move(song));
    g_layer->wake();
    return true;
}

QByteArray WsMIDICreateMIDIFileFromRecording()
{
    const auto data = g_layer ? g_layer->recorder().midiFile() : std::vector<uint8_t>();
    return {reinterpret_cast<const char*>(data.data()), qsizetype(data.size())};
}

void WsMIDIDumpRouting()
{
    const auto engine = g_engine.get();
    const auto text = engine ? engine->corvinaConfiguration().routingDescription() : QStringLiteral("Nothing is played.\n");
    std::fputs(qUtf8Printable(text), stdout);
    std::fflush(stdout);
}

void WsMIDIWake()
{
    if (g_layer)
        g_layer->wake();
}

GracePeriod& WsMIDIEvents()
{
    // Made at first use, so it is there for whichever Published member asks first, whatever the
    // order of start-up.
    static GracePeriod events;
    return events;
}
