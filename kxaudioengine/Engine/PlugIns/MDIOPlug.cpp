/*
 * Sends a node's signal through device outputs, returns it through device inputs, and measures how
 * long the round trip takes. For a measurement, SetControlValue requests a ping, Process runs it
 * block by block, and Idle ends it at a deadline and has the routing compiled afterwards.
 * m_pingState hands the measurement from one thread to the other. The result is stored in the
 * latency offset, from which PlugInfo derives the latency for the host.
 */
#include "kxaudioengine/Engine/PlugIns/MDIOPlug.h"

#include <algorithm>
#include <cmath>

#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/Playing/Mixing.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "kxaudioengine/Engine/Playing/StreamInput.h"
#include "platform/base/Bytes.h"

namespace {

// Idle gives up after this time, so a ping also ends if Process is not being called.
constexpr uint32_t kPingTicks = 120;
// The linear amplitude 10^(-30 / 20).
constexpr float kMinus30dB = 0.031622775F;
constexpr float kFadeFrames = 512;

}  // namespace

// Latency detection is missing from the stored values because it acts as a button; SetControlValue
// handles it separately.
MDIOPlug::MDIOPlug()
    : MDBuiltInPlug("I/O", bytes::fourCC("_IO_"),
          { { kOutputVolume, 24 }, { kOutput, 0 }, { kInput, 0 }, { kInputVolume, 24 }, { kLatencyOffset, 500 } })
{
    controlCount = 9;
}

std::span<const MDBuiltInPlug::Configuration> MDIOPlug::configurations() const
{
    static constexpr std::array<Configuration, 3> all {
        { { kBusMono, kBusMono }, { kBusMono, kBusStereo }, { kBusStereo, kBusStereo } } };
    return all;
}

// ---- Controls ------------------------------------------------------------------------------------------------------

MDBuiltInPlug::Control MDIOPlug::describe(short control) const
{
    const auto limit = [this](Long value) { return GetMD() ? value : 0; };
    switch (control) {
    case kOutputVolume: return { "Output Volume", limit(36), 0, " dB" };
    // The send follows the node's input channels and the return its output channels. From mono to
    // stereo, this control therefore counts single channels while the input control counts pairs.
    case kOutput: return { "Output", numChoices(kDrvNumOutputs, inputChannels), 0x41 };
    case kInput: return { "Input", numChoices(kDrvNumInputs, outputChannels), 0x41 };
    case kInputVolume: return { "Input Volume", limit(36), 0, " dB" };
    case kDetection: return { "Latency Detection", limit(1), 0x141 };
    case kLatencyOffset: return { "Latency Offset", limit(1500), 0x40, " sam" };
    case 3:
    case 6: return { "", 0, 0x44 };
    default: return {};
    }
}

std::string MDIOPlug::valueText(short control, Long value) const
{
    switch (control) {
    case kOutputVolume:
    case kInputVolume: return signedText(value - 24);
    case kOutput: return deviceText(kOutputStream, value, inputChannels);
    case kInput: return deviceText(kInputStream, value, outputChannels);
    case kDetection: return "         Ping         ";
    case kLatencyOffset: return signedText(value - 500);
    default: return "---";
    }
}

// "3-4  (Out 3-4)"
std::string MDIOPlug::deviceText(StreamKind kind, Long value, Long channels) const
{
    const std::string text = channelText(value, channels);
    // Channels count from 0: for pairs, value 2 gives 2 * 2 - 2 = 2, the third channel. Value 0
    // gives a negative number, which means that nothing is selected.
    const Long first = firstChannel(value, channels);
    MD* engine = GetMD();
    const auto nameOf = [&](Long channel) {
        std::array<char, 256> name {};
        engine->GetObjectName(short(kind), short(channel), short(name.size()), name.data());
        return std::string(name.data());
    };
    std::string name = engine && first >= 0 ? nameOf(first) : "";
    if (name.empty())
        return text;
    if (channels == 2) {
        // If the names are "Out 3" and "Out 4", the differing rest is "4".
        const std::string second = nameOf(first + 1);
        if (const auto rest = afterCommonStart(second, name); !rest.empty())
            name.append("-").append(rest);
    }
    return text + "  (" + name + ")";
}

