// A concert that is a project: its folder, and what the rest of the program knows of its place.
#include <gtest/gtest.h>

#include <QAction>
#include <QDir>
#include <QDirIterator>
#include <QSignalSpy>

#include "corvina/Source/Controllers/Document/AutosavedConcerts.h"
#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Controllers/Document/UnreportedChanges.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Mappings/Channel/WsPlugInPresetNumberMapping.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/tests/SongStrip.h"
#include "pelionpro/core/tests/SquareInstrument.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/ReadFile.h"
#include "platform/model/application/UserSettings.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/Command.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/FileSizeLimit.h"
#include "platform/testing/OpenedItems.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using SaveOperation = WsDocument::SaveOperation;

// Base of the tests here. The constructor opens an untitled concert from the keyboard template,
// the helpers save it below a temporary folder, and a test then renames, copies or damages what
// lies on disk and looks at what the concert makes of it. Copying of instruments is switched on at
// the start, so a project brings them along unless a test switches it off.
struct ProjectsOnDisk : testing::Test {
    ProjectsOnDisk()
    {
        registerClasses();
        // The template has to be set before the untitled concert is opened, as that concert is
        // made from it. Later tests rely on its first patch, whose folder is "1 Electric Piano".
        documents.setTemplatePath(keyboardTemplate());
        concert = documents.openUntitledDocumentAndDisplay(false);
        concert->setShouldCopyOVTFiles(true);
        concert->setShouldCopyOVTSamples(true);
    }
    ~ProjectsOnDisk() override
    {
        // Goes by the controller's list and not by the member "concert", as a test may have
        // replaced that one or opened others.
        for (auto* document : documents.documents())
            document->close();
        // The settings are shared by the whole process and outlast the fixture, so a test that
        // leaves them behind would change how the next one starts.
        for (const char* key : {"RecentConcerts", "project_isProject", "project_copyOVTFiles", "project_copyOVTSamples",
                 "project_copyLoopPlaybackFiles"})
            UserSettings::standard().remove(key);
    }

    // Only puts the path together and makes nothing on disk. A name may have folders in it:
    // "Show/Show.concert" becomes "<temporary folder>/gigs/Show/Show.concert". An empty name gives
    // the folder "gigs" with a slash at its end, which some callers count on.
    QString pathOf(const QString& name) const { return QString::fromStdString(folder.path()) + "/gigs/" + name; }
    // Saves under a new name, after making the folders above it. For "Show/Show.concert" these are
    // "gigs" and "gigs/Show", for "Show.concert" just "gigs". A test that puts a file into "gigs"
    // before its first save has to make that folder itself.
    bool save(const QString& name)
    {
        QDir().mkpath(QFileInfo(pathOf(name)).path());
        return concert->saveToURLForSaveOperation(pathOf(name), SaveOperation::SaveAs);
    }
    // Instruments in the project's folder.
    static int numCopies(const QString& project)
    {
        // Looks at the top level of that folder alone. If the folder is missing, the list is empty
        // and the result is 0, so the callers need no check of their own.
        return int(QDir(project + "/Sampler Instruments").entryList({"*.ovt"}).size());
    }

    // The order of these members matters: the variable takes its value from the folder, and the
    // controller is made when the variable is already set. They go in the reverse order, so the
    // folder is the last to vanish.
    TemporaryFolder folder;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path() / "data"};
    WsDocumentController documents;
    // Changes whenever a test closes the concert and opens another, so what was taken from the
    // former one, such as a patch or a channel, must be fetched again.
    WsDocument* concert = nullptr;
};

// The engine runs, as only it knows which plug-ins there are.
struct ProjectsWithPlugIns : ProjectsOnDisk {
    // The base has opened its concert by now, so the engine starts after it. A constructor cannot
    // use ASSERT, which returns from the function, hence EXPECT.
    ProjectsWithPlugIns() { EXPECT_EQ(PnApplicationInit(PnStartup()), 0); }
    ~ProjectsWithPlugIns() override
    {
        // The concert is closed while the engine still runs. The destructor of the base comes
        // later, when the engine has already ended.
        concert->close();
        PnApplicationExit();
    }

    // Closes the concert, and opens this one, which must give no reason for a message.
    void reopen(const QString& name)
    {
        // Saves nothing itself, so callers save first what they want to find again. The alert
        // answer is set up before the concert is opened, so that a message is recorded and fails
        // the test instead of waiting for a user.
        concert->close();
        const AlertAnswer answer("OK");
        concert = documents.openDocumentWithContentsOfURLDisplay(pathOf(name), false);
        EXPECT_EQ(answer.messages(), QStringList());
    }
    // A new strip that plays a new song in the folder "gigs".
    void addSong(const QString& name)
    {
        // One second of a 440 Hz tone. The folder of the file has to exist already. The number of
        // the new strip is kept for song().
        strip = addSongStrip(concert->pelionDocument(), pathOf(name).toStdString(), "synth 1 sine 440");
    }
    // The path that the engine has for the first file in slot 0 of the strip from addSong(). Tests
    // ask this after a reopen too, so they count on the strip having the same number in the
    // concert that was read back.
    std::string song() const { return PnPlugInFiles(concert->pelionDocument(), strip, 0).at(0).path; }

    // Not a strip until addSong() or a test sets it, so song() must not be called earlier.
    int32_t strip = -1;
    // As a member it exists before the constructor's body starts the engine, and still exists when
    // the destructor's body ends it.
    AudioDevices devices {nullptr};
};

}  // namespace

