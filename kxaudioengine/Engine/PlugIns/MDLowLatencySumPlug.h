// Mixes its side chain into the signal. The low-latency mode inserts it after plug-ins with too much latency for live
// streams, which are then mixed in here. A configuration is a TAudioBusFormat.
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
