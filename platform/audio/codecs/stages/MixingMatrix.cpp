/*
 * Chooses the gains for a change of channels. Speaker lists that do not match the number of
 * channels are replaced by the usual ones. The library's rules for named speakers are tried next,
 * and if they do not apply, channels are matched by their position. The matrix has a row for each
 * output, in the channel order of the caller rather than that of the bitmaps.
 */
#include "platform/audio/codecs/stages/MixingMatrix.h"

#include <bit>
#include <numbers>

extern "C" {
#include <libswresample/swresample.h>
}

using audioformat::Speakers;

namespace codecs {

namespace {

// Mono to stereo: both channels get the input at full level. Otherwise each output gets the input of the same number,
// and surplus inputs are left out.
std::vector<double> byPosition(size_t numInputs, size_t numOutputs)
{
    std::vector<double> matrix(numInputs * numOutputs);
    for (size_t output = 0; output < numOutputs; ++output) {
        const size_t input = numInputs == 1 && numOutputs == 2 ? 0 : output;
        if (input < numInputs)
            matrix[output * numInputs + input] = 1;
    }
    return matrix;
}

// Empty when the library has no rule for these speakers.
std::vector<double> bySpeaker(const Speakers& inputs, const Speakers& outputs)
{
    // A bitmap of 32 bits names at most 32 speakers, so the rows and columns fit.
    constexpr size_t kStride = 64;
    constexpr double kHalfPower = 1 / std::numbers::sqrt2;
    const uint32_t inputBitmap = audioformat::bitmapOf(inputs), outputBitmap = audioformat::bitmapOf(outputs);
    AVChannelLayout from, to;
    av_channel_layout_from_mask(&from, inputBitmap);
    av_channel_layout_from_mask(&to, outputBitmap);
    std::vector<double> inBitmapOrder(kStride * kStride);
    // Centre and surround channels are mixed in at -3 dB and the low-frequency one is left out.
    // Gains are scaled down if those of an output would add up to more than 1.
    if (swr_build_matrix2(&from, &to, kHalfPower, kHalfPower, 0, 1, 1, inBitmapOrder.data(), kStride,
            AV_MATRIX_ENCODING_NONE, nullptr)
        < 0)
        return {};

    // A channel's place is the number of lower bits set: in 0x37, speaker 4 has bits 0, 1 and 2
    // below it and is at index 3.
    const auto placeIn = [](uint32_t bitmap, uint8_t speaker) {
        return size_t(std::popcount(bitmap & ((1U << speaker) - 1)));
    };
    std::vector<double> matrix;
    for (const uint8_t output : outputs)
        for (const uint8_t input : inputs)
            matrix.push_back(inBitmapOrder[placeIn(outputBitmap, output) * kStride + placeIn(inputBitmap, input)]);
    return matrix;
}

}  // namespace

std::vector<double> mixingMatrix(int numInputs, Speakers inputs, int numOutputs, Speakers outputs)
{
    const bool knowsInputs = std::ssize(inputs) == numInputs, knowsOutputs = std::ssize(outputs) == numOutputs;
    // With equal counts, channels are reordered only if both lists are known and differ.
    if (numInputs == numOutputs && (!knowsInputs || !knowsOutputs || inputs == outputs))
        return {};
    if (!knowsInputs)
        inputs = usualSpeakers(numInputs);
    if (!knowsOutputs)
        outputs = usualSpeakers(numOutputs);
    // Mono to mono or stereo skips the rules for speakers, which would lower the level of a centre
    // channel in stereo.
    if (!inputs.empty() && !outputs.empty() && (numInputs > 1 || numOutputs > 2))
        if (auto matrix = bySpeaker(inputs, outputs); !matrix.empty())
            return matrix;
    return byPosition(size_t(numInputs), size_t(numOutputs));
}

Speakers usualSpeakers(int numChannels)
{
    AVChannelLayout layout;
    av_channel_layout_default(&layout, numChannels);
    // Only the native order has a mask. Channel counts without a default layout get an unspecified
    // order.
    return layout.order == AV_CHANNEL_ORDER_NATIVE ? audioformat::speakersOfBitmap(layout.u.mask) : Speakers();
}

}  // namespace codecs
