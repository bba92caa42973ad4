/*
 * Brings the sound in line with the concert's current node. On each update, the node's time and
 * tuning go to the document; then a new Performance is built, completed with mappings and outside
 * values, and handed to the part player. The remaining methods hold states that actions show, and
 * send an event only if a value has really changed. A tempo can come from a node, a tap, a direct
 * setting or from outside; once accepted, it passes through announceTempo(). m_lock keeps updates,
 * the hardware setup and the routing description apart.
 */
#include "corvina/Source/Engine/WsCorvinaConfiguration.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/Performance.h"
#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Engine/WsTuningEngine.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mappings/WsParameterMapping.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/core/Tuning/PnTuning.h"
#include "platform/base/Log.h"

namespace {

constexpr int32_t masterStrip = PnInstance(kPnMasterStrip, 0);

// The MIDI layer counts in ten-thousandths: 1,205,000 is a tempo of 120.5.
float tempoOfMIDILayer(PNDOCUMENT project) { return float(WsMIDIGetTempo(project) / 10000.0); }

std::vector<int32_t> stripsOf(const WsNodeEngine& node)
{
    std::vector<int32_t> strips;
    // Channels without a strip contribute -1, so the list can hold that more than once.
    for (const auto& channel : node.effectiveChannelEngines())
        strips.push_back(channel->instID);
    return strips;
}

// Whether an instrument keeps what the message sets. "All Notes Off" or a step must not be sent again.
bool setsValue(const mapping::Target& target)
{
    if (target.status != midi::ControlChange)
        return target.status == midi::ProgramChange;
    return !midi::isPedal(target.index) && !midi::isStep(target.index) && !midi::isModeMessage(target.index);
}

std::vector<OutsideValue> valuesForOutside(const mapping::Table& table)
{
    std::vector<OutsideValue> values;
    for (const auto& control : table.controls()) {
        for (const auto& record : control->records) {
            const auto& target = record.target;
            // A negative strip marks a target that is reached through a MIDI port instead of the
            // engine framework.
            const bool isOutside = target.kind == mapping::Target::Kind::Channel && target.destination.strip < 0;
            // -1 stands for "nothing to send", and a parameter without a value to save is skipped
            // in the same way if it returns a negative number.
            const int32_t value = isOutside && setsValue(target) ? record.parameter->currentValueToSave() : -1;
            if (value >= 0)
                values.push_back({target.destination, target.event(value)});
        }
    }
    // Sort before cutting the list, so that the values that are dropped are the last in setup
    // order. The sort is stable: values of equal rank stay in the order of the table.
    std::ranges::stable_sort(values, {}, [](const auto& value) { return setupOrder(value.event); });
    if (values.size() > mostOutsideValues)
        values.erase(values.begin() + mostOutsideValues, values.end());
    return values;
}

}  // namespace

bool WsCorvinaConfiguration::followsMIDITempo() const
{
    const auto concert = m_engine.concertNode();
    return concert && concert->followMIDITempo();
}

void WsCorvinaConfiguration::setPelionDocument(PNDOCUMENT document)
{
    // Store first, then wait. A reader that begins during the wait already gets the new document;
    // the other way round, it could still pick up the former one after the wait.
    m_pelionDocument = document;
    midiGracePeriod().wait();
}

void WsCorvinaConfiguration::setHardwareSetup(const std::shared_ptr<WsHardwareSetup>& setup)
{
    // The new setup takes effect with the next update(); nothing is rebuilt here.
    const std::lock_guard lock(m_lock);
    m_hardwareSetup = setup;
}

