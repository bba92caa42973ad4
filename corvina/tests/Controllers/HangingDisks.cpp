// Concerts on a disk that stops to answer, as a network folder does whose server hangs.
#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <QApplication>
#include <QDir>
#include <QFileInfo>
#include <QMessageBox>
#include <QMimeData>
#include <QTimer>
#include <QUrl>
#include <array>
#include <atomic>
#include <cstdio>
#include <fstream>
#include <semaphore>
#include <thread>

#include "corvina/Source/Controllers/Document/AutosavedConcerts.h"
#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/DiskWaiting.h"
#include "corvina/Source/Controllers/Document/RecentConcerts.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Exchange/ExchangeCommands.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/Templates/ConcertThumbnails.h"
#include "corvina/Source/Patchlist/Templates/WsFanshowConcertItem.h"
#include "corvina/Source/Workspace/Controls/Decoration/PictureFiles.h"
#include "corvina/Source/Workspace/Standard/Render/Texture/WsGLTextureChain.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/tests/SongStrip.h"
#include "platform/audio/AudioDevices.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/DiskWork.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/HangingServer.h"
#include "platform/testing/TemporaryFolder.h"
#include "platform/ui/FileDrag.h"

namespace {

using SaveOperation = WsDocument::SaveOperation;

// A disk in a file. Only the administrator can mount one.
class HangingDisk {
public:
    // The folder has to outlive the disk, as both the image file and the mount point lie in it.
    explicit HangingDisk(const TemporaryFolder& folder) : path((folder.path() / "disk").string())
    {
        const auto image = (folder.path() / "image").string();
        std::filesystem::create_directory(path);
        // The commands are joined by &&, so isThere becomes true only if the image was made,
        // formatted and mounted; otherwise SetUp skips the test.
        isThere =
            run("truncate -s 64M " + image + " && mkfs.ext4 -q " + image + " && mount -o loop " + image + " " + path);
        // Answers again and goes away when this process ends, even if it crashes: nothing else could end what waits.
        if (isThere)
            m_guard = popen(("read end; fsfreeze -u " + path + " 2>/dev/null; umount -l " + path).c_str(), "we");
    }
    // Closing the pipe gives the shell the end of input that its "read" waits for. pclose then
    // waits for that shell, so it has tried to unmount the disk before the temporary folder is
    // removed.
    ~HangingDisk()
    {
        setDiskHangs(false);
        if (m_guard)
            pclose(m_guard);
    }
    // Two copies would close the same pipe twice.
    HangingDisk(const HangingDisk&) = delete;
    HangingDisk& operator=(const HangingDisk&) = delete;

    // Freezing holds back what writes to the disk, while reading still works; that is how
    // timeOfSave() can look at the file meanwhile. If the command fails, ASSERT_TRUE leaves this
    // function before the flag is set, so the flag does not claim a hang that is not there.
    void hang() const
    {
        ASSERT_TRUE(run("fsfreeze -f " + path));
        setDiskHangs(true);
    }
    // The disk has to answer before the flag says so. Tests call this before they end, as the
    // fixture closes its documents while the disk is still mounted.
    void answer() const
    {
        ASSERT_TRUE(run("fsfreeze -u " + path));
        setDiskHangs(false);
    }

    const std::string path;
    bool isThere = false;

private:
    // The shell's status is 0 only if the whole command succeeded, so a missing tool or missing
    // rights count as false.
    static bool run(const std::string& command) { return std::system((command + " 2>/dev/null").c_str()) == 0; }

