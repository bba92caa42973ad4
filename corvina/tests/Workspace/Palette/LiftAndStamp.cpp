// The look of one screen control, given to others.
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"
#include "corvina/Source/Workspace/Palette/WsLiftStampBoard.h"
#include "corvina/tests/Workspace/Editing/EditedStage.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"

namespace {

// Checks what a shared board carries over when it lifts the look of one control and stamps it on
// others. boardWith() gives the board the extended object types of some controls, and the lift()
// or stamp() that follows works on that list, so the helper has to be called again before each of
// them. The lifted look stays in the shared instance between the two calls. The destructor
// releases that instance, which keeps a look from reaching the next test.
struct LiftAndStamp : EditedStage {
    LiftAndStamp() { select(patch); }
    ~LiftAndStamp() override { WsLiftStampBoard::releaseSharedInstance(); }

    WsLiftStampBoard& boardWith(const Controls& controls)
    {
        QList<QVariantMap> objects;
        for (const auto& control : controls)
            objects.append(control->extendedObjectType());
        auto& board = WsLiftStampBoard::sharedInstance();
        board.setPluginObjects(objects);
        return board;
    }
};

}  // namespace

TEST_F(LiftAndStamp, colourAndSizeAreStampedWhereTheyFitInOneStep)
{
    const auto lifted = place<WsPActivityPlugin>({20, 40, 16, 16}), middle = place<WsPActivityPlugin>({60, 40, 8, 8}),
               corner = place<WsPActivityPlugin>({130, 40, 8, 8});
    EXPECT_FALSE(boardWith({}).isStampAvailable());
    lifted->setOverrideObjectColor(true);
    lifted->setObjectColor(Qt::green);
    settle();
    // The list names middle first, so simply taking its first object would lift the wrong look.
    // Both begin at y = 40, but their heights are 16 and 8.
    boardWith({middle, lifted}).lift();  // the one further up
    ASSERT_TRUE(boardWith({middle, corner}).isStampAvailable());
    boardWith({middle, corner}).stamp();
    settle();
    EXPECT_EQ(middle->unitRect(), QRectF(60, 40, 16, 16));
    // At x = 130 a width of 16 would reach 146, beyond the 140 blocks of the stage, so the size is
    // refused here while the colour below is still taken.
    EXPECT_EQ(corner->unitRect(), QRectF(130, 40, 8, 8));
    for (const auto& control : {middle, corner}) {
        EXPECT_TRUE(control->overrideObjectColor());
        EXPECT_EQ(control->objectColor(), QColor(Qt::green));
    }
    // One step has to take back the new size of one control and the new colour of the other.
    undoStep();
    EXPECT_EQ(middle->unitRect(), QRectF(60, 40, 8, 8));
    EXPECT_FALSE(corner->overrideObjectColor());
}

TEST_F(LiftAndStamp, aFaderTakesTheLookOfAKnob)
{
    const auto knob = addMixerControl(stage(), "Round Knob", {20, 40, 14, 24});
    const auto fader = addMixerControl(stage(), "Vertical Fader", {60, 30, 8, 30});
    knob->setOverrideObjectColor(true);
    knob->setObjectColor(Qt::red);
    knob->setOverrideLabelColor(true);
    knob->setLabelColor(Qt::yellow);
    knob->setTextAlignment(WsLabelAlignment::Left);
    knob->setLabelLocation(80);
    settle();
    boardWith({knob}).lift();
    boardWith({fader}).stamp();
    settle();
    // The place stays that of the fader; only the width and height come from the knob.
    EXPECT_EQ(fader->unitRect(), QRectF(60, 30, 14, 24));
    EXPECT_EQ(fader->objectColor(), QColor(Qt::red));
    EXPECT_EQ(fader->labelColor(), QColor(Qt::yellow));
    EXPECT_EQ(fader->textAlignment(), WsLabelAlignment::Left);
    EXPECT_EQ(fader->labelLocation(), knob->labelLocation());
}

TEST_F(LiftAndStamp, aTextGivesOthersNeitherItsSizeNorItsColours)
{
    const auto text = place<WsPTextPlugin>({20, 40, 30, 16});
    const auto lamp = place<WsPActivityPlugin>({60, 40, 8, 8});
    const auto color = lamp->objectColor();
    boardWith({text}).lift();
    boardWith({lamp}).stamp();
    settle();
    EXPECT_EQ(lamp->unitSize(), QSizeF(8, 8));
    EXPECT_EQ(lamp->objectColor(), color);
}

TEST_F(LiftAndStamp, aTextThatIsStillEmptyTakesTheStyleOfAnother)
{
    const auto styled = place<WsPTextPlugin>({20, 40, 30, 16}), empty = place<WsPTextPlugin>({60, 40, 20, 16});
    const TextAttributes attributes {TextAttributes::fontFromString("Sans,30"), Qt::yellow, TextAlignment::Center};
    styled->setText(AttributedString::styled("Verse", attributes));
    styled->setBackgroundColor(Qt::darkBlue);
    settle();
    boardWith({styled}).lift();
    boardWith({empty}).stamp();
    settle();
    // Only the style travels: the word "Verse" must not come along, and the size stays 20 by 16
    // instead of becoming 30 by 16.
    EXPECT_EQ(empty->text(), AttributedString());
    EXPECT_EQ(empty->textAttributes(), attributes);
    EXPECT_EQ(empty->backgroundColor(), QColor(Qt::darkBlue));
    EXPECT_EQ(empty->unitSize(), QSizeF(20, 16));
}
