// The "External Instrument": plays what an instrument outside sends to inputs of the device. It tells the host where
// that instrument's notes are to go.
#pragma once

#include "kxaudioengine/Engine/PlugIns/MDBuiltInPlug.h"

class MDExternalInstrumentPlug : public MDBuiltInPlug {
public:
    MDExternalInstrumentPlug();

    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
                 Long latencyAhead, const float* centOffsets, eProcessLevel level) override;
    MDStream* const* GetUsedIOStreams() override;
    // A small buffer gets a shorter name.
    Long PlugName(short size, char* name) override;
    Long PlugMenuName(short size, char* name) override;
    Long PlugInfo(short selector) override;

protected:
    Control describe(short control) const override;
    std::string valueText(short control, Long value) const override;
    void controlChanged(short control) override;
    std::span<const Configuration> configurations() const override;

private:
    enum ControlIndex : short { kMidiDestination = 1, kInput = 3, kInputVolume = 4 };
    std::array<MDStream*, 4> m_deviceStreams {};  // two inputs
    DecibelGain m_gain;
};
