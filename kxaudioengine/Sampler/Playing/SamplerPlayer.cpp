/*
 * Turns queued MIDI events into voices and renders them in short segments. addEvent() fills a ring
 * buffer; process() cuts a block into segments and, for each, takes changed controls, measures the
 * side chain, handles due events, updates the voices, moves the pitch bend and renders. The order
 * matters, because later steps use the controls and modulation inputs set by earlier ones. m_state
 * is shared by the player, the voices and the renderer, and its instrument pointers are set only
 * while process() runs.
 */
#include "kxaudioengine/Sampler/Playing/SamplerPlayer.h"

#include <algorithm>
#include <cmath>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/MDSamplerPrefs.h"

namespace {

constexpr uint8_t kFirstVelocity = 64;  // initial velocity of keys that were not played yet

constexpr Long kBendGlide = 25;  // in milliseconds

// Returns the length of a segment, in which controls and events are constant.
Long stretchLength(double sampleRate, Long largestBlock)
{
    const Long most = sampleRate < 65536 ? 128 : sampleRate < 131072 ? 256 : 512;
    // Halving divides the largest block into equal segments where possible: at 48000 Hz, 1024
    // becomes 128, and 480 becomes 120.
    Long length = largestBlock;
    while (length > most)
        length /= 2;
    return std::max(length, 1);
}

}  // namespace

// The segment length is calculated twice because m_renderer is initialized before m_stretchLength,
// which has no value yet. The event buffer gets its full size here, so adding events allocates
// nothing.
SamplerPlayer::SamplerPlayer(const SamplerValues& values, double sampleRate, Long largestBlock, int numOutputs,
                             bool isSurround)
    : m_state(values, sampleRate, std::min(numOutputs, SamplerOutputs::kMost), isSurround), m_voices(m_state),
      m_renderer(m_state, m_voices, stretchLength(sampleRate, largestBlock)),
      m_stretchLength(stretchLength(sampleRate, largestBlock)), m_events(kMostEvents)
{
    m_noteVelocities.fill(kFirstVelocity);
}

// ---- events

void SamplerPlayer::addEvent(const MidiRegion& event)
{
    const bool endsNotes
        = event.isNoteOff() || event.kind() == midi::EngineCommand || event.isController(midi::AllNotesOff);
    // The last 512 of 2048 places are kept for events that end notes, as a lost one could leave a
    // note sounding. Others are refused once 1536 are queued.
    if (m_numEvents >= kMostEvents - (endsNotes ? 0 : kRoomForNoteEnds))
        return;
    // INT64_MIN makes the event due in the next segment; handleDueEvents() then raises it to the
    // segment's start.
    const Position time = event.time == kAtOnce ? INT64_MIN : unwrapped(event.time, m_time);
    m_events[(m_firstEvent + m_numEvents++) % kMostEvents] = {
        time, event.status, uint8_t(event.data1 & 127), uint8_t(event.data2 & 127)};
}

void SamplerPlayer::reset()
{
    resetControllers();
    m_renderer.reset();
    m_state.holdState = 0;
    m_voices.clear();
}

void SamplerPlayer::beginInstrument(float expressionGain)
{
    // With -1, startNote() falls back to the first key-switched group until a switch key is
    // pressed.
    m_state.keySwitch = -1;
    m_state.expressionGain = expressionGain;
}

void SamplerPlayer::resetControllers()
{
    m_state.controllers = {};
    m_state.bendValue = 0;
    m_state.bendCents = 0;
    m_bend = {};
    m_sideChainLevel = 0;
    m_state.modulation.reset();
    // Comes last, or the reset above would erase the preset value. The expression gain is left as
    // it is.
    applyPresetController();
}

void SamplerPlayer::applyPresetController()
{
    m_presetController = m_state.values.presetController;
    if (const auto [number, value] = m_presetController; number != 0) {
        m_state.controllers[number] = value;
        m_state.modulation.setController(number, value);
    }
}

void SamplerPlayer::handleDueEvents(int64_t time, Long frames)
{
    while (m_numEvents > 0 && m_events[m_firstEvent].time < time + frames) {
        auto event = m_events[m_firstEvent];
        m_firstEvent = (m_firstEvent + 1) % kMostEvents;
        --m_numEvents;
        // Overdue events count from the segment's start; later ones keep their exact time, which
        // is passed on to the voices.
        event.time = std::max(event.time, time);
        if (!takeInstrumentTrigger(event))
            handle(event);
        // Checked after each event, so that a following note already meets the new hold state.
        updateHold(event.time);
    }
}