Long MDIOPlug::GetControlValueString(short control, Long value, short size, char* text)
{
    std::string whole = valueText(control, value);
    // If the text is too long, truncate the name but keep the closing bracket.
    if (size > 1 && whole.size() >= size_t(size) && whole.ends_with(')'))
        whole = std::string(firstCharacters(whole, size_t(size) - 2)) + ")";
    copyText(whole, size, text);
    return 0;
}

Long MDIOPlug::SetControlValue(short control, Long value)
{
    if (control != kDetection)
        return MDBuiltInPlug::SetControlValue(control, value);
    // The exchange succeeds only if no ping is wanted or running, so pressing the button again
    // does not restart the measurement. The routing is compiled because kInfoAlwaysRuns now
    // answers 1.
    int none = kNoPing;
    if (value == 1 && m_pingState.compare_exchange_strong(none, kPingWanted)) {
        m_pingDeadline = MD::GetTickCount() + kPingTicks;
        if (MD* engine = GetMD())
            engine->CompileRouting(Compile::Later);
    }
    return 0;
}

void MDIOPlug::controlChanged(short control)
{
    MD* engine = GetMD();
    if (engine && (control == kOutput || control == kInput || control == kLatencyOffset))
        engine->CompileRouting(Compile::Later);
}

MDStream* const* MDIOPlug::GetUsedIOStreams()
{
    const auto [left, right] = deviceStreams(kInputStream, value(kInput), outputChannels);
    const auto [leftOutput, rightOutput] = deviceStreams(kOutputStream, value(kOutput), inputChannels);
    // A mono send uses one stream for both sides, since Process sends nothing unless both are set.
    m_deviceStreams = { left, right, leftOutput, rightOutput ? rightOutput : leftOutput };
    return m_deviceStreams.data();
}

bool MDIOPlug::sharesInput(const MDIOPlug& other) const
{
    // Two ranges of channels overlap if each starts before the other ends. Stereo value 2 covers
    // channels 2 and 3, and mono value 4 covers channel 3, so these two share an input.
    const Long first = firstChannel(value(kInput), outputChannels);
    const Long otherFirst = firstChannel(other.value(kInput), other.outputChannels);
    return first >= 0 && otherFirst >= 0 && first < otherFirst + other.outputChannels
        && otherFirst < first + outputChannels;
}

// ---- Latency -------------------------------------------------------------------------------------------------------

// The round-trip latency that the device reports.
Long MDIOPlug::deviceLatency() const
{
    MD* engine = GetMD();
    if (!engine)
        return 0;
    const Long safetyBuffer = engine->parts().sizes.threadLevels == 6 ? engine->DrvGetInfo(kDrvDeviceBlock) : 0;
    return engine->DrvGetInfo(kDrvOutputLatency) + engine->DrvGetInfo(kDrvInputLatency) + safetyBuffer;
}

Long MDIOPlug::PlugInfo(short selector)
{
    switch (selector) {
    // The stored 500 means no offset. A device latency of 300 with a stored 450 gives 250 frames,
    // and the result cannot fall below 0.
    case kInfoLatency: return GetMD() ? std::max(deviceLatency() + value(kLatencyOffset) - 500, 0) : 0;
    case kInfoAlwaysRuns: return m_pingState != kNoPing;
    default: return MDBuiltInPlug::PlugInfo(selector);
    }
}

Long MDIOPlug::Idle()
{
    // The signed difference survives a wrap of the tick counter: a deadline of 0xFFFFFFF0 and a
    // time of 0x10 are 32 ticks apart.
    if (m_pingState != kNoPing && int32_t(MD::GetTickCount() - m_pingDeadline) > 0)
        endPing();
    // The real-time thread may have ended the ping, but it leaves compiling to this thread. The
    // exchange consumes the flag, so one end leads to one compilation.
    if (m_hasPingEnded.exchange(false)) {
        if (MD* engine = GetMD())
            engine->CompileRouting(Compile::Later);
    }
    return 0;
}

