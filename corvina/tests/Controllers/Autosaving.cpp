// Copies of unsaved changes: when they are written, when they go, and what a start after a crash makes of them.
#include <fcntl.h>
#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QDialog>
#include <QDir>
#include <QLineEdit>
#include <QMessageBox>
#include <QTest>
#include <QTimer>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <optional>

#include "corvina/Source/Controllers/Document/AutosavedConcerts.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/Mapping/MappingEngine.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/WsChannelAlias.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "frameworks/KxDSP/Loops/Loopback.h"
#include "kxaudioengine/Engine/PlugIns/AutosavedSounds.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/Clock.h"
#include "platform/base/Descriptor.h"
#include "platform/base/Folders.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/files/FileContents.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/model/files/PropertyListFile.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/FileSizeLimit.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using SaveOperation = WsDocument::SaveOperation;

// Makes the program write copies of unsaved changes, imitates a crash and checks what the next
// start does with the copies. The fixture turns the user's data folder into a temporary one and
// sets a short delay. savedConcert() puts a concert on disk, crash() closes it but keeps its copy,
// and applicationDidFinishLaunching() then acts as the start, with its questions answered by an
// AlertAnswer that has to exist beforehand. Copies are written after the call that causes them, so
// the tests wait for results instead of reading them once.
struct Autosaving : testing::Test {
    Autosaving()
    {
        registerClasses();
        documents.setTemplatePath(keyboardTemplate());
        // With so short a delay, a test that only calls setDirty() soon finds a copy. Tests that
        // have to decide themselves when a copy is made set another value after this one.
        UserSettings::standard().setValue(0.05, "autosavingDelay");
    }
    ~Autosaving() override
    {
        // This runs before the members are destroyed, so the temporary folder and XDG_DATA_HOME
        // are still in place while the documents close and remove their copies.
        for (auto* document : documents.documents())
            document->close();
        // The standard settings outlive the test. A "RecoveringFromCrash" left behind, for
        // example, would keep the first start in the next test from asking about its copy.
        for (const char* key :
            {"autosavingDelay", "RecoveringFromCrash", "RecentConcerts", "StartupAction", "openEmptyConcertsInLayout"})
            UserSettings::standard().remove(key);
    }

    // Previews of concerts may still be read. As at the end of the program, what they use has to exist until then.
    static void TearDownTestSuite()
    {
        // The object lives for this one statement, so its constructor and destructor do all the
        // work. Passed() looks at the whole program so far, not just at this suite.
        if (testing::UnitTest::GetInstance()->Passed())
            const DiskWork::Ending previews;
    }

    // Each call opens a new concert from the template and saves it to the same path. A second call
    // therefore replaces the concert on disk, which saysThatTheConcertIsNewerThanTheCopy uses to
    // let somebody else save over it.
    WsDocument& savedConcert()
    {
        auto* document = documents.openUntitledDocumentAndDisplay(false);
        EXPECT_TRUE(document && document->saveToURLForSaveOperation(path, SaveOperation::SaveAs));
        return *document;
    }
    // Any copy will do, so this proves a new one only if there was none before. Where an older
    // copy may exist, the tests also wait for hasUnautosavedChanges() to become false, or compare
    // file times as crash() does.
    static bool isCopied()
    {
        return eventually([] { return !autosavedConcerts().isEmpty(); });
    }
    static bool isGone()
    {
        return eventually([] { return autosavedConcerts().isEmpty(); });
    }

    // For tests in which the concert has to know its files.
    struct RunningEngine {
        // The engine has to be created before the first concert is opened, hence at the top of a
        // test. The devices are a member, so they exist before PnApplicationInit() and until after
        // PnApplicationExit().
        explicit RunningEngine(WsDocumentController& open) : documents(open)
        {
            EXPECT_EQ(PnApplicationInit(PnStartup()), 0);
        }
        ~RunningEngine()
        {
            // The concerts have to close while the engine still runs. The fixture's destructor
            // would be too late for that, as it runs after this object has gone.
            for (auto* document : documents.documents())
                document->close();
            PnApplicationExit();
        }
        RunningEngine(const RunningEngine&) = delete;
        RunningEngine& operator=(const RunningEngine&) = delete;

        AudioDevices devices {nullptr};
        WsDocumentController& documents;
    };

    // A strip with a looper, in a running engine.
    struct Looper {
        // Slot 0 gets an instrument and slot 1 the looper, which is why the parameter calls below
        // and in the tests all name slot 1.
        explicit Looper(const WsDocument& concert) : project(concert.pelionDocument())
        {
            PnDocumentSetActiveDocument(project);
            EXPECT_TRUE(
                PnInsertSet(project, strip, 0, firstPlugIn([](const auto& about) { return about.isInstrument; })));
            EXPECT_TRUE(PnInsertSet(project, strip, 1, plugInWithID(kPnLoopback)));
        }
        void record() const
        {
            // Switches recording on, then off. Each state lasts 20 rounds of 20 ms, so at least
            // 400 ms, and the application idles in every round.
            for (const int32_t isOn : {1, 0}) {
                PnStripSetParam(project, strip, 1, Loopback::Record, isOn);
                for (int i = 0; i < 20; ++i) {  // a shorter take counts as a switch that was pressed twice
                    PnApplicationIdle(project);
                    QTest::qWait(20);
                }
            }
        }
        // Results of the engine reach the project and the disk only while the application idles,
        // so a plain eventually() is not enough for loops.
        bool idleUntil(auto isDone) const
        {
            return eventually(isDone, [&] { PnApplicationIdle(project); });
        }
        static QString folder()
        {
            const auto path = applicationSupportFolder(Domain::User) / "Pelion" / "Recorded Loops";
            return QString::fromStdString(path.string());
        }
        // Gives names without their folder, which can be compared between two calls. A folder that
        // does not exist yet counts as one without loops.
        static QStringList loops() { return QDir(folder()).entryList(QDir::Files); }

