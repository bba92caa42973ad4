// The "I/O" plug-in: a hardware insert. It sends the signal to device outputs and returns the signal of device inputs.
// It can measure the round-trip latency with a single impulse.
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
    // kInfoLatency is the round-trip latency; kInfoAlwaysRuns is set while it is being measured.
    Long PlugInfo(short selector) override;
    Long GetControlValueString(short control, Long value, short size, char* text) override;
    Long SetControlValue(short control, Long value) override;

    // Whether the device inputs are heard. Changes with a short fade. Any thread.
    std::atomic<bool> isReturning = true;
    // True if both hear the same device input.
    bool sharesInput(const MDIOPlug& other) const;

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

    // The host thread requests a measurement, the real-time thread performs it, and either may end it.
    enum PingState : int { kNoPing, kPingWanted, kPingRuns };
    std::atomic<int> m_pingState = kNoPing;
    uint32_t m_pingDeadline = 0;
    std::atomic<bool> m_hasPingEnded = false;

    // Real-time thread.
    struct Ping {
        Long countdown = 5;  // blocks until the impulse; negative afterwards
        Long position = 0;   // frames since the start of the measurement
        float peak = 0;      // highest peak of the returned signal
        Long peakPosition = 0;
    };
    Ping m_ping;
    MDVolume m_send;
    DecibelGain m_sendGain;
    DecibelGain m_returnGain;
    float m_heardGain = 0;  // moves to that gain, or to 0
};