void WsCorvinaConfiguration::update(UpdateMode mode)
{
    const std::lock_guard lock(m_lock);
    const auto node = m_engine.currentNode();
    if (node) {
        // The echoes of the former patch ring out in its tempo.
        PnStripsKeepTempo(pelionDocument(), std::exchange(m_strips, stripsOf(*node)), true);
        // By now the strips of the former patch hold their tempo, and m_strips names those of the
        // new one. A strip that both use is released again right after this, so it does not stay
        // at the old tempo.
        updateTime(*node, mode);
        PnStripsKeepTempo(pelionDocument(), m_strips, false);
        updateTuning(*node);
    }
    // The main thread activates the channels, too, but possibly much later.
    if (node && mode == PatchChange)
        PnStripsWake(pelionDocument(), m_strips);
    // This also runs without a current node, so that the part player gets a new performance then,
    // too.
    auto performance = makePerformance(node.get(), m_engine.concertNode().get(), m_hardwareSetup.get());
    performance->mappings =
        m_engine.mappingEngine().update(node, m_hardwareSetup.get(), mode == PatchChange, performance.get());
    // The values are read from the table that was just made, so this must follow the update of the
    // mappings. Both must be complete before perform(), which takes the performance away.
    performance->outsideValues = valuesForOutside(*performance->mappings);
    performance->restoresValues = mode == PatchChange;
    const bool endsOthers = mode == PatchChange && node && node->instantlyKillsPatches();
    m_engine.partPlayer().perform(std::move(performance), endsOthers);
    m_engine.mappingEngine().sendRestoredMessages();
    WsMIDIShowPatch(m_engine);
}

// Builds a performance of its own just to read it, and does not pass it on, so what is being
// played stays as it is. The mappings are those of the table in use.
QString WsCorvinaConfiguration::routingDescription()
{
    const std::lock_guard lock(m_lock);
    const auto node = m_engine.currentNode();
    const auto performance = makePerformance(node.get(), m_engine.concertNode().get(), m_hardwareSetup.get());
    const auto nameOf = [](const MIDIInput& input) {
        return QStringLiteral("%1 channel %2").arg(WsMIDIPortIdentifierString(input.port)).arg(input.channel);
    };
    QStringList lines {"Node: " + (node ? node->name() : "none"),
        "Clock from: " + WsMIDIPortIdentifierString(performance->clockPort),
        "Program changes from: " + nameOf(performance->programChanges)};
    for (const auto& keyboard : performance->keyboards)
        lines.append("Keyboard: " + nameOf(keyboard));
    for (const auto& part : performance->parts) {
        // A keyboard channel below 1 names no real channel, so the destination is asked for as if
        // the event came on channel 1.
        const auto destination = part.destination(std::max(part.keyboard.channel, 1));
        const auto target = destination.strip >= 0
            ? QStringLiteral("strip %1").arg(destination.strip)
            : nameOf({destination.port, destination.channel});
        lines.append(QStringLiteral("Part: %1 -> %2, transposed by %3")
                .arg(nameOf(part.keyboard), target)
                .arg(part.transposition));
    }
    const auto table = m_engine.mappingEngine().table();
    for (const auto& control : table->controls()) {
        const auto source = control->controller ? control->controller->description() : "no controller";
        for (const auto& record : control->records)
            lines.append("Mapping: " + source + " -> " + record.link.mapping()->description());
    }
    return lines.join('\n') + '\n';
}

// ---- Mappings ----

std::vector<WsParameterMappingLink> WsCorvinaConfiguration::allCurrentMappings() const
{
    std::vector<WsParameterMappingLink> links;
    const auto table = m_engine.mappingEngine().table();
    for (const auto& control : table->controls()) {
        for (const auto& record : control->records)
            links.push_back(record.link);
    }
    return links;
}

TransformGraph WsCorvinaConfiguration::scalingGraphForMappingAndAssignment(
    const WsParameterMapping& mapping, const std::optional<WsController>& assignment)
{
    // An empty graph means that none is set. The search goes from the mapping's own graph to the
    // one of its class, and then to the general default.
    const auto own = mapping.scalingGraph();
    return own.isEmpty() ? defaultGraphForMappingAndAssignment(mapping, assignment) : own;
}

TransformGraph WsCorvinaConfiguration::defaultGraphForMappingAndAssignment(
    const WsParameterMapping& mapping, const std::optional<WsController>&)
{
    const auto ofClass = mapping.defaultGraph();
    return ofClass.isEmpty() ? defaultTransformGraph() : ofClass;
}

// ---- States that actions show ----