TEST_F(ProjectsOnDisk, bringTheirInstrumentsAlong)
{
    concert->setProject(true);
    ASSERT_TRUE(save("Show/Show.concert"));
    EXPECT_GT(numCopies(pathOf("Show")), 0);
    // The mark lies inside the concert, so it goes along when the folder around it gets another
    // name.
    EXPECT_TRUE(QFileInfo::exists(pathOf("Show/Show.concert/isProject")));
    // Closed before the rename, so the new place is learnt from opening the concert there and not
    // by an open document that follows its folder.
    concert->close();
    ASSERT_TRUE(QDir().rename(pathOf("Show"), pathOf("Elsewhere")));
    concert = documents.openDocumentWithContentsOfURLDisplay(pathOf("Elsewhere/Show.concert"), false);
    ASSERT_TRUE(concert);
    EXPECT_TRUE(concert->isProject());
    EXPECT_EQ(concert->projectFolder(), pathOf("Elsewhere"));
}

TEST_F(ProjectsOnDisk, areKnownEverywhereByTheirNewPlace)
{
    concert->setProject(true);
    ASSERT_TRUE(save("Show/Show.concert"));
    concert->concert()->getPatchAtIndex(0)->setName("Lead");
    concert->performAutosave();
    // Waits for a record under the old path. Without this, the later check could be met by a
    // record first written after the rename, and would not show that an existing one was changed.
    ASSERT_TRUE(eventually([] { return !autosavedConcerts().isEmpty(); }));
    DocumentError error;
    // No name at all, the folder above, and a path with a separator: none of them can name one
    // folder beside the old one. They are refused with a reason for the user.
    for (const auto* name : {"", "..", "a/b"}) {
        EXPECT_FALSE(concert->renameProjectMode(name, kPnRenameBoth, &error)) << name;
        EXPECT_FALSE(error.suggestion.isEmpty());
    }
    // Both the folder and the concert in it get the name: "Show/Show.concert" becomes
    // "Tour/Tour.concert".
    ASSERT_TRUE(concert->renameProjectMode("Tour", kPnRenameBoth, &error)) << qPrintable(error.suggestion);
    const auto path = pathOf("Tour/Tour.concert");
    EXPECT_EQ(concert->filePath(), path);
    EXPECT_EQ(concert->displayName(), "Tour.concert");
    // Exactly one entry, so the new path has replaced the old one and was not added to it.
    EXPECT_EQ(recentConcerts(), QStringList(path));
    EXPECT_TRUE(eventually([&] { return autosavedConcerts().value(0).concertPath == path; }));
    // The new patch name "Lead" is still unsaved, and renaming the project must not pass for
    // saving it. The save that follows has to go to the new folder without making "Show" again.
    EXPECT_TRUE(concert->isDirty());
    EXPECT_TRUE(concert->saveToURLForSaveOperation(path, SaveOperation::Save));
    EXPECT_FALSE(QFileInfo::exists(pathOf("Show")));
}

TEST_F(ProjectsOnDisk, canBeRenamedWithTheirExtension)
{
    concert->setProject(true);
    ASSERT_TRUE(save("Show/Show.concert"));
    // An extension that the user types is not doubled, and it stays out of the folder's name: the
    // folder is "Tour", the concert "Tour.concert".
    ASSERT_TRUE(concert->renameProjectMode("Tour.concert", kPnRenameBoth));
    EXPECT_EQ(concert->filePath(), pathOf("Tour/Tour.concert"));
}

TEST_F(ProjectsOnDisk, areMadeByConsolidating)
{
    ASSERT_TRUE(save("Show.concert"));
    // Copying is switched on, but this is not a project yet, so no instruments may be put beside
    // the concert.
    EXPECT_FALSE(QFileInfo::exists(pathOf("Sampler Instruments")));
    // Takes the name that the project's folder would otherwise get, so that another one has to be
    // chosen.
    QDir().mkpath(pathOf("Show"));
    // Kept from before the consolidation, to check afterwards that the concert went to the very
    // folder that was announced.
    const auto project = concert->projectFolder();
    EXPECT_NE(project, pathOf("Show")) << "that is somebody else's";
    DocumentError error;
    const auto consolidate = [&](int mode) {
        return concert->consolidateProjectWithOVTModeHalvernModeDrumwellModeDeleteUnusedFolders(
            mode, mode, mode, mode, true, &error);
    };
    // What comes with the program is copied, never moved.
    ASSERT_TRUE(consolidate(kPnMoveFiles)) << qPrintable(error.suggestion);
    EXPECT_EQ(concert->filePath(), project + "/Show.concert");
    EXPECT_FALSE(QFileInfo::exists(pathOf("Show.concert")));
    EXPECT_TRUE(concert->isProject());
    EXPECT_GT(numCopies(project), 0);
    // Moving was asked for, so this and the next check look at the sources: the template and at
    // least one instrument of the program must still be where they were.
    EXPECT_TRUE(QFileInfo::exists(keyboardTemplate()));
    QDirIterator files(QString::fromStdString(resourceFolder()), {"*.ovt"}, QDir::Files, QDirIterator::Subdirectories);
    EXPECT_TRUE(files.hasNext());
}

// The parameter says what takes the old concert's place: true for a link to a folder of the user,
// false for that folder itself.
struct ConcertsExchangedMeanwhile : ProjectsOnDisk, testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(ProjectsOnDisk, ConcertsExchangedMeanwhile, testing::Values(true, false),
    [](const auto& test) { return test.param ? "forALink" : "forAFolder"; });

