// Real mixer controls, drawn on a stage in a window.
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/WsStageView.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Screen.h"

namespace {

// Shows the stage in a real window and judges controls by their pixels. addMapped puts a control
// on the stage with a scripted mapping and notes it in shown; pictureAt gives each noted control
// the same value, runs the ticks and takes a snapshot, while screen grabs what the window shows.
// The stage's own calculation is paused, so a change reaches the picture only after a test or a
// helper calls calculate. Areas come from viewBoundsRect, and partOf cuts them out of a picture.
class MixerPictures : public testing::Test, protected ConcertWithLayout {
protected:
    MixerPictures()
    {
        select(patch);
        view.resize(1120, 700);
        view.move(0, 0);
        view.show();
        // The pause has to wait for a first frame, which shows that the window is up. From the
        // pause on, ticks come from the tests.
        EXPECT_TRUE(eventually([&] { return stage().frameCount() > 0; }));
        stage().pauseCalculate();
        setMode(WsWindowMode::Perform);
    }
    // Runs before view and the base are destroyed, so the stage is still there to be resumed.
    ~MixerPictures() override { stage().unpauseCalculate(); }

    void setMode(WsWindowMode mode)
    {
        manager.viewState()->setWindowMode(mode);
        // The size is the one the stage already has; it is handed over again because the mode has
        // changed.
        stage().setViewSize(stage().trueViewSize());
    }
    // With glow, badges and the selection, which a snapshot leaves out.
    QImage screen()
    {
        stage().calculate();
        stage().calculate();
        stage().drawFromResize(true);
        // Window 0 stands for the whole screen, so this rectangle is the view's only because the
        // constructor moved it to 0, 0.
        return view.screen()->grabWindow(0, 0, 0, view.width(), view.height()).toImage();
    }
    // The mapping is stored in the patch under the control's identity, and the reload lets the
    // control find it there. Only controls with a mapping may go into shown, as report uses the
    // mapping unchecked.
    MixerControl addMapped(const QString& type, const QRectF& place, const std::shared_ptr<WsShelf>& shelf = nullptr)
    {
        const auto control = addMixerControl(stage(), type, place, shelf);
        patch->setMappingAtIndexForPluginIdentity(make<ScriptedMapping>(), 0, control->identity());
        control->reloadAttributeDictionary();
        shown.push_back(control);
        return control;
    }
    // Takes a fraction from 0 to 1. It goes to the mapping and also, as a controller value,
    // straight to the item: 0.5 becomes 63 and 1 becomes 127, as the cast drops the fraction.
    QImage pictureAt(float value)
    {
        for (const auto& control : shown) {
            ScriptedMapping::report(*control, value, false);
            control->mixerItem()->controllerEvent(
                WsController::controllerWithNote(Port::all(), 1, 0, uint8_t(value * 127)));
        }
        for (int tick = 0; tick < 80; ++tick)  // for the needle
            stage().calculate();
        const auto picture = stage().snapshot();
        controls::keep(picture, QString("mixer controls at %1").arg(value));
        return picture;
    }
    // Bounds count y upwards from the bottom, pictures downwards from the top. In a picture 700
    // high, bounds from y 30 to 130 start at row 700 - 130 = 570.
    static QImage partOf(const QImage& picture, const QRectF& bounds)
    {
        return picture.copy(QRectF(QPointF(bounds.x(), picture.height() - bounds.bottom()), bounds.size()).toRect());
    }