bool SamplerPlayer::takeInstrumentTrigger(const Event& event)
{
    auto* preferences = CMDPelionInterface::GetMDSamplerPrefs();
    const uint8_t kind = midi::kindOf(event.status);
    // Value 0 is a key or button being released and must not step again; program changes have no
    // second data byte.
    if (!preferences || kind == midi::NoteOff || (event.data2 == 0 && kind != midi::ProgramChange))
        return false;
    const auto is = [&](MDSamplerPrefs::Trigger trigger) {
        return trigger.status != 0 && midi::kindOf(trigger.status) == kind && trigger.data1 == event.data1;
    };
    if (is(preferences->GetPrevInstrumentTrigger()))
        instrumentStep = -1;
    else if (is(preferences->GetNextInstrumentTrigger()))
        instrumentStep = 1;
    else
        return false;
    return true;
}

void SamplerPlayer::handle(const Event& event)
{
    switch (midi::kindOf(event.status)) {
    // Joins two 7-bit halves: data1 0 and data2 64 give 0, and the range is -8192 to 8191.
    case midi::PitchBend: return setBend(event.data2 * 128 + event.data1 - 8192);
    case midi::ControlChange: return changeController(event);
    case midi::ChannelPressure: return m_state.modulation.set(ModulationMatrix::kInputPressure, event.data1);
    case midi::KeyPressure: return m_state.modulation.set(ModulationMatrix::kInputPressure, event.data2);
    case midi::EngineCommand:
        if (event.data1 == midi::killVoices)
            m_voices.kill(event.data2, { .time = event.time });
        return;
    case midi::NoteOff:
    case midi::NoteOn:
        if (m_state.matrix)
            handleNote(event);
        return;
    default: return;
    }
}

void SamplerPlayer::setBend(Long value)
{
    if (value == m_state.bendValue)
        return;
    m_state.bendValue = value;
    const auto& values = m_state.values;
    const bool isLinked = value >= 0 || values[kControlBendDown] == -1;
    const Long range = values[isLinked ? kControlBendUp : kControlBendDown];
    // In cents: a range of 2 with value 4096 gives 100. The glide starts at the current bend, so a
    // new value during a glide causes no jump.
    m_bend.target = range * value * 100 / 8192;
    m_bend.framesLeft = m_state.framesOf(kBendGlide);
    m_bend.step = (m_bend.target - m_bend.current) / m_bend.framesLeft;
    m_state.modulation.set(ModulationMatrix::kInputBend, value >> 6);
    // The shifted value can be -128, whose magnitude would exceed 127.
    m_state.modulation.set(ModulationMatrix::kInputBendSize, std::min(std::abs(value >> 6), 127));
}

void SamplerPlayer::moveBend(Long frames)
{
    if (m_state.bendCents == m_bend.target)
        return;
    m_bend.framesLeft -= frames;
    // Lands exactly on the target, which the sum of the steps may miss by rounding.
    m_bend.current = m_bend.framesLeft > 0 ? m_bend.current + frames * m_bend.step : m_bend.target;
    m_state.bendCents = Long(m_bend.current);
}

void SamplerPlayer::changeController(const Event& event)
{
    m_state.controllers[event.data1] = event.data2;
    if (event.data1 == midi::ResetAllControllers)
        return resetControllers();
    if (event.data1 == midi::AllNotesOff)
        return m_voices.endAll(event.time);
    // Squared, so 64 gives about 0.25 and 127 gives 1.
    if (event.data1 == midi::Expression)
        m_state.expressionGain = float(event.data2 * event.data2) / (127 * 127);
    m_state.modulation.setController(event.data1, event.data2);
}

void SamplerPlayer::handleNote(const Event& event)
{
    SamplerVoices::Note note { .time = event.time,
                               .key = event.data1 + m_transpose,
                               .velocity = event.data2,
                               .channel = midi::channelIndexOf(event.status) };
    // Transposition can leave the key range, which is also the size of m_noteVelocities.
    if (note.key < 0 || note.key > 127)
        return;
    auto& pressedWith = m_noteVelocities[size_t(note.key)];
    if (midi::kindOf(event.status) == midi::NoteOn && note.velocity > 0) {
        pressedWith = uint8_t(note.velocity);
        return startNote(note);
    }
    auto* preferences = CMDPelionInterface::GetMDSamplerPrefs();
    // A note-on with velocity 0 is a note-off without a release velocity, so the velocity of the
    // key press is used.
    if (midi::kindOf(event.status) == midi::NoteOn || (preferences && preferences->UseNoteOnVelocityForRelease()))
        note.velocity = pressedWith;
    m_state.modulation.set(ModulationMatrix::kInputRelease, note.velocity);
    m_voices.endNote(note);
    if (m_state.matrix->numKeyReleaseEntries > 0)
        m_voices.startZones(note, false);
}

