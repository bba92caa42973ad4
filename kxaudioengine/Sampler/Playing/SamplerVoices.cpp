/*
 * Turns key presses and releases into running voices, and keeps both the fixed pool m_voices and
 * m_active, the list of those in use with the newest first. A key press goes through startZones,
 * which picks zones with choose, then through startUnison and startVoice, which take a free voice
 * and set up its routing, stream and envelopes; limit then cuts others if there are too many. A
 * cut voice only gets a short fade and stays in the list until update removes it. Instrument,
 * controls and modulation come from the shared SamplerState, so the modulation inputs for key and
 * velocity have to be set before a voice is set up, as the envelopes read them.
 */
#include "kxaudioengine/Sampler/Playing/SamplerVoices.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "kxaudioengine/Sampler/Controls/SamplerCurves.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"

namespace {

// limitedMove keeps this distance from the end: in a range of 1000 frames a move of 990 becomes
// 936, and in a range of 50 frames the start does not move at all.
constexpr Long kFewestFrames = 64;               // minimum number of frames to play, wherever a sample starts
constexpr Long kMostVoicesOfKey = 8;             // per group
// This is -3 dB.
constexpr float kSingleOutputGain = 0.7079458F;  // gain of a single output that is mixed into the main pair

bool isWithin(Long value, Long low, Long high) { return value >= low && value <= high; }

// Returns the output for a channel of a surround sample. An invalid output stands for a channel without a speaker, such
// as in samples without speaker information.
int speakerOf(const ZoneMatrix::Zone& zone, int channel)
{
    // Each channel has four bits in zone.speakers, the first channel in the lowest ones. With
    // 0x3210, channel 2 gives (0x3210 >> 8) & 15 = 2.
    constexpr int kMostSpeakers = 8;
    return zone.speakers != 0 && channel < kMostSpeakers ? int(zone.speakers >> 4 * channel & 15) : int(kChannelNone);
}

// Limits how far the start can move into the sample, so that enough frames are left.
Long limitedMove(Long move, Long length) { return std::max(std::min(move, length - kFewestFrames), 0); }

}  // namespace

// Creates one filter per bank, which the voices of that bank share, one lane each. A voice's index
// in m_voices is its place for good: place / kNumLanes is the bank and place % kNumLanes the lane.
SamplerVoices::SamplerVoices(SamplerState& state) : m_state(state)
{
    m_filters.reserve(kNumBanks);
    for (int i = 0; i < kNumBanks; ++i)
        m_filters.emplace_back(state.sampleRate);
    for (int i = 0; i < kNumVoices; ++i)
        m_voices[size_t(i)].place = i;
}

// ---- the list of voices

void SamplerVoices::clear()
{
    // Removing from the end means that no entries have to be moved.
    while (m_numActive > 0)
        remove(m_numActive - 1);
    m_heldKeys = 0;
}

// Takes the voice at this index of m_active out of the list and makes it free for takeFreeVoice.
// Later entries move up by one, so the order by age is kept. Loops that call this run from the
// back, so that the indices they have yet to visit stay valid.
void SamplerVoices::remove(size_t place)
{
    auto& voice = *m_active[place];
    voice.isActive = false;
    voice.stream.reader.reset();
    std::copy(m_active.begin() + place + 1, m_active.begin() + m_numActive, m_active.begin() + place);
    --m_numActive;
    // There may be no instrument, as takeMatrix also removes voices when there is nothing to play.
    // The count belongs to the instrument that is current now, which need not be the one under
    // which the voice started, so it must not drop below zero.
    if (m_state.instrument) {
        if (auto& count = m_state.instrument->playing.voicesOfKey[size_t(voice.key)]; count > 0)
            --count;
    }
}

// Prefers voices in banks that are already active, as each active bank costs CPU time.
CSamplerVoice* SamplerVoices::takeFreeVoice()
{
    CSamplerVoice* best = nullptr;
    int mostNeighbours = -1;
    // Takes the bank with the most active voices that still has a free lane; the first one wins a
    // tie. With 8, 3 and 5 active voices in three banks of eight lanes, the third is chosen, as
    // the first is full.
    for (int bank = 0; bank < kNumBanks; ++bank) {
        const auto voices = std::span(m_voices).subspan(size_t(bank * kNumLanes), kNumLanes);
        const int neighbours = int(std::ranges::count_if(voices, &CSamplerVoice::isActive));
        if (neighbours == kNumLanes || neighbours <= mostNeighbours)
            continue;
        mostNeighbours = neighbours;
        best = &*std::ranges::find_if_not(voices, &CSamplerVoice::isActive);
    }
    return best;
}

// Looks up the continuation of each voice by its key, its zone reference and its audio, and
// removes the voices that have none. Without a matrix, that is all of them.
void SamplerVoices::takeMatrix()
{
    for (size_t place = m_numActive; place-- > 0;) {
        auto& voice = *m_active[place];
        const auto* entry = m_state.matrix
            ? m_state.matrix->continuationOf(voice.key, voice.zoneReference, voice.stream.audio)
            : nullptr;
        if (entry)
            voice.entry = *entry;
        else
            remove(place);
    }
}

