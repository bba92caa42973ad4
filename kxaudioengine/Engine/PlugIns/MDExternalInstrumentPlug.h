// The "External Instrument" plug-in: plays the device inputs to which an external instrument is connected, and tells
// the host where to send that instrument's notes.
#pragma once

#include "kxaudioengine/Engine/PlugIns/MDBuiltInPlug.h"

class MDExternalInstrumentPlug : public MDBuiltInPlug {
public:
    MDExternalInstrumentPlug();

    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
                 Long latencyAhead, const float* centOffsets, eProcessLevel level) override;
    MDStream* const* GetUsedIOStreams() override;
    // Writes a shorter name if the buffer is small.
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