// The old concert is thrown away at the end. In a shared folder, something else may be in its place by then.
TEST_P(ConcertsExchangedMeanwhile, theOldConcertLeavesWhatIsInItsPlace)
{
    ASSERT_TRUE(save("Show.concert"));
    const auto place = pathOf("Show.concert");
    // The folder that holds the diary. In this test the name hides the fixture's controller.
    const auto documents = QFileInfo(QString::fromStdString(folder.write("Documents/diary.txt", "secret"))).path();
    bool isExchanged = false;
    // The signal comes when the concert has its new place but the old one still lies on disk,
    // which is the moment to exchange it. It has to come once: at a second signal "away" would be
    // taken, QFile::rename would refuse to overwrite it, and isExchanged would become false.
    QObject::connect(concert, &Document::displayNameChanged, concert, [&] {
        isExchanged = QFile::rename(place, pathOf("away"))
            && (GetParam() ? QFile::link(documents, place) : QFile::rename(documents, place));
    });
    EXPECT_TRUE(concert->consolidateProjectWithOVTModeHalvernModeDrumwellModeDeleteUnusedFolders(
        kPnCopyFiles, kPnCopyFiles, kPnCopyFiles, kPnCopyFiles, false));
    EXPECT_TRUE(isExchanged);
    // Going by the path alone would lose the diary in both cases: through the link, or together
    // with the folder that was put there.
    EXPECT_TRUE(QFileInfo::exists(place + "/diary.txt"));
}

// As when a guest's stick was pulled out too early.
TEST_F(ProjectsWithPlugIns, canBeSavedAgainWhenAMissingSongIsBack)
{
    concert->setProject(true);
    concert->setShouldCopyLoopPlaybackFiles(true);
    QDir().mkpath(pathOf(""));
    addSong("Guest.wav");
    // The copy keeps the song for later, while the path that the concert knows leads to nothing at
    // the first save.
    ASSERT_TRUE(QFile::copy(pathOf("Guest.wav"), pathOf("elsewhere")) && QFile::remove(pathOf("Guest.wav")));
    auto& messages = PnAlertCollector::sharedInstance();
    messages.startCollecting();
    ASSERT_TRUE(save("Show/Show.concert"));
    messages.cancelCollecting();  // that the song is missing
    // Two different states: the concert has no unsaved changes, yet it can be saved, because a
    // song that belongs in the project has not been copied.
    EXPECT_FALSE(concert->isDirty());
    EXPECT_TRUE(concert->canBeSaved());
    ASSERT_TRUE(QFile::rename(pathOf("elsewhere"), pathOf("Guest.wav")));
    ASSERT_TRUE(save("Show/Show.concert"));
    EXPECT_TRUE(QFile::exists(pathOf("Show/Audio Files/Guest.wav")));
    // With the song in the project's folder nothing is left to do, so another save is no longer
    // offered.
    EXPECT_FALSE(concert->canBeSaved());
}

TEST_F(ProjectsWithPlugIns, canBeSavedAfterTheUserHasRenamedASong)
{
    QDir().mkpath(pathOf(""));
    addSong("Song.wav");
    ASSERT_TRUE(save("Show.concert"));
    reopen("Show.concert");
    // A first look with nothing changed. It shows that the later offer to save comes from the
    // rename and not from opening the concert.
    lookForUnreportedChanges(*concert, patience);
    EXPECT_FALSE(concert->canBeSaved());
    ASSERT_TRUE(QFile::rename(pathOf("Song.wav"), pathOf("Intro.wav")));
    lookForUnreportedChanges(*concert, patience);
    // Nothing was edited in the program: the new name of the file on disk is reason enough to
    // save.
    EXPECT_TRUE(concert->canBeSaved());
    ASSERT_TRUE(concert->saveToURLForSaveOperation(pathOf("Show.concert"), SaveOperation::Save));
    lookForUnreportedChanges(*concert, patience);
    EXPECT_FALSE(concert->canBeSaved());
    reopen("Show.concert");
    // Reading the concert back shows that the save wrote the new path, and did not just correct it
    // in memory.
    EXPECT_EQ(song(), pathOf("Intro.wav").toStdString());
}

