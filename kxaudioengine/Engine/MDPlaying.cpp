// Functions that the host calls during playback: events for instruments, and meters.
#include <algorithm>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/MD.h"

namespace {

// How long an event keeps the instrument active.
enum EventMode { kLeavesAsleep = 3, kKeeps = 4, kKeepsForNow = 5 };

// Just after an instrument was woken, it only accepts events that are played live. Returns false if the event is
// dropped.
bool passesTailStart(MDStream& stream, const MidiRegion& event)
{
    if (stream.tailStart == 0)
        return true;
    const bool isTransport = event.kind() == midi::Continue || event.kind() == midi::Stop;
    const bool ends = event.isNoteOn() || event.isNoteOff() || isTransport;
    // The first note or transport event clears tailStart, so the events after it all pass.
    // Expression passes too but leaves the restriction in force, and other events are dropped
    // until then.
    if (ends)
        stream.tailStart = 0;
    return ends || event.isController(midi::Expression);
}

}  // namespace

// ---- Events --------------------------------------------------------------------------------------------------------

Long MD::MidiEvent(short kind, short index, const MidiRegion* event, int mode)
{
    MDStream* stream = event ? GetStream(kind, index) : nullptr;
    if (!stream || !stream->isPlanned || !stream->liveEvents)
        return kParamErr;
    // A dropped event is reported as success, and returns before it can change the queues, the
    // change count or `kept`.
    if (!passesTailStart(*stream, *event))
        return 0;

    const auto& state = m_parts.state;
    const bool isLive = event->time == kAtOnce;
    Position due = MidiEventQueue::kNow;
    if (!isLive) {
        due = unwrapped(event->time, state.levelPos[0]);
        // Past the time stretch, frames are counted at the output rate. With a sample rate of
        // 48000 and a current rate of 24000, position 1000 becomes 2000. The lower bound of 1
        // prevents a division by zero.
        if (stream->isPastTimeStretch)
            due = due * state.sampleRate / std::max(state.currentRate.get(), 1);
        due += state.outputLatency - stream->lowLatencyOffset;
    }
    const Long result = (isLive ? stream->liveEvents : stream->timedEvents)->push(*event, due);
    stream->isWaiting = false;
    m_parts.state.countChange();

    // Live events with kKeeps raise `kept` to at least 1, even from -1. Otherwise only a stream
    // with 0 changes, to -1: live events need kKeepsForNow for this, timed ones need a negative
    // runState and a mode other than kLeavesAsleep.
    const Long kept = stream->kept;
    Long wanted = kept;
    if (isLive && mode == kKeeps)
        wanted = std::max(kept, 1);
    else if (kept == 0 && (isLive ? mode == kKeepsForNow : state.runState < 0 && mode != kLeavesAsleep))
        wanted = -1;
    // Only a real change sets midiWoke, so a run of notes to an instrument already kept doesn't
    // request a new routing each time. GetActMeters picks the flag up.
    if (wanted != kept) {
        stream->kept = wanted;
        if (isLive)
            m_parts.state.midiWoke = true;
    }
    return result;
}

// ---- Meters --------------------------------------------------------------------------------------------------------

namespace {

using Peaks = std::array<float, kNumChannelSlots>;

// Returns the peaks since the last reading that are due at `position`.
Peaks takePeaks(MeterRing& ring, Position position)
{
    Peaks peaks {};
    const uint32_t end = ring.write.load(std::memory_order_acquire);
    uint32_t next = ring.read.load(std::memory_order_relaxed);
    // The loop stops at the first entry that is not yet due, so entries must lie in the ring in
    // order of position. Later ones stay for the next reading, and equal indices mean an empty
    // ring.
    for (; next != end && ring.entries[next].endPos <= position; next = (next + 1) % uint32_t(ring.entries.size())) {
        for (size_t slot = 0; slot < peaks.size(); ++slot)
            peaks[slot] = std::max(peaks[slot], ring.entries[next].peak[slot]);
    }
    // The entries are given back only after their peaks have been copied, so the release store
    // must stay behind the loop.
    ring.read.store(next, std::memory_order_release);
    return peaks;
}

Peaks behindFader(const PlannedStream& planned, Peaks peaks, float masterGain)
{
    const auto& volume = planned.stream->mainOutput().volume;
    const float left = volume.gainLeft;
    const float right = volume.gainRight;
    if (planned.kind == kOutputStream) {
        // An output stream is scaled by its left gain alone, and by the master gain only if its
        // hostValue is 0.
        peaks[0] *= left * (planned.stream->hostValue == 0 ? masterGain : 1.0F);
        peaks[1] = peaks[0];
    } else if (planned.stream->playing.lastFormat > kBusStereo) {
        for (float& peak : peaks)
            peak *= std::max(left, right);
    } else if (planned.channelFormat < kBusStereo) {
        peaks[0] *= std::max(left, right);
    } else {
        // A mono signal has been copied to slot 1 by the caller. A peak of 0.8 with gains of 1.0
        // and 0.5 thus shows 0.8 and 0.4.
        peaks[0] *= left;
        peaks[1] *= right;
    }
    return peaks;
}

}  // namespace

Long MD::GetActMeters(Long preFader)
{
    // The flag is cleared before the request, so an event that sets it again meanwhile is handled
    // at the next call.
    if (m_parts.state.midiWoke) {
        m_parts.state.midiWoke = false;
        CompileRouting(Compile::Later);
    }
    if (m_parts.state.runState == 0)
        return 0;
    CompileRouting(Compile::Now);
    m_routing.WatchMPLoad();

    const Position position = playedPosition();
    const MDStream* master = GetStream(kMasterStream, 0);
    const float masterGain = master ? master->sends.front().volume.gainLeft.get() : 1.0F;
    for (const auto& planned : m_parts.plan.get().streams) {
        MDStream& stream = *planned.stream;
        // Reading empties the ring up to `position`, so this may happen only once for each stream
        // and call. GetMeter therefore reads the stored meterOut and can be called repeatedly.
        Peaks peaks = takePeaks(stream.meters, position);
        if (stream.playing.lastFormat < kBusStereo)
            peaks[1] = peaks[0];
        const bool isBehindFader = planned.kind == kOutputStream || (planned.kind != kInputStream && !preFader);
        stream.meterOut = isBehindFader ? behindFader(planned, peaks, masterGain) : peaks;
    }
    return 0;
}

Long MD::GetMeter(short kind, short index, short channel)
{
    if (m_parts.state.runState == 0 || channel < 0 || channel >= kNumChannelSlots)
        return 0;
    const MDStream* stream = GetStream(kind, index);
    if (stream && kind == kMasterStream) {
        // For the master, `channel` selects one of the surround output streams, whose level is
        // then read from slot 0.
        const PlannedStream* output = m_parts.plan.get().surroundOutputs[size_t(channel)];
        stream = output ? output->stream : nullptr;
        channel = 0;
    }
    if (!stream)
        return 0;
    // 0 dB is INT32_MAX. Higher levels continue as unsigned numbers.
    const double value = std::min(double(stream->meterOut[size_t(channel)]) * 2147483648.0, 4294967295.0);
    // A peak of 0.5 gives 1073741824, and 1.5 gives the bits of 3221225472. Exactly 1.0 would give
    // 2147483648, one more than INT32_MAX, and is therefore replaced.
    return value == 2147483648.0 ? INT32_MAX : Long(uint32_t(value));
}