        // The order of these two members matters: the strip is created in the project, so the
        // project has to be initialised first.
        const PNDOCUMENT project;
        const int32_t strip = PnStripCreate(project, kPnInstStrip, 99);
    };

    // What the program finds after a crash: a copy whose concert is not open.
    void leaveCopy()
    {
        // The new name is what tells the copy from the concert: at the path, the first patch still
        // has its name from the template, and only the copy says "Lead".
        auto& concert = savedConcert();
        concert.concert()->getPatchAtIndex(0)->setName("Lead");
        crash(concert);
    }
    // Closes the concert, but keeps the copy of its changes.
    static void crash(WsDocument& concert)
    {
        // Without any copy, value(0) gives an empty entry, the file is not found and the time is
        // invalid. The wait below thus covers both cases: a first copy makes the time valid, a
        // later one makes it differ from the former.
        const auto timeOfCopy = [] {
            return QFileInfo(autosavedConcerts().value(0).copy + "/concert.plist").lastModified();
        };
        const auto former = timeOfCopy();
        concert.performAutosave();
        ASSERT_TRUE(eventually([&] { return timeOfCopy().isValid() && timeOfCopy() != former; }));
        const auto copy = autosavedConcerts().first().copy;
        // close() removes the copy of its concert, as after a regular end. Under another name the
        // copy survives that, and the second renaming puts it where the next start looks.
        ASSERT_TRUE(QDir().rename(copy, copy + ".kept"));
        concert.close();
        ASSERT_TRUE(QDir().rename(copy + ".kept", copy));
    }

    // The order counts: the variable and the path are made from the folder, and the controller,
    // declared last, is destroyed first, while both still exist.
    const TemporaryFolder folder;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
    const QString path = QString::fromStdString((folder.path() / "Live.concert").string());
    WsDocumentController documents;
};

TEST_F(Autosaving, keepsACopyUntilTheChangesAreSavedTakenBackOrGivenUp)
{
    auto& concert = savedConcert();
    // "closed" has to come last, because the other two leave the concert open for the next round.
    // Each round starts without a copy, as the one before has waited until it was gone.
    const std::pair<const char*, std::function<void()>> ends[] = {
        {"saved", [&] { concert.saveToURLForSaveOperation(path, SaveOperation::Save); }},
        {"undone", [&] { concert.updateChangeCount(Document::ChangeKind::Undone); }},
        {"closed", [&] { concert.close(); }},
    };
    for (const auto& [what, end] : ends) {
        concert.setDirty(true);
        ASSERT_TRUE(isCopied()) << what;
        EXPECT_EQ(autosavedConcerts().first().concertPath, path);
        // A copy is not a save: the concert still has to ask when it is closed.
        EXPECT_TRUE(concert.isDirty());
        end();
        EXPECT_TRUE(isGone()) << what;
    }
}

TEST_F(Autosaving, keepsConcertsOfOneNameApart)
{
    for (int i = 0; i < 2; ++i)
        documents.openUntitledDocumentAndDisplay(false);
    // Neither concert has a path, and both have the same default name. If the name alone decided
    // where a copy goes, the second would replace the first and only one would be found.
    for (auto* document : documents.documents())
        document->performAutosave();
    EXPECT_TRUE(eventually([] { return autosavedConcerts().size() == 2; }));
}

TEST_F(Autosaving, tellsOnceThatNoCopyCanBeWritten)
{
    auto& concert = savedConcert();
    const AlertAnswer answer("OK");
    // The limit of 0 bytes lets no file grow and ends with this function, so copyAgain() can write
    // again. The changes have to stay marked as not copied, and the message must be answered
    // before the next attempt starts.
    const auto failToCopy = [&] {
        const FileSizeLimit fullDisk(0);
        concert.setDirty(true);
        concert.performAutosave();
        EXPECT_TRUE(eventually([&] { return concert.hasUnautosavedChanges(); }));
        EXPECT_TRUE(eventually([] { return !QApplication::activeModalWidget(); })) << "the message is answered";
    };
    failToCopy();
    // The second failure in a row adds no message, so the list below still holds exactly one.
    failToCopy();
    EXPECT_EQ(answer.messages(), QStringList("A crash would lose the changes to \"Live.concert\"."));

    const auto copyAgain = [&] {
        // From the second call on, an old copy may satisfy isCopied() at once. Only the change of
        // hasUnautosavedChanges() shows that this attempt succeeded.
        concert.performAutosave();
        ASSERT_TRUE(isCopied());
        ASSERT_TRUE(eventually([&] { return !concert.hasUnautosavedChanges(); }));
    };
    // A success in between makes the next failure news again: the count goes from 1 to 2.
    copyAgain();
    failToCopy();
    EXPECT_EQ(answer.messages().size(), 2) << "the disk is full again";

    copyAgain();
    auto* inFront = documents.openUntitledDocumentAndDisplay(false);
    // The concert that fails to be copied is not the one on stage. A message would still cover the
    // one that is being performed, so the count has to stay at 2.
    documents.setCurrentDocument(inFront);
    inFront->setLiveMode(true);
    failToCopy();
    EXPECT_EQ(answer.messages().size(), 2) << "while another concert is performed";
    inFront->setLiveMode(false);
}

TEST_F(Autosaving, neverCompresses)
{
    UserSettings::standard().setValue(true, "compressConcert");
    savedConcert().performAutosave();
    UserSettings::standard().remove("compressConcert");
    ASSERT_TRUE(isCopied());
    const auto copy = autosavedConcerts().first().copy;
    EXPECT_TRUE(QFile::exists(copy + "/pelionData") && QFile::exists(copy + "/base.plist"));
    // The counterpart shows that the setting was in force: the concert saved under it has the
    // compressed file, while its copy has the plain ones.
    EXPECT_TRUE(QFile::exists(path + "/pelionDataZ"));
}