// Somebody else can rename the user's closed folder in a shared one, and put an open copy there.
TEST_F(ProjectsWithPlugIns, askBeforeTheyShareAClosedSongInAnExchangedFolder)
{
    namespace fs = std::filesystem;
    const auto gigs = folder.path() / "gigs", mates = folder.path() / "mates";
    const TemporaryFolder home;  // where nobody else can write
    fs::create_directory(gigs);
    // Open to the owner alone. This does not protect the name of "gigs", as renaming a folder
    // takes write permission in the folder around it, which is opened to everybody next.
    for (const auto& closed : {gigs, home.path()})
        fs::permissions(closed, fs::perms(0700));
    fs::permissions(folder.path(), fs::perms(0777));
    concert->setProject(true);
    concert->setShouldCopyLoopPlaybackFiles(true);
    ASSERT_TRUE(save("Show/Show.concert"));
    // Copied after the save, so the other folder holds a complete concert that can be opened in
    // place of the real one.
    fs::copy(gigs, mates, fs::copy_options::recursive);
    fs::permissions(mates, fs::perms(0777));
    // The copies have to be opened one by one, as the permissions of the folder above say nothing
    // about those of the items in it.
    for (const auto& item : fs::recursive_directory_iterator(mates))
        fs::permissions(item, fs::perms(item.is_directory() ? 0777 : 0666));
    // Puts the open copy in the place of the user's folder, which waits as "former".
    // exchangeBack() undoes this, and has to run before the next exchange, which needs "mates"
    // again.
    const auto exchange = [&] {
        fs::rename(gigs, folder.path() / "former");
        fs::rename(mates, gigs);
    };
    const auto exchangeBack = [&] {
        fs::rename(gigs, mates);
        fs::rename(folder.path() / "former", gigs);
    };
    PnAlertCollector::sharedInstance();  // shows what the engine asks
    // Runs at an early return from a failed ASSERT too, so the collector does not stay for the
    // next test.
    const auto end = qScopeGuard([] { PnAlertCollector::releaseSharedInstance(); });
    const auto saveInPlace = [&] {
        return concert->saveToURLForSaveOperation(pathOf("Show/Show.concert"), SaveOperation::Save);
    };
    // Also at the second save, when the first one has made folders there.
    const auto expectQuestions = [&] {
        const auto first = home.path() / "First.wav";
        strip = addSongStrip(concert->pelionDocument(), first, "synth 1 sine 440");
        // This runs twice in the test, and the second time the file is there from the first.
        fs::copy_file(first, home.path() / "Second.wav", fs::copy_options::overwrite_existing);
        for (const char* name : {"First.wav", "Second.wav"}) {
            EXPECT_EQ(PnPlugInLoadFile(concert->pelionDocument(), strip, 0, home.path() / name), 0);
            const AlertAnswer answer("Don't Copy");
            ASSERT_TRUE(saveInPlace());
            EXPECT_EQ(answer.messages().size(), 1) << name;
            EXPECT_FALSE(fs::exists(gigs / "Show/Audio Files" / name));
        }
    };

    // First case: the folders are exchanged while the concert is closed, and opening it has to
    // tell the user.
    concert->close();
    exchange();
    {
        const AlertAnswer answer("OK");
        concert = documents.openDocumentWithContentsOfURLDisplay(pathOf("Show/Show.concert"), false);
        ASSERT_TRUE(concert);
        // The message may come after the call to open has returned, so it is waited for.
        EXPECT_TRUE(eventually([&] { return answer.messages().size() == 1; }));
        EXPECT_TRUE(answer.messages().value(0).startsWith("Another folder has taken the place"));
    }
    expectQuestions();

    concert->close();
    // Second case: the concert is opened from the real folder, and the exchange happens while it
    // is open. Then it is the save that has to ask.
    exchangeBack();
    reopen("Show/Show.concert");
    exchange();
    {
        concert->setDirty(true);
        const AlertAnswer answer("Replace");
        concert->saveDocument();
        EXPECT_EQ(answer.messages().size(), 1);
    }
    // Agreeing to "Replace" was about the concert, not about sharing songs, so the questions have
    // to come all the same.
    expectQuestions();
}

// The copy in a closed folder of the user lies in the shared one, too.
TEST_F(ProjectsWithPlugIns, askBeforeTheyShareAClosedSongThatWasCopiedIntoAClosedFolderInside)
{
    namespace fs = std::filesystem;
    const auto gigs = folder.path() / "gigs";
    fs::create_directories(gigs / "Own");
    // Three levels: others can look into the outer folder, they can write in "gigs", and "Own"
    // inside it is closed to them.
    fs::permissions(folder.path(), fs::perms(0755));
    fs::permissions(gigs, fs::perms(0777));
    fs::permissions(gigs / "Own", fs::perms(0700));
    const TemporaryFolder home;  // closed
    strip = addSongStrip(concert->pelionDocument(), home.path() / "Song.wav", "synth 1 sine 440");
    concert->setProject(true);
    concert->setShouldCopyLoopPlaybackFiles(true);
    PnAlertCollector::sharedInstance();  // shows what the engine asks
    const auto end = qScopeGuard([] { PnAlertCollector::releaseSharedInstance(); });
    const AlertAnswer answer("Don't Copy");
    ASSERT_TRUE(save("Own/Show.concert"));
    // The song goes from one closed folder into another, so nobody else gets to read it and there
    // is nothing to ask.
    EXPECT_EQ(answer.messages(), QStringList());
    EXPECT_TRUE(fs::exists(gigs / "Own/Audio Files/Song.wav"));
    ASSERT_TRUE(save("Show.concert"));
    // The same answer object serves both saves and its messages add up: none after the first, one
    // after the second. Here the copy would lie where others can read it.
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_FALSE(fs::exists(gigs / "Audio Files/Song.wav"));
}

// Somebody else can have mapped his knob to the number of the preset.
TEST_F(ProjectsWithPlugIns, askBeforeTheyShareAClosedInstrumentThatAMappingHasLoaded)
{
    namespace fs = std::filesystem;
    // Lies below the folder that the fixture has set as XDG_DATA_HOME. The instrument is written
    // before the plug-in is asked for its settings, so that it is in the list.
    const auto library = folder.path() / "data/Pelion/Sampler/Sampler Instruments";
    fs::create_directories(library);
    writeSquareInstrument(library);
    // A channel, unlike the fixture's strip number of the same name, which it hides.
    const auto strip = concert->currentNode()->channels().first();
    ASSERT_TRUE(strip->setCurrentPlugInIndexForSlot(plugIn("SAM1"), 0));
    const auto mapping = WsPlugInPresetNumberMapping::mappingWithChannelSlot(strip, 0);
    mapping->awakeInChannel(strip);
    // The place in the plug-in's own list, not a fixed number, as that list may hold other
    // instruments. It is -1 if the new one is missing, which the check below catches.
    const auto number =
        strip->currentPlugInForSlot(0)->settingPaths().indexOf(QString::fromStdString(library / "Square.ovt"));
    ASSERT_GE(number, 0);
    mapping->loadPlugInSettingFromControllerWithIndex({}, int32_t(number));
    mapping->loadPreset();
    mapping->sleepInChannel();
    // The instrument may still be loading when loadPreset() returns. Without the wait, the next
    // check could see the slot before it is there.
    PnApplicationWaitForInstruments();
    ASSERT_EQ(PnPlugInInstrumentPath(concert->pelionDocument(), strip->instID(), 0), library / "Square.ovt");
    concert->setProject(true);
    fs::create_directories(folder.path() / "gigs/Show");
    // The library is closed to others, while the folders down to the project can be read by them.
    // A copy in the project would thus show them what they could not read before. The empty name
    // stands for the temporary folder itself.
    fs::permissions(folder.path() / "data", fs::perms(0700));
    for (const char* open : {"", "gigs", "gigs/Show"})
        fs::permissions(folder.path() / open, fs::perms(0755));
    PnAlertCollector::sharedInstance();  // shows what the engine asks
    const auto end = qScopeGuard([] { PnAlertCollector::releaseSharedInstance(); });
    const AlertAnswer answer("Don't Copy");
    ASSERT_TRUE(save("Show/Show.concert"));
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_FALSE(QFileInfo::exists(pathOf("Show/Sampler Instruments/Square.ovt")));
}

