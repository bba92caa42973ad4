/*
 * Connects the rest of the program to one MidiLayer, which exists between WsMIDIStartup() and
 * WsMIDIShutdown(); most calls do nothing or return an empty result without it. Injected events,
 * files to play and suspended inputs go to the layer, while outgoing events pass through
 * WsMIDISendEvent() to the hardware ports. Which concert is played is shared state in g_engine,
 * and WsMIDISetActiveDocument() changes it in a fixed order: keep the old port assignment, swap
 * the engine, return the new one's assignment, then release what the old concert holds. Panic and
 * the change of concerts share the helpers that silence strips.
 */
#include "corvina/Source/Engine/LiveMIDI.h"

#include <QCoreApplication>
#include <QThread>
#include <QVariant>
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <utility>
#include <vector>

#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/MidiLayer.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/Scripts/ControllerScripts.h"
#include "corvina/Source/Engine/Time/TempoMeasures.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "corvina/Source/Models/ConcertDocument.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/base/Clock.h"
#include "platform/base/Log.h"
#include "platform/midi/MidiMessage.h"
#include "platform/midi/MidiPorts.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/values/Guarded.h"

namespace {

std::shared_ptr<MidiLayer> g_layer;
// Taken only through WsMIDILock() and WsMIDIUnlock(). The functions here do not lock it
// themselves, so their callers have to.
std::recursive_mutex g_lock;
ConcertDocument* g_documentOfHandler = nullptr;
Guarded<std::shared_ptr<WsCorvinaEngine>> g_engine;  // of the active document

// Of open concerts that are not active, and of the active one while another is read, which can ask for other devices.
std::map<std::weak_ptr<WsCorvinaEngine>, std::shared_ptr<const MidiPorts::Assignment>, std::owner_less<>> g_assignments;

// The port's queue may be full if many messages are sent at once: waits for room.
void sendAtLast(WsMIDIPortReference port, const CEv& event)
{
    // Gives up after 50 tries with 1 ms between them, so an event is dropped after about 50 ms
    // rather than blocking the caller for ever.
    for (int i = 0; i < 50 && !WsMIDISendEvent(port, event); ++i)
        sleepMicroseconds(1000);
}

void silenceStrips(PNDOCUMENT project, bool restoresExpression)
{
    for (const int32_t strip : PnStripInstances(project)) {
        if (PnTypeOfInstance(strip) != kPnInstStrip)
            continue;
        PnSendCorvinaEvent(project, strip, eventFromMessage(midi::ControlChange, midi::Sustain, 0));
        PnSendCorvinaEvent(project, strip, eventFromMessage(midi::ControlChange, midi::AllSoundOff, 0));
        // The low byte is 0 and the high byte the middle value, which is where a pitch wheel
        // rests. Zero in both would bend fully down.
        PnSendCorvinaEvent(project, strip, eventFromMessage(midi::PitchBend, 0, midi::middleValue));
        for (const auto controller : PartPlayer::resetByPanic)
            PnSendCorvinaEvent(project, strip, eventFromMessage(midi::ControlChange, controller, 0));
        if (restoresExpression)
            PnRestoreExpression(project, strip);
    }
}

void silence(WsMIDIPortReference port, bool noteByNote)
{
    for (int channel = 1; channel <= midi::channelCount; ++channel) {
        // The pedal goes first: an instrument that still has sustain on may let its notes ring in
        // spite of AllNotesOff.
        for (const uint8_t controller : {midi::Sustain, midi::AllNotesOff, midi::AllSoundOff})
            sendAtLast(port, eventFromMessage(midi::ControlChange, controller, 0).onChannel(channel));
        sendAtLast(port, eventFromMessage(midi::PitchBend, 0, midi::middleValue).onChannel(channel));
        // Without `noteByNote` the loop ends before its first note. With it, 16 channels of 4
        // general messages and 128 note-offs make 2112 messages for one port, which is why they
        // are sent with sendAtLast().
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
    // The ports belong to the layer. They are made known before it starts, so that they can be
    // found from its first event on.
    WsMIDISetPorts(&g_layer->ports());
    g_layer->start();
}

void WsMIDIShutdown()
{
    if (g_layer)
        g_layer->endScripts();
    // Withdrawn before the layer goes, as the pointer set at startup leads into it and would
    // dangle.
    WsMIDISetPorts(nullptr);
    g_layer.reset();
    // Besides letting go of the concert, this makes the next WsMIDISetActiveDocument() see a
    // change. With the old engine still here, it would return early and a new layer would never
    // get the engine.
    g_engine = nullptr;
    g_assignments.clear();
    g_documentOfHandler = nullptr;
}

void WsMIDILock() { g_lock.lock(); }

void WsMIDIUnlock() { g_lock.unlock(); }

void WsMIDIKeepAssignment()
{
    std::erase_if(g_assignments, [](const auto& each) { return each.first.expired(); });
    const auto active = g_engine.get();
    // An assignment that is already kept stays. A second call may come when another concert has
    // already changed the devices, and would overwrite the right ones with those.
    if (auto* ports = WsMIDIPorts(); active && ports && !g_assignments.contains(active))
        g_assignments[active] = ports->assignment();
}

void WsMIDIReturnAssignment()
{
    // Taking the entry out of the map lets the next WsMIDIKeepAssignment() store a fresh one.
    // Without an active concert nothing is found, as only engines that were active are ever
    // stored.
    if (const auto kept = g_assignments.extract(g_engine.get()))
        g_layer->ports().assign(*kept.mapped());
}

void WsMIDISetActiveDocument(ConcertDocument* document)
{
    // A handler that was registered for this same document survives; that of another document is
    // removed, even if no layer runs.
    if (document != g_documentOfHandler)
        WsMIDIRegisterInputActivityHandler(document, nullptr);
    if (!g_layer)
        return;
    const auto engine = document ? document->corvinaEngine() : nullptr;
    // Has to come before the exchange, because the assignment is stored under the engine that is
    // still in g_engine.
    if (g_engine.get() != engine)
        WsMIDIKeepAssignment();
    const auto before = g_engine.exchange(engine);
    if (before == engine)
        return;
    g_layer->filePlayer().play(nullptr);
    // From here on the layer plays the new engine, so that the old one can be cleaned up below.
    g_layer->setEngine(engine);
    WsMIDIReturnAssignment();
    if (engine) {
        engine->partPlayer().wake();
        // Works only after the exchange above, as WsMIDIShowPatch() ignores engines that are not
        // active.
        WsMIDIShowPatch(*engine);
    }
    if (!before)
        return;
    before->partPlayer().endAll();
    // The MIDI thread no longer runs, so read here in its place. The concert's own thread may still publish data.
    Reader reader(midiGracePeriod());
    // Published data such as the mapping table may only be read inside a pass, which keeps it from
    // being freed meanwhile.
    const Pass pass(reader);
    before->partPlayer().runRequests();
    for (const auto& control : before->mappingEngine().table()->controls()) {
        before->partPlayer().endPort(control->state->port);  // its buttons will be released in the other concert
        control->state->forgetHardware();
    }
    // Last, as each request would send their programs again, after those of the other concert.
    before->partPlayer().leaveOutsideInstruments();
    silenceStrips(before->corvinaConfiguration().pelionDocument(), true);
}

bool WsMIDIIsInBackground(const WsCorvinaEngine& engine)
{
    // Without an active document no engine counts as in the background, so sendFeedback() does not
    // hold back its messages then.
    return g_engine.update(
        [&](const std::shared_ptr<WsCorvinaEngine>& active) { return active && active.get() != &engine; });
}

void WsMIDIRegisterInputActivityHandler(ConcertDocument* document, WsMIDIInputActivityHandler handler)
{
    // Remembered so that WsMIDISetActiveDocument() with the same document leaves the handler in
    // place.
    g_documentOfHandler = document;
    if (g_layer)
        g_layer->setHandler(std::move(handler));
}

void WsMIDIInjectEvent(WsMIDIPortReference port, uint8_t status, uint8_t first, uint8_t second)
{
    if (g_layer)
        g_layer->inject({port, eventFromMessage(status, first, second), false});
}

void WsMIDIInjectEventOfControl(WsMIDIPortReference port, uint8_t status, uint8_t first, uint8_t second)
{
    // The last field is all that differs from WsMIDIInjectEvent(): it marks the event as coming
    // from a control on the stage, whose input is chosen separately.
    if (g_layer)
        g_layer->inject({port, eventFromMessage(status, first, second), true});
}

void WsMIDISetPortInputSuspended(WsMIDIPortReference port, bool isOnline)
{
    // Ports without an index of their own are ignored. The flag is turned round, as the layer asks
    // whether to suspend and the caller says whether to resume.
    if (g_layer && WsMIDIPortToIndex(port) >= 0)
        g_layer->suspend(port.index, !isOnline);
}

MIDIInputUse WsMIDIUseOfInput(WsMIDIPortReference port)
{
    return g_layer && WsMIDIPortToIndex(port) >= 0 ? g_layer->useOfInput(port.index) : MIDIInputUse::None;
}

bool WsMIDISendEvent(WsMIDIPortReference port, const CEv& event)
{
    auto* ports = WsMIDIPorts();
    std::array<uint8_t, 3> room;
    const auto message = messageFromEvent(event, room);
    // References count hardware ports from 1 and the ports themselves count from 0, so index 1 is
    // port 0. The checks come first, so nothing is sent for an event that has no bytes.
    const bool isSent = ports && port.type == WsMIDIPortReference::Hardware && !message.empty()
        && ports->send(port.index - 1, message, MidiLayer::timeOfRunningEvent());
    // Only events that really went out are reported, not those that were refused, which
    // sendAtLast() may try again.
    if (isSent)
        MidiLayer::didSend(event);
    return isSent;
}

void WsMIDIPanic(bool externals, bool allNotesOff)
{
    if (QThread::currentThread() != QCoreApplication::instance()->thread()) {
        logText("WsMIDIPanic has to be called from the main thread");
        return;
    }
    if (!g_layer)
        return;
    g_layer->panic(externals);
    g_layer->filePlayer().play(nullptr);
    if (const auto engine = g_engine.get()) {
        engine->partPlayer().endAll(externals);
        silenceStrips(engine->corvinaConfiguration().pelionDocument(), externals);
    }
    for (const auto& port : g_layer->ports().ports()) {
        // Only outputs that are online, as each message to a port that refuses it would hold up
        // the main thread for some 50 ms.
        if (externals && port.isOnline && !port.isSource)
            silence({WsMIDIPortReference::Hardware, port.number + 1}, allNotesOff);
    }
    // After the loop, so that what this sends to the ports follows the silencing messages instead
    // of being undone by them.
    if (const auto engine = g_engine.get(); engine && externals)
        engine->partPlayer().renewOutsideInstruments();
}

bool WsMIDIControllerPassesThrough(WsMIDIPortReference port, const WsController&)
{
    const auto description = controllerDescriptionOf(port);
    const auto ofScript = description ? description->passesThrough : std::nullopt;
    // An answer of the script counts even if it is false; the user's setting is asked only if the
    // script leaves it open.
    return ofScript ? *ofScript : UserSettings::standard().boolForKey("AutoPassThrough");
}

int32_t WsMIDIGetTempo(PNDOCUMENT project)
{
    // 92.5 BPM gives 925000. Rounded, as a product just below a whole number would otherwise lose
    // one unit.
    return int32_t(std::lround(10000 * (project ? PnTransportGetTempo(project) : 120)));
}

void WsMIDITapTempo(PNDOCUMENT project, uint64_t time)
{
    // One series of taps for all projects, kept between calls.
    static Guarded<TapTempo> taps;
    // The first tap yields no tempo, so the transport keeps its own. Taps count beats of the
    // denominator while the transport counts quarters: 180 taps a minute in 6/8 set 180 * 4 / 8 =
    // 90 BPM.
    if (const auto tempo = taps.update([=](TapTempo& each) { return each.tap(time ? time : microsecondsNow()); }))
        PnTransportSetTempo(project, *tempo * 4 / PnSong_GetMeter(project).denominator);
}

void WsMIDILookForScripts()
{
    if (const auto scripts = g_layer ? g_layer->scripts() : nullptr)
        scripts->portsDidChange();
}

void WsMIDIShowPatch(const WsCorvinaEngine& engine)
{
    const auto scripts = g_layer ? g_layer->scripts() : nullptr;
    if (!scripts)
        return;
    // Locked, so that the previous engine cannot overwrite what the next one displays.
    g_engine.update([&](const std::shared_ptr<WsCorvinaEngine>& active) {
        const auto node = engine.currentNode();
        // The node for defaults is not a patch to show, so the displays keep what they have.
        if (&engine != active.get() || !node || node == engine.defaultsNode())
            return;
        const auto set = node->parent();
        const auto concert = engine.concertNode();
        // A patch directly below the concert has no set, so that name stays empty rather than
        // repeating the concert's. A program of -1 stands for none.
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
    // Only the first mapping supplies the text, as it also decides special cases of the position
    // in sendFeedback(). A control without mappings shows an empty text.
    const auto* record = control.records.empty() ? nullptr : &control.records.front();
    const auto text = record && record->parameter ? record->parameter->stringValue() : QString();
    const auto color = control.color.toRgb();
    return scripts->show(output.port(),
        {.controller = output, .text = text, .red = color.red(), .green = color.green(), .blue = color.blue(),
            .message = message});
}

bool WsMIDIPlayMIDIFile(const QByteArray& data)
{
    // Read before the player is touched, so a damaged file does not interrupt one that is playing.
    auto file = readMidiFile(std::span(reinterpret_cast<const uint8_t*>(data.constData()), size_t(data.size())));
    if (!file || !g_layer)
        return false;
    auto song = std::make_unique<MIDIFilePlayer::Song>();
    for (const auto& device : file->devices) {
        const auto ports = g_layer->ports().ports();
        const auto port = std::ranges::find_if(
            ports, [&](const MidiPort& each) { return each.isSource && each.name == device; });
        // Each device adds exactly one entry, so both lists keep the same order. A device that is
        // not connected gets the unknown port instead of being left out, which would shift those
        // after it.
        song->ports.push_back(port == ports.end() ? WsMIDIPortReference::unknown() : MidiInputs::portInSlot(port->number + 1));
    }
    // Moved only now, since the loop above still reads the devices from it.
    song->file = std::move(*file);
    g_layer->filePlayer().play(std::move(song));
    g_layer->wake();
    return true;
}

QByteArray WsMIDICreateMIDIFileFromRecording()
{
    const auto data = g_layer ? g_layer->recorder().midiFile() : std::vector<uint8_t>();
    // The bytes are copied, so the result outlives the local vector. Without a layer it is empty.
    return {reinterpret_cast<const char*>(data.data()), qsizetype(data.size())};
}

void WsMIDIDumpRouting()
{
    const auto engine = g_engine.get();
    const auto text = engine ? engine->corvinaConfiguration().routingDescription() : QStringLiteral("Nothing is played.\n");
    // The converted text lives only until the end of this statement, so its pointer must not be
    // stored.
    std::fputs(qUtf8Printable(text), stdout);
    // Output to a pipe or file is buffered, and would otherwise appear much later.
    std::fflush(stdout);
}

void WsMIDIWake()
{
    if (g_layer)
        g_layer->wake();
}

GracePeriod& midiGracePeriod()
{
    // Created on first use, so objects that are built during static initialization can already
    // refer to it, whatever the order of the source files.
    static GracePeriod events;
    return events;
}
