// One musician as a band: a backing track with parts, and phrases that are recorded on stage and repeated.
#include <signal.h>

#include "corvina/tests/Program/StageOnScreen.h"
#include "platform/testing/AudioChunks.h"
#include "platform/testing/Command.h"

namespace {

using namespace stage;

// Each part of the song is one tone, two minutes long, and begins with a marker.
std::string songWithParts(const std::vector<std::pair<std::string, int>>& parts)
{
    // A part has 120 * 8000 = 960000 frames. The low rate keeps these long songs small.
    constexpr uint32_t songRate = 8000, length = 120 * songRate;
    std::string sound, cues, labels = "adtl";
    for (uint32_t number = 0; const auto& [name, frequency] : parts) {
        const uint32_t frame = number * length;
        // The frame is computed before the number is raised, so markers are numbered from 1 while
        // the first begins at frame 0. The second part gets number 2 and frame 960000.
        cues += little(++number, frame, "data", uint32_t(0), uint32_t(0), frame);
        // The label finds its marker by the number, which must therefore be the one that was just
        // written to the cue. The name ends with a zero byte.
        labels += waveChunk("labl", little(number, name, uint8_t(0)));
        // Raw samples have no header, so the parts can simply be joined. Their format must agree
        // with the one given to waveFormat() below: one channel, 16 bits, 8000 Hz.
        sound += outputOf(
            "sox -n -r 8000 -c 1 -b 16 -e signed -t raw - synth 120 sine " + std::to_string(frequency) + " gain -9");
    }
    return waveFile(waveFormat(1, 1, 16, songRate) + waveChunk("data", sound)
        + waveChunk("cue ", little(uint32_t(parts.size())) + cues) + waveChunk("LIST", labels));
}

struct PlayingAlong : testing::Test {
    // Leaves the program in the layout mode, so a caller has to change the mode before it edits or
    // performs.
    void addToStage(const char* name, double x, double y)
    {
        program.press("ctrl+1");  // to the layout
        program.click("Panel Controls");
        program.dragTo({"Palette", name}, theStage().at(x, y));
    }
    testing::AssertionResult waveformShows(const QString& part)
    {
        QString read;
        const bool isShown = eventually([&] {
            const auto picture = program.pictureOf({"Workspace", "waveform"});
            const int height = picture.height();
            // The strip runs from 20% to 45% of the height: in a picture of 200 pixels, rows 40 to
            // 89. It is enlarged four times before its text is read, as small letters are hard to
            // recognise.
            const auto names = picture.copy(0, height / 5, picture.width(), height / 4);  // below the times
            read = controls::readText(names.scaledToWidth(4 * names.width(), Qt::SmoothTransformation));
            return read.contains(part);
        });
        return isShown ? testing::AssertionSuccess() : testing::AssertionFailure() << "it says " << read.toStdString();
    }
    bool hears(double frequency) const
    {
        // Each attempt records anew, so a tone that was heard before a change does not count for
        // long.
        return eventually([&] { return program.sound.record(0.6).levelOf(frequency) > 0.1; });
    }