    // Stays null if the disk could not be mounted, and then the destructor has nothing to close.
    std::FILE* m_guard = nullptr;
};

// The members depend on their order: the disk is made in the folder, and the path is made from the
// disk. They go in reverse, so the documents are gone before the disk is unmounted, and the folder
// goes last.
struct HangingDisks : testing::Test {
    HangingDisks()
    {
        registerClasses();
        documents.setTemplatePath(keyboardTemplate());
    }
    // Saves the concert while the disk still answers, then changes a name and freezes the disk. So
    // each test begins with a file on the disk, an unsaved change "Lead" and a disk that hangs.
    // This is not in the constructor because GTEST_SKIP and ASSERT_TRUE have to return from a void
    // function to keep the test from running.
    void SetUp() override
    {
        if (!disk.isThere)
            GTEST_SKIP() << "only the administrator can mount a disk";
        concert = documents.openUntitledDocumentAndDisplay(false);
        ASSERT_TRUE(concert && concert->saveToURLForSaveOperation(path, SaveOperation::SaveAs));
        rename("Lead");
        disk.hang();
    }
    // Runs before any member is destroyed, so the disk and the controller are still there for the
    // documents that close.
    ~HangingDisks() override
    {
        for (auto* document : documents.documents())
            document->close();
    }
    void rename(const QString& name) const { concert->concert()->getPatchAtIndex(0)->setName(name); }
    // What is on the disk, without waiting for it.
    qint64 timeOfSave() const { return QFileInfo(path + "/concert.plist").lastModified().toMSecsSinceEpoch(); }

    const TemporaryFolder folder;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
    const HangingDisk disk {folder};
    const QString path = QString::fromStdString(disk.path + "/Live.concert");
    WsDocumentController documents;
    WsDocument* concert = nullptr;
};

// The name becomes "Solo" after both saves were asked for, and the file has to contain "Solo" in
// the end. So a save that waits must write the concert as it is when the disk answers, not as it
// was when the user saved.
TEST_F(HangingDisks, getTheConcertWhenTheyAnswer)
{
    const auto before = timeOfSave();
    concert->saveDocument();
    // A second save while the first one still waits must return as well.
    concert->saveDocument();
    EXPECT_TRUE(concert->isDirty());
    rename("Solo");
    EXPECT_EQ(timeOfSave(), before);
    disk.answer();
    EXPECT_TRUE(eventually([&] { return !concert->isDirty(); }));
    EXPECT_GT(timeOfSave(), before);
    // Closed first, so that the name is read from the disk and not from the document that is still
    // open.
    concert->close();
    auto* again = documents.openDocumentWithContentsOfURLDisplay(path, false);
    ASSERT_TRUE(again);
    EXPECT_EQ(again->concert()->getPatchAtIndex(0)->name(), "Solo");
}

// The user closes the concert although the disk does not have it. The change must then be found in
// exactly one autosaved copy, which knows the path of its concert.
TEST_F(HangingDisks, letAConcertCloseThatTheNextStartOffers)
{
    concert->saveDocument();
    const AlertAnswer answer("Close");
    ASSERT_TRUE(concert->canClose());
    concert->close();
    const auto copies = autosavedConcerts();
    ASSERT_EQ(copies.size(), 1);
    EXPECT_EQ(copies.first().concertPath, path);
    disk.answer();
}

// Nobody presses a button here: the question has to go away when the save is done, and canClose()
// then has to return true.
TEST_F(HangingDisks, letAConcertCloseByItselfOnceTheyHaveIt)
{
    concert->saveDocument();
    QString question;
    // Fires once the event loop of the question runs, so it can read the text while the box is
    // open and then let the disk answer. If there is no box, the text stays empty and the
    // comparison below fails.
    QTimer::singleShot(0, [&] {
        if (const auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget()))
            question = box->text();
        disk.answer();
    });
    // Without this timer, a question that stays open would keep canClose() from returning and the
    // test would never end. After 20,000 ms it reports a failure and closes the box.
    QTimer tooLate;
    tooLate.callOnTimeout([] {
        if (auto* box = QApplication::activeModalWidget()) {
            ADD_FAILURE() << "the question is still open";
            box->close();
        }
    });
    tooLate.start(20'000);
    EXPECT_TRUE(concert->canClose());
    EXPECT_EQ(question, "\"Live.concert\" is not saved yet.");
    EXPECT_FALSE(concert->isDirty());
}

// To cancel is no failure: the save returns false but leaves the error empty. The concert also has
// to keep its old path, and the user is asked only once.
TEST_F(HangingDisks, areNotChosenForACopyAgainstTheUsersWill)
{
    const AlertAnswer answer("Cancel");
    DocumentError error;
    EXPECT_FALSE(concert->saveToURLForSaveOperation(path + "2", SaveOperation::SaveAs, &error));
    EXPECT_FALSE(error);
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_EQ(concert->filePath(), path);
    disk.answer();
}

// Unlike the disk, the server still answers when SetUp ends, so each test chooses the moment at
// which it hangs. The server's files also lie in "real" in the temporary folder, where a test can
// look at them and change them even while the server hangs.
struct HangingServers : testing::Test {
    HangingServers()
    {
        registerClasses();
        documents.setTemplatePath(keyboardTemplate());
    }
    void SetUp() override
    {
        if (!server.isThere)
            GTEST_SKIP() << "nothing can be mounted here";
        concert = documents.openUntitledDocumentAndDisplay(false);
        ASSERT_TRUE(concert && concert->saveToURLForSaveOperation(path, SaveOperation::SaveAs));
    }
    ~HangingServers() override
    {
        for (auto* document : documents.documents())
            document->close();
    }
    // Stops the server when a part of a file whose name begins so has been copied to it.
    void hangWhileCopying(const std::string& name) const
    {
        // Call this on a thread of its own when the save itself blocks, and start that thread
        // before the save.
        waitUntilCopying(name);
        server.hang();
    }
    // Looks once in a millisecond and has no time limit: it returns only when a matching file has
    // more than 1 << 20 = 1,048,576 bytes. The file must therefore be much larger than that, or
    // its copy could be complete before anyone acts.
    void waitUntilCopying(const std::string& name) const
    {
        // Other files come and go there.
        const auto isCopying = [&] {
            namespace fs = std::filesystem;
            // With an error code, a folder that vanishes during the search does not throw. The
            // iterator becomes the end instead, and the next look starts anew.
            std::error_code error;
            for (fs::recursive_directory_iterator item(folder.path() / "real", error); item != fs::end(item);
                 item.increment(error)) {
                // If the file has vanished since it was listed, file_size() returns the largest
                // possible number, which would pass as a large file. So its error has to be
                // checked too, after the size was asked for.
                std::error_code gone;
                if (item->path().filename().native().starts_with(name) && item->file_size(gone) > 1 << 20 && !gone)
                    return true;
            }
            return false;
        };
        while (!isCopying())
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }

