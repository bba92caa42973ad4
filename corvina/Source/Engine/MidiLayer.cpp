#include "corvina/Source/Engine/MidiLayer.h"

#include <algorithm>
#include <utility>

#include "corvina/Source/Engine/Activity.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsController.h"
#include "platform/base/Clock.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

constexpr int priority = 5;  // the priority of a client of the audio server

thread_local uint64_t t_timeOfEvent = 0;
thread_local MidiLayer* t_receiver = nullptr;  // on the MIDI thread, while it processes what a port has sent
thread_local const CEv* t_received = nullptr;  // the same for one event

SentPrograms g_sentPrograms;

// Whether the program passes on what a port has just sent.
bool isPassedOn(const CEv& event)
{
    return t_received && t_received->status == event.status && t_received->value7() == event.value7();
}

uint64_t timeOfEvent() { return t_timeOfEvent ? t_timeOfEvent : microsecondsNow(); }

}  // namespace

uint64_t MidiLayer::timeOfRunningEvent() { return t_timeOfEvent; }

MidiLayer::EarlySender::EarlySender(JackClient& jack, std::function<void(const JackCycle&)> send)
    : m_jack(jack), m_send(std::move(send))
{
    m_jack.add(*this);
}

MidiLayer::EarlySender::~EarlySender() { m_jack.remove(*this); }

MidiLayer::MidiLayer(JackClient& jack)
    : m_jack(jack), m_turnOfClock(jack, [this](const auto& cycle) { sendClockOf(cycle); }), m_ports(jack)
{
    serverIsGone();
    m_jack.add(*this);
}

MidiLayer::~MidiLayer()
{
    endScripts();
    m_ports.setReceiver(nullptr);
    m_jack.remove(*this);
    serverComes();
}

void MidiLayer::start()
{
    const auto scripts = std::make_shared<ControllerScripts>(ControllerScripts::Outputs {
        .setRoute = [this](auto port, ScriptRoute* route) { setRoute(port, route); },
        .hasResults = [this] { m_wake.post(); },
        .isUpToDate = [this](bool haveChanged) { scriptsAreUpToDate(haveChanged); },
    });
    m_scripts = scripts;
    m_listening = m_ports.listen([this, scripts = scripts.get()](const auto&) {
        followPorts();
        scripts->portsDidChange();
    });
    m_knownPorts = m_ports.ports();
    followPorts();
    m_ports.setReceiver([this](const MidiPacket& packet) { receive(packet); });
    scripts->portsDidChange();
    m_areScriptsReady.wait();
    announcePorts();
    m_loopTimer.start();
}

void MidiLayer::setHandler(WsMIDIInputActivityHandler handler)
{
    m_handler.publish(handler ? std::make_unique<WsMIDIInputActivityHandler>(std::move(handler)) : nullptr);
}

void MidiLayer::setEngine(const std::shared_ptr<WsCorvinaEngine>& engine)
{
    m_engine.publish(engine ? std::make_unique<std::shared_ptr<WsCorvinaEngine>>(engine) : nullptr);
    m_mustTellPedals = true;
}

void MidiLayer::inject(const InjectedEvent& event)
{
    m_injected.add(event);
    m_wake.post();
}

void MidiLayer::endScripts()
{
    m_listening.reset();
    m_scripts = nullptr;
}

void MidiLayer::suspend(int32_t slot, bool isSuspended)
{
    const auto source = m_inputs.at(slot);
    if (!source)
        return;
    source->isSuspended = isSuspended;
    if (isSuspended)
        end(*source);
}

MIDIInputUse MidiLayer::useOfInput(int32_t slot) const
{
    const auto source = m_inputs.at(slot);
    return source ? source->use.load() : MIDIInputUse::None;
}

void MidiLayer::panic(bool forgetsExpression)
{
    m_inputs.liftSuspensions();
    m_loopWatch.start();
    if (forgetsExpression)
        m_pedals.forgetAll();  // or the next concert would be as silent as one without its plug has left this one
}