void SamplerVoices::update(int64_t time, Long frames)
{
    // Returning to a held note comes first, since it needs the released newest voice to be in the
    // list still. Voices that it cuts here are removed in a later call, once their fade is over.
    const bool isMono = m_state.isMono();
    if (isMono)
        returnToHeldNote(time, frames);
    for (size_t place = m_numActive; place-- > 0;) {
        auto& voice = *m_active[place];
        // In mono modes a finished voice stays while its key is down, because its list entry is
        // the only record that returnToHeldNote can go back to.
        voice.stayHeld();
        if (voice.isOver() && !(isMono && voice.isKeyDown(time)))
            remove(place);
    }
}

// ---- notes

void SamplerVoices::startZones(Note note, bool isNoteOn)
{
    // The offset cannot turn a note into velocity 0 or exceed the MIDI range: velocity 120 with
    // offset 20 gives 127.
    const auto& values = m_state.values;
    if (const Long offset = values[kControlVelocityOffset]; offset != 0)
        note.velocity = std::clamp(note.velocity + offset, 1, 127);
    // Both inputs must be set before the sums below, which may depend on the key and velocity of
    // this note.
    m_state.modulation.set(ModulationMatrix::kInputKeyOfNote, note.key);
    m_state.modulation.set(ModulationMatrix::kInputVelocityOfNote, note.velocity);
    // Modulation sums carry seven fractional bits: a sum of 12800 selects as 100. One random
    // detune is drawn per note, so all zones of the note share it.
    const auto select = Long(m_state.modulation.sum(kDestSampleSelect) >> 7);
    const Long detune = (values[kControlRandomDetune] * m_state.random.next()) >> 15;

    // The list for a key ends with an entry without a zone. The matrix must not be null here.
    for (const auto* entry = m_state.matrix->entries(int(note.key)); entry->zone; ++entry) {
        const auto choice = choose(*entry->zone, note, select, isNoteOn);
        if (!choice.isChosen)
            continue;
        m_state.instrument->playing.lastKey = note.key;
        m_state.instrument->playing.lastVelocity = select;
        startUnison(*entry, { .note = note, .needsXFade = choice.needsXFade }, detune);
    }
    // Set only after all zones have started, since startUnison glides from m_lastKey, which must
    // still be the previous key. Releasing a key does not change it.
    if (isNoteOn)
        m_lastKey = note.key;
}

// Decides whether a zone plays for this note. The tests are joined with "and", so one that fails
// settles it; needsXFade can only change from false to true.
SamplerVoices::Choice SamplerVoices::choose(const ZoneMatrix::Zone& zone, const Note& note, Long select,
                                            bool isNoteOn) const
{
    Choice choice { true, !m_state.modulation.isSampleSelectedAtNoteOn() };
    const auto* group = zone.group ? &zone.group->data : nullptr;
    // Widens the range by the crossfade width on both sides. With a range of 40 to 80 and a width
    // of 10, a value of 85 is chosen but needs a crossfade, 60 is chosen without one, and 95 is
    // not chosen.
    const auto test = [&](Long low, Long high) {
        const Long width = m_state.values[kControlVelocityXFade];
        choice.isChosen = choice.isChosen && isWithin(select, low - width, high + width);
        choice.needsXFade = choice.needsXFade || !isWithin(select, low, high);
    };
    if (m_state.modulation.isSampleSelectedAtNoteOn()) {
        if (zone.data.flags & kZoneVelocityOn)
            test(zone.data.velocityLow, zone.data.velocityHigh);
        if (group)
            test(group->velocityLow, group->velocityHigh);
    }
    // Zones without a group have no trigger setting, so they play only when a key is pressed.
    if (!group) {
        choice.isChosen = choice.isChosen && isNoteOn;
        return choice;
    }

    // Conditions whose bit is not set in selectMask do not restrict the group.
    const auto isAsked = [&](SelectBy condition) { return bool(zone.group->selectMask & 1U << condition); };
    // Groups with the key release trigger fit only releases, all others only presses, and
    // kTriggerNever fits neither.
    const bool fitsTrigger = group->trigger != kTriggerNever && (group->trigger == kTriggerKeyRelease) != isNoteOn;
    // The mask keeps the index within the 128 controllers.
    const auto controller = m_state.controllers[size_t(group->selectController & 127)];
    choice.isChosen = choice.isChosen && fitsTrigger && zone.group->isChainActive
        && (!isAsked(kSelectByChannel) || note.channel == group->selectChannel)
        && (!isAsked(kSelectByValue) || m_state.keySwitch == group->selectValue)
        && (!isAsked(kSelectByController)
            || isWithin(controller, group->selectControllerLow, group->selectControllerHigh))
        && (!isAsked(kSelectByRange)
            || isWithin(m_state.bendValue >> 6, group->selectRangeLow, group->selectRangeHigh));
    // The bend value was compared after a shift by 6, which maps -8192 to 8191 onto -128 to 127,
    // the scale of the group's range.
    return choice;
}

