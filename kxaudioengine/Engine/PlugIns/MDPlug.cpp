/*
 * Gives plug-in nodes their default behaviour and handles their bypass, their scheduled control
 * changes and the removal of old sound. SwitchBypass and forgetSound only mark a state and let the
 * node fade out; settle, on the host thread, later resets it once the fade is over. If the node
 * can still ring after a reset, m_forgetting becomes RunsOut, and runOutTail plays silence through
 * it in short steps until the tail has faded or has taken too long. Until m_forgetting is back at
 * No, the node stays bypassed whatever its flags say.
 */
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"

#include <algorithm>
#include <cstdio>

#include "kxaudioengine/Engine/Handoff/Claim.h"
#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDNodeInterface.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/Playing/MDDelayLine.h"
#include "kxaudioengine/Engine/Routing/PlanChange.h"
#include "platform/base/Bytes.h"
#include "platform/base/Clock.h"

using bytes::fourCC;

namespace {

// A tail has ended after this much silence, as echoes come after gaps. In seconds of the plug-in's time, which runs
// faster than real time.
constexpr int64_t kSilenceAfterTail = 4;
// After this time a tail that need not be silent is given up, and one that must be silent gets a
// second reset.
constexpr int64_t kLongestTail = 20;
// What still sounds after this time is taken for a node that sounds by itself.
constexpr int64_t kLongestForgottenTail = 120;  // after forgetSound()
// A plug-in that is switched on again waits no longer for the end of its tail. In microseconds.
constexpr uint64_t kLongestWait = 500'000;
// After forgetSound() it waits until its tail is soft, for less and less time: a heavy amplifier that hums would be
// missed for seconds, and others run out their tails beside it.
constexpr uint64_t kLongestWaitForHum = 2'000'000;
// As a sample peak, 1e-5 is 100 dB below 1.0; kHum is about 50 dB below it.
constexpr float kInaudible = 1e-5F;
constexpr float kHum = 3e-3F;  // of a simulated amplifier without an input

}  // namespace

MDPlug::MDPlug() : typeCode(fourCC("Plug")), makerCode(fourCC("Base")) {}
MDPlug::~MDPlug() = default;

Long MDPlug::Prime() { return 0; }
void MDPlug::TouchMemory() {}
Long MDPlug::Load(Long, Long, Long) { return 0; }
Long MDPlug::UnLoad() { return 0; }
void MDPlug::SetTempo(float) {}
Long MDPlug::GetRegionGate() { return 0; }
void MDPlug::MidiEvent(const MidiRegion*, bool) {}
Long MDPlug::Idle() { return 0; }
MDStream* const* MDPlug::GetUsedIOStreams() { return nullptr; }
// The freeze has a bit of its own, so ending it leaves a bypass by control 0 in force, and the
// other way round.
void MDPlug::SetFreezeBypass() { flags |= kPlugFreezeBypassed; }
void MDPlug::DelFreezeBypass() { endBypass(kPlugFreezeBypassed); }
void MDPlug::WillProcessBlock() {}
void MDPlug::BusPlacementChanged() {}
void MDPlug::SetLatencyPosition(Long position) { latencyPosition = position; }
Long MDPlug::HostQueryA() { return -1; }
Long MDPlug::HostQueryB() { return 0; }
void* MDPlug::GetNodeDataSource() { return nullptr; }
void MDPlug::SetNodeDataSource(Long, void*) {}
void MDPlug::SetNodeProcessing(bool) {}
void MDPlug::HostHookA(Long) {}
void MDPlug::HostHookB(Long) {}
float MDPlug::HostQueryFloat(Long) { return 1.0F; }
void MDPlug::SetNodeChannel(Long, Long) {}