    WsStageView view {&document};
    std::vector<MixerControl> shown;
};

TEST_F(MixerPictures, everyTypeLooksDifferentAtEachValueAndItsLabelCanBeRead)
{
    const auto knob = addMapped("Directional Knob", {2, 68, 12, 17});
    addMapped("Round Knob", {16, 68, 12, 17});
    addMapped("Button", {30, 68, 12, 17});
    addMapped("Drum Pad", {44, 68, 12, 17});
    addMapped("Progress Indicator", {58, 68, 12, 17});
    addMapped("Horizontal Fader", {72, 68, 24, 17});
    addMapped("VU Meter", {98, 65, 40, 20});
    addMapped("Vertical Fader", {2, 32, 12, 34});
    addMapped("Vertical Level Meter", {16, 32, 12, 34});
    addMapped("Organ Drawbar", {30, 32, 12, 34});
    addMapped("Horizontal Level Meter", {44, 52, 34, 12});
    const auto text = addMapped("Parameter Text", {44, 36, 24, 12});
    const auto shelf = stage().shelfManager()->createShelfAtRowWithRotation(26, 36 * measures::degrees);
    addMapped("Mod/Pitch Wheel", {20, 1, 10, 20}, shelf);
    addMapped("Foot Pedal", {45, 1, 16, 20}, shelf);
    addMapped("Foot Switch", {80, 1, 10, 20}, shelf);
    addMapped("Sustain", {110, 1, 10, 20}, shelf);
    // Braces are evaluated from left to right, so the controls really pass through 0, 0.5 and 1 in
    // this order.
    const std::array pictures {pictureAt(0), pictureAt(0.5F), pictureAt(1)};

    for (const auto& control : shown) {
        SCOPED_TRACE(qPrintable(control->typeName()));
        auto body = control->viewBoundsRect();
        // Cuts the label off, whose changing percentage would make any two pictures differ. top()
        // is the lower edge here, so 5 units of text in a control of 17 take away the lowest 5/17.
        if (!control->sitsOnShelf())
            body.setTop(body.top() + body.height() * *control->textUnitHeight() / control->unitSize().height());
        EXPECT_NE(partOf(pictures[0], body), partOf(pictures[1], body));
        // A button is on from 0.5 upwards, so it need not look different at 1.
        if (!control->isButtonType()) {
            EXPECT_NE(partOf(pictures[1], body), partOf(pictures[2], body));
        }
    }
    auto label = knob->viewBoundsRect();
    label.setHeight(label.height() * 5 / 17);
    EXPECT_EQ(controls::readText(partOf(pictures[1], label)).remove(' '), "Cutoff50%");
    EXPECT_EQ(controls::readText(partOf(pictures[2], text->viewBoundsRect().adjusted(4, 4, -4, -4))), "Cutoff 100 %");
}

TEST_F(MixerPictures, unmappedControlsAreDimmedOnStageAndHaveABadgeInEditMode)
{
    std::vector<MixerControl> unmapped;
    for (const char* type :
        {"Directional Knob", "Round Knob", "Vertical Fader", "Drum Pad", "Button", "Vertical Level Meter"}) {
        // The column comes from the number of mapped controls so far, giving 2, 24, 46 and so on.
        // It has to be read before addMapped adds one.
        const double x = 2 + 22 * double(shown.size());
        addMapped(type, {x, 60, 20, 24});
        unmapped.push_back(addMixerControl(stage(), type, {x, 30, 20, 24}));
    }
    pictureAt(0.7F);
    const auto onStage = screen();
    setMode(WsWindowMode::Edit);
    stage().setKeyPluginElement(unmapped[1]);
    const auto inEditMode = screen();
    controls::keep(onStage, "unmapped on stage");
    controls::keep(inEditMode, "unmapped in edit mode");

    // One bright pixel is enough to raise the result. Below 100 therefore means that the whole
    // control is dim, above 150 that something in the badge is bright.
    const auto brightest = [](const QImage& picture) {
        int value = 0;
        for (int y = 0; y < picture.height(); ++y)
            for (int x = 0; x < picture.width(); ++x)
                value = std::max(value, picture.pixelColor(x, y).value());
        return value;
    };
    for (const auto& control : unmapped) {
        SCOPED_TRACE(qPrintable(control->typeName()));
        const auto bounds = control->viewBoundsRect();
        // A square of 16 pixels that ends at the lower right corner: a corner at x 200 gives 184
        // to 200.
        const QRectF badge(
            control->projectPointToForeground(control->widgetLowerRightCorner()) - QPointF(16, 0), QSizeF(16, 16));
        EXPECT_LT(brightest(partOf(onStage, bounds)), 100);
        EXPECT_GT(brightest(partOf(inEditMode, badge)), 150);
    }
}

TEST_F(MixerPictures, theMouseFindsAPedalOnItsShelf)
{
    const auto shelf = stage().shelfManager()->createShelfAtRowWithRotation(26, 36 * measures::degrees);
    const auto pedal = addMapped("Foot Pedal", {45, 1, 16, 20}, shelf);
    pictureAt(0);
    const auto isHitAt = [&](const QPointF& pixel) {
        WsMouseEvent press({WsEventType::LeftMouseDown}, pixel);
        stage().setAdjustLocationInEvent(press);
        return press.targetObjectInStandardWorkspace(stage()) == pedal;
    };
    const auto bounds = pedal->viewBoundsRect();
    EXPECT_TRUE(isHitAt(bounds.center()));
    // One width to the right of the centre is half a width beyond the edge.
    EXPECT_FALSE(isHitAt(bounds.center() + QPointF(bounds.width(), 0)));
}

TEST_F(MixerPictures, aChangedValueIsOnTheScreenWithinTwoTicks)
{
    const auto knob = addMapped("Round Knob", {2, 68, 12, 17});
    const auto before = screen();
    const int frames = stage().frameCount();
    const auto time = timeOf([&] {
        ScriptedMapping::report(*knob, 0.5F);
        stage().calculate();
        // A failed ASSERT leaves only the lambda; the test itself goes on.
        ASSERT_TRUE(eventually([&] { return stage().frameCount() > frames; }));
    });
    EXPECT_TRUE(eventually([&] {
        // Grabs the window directly, since screen would run two more ticks and a draw of its own.
        return view.screen()->grabWindow(0, 0, 0, view.width(), view.height()).toImage() != before;
    })) << "after one tick";
    reportTime("From the tick that finds a value to its frame", time, std::chrono::milliseconds(33));
}

}  // namespace