    // So that it takes a while to compare.
    void makeLarge() const
    {
        WsNodes patches;
        for (int i = 0; i < 300; ++i)
            patches.append(WsPatch::patchWithNameAndDocument("Patch", concert));
        // Inserted behind the first patch, so that index 0 remains the one that rename() changes.
        concert->concert()->insertChildrenAtIndex(patches, 1);
        ASSERT_TRUE(concert->saveToURLForSaveOperation(path, SaveOperation::Save));
        // Comes after the save, so that there is a change for the next save to write.
        rename("Lead");
        const auto real = folder.path() / "real/Live.concert";
        for (const auto& file : std::filesystem::recursive_directory_iterator(real))  // so that all are read
            std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now());
    }
    // Stops the server for a while as soon as the save looks at the concert's patches there.
    void saveWhileItStops() const
    {
        // Two threads share these: the window's thread sets hasReturned, and the other sets
        // wasWaiting if that did not happen in time.
        std::atomic<bool> hasReturned = false, wasWaiting = false;
        const auto nodes = folder.path() / "real/Live.concert/Nodes";
        const int watch = ::inotify_init1(IN_CLOEXEC);
        // The watch must exist before the save starts, or the first look at the folder would be
        // missed. It also comes before the thread, since leaving the function with a thread that
        // is not joined would end the program.
        ASSERT_GE(::inotify_add_watch(watch, nodes.c_str(), IN_OPEN), 0);
        // Sleeps in read() until something in the folder is opened, and hangs the server at that
        // moment. It lets the server answer in either case, so a save that does block the window
        // gets on after a while and the test fails instead of standing still.
        std::thread stop([&] {
            std::array<char, 4096> event {};
            EXPECT_GT(::read(watch, event.data(), event.size()), 0);
            server.hang();
            wasWaiting = !eventually([&] { return hasReturned.load(); });
            server.answer();
        });
        setDiskHangs(true);
        concert->saveDocument();
        hasReturned = true;
        // Opening the folder here raises the event itself. Otherwise the thread would wait in
        // read() for ever, and so would join().
        const std::filesystem::directory_iterator look(nodes);  // in case that the save did not
        EXPECT_TRUE(concert->isDirty());
        // Must come before the watch is closed, which the thread reads from, and before wasWaiting
        // is looked at, which it sets.
        stop.join();
        ::close(watch);
        EXPECT_FALSE(wasWaiting) << "the window stood still";
    }