TEST_F(Autosaving, restsWhileTheConcertIsPerformed)
{
    auto& concert = savedConcert();
    concert.setLiveMode(true);
    concert.setDirty(true);
    // The wait is several times the fixture's delay, so a copy that was merely late would show up.
    EXPECT_TRUE(staysTrue([] { return autosavedConcerts().isEmpty(); }, std::chrono::milliseconds(300)));

    // Performing starts anew with a change that has not been copied. One copy is made at that
    // moment, before the concert has to be left in peace.
    concert.setLiveMode(false);
    concert.setLiveMode(true);
    EXPECT_TRUE(isCopied()) << "once, at the beginning";
    EXPECT_FALSE(concert.hasUnautosavedChanges());
    // This change comes after the copy at the beginning, so it has to wait until the performance
    // ends, and is then copied without a further call.
    concert.setDirty(true);
    EXPECT_TRUE(staysTrue([&] { return concert.hasUnautosavedChanges(); }, std::chrono::milliseconds(300)));
    concert.setLiveMode(false);
    EXPECT_TRUE(eventually([&] { return !concert.hasUnautosavedChanges(); }));
}

TEST_F(Autosaving, comesInTimeHoweverOftenTheModeChanges)
{
    UserSettings::standard().setValue(0.5, "autosavingDelay");
    auto& concert = savedConcert();
    concert.setDirty(true);
    // Every check sets the mode again, much more often than the delay of 0.5 lasts. If each call
    // started the delay afresh, no copy would ever come.
    EXPECT_TRUE(eventually([&] {
        concert.setLiveMode(false);  // between Edit and Layout
        return !autosavedConcerts().isEmpty();
    }));
}

TEST_F(Autosaving, offersWhatACrashHasLeft)
{
    leaveCopy();
    const auto piano = path + "/Nodes/1 Electric Piano/", pad = path + "/Nodes/2 Warm Pad/";
    // Puts a file of the user's own into two patch folders on disk. What is in it does not matter
    // here, only whether it is still there after saving.
    for (const auto& patch : {piano, pad})
        ASSERT_TRUE(QFile::copy(path + "/concert.plist", patch + "lyrics.txt"));
    {
        // "Not Now" opens nothing and keeps the copy, so the second start below asks the same
        // question again.
        const AlertAnswer answer("Not Now");
        documents.applicationDidFinishLaunching();
        EXPECT_EQ(answer.messages().size(), 1);
        EXPECT_EQ(documents.currentDocument(), nullptr);
    }
    const AlertAnswer answer("Reopen");
    documents.applicationDidFinishLaunching();
    ASSERT_EQ(documents.documents().size(), 1u);
    auto& concert = *documents.currentDocument();
    EXPECT_EQ(concert.filePath(), path);
    // The concert has its old path, but the file there lacks the changes, so it has to count as
    // changed until the user saves it.
    EXPECT_TRUE(concert.isDirty());
    EXPECT_EQ(concert.concert()->getPatchAtIndex(0)->name(), "Lead");
    EXPECT_FALSE(UserSettings::standard().boolForKey("RecoveringFromCrash"));
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
    EXPECT_TRUE(isGone());
    // The copy carries this file to say where it comes from. It must not get into the concert when
    // that is saved.
    EXPECT_FALSE(QFile::exists(path + "/autosave.plist"));
    EXPECT_TRUE(QFile::exists(piano + "lyrics.txt") && QFile::exists(pad + "lyrics.txt")) << "the user's files stay";
    // The copy renamed the first patch to "Lead", so saving writes another folder for it. The
    // program's own file leaves the old folder, and the user's file stays behind in it.
    EXPECT_TRUE(!QFile::exists(piano + "base.plist") && QFile::exists(pad + "base.plist"))
        << "the piano has a new name";
}

TEST_F(Autosaving, knowsCopiesOfAProgramThatRunsOnAnotherComputerWithTheSameHome)
{
    leaveCopy();
    const auto copy = autosavedConcerts().first().copy;
    const auto member = copy + "/autosave.plist";
    auto origin = readPropertyListFile(member).toMap();
    // The copy notes the computer that wrote it. With another identifier there, the program can no
    // longer see for itself whether the writer still runs, and has to rely on the lock in
    // "Computers".
    origin["computer"] = QByteArray("01234567-89ab-cdef-0123-456789abcdef");
    ASSERT_FALSE(FileWrapper(writePropertyList(origin, PropertyListFormat::Binary)).write(member));
    EXPECT_FALSE(autosavedConcerts().first().isOpenElsewhere) << "that computer has crashed";
    const auto locks = QFileInfo(copy).path() + "/Computers";
    {
        const Descriptor other(::open(QFile::encodeName(locks).constData(), O_RDWR | O_CLOEXEC));
        struct flock byte {};
        byte.l_type = F_WRLCK;
        // Each computer locks a byte of its own. The offset is made of the first 15 hexadecimal
        // digits of the identifier without its dashes: 01234567-89ab-cde gives 0x0123456789abcde.
        // These 60 bits fit into a signed file offset.
        byte.l_start = 0x0123456789abcde;
        byte.l_len = 1;
        // A lock of this kind belongs to the open file, not to the process, so it also blocks
        // another descriptor of this same program. An ordinary lock would not be noticed here. The
        // call requires l_pid to be 0, which the empty braces see to.
        ASSERT_EQ(::fcntl(other.get(), F_OFD_SETLK, &byte), 0);
        EXPECT_TRUE(autosavedConcerts().first().isOpenElsewhere);
        const AlertAnswer answer("Not Now");
        documents.applicationDidFinishLaunching();
        // The concert may still be open on the other computer, so the start neither asks nor
        // offers to delete its copy.
        EXPECT_EQ(answer.messages(), QStringList());
        // Giving a file away needs special rights. Without them this check is skipped. With them,
        // the lock is still held but no longer believed, since the file belongs to somebody else.
        if (giveToStranger(locks.toStdString()))
            EXPECT_FALSE(autosavedConcerts().first().isOpenElsewhere) << "somebody else says so";
    }
    EXPECT_FALSE(autosavedConcerts().first().isOpenElsewhere);

    // Others who share the library can have a lease on the file: the system would wait 45 seconds for each copy.
    ASSERT_TRUE(QFile::remove(locks));
    // When another descriptor opens the leased file, the system sends SIGIO to the holder of the
    // lease, here this very program, and by default that signal would end it.
    const auto before = std::signal(SIGIO, SIG_IGN);
    {
        const Descriptor leased(::open(QFile::encodeName(locks).constData(), O_RDWR | O_CREAT | O_CLOEXEC, 0666));
        // Not every file system grants leases, and then there is nothing to measure.
        if (::fcntl(leased.get(), F_SETLEASE, F_WRLCK) == 0) {
            const auto start = microsecondsNow();
            EXPECT_FALSE(autosavedConcerts().first().isOpenElsewhere);
            // The limit is 20 seconds in microseconds: far below the 45 seconds that a waiting
            // open would take, but ample for a slow machine.
            EXPECT_LT(microsecondsNow() - start, 20'000'000U);
        }
    }
    std::signal(SIGIO, before);
}