// Starts all voices that one zone needs for a note: one or more for unison, and for each of these
// one per channel pair in surround. Each started voice is followed at once by its glide and by the
// check of the voice limits.
void SamplerVoices::startUnison(const ZoneMatrix::Entry& entry, const Start& start, Long detune)
{
    const auto& spread = m_state.controls.unisonSpread;
    auto one = start;
    // For legato, the source is the newest voice of another key that is still down. Voices of the
    // same key are left out, or the second unison voice would continue the first one of its own
    // note.
    const auto startOne = [&](Long cents, float pan) {
        one.detune = cents;
        one.pan = pan;
        one.legatoSource = nullptr;
        if (m_state.isLegato()) {
            const auto held = std::ranges::find_if(active(), [&](const CSamplerVoice* voice) {
                return voice->key != start.note.key && voice->isKeyDown(start.note.time);
            });
            one.legatoSource = held != active().end() ? *held : nullptr;
        }
        // In surround, each pair of channels gets its own voice.
        const int numChannels = m_state.isSurround ? entry.zone->audio->channels() : 1;
        // startVoice puts each voice at the front of the list, so the first numPairs entries are
        // the pairs of this note. limit passes that number on, so that a later pair does not steal
        // an earlier one.
        size_t numPairs = 0;
        for (one.firstChannel = 0; one.firstChannel < numChannels; one.firstChannel += 2) {
            // Pairs without an available speaker are skipped, except for the first, which route
            // can send to the front speakers instead.
            if (one.firstChannel > 0 && speakerOf(*entry.zone, one.firstChannel) >= m_state.numOutputs)
                continue;
            if (auto* voice = startVoice(entry, one)) {
                // In legato mode a note only glides if another key is held; in the other modes it
                // glides from the last key pressed.
                if (!m_state.isLegato() || one.legatoSource)
                    setGlide(*voice, one.legatoSource ? one.legatoSource->key : m_lastKey);
                limit(*voice, ++numPairs);
            }
        }
    };
    if (!m_state.values[kControlUnison])
        return startOne(detune, spread[0]);
    // In polyphonic mode, unison is two voices, detuned by the same amount up and down.
    if (!m_state.isMono()) {
        startOne(detune, spread[0]);
        return startOne(-detune, spread[1]);
    }
    // In mono modes, the spread value scales the detuning and is also the pan. A detune of 10
    // cents with a spread of -0.5 gives -5 cents. The number of voices cannot exceed the size of
    // the spread table.
    for (Long i = 0; i < std::min<Long>(m_state.values[kControlVoices], Long(spread.size())); ++i)
        startOne(Long(float(detune) * spread[size_t(i)]), spread[size_t(i)]);
}

// Returns null if all voices are in use. Does not steal voices.
CSamplerVoice* SamplerVoices::startVoice(const ZoneMatrix::Entry& entry, const Start& start)
{
    auto* voice = takeFreeVoice();
    if (!voice)
        return nullptr;
    // The assignment resets all fields, including the place, which has to be restored because it
    // determines the voice's bank and filter lane.
    const int place = voice->place;
    *voice = {};
    voice->place = place;
    voice->isActive = true;
    voice->entry = entry;
    StartVoice(*voice, start);
    // There is room for one more entry, since the list and the pool have the same size and a free
    // voice was found. The voice joins the list only after its setup, so searches of active()
    // during the setup do not find it.
    std::copy_backward(m_active.begin(), m_active.begin() + m_numActive, m_active.begin() + m_numActive + 1);
    m_active.front() = voice;
    ++m_numActive;
    ++m_state.instrument->playing.voicesOfKey[size_t(voice->key)];
    return voice;
}

// Records the release time for the voices of this key and channel and, unless hold is on, starts
// their release. With hold on, only offTime changes, which holdChanged later uses to find the keys
// that went up meanwhile.
void SamplerVoices::endNote(const Note& note)
{
    // Chains advance when the last held key goes up, so all notes of a chord play the same group.
    // The count is kept from going below zero in case a release comes without a press.
    if (--m_heldKeys < 1) {
        m_heldKeys = 0;
        if (m_state.matrix->numChainGroups > 0)
            advanceChains();
    }
    // Pressing a key again restarts its one-shot zones; in mono modes the newest ones only count as released.
    const CSamplerVoice* newestOneShot = nullptr;
    for (auto* voice : active()) {
        // Another channel may still hold the same key.
        if (voice->key != note.key || voice->channel != note.channel)
            continue;
        if (voice->isOneShot()) {
            if (!m_state.isMono())
                continue;
            if (!newestOneShot)
                newestOneShot = voice;
            // The list starts with the newest voice, so the first one-shot found sets the start
            // time. Those that started with it keep playing; older one-shots fall through and are
            // released like other voices.
            if (voice->startTime == newestOneShot->startTime) {
                voice->offTime = std::min(voice->offTime, note.time);
                continue;
            }
        }
        // Only an earlier time replaces the stored one, so a second release of the key does not
        // move it back.
        voice->offTime = std::min(voice->offTime, note.time);
        if (m_state.holdState == 0)
            voice->release(Long(note.time - voice->startTime));
    }
}