void MDPlug::SetIO(Long inputs, Long outputs, Long configuration)
{
    // The side chain counts as stereo unless the configuration below names a format for it.
    inputBusFormat[1] = kBusStereo;
    if (configuration < 0) {
        numInputBuses = inputs > 0 ? 1 : 0;
        numOutputBuses = 1;
        inputBusFormat[0] = inputs < 2 ? kBusMono : kBusStereo;
        outputBusFormat[0] = outputs < 2 ? kBusMono : kBusStereo;
        ioConfiguration = 0;
        inputChannels = inputs;
        outputChannels = outputs;
        return;
    }

    numInputBuses = std::clamp(GetNumBuses(configuration, 1), 0, Long(inputBusFormat.size()));
    for (Long bus = 0; bus < numInputBuses; ++bus)
        inputBusFormat[size_t(bus)] = TAudioBusFormat(GetBusFormat(configuration, 1, bus));
    inputChannels = channelCount(inputBusFormat[0]);

    numOutputBuses = std::clamp(GetNumBuses(configuration, 0), 0, Long(outputBusFormat.size()));
    uint64_t stereoChannels = 0;
    int channels = 0;
    // Runs at least once, so that the main output gets a format even if the configuration has no
    // output bus.
    for (Long bus = 0; bus < std::max(numOutputBuses, 1); ++bus) {
        const auto format = TAudioBusFormat(GetBusFormat(configuration, 0, bus));
        outputBusFormat[size_t(bus)] = format;
        // Buses of stereo, mono and stereo occupy channels 0-1, 2 and 3-4, which gives the mask
        // 0b11011. A shift by 64 or more would be undefined.
        if (format == kBusStereo && channels < 63)
            stereoChannels |= uint64_t(3) << channels;
        channels += channelCount(format);
    }
    stereoOutputMask = stereoChannels;
    ioConfiguration = configuration;
    outputChannels = channels;
}

Long MDPlug::PlugMenuName(short size, char* name) { return PlugName(size, name); }

Long MDPlug::PlugInfo(short selector)
{
    switch (selector) {
    case kInfoTypeCode: return Long(typeCode);
    case kInfoMakerCode: return Long(makerCode);
    case kInfoControlCount: return controlCount;
    case kInfoFlags: return flags;
    // Selectors of other hosts: Corvina asks for neither.
    case 547: return 1;
    case 554: return -1;
    default: return 0;
    }
}

std::string MDPlug::PlugInfoText(short selector)
{
    if (selector != kInfoCategory || makerCode != fourCC("TRVA"))
        return {};
    switch (typeCode) {
    case fourCC("DLY1"): return "Delay";
    case fourCC("GAIN"):
    case fourCC("_IO_"): return "Utility";
    case fourCC("MOD1"): return "Modulation";
    default: return {};
    }
}

Long MDPlug::GetControlValueString(short control, Long value, short size, char* text)
{
    if (control != 0)
        return CPlugIn::GetControlValueString(control, value, size, text);
    if (size > 0)
        std::snprintf(text, size_t(size), "%s", value ? "bypassed" : "enabled");
    return 0;
}

// Reports only the bypass by control 0, not one by a freeze, the low-latency mode or a hang.
Long MDPlug::GetControlValue(short control) { return control == 0 ? flags & kPlugBypassed : 0; }

Long MDPlug::SetControlValue(short control, Long value)
{
    if (control != 0)
        return -1;
    if (nodeTwin)
        nodeTwin->SetControlValue(0, value);

    MD* engine = GetMD();
    const Long before = flags;
    Long result = 0;
    if (value) {
        flags |= kPlugBypassed;
        endSilence();
    } else {
        // The order matters: fade out, reset, and only then clear the flag. Cleared earlier, the
        // flag would let real-time threads play the old sound again.
        if ((before & kPlugBypassed) && hasProcessed) {
            if (engine)
                waitForFade(engine->parts(), [this] { return wet.now() <= 0 || !stream->isHeard(); });
            result = resetAside(engine);
        }
        if (before & kPlugBypassed)
            endSilence();
        endBypass(kPlugBypassed);
    }
    if (!engine)
        return result;

    engine->parts().state.countChange();
    CMDNodeInterface::PerformanceChanged(engine->parts().nodeMaster, 0, this, value ? 2 : 4);
    // Setting the value that is already in force changes no flag and so leaves the routing alone.
    if (flags != before)
        bypassDidChange(*engine);
    return result;
}

// Bypassed nodes do not receive events. Returns the previous flags.
Long MDPlug::endBypass(Long flag)
{
    // The fetch_and changes one bit in a single step, so that flags set by another thread
    // meanwhile are not lost.
    const Long before = flags.fetch_and(~flag);
    if (before & flag)
        needsControllers = true;
    return before;
}

Long MDPlug::reset()
{
    // Must be read before hasProcessed is cleared. A node that is still forgetting may ring even
    // if it has not played since its last reset.
    const bool mayRing = (hasProcessed || isForgetting()) && ringsAfterPrime();
    hasProcessed = 0;
    isPrimed = 1;
    const Long result = Prime();
    if (mayRing) {
        m_tail = {.start = microsecondsNow(), .isSecond = m_forgetting == Forgetting::AskedAgain};
        wet.startAt(0);
    }
    // Comes last: runOutTail does not touch m_tail before it sees RunsOut here.
    m_forgetting = mayRing ? Forgetting::RunsOut : Forgetting::No;
    return result;
}

