#include "corvina/Source/Engine/WsMIDILayer.h"

#include <QCoreApplication>
#include <QThread>
#include <QVariant>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/Scripts/ControllerDescription.h"
#include "corvina/Source/Engine/Time/MIDIClock.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "pelionpro/core/PnEvent.h"
#include "pelionpro/core/PnStrip.h"
#include "pelionpro/core/PnTransport.h"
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
#include "platform/model/Guarded.h"
#include "platform/model/NotificationCenter.h"
#include "platform/model/UserSettings.h"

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
        serverIsGone();
        m_jack.add(*this);
    }

    ~MidiLayer() override
    {
        m_listening.reset();
        m_ports.setReceiver(nullptr);
        m_jack.remove(*this);
        serverComes();
    }

    MidiPorts& ports() { return m_ports; }

    void start()
    {
        m_knownPorts = m_ports.ports();
        followPorts(m_knownPorts);
        m_listening = m_ports.listen([this](const std::vector<MidiPort>& ports) {
            followPorts(ports);
            callOnMainThread([weak = weak_from_this()] {
                if (const auto layer = weak.lock())
                    layer->tellOfPorts();
            });
        });
        m_ports.setReceiver([this](const MidiPacket& packet) { receive(packet); });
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

    void suspend(int32_t slot, bool isSuspended)
    {
        const auto source = input(slot);
        if (!source)
            return;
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
    void hear(const JackCycle&) override
    {
        m_hasHeard = true;
        runInjectedEvents();
    }

    void sendClockOf(const JackCycle& cycle)
    {
        if (!std::exchange(m_hasHeard, false))
            return;
        const Pass pass(*m_reader);
        auto* engine = playedEngine();
        if (!engine)
            return m_clockSender.send(nullptr, nullptr, cycle);
        engine->partPlayer().attend();
        m_clockSender.send(engine->partPlayer().performance(), engine->corvinaConfiguration().pelionDocument(), cycle);
    }

    WsCorvinaEngine* playedEngine() const
    {
        const auto* engine = m_engine.get();
        return engine ? engine->get() : nullptr;
    }

    void runInjectedEvents()
    {
        const Pass pass(*m_reader);
        attend();
        while (const auto injected = m_injected.take()) {
            const auto* source = playingInput(injected->port.index);
            if (source && !source->isSuspended)
                run(injected->port, injected->event);
        }
    }

    void receive(const MidiPacket& packet)
    {
        const Pass pass(*m_reader);
        const int32_t slot = packet.port + 1;
        auto* source = playingInput(slot);
        if (!source || source->isSuspended)
            return;
        if (packet.isInterruption)
            source->hasEnded = true;
        endIfAsked(slot, *source);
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
                run(portInSlot(slot), *event);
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
        auto* engine = playedEngine();
        if (engine && source.hasEnded && source.hasEnded.exchange(false))
            engine->partPlayer().endPort(portInSlot(slot));
    }

    // Device scripts will stand before this, and decide what of it is run.
    void run(WsMIDIPortReference port, const CEv& event)
    {
        if (const auto* handler = m_handler.get())
            (*handler)(port, event);
        auto* engine = playedEngine();
        if (!engine)
            return;
        engine->partPlayer().play(port, event);
        const auto* performance = engine->partPlayer().performance();
        if (!performance || !midi::isRealTime(event.status))
            return;
        const auto project = engine->corvinaConfiguration().pelionDocument();
        if (m_clockFollower.follow(
                *performance, project, port, event.status, t_timeOfEvent ? t_timeOfEvent : microsecondsNow()))
            engine->wakeProcessThread();
    }

    Input* playingInput(int32_t slot) const
    {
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
            for (m_wake.wait(); !m_endsStandIn; m_wake.wait())
                runInjectedEvents();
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

    // Main thread.
    void tellOfPorts()
    {
        const auto before = std::exchange(m_knownPorts, m_ports.ports());
        if (before == m_knownPorts)
            return;
        auto& center = NotificationCenter::defaultCenter();
        bool hasGone = false;
        for (size_t i = 0; i < before.size(); ++i) {
            if (m_knownPorts[i].isOnline || !before[i].isOnline)
                continue;
            // When the server dies, nobody has unplugged anything.
            const auto source = input(m_knownPorts[i].number + 1);
            hasGone = hasGone || (m_jack.isOnline() && source && !source->wentWithServer);
        }
        if (hasGone)
            center.post(MIDIObjectRemovedNotification);
        center.post(MIDIConfChangedNotification);
    }

    void tellOfLoops()
    {
        for (int32_t slot = 0; const auto source = input(slot); ++slot) {
            if (source->isLoopUntold.exchange(false))
                NotificationCenter::defaultCenter().post(MIDILoopDetectedNotification, nullptr, {portInSlot(slot)});
        }
    }

    JackClient& m_jack;
    bool m_hasHeard = false;  // in this cycle: the layer is whole, and takes its turns
    ClockSender m_clockSender;
    EarlySender m_turnOfClock;
    MidiPorts m_ports;
    ClockFollower m_clockFollower;
    std::shared_ptr<void> m_listening;
    std::vector<MidiPort> m_knownPorts;  // those that the main thread was told of
    MainThreadTimer m_loopTimer {std::chrono::milliseconds(200), [this] { tellOfLoops(); }};

    std::mutex m_inputsLock;
    Inputs m_allInputs;
    Published<Inputs> m_inputs {WsMIDIEvents()};  // the same, for the MIDI thread
    Published<WsMIDIInputActivityHandler> m_handler {WsMIDIEvents()};
    Published<std::shared_ptr<WsCorvinaEngine>> m_engine {WsMIDIEvents()};
    HandoffQueue<InjectedEvent> m_injected {1024};

    std::optional<Reader> m_reader;
    Semaphore m_wake;
    std::atomic<bool> m_endsStandIn = false;
    std::optional<RealTimeThread> m_standIn;
};

std::shared_ptr<MidiLayer> g_layer;
std::recursive_mutex g_lock;
WsDocument* g_documentOfHandler = nullptr;
std::shared_ptr<WsCorvinaEngine> g_engine;  // of the active document

// Waits for room where many messages are sent at a time.
void sendAtLast(WsMIDIPortReference port, const CEv& event)
{
    for (int i = 0; i < 50 && !WsMIDISendEvent(port, event); ++i)
        sleepMicroseconds(1000);
}

void silenceStrips(PNDOCUMENT project)
{
    for (const int32_t strip : PnStripInstances(project)) {
        if (PnTypeOfInstance(strip) != kPnInstStrip)
            continue;
        PnSendCorvinaEvent(project, strip, eventFromMessage(midi::ControlChange, midi::Sustain, 0));
        PnSendCorvinaEvent(project, strip, eventFromMessage(midi::ControlChange, midi::AllSoundOff, 0));
        PnSendCorvinaEvent(project, strip, eventFromMessage(midi::PitchBend, 0, midi::middleValue));
        PnRestoreExpression(project, strip);
    }
}

void silence(WsMIDIPortReference port, bool noteByNote)
{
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
    g_layer = std::make_shared<MidiLayer>(jack);
    WsMIDISetPorts(&g_layer->ports());
    g_layer->start();
}

void WsMIDIShutdown()
{
    WsMIDISetPorts(nullptr);
    g_layer.reset();
    g_engine.reset();
    g_documentOfHandler = nullptr;
}

void WsMIDILock() { g_lock.lock(); }

void WsMIDIUnlock() { g_lock.unlock(); }

void WsMIDISetActiveDocument(WsDocument* document)
{
    if (document != g_documentOfHandler)
        WsMIDIRegisterInputActivityHandler(document, nullptr);
    if (!g_layer)
        return;
    const auto before = std::exchange(g_engine, document ? document->corvinaEngine() : nullptr);
    if (before == g_engine)
        return;
    g_layer->setEngine(g_engine);
    if (!before)
        return;
    before->partPlayer().endAll();
    before->partPlayer().attend();  // in place of the MIDI thread, which has left it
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
    if (g_engine) {
        g_engine->partPlayer().endAll();
        silenceStrips(g_engine->corvinaConfiguration().pelionDocument());
    }
    for (const auto& port : g_layer->ports().ports()) {
        if (externals && port.isOnline && !port.isSource)
            silence({WsMIDIPortReference::Hardware, port.number + 1}, allNotesOff);
    }
}

bool WsMIDIControllerPassesThrough(WsMIDIPortReference port, const WsController&)
{
    const auto description = controllerDescriptionOf(port);
    const auto ofScript = description ? description->passesThrough : std::nullopt;
    return ofScript ? *ofScript : UserSettings::standard().boolForKey("AutoPassThrough");
}

int32_t WsMIDIGetTempo(PNDOCUMENT project)
{
    return int32_t(std::lround(10000 * (project ? PnTransportGetTempo(project) : 120)));
}

void WsMIDITapTempo(PNDOCUMENT project, uint64_t time)
{
    static Guarded<TapTempo> taps;
    if (const auto tempo = taps.update([=](TapTempo& each) { return each.tap(time ? time : microsecondsNow()); }))
        PnTransportSetTempo(project, *tempo);
}

void WsMIDIWake()
{
    if (g_layer)
        g_layer->wake();
}

GracePeriod& WsMIDIEvents()
{
    static GracePeriod events;
    return events;
}