// Advances the round robin of all chains to the next group.
void SamplerVoices::advanceChains() const
{
    const auto& groups = m_state.matrix->groups();
    for (const auto& group : groups)
        group.chainMark = false;
    // The turn passes from an active group to its `previous` one. The mark stops the turn from
    // moving on twice in one pass: if A is active and A.previous is C, which comes later in the
    // list, C becomes active and would otherwise hand the turn on when the loop reaches it.
    for (const auto& group : groups) {
        const bool hasTurn = (group.selectMask & 1U << kSelectByChain) && group.isChainActive && !group.chainMark;
        if (!hasTurn || !group.previous)
            continue;
        group.isChainActive = !group.isChainActive;
        group.previous->isChainActive = !group.previous->isChainActive;
        group.previous->chainMark = true;
    }
}

// Switching hold on moves the release of sounding voices out to kHeldLength; switching it off
// gives them a release time again. One-shots ignore keys and therefore hold as well.
void SamplerVoices::holdChanged(int64_t time)
{
    for (auto* voice : active()) {
        if (voice->isOneShot())
            continue;
        if (m_state.holdState != 0) {
            // A voice that is already in its release keeps fading, as hold does not bring notes
            // back.
            if (voice->amplitude.position() > voice->amplitude.releaseStart())
                continue;
            voice->release(kHeldLength);
            voice->endTime = kHeldLength;
            continue;
        }
        // The key went up while hold was on, so the release begins now rather than at that past
        // time. Positions count from the start of the voice: started at 1000 and let go of at
        // 5000, it is released at 4000.
        if (voice->offTime < time)
            voice->release(Long(time - voice->startTime));
        // The release returns to the note's own off time. For a key that is still down that is
        // kHeldLength again, as StartVoice sets offTime that far after the start.
        if (voice->endTime >= kHeldLength)
            voice->release(Long(voice->offTime - voice->startTime));
    }
}

// ---- setting a voice up

void SamplerVoices::StartVoice(CSamplerVoice& voice, const Start& start)
{
    // The order matters: route sets routeGain for the gain below, and the envelope setup at the
    // end needs the stream and endTime, and may clear lastGains, which must have been set by then.
    const auto& values = m_state.values;
    const auto* group = voice.group() ? &voice.group()->data : nullptr;
    voice.zoneReference = voice.entry.zone->reference;
    voice.key = start.note.key;
    voice.velocity = start.note.velocity;
    voice.channel = start.note.channel;
    voice.startTime = start.note.time;
    // offTime tells when the key goes up, endTime when the sound may stop. They differ for
    // one-shots and while hold is on: the key has a known length, but the voice stays open-ended.
    voice.offTime = start.note.time + (start.length > 0 ? start.length : kHeldLength);
    const bool isOpenEnded = start.length == 0 || voice.isOneShot() || m_state.holdState != 0;
    voice.endTime = isOpenEnded ? kHeldLength : start.length;
    voice.tuneCents = start.detune;
    voice.lastSampleSelect = start.needsXFade ? CSamplerVoice::kSelectAnew : start.note.velocity;
    voice.cutoffOffset = group ? Long(group->cutoff) * 10 : 0;
    voice.resonanceOffset = group ? float(group->resonance) * 0.01F : 0;
    voice.dry = values[kControlFilter] ? 0 : 1;
    voice.stream.firstChannel = start.firstChannel;
    route(voice);
    setUpStream(voice);

    const float gain = m_state.controls.keyGain[size_t(voice.key)] * m_state.relativeVolumeGain * m_state.expressionGain
        * m_state.controls.velocityGain[size_t(m_state.modulation.level())] * voice.routeGain;
    voice.pan = start.pan;
    voice.lastGains = voice.gainsFor(gain, 0);

    // The lane may have served another voice before, so its mode is set and its state reset.
    auto& filter = filterOf(voice);
    filter.SetFilterMode(voice.place % kNumLanes, eFilterMode(values[kControlFilterType]), values[kControlFilterFat]);
    filter.Reset(voice.place % kNumLanes);

    // Release sounds come first in this choice, so they do not continue a legato source.
    if (group && group->trigger == kTriggerKeyRelease)
        setUpReleaseEnvelopes(voice);
    else if (start.legatoSource && start.legatoSource->stream.isAtEnd())
        setUpEnvelopes(voice, nullptr);  // nothing is left to continue
    else
        setUpEnvelopes(voice, start.legatoSource);
}

