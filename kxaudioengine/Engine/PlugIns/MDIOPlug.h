// The "I/O": a hardware insert. It sends the signal to outputs of the device, goes on with what comes back at its
// inputs, and measures with a single impulse how long that takes.
#pragma once

#include "kxaudioengine/Engine/PlugIns/MDBuiltInPlug.h"
#include "kxaudioengine/Engine/Streams/MDVolume.h"

class MDIOPlug : public MDBuiltInPlug {
public:
    MDIOPlug();

    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
                 Long latencyAhead, const float* centOffsets, eProcessLevel level) override;
    Long Idle() override;
    MDStream* const* GetUsedIOStreams() override;
    // kInfoLatency is the way out and back; kInfoAlwaysRuns is set while that is being measured.
    Long PlugInfo(short selector) override;
    Long GetControlValueString(short control, Long value, short size, char* text) override;
    Long SetControlValue(short control, Long value) override;

protected:
    Control describe(short control) const override;
    std::string valueText(short control, Long value) const override;
    void controlChanged(short control) override;
    std::span<const Configuration> configurations() const override;

private:
    enum ControlIndex : short {
        kOutputVolume = 1,
        kOutput = 2,
        kInput = 4,
        kInputVolume = 5,
        kDetection = 7,
        kLatencyOffset = 8
    };
    std::string deviceText(StreamKind kind, Long value, Long channels) const;
    Long deviceLatency() const;

    void ping(const MDPlugInputBusList& inputs, Long frames);
    void endPing();

    std::array<MDStream*, 4> m_deviceStreams {};  // two inputs, two outputs

    // The host's thread asks for a measurement, the playing one carries it out, and either may end it.
    enum PingState : int { kNoPing, kPingWanted, kPingRuns };
    std::atomic<int> m_pingState = kNoPing;
    uint32_t m_pingDeadline = 0;
    std::atomic<bool> m_hasPingEnded = false;

    // Real-time thread.
    struct Ping {
        Long countdown = 5;  // blocks until the impulse; below 0 after it
        Long position = 0;   // frames since it began
        float peak = 0;      // of what has come back,
        Long peakPosition = 0;
    };
    Ping m_ping;
    MDVolume m_send;
    DecibelGain m_sendGain;
    DecibelGain m_returnGain;
};
