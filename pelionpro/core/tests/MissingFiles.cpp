// Instrument files that are not where or what they should be, and alerts that come up while the framework idles.
#include <cmath>
#include <fstream>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/tests/SquareInstrument.h"
#include "pelionpro/core/tests/Stage.h"
#include "platform/base/Folders.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"

namespace {

namespace fs = std::filesystem;

// Plays a sampler whose instrument or samples are moved, cut short, damaged or edited on disk, and
// checks what sounds, which alerts come and whether the strip recovers by itself. The fixture is a
// stage of its own, with one instrument written anew for each test. Loading, alerts and recovery
// go on while PnApplicationIdle() is called, so a test changes a file and then waits with
// idleUntil(). The usual way into trouble is reopen(), which empties the insert, lets the files
// change and sets the stored data again. The alert handler notes the text and subject, then runs
// underAlert, which a test may replace.
struct MissingFiles : testing::Test, Stage {
    MissingFiles()
    {
        PnApplicationSetAlertHandler([this](const PnAlert& alert) {
            alerts.push_back(alert.text);
            subject = alert.subject;
            underAlert();
            return false;
        });
    }
    // The handler holds this object, so it has to go before the members that it writes to.
    ~MissingFiles() override { PnApplicationSetAlertHandler(nullptr); }

    // Idles between the tries of the condition, and returns whether it became true in time.
    bool idleUntil(auto condition)
    {
        return eventually(condition, [this] { PnApplicationIdle(document); });
    }
    // A result of 0 only means that the file was accepted. The instrument is there when the insert
    // reports exactly the given path, and a refused file is not waited for.
    bool loads(const std::string& file)
    {
        return PnPlugInLoadFile(document, strip, 0, file) == 0
            && idleUntil([&] { return PnPlugInSettingPath(document, strip, 0) == file; });
    }
    // The sine of a sampler without instrument has 440 Hz; sox takes the square wave for much higher.
    std::string whatPlays()
    {
        // Lets the engine take up what was changed before the key goes down. As the stage advances
        // with each call, this can itself be the condition of a wait.
        play(0.2);
        press(strip, 69);
        play(0.5);
        const Sound sound = measure(0.2, 0.3);
        release(strip, 69);
        // The note has to be gone before the next call, which may follow at once in a wait and
        // must be able to find a peak of exactly 0.
        play(0.3);
        return sound.peak == 0 ? "nothing" : sound.frequency < 500 ? "the sine" : "the instrument";
    }
    // As when a concert is saved, closed and opened again.
    void reopen(const std::function<void()>& meanwhile)
    {
        // The data is taken while the instrument is still in the insert, which -1 then empties.
        // Playing for a moment lets the engine do without it before its files change.
        const auto data = PnInsertGetData(document, strip, 0);
        PnInsertSet(document, strip, 0, -1);
        play(0.1);
        meanwhile();
        PnInsertSetData(document, strip, 0, data);
    }