// Chooses the outputs for the left and right channel of the voice. Surround samples with more than
// two channels follow their speaker layout; everything else uses the output of the zone, else that
// of its group, else the first pair.
void SamplerVoices::route(CSamplerVoice& voice) const
{
    const int first = voice.stream.firstChannel;
    const int numChannels = voice.entry.zone->audio->channels();
    const int left = speakerOf(*voice.entry.zone, first);
    // Not all layouts begin with the front speakers. Samples without speaker information play on the front speakers.
    if (m_state.isSurround && numChannels > 2 && left < m_state.numOutputs) {
        // A channel without a partner, such as the last of five, or one whose partner has no
        // speaker goes to a single speaker on both sides.
        const int right = speakerOf(*voice.entry.zone, first + 1);
        voice.outLeft = left;
        voice.outRight = right < m_state.numOutputs && first + 1 < numChannels ? right : left;
        return;
    }
    const auto& zone = voice.entry.zone->data;
    const int output = zone.flags & kZoneOwnOutput ? zone.output : voice.group() ? voice.group()->data.output : 0;
    // Output numbers below kNumStereoOutputs are pairs: 2 stands for channels 4 and 5. Higher
    // numbers are single channels that follow all pairs, so the first of them, kNumStereoOutputs,
    // maps to channel 2 * kNumStereoOutputs.
    const bool isSingle = output >= kNumStereoOutputs;
    voice.outLeft = isSingle ? output + kNumStereoOutputs : 2 * output;
    voice.outRight = isSingle ? voice.outLeft : voice.outLeft + 1;
    if (voice.outRight < m_state.numOutputs && !m_state.isSurround)
        return;
    // The wanted output does not exist, or the outputs are speakers of one signal, so the voice
    // goes to the main pair, or to the only channel there is.
    voice.outLeft = 0;
    voice.outRight = m_state.numOutputs < 2 ? 0 : 1;
    if (isSingle && m_state.numOutputs >= 2)
        voice.routeGain = kSingleOutputGain;
}

// Sets the part of the sample to play, its direction, and its loop or end fade. Must come before
// moveStart, which moves the start relative to these values.
void SamplerVoices::setUpStream(CSamplerVoice& voice) const
{
    const auto& zone = voice.entry.zone->data;
    auto& stream = voice.stream;
    stream.audio = voice.entry.zone->audio.get();
    stream.isStereo = stream.audio->channels() > stream.firstChannel + 1;
    if (stream.audio->source())
        stream.reader = ReadAheadHold(ReadAheadPool::take(stream.audio->source()));
    stream.isReverse = zone.flags & kZoneReverse;
    if (stream.isReverse) {
        // Reverse playback runs from the last frame down: a zone from 100 to 500 starts at 499 and
        // ends at 99. Neither value goes below zero.
        stream.start = std::max(zone.sampleEnd - 1, 0);
        stream.end = std::max(zone.sampleStart - 1, 0);
    } else {
        constexpr Long kFramesAfter = 2;  // for interpolation over three frames
        stream.start = zone.sampleStart;
        stream.end = zone.sampleEnd + kFramesAfter;
    }

    // A loop needs a positive length. One-shots and reversed zones ignore it and can have an end
    // fade instead.
    const bool hasLoop = (zone.loopFlags & kLoopOn) && zone.loopEnd > zone.loopStart;
    if (hasLoop && !voice.isOneShot() && !stream.isReverse) {
        // The crossfade can be no longer than the loop, nor than the sound before it. The loop
        // then moves forward in the sample's timeline by that length towards the beginning: with a
        // loop from 1000 to 5000 and 1500 frames wanted, the crossfade gets 1000 frames and the
        // loop runs from 0 to 4000, so that the fade ends at the zone's loop end.
        const Long wanted = std::min(m_state.framesOf(zone.loopCrossfade), zone.loopEnd - zone.loopStart);
        stream.crossfadeLength = std::min(wanted, zone.loopStart);
        stream.crossfade = Fade(stream.crossfadeLength, zone.loopFlags & kLoopEqualPower ? -14 : 0);
        stream.loopStart = zone.loopStart - stream.crossfadeLength;
        stream.loopEnd = zone.loopEnd - stream.crossfadeLength;
    } else if (zone.endFade > 0) {
        stream.endFadeLength = std::min(zone.endFade, zone.sampleEnd - zone.sampleStart);
        stream.endFade = Fade(stream.endFadeLength, 199, Fade::Out);
    }
    stream.begin(stream.start);
}

// Voices that are started by releasing a key decay on their own.
void SamplerVoices::setUpReleaseEnvelopes(CSamplerVoice& voice)
{
    const auto& group = voice.group()->data;
    Long position = 0;
    // With kGroupReleaseDecay the decay starts at its beginning. Otherwise it starts as many
    // frames in as the key's newest voice has played: after one second of a two-second decay, half
    // of it is left. Without such a voice it starts at the beginning too.
    if (!(group.flags & kGroupReleaseDecay)) {
        // Start at about the level that the key's own sound has reached, estimated from how long it has played.
        voice.lastGains = {};
        const auto sustained = std::ranges::find_if(active(), [&](const CSamplerVoice* other) {
            return other->key == voice.key && other->group() && other->group()->data.trigger != kTriggerKeyRelease;
        });
        if (sustained != active().end())
            position = (*sustained)->stream.played();
    }
    // The voice ends when the key is released again.
    const Long release = m_state.killFadeLength;
    voice.filter.SetParam(
        {.sustain = m_state.controls.env1.sustain, .release = release, .releaseStart = voice.endTime});
    voice.amplitude.SetParam({.decay = std::max(m_state.framesOf(group.releaseDecayTime), m_state.killFadeLength),
                                 .sustain = 0,
                                 .release = release,
                                 .releaseStart = voice.endTime,
                                 .isExponential = true},
        position);
    voice.lastRelease1 = 0;
    voice.lastRelease2 = 0;
}