// Somebody may have sent the user a folder with sounds that also holds such a copy, and names one of his concerts.
TEST_F(Autosaving, takesACopyFromElsewhereForAnUntitledConcert)
{
    leaveCopy();
    const auto copy = autosavedConcerts().first().copy;
    // The link leads to the same copy. As only one message is expected below, links must not be
    // taken for copies of their own.
    ASSERT_TRUE(QFile::link(copy, QFileInfo(copy).path() + "/Link.concert"));
    const QDateTime written(QDate(2026, 5, 9), QTime(21, 34));
    QFile concert(copy + "/concert.plist");
    ASSERT_TRUE(concert.open(QIODevice::ReadWrite) && concert.setFileTime(written, QFile::FileModificationTime));
    // Without this setting, the copy no longer counts as written by this user. The path it names
    // is then not believed, although it is right.
    UserSettings::standard().remove("autosavingWriter");
    const AlertAnswer answer("Reopen");
    documents.applicationDidFinishLaunching();
    EXPECT_EQ(answer.messages(),
        QStringList("Corvina ended while the concert \"Untitled Concert\" had changes that were not saved."));
    // The name in the message is the same for all such copies, so the details have to give the
    // time of the last change, in the user's own format.
    EXPECT_TRUE(answer.details().value(0).contains(QLocale().toString(written, QLocale::ShortFormat)))
        << "tells which one";
    ASSERT_EQ(documents.documents().size(), 1u);
    EXPECT_EQ(documents.currentDocument()->filePath(), QString()) << "it replaces none when it is saved";
    EXPECT_EQ(documents.currentDocument()->concert()->getPatchAtIndex(0)->name(), "Lead");
}

// Others who share the user's library can exchange the copy, and he only saves his concert.
TEST_F(Autosaving, deletesNothingBehindALinkInTheCopysPlace)
{
    const auto song = folder.write("Private/Song.txt", "mine");
    leaveCopy();
    // The entry is read before the exchange, as in a program that has found a copy and deletes it
    // a moment later. By then its path leads through a link into the folder "Private".
    const auto found = autosavedConcerts().first();
    ASSERT_TRUE(QDir().rename(found.copy, found.copy + ".taken"));
    std::filesystem::create_directory_symlink(folder.path() / "Private", found.copy.toStdString());
    removeAutosavedConcert(found);
    EXPECT_TRUE(std::filesystem::exists(song));
}

// In the place of "Recorded Loops", they can put a link to another folder that has a file of the same name, or that
// folder.
TEST_F(Autosaving, deletesNoOtherLoopOfTheSameName)
{
    // Either "Shared" becomes a link to "Private", or "Private" itself is moved there. In both
    // cases the path that was noted as recorded now leads to the user's own file.
    for (const bool isLink : {false, true}) {
        const auto own = folder.write("Private/Loop.wav", "mine"), recorded = folder.write("Shared/Loop.wav");
        AutosavedSounds sounds;
        {
            // A file that is reported as written while this object exists is assigned to these
            // sounds, and so becomes one that allAreGone() would delete.
            const AutosavedSounds::Collecting collecting(sounds);
            AutosavedSounds::fileWasWritten(recorded);
        }
        const auto place = folder.path() / "Shared";
        std::filesystem::remove_all(place);
        if (isLink)
            std::filesystem::create_directory_symlink(folder.path() / "Private", place);
        else
            std::filesystem::rename(folder.path() / "Private", place);
        sounds.allAreGone();
        // The same file is meant in both cases. After the move it can only be found under the path
        // of the recorded one.
        EXPECT_TRUE(std::filesystem::exists(isLink ? own : recorded)) << isLink;
    }
}

// They can also move a folder there that he has opened to them, and with it what he has closed in it.
TEST_F(Autosaving, deletesNoOtherFolderInTheCopysPlace)
{
    auto& concert = savedConcert();
    concert.setDirty(true);
    ASSERT_TRUE(isCopied());
    const auto copy = autosavedConcerts().first().copy;
    const auto exchange = [&](const char* name) {
        // Waits until no copy is due any more, as otherwise the program could write to the place
        // during the exchange.
        ASSERT_TRUE(eventually([&] { return !concert.hasUnautosavedChanges(); }));
        const auto song = folder.write(std::string("Band/Private/") + name, "mine");
        folder.write("Band/concert.plist", "");  // so that it looks like a concert
        std::filesystem::permissions(folder.path() / "Band", std::filesystem::perms::all);
        ASSERT_TRUE(QDir().rename(copy, copy + name));
        std::filesystem::rename(folder.path() / "Band", copy.toStdString());
    };
    const auto isInTrash = [&](const std::string& file) {
        // XDG_DATA_HOME is the temporary folder here, so the user's trash lies in it as well.
        return eventually([&] { return std::filesystem::exists(folder.path() / "Trash/files" / file); });
    };
    exchange("1.txt");
    // The next copy needs the place. The unknown folder is moved to the trash with all it holds,
    // so the user can get it back.
    concert.setDirty(true);
    EXPECT_TRUE(isCopied()) << "in its place again";
    EXPECT_TRUE(isInTrash("Live.concert/Private/1.txt"));
    exchange("2.txt");
    // Saving needs no place for a copy, so the unknown folder simply stays where it is.
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
    concert.close();  // waits
    EXPECT_TRUE(std::filesystem::exists(copy.toStdString() + "/Private/2.txt"));
}

