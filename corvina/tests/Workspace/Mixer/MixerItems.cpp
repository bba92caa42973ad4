// What each type of mixer item makes of its value and its size.
#include "corvina/Source/Mappings/Channel/WsLevelParameterMapping.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPGCHKnob.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMLightWheel.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSDrawbar.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSLevelMeter.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSProgressIndicator.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSPushButton.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSVUMeter.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMSVeskFader.h"
#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"

namespace {

using MixerItems = MixerStage;

// In degrees, counter-clockwise about z.
float angleOf(const WsMatrix& matrix) { return std::atan2(matrix[1], matrix[0]) / measures::degrees; }

// Between the origins, in the mesh units of the first.
QPointF offsetBetween(const WsMatrix& from, const WsMatrix& to)
{
    // Elements 12 and 13 hold the translation, elements 0 and 1 the x axis, whose length is the
    // scale. With a scale of 2, origins 6 apart give 3. The offset is scaled but not rotated, so x
    // and y keep the directions of the space that both matrices lead to.
    return QPointF(to[12] - from[12], to[13] - from[13]) / std::hypot(from[0], from[1]);
}

TEST_F(MixerItems, theThemeHasAClassForEveryType)
{
    for (const auto& name : WsPMixerItem::pluginTypes() + WsPMShelfItem::pluginTypes() + QStringList("Drum Pad")) {
        const auto control = add(name);
        EXPECT_EQ(control->typeName(), name);
        EXPECT_EQ(control->sitsOnShelf(), WsPMShelfItem::pluginTypes().contains(name));
        EXPECT_TRUE(QFile::exists(control->meshPath())) << qPrintable(name);
    }
    EXPECT_EQ(WsPMixerItem::localizedPluginTypes().size(), WsPMixerItem::pluginTypes().size());
    // The theme also has classes that are no mixer items; asking for an item of such a class must
    // give nothing.
    EXPECT_FALSE(WsPMixerItem::itemOfClass(manager.themeEngine()->classInCurrentThemeForKey("Activity")));
}

TEST_F(MixerItems, aKnobTurnsAndLightsItsRingFromTheStartOrTheCentre)
{
    const auto knob = add("Round Knob", {10, 40, 12, 17});
    const auto mapping = mapToScript(knob);
    // The angle is 145.5 - 291 * value, so 0.25 gives 72.75. The ring has 33 lights, and the value
    // ends at light value * 32, with the upper bound of a range excluded: 0.75 from the centre
    // lights 16 to 24. Zero from the start lights none, whereas the centre position still shows
    // light 16.
    const struct {
        float value;
        bool fromCenter;
        float angle;
        WsLightSet lit;
    } cases[] = {
        {0, false, 145.5F, {}},
        {0.5F, false, 0, WsLightSet::range(0, 17)},
        {1, false, -145.5F, WsLightSet::range(0, 33)},
        {0.25F, true, 72.75F, WsLightSet::range(8, 17)},
        {0.5F, true, 0, WsLightSet::range(16, 17)},
        {0.75F, true, -72.75F, WsLightSet::range(16, 25)},
    };
    for (const auto& one : cases) {
        // The flag 0x4000 of the mapping makes the ring fill from the centre instead of the start.
        mapping->flags = one.fromCenter ? 0x4000 : 0;
        show(knob, one.value);
        EXPECT_NEAR(angleOf(drawn<WsRTCHKnob>(knob).knobMatrix), one.angle, 0.01);
        EXPECT_EQ(drawn(knob).litLights, one.lit) << one.value;
        EXPECT_EQ(drawn(knob).unlitLights, one.lit.others(33));
    }
}

TEST_F(MixerItems, aFaderStretchesToItsRoomWithEvenlySpacedLights)
{
    const auto fader = add("Vertical Fader", {10, 40, 2, 40});
    mapToScript(fader);
    show(fader, 1);
    // With a scaling factor of 1, the stretch checked below comes from the room of the fader
    // alone.
    ASSERT_FLOAT_EQ(fader->scalingFactor(), 1);
    const auto& item = drawn<WsRTFader>(fader);
    ASSERT_EQ(item.lightCount(), 87) << "34 blocks above the label";
    // Light 43 is the middle one of 87. At full value the knob stands half its travel above it.
    const auto middle = item.lightMatrices[43];
    EXPECT_NEAR(item.scalerMatrix[5], 3.0707548, 1e-4);
    EXPECT_NEAR(offsetBetween(middle, item.knobMatrix).y(), 0.1609484 / 2, 1e-5);
    // Lights 42 and 43 share one height and light 44 lies two steps higher, so the height does not
    // grow by one step per index.
    EXPECT_NEAR(offsetBetween(middle, item.lightMatrices[42]).y(), 0, 1e-6);
    EXPECT_NEAR(offsetBetween(middle, item.lightMatrices[44]).y(), 2 * measures::fader::lightStep, 1e-6);

    const auto lying = add("Horizontal Fader", {30, 40, 24, 17});
    mapToScript(lying);
    // Has to be a copy, because the drawn item is updated when the next value is shown.
    const auto atZero = drawn<WsRTFader>(lying).knobMatrix;
    show(lying, 1);
    const auto way = offsetBetween(atZero, drawn<WsRTFader>(lying).knobMatrix);
    EXPECT_NEAR(way.x(), 0.0415 - 0.0090516, 1e-5);
    EXPECT_NEAR(way.y(), 0, 1e-6);
}

TEST_F(MixerItems, aLevelMeterLightsUpToEachLevelAndItsPeak)
{
    const auto meter = add("Vertical Level Meter", {10, 40, 2, 40});
    mapToScript(meter);
    const auto& item = drawn<WsRTMeter>(meter);
    ASSERT_EQ(item.segmentCount(), 85);
    EXPECT_EQ(item.segmentMatrices[0], WsMatrix());
    for (int light = 0; light <= 85; ++light) {
        // Aims at the middle of a segment, so that rounding can't tip the value into its
        // neighbour. Light 0 gives 0.5 / 85 and lights one segment; the last round goes beyond 1
        // and stays at 85.
        meter->mixerItem()->setValue((float(light) + 0.5F) / 85);
        tick(meter);
        EXPECT_EQ(item.litLights, WsLightSet::range(0, std::min(light + 1, 85))) << light;
    }

    const auto input = meter->mixerItem();
    // Two values make two channels. On the left, 0.1 * 85 = 8.5 lights segments 0 to 8, and the
    // peak of 7 is held at the last segment, 84. On the right, -1 still lights the first segment.
    // The value at index 2 lies outside the count and must not show up anywhere.
    input->setNumValues(2);
    input->setValueAtIndex(0.1F, 0);
    input->setPeakValueAtIndex(7, 0);
    input->setValueAtIndex(-1, 1);
    input->setValueAtIndex(1, 2);
    tick(meter);
    auto left = WsLightSet::range(0, 9);
    left.add(84);
    EXPECT_EQ(item.litLights, left);
    EXPECT_EQ(item.rightLitLights, WsLightSet::range(0, 1));
    // 0.101 * 85 = 8.585 falls into the same segment as before, so no new calculation is asked
    // for.
    input->setValueAtIndex(0.101F, 0);
    EXPECT_FALSE(meter->needsCalculate()) << "the same light";
}

TEST_F(MixerItems, aLevelMeterFollowsTheFormatOfItsStrip)
{
    const auto meter = add("Vertical Level Meter", {10, 40, 2, 40});
    map(meter, WsLevelParameterMapping::levelMappingWithChannelParameterIndex(piano, WsLevelParameterMapping::Output));
    // Going back to one channel shows that the format is followed in both directions, not just
    // read once.
    for (const int count : {1, 2, 1}) {
        piano->setNumChannels(count);
        tick(meter);
        EXPECT_EQ(drawn<WsRTMeter>(meter).isStereo, count == 2);
    }
}

TEST_F(MixerItems, theNeedleBouncesOffItsStopAndSettles)
{
    const auto meter = add("VU Meter", {10, 40, 40, 20});
    const auto needle = std::static_pointer_cast<WsPMSVUMeter>(meter->mixerItem());
    mapToScript(meter);
    // Records the needle in each frame until it asks for no more calculation. The bound of 200
    // frames ends the loop if the needle fails to settle.
    const auto swing = [&](float value) {
        needle->setValue(value);
        std::vector<float> positions;
        for (; meter->needsCalculate() && positions.size() < 200; tick(meter))
            positions.push_back(needle->needlePosition());
        EXPECT_LT(positions.size(), 200);
        EXPECT_NEAR(needle->needlePosition(), value, 1e-4);
        return positions;
    };
    // Brings the needle to rest at zero, so that the rise starts from a known state.
    swing(0);
    const auto rise = swing(1);
    // The stop lies one ninetieth beyond full value, so the needle reaches about 1.011 before it
    // settles at 1.
    EXPECT_NEAR(std::ranges::max(rise), 91.0 / 90, 1e-5);
    EXPECT_NEAR(angleOf(drawn<WsRTVUMeter>(meter).needleMatrix), -45, 0.01);
    // Compares the third frame of both ways. If the rise had reached 0.6 by then, an equally fast
    // fall would be at 0.4, and this one must still be above 0.7.
    EXPECT_GT(swing(0).at(2), 1 - rise.at(2) + 0.3F) << "it falls more slowly";
}

TEST_F(MixerItems, dialDrawbarAndWheelMoveWithTheValue)
{
    const auto dial = add("Progress Indicator"), drawbar = add("Organ Drawbar"), wheel = add("Mod/Pitch Wheel");
    drawbar->setInvertDisplay(true);
    for (const auto& control : {dial, drawbar, wheel})
        mapToScript(control);
    show(dial, 0.25F);
    // A quarter of the range is a quarter turn, and clockwise is negative.
    EXPECT_NEAR(angleOf(drawn<WsRTProgressIndicator>(dial).needleMatrix), -90, 0.01);

    const auto inSlot = drawn<WsRTDrawbar>(drawbar).barMatrix;
    show(drawbar, 1);
    EXPECT_NEAR(offsetBetween(inSlot, drawn<WsRTDrawbar>(drawbar).barMatrix).y(), -0.0292622, 1e-5);

    // The roll of the part relative to the body, taken about x from the y axes of both matrices,
    // so that a tilt they share cancels out. remainder() brings the difference into -180 to 180
    // degrees; 350 becomes -10.
    const auto roll = [&] {
        const auto& item = drawn<WsRTSLightWheel>(wheel);
        const auto aboutX = [](const WsMatrix& matrix) { return std::atan2(matrix[6], matrix[5]); };
        return std::remainder((aboutX(item.partMatrix) - aboutX(item.bodyMatrix)) / measures::degrees, 360.0F);
    };
    EXPECT_NEAR(std::abs(roll()), 19.5, 0.01);
    show(wheel, 1);
    EXPECT_NEAR(std::abs(roll()), 25.5, 0.01);
    EXPECT_EQ(drawn(wheel).litLights.size(), 13);
}

TEST_F(MixerItems, newControlsProposeTheFirstFreeControllerOfTheirKeyboard)
{
    const auto keyboard = addKeyboard();
    ConcertWithLayout::assign(*keyboard, upper, 3);
    // Makes controls one after another and puts each on the stage before the next is created, so
    // that earlier proposals can count as taken. A control without a proposal adds no number,
    // which is why a list can be shorter than the count.
    const auto proposals = [&](const QString& type, int count) {
        const auto className = manager.themeEngine()->classInCurrentThemeForKey(type)->name;
        QList<int> numbers;
        for (int index = 0; index < count; ++index) {
            const auto control =
                std::static_pointer_cast<WsPMixerPlugin>(WsPluginFactory::pluginOfClassNamed(className));
            const bool onShelf = control->sitsOnShelf();
            const auto model = control->pluginModelInRectSitsOnShelfShelfShelfManager({2, 1, 10, 20}, onShelf,
                onShelf ? keyboard->shelf() : stage().shelfManager()->backingShelf(), *stage().shelfManager());
            control->initWithModelInStandardWorkspace(model, stage());
            stage().addViewItems({control});
            EXPECT_EQ(control->isLabelShowing(), !onShelf);
            if (const auto assigned = manager.controllerForPluginIdentity(control->identity())) {
                // On the shelf the channel is that of the keyboard, 3. Controls on the backing
                // shelf get channel 0 and are judged by their note number.
                EXPECT_EQ(assigned->channelID(), onShelf ? 3 : 0);
                numbers.append(onShelf ? assigned->controllerID() : assigned->noteNumber());
            }
        }
        return numbers;
    };
    // The third pedal gets nothing once 11 and 7 are in use, and neither does the fourth wheel
    // below. Sustain differs: 64 is proposed again although it is taken.
    EXPECT_EQ(proposals("Foot Pedal", 3), QList({11, 7}));
    EXPECT_EQ(proposals("Mod/Pitch Wheel", 4), QList<int>({WsController::PitchBend, 1, WsController::ChannelPressure}));
    EXPECT_EQ(proposals("Sustain", 2), QList({64, 64}));
    EXPECT_EQ(proposals("Foot Switch", 1), QList<int>());
    EXPECT_EQ(proposals("Drum Pad", 2), QList({36, 37}));
}

TEST_F(MixerItems, theLabelLeavesRoomForTheItemOrIsHidden)
{
    const auto knob = add("Round Knob", {10, 40, 4, 10});
    EXPECT_EQ(knob->textUnitHeight(), 5);
    EXPECT_TRUE(knob->isLabelShowing());
    // Positions count 16 to a unit. The text takes 5 of the 10 units, so the widget ends at 5.
    EXPECT_EQ(knob->displayPointLocation(), QPointF(2, 8) * 16);
    EXPECT_EQ(knob->widgetLowerRightCorner(), QPointF(4, 5) * 16);
    knob->setUnitSize({4, 7});
    // At a height of 7 the label gives way, and the item is centred in the whole 4 by 7 units.
    EXPECT_FALSE(knob->isLabelShowing());
    EXPECT_EQ(knob->displayPointLocation(), QPointF(2, 3.5) * 16);

    knob->setUnitSize({4, 20});
    knob->beginScaling();
    knob->resizePluginAndTextWithHeightDiff(100);
    // The label stops at 17 of the 20 units, which leaves 3. In the other direction, at the end,
    // one unit of text remains.
    EXPECT_EQ(knob->mixerModel().labelLocation(), 17 * 16);
    knob->setUnitRect({11, 40, 4, 20});
    EXPECT_TRUE(knob->isLabelShowing());
    knob->resizePluginAndTextWithHeightDiff(-100);
    EXPECT_EQ(knob->textUnitHeight(), 1);
}

}  // namespace