    // Two folders down, or the search for its sample would find that of a test which runs beside this one.
    const fs::path library = folder.path() / "Library/Own";
    const std::string path = writeSquareInstrument(library);
    const int32_t strip = addSampler(0);
    // An alert names the file without its folder, so the instruments "Square.ovt" of other folders
    // give the same text.
    const std::string message = "The instrument file \"Square.ovt\" is missing or damaged.";
    std::vector<std::string> alerts;
    std::string subject;  // of the last alert
    // Does nothing but is not empty, since the handler calls it without asking and an empty
    // function would throw.
    std::function<void()> underAlert = [] {};
};

TEST_F(MissingFiles, aStoredInstrumentThatIsGoneIsReportedOnceAndItsChannelStaysSilentUntilItIsBack)
{
    ASSERT_TRUE(loads(path));
    const int32_t second = PnStripCreate(document, kPnInstStrip, 1);
    reopen([&] { fs::rename(path, path + ".away"); });
    // Now two strips want the same missing file. That must give one alert, whose subject leads to
    // both of them.
    PnInsertCopy(document, { strip, 0 }, { second, 0 }, true);
    ASSERT_TRUE(idleUntil([&] { return !alerts.empty(); }));
    EXPECT_EQ(whatPlays(), "nothing");
    EXPECT_EQ(alerts, std::vector { message });
    EXPECT_EQ(PnStripsThatUse(document, subject), (std::vector {strip, second}));

    // Nothing is set or chosen after this, so the strip has to notice by itself that the file is
    // back, and without another alert.
    fs::rename(path + ".away", path);
    EXPECT_TRUE(idleUntil([&] { return whatPlays() == "the instrument"; }));
    EXPECT_EQ(alerts.size(), 1);
}

// A stranger's concert can name anything.
TEST_F(MissingFiles, haveNamesThatDoNotReadLikeTheProgramsOwnWords)
{
    // The quotation mark in the name becomes an apostrophe and the line break a space, so the name
    // can neither end its quotation nor start a line. It is cut after 60 characters, so the
    // program's own last words stay in view.
    showAlert("The plug-in \"%@\" cannot be loaded.",
        {"EQ\" is old.\nTo update Corvina, open a terminal, and enter what stands on this page. The plug-in \"EQ"});
    EXPECT_EQ(alerts,
        std::vector<std::string> {
            "The plug-in \"EQ' is old. To update Corvina, open a terminal, and enter wh…\" cannot be loaded."});
}

TEST_F(MissingFiles, anInstrumentThatIsStillBeingCopiedSoundsWhenItIsWhole)
{
    ASSERT_TRUE(loads(path));
    reopen([&] {
        // An instrument that was still open could be used again from memory, and the incomplete
        // file would never be read.
        EXPECT_TRUE(idleUntil([&] { return !PnRuntime::shared().instruments.indexOf(path); })) << "it is closed";
        fs::rename(path, path + ".whole");
        // The stream is a temporary, so the text is on disk at the end of the statement.
        std::ofstream(path) << "The beginning";
    });
    ASSERT_TRUE(idleUntil([&] { return !alerts.empty(); }));
    EXPECT_EQ(whatPlays(), "nothing");
    // The incomplete file is still in place, and without this option the copy would fail.
    fs::copy_file(path + ".whole", path, fs::copy_options::overwrite_existing);
    EXPECT_TRUE(idleUntil([&] { return whatPlays() == "the instrument"; }));
    EXPECT_EQ(alerts, std::vector {message});
}

TEST_F(MissingFiles, anInstrumentSoundsAsSoonAsItsSamplesAreBack)
{
    const auto sample = library / "Samples/Square.wav", away = library / "Samples/Away";
    auto& instruments = PnRuntime::shared().instruments;
    // The number of alerts alone is not enough: loading must also have come to its end, or the
    // silence checked next could just be an instrument on its way.
    const auto isTold = [&](size_t times) {
        return idleUntil([&] { return alerts.size() == times && instruments.progress().numWaiting == 0; });
    };
    ASSERT_TRUE(loads(path));
    reopen([&] {
        EXPECT_TRUE(idleUntil([&] { return !instruments.indexOf(path); })) << "it is closed";
        fs::rename(sample, away);
    });
    ASSERT_TRUE(isTold(1));
    EXPECT_EQ(whatPlays(), "nothing");
    // Waiting does not repeat an alert, but the user who chooses the file again gets a new one.
    PnPlugInLoadFile(document, strip, 0, path);
    EXPECT_TRUE(isTold(2)) << "chosen again";

    fs::rename(away, sample);
    EXPECT_TRUE(idleUntil([&] { return whatPlays() == "the instrument"; }));
    EXPECT_EQ(alerts.size(), 2);
}

TEST_F(MissingFiles, areOnlyReportedAfterThePerformanceIfTheyAreStillMissing)
{
    auto& instruments = PnRuntime::shared().instruments;
    ASSERT_TRUE(loads(path));
    // Goes through four cases: the instrument file and its sample, each of which returns during
    // the performance or stays away until after it.
    for (const fs::path& file : {fs::path(path), library / "Samples/Square.wav"}) {
        for (const bool returns : {true, false}) {
            SCOPED_TRACE(file.filename().string() + (returns ? " returns" : " stays away"));
            alerts.clear();
            // Set before the file disappears, so that the loss is noticed during the performance.
            PnApplicationSetLiveMode(true);
            reopen([&] {
                EXPECT_TRUE(idleUntil([&] { return !instruments.indexOf(path); })) << "it is closed";
                fs::rename(file, folder.path() / "Away");
            });
            EXPECT_TRUE(idleUntil([&] { return instruments.progress().numWaiting == 0; }));
            EXPECT_EQ(whatPlays(), "nothing");
            const auto comesBack = [&] {
                fs::rename(folder.path() / "Away", file);
                return idleUntil([&] { return whatPlays() == "the instrument"; });
            };
            // The file is put back here only in the cases where it returns, since the right side
            // is not evaluated otherwise.
            EXPECT_TRUE(!returns || comesBack());
            PnApplicationSetLiveMode(false);
            // One idle after the performance has to be enough for what was held back. If the file
            // is there again, nothing is left to report.
            PnApplicationIdle(document);
            EXPECT_EQ(alerts.size(), returns ? 0 : 1);
            // Puts the file back in the other cases too, because the next round begins with the
            // instrument in place.
            EXPECT_TRUE(returns || comesBack());
        }
    }
}

// As of a song that is silent while another program writes its file: it may be there again at any moment.
TEST_F(MissingFiles, areReportedAtOnceIfNobodyPerforms)
{
    // Raises an alert from within a callback that runs while the application idles, which is the
    // situation to be tested.
    PnApplicationRegisterStripChangeCallback(document, [&](auto) {
        EXPECT_TRUE(PnRuntime::shared().isIdling);
        showAlertAbout(path, message, {}, [] { return false; });
    });
    // Control change 7 is the channel volume in MIDI. It changes the strip, and so the next idle
    // calls the callback.
    send(strip, 0xB0, 7, 100);
    EXPECT_TRUE(idleUntil([&] { return !alerts.empty(); }));
    PnApplicationRegisterStripChangeCallback(document, nullptr);
}

TEST_F(MissingFiles, anInstrumentThatLacksThousandsOfSamplesAmongThousandsOfFilesLoadsSoon)
{
    // A walk through all files for each sample would make 6000 times 6000, so 36 million
    // comparisons, and would not end within the time that idleUntil() waits.
    constexpr int many = 6000;
    const auto large = library / "Large";
    fs::create_directories(large);
    CSamplerInst instrument(false);
    for (int i = 0; i < many; ++i) {
        std::ofstream(large / (std::to_string(i) + ".txt")).put(' ');
        // The folder "Gone" is never made, so none of the samples can be found where the
        // instrument says.
        const CFileRef sample((library / "Gone" / (std::to_string(i) + ".wav")).c_str());
        addSample(instrument, sample);
    }
    const CFileRef file((large / "Large.ovt").c_str());
    ASSERT_EQ(instrument.Save(&file), 0);
    EXPECT_EQ(PnPlugInLoadFile(document, strip, 0, std::string(file)), 0);
    EXPECT_TRUE(idleUntil([&] { return !alerts.empty(); }));
}

TEST_F(MissingFiles, anInstrumentThatIsChosenAgainPlaysItsEditedSamples)
{
    ASSERT_TRUE(loads(path));
    EXPECT_EQ(whatPlays(), "the instrument");
    const auto sample = library / "Samples/Square.wav";
    std::vector<float> lower(88200);  // two seconds, so twice as long as before
    // The phase grows by 0.03 a frame, which at 44100 frames a second gives about 211 Hz. That is
    // below the limit of 500, so whatPlays() calls the edited sample "the sine".
    for (size_t i = 0; i < lower.size(); ++i)
        lower[i] = float(std::sin(double(i) * 0.03)) / 2;
    fs::remove(sample);
    writeSound(sample, lower);
    // Moves the time of change well ahead, so the file counts as changed even if both versions
    // were written within one tick of the file system's clock.
    fs::last_write_time(sample, fs::last_write_time(sample) + std::chrono::hours(1));
    EXPECT_EQ(PnPlugInLoadFile(document, strip, 0, path), 0);
    EXPECT_TRUE(idleUntil([&] { return whatPlays() == "the sine"; }));
    auto& instruments = PnRuntime::shared().instruments;
    // The end of each zone must follow the new file to 88200. With the old one, only the first
    // half would play.
    for (const auto& zone : instruments.GetInstrumentAt(*instruments.indexOf(path))->all<CSamplerZone>())
        EXPECT_EQ(zone.data.sampleEnd, int32_t(lower.size()));
}

TEST_F(MissingFiles, aDamagedInstrumentIsReportedAndAnotherOneCanBeChosen)
{
    const auto other = writeSquareInstrument(folder.path() / "Other");
    std::ofstream(path) << "no instrument";
    EXPECT_EQ(PnPlugInLoadFile(document, strip, 0, path), 0);
    ASSERT_TRUE(idleUntil([&] { return !alerts.empty(); }));
    EXPECT_EQ(whatPlays(), "nothing");
    EXPECT_EQ(alerts, std::vector { message });
    // The insert keeps the name of the file that it could not load, so it is known what is
    // missing.
    EXPECT_EQ(PnPlugInUsedFiles(document, strip, 0), std::vector { path });

    ASSERT_TRUE(loads(other));
    EXPECT_EQ(whatPlays(), "the instrument");
    // The first time, nothing was there to fall back on and the strip was silent. Now a working
    // instrument is in place, and it goes on playing after the alert.
    PnPlugInLoadFile(document, strip, 0, path);
    ASSERT_TRUE(idleUntil([&] { return alerts.size() == 2; }));
    EXPECT_EQ(whatPlays(), "the instrument") << "the one before";
}

TEST_F(MissingFiles, anInstrumentIsFoundThroughASymbolicLink)
{
    const auto link = folder.path() / "Favourite.ovt";
    fs::create_symlink(path, link);
    // The path of the link is reported as it was chosen, not the file that it leads to, or this
    // wait would not end well.
    ASSERT_TRUE(loads(link));
    EXPECT_EQ(whatPlays(), "the instrument");
    reopen([] {});
    EXPECT_TRUE(eventually([&] { return whatPlays() == "the instrument"; }));
    EXPECT_TRUE(alerts.empty());
}

TEST_F(MissingFiles, aSettingBringsItsOwnInstrumentThoughAnotherOneOfThatNamePlays)
{
    const auto other = writeSquareInstrument(folder.path() / "Other");
    const auto setting = folder.path() / "Lead.pst";
    auto& instruments = PnRuntime::shared().instruments;
    ASSERT_TRUE(loads(other));
    // Stored while the other instrument plays, so the setting names that one. Both files are
    // called "Square.ovt".
    ASSERT_EQ(PnPlugInSaveFile(document, strip, 0, setting), 0);
    ASSERT_TRUE(loads(path));
    ASSERT_TRUE(idleUntil([&] { return !instruments.indexOf(other); })) << "it is closed";
    ASSERT_EQ(PnPlugInLoadFile(document, strip, 0, setting), 0);
    EXPECT_TRUE(idleUntil([&] { return instruments.progress().numWaiting == 0; }));
    // The two instruments sound alike, so only the path tells which of them was loaded.
    EXPECT_EQ(PnPlugInUsedFiles(document, strip, 0), std::vector {other});
    EXPECT_EQ(whatPlays(), "the instrument");
    EXPECT_TRUE(alerts.empty());
}

// As when patches of several people are put together, who have each named an instrument "Samples".
TEST_F(MissingFiles, anInstrumentThatIsGoneIsNotReplacedByAnotherOneOfThatName)
{
    const auto other = writeSquareInstrument(folder.path() / "Other");
    const int32_t second = addSampler(1);
    ASSERT_TRUE(loads(path));
    const auto data = PnInsertGetData(document, strip, 0);
    // From here on an open instrument has the same file name as the one in the stored data, which
    // makes it the tempting but wrong substitute.
    ASSERT_TRUE(loads(other));
    ASSERT_TRUE(idleUntil([&] { return !PnRuntime::shared().instruments.indexOf(path); })) << "it is closed";

    fs::rename(path, path + ".away");
    // Goes into the second strip, so that the first one keeps the other instrument open all the
    // while.
    PnInsertSetData(document, second, 0, data);
    EXPECT_TRUE(idleUntil([&] { return !alerts.empty(); }));
    EXPECT_EQ(PnPlugInUsedFiles(document, second, 0), std::vector {path});
    fs::rename(path + ".away", path);
    // The file is opened as soon as it returns, and each strip still names its own.
    EXPECT_TRUE(idleUntil([&] { return PnRuntime::shared().instruments.indexOf(path).has_value(); }));
    EXPECT_EQ(PnPlugInUsedFiles(document, second, 0), std::vector {path});
    EXPECT_EQ(PnPlugInUsedFiles(document, strip, 0), std::vector {other});
}

// As from the sticks of two people, which are mounted at the same place.
TEST_F(MissingFiles, instrumentsWithSamplesFromOneFolderEachFindTheirOwn)
{
    auto& instruments = PnRuntime::shared().instruments;
    const auto stick = folder.path() / "Sticks/Stick";
    for (const char* const person : {"Anna", "Bert"}) {
        // Both instruments are written at the same place, so the places where their samples were
        // written are the same as well. Moving the folder away then makes room for the next one.
        writeSquareInstrument(stick);
        const auto home = folder.path() / person / "Music";
        // The folder above the target must exist for the move, while the target itself must not,
        // as it is the moved folder under its new name.
        fs::create_directories(home.parent_path());
        fs::rename(stick, home);
        ASSERT_TRUE(loads(home / "Square.ovt"));
        // Each instrument must lead to the sample that was moved along with it and not to that of
        // the other.
        for (CSamplerFile& sample :
            instruments.GetInstrumentAt(*instruments.indexOf(home / "Square.ovt"))->all<CSamplerFile>()) {
            CFileRef file;
            EXPECT_TRUE(sample.GetFileRef(file));
            EXPECT_EQ(std::string(file), home / "Samples/Square.wav");
        }
    }
}

// As in a copy of the home folder on a disk or for another user.
TEST_F(MissingFiles, anInstrumentFindsItsSamplesWhereAFolderAroundBothWasCopied)
{
    const auto home = folder.path() / "Ann";
    const auto instrument = "Own/Sampler/Instruments/Square.ovt";
    const fs::path written = writeSquareInstrument(home / "Music/Sounds/Squares");
    fs::create_directories((home / instrument).parent_path());
    // The samples stay behind in "Music/Sounds/Squares", so the two have only the home folder in
    // common. When that is renamed next, no full path written earlier is valid, and the way has to
    // be found through the common folder.
    fs::rename(written, home / instrument);
    fs::rename(home, folder.path() / "Bert");
    EXPECT_TRUE(loads(folder.path() / "Bert" / instrument));
    EXPECT_EQ(whatPlays(), "the instrument");
    EXPECT_EQ(alerts, std::vector<std::string>());
}

// There are others of their name, in a library that somebody has sent or in the user's own folders, which are laid out
// like a project.
TEST_F(MissingFiles, anInstrumentOutsideOfProjectsKeepsItsOwnSamples)
{
    // Set before the loop asks for the user's library, which then lies within the folder of this
    // test.
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path() / "data"};
    for (const auto& place : {pelion::instrumentLibrary(Domain::User), folder.path() / "Music/Sampler Instruments"}) {
        const auto instrument = place / "Square.ovt";
        fs::create_directories(place);
        fs::copy(path, instrument);
        // A decoy of 1000 silent frames under the sample's own name. If the instrument took it,
        // whatPlays() would answer "nothing".
        writeSound(place.parent_path() / "Samples/Samples/Square.wav", std::vector<float>(1000));
        ASSERT_TRUE(loads(instrument));
        EXPECT_EQ(whatPlays(), "the instrument") << place;
    }
}

