/*
 * Copies the first input bus to the output and adds the second one, slot by slot, wherever the
 * formats and buffers allow it.
 */
#include "kxaudioengine/Engine/PlugIns/MDLowLatencySumPlug.h"

#include <algorithm>

#include "kxaudioengine/Engine/Playing/MDProcInfo.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "platform/base/Bytes.h"

MDLowLatencySumPlug::MDLowLatencySumPlug()
{
    typeCode = bytes::fourCC("LLHP");
    makerCode = bytes::fourCC("QULN");
}

Long MDLowLatencySumPlug::GetNumBuses(Long, Long ofInput) { return ofInput ? 2 : 1; }
// The configuration number is itself the format, and both input buses and the output share it.
Long MDLowLatencySumPlug::GetBusFormat(Long configuration, Long, Long) { return configuration; }

void MDLowLatencySumPlug::Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long,
                                  Long frames, Long, const float*, eProcessLevel)
{
    const MDPlugBus& signal = inputs->buses[0];
    const MDPlugBus& live = inputs->buses[1];
    const MDPlugBus& output = outputs->buses[0];
    for (int slot = 0; slot < kNumChannelSlots; ++slot) {
        if (!hasSlot(signal.format, slot) || !hasSlot(output.format, slot) || !output.channels[slot])
            continue;
        // A missing signal buffer counts as silence, so that the live channel is added to defined
        // samples and not to whatever the output held before.
        if (signal.channels[slot])
            std::copy_n(signal.channels[slot], frames, output.channels[slot]);
        else
            std::fill_n(output.channels[slot], frames, 0.0F);
        if (inputs->numBuses > 1 && live.channels[slot])
            add(output.channels[slot], live.channels[slot], frames);
    }
}
