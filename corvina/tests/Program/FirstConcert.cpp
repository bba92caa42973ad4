// A musician's first hour: the stage of the first template is played, taught a hardware knob and a button, stepped
// through and saved.
#include "corvina/tests/Program/StageOnScreen.h"
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"

namespace {

using namespace stage;

constexpr uint8_t a3 = 69;
constexpr uint8_t knobController = 74, buttonController = 85;

// Where the template has them.
constexpr QRectF keys(30, 4, 80, 7), zones(20, 16.5, 106, 3.5), firstKnob(33.6, 57, 10.8, 16.2),
    firstFader(33.2, 30.2, 7.5, 23.2), nextButton(78.6, 31.3, 10, 8.2), patchName(33, 76, 72, 10),
    kickPad(92.4, 30.2, 7.9, 10.7);
constexpr QRectF secondPatch(3.5, 73.5, 3, 2.5);

// How much a sound has of high tones.
double brightness(const Recording& sound)
{
    double steps = 0;
    for (size_t i = 1; i < sound.samples().size(); ++i)
        steps += std::abs(sound.samples()[i] - sound.samples()[i - 1]);
    return steps / double(sound.samples().size());
}

struct FirstConcert : testing::Test, StageOnScreen {
    FirstConcert() : StageOnScreen(program)
    {
        bundles.addInstalled("mda.lv2");
        bundles.addInstalled("MVerb.lv2");
        program.setEnvironment("LV2_PATH", QString::fromStdString(bundles.path("")));
    }

    void turnHardwareKnob(uint8_t value) { program.keyboard.play({0xB0, knobController, value}); }
    void pressHardwareButton()
    {
        program.keyboard.play({0xB0, buttonController, 127});
        program.keyboard.play({0xB0, buttonController, 0});
        program.sound.record(0.1);  // until it is up
    }
    // In layout mode. `use` moves what is to be learned, until it is.
    testing::AssertionResult learns(const QRectF& control, int controller, const std::function<void()>& use)
    {
        program.click(centreOf(control));
        program.click("Learn the hardware control");
        const auto number = std::to_string(controller);
        const bool isLearned = eventually([&] {
            use();
            program.keyboard.finish();
            return program.look().outline().find(number) != std::string::npos;
        });
        program.press("ctrl+l");
        return isLearned ? testing::AssertionSuccess() : testing::AssertionFailure() << "it does not learn " << number;
    }

    // The menu opens while the button is held, and stays when that is released on a submenu.
    void chooseInstrument(const QString& maker, const QString& plugIn)
    {
        const auto place = program.find("Instrument").frame.center();
        program.mouseDown("Instrument");
        program.moveMouseBy(program.find(maker).frame.center() - place);
        program.mouseUp();
        program.choose({maker, plugIn});
    }
    // Only the current one stands on a coloured bar.
    bool isCurrentInList(const QRectF& row)
    {
        const auto picture = pictureOf(row);
        return picture.pixelColor(picture.rect().center()).blue() > 80;
    }