// Combines the player's envelope settings with those of the group and the modulation. Times of
// envelope 1 are in frames, while those of envelope 2 and of the group are in milliseconds, hence
// the two ways of scaling below.
void SamplerVoices::setUpEnvelopes(CSamplerVoice& voice, const CSamplerVoice* legatoSource)
{
    static constexpr SamplerGroup kNoGroup;
    const auto& group = voice.group() ? voice.group()->data : kNoGroup;
    const auto& modulation = m_state.modulation;
    const auto& env1 = m_state.controls.env1;
    const auto& env2 = m_state.controls.env2;
    const auto sum = [&](eModDest destination) { return Long(modulation.sum(destination) >> 7); };

    // Turns octaves into a factor that is linear between powers of two below 1: -1 gives 0.5, -1.5
    // gives 0.25 * (1 - 1.5 + 2) = 0.375. Positive values are linear throughout: 0.5 gives 1.5 and
    // 1 gives 2.
    if (modulation.has(kDestTime)) {
        const double time = double(modulation.sum(kDestTime)) / 1200;
        const double octaves = time < 0 ? std::max(std::ceil(-time), 1.0) : 0;
        voice.timeScale = float(std::exp2(-octaves) * (1 + time + octaves));
    }
    voice.lfoDelayMod = sum(kDestLFO1Delay);
    const double scale = voice.timeScale;

    Long attack = env2.attack + group.attack2 + sum(kDestEnv2Attack);
    // The source may run with another time scale, so its position is converted: 4000 frames at
    // scale 2 correspond to 2000 at scale 1.
    const Long legatoPosition = legatoSource
        ? Long(scale * legatoSource->amplitude.position() / legatoSource->timeScale)
        : 0;
    // Must come before the envelopes are set, as it can change the attack.
    const bool isContinued = moveStart(voice, legatoSource, legatoPosition, attack);

    // Offsets can make a sum negative, which counts as no time at all.
    const auto scaled = [&](double frames) { return Long(scale * std::max(frames, 0.0)); };
    const auto scaledTime = [&](Long milliseconds) { return scaled(milliseconds * m_state.sampleRate * 0.001); };
    const auto offset = [&](Long milliseconds) { return double(m_state.framesOf(milliseconds)); };
    const Long attackCurve = m_state.values[kControlAttackCurve];

    voice.lastRelease1 = sum(kDestEnv1Release);
    // The filter envelope must be set before the amplitude envelope, because endTime is still the
    // start of the release here and is moved below.
    voice.filter.SetParam({ .attack = scaled(env1.attack + sum(kDestEnv1Attack) + offset(group.attack1)),
                            .hold = scaled(offset(group.hold1)),
                            .decay = scaled(env1.decay + sum(kDestEnv1Decay) + offset(group.decay1)),
                            .sustain = std::clamp(env1.sustain + group.sustain1 * 0.01, 0.0, 1.0),
                            .release = scaled(env1.release + voice.lastRelease1 + offset(group.release1)),
                            .releaseStart = voice.endTime,
                            .attackCurve = attackCurve },
                          legatoSource ? Long(scale * legatoSource->filter.position() / legatoSource->timeScale) : 0);

    voice.lastRelease2 = sum(kDestEnv2Release);
    const Long sustain = std::clamp(env2.sustain + group.sustain2, 0, 100);
    // A drop to a lower sustain level takes at least the length of the kill fade, so that it is no
    // sudden jump. At 100 there is no drop.
    const Long shortestDecay = sustain <= 99 ? m_state.killFadeLength : 0;
    const Long decay = scaledTime(env2.decay + group.decay2 + sum(kDestEnv2Decay));
    const Long release = scaledTime(env2.release + group.release2 + voice.lastRelease2);
    // Until now endTime was where the release starts; adding the result of SetParam moves it to
    // the end of the voice. The amplitude only resumes at the source's position if the stream was
    // moved as well.
    voice.endTime += voice.amplitude.SetParam({ .attack = scaledTime(attack),
                                                .hold = scaledTime(group.hold2),
                                                .decay = std::max(decay, shortestDecay),
                                                .sustain = sustain * 0.01,
                                                .release = std::max(release, m_state.killFadeLength),
                                                .releaseStart = voice.endTime,
                                                .attackCurve = env2.attack + group.attack2 > 0 ? attackCurve : 0,
                                                .isExponential = true },
                                              isContinued ? legatoPosition : 0);
}

