// A sampler instrument of one sample: a square wave of 441 Hz at key 69.
#pragma once

#include <gtest/gtest.h>

#include "kxaudioengine/tests/Sampler/SamplerHost.h"

// Writes the instrument and its sample into the folder, and returns its path. `output` is the sampler's output bus.
inline std::string writeSquareInstrument(const std::filesystem::path& folder, uint8_t output = 0)
{
    std::vector<float> samples(44100);
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = i % 100 < 50 ? 0.5F : -0.5F;
    const CFileRef sound = writeSound(folder / "Samples/Square.wav", samples);
    CSamplerInst instrument(false);
    CSamplerZone& zone = addSample(instrument, sound);
    zone.data.rootKey = 69;
    zone.data.loopFlags = kLoopOn;
    zone.data.loopStart = 0;
    zone.data.loopEnd = Long(samples.size());
    zone.data.output = output;
    zone.data.flags |= kZoneOwnOutput;
    const CFileRef file((folder / "Square.ovt").c_str());
    EXPECT_EQ(instrument.Save(&file), 0);
    return std::string(file);
}