template <typename State>
void WsCorvinaConfiguration::changeState(
    std::atomic<State>& state, State value, const QString& event, const std::shared_ptr<WsParameterMapping>& mapping)
{
    // Exchange and comparison are one atomic step: if two threads set the same new value at once,
    // only one of them sends the event. The value is already stored when the event goes out.
    if (state.exchange(value) != value)
        m_engine.mappingEventWithInfo(event, {mapping});
}

bool WsCorvinaConfiguration::isMasterMuted() const
{
    // Read from the strip itself each time, as no copy is kept here that could differ from it.
    return PnStripGetParam(pelionDocument(), masterStrip, -1, kPnMute) != 0;
}

void WsCorvinaConfiguration::setIsMasterMutedFromMapping(
    bool isMuted, const std::shared_ptr<WsParameterMapping>& mapping)
{
    if (isMuted == isMasterMuted())
        return;
    // Sent as an event, so that the master's channel is notified.
    PnSendCorvinaEvent(
        pelionDocument(), masterStrip, {.status = midi::SetParameter, .data1 = kPnMute, .value = isMuted});
    // Read the strip again: if the event has not changed it, nothing is announced.
    if (isMuted != isMasterMuted())
        return;
    m_engine.mappingEventWithInfo(MappingEvent::masterMute, {mapping});
    m_engine.postNotificationOnMainThread(WsCorvinaEngine::masterMuteNotification, {isMuted});
}

void WsCorvinaConfiguration::setIsRecordingFromMapping(
    bool isRecording, const std::shared_ptr<WsParameterMapping>& mapping)
{
    changeState(m_isRecording, isRecording, MappingEvent::record, mapping);
}

void WsCorvinaConfiguration::setResetCompareActiveFromMapping(
    bool isActive, const std::shared_ptr<WsParameterMapping>& mapping)
{
    changeState(m_resetCompareActive, isActive, MappingEvent::resetCompare, mapping);
}

void WsCorvinaConfiguration::setGlobalTuning(int8_t tuning)
{
    // Another concert may have changed the global tuning meanwhile.
    if (PnAudioGetGlobalDetune() != tuning)
        PnAudioSetGlobalDetune(tuning);
    // This compares with the concert's own last value, not with the audio engine's. So the engine
    // can be corrected without an event, when only the other concert had changed it.
    changeState(m_globalTuning, tuning, MappingEvent::tuning);
}

void WsCorvinaConfiguration::setIsTunerActive(bool isActive)
{
    changeState(m_isTunerActive, isActive, MappingEvent::displayTuner);
}

void WsCorvinaConfiguration::setCpuLoad(int percent) { changeState(m_cpuLoad, percent, MappingEvent::cpuLoad); }

void WsCorvinaConfiguration::setIsPlaying(bool isPlaying)
{
    // setAreSongsPlaying() sends the same event, so the event alone does not tell which of the two
    // states has changed.
    changeState(m_isPlaying, isPlaying, MappingEvent::playStop);
}

void WsCorvinaConfiguration::setAreSongsPlaying(bool arePlaying)
{
    changeState(m_areSongsPlaying, arePlaying, MappingEvent::playStop);
}

// ---- Time ----

void WsCorvinaConfiguration::updateTime(const WsNodeEngine& node, UpdateMode mode)
{
    // The layout has no tempo. While the concert follows MIDI clock, the patch's tempo is not used.
    if (&node == m_engine.defaultsNode().get())
        return;
    // The node may have been moved into a set that has a tempo.
    const auto source = node.nodeWithTempo();
    // If the former source no longer exists, lock() returns null, and the present one counts as
    // new.
    const bool hasNewSource = mode == PatchChange || (source && source != m_tempoSource.lock());
    if (hasNewSource)
        m_tempoSource = source;
    const bool hasOwnTempo = source && source != m_engine.concertNode() && !followsMIDITempo();
    // 0 tells the transport that the songs have no tempo of their own, as when the tempo comes
    // from the concert node.
    PnTransportSetTempoOfSongs(pelionDocument(), hasOwnTempo ? double(source->tempo()) : 0);
    // While the concert follows MIDI clock, the flag is set on each update but not consumed below.
    // So the first update after it stops following sets the node's tempo, even without a patch
    // change.
    if (hasNewSource || followsMIDITempo())
        m_isTempoDue = true;
    if (!followsMIDITempo() && m_isTempoDue.exchange(false)) {
        if (float tempo = node.tempo(); PnIsTempo(tempo)) {
            if (hasOwnTempo && mode == PatchChange)
                tempo = float(PnTransportGetTempoInSong(pelionDocument(), double(tempo)));
            // Announce the same tempo that the transport gets, which in a song can differ from the
            // one stored in the node.
            PnTransportSetPatchTempo(pelionDocument(), &node, tempo, hasNewSource);
            announceTempo(tempo);
        }
    }
    // Unlike the tempo, the meter is also set while the concert follows MIDI clock. A node without
    // a valid signature leaves the former one in force.
    if (const auto signature = node.timeSignature(); signature.isValid()) {
        m_timeSignature = signature;
        PnTransportSetPatchMeter(pelionDocument(), &node, signature.meter(), hasNewSource);
    }
}

