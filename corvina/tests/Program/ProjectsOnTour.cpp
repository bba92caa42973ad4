// A concert that is a project travels to another machine, and survives whatever happens while it is saved.
#include <gtest/gtest.h>

#include <QThread>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "corvina/tests/Program/RunningProgram.h"
#include "pelionpro/core/Files/ProjectFile.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/tests/SquareInstrument.h"
#include "platform/base/ReplaceFile.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/testing/Command.h"

using namespace stage;
namespace fs = std::filesystem;

namespace {

// Saves concerts as projects and opens them again, either under another home after a trip through
// a tar archive or after the program was killed during the save. writeProject makes a project from
// the keyboard template whose instrument lies outside the concert, in the home's library, so a
// copy that left it behind would be noticed. readConcert reads a concert without the program, to
// inspect what a save has left on disk.
pelion::ProjectData readConcert(const fs::path& concert)
{
    std::error_code error;
    const auto package = FileWrapper::read(QString::fromStdString(concert.string()), error);
    // A package that cannot be read and one without project data both give empty bytes here, which
    // readProject is left to refuse.
    const auto data = package ? concertPackage::pelionData(*package).value_or(QByteArray()) : QByteArray();
    // The span points into `data` and copies nothing, so `data` has to live until the project is
    // read.
    const std::span bytes(reinterpret_cast<const uint8_t*>(data.data()), size_t(data.size()));
    auto project = pelion::readProject(bytes, concert);
    if (!project)
        throw std::runtime_error("The concert is damaged: " + concert.string());
    return *project;
}

// A project whose samplers all play an instrument of the user's own library.
QString writeProject(const fs::path& home)
{
    const auto concert = home / "gigs/Show/Show.concert";
    fs::create_directories(concert.parent_path());
    fs::copy(keyboardTemplate().toStdString(), concert, fs::copy_options::recursive);
    auto project = readConcert(concert);
    // The constants are bit numbers, not masks.
    for (const auto flag : {kPnIsProject, kPnCopiesInstruments, kPnCopiesSamples})
        project.song.flags |= 1U << flag;
    const auto square = writeSquareInstrument(home / "library");
    for (auto& strip : project.strips) {
        if (strip.plugInSlots[0] && !strip.plugInSlots[0]->instrumentPath.empty()) {
            strip.plugInSlots[0]->instrumentPath = square;
            // These settings were stored with the template's instrument, not with the square one.
            strip.plugInSlots[0]->settings.clear();
        }
    }
    // Leaves pelionData, written next, as the one project in the package, instead of beside the
    // template's data.
    fs::remove(concert / "pelionDataZ");
    // The result is false on success.
    EXPECT_FALSE(replaceFile(concert / "pelionData", pelion::writeProject(project, concert)));
    return QString::fromStdString(concert.string());
}

}  // namespace

TEST(ProjectsOnTour, soundTheSameUnderAnotherHome)
{
    const TemporaryFolder bag;
    // Declared outside the block, like the bag, because both are needed after the first program
    // has ended.
    Recording before({});
    {
        RunningProgram program;
        program.openConcert(writeProject(program.home().path()));
        before = program.playNote(69, 1);
        EXPECT_GT(before.levelOf(441), 0.01);

        // Taken before the key is struck, so that the onset is sure to come later.
        const auto start = program.sound.now();
        program.keyboard.play({0x90, 69, 100});
        program.sound.recordFromOnset(start, 0.2);
        // From here on the note sounds, so `softest` below does not count the silence before its
        // onset. A gap during the save would bring it near 0.
        const auto held = program.sound.now();
        // The panel makes the project's folder.
        program.press("ctrl+shift+s");
        // Finding a button of the panel makes sure that it is open before the path is typed.
        program.find("Cancel");
        program.type(program.pathOf("gigs/Tour"));
        program.press("Return");
        EXPECT_TRUE(program.showsTitle("Tour.concert"));
        program.sound.record(0.2);
        EXPECT_GT(program.sound.since(held).softest(), before.peak() / 10) << "a held key sounds on while it is saved";
        program.keyboard.play({0x80, 69, 0});
        outputOf("tar -C '" + (program.home().path() / "gigs").string() + "' -cf '" + bag.path().string()
            + "/tour.tar' Tour");
    }
    RunningProgram other;
    outputOf("tar -C '" + other.home().path().string() + "' -xf '" + bag.path().string() + "/tour.tar'");
    other.openConcert(other.pathOf("Tour/Tour.concert"));
    const auto after = other.playNote(69, 1);
    // A square wave consists of odd harmonics, so the fundamental, the third and the fifth compare
    // its timbre as well as its pitch.
    for (const double frequency : {441.0, 3 * 441.0, 5 * 441.0})
        EXPECT_NEAR(after.levelOf(frequency), before.levelOf(frequency), before.levelOf(frequency) / 100);
}

TEST(ProjectsOnTour, takeASongFromElsewhereAlong)
{
    const TemporaryFolder bag;
    {
        RunningProgram program;
        const auto song = program.pathOf("River Song.wav").toStdString();
        outputOf("sox -n -r 44100 -c 2 -b 16 '" + song + "' synth 120 sine 550 gain -9");
        program.openConcert();
        program.choose({"Channel strip actions", "Import Audio Files…"});
        program.click("River Song.wav");
        program.click("Import");
        EXPECT_TRUE(program.shows({"mixer", "River Song"}));
        program.press("ctrl+shift+s");
        program.find("Cancel");
        program.type(program.pathOf("Tour"));
        // Unlike the concert from writeProject, this one is not a project yet.
        program.click("Save as project, with the files that it uses");
        program.press("Return");
        EXPECT_TRUE(program.showsTitle("Tour.concert"));
        outputOf("tar -C '" + program.home().path().string() + "' -cf '" + bag.path().string() + "/tour.tar' Tour");
    }
    RunningProgram other;
    outputOf("tar -C '" + other.home().path().string() + "' -xf '" + bag.path().string() + "/tour.tar'");
    other.openConcert(other.pathOf("Tour/Tour.concert"));
    other.doubleClick({"mixer", "River Song", "Instrument"});
    other.click(Control {"Software Instrument [River Song]: Playback", "Play"}.number(-1));
    EXPECT_TRUE(eventually([&] { return other.sound.record(0.6).levelOf(550) > 0.1; }));
}

TEST(ProjectsOnTour, openWithAllTheirSoundsWhenTheProgramIsKilledWhileItSaves)
{
    RunningProgram program;
    const auto path = writeProject(program.home().path());
    // The delays let the kill come at different moments of the save. Each round opens what the
    // round before has left.
    for (const unsigned long milliseconds : {1, 20, 50, 100, 200}) {
        program.openConcert(path);
        program.press("ctrl+alt+n");
        program.press("ctrl+s");
        QThread::msleep(milliseconds);
        program.kill();
        // Throws if the concert cannot be read, which also fails the test. An instrument may still
        // be in the library or already be in the project, but its file has to exist.
        for (const auto& strip : readConcert(path.toStdString()).strips) {
            const auto& sampler = strip.plugInSlots[0];
            EXPECT_TRUE(!sampler || sampler->instrumentPath.empty() || fs::exists(sampler->instrumentPath))
                << sampler->instrumentPath << " after " << milliseconds;
        }
    }
    // The last kill, too, has to leave a concert that opens and sounds.
    program.openConcert(path);
    program.click("Electric Piano");
    EXPECT_GT(program.playNote(69, 1).levelOf(441), 0.01);
}
