// A new strip with a sampler sounds, also after a patch change and a pause.
#include "pelionpro/core/tests/Stage.h"

TEST(FirstSound, aNewSamplerPlaysASine)
{
    Stage stage;
    const int32_t piano = stage.addSampler(0);
    stage.play(0.2);
    EXPECT_EQ(stage.measure().peak, 0);

    stage.press(piano, 69);
    stage.play(1);
    // Key 69 is the A of 440 Hz. The measurement begins after 0.2 seconds to leave out the start
    // of the note.
    EXPECT_NEAR(stage.measure(0.2, 0.7).frequency, 440, 1);
    EXPECT_GT(stage.measure(0.2, 0.7).peak, 0.1);
    stage.release(piano, 69);
    stage.play(1);
    EXPECT_EQ(stage.measure(0.5).peak, 0);
}

TEST(FirstSound, aNoteSoundsAfterAPatchChangeAndSilence)
{
    Stage stage;
    const int32_t first = stage.addSampler(0);
    const int32_t second = stage.addSampler(1);
    // The second strip is silent from the start and takes over from the first, as in a patch
    // change. Three seconds without a note follow, after which the first key must still sound.
    PnStripSetActive(stage.document, second, false);
    stage.play(0.2);

    PnStripSetActive(stage.document, second, true);
    PnStripSetActive(stage.document, first, false);
    stage.play(3);
    stage.press(second, 69);
    stage.play(1);
    EXPECT_NEAR(stage.measure(0.2, 0.7).frequency, 440, 1);
}