    const TestBundles bundles;
    RunningProgram program;
};

TEST_F(FirstConcert, isPlayedTaughtSteppedThroughAndFoundAgain)
{
    program.start();
    ASSERT_TRUE(eventually([&] { return exists(lv2::PlugInScanner::cacheFile()); }));
    program.press("Return");
    program.waitForConcert();
    program.press("ctrl+3");  // to perform
    ASSERT_TRUE(shows(patchName, "TinePiano"));

    // The first key sounds and moves.
    const auto atRest = pictureOf(keys);
    program.keyboard.play({0x90, a3, 100});
    EXPECT_TRUE(program.sounds());
    EXPECT_TRUE(eventually([&] { return pictureOf(keys) != atRest; }));
    program.keyboard.play({0x80, a3, 0});
    EXPECT_TRUE(eventually([&] { return pictureOf(keys) == atRest; }));

    // So does a pad under the mouse.
    ASSERT_TRUE(program.isSilent());
    const auto beforeKick = program.sound.now();
    program.click(centreOf(kickPad));
    EXPECT_TRUE(eventually([&] { return program.sound.since(beforeKick).peak() > 0.005; }));

    // A knob that the mouse turns is heard, and shows its value.
    EXPECT_TRUE(shows(firstKnob, "Cutoff.*100"));
    const double open = brightness(program.playNote(a3, 0.5));
    program.drag(centreOf(firstKnob), {0, 200});
    EXPECT_TRUE(shows(firstKnob, "Cutoff[^1]*\\d\\d\\.\\d"));
    ASSERT_TRUE(program.isSilent()) << "the bright note's reverb";
    EXPECT_LT(brightness(program.playNote(a3, 0.5)), 0.5 * open);

    program.press("ctrl+1");  // to the layout
    EXPECT_TRUE(learns(nextButton, buttonController, [&] { pressHardwareButton(); }));
    EXPECT_TRUE(learns(firstKnob, knobController, [&] {
        for (uint8_t value = 0; value < 128; value += 4)
            turnHardwareKnob(value);
    }));

    // An instrument of another maker takes the place of the first, and the knob its tuning.
    program.press("ctrl+2");  // to edit
    chooseInstrument("Piano", "MDA ePiano");
    program.click(centreOf(firstKnob));
    program.mapTo({"MDA ePiano (1)", "MDA ePiano", "Fine Tuning"});
    program.fillIn(Control("Range Max:").number(-1), "0.75");  // its label has the same name
    program.click("Parameter Graph");
    program.click("Hard Touch");
    program.press("Escape");
    program.press("ctrl+3");
    const auto tuningAt = [&](uint8_t value) {
        turnHardwareKnob(value);
        return program.playNote(a3, 0.8).centsAbove(440, 0.2);
    };
    const double lowest = tuningAt(0);
    EXPECT_TRUE(shows(firstKnob, "0\\.000?$"));
    EXPECT_NEAR(tuningAt(127) - lowest, 75, 8) << "the range";
    EXPECT_TRUE(shows(firstKnob, "0\\.750?$"));
    EXPECT_LT(tuningAt(64) - lowest, 30) << "the curve";
    EXPECT_TRUE(shows(firstKnob, "0\\.[0-3]\\d*$"));

    // Under a held chord the button leads on to the next patch.
    const auto path = program.saveAs("Friday.concert");
    const auto valueBefore = QRegularExpression("[\\d.]+$").match(textIn(firstKnob)).captured();
    controls::keep(program.pictureOf(theStage()), "first concert");
    const auto noteBefore = program.playNote(a3, 0.8);
    program.press("ctrl+4");
    ASSERT_TRUE(program.showsNo("Panic"));
    EXPECT_FALSE(isCurrentInList(secondPatch));
    for (const uint8_t key : {60, 64, 67})
        program.keyboard.play({0x90, key, 100});
    ASSERT_TRUE(program.sounds());
    const auto beforeChange = program.sound.now();
    pressHardwareButton();
    program.sound.record(1);
    EXPECT_GT(program.sound.since(beforeChange).softest(), silence) << "no gap";
    EXPECT_TRUE(shows(patchName, "HarbourLights"));
    EXPECT_TRUE(eventually([&] { return isCurrentInList(secondPatch); }));
    EXPECT_TRUE(shows(firstFader, "Bass"));
    EXPECT_TRUE(shows(zones, "Bass"));
    for (const uint8_t key : {60, 64, 67})
        program.keyboard.play({0x80, key, 0});
    program.press("Prior Escape");

    program.press("ctrl+2");  // a performance asks before it ends
    ASSERT_EQ(program.quit(), 0);
    program.openConcert(path);
    program.press("ctrl+3");
    EXPECT_TRUE(shows(patchName, "TinePiano"));
    EXPECT_TRUE(shows(firstKnob, "Cutoff" + QRegularExpression::escape(valueBefore)));
    controls::keep(program.pictureOf(theStage()), "first concert again");
    const auto note = program.playNote(a3, 0.8);
    EXPECT_NEAR(note.peak(), noteBefore.peak(), noteBefore.peak() / 10) << "the same sound";
    EXPECT_NEAR(note.centsAbove(440, 0.2), noteBefore.centsAbove(440, 0.2), 3);
    program.press("ctrl+2");  // a performance asks before it ends
    EXPECT_EQ(program.quit(), 0);
}

}  // namespace
