// Faders, pads and meters in the real program: played through a MIDI port and with the mouse, heard and looked at.
#include "corvina/Source/Mappings/Channel/WsLevelParameterMapping.h"
#include "corvina/Source/Mappings/WsPassThroughParameterMapping.h"
#include "corvina/Source/Mixer/Models/ChannelParameters.h"
#include "corvina/tests/Program/StageOnScreen.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "pelionpro/core/tests/Stage.h"

namespace {

using namespace stage;

constexpr uint8_t faderController = 20;
constexpr uint8_t padNote = 81;  // 880 Hz
// The fader and the meter have the same height, and the checks below multiply both of their values
// by the same 0.78.
constexpr QRectF faderPlace(10, 30, 10, 56), meterPlace(25, 30, 10, 56), padPlace(40, 66, 16, 20);
constexpr QRectF knobPlace(70, 60, 16, 24);
const QColor firstColor(0xF2, 0xB5, 0x44), secondColor(0xB9, 0x8A, 0xF0);

// Writes a concert of two patches that play a sine, with a fader for its volume and a meter for its level.
struct ConcertAuthor : Stage, ConcertWithLayout {
    using OpenConcert::document;

    // The controls at the end of this type are on the stage before this body starts, because
    // member initialisers run first. The body then joins the two bases on one document, assigns
    // the hardware, fills the patches and saves.
    explicit ConcertAuthor(const QString& path)
    {
        // The Stage's own document is deleted and its pointer replaced in one step, so that from
        // here on both bases work on the concert's document.
        PnDocumentDelete(std::exchange(Stage::document, document.pelionDocument()));
        PnDocumentSetActiveDocument(document.pelionDocument());
        stage().stopDrawing();
        assign(*addKeyboard({18, 1, 110, 18}), Port::all(), 0);
        manager.hardwareSetup()->setPluginIdentityForController(
            fader->identity(), WsController(Port::all(), 0, faderController, WsController::Absolute));
        manager.createAssignmentForPluginIdentityAndControllerOutputController(
            pad->identity(), WsController::controllerWithNote(Port::all(), 0, padNote, 0));

        // The first patch is filled last, because fill() selects its patch: so the concert is
        // saved with the first one selected.
        fill(addPatch("Second"), "Organ", secondColor);
        fill(patch, "Piano", firstColor);
        document.concert()->resetCurrentPatchNumbers();
        document.concert()->reorderPatchChangeNumbers();
        DocumentError error;
        EXPECT_TRUE(document.saveToURLForSaveOperation(path, WsDocument::SaveOperation::SaveTo, &error));
    }
    // The bases are destroyed after this body, Stage as the last of them. By then it must no
    // longer hold the pointer to the concert's document.
    ~ConcertAuthor() { Stage::document = nullptr; }

    void fill(const std::shared_ptr<WsPatch>& node, const QString& label, const QColor& color)
    {
        select(node);
        const auto channel = add(WsChannelType::Instrument, node);
        EXPECT_TRUE(channel->setCurrentPlugInIndexForSlot(plugIn("SAM1"), 0));
        // The fader and the knob are mapped to the same volume, so that moving one changes what
        // the other stands for. The meter reads the output level of the same channel.
        node->setMappingAtIndexForPluginIdentity(
            WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, BaseplateParameter::Volume), 0,
            fader->identity());
        node->setMappingAtIndexForPluginIdentity(
            WsBaseplateParameterMapping::mappingWithChannelParameterIndex(channel, BaseplateParameter::Volume), 0,
            knob->identity());
        node->setMappingAtIndexForPluginIdentity(
            WsLevelParameterMapping::levelMappingWithChannelParameterIndex(channel, WsLevelParameterMapping::Output), 0,
            meter->identity());
        fader->reloadAttributeDictionary();
        fader->setCustomLabel(label);
        fader->setObjectColor(color);
        fader->setOverrideObjectColor(true);
        fader->setControllerBehavior(1);
    }

    MixerControl fader = addMixerControl(stage(), "Vertical Fader", faderPlace);
    MixerControl meter = addMixerControl(stage(), "Vertical Level Meter", meterPlace);
    MixerControl pad = addMixerControl(stage(), "Drum Pad", padPlace);
    MixerControl knob = addMixerControl(stage(), "Round Knob", knobPlace);
};