// They can give the copies of two concerts each other's names, too. Then he goes on with the first, and his computer
// dies.
TEST_F(Autosaving, keepsTheCopyOfAnotherConcertThatHasGotTheNameOfThisOnes)
{
    // Looks for the path noted inside the copy, not for the name of its folder. After an exchange
    // it therefore still finds the right one under the other's name.
    const auto copyOf = [](const WsDocument& concert) {
        const auto copies = autosavedConcerts();
        const auto found = std::ranges::find(copies, concert.filePath(), &FoundConcert::concertPath);
        return found == copies.end() ? std::string() : found->copy.toStdString();
    };
    auto& first = savedConcert();
    auto* second = documents.openUntitledDocumentAndDisplay(false);
    const auto secondPath = QString::fromStdString(folder.path() / "Second.concert");
    ASSERT_TRUE(second && second->saveToURLForSaveOperation(secondPath, SaveOperation::SaveAs));
    second->setDirty(true);
    first.setDirty(true);
    const auto exchange = [&] {
        EXPECT_TRUE(eventually([&] { return !copyOf(first).empty() && !copyOf(*second).empty(); }));
        const auto one = copyOf(first), other = copyOf(*second);
        // Swaps both names in one step, so there is no moment at which one of the copies is
        // missing.
        EXPECT_EQ(::renameat2(AT_FDCWD, one.c_str(), AT_FDCWD, other.c_str(), RENAME_EXCHANGE), 0);
        return one;
    };
    // The name that the first concert's copy had before the exchange. It now leads to the copy of
    // the second, and the first concert writes there next.
    const auto place = exchange();
    first.performAutosave();
    EXPECT_TRUE(eventually([&] { return copyOf(first) == place; }));
    ASSERT_FALSE(copyOf(*second).empty()) << "the first was changed";
    // Sets up the same confusion again for the other way to lose a copy: saving removes the copy
    // of the first, and must not go by the name alone.
    exchange();
    ASSERT_TRUE(first.saveToURLForSaveOperation(path, SaveOperation::Save));
    first.close();  // waits
    EXPECT_FALSE(copyOf(*second).empty()) << "the first was saved";
}

// They can also give it the name of another concert's copy while he is asked.
TEST_F(Autosaving, deletesOnlyTheCopyThatTheUserWasAskedAbout)
{
    leaveCopy();
    const std::filesystem::path copy = autosavedConcerts().first().copy.toStdString(), other = folder.path() / "Other";
    folder.write("Other/changes", "mine");
    std::filesystem::permissions(other, std::filesystem::perms::owner_all);
    // As a filter on the application it sees the events of all objects. The message box is shown
    // after the program has chosen the copy and before the user has answered, which is just the
    // moment needed.
    struct Exchange : QObject {
        bool eventFilter(QObject* receiver, QEvent* event) override
        {
            if (event->type() == QEvent::Show && qobject_cast<QMessageBox*>(receiver))
                isDone = ::renameat2(AT_FDCWD, one.c_str(), AT_FDCWD, another.c_str(), RENAME_EXCHANGE) == 0;
            return false;
        }
        std::filesystem::path one, another;
        bool isDone = false;
    } exchange;
    exchange.one = copy;
    exchange.another = other;
    qApp->installEventFilter(&exchange);
    const AlertAnswer answer("Delete");
    documents.applicationDidFinishLaunching();
    EXPECT_TRUE(exchange.isDone);
    // The name now leads to the other folder, and the answer "Delete" did not refer to that.
    EXPECT_TRUE(std::filesystem::exists(copy / "changes"));
}

TEST_F(Autosaving, doesNotAskThousandsOfQuestionsAboutCopiesFromElsewhere)
{
    leaveCopy();
    const auto copy = autosavedConcerts().first().copy;
    for (int number = 0; number < 30; ++number) {
        const auto other = QFileInfo(copy).path() + QString("/Other %1.concert/").arg(number);
        ASSERT_TRUE(QDir().mkpath(other));
        // A property list that says nothing about a concert is enough for a folder to be listed,
        // as the next check shows.
        ASSERT_TRUE(QFile::copy(copy + "/base.plist", other + "autosave.plist"));
    }
    // Of the 30 others, 5 are listed, and with the user's own that makes 6.
    EXPECT_EQ(autosavedConcerts().size(), 6) << "with the user's own";
    // Each of these takes a third of a second to read, and next to no room on the disk.
    for (int number = 0; number < 30; ++number)
        std::filesystem::resize_file(
            QFileInfo(copy).path().toStdString() + "/Other " + std::to_string(number) + ".concert/autosave.plist",
            200 << 20);
    EXPECT_EQ(autosavedConcerts().size(), 2) << "only one is read besides the user's own";
}