void MDIOPlug::endPing()
{
    // The state changes before the flag is set, so that Idle compiles with kInfoAlwaysRuns already
    // back at 0.
    m_pingState = kNoPing;
    m_hasPingEnded = true;
}

// Sends silence and, after four blocks, an impulse, then searches for it at the first input.
void MDIOPlug::ping(const MDPlugInputBusList& inputs, Long frames)
{
    int wanted = kPingWanted;
    if (m_pingState.compare_exchange_strong(wanted, kPingRuns))
        m_ping = {};

    // The ping replaces the node's input in place, so the send in Process carries it instead of
    // the signal.
    const MDPlugBus& bus = inputs.buses[0];
    // The countdown starts at 5: four blocks see 4 to 1, and the fifth sees 0 and carries the
    // impulse in its first frame.
    --m_ping.countdown;
    for (int side = 0; side < std::min(channelCount(bus.format), 2); ++side) {
        if (float* samples = bus.channels[side]) {
            std::fill_n(samples, frames, 0.0F);
            samples[0] = m_ping.countdown == 0 ? 1.0F : 0.0F;
        }
    }
    // Returning here keeps the position at 0 until the impulse block, so positions count from the
    // impulse itself.
    if (m_ping.countdown > 0)
        return;

    bool isSounding = false;
    const PlannedStream* input = inputs.deviceStreams[0];
    const float* heard = input && m_ping.countdown < 0 ? ownSignal(*inputs.block, *input).channels[0] : nullptr;
    for (Long i = 0; heard && i < frames; ++i) {
        const float level = std::abs(heard[i]);
        // One loud sample marks the whole block as sounding. The search thus continues until a
        // block stays below the threshold after a peak.
        isSounding = isSounding || level >= kMinus30dB;
        if (level >= kMinus30dB && level > m_ping.peak) {
            m_ping.peak = level;
            m_ping.peakPosition = m_ping.position + i;
        }
    }
    m_ping.position += frames;

    MD* engine = GetMD();
    const Long second = engine ? engine->GetSampleRate() : 44100;
    if (m_ping.peak > 0 && !isSounding) {
        // A peak at frame 700 with a reported latency of 640 stores 500 + 60 = 560. The correction
        // is capped at half a second.
        setValue(kLatencyOffset, 500 + std::min(m_ping.peakPosition - deviceLatency(), second / 2));
        endPing();
    } else if (m_ping.position > second) {
        // Without a result after one second, the offset keeps its old value.
        endPing();
    }
}

// ---- Playing -------------------------------------------------------------------------------------------------------

void MDIOPlug::Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long, Long frames, Long,
                       const float*, eProcessLevel)
{
    // An empty block must not reach ping, which writes the first sample.
    if (m_pingState != kNoPing && frames > 0)
        ping(*inputs, frames);

    const auto& [left, right, leftOutput, rightOutput] = inputs->deviceStreams;
    if (leftOutput && rightOutput) {
        m_send.gainLeft = m_send.gainRight = m_sendGain.of(value(kOutputVolume) - 24);
        const MDPlugBus& bus = inputs->buses[0];
        MDProcInfo signal { .format = bus.format };
        float peak = 0;
        for (int side = 0; side < std::min(channelCount(bus.format), 2); ++side) {
            signal.channels[size_t(side)] = bus.channels[side];
            if (bus.channels[side])
                peak = std::max(peak, peakOf(bus.channels[side], frames));
        }
        AddToMix(*inputs->block, { leftOutput, rightOutput, &m_send }, signal, peak > 0);
    }
    const float wanted = isReturning ? m_returnGain.of(value(kInputVolume) - 24) : 0;
    // The gain moves by at most 1/512 per frame, so from 0 to 1 it needs four blocks of 128
    // frames. With no frames the change is 0, and the lower bound of 1 below avoids a division by
    // zero.
    const float longest = float(frames) / kFadeFrames;
    const float change = std::clamp(wanted - m_heardGain, -longest, longest);
    copyDeviceInputs(*inputs, *outputs, frames, {m_heardGain, change / float(std::max(frames, 1))});
    m_heardGain += change;
}