    void rename(const QString& name) const { concert->concert()->getPatchAtIndex(0)->setName(name); }

    const TemporaryFolder folder;
    // Gives each test a data folder of its own, so that it finds neither the user's files nor
    // those of another test.
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
    const HangingServer server {folder};
    const QString path = QString::fromStdString(server.path + "/Live.concert");
    WsDocumentController documents;
    WsDocument* concert = nullptr;
};

// Many sticks take a while for the end of a save.
TEST_F(HangingServers, areNotTakenForSlowOnes)
{
    // Opens the waiting box over work that cannot end before the box was read. The timer runs in
    // the box's event loop, notes the text and releases the work; the wait then has to return
    // true. The semaphore is declared before the work, so it still exists when the work is
    // destroyed.
    const auto explanation = [&](const auto& wait) {
        std::binary_semaphore end(0);
        const DiskWork work([&] { end.acquire(); });
        QString text;
        QTimer::singleShot(0, [&] {
            if (const auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget()))
                text = box->informativeText();
            end.release();
        });
        EXPECT_TRUE(wait(work, path, nullptr));
        return text;
    };
    EXPECT_TRUE(explanation(waitForEndOf).startsWith("It is still writing."));
    EXPECT_TRUE(explanation(waitForAnswer).startsWith("The disk is still busy."));
    server.hang();
    EXPECT_TRUE(explanation(waitForEndOf).startsWith("It has stopped answering."));
    EXPECT_TRUE(explanation(waitForAnswer).startsWith("The disk does not answer."));
    server.answer();
}

// The server answers again only in the last line, so each call in between has to return while it
// hangs, with no result from the server or with what is already known.
TEST_F(HangingServers, doNotHoldUpWhatLooksForAFile)
{
    const auto strip = concert->concert()->getPatchAtIndex(0)->channels().first();
    EXPECT_FALSE(strip->saveChannelStripToFile(QString::fromStdString(server.path + "/Lead.cst")));
    server.hang();
    EXPECT_FALSE(server.answers());
    EXPECT_FALSE(server.answers());
    concert->followMove(path);  // as when its window comes to the front
    // A file elsewhere that is not open must not be mistaken for the concert whose disk cannot be
    // asked.
    EXPECT_FALSE(documents.documentAt(QString::fromStdString(folder.write("Local.concert"))));
    EXPECT_EQ(documents.documentAt(path), concert);
    strip->channelStripNextAction(nullptr);
    EXPECT_FALSE(WsGLTextureChain::textureChainForPath(path));
    concert->concert()->setImagePath(path);
    EXPECT_NE(concert->concert()->imagePath(), path);
    const AlertAnswer answer("OK");
    EXPECT_FALSE(PictureFiles::read(path));
    QMimeData dragged;
    dragged.setUrls({QUrl::fromLocalFile(path)});
    EXPECT_EQ(droppedPaths(dragged), QStringList());
    server.answer();
}