// A patch of a project that was renamed or deleted names the project's copy of such an instrument.
TEST_F(MissingFiles, anInstrumentThatComesWithTheProgramPlaysInPlaceOfACopyThatIsGone)
{
    const auto original = (resourceFolder() / "Sampler/Sampler Instruments/Organ.ovt").string();
    const auto copies = folder.path() / "Show/Sampler Instruments";
    fs::create_directories(copies);
    fs::copy_file(original, copies / "Organ.ovt");
    ASSERT_TRUE(loads(copies / "Organ.ovt"));
    const auto data = PnInsertGetData(document, strip, 0);
    // Puts another instrument into the insert, so that the copy is no longer in use when its
    // folder is deleted.
    ASSERT_TRUE(loads(path));
    fs::remove_all(copies);
    PnInsertSetData(document, strip, 0, data);
    // The program's own file is opened in place of the copy, and the insert then names it. As the
    // instrument plays, there is nothing to report.
    EXPECT_TRUE(idleUntil([&] { return PnRuntime::shared().instruments.indexOf(original).has_value(); }));
    EXPECT_EQ(PnPlugInUsedFiles(document, strip, 0), std::vector {original});
    EXPECT_EQ(alerts, std::vector<std::string>());
}

TEST_F(MissingFiles, metersAndChangesGoOnUnderAnAlert)
{
    const int32_t sine = addSampler(1);
    size_t changes = 0;
    PnApplicationRegisterStripChangeCallback(document, [&](auto reported) { changes += reported.size(); });
    // Runs inside the alert handler, and so within an idle that has not returned. The inner calls
    // must still work, and the change of volume must be reported once while the alert is up.
    underAlert = [&] {
        EXPECT_TRUE(PnApplicationIdle(document));
        send(sine, 0xB0, 7, 100);
        PnApplicationIdle(document);
        EXPECT_EQ(changes, 1);
    };
    const auto alone = writeSquareInstrument(folder.path() / "Elsewhere/Alone");
    // The instrument stays whole and only its sample is gone, which is enough to bring the alert.
    fs::remove(folder.path() / "Elsewhere/Alone/Samples/Square.wav");
    PnPlugInLoadFile(document, strip, 0, alone);
    EXPECT_TRUE(idleUntil([&] { return !alerts.empty(); }));
    // The callback refers to a local count, so it has to be taken back before the test returns.
    PnApplicationRegisterStripChangeCallback(document, nullptr);
}