TEST_F(Autosaving, keepsWhatACueSetsOnAStripOfTheConcertToTheCue)
{
    // A delay of 0 switches off the copies by time, so the only copy is the one made while the cue
    // is current.
    UserSettings::standard().setValue(0, "autosavingDelay");  // crash() makes the copies
    for (const bool isCrash : {true, false}) {
        SCOPED_TRACE(isCrash ? "after a crash" : "saved");
        // The identifier is kept rather than the channel, because the channel goes when the
        // concert closes, and the strip has to be found again in the reopened one.
        QString pad;
        // Only the cue has mappings. A node that is left before the engine has played it changes nothing.
        const auto isPlayed = [](const WsDocument& concert, const std::shared_ptr<WsAbstractNode>& node) {
            // Tells from the engine's table whose mappings are in force: a control with records
            // that does not belong to the concert's node can only be the cue's. For the cue this
            // must be so, for the concert it must not.
            const auto table = concert.corvinaEngine()->mappingEngine().table();
            const bool isCue = table && std::ranges::any_of(table->controls(), [&](const auto& control) {
                return !control->records.empty() && control->owner != concert.concert()->engineNode();
            });
            return isCue == (node != concert.concert());
        };
        const auto valuesIn = [&](WsDocument& concert, const std::shared_ptr<WsAbstractNode>& node) {
            if (concert.currentNode() != node)
                concert.setCurrentNode(node);
            EXPECT_TRUE(eventually([&] { return isPlayed(concert, node); }));
            const auto strip = concert.mixerModel()->channelForUUID(pad);
            const bool isMuted = node != concert.concert();
            EXPECT_TRUE(eventually(
                [&] { return strip->isMuted() == isMuted; }, [&] { PnApplicationIdle(concert.pelionDocument()); }));
            // The volume is a fixed-point number with its whole part from bit 24 on, so the 40 <<
            // 24 that the cue saves is read as 40.
            return std::pair(strip->parameter(kPnMute), strip->longVolume() >> 24);
        };
        {
            auto& concert = savedConcert();
            const auto cue = concert.concert()->getPatchAtIndex(0);
            const auto strip = concert.mixerModel()->createChannelWithType(WsChannelType::Instrument);
            concert.concert()->addChannelInteractively(strip, false);
            pad = strip->UUID();
            cue->setName("Cue");
            // The cue plays the concert's strip through an alias. What it sets must stay with its
            // mappings and not become a value of the strip itself.
            const auto alias = WsChannelAlias::aliasOfChannel(strip);
            cue->addChannelInteractively(alias, false);
            auto& stage = *concert.workspaceManager()->standardWorkspace();
            for (const auto& [index, saved] : {std::pair {kPnMute, 1}, {kPnVolume, 40 << 24}})
                addMapping(*cue, addMixerControl(stage, "Button", {20, 60, 12, 12})->identity(), valueOf(alias, index))
                    ->setSavedValue(saved);
            EXPECT_TRUE(eventually([&] { return isPlayed(concert, concert.currentNode()); }));
            EXPECT_EQ(valuesIn(concert, concert.concert()), std::pair(0, 90));
            // The cue is now current, and the strip is muted at 40. The concert is copied or saved
            // in exactly this state, so these values could easily be stored as the strip's own
            // instead of 0 and 90.
            EXPECT_EQ(valuesIn(concert, cue), std::pair(1, 40));
            if (isCrash) {
                crash(concert);
            } else {
                EXPECT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
                concert.close();
            }
        }
        const AlertAnswer answer("Reopen");
        if (isCrash)
            documents.applicationDidFinishLaunching();
        else
            documents.openDocumentWithContentsOfURLDisplay(path, true);
        ASSERT_EQ(documents.documents().size(), 1u);
        auto& concert = *documents.currentDocument();
        const auto cue = concert.concert()->getPatchAtIndex(0);
        EXPECT_EQ(valuesIn(concert, cue), std::pair(1, 40));
        // Leaving the cue has to bring back 0 and 90, which works only if the file kept the
        // concert's values apart. Going to the cue once more shows that its own have not been lost
        // by that.
        EXPECT_EQ(valuesIn(concert, concert.concert()), std::pair(0, 90));
        EXPECT_EQ(valuesIn(concert, cue), std::pair(1, 40));
        concert.close();
    }
}

TEST_F(Autosaving, reopensAConcertWithAnEmptyStageSoThatItCanBePlayed)
{
    auto& concert = savedConcert();
    const auto& stage = concert.workspaceManager()->standardWorkspace();
    stage->removeItems(stage->viewObjects());
    crash(concert);
    // Set only now, so that it affects the reopening alone. It would open a concert with an empty
    // stage in Layout, but after a crash the user wants to go on playing.
    UserSettings::standard().setValue(true, "openEmptyConcertsInLayout");
    const AlertAnswer answer("Reopen");
    documents.applicationDidFinishLaunching();
    ASSERT_EQ(documents.documents().size(), 1u);
    EXPECT_EQ(documents.currentDocument()->mainWindowController()->windowMode(), WsWindowMode::Edit);
}

