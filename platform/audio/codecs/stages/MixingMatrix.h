// How much of each input channel goes to each output channel.
#pragma once

#include <vector>

#include "platform/audio/codecs/Speakers.h"

namespace codecs {

// One row of `numInputs` gains for each output channel; empty when the channels are passed through as they are.
std::vector<double> mixingMatrix(
    int numInputs, audioformat::Speakers inputs, int numOutputs, audioformat::Speakers outputs);

// The speakers that so many channels usually have; empty when there are no usual ones.
audioformat::Speakers usualSpeakers(int numChannels);

}  // namespace codecs
