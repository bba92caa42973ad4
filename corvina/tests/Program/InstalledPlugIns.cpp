// Somebody has installed plug-ins of other makers.
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"

#include "corvina/tests/Program/RunningProgram.h"
#include "platform/base/Sanitizers.h"

namespace {

using namespace stage;

// Runs the whole program against a folder of plug-in bundles and judges it by the controls it
// shows and the sound it makes. The folder is announced through LV2_PATH before the program
// starts, so a test first adds its bundles, then opens a concert with openConcertWith, and only
// then picks from a slot's menu with choose. Notes go in as raw MIDI bytes.
struct InstalledPlugIns : testing::Test {
    InstalledPlugIns() { program.setEnvironment("LV2_PATH", QString::fromStdString(bundles.path(""))); }

    // Returns when that many have been found.
    void openConcertWith(const char* plugIns)
    {
        // The manager's count, such as "36 plug-ins", serves as the signal that the search is
        // over, since the entries of a slot's menu depend on it.
        program.openConcert();
        program.choose({"File", "Plug-in Manager…"});
        EXPECT_TRUE(program.shows(plugIns));
        program.press("alt+F4");
        // Waiting until the count has gone keeps the next click or key from landing in the
        // manager's window.
        EXPECT_TRUE(program.showsNo(plugIns));
    }
    // The menu opens while the button is held, and stays when that is released on a submenu.
    void choose(const QString& slot, const QStringList& path)
    {
        // The pointer moves by distances, so the slot's centre is noted first and taken away from
        // the entry's centre. The entry can be looked up only after the button is down, as the
        // menu does not exist before.
        const auto place = program.find(slot).frame.center();
        program.mouseDown(slot);
        program.moveMouseBy(program.find(path.first()).frame.center() - place);
        program.mouseUp();
        // A path of one name is finished with the release. A longer one, such as Piano and then
        // MDA ePiano, goes on in the submenu that stayed open.
        if (path.size() > 1)
            program.choose(path);
    }