TEST_F(Autosaving, bringsTheUsersFilesBackToTheirPatches)
{
    const RunningEngine engine(documents);
    UserSettings::standard().setValue(0, "autosavingDelay");  // crash() makes the copies
    using Change = std::function<void(WsConcert&)>;
    const auto rename = [](int patch, const char* name) -> Change {
        return [=](WsConcert& tree) { tree.getPatchAtIndex(patch)->setName(name); };
    };
    const auto remove = [](int patch) -> Change {
        return [=](WsConcert& tree) { tree.removeChild(tree.getPatchAtIndex(patch)); };
    };
    const auto moveToTop = [](int patch) -> Change {
        return [=](WsConcert& tree) { tree.moveChildToFolderAtIndex(tree.getPatchAtIndex(patch), tree, 0); };
    };
    const auto addOnTop = [](const char* name) -> Change {
        return
            [=](WsConcert& tree) { tree.addPatchAtIndex(WsPatch::patchWithNameAndDocument(name, tree.document()), 0); };
    };
    // The folders are listed in the order of the original patches. In "two crashes", the third A
    // moves to the top, giving 2, 0, 1, and a new A goes above them. The originals 0, 1 and 2 are
    // then at places 3, 4 and 2. In "deleted", the file of the removed patch stays in its old
    // folder.
    const struct {
        const char* what;
        QStringList names;
        std::vector<Change> changes;  // a crash follows each
        QStringList folders;          // of the same patches at the end
    } cases[] = {
        {"renamed", {"A", "B", "C"}, {rename(0, "Grand")}, {"1 Grand", "2 B", "3 C"}},
        {"moved above others", {"A", "B", "C"}, {moveToTop(2)}, {"2 A", "3 B", "1 C"}},
        {"one added before", {"A", "B", "C"}, {addOnTop("New")}, {"2 A", "3 B", "4 C"}},
        {"deleted", {"A", "B", "C"}, {remove(0)}, {"1 A", "1 B", "2 C"}},
        {"equal names", {"A", "A", "A"}, {moveToTop(2)}, {"2 A", "3 A", "1 A"}},
        {"two crashes", {"A", "A", "A"}, {moveToTop(2), addOnTop("A")}, {"3 A", "4 A", "2 A"}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        auto* concert = &savedConcert();
        // Adds a patch, so that there are three to be renamed. Its name does not matter, as it
        // gets one right below.
        addOnTop("")(*concert->concert());
        concert->concert()->resetCurrentPatchNumbers();
        for (int i = 0; i < 3; ++i)
            rename(i, qUtf8Printable(each.names[i]))(*concert->concert());
        ASSERT_TRUE(concert->saveToURLForSaveOperation(path, SaveOperation::Save));
        // Each file holds the original index of its patch. At the end this tells which patch the
        // file has followed, even where all names are equal.
        for (int i = 0; i < 3; ++i)
            folder.write(QString("Live.concert/Nodes/%1 %2/lyrics.txt").arg(i + 1).arg(each.names[i]).toStdString(),
                std::to_string(i));

        for (const auto& change : each.changes) {
            change(*concert->concert());
            concert->concert()->resetCurrentPatchNumbers();
            // Nothing is saved between the crashes. A second copy is made from a reopened one, so
            // it has to pass on which folder on disk belongs to which patch.
            crash(*concert);
            const AlertAnswer answer("Reopen");
            documents.applicationDidFinishLaunching();
            ASSERT_EQ(documents.documents().size(), 1u);
            concert = documents.currentDocument();
        }
        ASSERT_TRUE(concert->saveToURLForSaveOperation(path, SaveOperation::Save));
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(contentsOfFile(path + "/Nodes/" + each.folders[i] + "/lyrics.txt"), QByteArray::number(i));
        concert->close();
        // The next case saves to the same path, and folders of this one must not be mistaken for
        // its own.
        QDir(path).removeRecursively();
    }
}

TEST_F(Autosaving, saysThatTheConcertIsNewerThanTheCopy)
{
    leaveCopy();
    auto& mates = savedConcert();
    mates.concert()->getPatchAtIndex(0)->setName("Mate");
    ASSERT_TRUE(mates.saveToURLForSaveOperation(path, SaveOperation::Save));
    mates.close();
    // As it comes from a computer whose clock is behind.
    namespace fs = std::filesystem;
    // Now every file of the concert is older than the copy, although it was saved later. Comparing
    // which time is later would give the wrong answer, so the program has to notice that the files
    // are no longer those it knew.
    for (const auto& file : fs::recursive_directory_iterator(path.toStdString()))
        fs::last_write_time(file, fs::last_write_time(file) - std::chrono::hours(1));
    {
        const AlertAnswer answer("Reopen");
        documents.applicationDidFinishLaunching();
        EXPECT_EQ(answer.messages(),
            QStringList("The concert \"Live\" was saved after the copy that Corvina kept of its changes."));
    }
    const AlertAnswer answer("Cancel");
    ASSERT_TRUE(documents.currentDocument());
    // The reopened concert must not replace the other's work silently. "Cancel" leaves the folder
    // of the patch "Mate" on disk.
    documents.currentDocument()->saveDocument();
    EXPECT_EQ(answer.messages(), QStringList("\"Live.concert\" has changed since you opened or saved it."));
    EXPECT_TRUE(QFile::exists(path + "/Nodes/1 Mate"));
}

TEST_F(Autosaving, bringsBackAConcertWhoseNameBeginsWithADot)
{
    auto& concert = savedConcert();
    // Files whose names begin with a dot are hidden, and an ordinary listing of a folder leaves
    // them out. A copy named after such a concert could be overlooked at the start.
    const auto hidden = QFileInfo(path).path() + "/...Baby.concert";
    ASSERT_TRUE(concert.saveToURLForSaveOperation(hidden, SaveOperation::SaveAs));
    concert.concert()->getPatchAtIndex(0)->setName("Lead");
    crash(concert);
    const AlertAnswer answer("Reopen");
    documents.applicationDidFinishLaunching();
    ASSERT_TRUE(documents.currentDocument());
    EXPECT_EQ(documents.currentDocument()->concert()->getPatchAtIndex(0)->name(), "Lead");
}

// A stranger may have chosen the name, and made the program crash.
TEST_F(Autosaving, asksNoQuestionInTheWordsOfANameAfterACrash)
{
    auto& concert = savedConcert();
    // Put between quotation marks as it is, this name would end the quotation early and go on as
    // if the program itself were speaking.
    const auto liar = QFileInfo(path).path() + "/Song\" is complete.\n\nThere is an update for \"Corvina.concert";
    ASSERT_TRUE(concert.saveToURLForSaveOperation(liar, SaveOperation::SaveAs));
    concert.concert()->getPatchAtIndex(0)->setName("Lead");
    crash(concert);
    const AlertAnswer answer("Delete");
    documents.applicationDidFinishLaunching();
    ASSERT_EQ(answer.messages().size(), 1);
    // The two marks are those that the message itself puts around the name, so none of the name's
    // own may be left.
    EXPECT_EQ(answer.messages()[0].count('"'), 2) << qPrintable(answer.messages()[0]);
    EXPECT_FALSE(answer.messages()[0].contains('\n'));
}

TEST_F(Autosaving, takesItsLoopsAlongWhenItGoes)
{
    const RunningEngine engine(documents);
    auto& concert = savedConcert();
    const Looper looper(concert);
    const auto recordAndAutosave = [&] {
        const auto before = looper.loops();
        looper.record();
        QString made;
        // A single copy might come before the loop is ready to be written, so each round asks for
        // another one, until a file appears that was not there before.
        EXPECT_TRUE(looper.idleUntil([&] {
            concert.performAutosave();
            for (const auto& loop : looper.loops())
                made = before.contains(loop) ? made : loop;
            return !made.isEmpty();
        }));
        return made;
    };
    recordAndAutosave();
    const auto second = recordAndAutosave();
    // The looper now holds the second take, and the newest copy no longer names the first, so that
    // file has to go.
    EXPECT_TRUE(looper.idleUntil([&] { return looper.loops() == QStringList(second); }));

    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
    recordAndAutosave();
    // The second loop belongs to the saved concert, the third only to the copy. Closing gives up
    // the changes, and the third loop goes with the copy.
    EXPECT_EQ(looper.loops().size(), 2);
    concert.close();
    EXPECT_EQ(looper.loops(), QStringList(second)) << "the saved concert names it";
}

TEST_F(Autosaving, aTakeThatIsStillBeingRecordedIsSavedWhenTheConcertCloses)
{
    const RunningEngine engine(documents);
    auto& concert = savedConcert();
    const Looper looper(concert);
    PnStripSetParam(looper.project, looper.strip, 1, Loopback::Record, 1);
    // Recording begins only once the engine has taken up the switch. Saving before that would not
    // meet a take in progress.
    ASSERT_TRUE(looper.idleUntil([&] { return PnLoopersRecord(looper.project); }));
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
    // Saving does not interrupt the take, and there is no finished loop yet that could be written.
    EXPECT_TRUE(looper.loops().isEmpty());

    const AlertAnswer answer("Save");
    // "Save" on closing has to end the take first, as there is no later chance to keep it.
    EXPECT_TRUE(concert.canClose());
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_EQ(looper.loops().size(), 1);
    EXPECT_TRUE(looper.idleUntil([&] { return !PnLoopersRecord(looper.project); }));
}

TEST_F(Autosaving, leavesAConcertUnsavedWhoseLoopFoundNoRoomOnTheDisk)
{
    const RunningEngine engine(documents);
    auto& concert = savedConcert();
    const Looper looper(concert);
    QDir().mkpath(looper.folder());
    QDir(looper.folder()).removeRecursively();
    // First makes sure that the parent folder exists, then puts a file where the folder of the
    // loops should be. No loop can be written there until the file is removed.
    QFile obstacle(looper.folder());
    ASSERT_TRUE(obstacle.open(QFile::WriteOnly));
    // Optional, so that it can be replaced by one that gives another answer. Its list of messages
    // then starts anew.
    std::optional<AlertAnswer> answer(std::in_place, "OK");  // to the message of an autosave
    looper.record();
    EXPECT_TRUE(
        looper.idleUntil([&] { return PnStripGetParam(looper.project, looper.strip, 1, Loopback::Play) == 1; }));

    // Tried twice, because the first failure must not leave the loop or the concert marked as
    // saved, which would let the second attempt succeed without the loop.
    for (int attempt = 0; attempt < 2; ++attempt) {
        DocumentError error;
        EXPECT_FALSE(concert.saveToURLForSaveOperation(path, SaveOperation::Save, &error));
        EXPECT_EQ(error.message, "The recorded loop could not be saved.");
        EXPECT_TRUE(concert.isDocumentEdited());
    }

    concert.setProject(true);
    // saveDocumentAs() returns only when its dialog is closed, so the steps in the dialog have to
    // be queued before. They run as soon as the dialog handles events.
    QTimer::singleShot(0, &concert, [&] {
        auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        for (auto* option : dialog->findChildren<QCheckBox*>()) {
            if (option->text().startsWith("Save as project"))
                option->click();
        }
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText(path);
        // accept() first asks whether the existing concert may be replaced. The message about the
        // loop comes after that and needs "OK", so the answer is changed in between, and only this
        // message is counted below.
        answer.emplace("Replace");
        dialog->accept();
        answer.emplace("OK");
    });
    concert.saveDocumentAs();
    EXPECT_EQ(answer->messages(), QStringList("The recorded loop could not be saved."));
    // The concert itself was written in the form chosen in the dialog, even though its loop was
    // not.
    EXPECT_FALSE(concert.isProject()) << "it was saved so";

    ASSERT_TRUE(obstacle.remove());
    EXPECT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
    EXPECT_FALSE(concert.isDocumentEdited());
    EXPECT_EQ(looper.loops().size(), 1);
}

TEST_F(Autosaving, doesNotReopenAgainWhatCrashedWhileItWasReopened)
{
    leaveCopy();
    // This is how a program that ended in the middle of reopening leaves the setting. Opening the
    // same copy at once could end it again, at every start.
    UserSettings::standard().setValue(true, "RecoveringFromCrash");
    const AlertAnswer answer("Delete");
    documents.applicationDidFinishLaunching();
    EXPECT_EQ(answer.messages(), QStringList());
    EXPECT_EQ(autosavedConcerts().size(), 1) << "it is not lost";
    EXPECT_FALSE(UserSettings::standard().boolForKey("RecoveringFromCrash"));
    // The start before has cleared the setting, so this one asks as usual, and only now does
    // "Delete" apply to the copy.
    documents.applicationDidFinishLaunching();
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_TRUE(isGone());
}

}  // namespace