struct MixerControlsOnStage : testing::Test, StageOnScreen {
    // Bases are constructed before members, so StageOnScreen receives a reference to a program
    // that does not exist yet and can do no more than keep it.
    MixerControlsOnStage() : StageOnScreen(program)
    {
        const auto path = program.pathOf("Controls.concert");
        // A temporary, which is gone at the end of this statement: the author's documents are
        // closed before the program opens the file.
        ConcertAuthor {path};
        program.openConcert(path);
        program.press("ctrl+3");  // to perform
    }

    // How much of the height above the control's label has a pixel that fits.
    double shareOf(const QRectF& place, const std::function<bool(const QColor&)>& fits)
    {
        const auto part = pictureOf(place.adjusted(0, 6, 0, 0));
        int rows = 0;
        for (int y = 0; y < part.height(); ++y) {
            bool isFound = false;
            for (int x = 0; x < part.width(); ++x)
                isFound = isFound || fits(part.pixelColor(x, y));
            // A row counts once, however many of its pixels fit, so the width of the lit strip
            // does not matter.
            rows += isFound;
        }
        return double(rows) / part.height();
    }
    double shareIn(const QRectF& place, const QColor& color)
    {
        return shareOf(place, [&](const QColor& pixel) {
            // The hues of the two colors are about 39 and 268, far enough from 0 and 360 that a
            // plain difference will do. The limits for saturation and value leave out grey and dim
            // pixels.
            return std::abs(pixel.hue() - color.hue()) < 30 && pixel.saturation() > 80 && pixel.value() > 190;
        });
    }
    // Lit from its lower end to the cap.
    testing::AssertionResult showsFader(double value, const QColor& color = firstColor)
    {
        double share = 0;
        // A full fader lights 0.78 of the rows. At 90 of 127 the expected share is 0.709 * 0.78 =
        // 0.55, and anything from 0.49 to 0.61 passes. The last share is kept for the failure
        // message.
        if (eventually([&] { return std::abs((share = shareIn(faderPlace, color)) - value * 0.78) < 0.06; }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << "the lit share is " << share;
    }
    void moveHardwareFader(uint8_t value) { program.keyboard.play({0xB0, faderController, value}); }
    bool soundsAt(double level) const
    {
        // The tolerance is 5% of the level asked for, so quiet levels are checked as strictly as
        // loud ones. A level of zero cannot be asked for, as it is the divisor; isSilent() is
        // there for that.
        return eventually([&] { return std::abs(program.sound.left() / level - 1) < 0.05; });
    }

    RunningProgram program;
};

TEST_F(MixerControlsOnStage, hardwareAndMouseMoveTheFaderAndTheVolume)
{
    // The key is never released, so one held note serves for all the levels that follow.
    program.keyboard.play({0x90, 69, 60});
    ASSERT_TRUE(program.sounds());
    program.sound.record(0.3);
    const double unity = program.sound.left();
    EXPECT_TRUE(showsFader(90.0 / 127));

    // The amplitude is the square of the fader's position.
    moveHardwareFader(45);
    EXPECT_TRUE(soundsAt(unity / 4));
    EXPECT_TRUE(showsFader(45.0 / 127));
    // From 90 to 127 the amplitude grows by (127 / 90)² = 1.99, which is within the tolerance of
    // twice as loud.
    moveHardwareFader(127);
    EXPECT_TRUE(soundsAt(unity * 2));
    EXPECT_TRUE(showsFader(1));

    // The drag starts from the top position and ends at half of it. A quarter of the loudest
    // amplitude, unity * 2, is unity / 2.
    program.drag(centreOf(faderPlace), {0, 125});
    EXPECT_TRUE(soundsAt(unity / 2));
    EXPECT_TRUE(showsFader(0.5));
    moveHardwareFader(0);
    EXPECT_TRUE(program.isSilent());
    EXPECT_TRUE(showsFader(0));
    // showsFader(0) overlooks dim pixels. This looks for any reddish tint, however dark, that the
    // first color might leave on the emptied fader.
    const auto isWarm = [](const QColor& pixel) { return pixel.red() > pixel.blue() + 10; };
    EXPECT_LT(shareOf(faderPlace, isWarm), 0.2) << "no glow stays behind";

    // Program changes count from 0, so this is the second patch. Its volume was not touched by the
    // moves above, and the fader must jump back to 90 of 127 in the other color.
    program.keyboard.play({0xC0, 1});
    EXPECT_TRUE(showsFader(90.0 / 127, secondColor));
    program.press("ctrl+2");  // to edit
    EXPECT_TRUE(program.showsValue({"mixer", "Volume"}, "0.0"));
    // A quarter of the amplitude is 20 * log10(1 / 4) = -12.04 dB, shown as -12.0.
    moveHardwareFader(45);
    EXPECT_TRUE(program.showsValue({"mixer", "Volume"}, "-12.0"));
    program.drag(Control {"mixer", "Volume"}.at(0.5, 0.6), {0, 400});
    EXPECT_TRUE(showsFader(0, secondColor)) << "it follows the mixer";
}

TEST_F(MixerControlsOnStage, aRangeThatIsNarrowedInTheInspectorIsHeard)
{
    program.press("ctrl+2");  // to edit
    program.click(centreOf(faderPlace));
    program.click({"Screen Control Inspector", "Volume"});
    program.doubleClick(Control("Range Max:").number(-1));  // its label has the same name
    program.press("ctrl+a");
    program.type("0.0 dB");
    program.press("Return");
    // The note begins after the edit and before the fader is moved, so `unity` is the level at an
    // untouched volume of 0 dB.
    program.keyboard.play({0x90, 69, 60});
    ASSERT_TRUE(program.sounds());
    program.sound.record(0.3);
    const double unity = program.sound.left();
    // The fader goes to silence first, so that the level at its upper end is one it has moved to
    // and not the one it began with.
    moveHardwareFader(0);
    EXPECT_TRUE(program.isSilent());
    moveHardwareFader(127);
    EXPECT_TRUE(soundsAt(unity)) << "the fader's end is no louder any more";
}

TEST_F(MixerControlsOnStage, aDragTurnsAKnobButInEditModeTheFirstOnlySelectsIt)
{
    program.keyboard.play({0x90, 69, 60});
    ASSERT_TRUE(program.sounds());
    program.sound.record(0.3);
    const double unity = program.sound.left();
    // The knob is turned down to silence, so that any later turn upwards can be heard.
    program.drag(centreOf(knobPlace), {0, 300});
    ASSERT_TRUE(program.isSilent());

    program.press("ctrl+2");  // to edit
    program.drag(centreOf(knobPlace), {0, -100});
    // Half a second is recorded and its peak checked, so that a late reaction to the first drag
    // would be noticed too.
    EXPECT_LT(program.sound.record(0.5).peak(), silence);
    // The same drag again: the knob is selected now, and this time it turns.
    program.drag(centreOf(knobPlace), {0, -100});
    EXPECT_TRUE(eventually([&] { return program.sound.left() > unity / 10; }));
}

TEST_F(MixerControlsOnStage, aPadPlaysItsNoteAndTheMeterFollowsTheSound)
{
    // Any hue counts here, as long as the pixel is strong and bright.
    const auto meterShare = [&] {
        return shareOf(meterPlace, [](const QColor& pixel) { return pixel.saturation() > 100 && pixel.value() > 150; });
    };
    program.mouseDown(centreOf(padPlace));
    ASSERT_TRUE(program.sounds());
    const auto heard = program.sound.record(0.7);
    // The first 0.2 s are skipped, as the tone is still beginning there. Nearly all of the peak
    // must come from 880 Hz, which shows that the pad played its own note.
    EXPECT_GT(heard.levelOf(880, 0.2), heard.peak() * 0.9);
    EXPECT_TRUE(
        eventually([&] { return shareOf(padPlace, [](const QColor& pixel) { return pixel.value() > 150; }) > 0.6; }));

    // Each light has a gap of a fifth above it.
    moveHardwareFader(127);
    ASSERT_TRUE(soundsAt(heard.peak() * 2));
    // The meter is full at an amplitude of 1 and cannot show more. Below that it is linear: 0.5
    // would light 0.5 * 0.78 = 0.39 of the rows.
    const double expected = std::min(program.sound.left(), 1.0) * 0.78;
    EXPECT_TRUE(eventually([&] { return std::abs(meterShare() - expected) < 0.08; }))
        << meterShare() << ' ' << expected;
    // The pad holds its note for as long as the mouse button is down, so the release must end both
    // the sound and the light.
    program.mouseUp();
    EXPECT_TRUE(program.isSilent());
    EXPECT_TRUE(eventually([&] { return meterShare() < 0.08; }));
}

}  // namespace