TEST_F(ProjectsWithPlugIns, takeTheirBackingTracksWhenConsolidated)
{
    ASSERT_TRUE(save("Show.concert"));
    reopen("Show.concert");
    concert->setShouldCopyLoopPlaybackFiles(false);
    addSong("song.wav");
    // Looks anywhere in the project's folder, so it does not depend on which subfolder takes the
    // songs. The name "Show" is free here, so consolidating uses it.
    const auto copies = [&] {
        QDirIterator files(pathOf("Show"), {"song.wav"}, QDir::Files, QDirIterator::Subdirectories);
        return files.hasNext();
    };
    const auto consolidate = [&](int loops) {
        return concert->consolidateProjectWithOVTModeHalvernModeDrumwellModeDeleteUnusedFolders(
            kPnLeaveFiles, kPnLeaveFiles, kPnLeaveFiles, loops, true);
    };
    // The first round makes the project and leaves the song outside. The second one runs on the
    // finished project and has to fetch the song then.
    ASSERT_TRUE(consolidate(kPnLeaveFiles));
    EXPECT_FALSE(copies());
    ASSERT_TRUE(consolidate(kPnCopyFiles));
    EXPECT_TRUE(copies());
}

TEST_F(ProjectsWithPlugIns, takeANewMixAlongThatWasHeardSinceTheyWereSaved)
{
    QDir().mkpath(pathOf(""));
    addSong("Encore.wav");
    concert->setProject(true);
    concert->setShouldCopyLoopPlaybackFiles(true);
    ASSERT_TRUE(save("Show/Show.concert"));
    const auto mix = pathOf("Encore.wav").toStdString();
    // Writes over the same file with another tone. Every export is two seconds of 16-bit stereo at
    // 44100 Hz, that is 44100 * 2 * 2 * 2 = 352800 bytes of samples. From the second export on,
    // the size therefore does not tell the new mix from the old.
    const auto exportMix = [&](int frequency) {
        outputOf("sox -n -r 44100 -b 16 -c 2 '" + mix + "' synth 2 sine " + std::to_string(frequency));
    };
    exportMix(500);
    lookForUnreportedChanges(*concert);  // as when its window comes to the front
    // The look may finish later, so the change is waited for.
    EXPECT_TRUE(eventually([&] { return concert->isDirty(); }));
    ASSERT_TRUE(save("Show/Show.concert"));
    EXPECT_FALSE(concert->isDirty());

    // Nobody looks for changes after this export: reverting has to notice the new mix by itself
    // before it asks.
    exportMix(550);
    {
        const AlertAnswer answer("Cancel");
        concert->revertDocumentToSaved();
        ASSERT_EQ(answer.messages().size(), 1) << "the new mix would be lost";
    }
    ASSERT_TRUE(save("Show/Show.concert"));
    QAction item;
    EXPECT_FALSE(concert->validate("saveDocument", item));
    exportMix(570);
    // Asking whether the menu item applies has to find the new mix too, although nothing else has
    // looked since the export.
    EXPECT_TRUE(concert->validate("saveDocument", item)) << "Ctrl+S takes it along";
    ASSERT_TRUE(save("Show/Show.concert"));
    exportMix(600);
    {
        const AlertAnswer answer("Save");
        // The first call asks and saves. The second has nothing left to ask, so the number of
        // messages stays at 1.
        EXPECT_TRUE(concert->canClose());
        EXPECT_EQ(answer.messages().size(), 1);
        EXPECT_TRUE(concert->canClose());
        EXPECT_EQ(answer.messages().size(), 1) << "it is saved";
    }
    reopen("Show/Show.concert");
    EXPECT_EQ(QFileInfo(QString::fromStdString(song())).absolutePath(), pathOf("Show/Audio Files"));
    // The song that plays is the copy in the project, byte for byte the last export.
    EXPECT_EQ(readFile(song()), readFile(mix));
}

TEST_F(ProjectsWithPlugIns, findABackingTrackInTheFolderOfAPatchThatHasANewName)
{
    ASSERT_TRUE(save("Show.concert"));
    reopen("Show.concert");
    addSong("Show.concert/Nodes/1 Electric Piano/song.wav");
    // A file that the concert does not play, to see what happens to the rest of a patch's folder.
    folder.write("gigs/Show.concert/Nodes/1 Electric Piano/lyrics.txt");
    for (const char* name : {"Grand", "Upright"}) {
        concert->concert()->getPatchAtIndex(0)->setName(name);
        ASSERT_TRUE(concert->saveToURLForSaveOperation(pathOf("Show.concert"), SaveOperation::Save));
        reopen("Show.concert");
        // After both rounds the song is still found under the folder's first name, while the
        // lyrics are expected in the folder named after the patch: "1 Grand", then "1 Upright".
        EXPECT_EQ(song(), pathOf("Show.concert/Nodes/1 Electric Piano/song.wav").toStdString());
        EXPECT_TRUE(QFileInfo::exists(pathOf("Show.concert/Nodes/1 %1/lyrics.txt").arg(name)));
    }
}

