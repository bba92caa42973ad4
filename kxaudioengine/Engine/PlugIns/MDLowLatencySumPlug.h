// Adds its side chain to the signal. The low-latency mode puts one behind plug-ins that are too slow for live streams,
// which then join the signal here. A configuration is a TAudioBusFormat.
#pragma once

#include "kxaudioengine/Engine/PlugIns/MDPlug.h"

class MDLowLatencySumPlug : public MDPlug {
public:
    MDLowLatencySumPlug();

    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
                 Long latencyAhead, const float* centOffsets, eProcessLevel level) override;
    Long GetNumBuses(Long configuration, Long ofInput) override;
    Long GetBusFormat(Long configuration, Long ofInput, Long bus) override;
};
