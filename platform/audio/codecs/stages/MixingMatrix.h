// Gains for mixing input channels to output channels.
#pragma once

#include <vector>

#include "platform/audio/codecs/Speakers.h"

namespace codecs {

// One row of `numInputs` linear gains for each output channel; empty if the channels are passed through unchanged.
std::vector<double> mixingMatrix(
    int numInputs, audioformat::Speakers inputs, int numOutputs, audioformat::Speakers outputs);

// The default speakers for this number of channels; empty if there is no convention.
audioformat::Speakers usualSpeakers(int numChannels);

}  // namespace codecs