TEST_F(ProjectsWithPlugIns, takeTheSongAlongThatLiesInTheConcert)
{
    ASSERT_TRUE(save("Show.concert"));
    reopen("Show.concert");
    addSong("Show.concert/Nodes/1 Electric Piano/song.wav");
    // Writes a copy while the open concert stays "Show.concert", so the copy has to get the song
    // at this moment.
    ASSERT_TRUE(concert->saveToURLForSaveOperation(pathOf("Copy.concert"), SaveOperation::SaveTo));
    // Covers saving in place, under a new name, over itself, and under another new name. The patch
    // gets a new name each time, so its folder cannot be relied on to be called as before.
    for (const char* name : {"Show.concert", "Tour.concert", "Tour.concert", "Gig.concert"}) {
        concert->concert()->getPatchAtIndex(0)->setName(name);
        ASSERT_TRUE(save(name));
    }
    ASSERT_TRUE(concert->renameProjectMode("Encore", kPnRenameConcert));
    ASSERT_TRUE(save("Encore.concert"));
    // Each concert has to play the song inside itself, not the one in the concert it was saved
    // from. "Gig.concert" is left out, as it has become "Encore.concert".
    for (const char* name : {"Show.concert", "Copy.concert", "Tour.concert", "Encore.concert"}) {
        reopen(name);
        EXPECT_EQ(song(), pathOf(name).toStdString() + "/Nodes/1 Electric Piano/song.wav");
    }
}

TEST_F(ProjectsWithPlugIns, keepTheirFilesWhenTheyAreSavedWhereTheyWereRenamedMeanwhile)
{
    concert->setProject(true);
    ASSERT_TRUE(save("Show/Show.concert"));
    reopen("Show/Show.concert");
    addSong("Show/song.wav");
    folder.write("gigs/Show/Show.concert/notes.txt");
    // The folder alone is renamed, then the folder and the concert, then the concert alone. In the
    // first and last round one of the two renames keeps the name, so their results are not
    // checked.
    for (const char* name : {"Tour/Show.concert", "Gigs/Gigs.concert", "Gigs/Encore.concert"}) {
        const QFileInfo former(concert->filePath());
        const QFileInfo renamed(pathOf(name));
        QDir().rename(former.path(), renamed.path());
        QDir(renamed.path()).rename(former.fileName(), renamed.fileName());
        ASSERT_TRUE(save(name));
        reopen(name);
        EXPECT_EQ(song(), renamed.path().toStdString() + "/song.wav");
        // The concert knows nothing of the notes, so they are still there only if saving goes on
        // with the renamed concert and does not write a fresh one over it.
        EXPECT_TRUE(QFileInfo::exists(pathOf(name) + "/notes.txt")) << name;
    }
    // To another disk, where it is a copy.
    const auto gigs = pathOf("").toStdString();
    // Between disks a move is a copy followed by a removal. The files are new ones to the file
    // system, so the project cannot be known again by their identity.
    outputOf("cp -a '" + gigs + "Gigs' '" + gigs + "Stick'; rm -rf '" + gigs + "Gigs'");
    ASSERT_TRUE(save("Stick/Encore.concert"));
    reopen("Stick/Encore.concert");
    EXPECT_EQ(song(), gigs + "Stick/song.wav");
    EXPECT_TRUE(QFileInfo::exists(pathOf("Stick/Encore.concert/notes.txt")));
}

// Whoever shares the folder around a project can rename it, and put any number of others there. To look into all of
// them kept the window busy for minutes.
TEST_F(ProjectsOnDisk, areLookedForInALimitedNumberOfFolders)
{
    ASSERT_TRUE(save("Show/Show.concert"));
    ASSERT_TRUE(QDir().rename(pathOf("Show"), pathOf("Elsewhere")));
    for (int i = 0; i < 1500; ++i)
        ASSERT_TRUE(QDir().mkdir(pathOf(QString::number(i))));
    // Set up after the folders are made, so it counts what the search opens.
    OpenedItems items(pathOf("").toStdString());
    concert->followMove(concert->filePath());
    const auto opened = items.take();
    // There are 1501 folders to look into. More than 100 shows that the search took place, fewer
    // than 1100 that it gave up before it had seen them all.
    EXPECT_GT(opened.size(), 100);
    EXPECT_LT(opened.size(), 1100);
}

TEST_F(ProjectsWithPlugIns, keepTheirFilesWhenTheyAreSavedElsewhereAfterTheirFolderWasRenamed)
{
    concert->setProject(true);
    ASSERT_TRUE(save("Show/Show.concert"));
    reopen("Show/Show.concert");
    addSong("Show/song.wav");
    QDir().rename(pathOf("Show"), pathOf("Tour"));
    ASSERT_TRUE(save("Copy/Copy.concert"));
    reopen("Copy/Copy.concert");
    // The song is not copied here, so the new concert has to point to it under the folder's new
    // name: neither in "Show", which is gone, nor in "Copy".
    EXPECT_EQ(song(), pathOf("Tour/song.wav").toStdString());
}