TEST_F(HangingServers, doNotHoldUpThePicturesOfConcertsElsewhere)
{
    constexpr auto preview = "/workspace.layout/layoutPreview.jp2";
    const auto other = folder.path() / "Other.concert";
    std::filesystem::create_directories(other / "workspace.layout");
    // Joined as strings on purpose: the preview begins with "/", and the operator / of a path
    // would drop the folder in front of it.
    std::filesystem::copy_file(keyboardTemplate().toStdString() + preview, other.string() + preview);
    ConcertThumbnails thumbnails;
    // The picture for a path that does not exist serves as the one to compare with. As soon as the
    // other concert yields a different one, its own preview has been read.
    const auto document = thumbnails.pictureOf("/nowhere");
    QStringList concerts;
    for (int i = 0; i < 10; ++i)
        concerts.append(path + QString::number(i));
    EXPECT_EQ(foldersThatHang(concerts), QStringList());
    // Comes after foldersThatHang() has found nothing wrong. The ten pictures are then asked of a
    // server that hangs, and the one from elsewhere must not have to wait behind them.
    server.hangUnnoticed();
    for (const auto& concert : concerts)
        thumbnails.pictureOf(concert);
    EXPECT_TRUE(eventually([&] { return thumbnails.pictureOf(QString::fromStdString(other)) != document; }));
    server.answer();
}

// The concert must stay open until its file can be read again; otherwise a cancelled revert would
// leave the user without it.
TEST_F(HangingServers, doNotCloseAConcertThatCannotBeRevertedNow)
{
    server.hang();
    const AlertAnswer answer("Cancel");
    documents.revertDocument(concert);
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_EQ(documents.documents().size(), 1);
    server.answer();
}

TEST_F(HangingServers, letTheirConcertsBeConsolidatedWhenTheyAnswer)
{
    concert->close();
    // Opened anew with its window, as the command is looked up among the children of the window's
    // controller.
    concert = documents.openDocumentWithContentsOfURLDisplay(path, true);
    ASSERT_TRUE(concert);
    server.hang();
    const AlertAnswer answer("Cancel");
    concert->mainWindowController()->findChild<ExchangeCommands*>()->consolidateProject();
    EXPECT_EQ(answer.messages().size(), 1);
    server.answer();
}

// The program looks beside the folder for its new name.
TEST_F(HangingServers, doNotHoldUpAConcertBesideThemWhoseFolderWasRenamed)
{
    const auto here = QString::fromStdString(folder.path());
    QDir(here).mkdir("Show");
    ASSERT_TRUE(concert->saveToURLForSaveOperation(here + "/Show/Live.concert", SaveOperation::SaveAs));
    ASSERT_TRUE(QDir(here).rename("Show", "Tour"));
    server.hang();
    std::atomic<bool> hasReturned = false, wasWaiting = false;
    // Ends the hang after a while even if followMove() blocks, so that the test can fail instead
    // of standing still.
    std::thread stop([&] {
        wasWaiting = !eventually([&] { return hasReturned.load(); });
        server.answer();
    });
    // The first call need not find the folder yet, so the path is checked again and again until it
    // has changed from "Show" to "Tour".
    const auto isFound = [&] {
        concert->followMove(concert->filePath());
        return concert->filePath() == here + "/Tour/Live.concert";
    };
    EXPECT_TRUE(eventually(isFound));
    hasReturned = true;
    stop.join();
    EXPECT_FALSE(wasWaiting) << "the window stood still";
}