// Sets the start position in the sample: that of the previous voice for legato, which then plays without an attack, or
// as modulated. Can lengthen `attack`, to avoid a click when starting within the sound.
bool SamplerVoices::moveStart(CSamplerVoice& voice, const CSamplerVoice* legatoSource, Long legatoPosition,
                              Long& attack)
{
    auto& stream = voice.stream;
    if (stream.isReverse)
        return false;
    // The move is in proportion to the lengths: a source that has played 3000 of 12000 frames
    // makes a range of 8000 start at 2000. The product is computed in 64 bits, as it can exceed
    // 32. If the source has not advanced yet, the voice starts like one without legato.
    if (legatoSource) {
        const auto& source = legatoSource->stream;
        const Long range = stream.end - stream.start;
        const Long sourceRange = std::abs(source.end - source.start);
        const Long move = sourceRange > 0 ? Long(int64_t(source.played()) * range / sourceRange) : 0;
        if (move > 0 || legatoPosition > 0) {
            stream.begin(stream.start + limitedMove(move, range));
            voice.lastGains = {};
            return true;
        }
    }
    const double part = m_state.modulation.has(kDestSampleStart) ? m_state.modulation.startSum() : 0;
    if (part <= 0)
        return false;
    // Only the part before the loop counts, so that modulation does not move the start into the
    // loop.
    Long length = std::min(stream.loopStart, stream.end) - stream.start;
    // For samples on disk, start within the part in memory, so that the rest can be loaded meanwhile.
    const Long last = stream.hasLoop() ? stream.loopEnd + stream.crossfadeLength : stream.end;
    Long inMemory = INT32_MAX;
    // If the sound does not fit in the part in memory, the start stays within the first half of
    // that part, which leaves the other half to play while loading.
    if (stream.audio->source() && stream.audio->inPart(stream.start, inMemory) && last - stream.start > inMemory)
        length = std::min(length, inMemory / 2);
    Long move = limitedMove(Long(part * length), length);
    constexpr Long kSoftAttack = 2;  // in milliseconds
    // The start moves back to make up for the longer attack. If nothing is left of the move, the
    // voice starts at the beginning and keeps its attack as it was.
    if (move > 0 && attack < kSoftAttack) {
        move -= Long(voice.entry.rate * kSoftAttack * 0.001F);
        if (move >= 1)
            attack = kSoftAttack;
    }
    stream.begin(stream.start + std::max(move, 0));
    return false;
}

// Sets the pitch from which the voice glides to its own. With portamento that is the pitch of the
// origin key: from key 60 to 64, the ratio is that of -400 cents. Otherwise the interval is the
// same for all keys. Without a glide time, the voice is left as it is.
void SamplerVoices::setGlide(CSamplerVoice& voice, Long origin) const
{
    const auto& controls = m_state.controls;
    const Long frames = controls.glideFrames + Long(m_state.modulation.sum(kDestGlideTime) >> 7);
    if (frames < 1)
        return;
    const Long semitones = controls.isPortamento
        ? origin - voice.key
        : controls.pitcherBase + Long(m_state.modulation.sum(kDestPitcher) / 127);
    voice.glideFrames = frames;
    voice.glideRate = voice.entry.rate * pitchRatio(semitones * 100);
}

// ---- who gives way

// Steals voices for the newest ones, which play the channels of one sample and never replace each other.
void SamplerVoices::limit(const CSamplerVoice& newest, size_t numNewest)
{
    const int64_t time = newest.startTime;
    if (m_state.isMono()) {
        // Cut voices stay in the list as long as their key is down, so that returnToHeldNote can
        // find them.
        for (auto* voice : active()) {
            const bool isPartner = voice->key == newest.key && voice->startTime == time;
            // A release sound does not end notes whose key is still held.
            const bool soundsOn = newest.isReleaseSound() && voice->isKeyDown(time);
            if (voice != &newest && !isPartner && !soundsOn)
                cut(*voice, time);
        }
        return;
    }
    const Long totalLimit = m_state.values[kControlVoices];
    const auto* group = newest.group();
    const Long groupLimit = group && group->data.voices > 0 ? group->data.voices : totalLimit;
    Long total = 0;
    Long ofGroup = 0;
    Long ofKey = 0;
    // Zones without a group count together as one group. For the limit per key, only the voice of
    // the first channel pair counts, so a surround note is counted once.
    for (const auto* voice : active()) {
        if (!voice->isSounding())
            continue;
        ++total;
        ofGroup += voice->group() == group;
        ofKey += voice->group() == group && voice->key == newest.key && voice->stream.firstChannel == 0;
    }
    if (total > totalLimit || ofGroup > groupLimit || ofKey > kMostVoicesOfKey)
        KillVoice(numNewest, group, { .time = time, .key = newest.key }, groupLimit, totalLimit);
}