void WsCorvinaConfiguration::startWithTimeOf(const WsNodeEngine& concert)
{
    const std::lock_guard lock(m_lock);
    // As a patch change, this counts the source as new, so its tempo is due even if it was the
    // source before.
    updateTime(concert, PatchChange);
}

void WsCorvinaConfiguration::announceTempo(float tempo)
{
    if (m_tempo.exchange(tempo) == tempo)
        return;
    m_engine.postNotificationOnMainThread(WsCorvinaEngine::tempoNotification, {tempo});
    m_engine.mappingEventWithInfo(MappingEvent::tempo);
}

void WsCorvinaConfiguration::setTempo(float tempo)
{
    // A refused tempo is logged only if it is out of range; other refusals change nothing and stay
    // silent.
    if (PnTransportSetTempo(pelionDocument(), tempo))
        tempoChanged();
    else if (!PnIsTempo(tempo))
        logMessage("Tempo %f outside of the range (%d..%d)", double(tempo), int(kPnLowestTempo), int(kPnHighestTempo));
}

void WsCorvinaConfiguration::tapTempo()
{
    WsMIDITapTempo(pelionDocument(), 0);
    tempoChanged();
}

void WsCorvinaConfiguration::tempoChanged()
{
    // Read the tempo back instead of taking it from the caller, as a tap does not return one.
    const auto tempo = tempoOfMIDILayer(pelionDocument());
    // The first tap changes nothing. Without this check, the concert would store the tempo of the patch.
    if (const auto concert = m_engine.concertNode(); concert && tempo != m_tempo)
        concert->adoptTempo(tempo);
    // Must come after the comparison above: it stores the tempo in m_tempo, and the concert would
    // then never see a difference.
    announceTempo(tempo);
}

void WsCorvinaConfiguration::followOutsideTempo()
{
    constexpr float noticeable = 0.001F;
    if (!pelionDocument())
        return;
    const float tempo = tempoOfMIDILayer(pelionDocument());
    if (std::abs(tempo - m_tempo) <= noticeable)
        return;
    // A followed tempo is also stored in the concert. Otherwise only a return to the tempo of the
    // songs is shown, without storing it; other differences are left alone.
    if (followsMIDITempo())
        tempoChanged();
    else if (std::abs(tempo - float(PnTransportGetTempoOfSongs(pelionDocument()))) <= noticeable)
        announceTempo(tempo);  // a song has returned to it
}

// ---- Tuning ----

void WsCorvinaConfiguration::updateTuning(const WsNodeEngine& node) const
{
    // The layout has no tuning.
    if (&node == m_engine.defaultsNode().get())
        return;
    const auto record = node.effectiveTuning();
    // Without a record, the default tuning is set, so that the one of the former patch does not
    // remain.
    PnSong_SetTuning(pelionDocument(), record ? record->tuning() : PnTuning());
}

// ---- Transposition ----

int32_t WsCorvinaConfiguration::getTransposeOffsetForKeyboardIndex(int32_t index) const
{
    return m_engine.partPlayer().transposition(index);
}

void WsCorvinaConfiguration::setTransposeOffsetForKeyboardIndex(int32_t offset, int32_t index)
{
    // The part player takes the index first. Both are plain integers, so the compiler would not
    // notice if they were swapped.
    m_engine.partPlayer().setTransposition(index, offset);
}