// While the server hangs, folders and settings on it are passed over, but they must not be erased:
// both are back once it answers.
TEST_F(HangingServers, doNotHoldUpTheirUserWhoWorksElsewhereMeanwhile)
{
    const auto last = QFileInfo(path).path(), setting = last + "/Voice.cst";
    QFile::copy(path + "/concert.plist", setting);
    UserSettings::standard().setValue(last, "WsCurrentOpenPanelPath_concert");
    WsPreferences::setDefaultChannelStripPathForChannelType(setting, WsChannelType::Audio);
    server.hang();
    EXPECT_NE(concertPackage::panelFolder(), last);
    EXPECT_NE(WsPreferences::defaultChannelStripPathForChannelType(WsChannelType::Audio), setting);
    WsBrowserCell cell;
    cell.setSmallIconForFile(setting);
    server.answer();
    EXPECT_TRUE(eventually([&] { return concertPackage::panelFolder() == last; })) << "it is remembered";
    EXPECT_TRUE(eventually(
        [&] { return WsPreferences::defaultChannelStripPathForChannelType(WsChannelType::Audio) == setting; }));
}

TEST_F(HangingServers, keepTheirConcertsAmongTheRecentOnes)
{
    addRecentConcert(path);
    // A copy on the local disk whose concert lies on the server. All that concerns the copy has to
    // work although the concert itself cannot be reached.
    FoundConcert kept {QString::fromStdString((folder.path() / "Kept.concert").string()), path, {}, {}};
    std::filesystem::copy(path.toStdString(), kept.copy.toStdString(), std::filesystem::copy_options::recursive);
    kept.folder = std::make_shared<const HeldFolder>(kept.copy.toStdString());
    concert->close();
    server.hang();
    EXPECT_TRUE(recentConcerts().contains(path));
    EXPECT_EQ(WsFanshowConcertItem(path, false).imageTitle(), "Live");
    EXPECT_FALSE(wasSavedSince(kept));
    DocumentError error;
    {
        // Limited to this block, so that the one message counted is the one from opening the
        // concert.
        const AlertAnswer answer("Cancel");
        EXPECT_FALSE(documents.openDocumentWithContentsOfURLDisplay(path, false, &error));
        EXPECT_EQ(answer.messages().size(), 1);
    }
    WsDocument copy;
    EXPECT_TRUE(copy.readFromAutosavedConcert(kept, false, &error));
    documents.setCurrentDocument(nullptr);
    server.answer();
}

// The user may be playing when the server answers, so there is a message, and no question.
TEST_F(HangingServers, keepWhatSomebodyElseHasSavedBeforeTheyAnswer)
{
    rename("Lead");
    server.hang();
    concert->saveDocument();
    const auto mates = folder.path() / "real/Live.concert/Nodes/base.plist";
    // The stream is a temporary and closes at the end of this line, so the other person's file is
    // complete before the server answers.
    std::ofstream(mates) << "changed";
    // Has to be there before the server answers, as the message may come at any time after that.
    const AlertAnswer answer("OK");
    server.answer();
    EXPECT_TRUE(eventually([&] { return !answer.messages().isEmpty(); }));
    EXPECT_EQ(answer.messages(), QStringList("The document \"Live.concert\" could not be saved."));
    EXPECT_TRUE(concert->isDirty());
    // "changed" has 7 letters. Any other size would mean that the waiting save has written over
    // the file.
    EXPECT_EQ(std::filesystem::file_size(mates), 7U);
}

TEST_F(HangingServers, canStopWhileTheConcertIsCompared)
{
    makeLarge();
    saveWhileItStops();
    EXPECT_TRUE(eventually([&] { return !concert->isDirty(); }));
}

// To compare them takes as long at the next save.
TEST_F(HangingServers, askAtTheNextSaveWhatASlowOneCouldNot)
{
    makeLarge();
    std::ofstream(folder.path() / "real/Live.concert/Nodes/base.plist") << "changed";
    // A save that had to go on in the background can only report the change, which is confirmed
    // with "OK". The next one can ask, and here the user cancels; after that the third is back to
    // reporting. Each round has its own answer, so earlier messages do not count.
    for (const char* button : {"OK", "Cancel", "OK"}) {
        const AlertAnswer answer(button);
        saveWhileItStops();
        EXPECT_TRUE(eventually([&] { return !answer.messages().isEmpty(); })) << button;
    }
    const AlertAnswer answer("Replace");
    // This time the server does not stop, so the save is done when the call returns.
    concert->saveDocument();
    EXPECT_FALSE(concert->isDirty());
}

