// The tuner's face.
#include "corvina/Source/Workspace/Controls/Tuner/WsPTunerPlugin.h"

#include "corvina/tests/Workspace/Renderers/ControlStage.h"
#include "corvina/tests/Workspace/ShownStage.h"
#include "platform/model/application/UserSettings.h"

namespace {

using testing::Each;

TEST(TunerLights, tellHowFarTheNoteIsOff)
{
    const struct {
        size_t light;
        float cents, intensity;
    } cases[] = {
        {15, 0, 1}, {15, 1.5F, 1}, {16, 2, 1}, {15, 2, 2 / 3.0F}, {15, -3, 0}, {0, -50, 1}, {30, 54, 0.4F}, {0, 20, 0}};
    for (const auto& [light, cents, intensity] : cases)
        EXPECT_NEAR(TunerLights::intensityForCent(light, cents), intensity, 1e-5) << light << " at " << cents;
}

TEST(TunerLights, leaveATrailThatFades)
{
    TunerLights lights;
    lights.advance(0.03F, -30);
    lights.advance(0, 30);
    const auto trail = lights.brightness();
    EXPECT_THAT(std::vector(trail.begin() + 6, trail.begin() + 25), Each(1));
    EXPECT_EQ(trail[26], 0);
    lights.advance(0.25F, {});
    EXPECT_FLOAT_EQ(lights.brightness()[10], 0.5F);
    lights.advance(0.3F, {});
    EXPECT_THAT(lights.brightness(), Each(0));
}

struct TunerFace : ShownStage {
    ~TunerFace() override { UserSettings::standard().remove("globalTuning"); }
};

}  // namespace

TEST_F(TunerFace, namesTheNoteAndTheReference)
{
    const auto note = std::make_shared<std::atomic<int>>(0);  // the stage outlives the test
    show({700, 560});
    UserSettings::standard().setValue(0, "globalTuning");
    stage().ldHUD().initHUD([&] {
        return std::make_shared<WsPTunerPlugin>(stage(), [note] { return std::optional(TunerReading {*note, 20, 3}); });
    });
    stage().setShowingHUD(true);
    // A single letter is more than tesseract can read, so a large name counts by its pixels.
    const auto shows = [&](const QString& text, bool hasNote) {
        QImage picture;
        const bool isShown = eventually([&] {
            settle();
            picture = screen();
            const bool isLit = controls::countPixels(picture, controls::IsAbout({0.957F, 0, 0}, 40)) > 20;
            const bool hasName = controls::countPixels(picture, controls::IsAbout({1, 1, 1}, 20)) > 1500;
            return isLit == hasNote && hasName == hasNote
                && controls::readText(picture.scaledToWidth(1400, Qt::SmoothTransformation)).contains(text);
        });
        controls::keep(picture, "tuner");
        return isShown;
    };
    EXPECT_TRUE(shows("440", false));
    *note = 12;
    EXPECT_TRUE(shows("440", true));
    UserSettings::standard().setValue(100, "globalTuning");
    EXPECT_TRUE(shows("466", true));
    stage().runOnDrawThread([&] { EXPECT_EQ(changesToRestingState(stage().cgl_ctx()), ""); });
}