TEST_F(ProjectsWithPlugIns, areSavedUnderTheNameThatTheyWereGivenMeanwhile)
{
    ASSERT_TRUE(save("Show.concert"));
    reopen("Show.concert");
    addSong("Show.concert/song.wav");
    const auto saveInPlace = [&] {
        return concert->saveToURLForSaveOperation(concert->filePath(), SaveOperation::Save);
    };
    ASSERT_TRUE(saveInPlace());
    // A copy is another concert.
    outputOf("cp -a '" + pathOf("Show.concert").toStdString() + "' '" + pathOf("Backup.concert").toStdString() + "'");
    const QDir gigs(pathOf(""));
    QDir(gigs).rename("Show.concert", "Gig.concert");
    // The same document comes back, as the path leads to a concert that is already open. A second
    // one would compete with it for the same files.
    EXPECT_EQ(documents.openDocumentWithContentsOfURLDisplay(pathOf("Gig.concert"), false), concert);
    EXPECT_EQ(concert->displayName(), "Gig.concert");
    // Renamed once more without telling the program, so the path that saveInPlace() passes is out
    // of date.
    QDir(gigs).rename("Gig.concert", "Tour.concert");
    ASSERT_TRUE(saveInPlace());
    EXPECT_EQ(concert->displayName(), "Tour.concert");
    // No "Gig.concert" has been made again beside the renamed one.
    EXPECT_EQ(gigs.entryList(QDir::Dirs | QDir::NoDotAndDotDot), QStringList({"Backup.concert", "Tour.concert"}));
    reopen("Tour.concert");
    EXPECT_EQ(song(), pathOf("Tour.concert/song.wav").toStdString());

    // Now the concert is gone altogether. Its backup has the same content and lies next to it, but
    // the save has to make "Tour.concert" anew and not take the backup for the renamed concert.
    QDir(pathOf("Tour.concert")).removeRecursively();
    ASSERT_TRUE(saveInPlace());
    EXPECT_EQ(concert->displayName(), "Tour.concert") << "the backup stays as it is";
}

TEST_F(ProjectsOnDisk, areSavedInAFolderThatWasRenamedWithAllAroundThem)
{
    ASSERT_TRUE(save("May/Berlin/Show.concert"));
    ASSERT_TRUE(QDir().rename(pathOf("May"), pathOf("June")));
    // The path passed here still leads through "May". The rename was two levels above the concert,
    // so looking among its neighbours would not find it.
    ASSERT_TRUE(concert->saveToURLForSaveOperation(concert->filePath(), SaveOperation::Save));
    EXPECT_EQ(concert->filePath(), pathOf("June/Berlin/Show.concert"));
    ASSERT_TRUE(QDir().rename(pathOf("June/Berlin"), pathOf("June/Hamburg")));
    // The old path has a folder again, but an empty one. That it exists must not be taken as proof
    // that the concert is still there.
    QDir().mkdir(pathOf("June/Berlin"));  // for the next concert
    ASSERT_TRUE(concert->saveToURLForSaveOperation(concert->filePath(), SaveOperation::Save));
    EXPECT_EQ(concert->filePath(), pathOf("June/Hamburg/Show.concert"));
}

TEST_F(ProjectsWithPlugIns, keepTheirFilesWhenTheOldNameOfTheirFolderIsTakenAgain)
{
    concert->setProject(true);
    concert->setShouldCopyLoopPlaybackFiles(true);
    ASSERT_TRUE(save("Show/Show.concert"));
    reopen("Show/Show.concert");
    QDir().mkdir(pathOf("library"));
    addSong("library/song.wav");
    const auto saveInPlace = [&] {
        return concert->saveToURLForSaveOperation(concert->filePath(), SaveOperation::Save);
    };
    ASSERT_TRUE(saveInPlace());
    // From here on the copy in the project is the only one, so the song can be found only if the
    // save keeps to the renamed folder.
    ASSERT_TRUE(QDir(pathOf("library")).removeRecursively());
    ASSERT_TRUE(QDir().rename(pathOf("Show"), pathOf("Tour")));
    // An empty folder under the old name, which the save must not mistake for the project.
    QDir().mkdir(pathOf("Show"));
    ASSERT_TRUE(saveInPlace());
    reopen("Tour/Show.concert");
    EXPECT_EQ(song(), pathOf("Tour/Audio Files/song.wav").toStdString());
}