// The server stops while a large file of the concert is copied to it.
TEST_F(HangingServers, canStopInTheMiddleOfASave)
{
    const auto local = QString::fromStdString((folder.path() / "Local.concert").string());
    ASSERT_TRUE(concert->saveToURLForSaveOperation(local, SaveOperation::SaveAs));
    const auto film = folder.write("Local.concert/film.mov", std::string(1 << 20, 'x'));
    // Joins 400 copies of 1 MiB to a film of 400 MiB, so there is much left to copy when the
    // server stops after the first. It goes through a second file, since the first is read all the
    // while.
    const auto command =
        "for i in $(seq 400); do cat '" + film + "'; done > '" + film + "2' && mv '" + film + "2' '" + film + "'";
    ASSERT_EQ(std::system(command.c_str()), 0);
    std::thread stop([&] { hangWhileCopying("film.mov"); });
    const AlertAnswer answer("Cancel");
    DocumentError error;
    EXPECT_FALSE(concert->saveToURLForSaveOperation(path + "2", SaveOperation::SaveAs, &error));
    EXPECT_FALSE(error);
    EXPECT_EQ(answer.messages().size(), 1);
    EXPECT_EQ(concert->filePath(), local);
    stop.join();
    // The concert still belongs to the local disk, so it can be saved there while the server
    // hangs.
    EXPECT_TRUE(concert->saveToURLForSaveOperation(local, SaveOperation::Save, &error)) << qPrintable(error.suggestion);
    server.answer();
}

// The engine runs, as only it knows which plug-ins there are.
struct HangingServersOfProjects : HangingServers {
    // ASSERT_EQ cannot be used in a constructor, so a failed start is only noted here.
    HangingServersOfProjects() { EXPECT_EQ(PnApplicationInit(PnStartup()), 0); }
    // The documents have to close before the engine exits. The destructor of the base class closes
    // them too, but runs only after this one.
    ~HangingServersOfProjects() override
    {
        for (auto* document : documents.documents())
            document->close();
        PnApplicationExit();
        // The settings outlive the fixture, and the next test must not begin with what addSong()
        // has chosen.
        for (const char* key : {"project_isProject", "project_copyLoopPlaybackFiles"})
            UserSettings::standard().remove(key);
    }

    void addSong(const std::string& path, const std::string& sound)
    {
        strip = addSongStrip(concert->pelionDocument(), path, sound);
        concert->setProject(true);
        concert->setShouldCopyLoopPlaybackFiles(true);
    }
    // Takes a while to copy into the project.
    void addLongSong()
    {
        addSong(song, "trim 0 900");
        rename("Lead");
    }

    // As a member it exists before the constructor's body starts the engine, and goes only after
    // the destructor has stopped it.
    AudioDevices devices {nullptr};
    const std::string song = (folder.path() / "song.wav").string();
    int32_t strip = -1;
};

// The song comes from the server, but the project on the local disk has its own copy. Closing must
// therefore ask nothing, even though the original is out of reach.
TEST_F(HangingServersOfProjects, doNotKeepAConcertOpenThatHasCopiesOfTheirSongs)
{
    addSong(server.path + "/song.wav", "trim 0 1");
    const auto local = QString::fromStdString((folder.path() / "Show/Local.concert").string());
    ASSERT_TRUE(QDir().mkpath(QFileInfo(local).path()));
    ASSERT_TRUE(concert->saveToURLForSaveOperation(local, SaveOperation::SaveAs));
    server.hang();
    const AlertAnswer answer("Cancel");
    EXPECT_TRUE(concert->canClose());
    EXPECT_EQ(answer.messages(), QStringList());
    server.answer();
}

