/*
 * Keeps the values and the played MIDI of one strip, and passes both to the engine while other
 * threads may change them. A changed value is stored first, then didChange() raises m_version and
 * updates the engine. play() remembers events even when they can't be sent, and resume() gives the
 * engine the stored controllers, program and notes once its stream accepts them. Temporary values
 * have tables beside them with what they return to: m_ownValues during a loan, m_returns after it,
 * and m_returnsFromHold for held ones. Nothing reaches the engine before setStream() has named a
 * stream.
 */
#include "pelionpro/core/Strips/LiveStrip.h"

#include <algorithm>

#include "kxaudioengine/Engine/Host/CDriver.h"
#include "kxaudioengine/Engine/Host/CPlugIn.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/PlugIns/MDIOPlug.h"
#include "kxaudioengine/Engine/Position.h"
#include "pelionpro/core/PlugIns/Lv2Node.h"
#include "platform/base/Clock.h"
#include "platform/midi/MidiMessage.h"

namespace pelion {

namespace {

// A real-time message that only informs the engine of a player's activity.
constexpr uint8_t kPlayed = midi::Continue;

MidiRegion message(int status, int data1, int data2)
{
    return { .status = uint8_t(status), .data1 = uint8_t(data1), .data2 = uint8_t(data2) };
}

// Maximum delay in milliseconds with which an already released note is still played: up to this, listeners perceive it
// as a slow attack. Later it would disturb the next notes.
constexpr uint32_t kLatestNote = 250;

// Wraps around after about 49 days, so times are compared by their differences.
uint32_t millisecondsNow() { return uint32_t(microsecondsNow() / 1000); }

// Status 0x90 with velocity 100 gives 0x9064. A channel message's status is never 0, so 0 is free
// to mean that nothing is held.
uint16_t heldBy(const MidiRegion& event, uint8_t value) { return uint16_t(event.status << 8 | value); }

bool hasSends(int32_t type)
{
    return type == kPnAudioStrip || type == kPnInstStrip || type == kPnAuxStrip || type == kPnExtInstStrip;
}

}  // namespace

// Controls count from 1, hence one more entry than there are controls; entry 0 never becomes live.
// The other sizes are taken from isLive, which must therefore be declared before them. `plug` is
// null if the plug-in is not an MDPlug.
LivePlugIn::LivePlugIn(CPlugIn& plugIn)
    : node(plugIn),
      plug(dynamic_cast<MDPlug*>(&plugIn)),
      isLive(size_t(std::max(plugIn.PlugInfo(kInfoControlCount), 0)) + 1),
      changed(isLive.size()),
      wasSet(isLive.size()),
      wanted(isLive.size()),
      returnsTo(isLive.size())
{
    std::ranges::fill(wanted, kNone);
    std::ranges::fill(returnsTo, kNone);
    for (size_t control = 1; control < isLive.size(); ++control)
        isLive[control] = !(plugIn.GetControlFlags(short(control)) & ControlFlag::NotAutomatable);
}

bool LivePlugIn::setParam(int32_t index, int32_t value)
{
    const auto control = short(index);
    const Long before = node.GetControlValue(control);
    // Compares what the plug-in reports before and after, as it may accept a value and still end
    // up with the same one.
    return node.SetControlValue(control, value) == 0 && node.GetControlValue(control) != before;
}

// ---- Values --------------------------------------------------------------------------------------------------------

bool LiveStrip::get(int32_t index, int32_t& value) const
{
    const auto at = [index](int32_t first) { return size_t(index - first); };
    switch (index) {
    case kPnSolo: value = m_isSoloed; return true;
    case kPnVolume: value = m_volume; return true;
    case kPnMute: value = m_isMuted; return true;
    case kPnPan: value = m_pan; return true;
    case kPnExpression: value = m_expression; return true;
    default: break;
    }
    // The index minus the first of its group is the position in it: kPnSendVolume + 2 reads the
    // third send. Bypasses share one integer, with one bit for each slot. For an unknown index,
    // `value` stays untouched.
    if (index >= kPnSendVolume && index < kPnSendVolume + kPnNumSends)
        value = m_sendVolumes[at(kPnSendVolume)];
    else if (index >= kPnBypass && index < kPnBypass + kPnNumSlots)
        value = int32_t(m_bypassed >> at(kPnBypass) & 1);
    else if (index >= kPnSendMute && index < kPnSendMute + kPnNumSends)
        value = m_sendMutes[at(kPnSendMute)];
    else
        return false;
    return true;
}

// Values are limited to their range, and an unknown index changes nothing and returns false. With
// `returnsTo`, the new value counts as held and the given one is what gets saved. Without it, the
// value is final and ends a hold.
bool LiveStrip::set(int32_t index, int32_t value, CDriver* engine, std::optional<int32_t> returnsTo)
{
    // First, as the strip may be saved meanwhile.
    if (int32_t before = 0; returnsTo && get(index, before))
        m_returnsFromHold[size_t(index)] = *returnsTo;
    const auto at = [index](int32_t first) { return size_t(index - first); };
    const auto as7Bit = [value] { return std::clamp(value, 0, 127); };
    if (index == kPnSolo)
        m_isSoloed = value != 0;
    else if (index == kPnVolume)
        m_volume = std::clamp(value, 0, kPnVolumeMax);
    else if (index == kPnMute)
        m_isMuted = value != 0;
    else if (index == kPnPan)
        m_pan = as7Bit();
    else if (index == kPnExpression) {
        // Sets the strip's own expression too, unlike moveExpression(), which changes only what
        // sounds.
        m_expression = m_ownExpression = as7Bit();
        m_hasReopenedExpression = false;
    } else if (index >= kPnSendVolume && index < kPnSendVolume + kPnNumSends)
        m_sendVolumes[at(kPnSendVolume)] = std::clamp(value, 0, kPnVolumeMax);
    else if (index >= kPnBypass && index < kPnBypass + kPnNumSlots)
        value ? m_bypassed |= 1U << at(kPnBypass) : m_bypassed &= ~(1U << at(kPnBypass));
    else if (index >= kPnSendMute && index < kPnSendMute + kPnNumSends)
        m_sendMutes[at(kPnSendMute)] = value != 0;
    else
        return false;
    // A newly set value overrides a return that is still waiting in takeReturns().
    m_returns[size_t(index)] = noReturn;
    if (!returnsTo)
        m_returnsFromHold[size_t(index)] = noReturn;
    didChange(index, engine);
    return true;
}

std::optional<int32_t> LiveStrip::heldValueReturnsTo(int32_t index) const
{
    const bool isKnown = index >= 0 && size_t(index) < m_returnsFromHold.size();
    const int32_t value = isKnown ? m_returnsFromHold[size_t(index)].get() : noReturn;
    return value == noReturn ? std::nullopt : std::optional(value);
}

// Leaves m_ownExpression alone, so values() still reports the own value and restoreExpression()
// can go back to it.
void LiveStrip::moveExpression(int32_t value, CDriver* engine)
{
    m_expression = value;
    m_hasReopenedExpression = false;
    didChange(kPnExpression, engine);
}

void LiveStrip::reopenExpression(int32_t value, CDriver* engine)
{
    moveExpression(value, engine);
    // Must come after moveExpression(), which clears the flag.
    m_hasReopenedExpression = true;
}

bool LiveStrip::restoreExpression(CDriver* engine)
{
    // The end of a loan may have left a newer own value that takeReturns() hasn't delivered yet.
    // It stays in the table for that call.
    if (const int32_t value = m_returns[kPnExpression]; value != noReturn)
        m_ownExpression = value;
    if (m_expression.get() == m_ownExpression.get())
        return false;
    moveExpression(m_ownExpression, engine);
    return true;
}

std::vector<std::pair<int32_t, int32_t>> LiveStrip::takeReturns()
{
    std::vector<std::pair<int32_t, int32_t>> returns;
    for (size_t index = 0; index < m_returns.size(); ++index) {
        if (const int32_t value = m_returns[index]; value != noReturn)
            returns.emplace_back(int32_t(index), value);
        m_returns[index] = noReturn;
    }
    return returns;
}

std::optional<int32_t> LiveStrip::ownValue(int32_t index) const
{
    int32_t value = 0;
    if (!get(index, value))
        return {};
    // The order matters: a running loan comes first, then a return that is still to be delivered,
    // then a hold. A volume of 60 that was lent when it was 100 gives 100.
    for (const auto* returns : {&m_ownValues, &m_returns, &m_returnsFromHold}) {
        if (const int32_t own = (*returns)[size_t(index)]; own != noReturn)
            return own;
    }
    return index == kPnExpression ? m_ownExpression.get() : value;
}

// A second loan keeps the first own value; otherwise the lent value would be taken for the strip's
// own. `own` is for callers that know it better than the present state. Unknown indices are
// ignored.
void LiveStrip::lend(int32_t index, std::optional<int32_t> own)
{
    const auto present = ownValue(index);
    if (present && m_ownValues[size_t(index)] == noReturn)
        m_ownValues[size_t(index)] = own.value_or(*present);
}

void LiveStrip::endLoan(int32_t index)
{
    if (int32_t value = 0; !get(index, value) || m_ownValues[size_t(index)] == noReturn)
        return;
    // Only notes the return. The value itself stays until the caller of takeReturns() sets it, and
    // a set() before that cancels it.
    m_returns[size_t(index)] = m_ownValues[size_t(index)].get();
    m_ownValues[size_t(index)] = noReturn;
}

void LiveStrip::didChange(int32_t index, CDriver* engine)
{
    // Raised before the engine is updated, so that an applyLevels() running on another thread sees
    // it and repeats.
    ++m_version;
    if (!engine)
        return;
    // An awake instrument gets expression as a controller. fader() leaves it out of the levels for
    // this type, or it would count twice.
    if (index == kPnExpression && m_type == kPnInstStrip && isAwake)
        send(message(midi::ControlChange, midi::Expression, m_expression), *engine);
    else
        applyLevels(*engine);
}

void LiveStrip::silence(std::atomic<bool>& reason, bool applies, CDriver* engine)
{
    // The load avoids a write in the usual case without a change. The exchange lets only the
    // thread that really flips the reason update the engine. m_isMuted keeps the user's setting,
    // as fader() adds the silencing to it.
    if (reason.load() != applies && reason.exchange(applies) != applies)
        didChange(kPnMute, engine);
}

StripValues LiveStrip::values() const
{
    // Takes the own expression, not one that was moved for the moment.
    StripValues values { m_volume, m_pan, m_ownExpression, m_isMuted, m_isSoloed, m_bypassed, {} };
    for (size_t i = 0; i < values.sends.size(); ++i)
        values.sends[i] = { m_sendVolumes[i], m_sendMutes[i] };
    return values;
}

StripValues LiveStrip::valuesToSave() const { return valuesWith(values(), {&m_returnsFromHold, &m_returns}); }

StripValues LiveStrip::withOwnValues(const StripValues& values) const { return valuesWith(values, {&m_ownValues}); }

// Works on a scratch strip, so that set() applies the same limits as usual and this strip doesn't
// change. Later tables win: if a hold returns to 90 and an ended loan to 70, the saved value is
// 70.
StripValues LiveStrip::valuesWith(const StripValues& values, std::initializer_list<const Returns*> allReturns) const
{
    LiveStrip returned(m_type);
    returned.setValues(values);
    for (const auto* returns : allReturns) {
        for (size_t index = 0; index < returns->size(); ++index) {
            if (const int32_t value = (*returns)[index]; value != noReturn)
                returned.set(int32_t(index), value, nullptr);
        }
    }
    return returned.values();
}

// Passes no engine, so levels are only heard after a later applyLevels(). Each set() also drops
// the value's pending return and hold, so anything to be kept must be collected before.
void LiveStrip::setValues(const StripValues& values)
{
    set(kPnVolume, values.volume, nullptr);
    set(kPnPan, values.pan, nullptr);
    set(kPnExpression, values.expression, nullptr);
    set(kPnMute, values.isMuted, nullptr);
    set(kPnSolo, values.isSoloed, nullptr);
    for (int32_t slot = 0; slot < kPnNumSlots; ++slot)
        set(kPnBypass + slot, values.bypassed >> slot & 1, nullptr);
    for (int32_t i = 0; i < kPnNumSends; ++i) {
        set(kPnSendVolume + i, values.sends[size_t(i)].volume, nullptr);
        set(kPnSendMute + i, values.sends[size_t(i)].isMuted, nullptr);
    }
}

// Replaces the values beneath, while what is moved or held at the moment goes on sounding.
void LiveStrip::takeValues(const StripValues& values)
{
    const int32_t moved = m_expression;
    const bool isMoved = moved != m_ownExpression.get();
    std::vector<std::pair<int32_t, int32_t>> held;
    for (int32_t index = 0; size_t(index) < m_returnsFromHold.size(); ++index) {
        if (int32_t value = 0; heldValueReturnsTo(index) && get(index, value))
            held.emplace_back(index, value);
    }
    setValues(values);
    if (isMoved)
        m_expression = moved;
    // Holds are put back on top of the new values. If a volume is held at 50 and was to return to
    // 100, and the new value is 80, it stays at 50 and now returns to 80.
    for (const auto& [index, value] : held) {
        int32_t now = 0;
        get(index, now);
        set(index, value, nullptr, now);
    }
}

void LiveStrip::markChanged(int32_t index)
{
    // The single flag must be set before the common one. In reverse order, takeChanges() could
    // clear the common flag, find nothing, and leave this change unreported until the next one.
    m_changed[size_t(index)] = true;
    m_hasChanges = true;
}

void LiveStrip::markPlugInChanged(LivePlugIn& plugIn, int32_t index)
{
    plugIn.changed[size_t(index)] = true;
    m_hasChanges = true;
}

void LiveStrip::forgetSets()
{
    std::ranges::fill(m_wasSet, false);
    for (LivePlugIn* plugIn : plugIns) {
        if (plugIn)
            std::ranges::fill(plugIn->wasSet, false);
    }
}

void LiveStrip::takeChanges(const std::function<void(int32_t slot, int32_t index)>& report)
{
    // Loads first, so that flags that aren't set cost no write.
    const auto take = [](std::atomic<bool>& flag) { return flag.load() && flag.exchange(false); };
    if (!take(m_hasChanges))
        return;
    for (size_t index = 0; index < m_changed.size(); ++index) {
        // Slot -1 stands for the strip's own values.
        if (take(m_changed[index]))
            report(-1, int32_t(index));
    }
    for (size_t slot = 0; slot < plugIns.size(); ++slot) {
        LivePlugIn* plugIn = plugIns[slot];
        for (size_t index = 0; plugIn && index < plugIn->changed.size(); ++index) {
            if (take(plugIn->changed[index]))
                report(int32_t(slot), int32_t(index));
        }
    }
}

// ---- Patches -------------------------------------------------------------------------------------------------------

void LiveStrip::begin()
{
    m_beganAt = microsecondsNow();
    tellPlugIns(true);
    for (const auto& slot : plugIns) {
        // The slot is read once, so that the check and the use concern the same plug-in.
        const LivePlugIn* plugIn = slot;
        if (auto* insert = plugIn ? dynamic_cast<MDIOPlug*>(plugIn->plug) : nullptr)
            insert->isReturning = true;
    }
}

void LiveStrip::tellPlugIns(bool isInPlay)
{
    for (const auto& slot : plugIns) {
        const LivePlugIn* plugIn = slot;
        MDPlug* plug = plugIn ? plugIn->plug : nullptr;
        if (plug && isInPlay)
            plug->endSilence();
        // dynamic_cast returns null for null, so empty slots need no check of their own.
        if (auto* node = dynamic_cast<Lv2Node*>(plug))
            node->setInPlay(isInPlay);
    }
}

void LiveStrip::keepTempo(bool keeps)
{
    for (const auto& slot : plugIns) {
        const LivePlugIn* plugIn = slot;
        if (auto* node = plugIn ? dynamic_cast<Lv2Node*>(plugIn->plug) : nullptr)
            node->keepsTempo = keeps;
    }
}

bool LiveStrip::isBeginning() const
{
    // One second, in microseconds.
    constexpr uint64_t longest = 1'000'000;
    return microsecondsNow() - m_beganAt < longest;
}

// ---- Levels --------------------------------------------------------------------------------------------------------

void LiveStrip::setStream(StreamKind kind, Long index)
{
    // Kind and index are stored as one value, so another thread never sees the kind of one stream
    // with the index of another.
    m_stream = Stream { int16_t(kind), int16_t(index) };
}

Fader LiveStrip::fader() const
{
    Fader fader { .volume = m_volume, .isMuted = m_isMuted || isSilenced() };
    // What a type doesn't use keeps its default. Buses and the master have neither pan nor
    // expression, outputs have pan without a pan law, and instruments get expression as a
    // controller.
    if (m_type == kPnBusStrip || m_type == kPnMasterStrip)
        return fader;
    fader.pan = m_pan;
    if (m_type == kPnOutputStrip)
        return fader;
    fader.panLaw = panLaw;
    if (m_type != kPnInstStrip)
        fader.expression = m_expression;
    return fader;
}

void LiveStrip::applyLevels(CDriver& engine)
{
    const Stream stream = m_stream;
    // A negative kind means that there is no stream.
    if (stream.kind < 0 || stream.kind == kInputStream)
        return;
    uint32_t version = 0;
    do {
        version = m_version;
        const Fader now = fader();
        const SideLevels levels = outputLevels(now);
        // An output strip covers two mono streams, so each gets the level of its side twice: for
        // index 4, the left level goes to stream 4 and the right one to 5.
        if (stream.kind == kOutputStream) {
            engine.SetStreamVolume(stream.kind, stream.index, levels.left, levels.left);
            engine.SetStreamVolume(stream.kind, short(stream.index + 1), levels.right, levels.right);
        } else {
            engine.SetStreamVolume(stream.kind, stream.index, levels.left, levels.right);
        }
        for (short i = 0; i < kPnNumSends && hasSends(m_type); ++i) {
            // Silencing must be applied here as well, because the level of a pre-fader send
            // doesn't contain the fader's mute.
            const bool isMuted = m_sendMutes[size_t(i)] || isSilenced();
            const auto mode = PnSend::Mode(sendModes[size_t(i)].get());
            const SideLevels send = sendLevels(now, isMuted ? 0 : m_sendVolumes[size_t(i)].get(), mode);
            engine.SetStreamSendVolume(stream.kind, stream.index, i, send.left, send.right);
        }
        // Repeat if another thread has changed a value meanwhile.
    } while (version != m_version);
}

// ---- Events --------------------------------------------------------------------------------------------------------

void LiveStrip::play(const MidiRegion& event, CDriver* engine)
{
    // Comes first, also without an engine, so that resume() can restore the state.
    remember(event);
    const size_t key = event.data1 & 0x7F;
    if (!engine)
        m_hasMissedEvents = true;
    // If the note is still waiting, the engine doesn't know it yet. Its release only records the
    // length, and playKeptNote() ends the note accordingly.
    if (event.isNoteOff() && endKeptNote(key))
        return;
    if (event.isNoteOff() && !engine)
        m_missedReleases[key] = heldBy(event, event.data2);
    // Must precede the new note, which the old release would otherwise end.
    if (event.isNoteOn() && engine)
        sendMissedRelease(key, *engine);
    // While the strip of a former patch falls asleep, what is held there sounds on until it is released.
    const bool isRelease = event.isNoteOff()
        || (event.kind() == midi::ControlChange && midi::isPedal(event.data1) && event.data2 < midi::middleValue);
    if (engine && (isAwake || isRelease)) {
        send(event, *engine);
    } else if (event.isNoteOn()) {
        keepNote(event);
        // The strip may have woken since the check above, with resume() already past this key. The
        // note is then taken back and sent here, or it would wait on.
        if (isAwake && engine && m_waitingNotes[key].exchange({}).message != 0)
            send(event, *engine);
    }
}

void LiveStrip::forgetEvents()
{
    forgetControllers();
    m_keys.fill(Held(0));
    m_waitingProgram = Held(0);
    for (auto& note : m_waitingNotes)
        note = WaitingNote();
}

void LiveStrip::forgetControllers()
{
    m_controllers.fill(0U);
    m_pitchBend = 0;
    m_pressure = Held(0);
}

void LiveStrip::endAllNotes(CDriver* engine)
{
    for (auto& note : m_waitingNotes)
        note = WaitingNote();
    m_keys.fill(Held(0));
    // Without an engine, the flag remains set until endLostNotes() is called with one.
    m_hasLostNoteEnd = true;
    if (engine)
        endLostNotes(*engine);
}

void LiveStrip::remember(const MidiRegion& event)
{
    // Must come before the new controller value is stored below, as isPedalDown() still has to
    // tell the former position. A repeated press thus keeps the time of the first.
    if (event.isController(midi::Sustain) && !isPedalDown())
        m_pedalDownAt = millisecondsNow();
    // Counts note-ons for a key that is already down. It needs the former entry in m_keys, so it
    // precedes the update. A release of any key starts all counts again.
    if (event.isNoteOff())
        m_repeats.fill(0);
    else if (event.isNoteOn() && m_keys[event.data1 & 0x7F] != 0)
        m_repeats[event.data1 & 0x7F].add(1);
    if (event.isNoteOn() || event.isNoteOff())
        m_keys[event.data1 & 0x7F] = event.isNoteOn() ? heldBy(event, event.data2) : Held(0);
    switch (event.kind()) {
    case midi::ControlChange:
        if (event.data1 >= midi::AllNotesOff)
            m_keys.fill(Held(0));
        // Mode messages and steps aren't kept, as sending them again in resume() would repeat
        // their effect.
        if (!midi::isModeMessage(event.data1) && !midi::isStep(event.data1)) {
            m_controllerMoves.add(1);
            // Controller 7 on channel index 1 is at 1 * 128 + 7 = 135. The number of the move is
            // in the upper bits, so comparing two entries tells which moved last, and the value is
            // in the lowest seven.
            m_controllers[size_t(midi::channelIndexOf(event.status)) * 128 + event.data1] =
                m_controllerMoves << 8 | controllerMoved | event.data2;
        }
        if (event.data1 == midi::ResetAllControllers)
            forgetControllers();
        break;
    case midi::PitchBend: m_pitchBend = uint32_t(event.status << 16 | event.data1 << 8 | event.data2); break;
    case midi::ChannelPressure: m_pressure = heldBy(event, event.data1); break;
    case midi::ProgramChange: m_waitingProgram = heldBy(event, event.data1); break;
    default: break;
    }
}

Long LiveStrip::send(const MidiRegion& event, CDriver& engine)
{
    const Stream stream = m_stream;
    // Other streams take no MIDI, which counts as success.
    if (stream.kind != kInstStream)
        return 0;
    const Long result = engine.MidiEvent(stream.kind, stream.index, &event, 0);
    // A refused note-on waits for the next resume() instead of being lost.
    if (result == kParamErr && event.isNoteOn())
        keepNote(event);
    // The engine would let this note sound on, so endLostNotes() has to stop it later.
    if (result == kQueueFullErr && event.isNoteOff())
        m_hasLostNoteEnd = true;
    if (result == 0 && event.kind() == midi::ProgramChange)
        m_waitingProgram = Held(0);
    return result;
}

std::vector<CEv> LiveStrip::controllers() const
{
    std::vector<std::pair<uint32_t, size_t>> moved;
    for (size_t place = 0; place < m_controllers.size(); ++place) {
        if (const uint32_t last = m_controllers[place])
            moved.emplace_back(last, place);
    }
    // Sorts from the oldest to the latest move, because some controllers depend on others sent
    // before them, such as a data entry on its parameter number.
    std::ranges::sort(moved);
    std::vector<CEv> events;
    for (const auto& [last, place] : moved)
        events.push_back(
            eventFromMessage(midi::statusOf(midi::ControlChange, int(place / 128)), uint8_t(place % 128), last & 0x7F));
    return events;
}

// ---- Notes before their strip is awake

// On the channel on which it has moved last.
bool LiveStrip::isPedalDown(uint8_t pedal) const
{
    // The greatest entry is the latest move, whatever its value. If the pedal never moved, this
    // stays 0 and it counts as up.
    uint32_t last = 0;
    for (size_t place = pedal; place < m_controllers.size(); place += 128)
        last = std::max(last, m_controllers[place].get());
    return (last & 0x7F) >= midi::middleValue;
}

bool LiveStrip::isHolding() const
{
    return isPedalDown() || isPedalDown(midi::Sostenuto)
        || (!isPlayedByTrigger() && std::ranges::any_of(m_keys, [](const auto& key) { return key != 0; }));
}

void LiveStrip::keepNote(const MidiRegion& event)
{
    // Length 0 means that the key is still down. A new note replaces one that waits on the same
    // key.
    m_waitingNotes[event.data1 & 0x7F] = WaitingNote {heldBy(event, event.data2), 0, millisecondsNow()};
}

// Returns false if the note was already sent to the engine, which then needs the note-off.
bool LiveStrip::endKeptNote(size_t key)
{
    auto& place = m_waitingNotes[key];
    WaitingNote note = place;
    while (note.message && note.length == 0) {
        // A note pressed at 1000 and released at 1120 gets length 120. It is at least 1, since 0
        // would mean that it is still held, and the upper limit is what the field can store.
        const uint32_t length = std::clamp<uint32_t>(millisecondsNow() - note.pressedAt, 1, UINT16_MAX);
        // On failure, `note` receives the current entry and the loop checks it again. It ends once
        // the note has been taken or already has a length.
        if (place.compare_exchange_weak(note, {note.message, uint16_t(length), note.pressedAt}))
            return true;
    }
    return false;
}

bool LiveStrip::isOutOfTime(const WaitingNote& note) const
{
    // The pedal holds the note if it went down no later than the release: for a release at 1120
    // and a pedal at 1100, the difference is 20. The signed difference also works when the clock
    // wraps.
    const bool isHeldByPedal = isPedalDown() && int32_t(note.pressedAt + note.length - m_pedalDownAt) >= 0;
    return note.length > 0 && !isHeldByPedal && millisecondsNow() - note.pressedAt > kLatestNote;
}

void LiveStrip::playKeptNote(size_t key, CDriver& engine)
{
    WaitingNote note = m_waitingNotes[key];
    // A late note is only dropped if the entry is still the one that was checked, so that a new
    // note on this key isn't lost.
    if (!note.message || (isOutOfTime(note) && m_waitingNotes[key].compare_exchange_strong(note, {})))
        return;
    auto start = message(note.message >> 8, int(key), note.message & 0x7F);
    start.isLate = true;
    send(start, engine);
    // The key may have been released just before the engine received the note.
    const WaitingNote last = m_waitingNotes[key].exchange({});
    // The key is still down. Its entry is empty now, so endKeptNote() will return false for the
    // release and play() sends it on.
    if (last.message && last.length == 0)
        return;
    const auto channel = midi::channelIndexOf(uint8_t(note.message >> 8));
    auto end = message(midi::statusOf(midi::NoteOff, channel), int(key), 0);
    // With the sustain pedal, the note may have been held for long.
    const int64_t length = std::min<uint32_t>(last.length, kLatestNote);
    if (length > 0) {
        // Converts milliseconds to samples: 120 ms at 48000 Hz puts the end 5760 samples after the
        // current position.
        end.time = eventTime(int64_t(engine.DrvGetInfo(kDrvPosition)) + length * engine.GetSampleRate() / 1000);
        end.isLate = true;
    }
    send(end, engine);
}

void LiveStrip::sendMissedRelease(size_t key, CDriver& engine)
{
    if (m_missedReleases[key] == 0)
        return;
    // The exchange lets only one thread send the release.
    if (const Held release = m_missedReleases[key].exchange(0))
        send(message(release >> 8, int(key), release & 0x7F), engine);
}

bool LiveStrip::resume(CDriver& engine)
{
    if (m_stream.load().kind != kInstStream)
        return true;
    // Tests whether the stream accepts events yet. If not, all that was stored stays as it is, and
    // the call has to be repeated.
    if (send(message(kPlayed, 0, 0), engine) == kParamErr)
        return false;

    // Controllers, program, bend and pressure go before the notes, so that these start with the
    // right sound.
    send(message(midi::ControlChange, midi::Expression, m_expression), engine);
    for (const auto& event : controllers())
        send(message(event.status, event.data1, event.value7()), engine);
    if (const Held held = m_waitingProgram)  // after the controllers that select the bank
        send(message(held >> 8, held & 0x7F, 0), engine);
    if (const uint32_t bend = m_pitchBend)
        send(message(int(bend >> 16), int(bend >> 8 & 0x7F), int(bend & 0x7F)), engine);
    if (const Held held = m_pressure)
        send(message(held >> 8, held & 0x7F, 0), engine);

    for (size_t key = 0; key < m_waitingNotes.size(); ++key) {
        sendMissedRelease(key, engine);
        playKeptNote(key, engine);
    }
    return true;
}

void LiveStrip::keepHeldNotes()
{
    if (isPlayedByTrigger())
        return;
    for (size_t key = 0; key < m_keys.size(); ++key) {
        // Keys that are down become waiting notes of length 0, pressed now, so isOutOfTime()
        // doesn't drop them and resume() starts them again.
        if (const Held held = m_keys[key])
            keepNote(message(held >> 8, int(key), held & 0x7F));
    }
}

void LiveStrip::endLostNotes(CDriver& engine)
{
    // Which release was lost isn't recorded, so all voices are stopped. If the queue is full
    // again, the flag is set once more for the next call.
    const auto kill = message(midi::EngineCommand, midi::killVoices, 127);
    if (m_hasLostNoteEnd.exchange(false) && send(kill, engine) == kQueueFullErr)
        m_hasLostNoteEnd = true;
}

}  // namespace pelion
