// Channel strips in the real program: sound goes in through JACK, is seen on the meter, and comes out at the fader's level.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "corvina/tests/Program/FileManager.h"
#include "corvina/tests/Program/RunningProgram.h"
#include "platform/base/Folders.h"

namespace {

using namespace stage;

// A sine at half of full scale, which is 6 dB below it.
class Sine : public JackPart {
public:
    // Joins the client in the body, when the port exists, because play uses the port.
    explicit Sine(JackClient& jack) : m_jack(jack), m_port(jack.addPort("out", JackPortKind::AudioOutput))
    {
        m_jack.add(*this);
    }
    // Leaves the client before the port and the counter are destroyed.
    ~Sine() override { m_jack.remove(*this); }

private:
    // Fills one cycle. The counter goes on from cycle to cycle, so the wave has no jump where two
    // meet. Without a buffer nothing is written and the counter stays.
    void play(const JackCycle& cycle) override
    {
        auto* samples = static_cast<float*>(m_port->buffer());
        for (uint32_t i = 0; samples && i < cycle.frames; ++i)
            samples[i] = 0.5F * float(std::sin(2 * std::numbers::pi * 500 * double(m_frame++) / rate));
    }

    JackClient& m_jack;
    std::shared_ptr<JackPort> m_port;
    uint64_t m_frame = 0;
};

TEST(ChannelStripsOnDesktop, carryASoundFromAnInputToTheOutput)
{
    RunningProgram program;
    // Declared before the sine, which takes leave of it in its destructor.
    JackClient client("Sine", program.server.name());
    Sine sine(client);
    program.openConcert();
    program.choose({"Channel strip actions", "New Audio Channel Strip"});
    program.click("Continue");  // although the microphone is open
    // Counts from the end, where the new strip is, since the concert has other strips with the
    // same controls.
    const auto last = [](const char* name) { return Control {"mixer", name}.number(-1); };
    // The input appears only after the strip, so the connection is tried until it is there. What a
    // failed try prints does not matter.
    EXPECT_TRUE(eventually([&] {
        program.server.run("jack_connect Sine:out 'Corvina:in 1' 2>&1");
        return program.server.areConnected("Sine:out", "Corvina:in 1");
    }));
    // A peak of 0.5 is 20 * log10(0.5) = -6.02 dB, shown as -6.0.
    EXPECT_TRUE(program.showsThat([&](const ShownControl& windows) {
        const auto readout = windows.find(last("Clipping"));
        return readout && readout->value == "-6.0";
    }));

    // The first half second is thrown away, as it may still hold sound from before the change. The
    // peak is taken from the second.
    const auto levelAfter = [&](const char* volume, const char* shown) {
        program.fillIn(last("Volume"), volume);
        EXPECT_EQ(program.find(last("Volume")).value, shown);
        program.sound.record(0.5);
        return program.sound.record(0.5).peak();
    };
    const double unity = levelAfter("0", "0.0");
    // Ends the test if nothing is heard, as the next line divides by this.
    ASSERT_GT(unity, 0.1);
    // Compares in decibels, so the level of the input cancels out: -10 dB is about 0.316 of the
    // peak at 0.
    EXPECT_NEAR(20 * std::log10(levelAfter("-10", "-10.0") / unity), -10, 0.2);
    program.click(last("Mute"));
    EXPECT_TRUE(program.isSilent());
}

TEST(ChannelStripsOnDesktop, takeASettingFromAFileManager)
{
    RunningProgram program;
    const TemporaryFolder home;
    const std::string name = "Electric Piano";
    // The folder gets a single file, so that the first icon is certain to be the setting.
    std::filesystem::create_directory(home.path() / "Settings");
    std::filesystem::copy_file(resourceFolder() / "Channel Strip Settings/Instrument" / (name + ".cst"),
        home.path() / "Settings" / (name + ".cst"));
    program.openConcert();
    const Control setting {"mixer", "Channel Strip Setting"};
    const auto place = program.find(setting).frame.center();
    // The window goes to the left of the target and above it, to leave the place for the drop
    // free.
    FileManager manager(home, "Settings", place - QPoint(600, 100));
    EXPECT_TRUE(eventually([&] {  // until the file manager shows it
        // Dropping the same setting again gives the same result, so this may be repeated.
        manager.drag(manager.firstIcon(), place);
        return program.find(setting).value.toStdString() == name;
    }));
}

// A long tone of that frequency.
void writeTone(const std::filesystem::path& path, int frequency)
{
    // Ten minutes long, so that the tone does not end during a test. The path is quoted for names
    // with a space.
    std::filesystem::create_directories(path.parent_path());
    outputOf("sox -n -r 44100 -c 2 '" + path.string() + "' synth 600 sine " + std::to_string(frequency) + " gain -6");
}

TEST(ChannelStripsOnDesktop, playSoundFilesThatAreDroppedOrImported)
{
    RunningProgram program;
    const auto& home = program.home();
    writeTone(home.path() / "Sounds/Church Bell.wav", 660);
    program.openConcert();
    const auto mixer = program.find("mixer").frame;
    {
        FileManager manager(home, "Sounds", mixer.topLeft() - QPoint(0, 200));
        ASSERT_TRUE(eventually([&] {  // until the file manager shows it
            // Drops 20 pixels inside the right edge of the mixer rather than on its first strips,
            // as a new strip is wanted.
            manager.drag(manager.firstIcon(), {mixer.right() - 20, mixer.center().y()});
            const auto isThere = [&] { return program.look().find({"mixer", "Church Bell"}).has_value(); };
            return within(std::chrono::seconds(10), isThere);  // a second one would be a second strip
        }));
    }
    const auto press = [&](const char* control) {
        program.click(Control {"Software Instrument [Church Bell]: Playback", control}.number(-1));
    };
    EXPECT_TRUE(program.shows("Software Instrument Channel Strip Inspector")) << "the new strip is selected";
    program.doubleClick(Control {"mixer", "Instrument"}.number(1));
    press("Play");
    EXPECT_TRUE(program.sounds());
    const auto song = program.sound.record(1);
    // The level at the frequency that was written shows that it is this file that plays.
    EXPECT_GT(song.levelOf(660), 0.1);
    press("Play");
    EXPECT_TRUE(program.isSilent());

    // The song's click comes and goes with it.
    press("Metronome");
    press("Sync");
    press("Play");
    program.sound.record(0.5);
    // The click is heard on top of the tone, so the peak must rise clearly above that of the song
    // alone.
    EXPECT_GT(program.sound.record(1).peak(), song.peak() + 0.1);
    press("Play");
    EXPECT_TRUE(program.isSilent());
    // Closes the window of the plug-in, while the program itself goes on.
    program.press("alt+F4");
    EXPECT_TRUE(program.shows("Plug-in Library"));

    // One file for each case: a text that is passed over silently, two sound files that cannot be
    // read, and a good one in a folder further down.
    program.home().write("Backing/Notes.txt", "no sound");
    program.home().write("Backing/Broken.wav", "no sound");
    program.home().write("Backing/Wind.flac", "fLaC");
    writeTone(program.home().path() / "Backing/Deep/Rain.wav", 330);
    program.choose({"Channel strip actions", "Import Audio Files…"});
    program.click("Backing");
    program.click("Import");
    const QString problem = ": It is damaged, or not a WAV, AIFF, CAF, MP3, AAC, M4A or MP4 file.";
    // Both problems come in one message, and Notes.txt is not among them.
    EXPECT_TRUE(program.shows("Wind.flac" + problem + "\nBroken.wav" + problem));
    program.click("OK");
    // The damaged files do not keep the good one from being imported.
    EXPECT_TRUE(program.shows({"mixer", "Rain"}));
    EXPECT_TRUE(program.showsNo({"mixer", "Broken"}));
    EXPECT_TRUE(program.shows("Channel Strip Library")) << "that of the new strip";
}

}  // namespace