    // Declared before the program, so the folder exists when the program is set up and is removed
    // only after the program has gone.
    const TestBundles bundles;
    RunningProgram program;
};

TEST_F(InstalledPlugIns, anElectricPianoIsFoundPlayedAndSaved)
{
    bundles.addInstalled("mda.lv2");
    openConcertWith("36 plug-ins");

    choose("Instrument", {"Piano", "MDA ePiano"});
    EXPECT_TRUE(program.showsValue("Instrument", "MDA ePiano"));
    EXPECT_TRUE(program.showsValue({"mixer", "Volume"}, "-12.0")) << "a loud chord would clip";
    choose("Insert 1", {"Reverb: MDA Ambience"});
    EXPECT_TRUE(program.showsValue("Insert 1", "MDA Ambience"));
    // Key 69 is the A at 440 Hz. Its octave at 880 Hz must have more than a hundredth of its
    // level: with 0.02 at 440 Hz, more than 0.0002 is needed.
    const auto isPiano = [&] {
        const auto note = program.playNote(69, 1);
        // It is no sine, as a sampler without an instrument is.
        return note.levelOf(440, 0.3) > 0.005 && note.levelOf(880, 0.3) > 0.01 * note.levelOf(440, 0.3);
    };
    EXPECT_TRUE(isPiano());

    // A chord rings on without a gap when the patch changes, until it is let go.
    const std::array<uint8_t, 3> chord {60, 64, 67};
    // 0x90 is a note-on in the first MIDI channel, here with velocity 100. No key is released
    // before the patch has changed.
    for (const uint8_t key : chord)
        program.keyboard.play({0x90, key, 100});
    // The chord must be heard before the start is taken, or the silence ahead of it would count as
    // a gap.
    EXPECT_TRUE(program.sounds());
    const auto start = program.sound.now();
    program.click({"Patch List", "Warm Pad"});
    ASSERT_TRUE(program.shows({"mixer", "Warm Pad"}));
    // The softest moment since the click is what matters: a short dropout during the change fails
    // here even if the chord comes back.
    EXPECT_GT(program.sound.since(start).softest(), 0.001);
    // The keys are let go while another patch is selected, so the releases must still reach the
    // patch that plays the chord.
    for (const uint8_t key : chord)
        program.keyboard.play({0x80, key, 0});
    EXPECT_TRUE(program.isSilent());
    program.click({"Patch List", "Electric Piano"});
    EXPECT_TRUE(program.showsValue("Instrument", "MDA ePiano"));

    // The program is ended and started again with the saved concert, so the second isPiano hears
    // what was read from the file and not what was still in memory.
    const auto path = program.saveAs("Stage Piano.concert");
    EXPECT_EQ(program.quit(), 0);
    program.openConcert(path);
    EXPECT_TRUE(program.shows("Instrument"));
    EXPECT_TRUE(isPiano());
}

TEST_F(InstalledPlugIns, oneWithAWindowOfItsOwnLeavesTheStageVisible)
{
    bundles.add("window", TestBundles::Sound | TestBundles::Window);
    openConcertWith("1 plug-ins");
    choose("Insert 1", {"Test window: 1/2"});
    EXPECT_TRUE(program.shows("Plug-in"));
    // Looks at the keys near the lower edge of the stage: a picture 800 pixels high is read in row
    // 760. Two places 8 pixels apart are tried, so that a dark line between two keys at one of
    // them does not matter. A covered stage would show neither bright.
    EXPECT_TRUE(eventually([&] {
        const auto picture = program.pictureOf(theStage());
        const int keys = picture.height() * 19 / 20;
        return qGray(picture.pixel(picture.width() / 2, keys)) > 150
            || qGray(picture.pixel(picture.width() / 2 + 8, keys)) > 150;
    }));
}

TEST_F(InstalledPlugIns, aSynthesisersOwnWindowTeachesAKnobOnStage)
{
    bundles.addInstalled("Nekobi.lv2");
    openConcertWith("1 plug-ins");
    // The order of modes matters: the knob is placed in the layout, gets its parameter in edit
    // mode and is turned in performance.
    program.press("ctrl+1");  // to the layout
    program.click("Panel Controls");
    program.dragTo({"Palette", "Round Knob"}, theStage().at(0.3, 0.2));

    program.press("ctrl+2");  // to edit
    choose("Instrument", {"Synthesiser: Nekobi"});
    program.click({"Workspace", "round knob"});
    program.learn("Learn the parameter", "Volume in Nekobi", [&] {
        // The knob is given as a place within the plug-in's window, as fractions of its width and
        // height.
        const auto volume = Control("Plug-in").at(0.893, 0.62);
        program.drag(volume, {0, 20});
        // Dragging back by the same distance leaves the volume about where it was, so the note
        // that follows can be heard.
        program.drag(volume, {0, -20});
    });
    EXPECT_GT(program.playNote(57, 0.3).peak(), 0.01);
    program.press("ctrl+3");  // to perform
    program.keyboard.play({0x90, 57, 100});
    EXPECT_TRUE(program.sounds());
    // Key 57 is still held, so the silence can come only from the knob on the stage.
    program.drag({"Workspace", "Volume in Nekobi"}, {0, 300});
    EXPECT_TRUE(program.isSilent());
}

TEST_F(InstalledPlugIns, oneThatSoundsWithoutAKeyEndsAtAPanicAndWithItsPatch)
{
    bundles.add("drone", TestBundles::Midi);
    openConcertWith("1 plug-ins");
    choose("Instrument", {"Synthesiser: Test drone: 1/2"});
    // No key has been played yet: the plug-in sounds by itself, which is why releasing keys cannot
    // silence it.
    EXPECT_TRUE(program.sounds());
    program.press("ctrl+period");
    EXPECT_TRUE(program.isSilent());
    program.keyboard.play({0x90, 69, 100});
    EXPECT_TRUE(program.sounds());
    program.keyboard.play({0x80, 69, 0});
    // The key is already up, so what must end here is the plug-in's own sound, together with its
    // patch.
    program.click({"Patch List", "Warm Pad"});
    EXPECT_TRUE(program.isSilent());
    program.click({"Patch List", "Electric Piano"});
    EXPECT_TRUE(program.sounds());
}

TEST_F(InstalledPlugIns, oneThatHangsWhilePlayingIsLeftOut)
{
    bundles.add("stuck", TestBundles::Sound);
    openConcertWith("1 plug-ins");
    choose("Insert 1", {"Test stuck: 1/2"});
    EXPECT_TRUE(program.showsValue("Insert 1", "Test stuck: 1/2"));
    program.keyboard.play({0x90, 69, 100});
    program.click("OK");  // to the message that tells of it
    program.keyboard.play({0x90, 69, 100});  // the first note may have died away
    if (!CORVINA_THREAD_SANITIZER)  // which may hold the signal back that ends the hanging
        EXPECT_TRUE(program.sounds());
    // Saving and quitting must work with the hung plug-in still in its slot, so that the user's
    // work is not lost.
    program.saveAs("Rescued.concert");
    EXPECT_EQ(program.quit(), 0);
}

#if !CORVINA_THREAD_SANITIZER  // which may hold the signal back that ends the hanging
TEST_F(InstalledPlugIns, oneThatHasHungComesBackOnceItIsChosenAgain)
{
    bundles.add("late", TestBundles::Midi);
    openConcertWith("1 plug-ins");
    // Kept in a variable because the same entry is chosen twice, the second time to bring the
    // plug-in back.
    const QStringList late {"Synthesiser: Test late: 1/2"};
    choose("Instrument", late);
    EXPECT_TRUE(program.showsValue("Instrument", "Test late: 1/2"));
    program.press("alt+F4");  // its window
    program.keyboard.play({0x90, 69, 100});
    program.click("OK");  // to the message that tells of it
    // With the key released, the sound after the second choice comes from the plug-in alone and
    // not from a note that was left over.
    program.keyboard.play({0x80, 69, 0});
    EXPECT_TRUE(program.isSilent());
    choose("Instrument", late);
    EXPECT_TRUE(program.sounds());
}
#endif

}  // namespace
