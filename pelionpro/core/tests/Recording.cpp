// Recording what is heard, while somebody plays.
#include "pelionpro/core/Engine/PnRecord.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/testing/Eventually.h"

namespace {

const auto unexpected = [](PnRecordError) { ADD_FAILURE(); };

TEST(Recording, aPerformanceWithPatchChangesIsOnTheDiskAndNothingIsMuted)
{
    Stage stage;
    const int32_t first = stage.addSampler(0);
    const int32_t second = stage.addSampler(1);
    stage.play(0.2);
    stage.press(first, 69);
    stage.play(0.3);
    const auto file = stage.folder.path() / "show.aif";
    ASSERT_EQ(PnRecordStart(file, 0, unexpected), PnRecordError::None);
    auto& runtime = PnRuntime::shared();
    EXPECT_EQ(runtime.recorder.start(runtime.audio.engine(), stage.folder.path() / "other.aif", 0, unexpected),
        PnRecordError::NotWritten);
    stage.play(1);
    EXPECT_LT(stage.click(), 1e-3) << "the note sounds on, untouched";
    stage.release(first, 69);
    PnStripSetActive(stage.document, first, false, 0);
    stage.press(second, 81);
    stage.play(1);
    EXPECT_EQ(PnRecordStop(), PnRecordError::None);
    EXPECT_FALSE(PnRecordIsOn());
    stage.play(0.2);
    EXPECT_NEAR(stage.measure().frequency, 880, 5) << "it goes on after the recording, too";

    const auto info = outputOf("ffprobe -v error -show_entries stream=codec_name,channels,sample_rate -of csv=p=0 '"
        + file.string() + "'");
    EXPECT_EQ(info, "pcm_s24be,44100,2\n");
    EXPECT_GE(measureSound(file).frames, 2 * Stage::kRate);
    EXPECT_NEAR(measureSound(file, 2, "trim 0.1 0.6").frequency, 440, 2);
    EXPECT_NEAR(measureSound(file, 1, "trim -0.5").frequency, 880, 5);
}

TEST(Recording, refusesWhatIsNotThere)
{
    Stage stage;
    EXPECT_EQ(PnRecordStart(stage.folder.path() / "a.aif", 7, unexpected), PnRecordError::NoOutput);
    EXPECT_EQ(PnRecordStart("/nowhere/a.aif", 0, unexpected), PnRecordError::NoFolder);
    EXPECT_NE(PnRecordStart(stage.folder.path() / std::string(300, 'a'), 0, unexpected), PnRecordError::None);
    const auto taken = stage.folder.write("taken.aif", "precious");
    EXPECT_EQ(PnRecordStart(taken, 0, unexpected), PnRecordError::NotWritten);
    EXPECT_EQ(std::filesystem::file_size(taken), 8U);
    EXPECT_EQ(PnRecordStop(), PnRecordError::None);
}

TEST(Recording, endsInOrderWhenTheEngineIsMadeAnew)
{
    Stage stage;
    const auto file = stage.folder.path() / "cut.aif";
    std::optional<PnRecordError> ended;
    const auto hasEnded = [&](PnRecordError error) {
        ended = error;
        EXPECT_FALSE(PnRuntime::shared().isIdling) << "an alert would hold up all that waits for idle calls";
    };
    ASSERT_EQ(PnRecordStart(file, 0, hasEnded), PnRecordError::None);
    stage.play(0.3);
    PnRuntime::shared().audio.restart(pelion::AudioHost::Choice(PnRuntime::shared().audio.choice()));
    EXPECT_TRUE(eventually([&] { return ended.has_value(); }, [&] { PnApplicationIdle(stage.document); }));
    EXPECT_EQ(ended, PnRecordError::None);
    EXPECT_FALSE(PnRecordIsOn());
    EXPECT_GT(measureSound(file).frames, Stage::kRate / 5);
}

}  // namespace