void MidiLayer::didSend(const CEv& event)
{
    if (!isPassedOn(event))
        g_sentPrograms.didSend(event, microsecondsNow());
    if (t_receiver)
        t_receiver->m_loopWatch.didSend(event, t_receiver->m_timeOfInput);
}

void MidiLayer::end(MidiInput& source)
{
    source.hasEnded = true;
    m_wake.post();
}

void MidiLayer::hear(const JackCycle& cycle)
{
    m_hasHeard = true;
    runEventsOf(&cycle);
    ++m_period;
    m_periodTime = cycle.frames * 1e6 / cycle.rate;
    m_playedTime += m_periodTime;
}

void MidiLayer::sendClockOf(const JackCycle& cycle)
{
    if (!std::exchange(m_hasHeard, false))
        return;
    const Pass pass(*m_reader);
    auto* engine = playedEngine();
    if (!engine)
        return m_clockSender.send(nullptr, nullptr, cycle);
    t_timeOfEvent = cycle.timeOf(cycle.frames - 1);  // a new patch begins after what was played in this cycle
    const auto* performance = engine->partPlayer().runRequests();
    t_timeOfEvent = 0;
    m_clockSender.send(performance, engine->corvinaConfiguration().pelionDocument(), cycle);
}

WsCorvinaEngine* MidiLayer::playedEngine() const
{
    const auto* engine = m_engine.get();
    return engine ? engine->get() : nullptr;
}

// Processes all events except those that come directly from a port.
void MidiLayer::runEventsOf(const JackCycle* cycle)
{
    const Pass pass(*m_reader);
    runRequests();
    const auto* inputs = m_inputs.played();
    for (size_t slot = 0; inputs && slot < inputs->size(); ++slot)
        runWhatScriptsReturn(int32_t(slot), *(*inputs)[slot], cycle);
    while (const auto injected = m_injected.take()) {
        const bool hasOwnInput = injected->hasOwnInput || injected->port != WsMIDIPortReference::all();
        const auto played = hasOwnInput ? *injected : atFirstKeyboard(injected->event);
        auto* source = m_inputs.played(injected->port.index);
        if (source && !source->isSuspended)
            arrive(played.port, *source, played.event);
    }
    playFile(cycle);
}

// Each message is delayed by one period.
void MidiLayer::runWhatScriptsReturn(int32_t slot, MidiInput& source, const JackCycle* cycle)
{
    auto* route = source.route.load();
    if (!route)
        return;
    const auto port = MidiInputs::portInSlot(slot);
    const uint64_t delay = cycle ? cycle->timeOf(cycle->frames) - cycle->time : 0;
    const auto runLate = [&](const CEv& event, uint64_t time) {
        if (!source.isSuspended)
            runAt(port, event, time + delay, cycle);
    };
    const auto endAll = [&] { endPort(port); };
    const bool hasFailed = route->hasFailed();
    route->takeResults(cycle && !hasFailed ? m_period : INT32_MAX, runLate, endAll);
    if (!hasFailed)
        return;
    // Run what the failed script has not seen, except notes, which would sound too late.
    endPort(port);
    const auto runUnlessKey = [&](const CEv& event, uint64_t time) {
        if (!event.isNoteOn())
            runLate(event, time);
    };
    route->takeUnseen(runUnlessKey, endAll);
    source.route.compare_exchange_strong(route, nullptr);
}

// The input for events that did not come from a port.
MIDIInput MidiLayer::firstKeyboard() const
{
    auto* engine = playedEngine();
    const auto* performance = engine ? engine->partPlayer().runRequests() : nullptr;
    const bool hasKeyboard = performance && !performance->keyboards.empty();
    return hasKeyboard ? performance->keyboards.front() : MIDIInput {WsMIDIPortReference::all(), 0};
}