// Resets the node while real-time threads go on without it.
Long MDPlug::resetAside(MD* engine)
{
    // The order matters: new blocks bypass the node from here on, and the wait lets those that may
    // still be using it finish before Prime() runs.
    isHeld = true;
    if (engine)
        engine->parts().plan.waitForPlayers();
    const Long result = reset();
    isHeld = false;
    // Wakes the runner only after isHeld is cleared, as runOutTail refuses a held node.
    if (engine && isForgetting())
        engine->tails().wake();
    return result;
}

bool MDPlug::runOutTail(Long sampleRate)
{
    const Claim use(inUse);
    if (!use || isHeld || m_forgetting != Forgetting::RunsOut)
        return false;
    // A tenth of a second for each call: 4800 frames at 48 kHz. Four seconds of silence thus take
    // 40 quiet calls in a row, as one louder peak sets the count back to 0.
    const Long frames = sampleRate / 10;
    const auto peak = playSilence(frames);
    if (peak) {
        m_tail.played += frames;
        m_tail.silent = *peak <= kInaudible ? m_tail.silent + frames : 0;
        m_tail.soft = *peak <= kHum ? m_tail.soft + frames : 0;
    }
    const auto lasts = [=](int64_t time, int64_t seconds) { return time >= seconds * sampleRate; };
    const bool mustBeSilent = m_mustBeSilent;
    // Waiting only counts while no flag bypasses the node, as nobody misses its sound before that.
    const uint64_t waited = flags == 0 ? microsecondsNow() - m_tail.start : 0;
    const bool isAwaited = waited > kLongestWait;
    // The soft stretch that is needed shrinks with the wait: 20 seconds at first, 4 after half a
    // second of waiting, and 1 after two seconds.
    const int64_t softEnough = !isAwaited ? kLongestTail : waited <= kLongestWaitForHum ? kSilenceAfterTail : 1;
    const bool isSilent = lasts(m_tail.silent, kSilenceAfterTail);
    // What a reset leaves over, even a single sample, can echo for ever. A second one removes these echoes, too.
    if (mustBeSilent && !isSilent && !m_tail.isSecond && lasts(m_tail.played, kLongestTail)) {
        // Only asks for the reset: settle() carries it out on the host thread, and reset() then
        // marks the new tail as the second.
        m_forgetting = Forgetting::AskedAgain;
        return true;
    }
    const bool hasFaded = isSilent || (mustBeSilent && lasts(m_tail.soft, softEnough));
    const bool isLong =
        mustBeSilent ? lasts(m_tail.played, kLongestForgottenTail) : lasts(m_tail.played, kLongestTail) || isAwaited;
    if (!hasFaded && !isLong)
        return peak.has_value();
    if (hasFaded)
        m_mustBeSilent = false;
    m_forgetting = mustBeSilent && !hasFaded ? Forgetting::SoundsByItself : Forgetting::No;
    // If endSilence() ran before SoundsByItself was stored, it found nothing to end, and the node
    // would stay bypassed. Calling it again closes this gap.
    if (!m_mustBeSilent)
        endSilence();  // it was called meanwhile
    return true;
}

void MDPlug::bypassDidChange(MD& engine)
{
    // Latency matters here because the low-latency mode chooses nodes by it, so a bypass can
    // change that choice.
    const bool latencyCounts = CMDConfiguration::IsFeatureEnabled(kFeatureLowLatencyMode)
        && engine.parts().preferences.lowLatency && PlugInfo(kInfoLatency) > 0;
    if ((routingFlags & kBypassChangesLatency) || latencyCounts)
        engine.CompileRouting(Compile::Later);
}

void MDPlug::SwitchBypass(bool bypasses)
{
    const Long before = bypasses ? flags.fetch_or(kPlugBypassed) : endBypass(kPlugBypassed);
    if (((before & kPlugBypassed) != 0) == bypasses)
        return;
    endSilence();
    // Routing cannot be compiled on a real-time thread, so this leaves the work to settle().
    m_bypassWasSwitched = true;
    if (MD* engine = GetMD())
        engine->parts().state.countChange();
}

void MDPlug::forgetSound()
{
    auto before = Forgetting::No;
    if (!hasProcessed && !isForgetting())
        return;
    // Set even if a tail is already running out: runOutTail then applies the stricter limits to
    // it.
    m_mustBeSilent = true;
    // Only a node at rest moves to Asked. A reset or a tail that is under way keeps its state.
    if (hasProcessed && m_forgetting.compare_exchange_strong(before, Forgetting::Asked)) {
        if (MD* engine = GetMD())
            engine->parts().state.countChange();
    }
}

