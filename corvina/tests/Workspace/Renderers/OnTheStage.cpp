// Renderers and overlays in the frames of a real stage, with its threads and its window.
#include "corvina/Source/Workspace/Standard/Render/Overlays/WsLDHUD.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"
#include "corvina/tests/Workspace/ShownStage.h"

using namespace controls;

namespace {

// Tests change the stage from their own thread and then poll the screen with eventually(), because
// the new frames come from the stage's threads. Stage point (1120, 700) appears at pixel (280,
// 175), from which greenAt() counts upwards.
class OnTheStage : public ShownStage {
protected:
    // A knob in the middle, 60 blocks wide, whose lights are on from the first up to `end`.
    void putKnob(int end)
    {
        m_knob.baseMatrix = m_knob.knobMatrix =
            stage().calcDisplayMatrix() * WsMatrix::translation(1120, 700) * WsMatrix::scale(48'000);
        m_knob.objectColor = green;
        m_knob.lightColor = green.withAlpha(0.5F);
        // The two ranges meet at `end`: putKnob(3) splits the lights at 3, and putKnob(33) leaves
        // the second set empty.
        m_knob.setLightSets(WsLightSet::range(0, end), WsLightSet::range(end, 33));
        stage().addRenderDrawItemOfClassParentClassInBoundsRect(m_knob,
            WsRenderClass::of<ControlWith<WsRenderCHKnob>>(), WsRenderClass::of<ControlWith<WsRenderLabel>>(), {});
        // The glow is kept between frames until it is said to have changed, so the spot at 101
        // could otherwise go on showing the earlier lights.
        stage().setGlowNeedsRender();
    }
    // So many pixels above the middle: 92 is in the knob's ring, 101 just outside it.
    int greenAt(int height) { return screen().pixelColor(280, 175 - height).green(); }

private:
    WsRTCHKnob m_knob;
};

struct CountingTuner : WsHUDObject {
    void calculateDynamicsWithIntervalTransformMatrixRegenerate(double, const WsMatrix&, bool regenerate) override
    {
        regenerated += regenerate;
    }
    void draw(GLContext&, WsGLRenderer&) override { ++drawn; }

    // Atomic because the stage's threads count while the test reads.
    std::atomic<int> regenerated = 0;
    std::atomic<int> drawn = 0;
};

}  // namespace

TEST_F(OnTheStage, knobFollowsItsValueAndGlows)
{
    show();
    putKnob(33);
    EXPECT_TRUE(eventually([&] { return greenAt(92) > 200 && greenAt(101) > 20; }));
    putKnob(3);
    EXPECT_TRUE(eventually([&] { return greenAt(92) < 70 && greenAt(101) < 12; }));
}

TEST_F(OnTheStage, headsUpDisplayTakesThePlaceOfTheLayoutWhileItShows)
{
    show();
    const auto tuner = std::make_shared<CountingTuner>();
    stage().ldHUD().initHUD([&] { return tuner; });
    putKnob(33);
    EXPECT_TRUE(eventually([&] { return greenAt(92) > 200; }));
    // The tuner exists by now, but while the display is hidden it is neither calculated nor drawn.
    EXPECT_EQ(tuner->drawn + tuner->regenerated, 0);

    stage().setShowingHUD(true);
    EXPECT_TRUE(eventually([&] { return greenAt(92) < 20 && tuner->drawn > 0 && tuner->regenerated > 0; }));
    stage().setShowingHUD(false);
    EXPECT_TRUE(eventually([&] { return greenAt(92) > 200; }));
}

TEST_F(OnTheStage, fadeEndsByItselfAndTakesTheCloseBoxWithIt)
{
    show();
    ASSERT_TRUE(eventually([&] { return greenAt(0) > 0; }));
    const QImage before = screen();
    const int frames = stage().frameCount();
    stage().setDrawOverlayScreenMode(true);
    // Waiting for three more frames keeps this from passing before the fade has begun. Nobody here
    // switches the mode off.
    EXPECT_TRUE(eventually([&] { return !stage().inDrawOverlayScreenMode() && stage().frameCount() >= frames + 3; }));
    EXPECT_TRUE(eventually([&] { return screen() == before; }));
}