// Keys for tuning and key switches make no sound.
void SamplerPlayer::startNote(const SamplerVoices::Note& note)
{
    m_voices.countHeldKey();
    const Long remote = m_state.values[kControlCoarseTuneRemote];
    // Keys up to 11 semitones around the remote key retune the sampler: with remote key 60, key 62
    // gives 200 cents.
    if (remote != -1 && std::abs(note.key - remote) <= 11) {
        m_state.remoteTuneCents = (note.key - remote) * 100;
        return;
    }
    if (m_state.matrix->numValueGroups > 0) {
        for (const auto& group : m_state.matrix->groups()) {
            if (!(group.selectMask & 1U << kSelectByValue))
                continue;
            if (group.data.selectValue == note.key) {
                m_state.keySwitch = note.key;
                return;
            }
            // The first such group is the default, but the search goes on, since a later group may
            // have this key as its switch.
            if (m_state.keySwitch == -1)
                m_state.keySwitch = group.data.selectValue;
        }
    }
    m_voices.startZones(note, true);
}

void SamplerPlayer::updateHold(int64_t time)
{
    const auto hold = Long(m_state.modulation.sum(kDestHold) >> 7);
    const bool isLetGo = hold == 0 && m_state.holdState != 0;
    // Hold can't begin in mono mode but can end there, so it doesn't get stuck after a change of
    // mode.
    const bool isEngaged = hold != 0 && m_state.holdState == 0 && !m_state.isMono();
    if (!isLetGo && !isEngaged)
        return;
    m_state.holdState = hold;
    m_voices.holdChanged(time);
}

void SamplerPlayer::hearSideChain(const float* samples, Long frames)
{
    constexpr Long kFall = 2;
    const auto level = Long(std::sqrt(std::min(peakOf(samples, frames), 1.0F)) * 127);
    // Rises at once but falls by 2 per segment, so 127 takes 64 segments to reach 0. A peak of
    // 0.25 gives 63.
    m_sideChainLevel = level < m_sideChainLevel ? std::max(m_sideChainLevel - kFall, 0) : level;
    m_state.modulation.set(ModulationMatrix::kInputSideChain, m_sideChainLevel);
}

// ---- playing

void SamplerPlayer::takeControls()
{
    // Read before the values, so that a count raised during the copying is noticed in the next
    // segment.
    const auto changes = m_state.values.numChanges();
    if (changes == m_changesTaken)
        return;
    m_changesTaken = changes;
    if (const Long remoteKey = m_state.values[kControlCoarseTuneRemote]; remoteKey != m_remoteKey) {
        m_remoteKey = remoteKey;
        m_state.remoteTuneCents = 0;
    }
    m_state.modulation.take(m_state.values, m_state.sampleRate);
    if (m_presetController != m_state.values.presetController.load())
        applyPresetController();
    m_state.controls.take(m_state.values, m_state.modulation, m_state.sampleRate);
}

void SamplerPlayer::takeInstrument(const CSamplerInst* instrument)
{
    m_state.instrument = instrument;
    m_state.matrix = instrument ? instrument->matrix() : nullptr;
    const Long number = m_state.matrix ? m_state.matrix->number : 0;
    if (number == m_matrixTaken)
        return;
    m_matrixTaken = number;
    m_voices.takeMatrix();
}

uint64_t SamplerPlayer::process(const Block& block, const CSamplerInst* instrument)
{
    m_time = unwrapped(block.position, m_time);
    takeInstrument(instrument);
    const Long transpose = m_state.values[kControlTranspose];
    const auto isHeld = [&](const CSamplerVoice* voice) { return voice->isKeyDown(m_time); };
    // A new transposition waits until no key is down. Otherwise a note-off would be moved to
    // another key than its note-on, and the note would not end.
    if (transpose != m_transpose && std::ranges::none_of(m_voices.active(), isHeld))
        m_transpose = transpose;
    if (block.tuning) {
        for (auto* voice : m_voices.active())
            voice->tuneCents = Long(block.tuning[voice->key]);
    }

    uint64_t soundMask = 0;
    for (Long done = 0; done < block.frames;) {
        const Long frames = std::min(block.frames - done, m_stretchLength);
        const Position time = m_time + done;
        takeControls();
        if (block.sideChain && m_state.modulation.hasInput(ModulationMatrix::kInputSideChain))
            hearSideChain(block.sideChain + done, frames);
        handleDueEvents(time, frames);
        if (!m_state.matrix)
            m_voices.clear();
        m_voices.update(time, frames);
        moveBend(frames);
        numVoicesRendered = m_renderer.render({ time, frames, done }, block.outputs, soundMask);
        done += frames;
    }
    // The matrix need not outlive the call, so no pointer to it is kept.
    m_state.instrument = nullptr;
    m_state.matrix = nullptr;
    return soundMask;
}
