/*
 * Sends a rising ramp through a Reblocker in cycles of one size while its procedure copies blocks
 * of another, then checks that the ramp comes out whole after the expected number of zeros.
 */
#include "platform/audio/Reblocker.h"

#include <gtest/gtest.h>

#include <numeric>

// A procedure that passes its input on: what comes out is what went in, later by the delay, and without a gap.
TEST(Reblocker, losesNothingAndDelaysAsLittleAsCanBe)
{
    const struct {
        // The delay is the block size less the greatest common divisor of both sizes: 480 from
        // 1024 share 32, so 448.
        uint32_t block, cycle, delay;
    } cases[] = {{256, 256, 0}, {256, 1024, 0}, {256, 128, 128}, {256, 64, 192}, {256, 384, 128}, {480, 1024, 448},
        {512, 1, 511}, {1, 100, 0}, {1000, 8192, 992}};
    for (const auto& [block, cycle, delay] : cases) {
        SCOPED_TRACE(std::to_string(block) + " from " + std::to_string(cycle));
        Reblocker reblocker(1, 1, block, [size = block](const AudioBlock& audio) {
            ASSERT_EQ(audio.frames, size);
            for (uint32_t i = 0; i < audio.frames; ++i) {
                EXPECT_EQ(audio.outputs[0][i], 0);
                audio.outputs[0][i] = audio.inputs[0][i];
            }
        });
        std::vector<float> input(cycle), output(cycle);
        const float* in = input.data();
        float* out = output.data();
        int wrong = 0;
        for (int frame = 1, round = 0; round < 50; ++round) {
            // The ramp goes on across rounds and starts at 1, so that a sample differs from
            // silence.
            std::iota(input.begin(), input.end(), static_cast<float>(frame));
            std::fill(output.begin(), output.end(), 0.0F);
            reblocker.play({&in, 1}, {&out, 1}, cycle);
            for (const float sample : output)
                wrong += sample != static_cast<float>(std::max(0, frame++ - static_cast<int>(delay)));
        }
        EXPECT_EQ(wrong, 0);
    }
}