// Cuts one of the voices from `first` on, together with those that started with it, and returns their number. Priority:
// voices of the same key, then released ones, then others; within each, voices of the group first.
int SamplerVoices::KillVoice(size_t first, const ZoneMatrix::Group* group, const Note& note, Long groupLimit,
                             Long totalLimit)
{
    struct Candidates {
        const CSamplerVoice* ofKey = nullptr;
        const CSamplerVoice* letGo = nullptr;
        const CSamplerVoice* oldest = nullptr;
    };
    Candidates own;
    Candidates others;
    // Skips the newest voices, which are at the front of the list.
    const auto older = active().subspan(std::min(first, m_numActive));
    for (const auto* voice : older) {
        if (!voice->isSounding())
            continue;
        auto& candidates = voice->group() == group ? own : others;
        // The loop runs from new to old, so the last assignment leaves the oldest voice. Among the
        // released voices, the one let go of first is taken instead.
        if (voice->key == note.key)
            candidates.ofKey = voice;
        if (voice->offTime <= note.time && (!candidates.letGo || voice->offTime < candidates.letGo->offTime))
            candidates.letGo = voice;
        candidates.oldest = voice;
    }
    // If the group has a tighter limit than the total, its own voices give way and other groups
    // are left alone.
    if (own.oldest && groupLimit < totalLimit)
        others = {};
    const CSamplerVoice* const order[]
        = { own.ofKey, others.ofKey, own.letGo, others.letGo, own.oldest, others.oldest };
    const auto* found = std::ranges::find_if(order, [](const auto* voice) { return voice != nullptr; });
    if (found == std::end(order))
        return 0;
    // Key, velocity and start time identify a note, so its unison voices, channel pairs and layers
    // are cut together rather than leaving parts of it.
    const auto noteOf = [](const CSamplerVoice& voice) {
        return std::tuple(voice.key, voice.velocity, voice.startTime);
    };
    const auto victim = noteOf(**found);
    int numCut = 0;
    for (auto* voice : older) {
        if (!voice->isSounding() || noteOf(*voice) != victim)
            continue;
        cut(*voice, note.time);
        ++numCut;
    }
    return numCut;
}

// Starts the short fade. offTime stays as it is, so the voice still counts as held if its key is
// down.
void SamplerVoices::cut(CSamplerVoice& voice, int64_t time) const
{
    voice.endTime = voice.amplitude.endNow(m_state.killFadeLength);
    voice.filter.SetEnd(Long(time - voice.startTime));
}

void SamplerVoices::kill(Long count, const Note& note)
{
    if (count >= kAll)
        m_heldKeys = 0;
    const Long limit = m_state.values[kControlVoices];
    // KillVoice cuts whole notes, so more than `count` voices can go: a count of 1 cuts both
    // voices of a unison note. For kAll the loop runs until no sounding voice is found, which
    // relies on cut voices no longer counting as sounding.
    for (Long killed = 0; killed < count || count >= kAll;) {
        const int cutNow = KillVoice(0, nullptr, note, limit, limit);
        if (cutNow == 0)
            return;
        killed += cutNow;
    }
}

// Moves all voices to their end without a fade; update then removes them. offTime is set as well,
// since in mono modes update keeps finished voices whose key is down.
void SamplerVoices::endAll(int64_t time)
{
    m_heldKeys = 0;
    for (auto* voice : active()) {
        voice->framesRendered = voice->endTime;
        voice->offTime = time;
    }
}

// In mono modes, the list of voices is a stack of held keys: when the newest key is released, the previous one sounds
// again.
void SamplerVoices::returnToHeldNote(int64_t time, Long frames)
{
    // Release sounds are not part of the stack, so the newest voice that is none decides.
    const auto found = std::ranges::find_if_not(active(), [](const auto* voice) { return voice->isReleaseSound(); });
    if (found == active().end())
        return;
    auto* newest = *found;
    const int64_t end = newest->offTime;
    // Acts only in the segment in which the newest key goes up. Before that it is still held, and
    // afterwards the return has already been handled.
    if (end < time || end >= time + frames)
        return;
    // The voices are collected first, because startVoice shifts the list while they are restarted.
    // Only those of the newest key that is still down are taken, which can be several with unison
    // or layers.
    std::array<CSamplerVoice*, kNumVoices> held;
    size_t numHeld = 0;
    for (auto* voice : active()) {
        if (voice->isKeyDown(end) && (numHeld == 0 || voice->key == held[0]->key))
            held[numHeld++] = voice;
    }
    if (numHeld == 0)
        return;
    for (auto* voice : std::span(held).first(numHeld)) {
        // The release of the held key may already be known. If it is due at 12000 and the return
        // happens at 10000, the new voice gets a length of 2000; otherwise it stays open until the
        // key is released.
        const bool isReleasedNow = voice->offTime < voice->startTime + kHeldLength;
        Start start {.note = {.time = end, .key = voice->key, .velocity = voice->velocity, .channel = voice->channel},
            .length = isReleasedNow ? Long(voice->offTime - end) : 0,
            .pan = voice->pan,
            .legatoSource = m_state.isLegato() ? newest : nullptr,
            .firstChannel = voice->stream.firstChannel};
        m_state.modulation.set(ModulationMatrix::kInputKeyOfNote, voice->key);
        m_state.modulation.set(ModulationMatrix::kInputVelocityOfNote, voice->velocity);
        // Starts the voice directly, without limit, so the voices it replaces are cut here. The
        // glide begins at the key just released.
        if (auto* again = startVoice(voice->entry, start)) {
            setGlide(*again, newest->key);
            m_lastKey = voice->key;
            m_state.instrument->playing.lastKey = voice->key;
            m_state.instrument->playing.lastVelocity = voice->velocity;
        }
        // The new voice now stands for the key. If the old one still counted as held, a later
        // return would start it again.
        voice->offTime = end;
        cut(*voice, end);
    }
    // Also cuts the voices that started together with the released one.
    for (auto* voice : active()) {
        if (voice->startTime == newest->startTime && voice->key == newest->key)
            cut(*voice, end);
    }
}