// Keyboards on the screen play the concert's first keyboard, even if the hardware that this one uses is missing. The
// target changes only when all keys on the screen are released, so that each note ends where it started.
MidiLayer::InjectedEvent MidiLayer::atFirstKeyboard(const CEv& event)
{
    if (m_heldOnScreen.isEmpty())
        m_screenInput = firstKeyboard();
    (void)m_heldOnScreen.note(WsMIDIPortReference::all(), event);
    return {m_screenInput.port, m_screenInput.channel > 0 ? event.onChannel(m_screenInput.channel) : event, true};
}

void MidiLayer::playFile(const JackCycle* cycle)
{
    const uint64_t now = microsecondsNow();
    m_filePlayer.run(cycle ? cycle->time : now, cycle ? cycle->timeOf(cycle->frames) : now + 1, firstKeyboard().port,
        [&](WsMIDIPortReference port, const CEv& event, uint64_t time) { runAt(port, event, time, cycle, false); });
}

void MidiLayer::runAt(WsMIDIPortReference port, CEv event, uint64_t time, const JackCycle* cycle, bool isRecorded)
{
    event.frame = cycle ? cycle->frameAt(time) : 0;
    t_timeOfEvent = cycle ? cycle->timeOf(event.frame) : 0;
    run(port, event, isRecorded);
    t_timeOfEvent = 0;
}

MidiMessageQueue::Label MidiLayer::labelNow() const { return {.time = timeOfEvent(), .number = m_period}; }

void MidiLayer::receive(const MidiPacket& packet)
{
    const Pass pass(*m_reader);
    const int32_t slot = packet.port + 1;
    auto* source = m_inputs.played(slot);
    if (!source || source->isSuspended)
        return;
    if (packet.isInterruption)
        source->hasEnded = true;
    endIfAsked(slot, *source);
    m_timeOfInput = playedTimeOf(packet.frame);
    if (source->heardAt)
        source->heardAt = m_timeOfInput;
    if (source->didReceive(m_timeOfInput, m_loopWatch.numSent()))
        return cutOff(*source);
    t_timeOfEvent = packet.time;
    t_receiver = this;
    for (const uint8_t byte : packet.bytes) {
        auto event = source->parser.add(byte);
        if (!event)
            continue;
        event->frame = packet.frame;
        if (event->status == midi::ActiveSensing)
            source->heardAt = m_timeOfInput;
        if (m_loopWatch.didReceive(source->returns, *event, m_timeOfInput, uint64_t(m_periodTime)))
            cutOff(*source);
        if (event->isController(midi::Expression))
            keepPosition(MidiInputs::portInSlot(slot), *event);
        t_received = &*event;
        if (!source->isSuspended && !g_sentPrograms.isReturned(*event, microsecondsNow()))
            arrive(MidiInputs::portInSlot(slot), *source, *event);
        t_received = nullptr;
    }
    t_receiver = nullptr;
    t_timeOfEvent = 0;
}

// What has only sent the ends may be a switch, which must not be pressed again in the next concert.
void MidiLayer::keepPosition(WsMIDIPortReference port, const CEv& event)
{
    const WsController pedal(port, event.channel(), midi::Expression, WsController::Absolute);
    const bool isAtEnd = event.value7() == 0 || event.value7() == 127;
    if (!isAtEnd || m_pedals.positionOf(pedal))
        m_pedals.move(port, event.channel(), event.value7());
}

uint64_t MidiLayer::playedTimeOf(uint32_t frame) const
{
    return uint64_t(m_playedTime + frame * 1e6 / std::max(m_jack.rate(), 1U));
}

void MidiLayer::cutOff(MidiInput& source)
{
    source.isSuspended = true;
    source.isLoopUnreported = true;
    source.hasEnded = true;
}

void MidiLayer::runRequests()
{
    auto* engine = playedEngine();
    const auto* inputs = m_inputs.played();
    if (!engine || !inputs)
        return;
    for (size_t slot = 0; slot < inputs->size(); ++slot) {
        endIfLost(*(*inputs)[slot]);
        endIfAsked(int32_t(slot), *(*inputs)[slot]);
    }
    const bool hasPatch = engine->partPlayer().runRequests();
    if (!hasPatch || !m_mustTellPedals || !m_mustTellPedals.exchange(false))
        return;
    m_pedals.each([&](WsMIDIPortReference port, const CEv& event) {
        auto& source = *inputs->at(size_t(port.index));
        if (source.isOnline && !source.isSuspended)
            arrive(port, source, event);
    });
}