void MDPlug::endSilence()
{
    // Cleared before the exchange, so that runOutTail, which stores its state first and then reads
    // this, cannot miss it.
    m_mustBeSilent = false;
    auto before = Forgetting::SoundsByItself;
    (void)m_forgetting.compare_exchange_strong(before, Forgetting::No);
}

// Whether the node's stream sleeps. Its effects may then still hold a tail that was longer than the stream's.
bool MDPlug::isAsleep() const
{
    const Activity activity = stream->activity;
    return activity.state == kAsleep && activity.tail < 0;
}

void MDPlug::settle()
{
    MD* engine = GetMD();
    if (!engine)
        return;
    // The plain load spares the usual call a write. The mark is cleared before the work, so a
    // switch that comes meanwhile is handled by the next call.
    if (m_bypassWasSwitched.load() && m_bypassWasSwitched.exchange(false))
        bypassDidChange(*engine);
    if (m_forgetting == Forgetting::RunsOut)
        return engine->tails().wake();  // the plug-in was in use, or not yet in the plan
    if (m_forgetting == Forgetting::AskedAgain) {
        resetAside(engine);
        return;
    }
    if (!hasProcessed)
        return;
    const bool isOff = (flags & kPlugBypassed) || m_forgetting == Forgetting::Asked;
    // reset() clears hasProcessed, so a node that stays off is not reset again at each call.
    if ((isOff && (wet.now() <= 0 || !stream->isHeard())) || (ringsAfterPrime() && isAsleep()))
        resetAside(engine);
}

Long MDPlug::SetControlValueAuto(short control, Long value, Long time)
{
    MD* engine = GetMD();
    if (time < 0 || !engine)
        return -1;
    if (time < CMDPelionInterface::GetProcessLookAHead()
        && CMDPelionInterface::GetVirtualInstrumentPrimeDevice() != engine->parts().deviceNumber)
        return 0;
    if (engine->parts().state.synchronous)
        return -1;
    // Cells come from a supply made in advance, as allocating is not allowed on a real-time
    // thread. If it is used up, the change is refused.
    EventCell* cell = engine->parts().cells.take();
    if (!cell)
        return -1;
    // Rounds down to a multiple of 32: 1000 becomes 992.
    cell->time = unwrapped(time, engine->parts().state.levelPos[0]) & ~31;
    cell->first = control;
    cell->second = value;
    controlChanges.push(cell);
    engine->parts().state.countChange();
    return 0;
}

Long MDPlug::SetSideChain(short kind, short index, short option)
{
    sideChainOption = option;
    sideChainStream.reset();
    if (MD* engine = GetMD()) {
        // Held weakly, so that the side chain does not keep a removed stream alive. Without a
        // usable source the node has no side chain.
        if (MDStream* source = engine->GetStream(kind, index); source && source->memory)
            sideChainStream = source->weak_from_this();
        engine->CompileRouting(Compile::Later);
    }
    return 0;
}

void MDPlug::setStream(MDStream* newStream)
{
    stream = newStream;
    m_engine = newStream ? newStream->engine : nullptr;
}

void MDPlug::PlugInMessageCallback(void* node, unsigned long message)
{
    // The pointer must have been an MDPlug* when it became void*; that of a derived class could
    // have another address.
    auto* plug = static_cast<MDPlug*>(node);
    if (message != kInfoAlwaysRuns || !plug || !plug->PlugInfo(kInfoAlwaysRuns))
        return;
    if (MD* engine = plug->GetMD())
        engine->CompileRouting(Compile::Later);
}

void MDFixedToString(char* text, Long value, Long decimals)
{
    int64_t unit = 1;
    for (decimals = std::clamp(decimals, 0, 9); decimals > 0; --decimals)
        unit *= 10;
    // Widened before the negation, as the lowest Long has no positive counterpart.
    const int64_t magnitude = value < 0 ? -int64_t(value) : value;
    std::string digits = std::to_string(magnitude / unit);
    // Adding the unit keeps leading zeros: for (-5, 2) it is 100 + 5 = "105", which without its
    // first digit gives "05" and in the end "-0.05".
    if (unit > 1)
        digits += '.' + std::to_string(unit + magnitude % unit).substr(1);
    std::snprintf(text, 16, "%s%s", value < 0 ? "-" : "", digits.c_str());
}