    RunningProgram program;
};

TEST_F(PlayingAlong, aSongGoesOnFromItsNextPartAtAPressOnStage)
{
    // Each part has its own pitch, so that a test can hear where the song is.
    program.home().write("River Song.wav", songWithParts({{"Verse", 440}, {"Chorus", 550}, {"Bridge", 660}}));
    program.openConcert();
    program.click({"Patch List", "Untitled Concert"});  // for all patches
    program.choose({"Channel strip actions", "Import Audio Files…"});
    program.click("River Song.wav");
    program.click("Import");
    EXPECT_TRUE(program.shows({"mixer", "River Song"}));
    addToStage("Waveform", 0.4, 0.3);
    addToStage("Button", 0.7, 0.3);
    addToStage("Button", 0.85, 0.3);

    program.press("ctrl+2");  // to edit
    program.click({"Workspace", "waveform"});
    program.mapTo({"River Song (1)", "Playback"});
    program.click(Control {"Workspace", "button"}.number(0));
    program.mapTo({"River Song (1)", "Playback", "Play"});
    program.doubleClick({"mixer", "Instrument"});
    program.click(Control {"Workspace", "button"}.number(1));
    const auto inWindow = [](const char* control) {
        return Control {"Software Instrument [River Song]: Playback", control}.number(-1);
    };
    // The parameter is learned by using it, so this click also moves the song on to its second
    // part.
    program.learn("Learn the parameter", "Next Marker in Playback", [&] { program.click(inWindow("Next Marker")); });
    // Undoes the step that the learning caused. Without it the stage would begin at "Chorus".
    program.click(inWindow("Return to Start"));
    program.press("ctrl+w");

    program.press("ctrl+3");  // to perform
    const Control play {"Workspace", "Play in Playback"};
    const Control next {"Workspace", "Next Marker in Playback"};
    EXPECT_TRUE(waveformShows("Verse"));
    // The song stands still here, so the step can only be seen. The sound that follows shows that
    // playing starts from the new place.
    program.click(next);
    EXPECT_TRUE(waveformShows("Chorus"));
    program.click(play);
    EXPECT_TRUE(hears(550));
    // The same step while the song plays: it must go on sounding, from the third part.
    program.click(next);
    EXPECT_TRUE(hears(660));
    program.click(play);
    EXPECT_TRUE(program.isSilent());
}

TEST_F(PlayingAlong, aButtonEndsTheSongThatPlaysAndStartsItsOwn)
{
    program.home().write("Entrance.wav", songWithParts({{"Verse", 440}}));
    program.home().write("Jingle.wav", songWithParts({{"Verse", 660}}));
    program.openConcert();
    program.click({"Patch List", "Untitled Concert"});  // for all patches
    for (const char* song : {"Entrance.wav", "Jingle.wav"}) {
        program.choose({"Channel strip actions", "Import Audio Files…"});
        program.click(song);
        program.click("Import");
    }
    addToStage("Button", 0.7, 0.3);
    program.press("ctrl+2");  // to edit
    program.click({"Workspace", "button"});
    program.mapTo({"Jingle (2)", "Playback", "Play"});
    // The button gets a second mapping beside the first, so that one press both stops what plays
    // and starts its own song.
    program.click("Add a new mapping");
    program.click({"Screen Control Inspector", "Actions"});
    program.press("Right");
    program.type("Stop");
    EXPECT_TRUE(program.shows({"Screen Control Inspector", "Action: Stop"}));
    program.click({"mixer", "Entrance", "Entrance"});
    program.click("Play Song");
    EXPECT_TRUE(hears(440));

    program.press("ctrl+3");  // to perform
    program.click({"Workspace", "Play in Playback"});
    EXPECT_TRUE(hears(660));
    // Hearing 660 Hz alone would also fit two songs at once, so the first one's tone must be gone.
    EXPECT_LT(program.sound.record(0.6).levelOf(440), 0.01);
}

TEST_F(PlayingAlong, aSongThatIsChosenWithCtrlComesWithoutTheFolderWhosePathWasTyped)
{
    // The third song is never chosen. It would come along if the folder itself were imported.
    for (const char* song : {"Market", "Rain", "Sea"})
        program.home().write(std::string("Songs/") + song + ".wav", songWithParts({{"Verse", 440}}));
    program.openConcert();
    const auto typeInDialog = [&](const QString& path) {
        program.choose({"Channel strip actions", "Import Audio Files…"});
        // Waits until the dialog is there; text typed earlier would go to the main window.
        program.find("Cancel");
        program.type(program.pathOf(path));
    };
    typeInDialog("Songs/Rain.wav");
    program.press("Return");
    EXPECT_TRUE(program.shows({"mixer", "Rain"}));
    typeInDialog("Songs/");
    program.press("Escape");  // closes the list of completions
    // Ctrl adds to what is selected already, and the typed path has left the folder in play.
    program.click({"Files", "Market.wav"}, "ctrl");
    program.click("Import");
    EXPECT_TRUE(program.shows({"mixer", "Market"}));
    EXPECT_TRUE(program.showsNo({"mixer", "Sea"}));
}

// Its notes as letters, one for each change.
std::string melodyOf(const Recording& sound)
{
    std::string melody;
    // Looks at a new place every 0.1 s and stops half a second before the end, so that enough
    // sound is left to measure.
    for (double time = 0; time + 0.5 < sound.seconds(); time += 0.1) {
        const double a = sound.levelOf(440, time);
        const double e = sound.levelOf(659.3, time);
        // A letter needs a tone that is audible and three times as strong as the other. With 0.02
        // and 0.004 it is clear; with 0.02 and 0.01, where one note fades into the next, nothing
        // is written. Repeats are dropped, so A, A, E, E becomes "AE".
        if (std::max(a, e) > 0.005 && std::max(a, e) > 3 * std::min(a, e) && !melody.ends_with(a > e ? 'A' : 'E'))
            melody += a > e ? 'A' : 'E';
    }
    return melody;
}

TEST_F(PlayingAlong, aPhraseIsRecordedWithAPedalAndRepeated)
{
    // A pedal that is pressed and let go. The same gesture teaches the button its controller and
    // later starts and ends the recording.
    const auto press = [&] {
        program.keyboard.play({0xB0, 80, 127});
        program.keyboard.play({0xB0, 80, 0});
    };
    program.openConcert();
    addToStage("Button", 0.8, 0.3);
    program.learn("Learn the hardware control", "80 (General Purpose 5), ", press);
    program.press("ctrl+2");  // to edit
    program.click({"Patch List", "Electric Piano"});
    program.click({"mixer", "Insert 1"});
    program.choose({"Loopback"});
    program.click({"Workspace", "button"});
    program.mapTo({"Electric Piano (1)", "Loopback", "Record"});

    program.press("ctrl+3");  // to perform
    const Control record {"Workspace", "Record in Loopback"};
    press();
    EXPECT_TRUE(program.showsValue(record, "On"));
    // These are the 440 and 659.3 Hz that melodyOf() listens for.
    for (const uint8_t note : {69, 76}) {
        program.keyboard.play({0x90, note, 100});
        program.keyboard.finish();
        program.sound.record(0.7);
        program.keyboard.play({0x80, note, 0});
    }
    press();
    EXPECT_TRUE(program.showsValue(record, "Off"));
    // Both keys are up by now, so whatever is heard after this moment comes from the loop.
    const auto start = program.sound.now();
    // One pass gives only "AE"; two in a row show that the phrase is repeated. The recording grows
    // with each attempt until it holds them.
    EXPECT_TRUE(eventually([&] { return melodyOf(program.sound.since(start)).find("AEAE") != std::string::npos; }))
        << melodyOf(program.sound.since(start));
}

TEST_F(PlayingAlong, theEndOfTheSessionKeepsAPhraseThatIsStillBeingRecorded)
{
    program.openConcert();
    program.click({"Patch List", "Electric Piano"});
    program.click({"mixer", "Insert 1"});
    program.choose({"Loopback"});
    const auto inWindow = [](const char* control) {
        return Control {"Software Instrument [Electric Piano]: Loopback", control}.number(-1);
    };
    // Saved before anything is recorded, so the phrase cannot be in the file by way of this save.
    program.saveAs("Songs.concert");
    program.click(inWindow("Record"));
    program.keyboard.play({0x90, 69, 100});
    program.keyboard.finish();
    program.sound.record(1);
    ::kill(pid_t(program.processId()), SIGTERM);
    // Record was not clicked a second time, so the phrase is still open when the signal arrives.
    // Exit code 0 means that the program ended in its own way and was not killed by the signal.
    ASSERT_EQ(program.waitForExit(), 0);

    program.start();
    program.click("Reopen");
    program.waitForConcert();
    program.doubleClick({"mixer", "Loopback"});
    program.click(inWindow("Play"));
    // The phrase has one note, and melodyOf() writes a repeated note once, so any number of passes
    // reads as a single "A".
    EXPECT_TRUE(eventually([&] { return melodyOf(program.sound.record(2)) == "A"; }));
}

}  // namespace