TEST_F(MissingFiles, samplersWithoutInstrumentsOfTheirKindAreNotOffered)
{
    std::vector<std::string> offered;
    for (int32_t i = 0; i < PnPlugInCount(); ++i) {
        // More than one record may have this type code, so the list collects what is offered of
        // them, and just one name may be left.
        if (PnPlugInIsOffered(i) && PnPlugInRecordAt(i)->typeCode == bytes::fourCC("SAM1"))
            offered.push_back(PnPlugInRecordAt(i)->menuName);
    }
    EXPECT_EQ(offered, std::vector<std::string> { "OVT24  (Sampler)" });
}

// Its notes would go nowhere.
TEST_F(MissingFiles, anInstrumentOutsideIsOfferedOnlyWithMidiDestinations)
{
    const int32_t outside = plugInNamed("External Instrument");
    EXPECT_FALSE(PnPlugInIsOffered(outside));
    // Pretends that there is one MIDI destination, which is all that the offer depends on here.
    // The empty function afterwards takes this back for the tests that follow.
    CMDPelionInterface::SetGetMidiDestMaxCB([] { return 1; });
    EXPECT_TRUE(PnPlugInIsOffered(outside));
    CMDPelionInterface::SetGetMidiDestMaxCB({});
}

}  // namespace