TEST_F(ProjectsOnDisk, areNotMovedBeforeTheirFilesAreCopied)
{
    ASSERT_TRUE(save("Show.concert"));
    // All three are off, and the consolidation below asks for copies. After its failure they have
    // to be off again.
    concert->setShouldCopyOVTFiles(false);
    concert->setShouldCopyOVTSamples(false);
    concert->setShouldCopyLoopPlaybackFiles(false);
    // A new place comes with this signal, so a count of 0 shows that the concert was not moved
    // even for a moment.
    const QSignalSpy moves(concert, &Document::displayNameChanged);
    DocumentError error;
    {
        // Files cannot grow beyond this within the block, so copying breaks off as on a full disk.
        // The limit ends before the checks, which need no more room.
        const FileSizeLimit isFull(1000);
        EXPECT_FALSE(concert->consolidateProjectWithOVTModeHalvernModeDrumwellModeDeleteUnusedFolders(
            kPnCopyFiles, kPnCopyFiles, kPnCopyFiles, kPnCopyFiles, false, &error));
    }
    EXPECT_FALSE(error.suggestion.isEmpty());
    EXPECT_EQ(moves.count(), 0);
    EXPECT_FALSE(concert->isProject());
    EXPECT_FALSE(
        concert->shouldCopyOVTFiles() || concert->shouldCopyOVTSamples() || concert->shouldCopyLoopPlaybackFiles())
        << "the next try would copy what the user then wants to leave";
    // Nothing but the concert is left, so what was begun for the project has been cleared away.
    EXPECT_EQ(QDir(pathOf("")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList("Show.concert"));
}

TEST_F(ProjectsWithPlugIns, keepWhatConcertsElsewherePlayWhenTheyAreCleanedUp)
{
    concert->setProject(true);
    ASSERT_TRUE(save("Show/Show.concert"));
    reopen("Show/Show.concert");
    // Saved while it is not a project, the loose concert gets no instruments of its own and goes
    // on playing those in the folder "Show".
    concert->setProject(false);
    ASSERT_TRUE(concert->saveToURLForSaveOperation(pathOf("Loose.concert"), SaveOperation::SaveTo));
    concert->setProject(true);
    // With no plug-in left in slot 0 of the software channels, the project itself no longer needs
    // the copies. The loose concert does. The loop runs over its own copy of the list.
    for (const auto& channel : WsChannels(concert->mixerModel()->channels()))
        if (channel->isSoftware())
            channel->setCurrentPlugInForSlot(nullptr, 0);
    ASSERT_TRUE(save("Show/Show.concert"));
    reopen("Show/Show.concert");
    const int numCopiesBefore = numCopies(pathOf("Show"));
    ASSERT_GT(numCopiesBefore, 0);
    // The loose concert lies outside the project, and this list is what leads the cleanup to it.
    addRecentConcert(pathOf("Loose.concert"));
    // Held by a pointer, so that it can end before the blocks below set up answers of their own.
    auto unasked = std::make_unique<AlertAnswer>("Cancel");
    EXPECT_TRUE(concert->cleanUpProject());
    EXPECT_EQ(numCopies(pathOf("Show")), numCopiesBefore);

    // Without its place among the recent ones, in a folder of the project whose name is not UTF-8.
    const std::filesystem::path gigs = folder.path() / "gigs", inner = gigs / "Show/M\xfcnchen";
    std::filesystem::create_directory(inner);
    std::filesystem::rename(gigs / "Loose.concert", inner / "Loose.concert");
    EXPECT_TRUE(concert->cleanUpProject());
    EXPECT_EQ(numCopies(pathOf("Show")), numCopiesBefore);

    EXPECT_EQ(unasked->messages(), QStringList());
    unasked.reset();

    const auto closed = gigs / "Show/Closed";
    std::filesystem::create_directory(closed);
    // A folder that cannot be read may hold a concert that plays the copies. The cleanup has to
    // refuse and name the folder, instead of taking it for empty.
    std::filesystem::permissions(closed, std::filesystem::perms::none);
    std::filesystem::permissions(folder.path(), std::filesystem::perms(0755));
    {
        // Permissions do not stop root, so the attempt is made as somebody whom they do stop.
        const AnotherUser user;
        DocumentError error;
        EXPECT_FALSE(concert->cleanUpProject(&error));
        EXPECT_TRUE(error.suggestion.contains("\"Closed\"")) << qPrintable(error.suggestion);
    }
    // Removed, as the cleanups below would otherwise be refused for the same reason.
    std::filesystem::remove(closed);

    // With this the last concert that plays the copies is gone, and they may be thrown away.
    std::filesystem::remove_all(inner);
    QDir().mkpath(pathOf("Show/Audio Files"));
    const auto take = pathOf("Show/Audio Files/My take.wav");
    outputOf("sox -n -r 44100 -b 16 -c 2 '" + take.toStdString() + "' synth 1 sine 440");
    {
        const AlertAnswer answer("Cancel");
        // The user's "Cancel" is not a failure: the result is true, and nothing is removed.
        EXPECT_TRUE(concert->cleanUpProject());
        EXPECT_EQ(answer.messages().size(), 1);
        EXPECT_EQ(numCopies(pathOf("Show")), numCopiesBefore);
    }
    // One question covers both the unused instruments and the recording.
    const AlertAnswer answer("Move to Trash");
    EXPECT_TRUE(concert->cleanUpProject());
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_EQ(numCopies(pathOf("Show")), 0);
    EXPECT_FALSE(QFileInfo::exists(take));
}

TEST_F(ProjectsWithPlugIns, leaveTheUsersMusicAloneWhenTheyAreCleanedUp)
{
    concert->setProject(true);
    // The concert lies directly in "gigs", so that folder is the project's folder, with whatever
    // else the user has there.
    ASSERT_TRUE(save("Show.concert"));
    const auto letter = QString::fromStdString(folder.write("gigs/Samples/letter.txt", "dear"));
    const auto song = pathOf("Samples/song.wav");
    outputOf("sox -n -r 44100 -b 16 -c 2 '" + song.toStdString() + "' synth 1 sine 440");
    DocumentError error;
    {
        const AlertAnswer answer("Move to Trash");
        const EnvironmentVariable settings("XDG_CONFIG_HOME", folder.path());
        // Makes "gigs" the user's music folder. The last character is cut off, as pathOf("") ends
        // in a slash. The cleanup has to refuse before it asks, although the answer would have
        // been yes.
        folder.write("user-dirs.dirs", "XDG_MUSIC_DIR=\"" + pathOf("").chopped(1).toStdString() + "\"\n");
        EXPECT_FALSE(concert->cleanUpProject(&error));
        EXPECT_TRUE(error.suggestion.contains("gigs"));
        EXPECT_EQ(answer.messages(), QStringList());
    }
    // The variable has its former value again, so "gigs" is an ordinary project folder and the
    // cleanup may go on.
    const AlertAnswer answer("Move to Trash");
    EXPECT_TRUE(concert->cleanUpProject());
    EXPECT_FALSE(QFileInfo::exists(song)) << "the user was asked";
    // The text file lay beside the song that was thrown away, so the cleanup must not take the
    // folder as a whole.
    EXPECT_TRUE(QFileInfo::exists(letter));
}

TEST_F(ProjectsOnDisk, stayAsTheyWereWhenTheyCannotBeSaved)
{
    concert->setProject(true);
    // A plain file where the path below needs a folder, so the concert cannot be written there.
    folder.write("gigs/file");
    DocumentError error;
    EXPECT_FALSE(concert->saveToURLForSaveOperation(pathOf("file/Show.concert"), SaveOperation::SaveAs, &error));
    EXPECT_FALSE(error.suggestion.isEmpty());
    // The concert remains untitled. If it took the path in spite of the failure, it would claim a
    // place where nothing was saved.
    EXPECT_TRUE(concert->filePath().isEmpty());
}