// A keyboard behind an interface can lose its power or cable while the port stays. If it says three times a second that
// it is there, its silence tells. It gets more time than the standard's, as some are late.
void MidiLayer::endIfLost(MidiInput& source) const
{
    constexpr uint64_t longestSilence = 1'000'000;  // microseconds
    if (!source.heardAt || m_playedTime < double(*source.heardAt + longestSilence))
        return;
    source.heardAt.reset();
    source.hasEnded = true;
}

void MidiLayer::endIfAsked(int32_t slot, MidiInput& source)
{
    if (!playedEngine() || !source.hasEnded || !source.hasEnded.exchange(false))
        return;
    if (endPort(MidiInputs::portInSlot(slot)))
        source.use = MIDIInputUse::Held;
    auto* route = source.route.load();
    if (route && !route->addEnd(labelNow()))
        source.hasEnded = true;
}

// Also releases keys held on the screen, and in the recording.
bool MidiLayer::endPort(WsMIDIPortReference port)
{
    bool wasHeld = false;
    m_held.letGo(port, [&](WsMIDIPortReference from, const CEv& event) {
        wasHeld = true;
        m_recorder.add(from, event, timeOfEvent());
        const auto* handler = m_handler.get();
        if (handler && event.isNoteOff())
            (*handler)(from, event);
    });
    if (auto* engine = playedEngine())
        engine->partPlayer().endPort(port);
    return wasHeld;
}

// Events go through the script of the port, if it has one. MIDI clock does not: the delay would disturb the tempo.
void MidiLayer::arrive(WsMIDIPortReference port, MidiInput& source, const CEv& event)
{
    if (event.isChannelMessage()) {
        source.noteUse(event);
        if (event.isNoteOn() && source.mayReplace && source.mayReplace.exchange(false))
            forgetDevicesReplacedBy(source);
    }
    auto* route = source.route.load();
    const bool isPulse = event.status == midi::Clock || event.status == midi::ActiveSensing;
    if (!route || isPulse)
        run(port, event);
    else if (!route->add(event, labelNow()))
        source.hasEnded = true;  // the queue of the script is full, so a note-off may be lost
    if (midi::isRealTime(event.status) || event.status == midi::SongPosition)
        followClock(port, event);
}

// A keyboard that is played replaces the devices that have gone while it was away: what their pedals have faded out has
// to be heard. Devices that went together may share a loose cable, and the level must not jump when the first is back.
void MidiLayer::forgetDevicesReplacedBy(const MidiInput& keyboard)
{
    constexpr uint64_t longest = 2'000'000;
    auto* engine = playedEngine();
    const auto* inputs = m_inputs.played();
    if (!engine || !inputs)
        return;
    engine->partPlayer().runRequests();
    for (size_t slot = 1; slot < inputs->size(); ++slot) {
        const auto& other = *(*inputs)[slot];
        if (!other.isOnline && other.wentAt > keyboard.wentAt + longest)
            engine->partPlayer().forgetPedals(MidiInputs::portInSlot(int32_t(slot)));
    }
}

void MidiLayer::run(WsMIDIPortReference port, const CEv& event, bool isRecorded)
{
    if (event.status != midi::ActiveSensing)
        activity::note();
    std::optional<CEv> samePedal;
    if (isRecorded) {
        m_recorder.add(port, event, timeOfEvent());
        samePedal = m_held.restOfSamePedal(port, event);
        (void)m_held.note(port, event, timeOfEvent());
    }
    if (const auto* handler = m_handler.get()) {
        (*handler)(port, event);
        // The keys on the stage only follow note-offs.
        if (event.kind() == midi::ControlChange && midi::endsNotes(event.data1))
            m_held.letGoKeys(port, event.channel(), std::cref(*handler));
    }
    if (auto* engine = playedEngine())
        engine->partPlayer().play(port, event);
    if (samePedal)
        run(port, *samePedal);
}