TEST_F(HangingServersOfProjects, keepWhatSomebodyElseSavesWhileFilesAreCollected)
{
    addLongSong();
    const auto mates = folder.path() / "real/Live.concert/Nodes/base.plist";
    // Changes the concert only after the save has begun to copy the song. A check made only at the
    // start of the save would miss this and overwrite the file.
    std::thread save([&] {
        waitUntilCopying("song.wav");
        std::ofstream(mates) << "changed";
    });
    const AlertAnswer answer("Cancel");
    concert->saveDocument();
    save.join();
    EXPECT_EQ(answer.messages(), QStringList("\"Live.concert\" has changed since you opened or saved it."));
    EXPECT_EQ(std::filesystem::file_size(mates), 7U);
}

// A file that is merely added is no conflict: the save goes through without a question and must
// leave the new file in place.
TEST_F(HangingServersOfProjects, keepWhatSomebodyElsePutsIntoTheConcertMeanwhile)
{
    addLongSong();
    std::thread mate([&] {
        waitUntilCopying("song.wav");
        folder.write("real/Live.concert/lyrics.txt", "la la");
    });
    const AlertAnswer answer("Cancel");
    concert->saveDocument();
    mate.join();
    EXPECT_EQ(answer.messages(), QStringList());
    EXPECT_FALSE(concert->isDirty());
    EXPECT_TRUE(std::filesystem::exists(path.toStdString() + "/lyrics.txt"));
}

TEST_F(HangingServersOfProjects, keepWhatSomebodyElseSavesUnderTheSameNewName)
{
    addLongSong();
    const auto real = folder.path() / "real", mates = real / "Show.concert";
    std::thread save([&] {
        waitUntilCopying("song.wav");
        // Puts a concert under the new name when the save is already on its way, so the name was
        // still free when it began.
        std::filesystem::copy(real / "Live.concert", mates, std::filesystem::copy_options::recursive);
    });
    DocumentError error;
    const auto path = QString::fromStdString(server.path + "/Show.concert");
    EXPECT_FALSE(concert->saveToURLForSaveOperation(path, SaveOperation::SaveAs, &error));
    save.join();
    EXPECT_TRUE(error.suggestion.contains("another name")) << qPrintable(error.suggestion);
    // The other concert is a copy of what was saved before the patch was renamed to "Lead". A
    // folder "1 Lead" in it could only come from this save.
    EXPECT_FALSE(std::filesystem::exists(mates / "Nodes/1 Lead"));
}

TEST_F(HangingServersOfProjects, canStopWhileFilesAreCollected)
{
    addLongSong();
    std::thread stop([&] { hangWhileCopying("song.wav"); });
    {
        const AlertAnswer answer("Cancel");
        concert->saveDocument();
        EXPECT_EQ(answer.messages().size(), 1);
    }
    // The server has to be stopped before it is told to answer again; without the join, the two
    // could happen in the wrong order.
    stop.join();
    EXPECT_TRUE(concert->isDirty());
    // The strip must still play the original song, and not the copy that was left incomplete.
    EXPECT_EQ(PnPlugInUsedFiles(concert->pelionDocument(), strip, 0), std::vector {song});
    server.answer();
    DocumentError error;
    EXPECT_TRUE(concert->saveToURLForSaveOperation(path, SaveOperation::Save, &error)) << qPrintable(error.suggestion);
    const auto copies = std::filesystem::path(server.path) / "Audio Files";
    EXPECT_EQ(std::system(("cmp '" + song + "' '" + (copies / "song.wav").string() + "'").c_str()), 0);
    // The interrupted copy may still lie beside the complete one right after the save, so the
    // count is repeated until a single file is left.
    const auto numFiles = [&] { return std::distance(std::filesystem::directory_iterator(copies), {}); };
    EXPECT_TRUE(eventually([&] { return numFiles() == 1; })) << "the copy that was left goes away";
}

}  // namespace