void MidiLayer::followClock(WsMIDIPortReference port, const CEv& event)
{
    auto* engine = playedEngine();
    if (!engine)
        return;
    const auto* performance = engine->partPlayer().runRequests();
    const auto project = engine->corvinaConfiguration().pelionDocument();
    if (!performance)
        return;
    if (event.status == midi::SongPosition)
        return m_clockFollower.locate(
            *performance, port, event.data1 + 128 * event.value7(), timeOfEvent(), m_clockSender.sent());
    const ClockFollower::Moment moment {timeOfEvent(), playedTimeOf(event.frame), int32_t(event.frame)};
    if (m_clockFollower.follow(*performance, project, port, event.status, moment, m_clockSender.sent()))
        engine->wakeProcessThread();
}

// Starts the stand-in thread. JACK's thread may have been killed within a pass, so the next one gets a new reader.
void MidiLayer::serverIsGone()
{
    m_reader.emplace(midiGracePeriod());
    m_standIn.emplace("midi", priority, [this] {
        while (true) {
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

void MidiLayer::serverComes()
{
    m_endsStandIn = true;
    m_wake.post();
    m_standIn.reset();
    m_endsStandIn = false;
}

// Done here and not on the main thread, which may be busy: notes would hang.
void MidiLayer::followPorts()
{
    // Reads the ports under the lock, so that the last call has the latest ones.
    const std::lock_guard lock(m_following);
    const auto ports = m_ports.ports();
    m_inputs.addPorts(ports.size());
    for (const auto& port : ports) {
        const auto source = m_inputs.at(port.number + 1);
        if (source->isOnline.exchange(port.isOnline) == port.isOnline)
            continue;
        source->mayReplace = port.isOnline && port.isSource && port.isHardware;  // a program replaces no keyboard
        if (port.isOnline)
            continue;
        source->wentAt = microsecondsNow();
        source->wentWithServer = !m_jack.isOnline();
        end(*source);
    }
}

void MidiLayer::setRoute(WsMIDIPortReference port, ScriptRoute* route)
{
    const auto source = m_inputs.at(port.index);
    source->route = route;
    // Release held keys: their note-offs would take the new route.
    end(*source);
    if (!route)
        midiGracePeriod().wait();
}

void MidiLayer::scriptsAreUpToDate(bool haveChanged)
{
    if (!std::exchange(m_haveScriptsBegun, true)) {
        m_areScriptsReady.post();
        return;
    }
    callOnMainThread([weak = weak_from_this(), haveChanged] {
        if (const auto layer = weak.lock())
            layer->announcePorts(haveChanged);
    });
}

void MidiLayer::announcePorts(bool haveDescriptionsChanged)
{
    const auto before = std::exchange(m_knownPorts, m_ports.ports());
    if (before == m_knownPorts && !haveDescriptionsChanged)
        return;
    auto& center = NotificationCenter::defaultCenter();
    MIDIInputsRemoved removed;
    for (size_t i = 0; i < before.size(); ++i) {
        if (m_knownPorts[i].isOnline || !before[i].isOnline || !before[i].isSource)
            continue;
        // If the server has died, no device was unplugged: do not warn.
        const auto source = m_inputs.at(m_knownPorts[i].number + 1);
        if (m_jack.isOnline() && source && !source->wentWithServer)
            removed.ports.append(MidiInputs::portInSlot(m_knownPorts[i].number + 1));
    }
    if (!removed.ports.isEmpty())
        center.post(MIDIObjectRemovedNotification, nullptr, removed);
    center.post(MIDIConfChangedNotification);
}

void MidiLayer::announceLoops()
{
    for (int32_t slot = 0; const auto source = m_inputs.at(slot); ++slot) {
        if (source->isLoopUnreported.exchange(false))
            NotificationCenter::defaultCenter().post(
                MIDILoopDetectedNotification, nullptr, {MidiInputs::portInSlot(slot)});
    }
}
