// Concerts as files: saved, opened again, damaged, and left whole when something fails.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QMessageBox>
#include <QScopeGuard>
#include <QTest>
#include <QThreadPool>
#include <QTimer>
#include <atomic>
#include <cstdio>
#include <future>
#include <set>
#include <thread>
#include <utility>

#include "corvina/Source/Controllers/ConnectionWatch.h"
#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/MissingThings.h"
#include "corvina/Source/Controllers/Document/SaveTarget.h"
#include "corvina/Source/Controllers/Document/UserFiles.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsFolderEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Foundation/WsPluginIdentity.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/Mixer/Models/WsKeyboardLayer.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Models/Archives/WsKeyedArchiver.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Patchlist/Models/WsLayoutProxy.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "corvina/Source/registerClasses.h"
#include "corvina/tests/Controllers/ChooseTemplate.h"
#include "kxaudioengine/tests/TestDevice.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/Strips/PnEvent.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "pelionpro/ui/PnAlertCollector.h"
#include "platform/audio/AudioDevices.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/Log.h"
#include "platform/jack/JackClient.h"
#include "platform/midi/MidiPorts.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Command.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/FileSizeLimit.h"
#include "platform/testing/ItemExchange.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

namespace fs = std::filesystem;

using SaveOperation = WsDocument::SaveOperation;

// Makes the folders on the way and replaces a file that exists. The assertion leaves only this
// function, so a test goes on after a failure here, though it is marked as failed.
void write(const QString& path, const QByteArray& contents)
{
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write(contents);
}

// A missing file gives a text of its own, so that it is not mistaken for an empty one. Two missing
// files compare as equal, however.
QByteArray contentsOf(const QString& path)
{
    QFile file(path);
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray("no file");
}

// Gives each test a folder, a data folder inside it and a controller without documents. Most tests
// save to `path`, change something on the disk behind the program's back, and then look at what
// the next save or opening does.
struct Concerts : testing::Test {
    // The classes have to be registered before a concert is opened, since even an untitled one is
    // read from the template. Its patches "Electric Piano" and "Warm Pad" are what the tests
    // expect at index 0 and 1.
    Concerts()
    {
        registerClasses();
        documents.setTemplatePath(keyboardTemplate());
    }
    // Closes what a test has left open, while the folder and the data folder still exist. The
    // settings are shared by all tests in the process, so those that begin with "project_" are
    // removed.
    ~Concerts() override
    {
        for (auto* document : documents.documents())
            document->close();
        for (const auto& key : UserSettings::standard().keysWithPrefix("project_"))
            UserSettings::standard().remove(key);
    }

    // Opens an untitled concert from the template without windows. Several can be made in one
    // test, and each has no file path until it is saved with SaveAs.
    WsDocument& newConcert()
    {
        DocumentError error;
        auto* document = documents.openUntitledDocumentAndDisplay(false, &error);
        EXPECT_TRUE(document) << qUtf8Printable(error.message);
        return *document;
    }
    // A new concert that lies in `path`.
    WsDocument& savedConcert()
    {
        // SaveAs makes `path` the place of this concert, unlike SaveTo, which writes a copy and
        // leaves the concert where it was.
        auto& document = newConcert();
        EXPECT_TRUE(document.saveToURLForSaveOperation(path, SaveOperation::SaveAs));
        return document;
    }
    // Returns null when the concert cannot be opened. If it is open already, the same document
    // comes back and nothing is read again, so tests that want to read from the disk close it
    // first.
    WsDocument* open(DocumentError* error = nullptr)
    {
        return documents.openDocumentWithContentsOfURLDisplay(path, false, error);
    }
    // Closes it, and returns the copy that the next start finds after a crash.
    FoundConcert crash(WsDocument& concert) const
    {
        // The autosaved copy is duplicated before the concert closes, and both `found.copy` and
        // `found.folder` are set to the duplicate, so that the result does not depend on what
        // closing does with the original. "kept" is cleared first because a test can call this
        // several times.
        concert.performAutosave();
        EXPECT_TRUE(eventually([] { return !autosavedConcerts().isEmpty(); }));
        auto found = autosavedConcerts().value(0);
        const auto kept = folder.path() / "kept";
        fs::remove_all(kept);
        fs::copy(found.copy.toStdString(), kept, fs::copy_options::recursive);
        found.copy = QString::fromStdString(kept);
        found.folder = std::make_shared<const HeldFolder>(kept);
        concert.close();
        return found;
    }

    // The order of these members matters. The folder comes first and goes last, the variable is
    // set before the controller is made, and the controller ends while both still exist.
    const TemporaryFolder folder;
    // Lets the program keep its data in the test's folder instead of the user's home. What is
    // moved to the trash is therefore found in "Trash/files" there.
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
    const QString path = QString::fromStdString((folder.path() / "Live.concert").string());
    WsDocumentController documents;
};

TEST_F(Concerts, comeBackAsTheyWereSaved)
{
    auto& concert = newConcert();
    EXPECT_EQ(concert.displayName(), "Untitled Concert");
    EXPECT_FALSE(concert.canBeSaved());
    const auto organ = concert.concert()->getPatchAtIndex(1);
    organ->setName("Organ / Church");
    // "..", like the slash in "Organ / Church", is a name that cannot be used for a folder as it
    // stands. Both have to come back unchanged.
    concert.concert()->addPatchAtIndex(WsPatch::patchWithNameAndDocument("..", &concert), 0);
    concert.setCurrentNode(organ);
    organ->channels().first()->setLongVolume(0x31000000);
    concert.setDocValueForKey("Corvina Window Frame", "frame");
    EXPECT_TRUE(concert.isDirty());
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::SaveAs));
    // A save takes the state back to clean, and the display name now follows the file.
    EXPECT_FALSE(concert.canBeSaved());
    EXPECT_EQ(concert.displayName(), "Live.concert");
    // Opening the path of an open concert must not make a second document that would compete for
    // the same files.
    EXPECT_EQ(open(), &concert) << "it is open already";
    const auto numControls = concert.workspaceManager()->objectsTypesAndPositions().size();
    EXPECT_GT(numControls, 0);
    concert.close();

    const auto* again = open();
    ASSERT_TRUE(again);
    EXPECT_EQ(documents.currentDocument(), again);
    EXPECT_TRUE(again->isActive());
    EXPECT_FALSE(again->canBeSaved());
    EXPECT_EQ(again->concert()->name(), "Live");
    // The template has two patches and ".." was put before them, so there are three. The organ was
    // at index 1 when it was renamed and is at index 2 now, where the current node has to be found
    // again.
    ASSERT_EQ(again->concert()->numberOfChildren(), 3);
    EXPECT_EQ(again->concert()->childAtIndex(0)->name(), "..");
    ASSERT_EQ(again->currentNode(), again->concert()->childAtIndex(2));
    EXPECT_EQ(again->currentNode()->name(), "Organ / Church");
    EXPECT_EQ(again->currentNode()->channels().first()->longVolume(), 0x31000000);
    EXPECT_EQ(again->docValueForKey("frame"), "Corvina Window Frame");
    EXPECT_EQ(again->workspaceManager()->objectsTypesAndPositions().size(), numControls);
    EXPECT_EQ(again->keyboardIdentities().size(), 1);
}

TEST_F(Concerts, areReadByOtherTools)
{
    // With compression the files would be called ".plistZ", so the search for "*.plist" would find
    // nothing.
    UserSettings::standard().setValue(false, "compressConcert");
    savedConcert();
    // Parses each property list with Python's own library and prints those that have a version at
    // the top. The names are sorted, so that the result does not depend on the order in which find
    // delivers them.
    const auto versions = outputOf("cd '" + path.toStdString() + R"(' && find . -name '*.plist' -print0 |
        xargs -0 python3 -c '
import plistlib, sys
for name in sorted(sys.argv[1:]):
    archive = plistlib.load(open(name, "rb"))
    if "Version" in archive["$top"]: print(name, archive["$top"]["Version"])
')");
    EXPECT_EQ(versions, "./base.plist 26037\n./concert.plist 26037\n");
}

TEST_F(Concerts, areCompressedWhenTheUserWants)
{
    auto& concert = newConcert();
    // The setting is removed again before the concert is opened below. Opening must therefore
    // recognise the compressed files by themselves and not by the setting.
    UserSettings::standard().setValue(true, "compressConcert");
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::SaveAs));
    UserSettings::standard().remove("compressConcert");
    EXPECT_TRUE(QFile::exists(path + "/pelionDataZ") && QFile::exists(path + "/base.plistZ"));
    // Both forms side by side would leave open which of them is the present one.
    EXPECT_FALSE(QFile::exists(path + "/pelionData") || QFile::exists(path + "/base.plist"));
    concert.close();
    EXPECT_TRUE(open());
}

TEST_F(Concerts, canBeSavedWhenALevelWasSetWhilePlaying)
{
    auto& concert = savedConcert();
    const auto piano = concert.concert()->getPatchAtIndex(0)->channels().first();
    // Delivers what is still waiting from the start. Otherwise canBeSaved() could become true
    // further down without the event that is sent there.
    PnApplicationIdle(concert.pelionDocument());
    EXPECT_FALSE(concert.canBeSaved());
    const auto level = piano->longVolume();
    // Takes the way of a level that changes while playing and not that of a user's edit. The model
    // learns of it in the next call of PnApplicationIdle().
    PnSendCorvinaEvent(
        concert.pelionDocument(), piano->instID(), {.status = 0x50, .data1 = kPnVolume, .value = 0x20000000});
    PnApplicationIdle(concert.pelionDocument());
    EXPECT_TRUE(concert.canBeSaved());
    EXPECT_FALSE(concert.isDirty()) << "playing is not worth a question";

    // As when the next class begins with what the one before has found.
    QAction revert;
    // The menu item has to be enabled although the concert is not dirty, because going back to the
    // saved level is what it is for.
    ASSERT_TRUE(concert.validate("revertDocumentToSaved", revert));
    const AlertAnswer answer("Revert");
    concert.revertDocumentToSaved();
    EXPECT_EQ(answer.messages().size(), 1);
    // Reverting replaces the document, which takes a while, so `concert` is not used after this.
    // The new one is fetched from the controller, with the level noted before the event.
    ASSERT_TRUE(eventually([&] { return documents.currentDocument() != nullptr; }));
    const auto& patch = documents.currentDocument()->concert()->getPatchAtIndex(0);
    EXPECT_EQ(patch->channels().first()->longVolume(), level);
}

TEST_F(Concerts, keepWhatTheUserHasPutIntoThem)
{
    auto& concert = savedConcert();
    // One file in a folder that only the user has made, one beside the concert's own files, and
    // one inside a folder that each save writes anew.
    const QStringList files {"Corvina Callbacks/open.scpt", "template.plist", "workspace.layout/Notes.txt"};
    for (const auto& file : files)
        write(path + "/" + file, file.toUtf8());
    // A link that leads nowhere must not make the save fail.
    ASSERT_TRUE(QFile::link("/nowhere", path + "/gone"));
    // "/Live.concert" has 13 characters, so this leaves the folder that contains it. Other tests
    // cut the path in the same way.
    const auto copy = path.chopped(13) + "/Copy.concert";
    // First the concert is saved over itself and then to a new place, where the files have to be
    // taken along from the old one.
    for (const auto& place : {path, copy}) {
        ASSERT_TRUE(concert.saveToURLForSaveOperation(place, SaveOperation::SaveAs));
        for (const auto& file : files)
            EXPECT_EQ(contentsOf(place + "/" + file), file.toUtf8());
    }
}

// The paths of the files with these contents, relative to the concert.
std::set<std::string> placesOf(const char* contents, const fs::path& concert)
{
    std::set<std::string> places;
    for (const auto& item : fs::recursive_directory_iterator(concert)) {
        std::string first;
        // Compares the first line alone, which is enough because the files that the test writes
        // have one line each. The archives of the concert are read as well, but do not match.
        if (item.is_regular_file() && std::getline(std::ifstream(item.path()), first) && first == contents)
            places.insert(item.path().lexically_relative(concert));
    }
    return places;
}

TEST_F(Concerts, keepTheUsersFilesInTheFoldersOfTheirPatches)
{
    using Places = std::set<std::string>;
    AudioDevices devices(nullptr);  // only the engine knows which files the instruments use
    ASSERT_EQ(PnApplicationInit(PnStartup()), 0);
    // The concerts must be closed before the engine ends, so this cannot wait for the destructor
    // of the fixture. As the guard was made after `devices`, it also runs before they go.
    const auto ends = qScopeGuard([&] {
        for (auto* document : documents.documents())
            document->close();
        PnApplicationExit();
    });
    auto& concert = savedConcert();
    auto& tree = *concert.concert();
    const auto piano = tree.getPatchAtIndex(0);
    const auto pad = tree.getPatchAtIndex(1);
    const auto nodes = path + "/Nodes/";
    write(nodes + "notes.txt", "general");
    write(nodes + "1 Electric Piano/lyrics.txt", "words");
    write(nodes + "1 Electric Piano/Videos/Intro/film.mov", "film");
    write(nodes + "2 Warm Pad/lyrics.txt", "la la");
    // This folder has a "base.plist" like that of a node but belongs to no patch, so it has to
    // stay where it is, whatever happens to the patches.
    write(nodes + "My presets/base.plist", "foreign");
    // The lambda below refers to this variable, so it looks in the copy once `saved` is changed
    // further down.
    fs::path saved = path.toStdString();
    const auto save = [&] { ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save)); };
    // Takes the expected places of the files that can move with their patches. "general" and
    // "foreign" belong to no patch and are expected in the same place after each step.
    const auto expectPlaces = [&](const char* where, const Places& words, const Places& film, const Places& pads) {
        EXPECT_EQ(placesOf("general", saved), Places {"Nodes/notes.txt"}) << where;
        EXPECT_EQ(placesOf("words", saved), words) << where;
        EXPECT_EQ(placesOf("film", saved), film) << where;
        EXPECT_EQ(placesOf("la la", saved), pads) << where;
        EXPECT_EQ(placesOf("foreign", saved), Places {"Nodes/My presets/base.plist"}) << where;
    };
    save();
    expectPlaces("saved", {"Nodes/1 Electric Piano/lyrics.txt"}, {"Nodes/1 Electric Piano/Videos/Intro/film.mov"},
        {"Nodes/2 Warm Pad/lyrics.txt"});

    // The pad gets the piano's former folder.
    piano->setName("Grand");
    pad->setName("Electric Piano");
    // Moves the pad to the front and numbers the patches anew, so that "1 Electric Piano" is now
    // the folder of another patch. Files that were matched by the name of the folder would end up
    // with the wrong patch.
    tree.moveChildToFolderAtIndex(pad, tree, 0);
    tree.resetCurrentPatchNumbers();
    save();
    expectPlaces("renamed and moved", {"Nodes/2 Grand/lyrics.txt"}, {"Nodes/2 Grand/Videos/Intro/film.mov"},
        {"Nodes/1 Electric Piano/lyrics.txt"});

    // The patch is gone, but the user's files in its folder are not the program's to delete. The
    // folder stays with them, without the "base.plist" that would make it a node.
    tree.removeChild(piano);
    save();
    expectPlaces("deleted", {"Nodes/2 Grand/lyrics.txt"}, {"Nodes/2 Grand/Videos/Intro/film.mov"},
        {"Nodes/Electric Piano/lyrics.txt"});
    EXPECT_FALSE(QFile::exists(nodes + "2 Grand/base.plist"));

    // Puts the same patch back, this time into a set. Its files have to follow it from the
    // leftover folder to "S2 Song/Grand", and into a copy at the same time.
    const auto song = make<WsSet>(&concert);
    song->setName("Song");
    tree.addSet(song);
    song->addPatch(piano);
    saved = folder.path() / "Copy.concert";
    ASSERT_TRUE(concert.saveToURLForSaveOperation(QString::fromStdString(saved), SaveOperation::SaveAs));
    concert.close();
    ASSERT_TRUE(documents.openDocumentWithContentsOfURLDisplay(QString::fromStdString(saved), false));
    expectPlaces("undeleted and copied", {"Nodes/S2 Song/Grand/lyrics.txt"},
        {"Nodes/S2 Song/Grand/Videos/Intro/film.mov"}, {"Nodes/1 Electric Piano/lyrics.txt"});
}

// In a shared folder, somebody else can put a link in the place of an open concert.
TEST_F(Concerts, areNotSavedWithThePrivateFilesToWhichALinkInTheirPlaceLeads)
{
    auto& concert = savedConcert();
    const fs::path place = path.toStdString();
    const fs::path diary = folder.write("private/diary.txt", "secret");
    // The original folder is moved aside, and a link to the private folder takes its name. The
    // link has to belong to somebody else, which only an administrator can arrange, so the test is
    // skipped for other users.
    fs::rename(place, folder.path() / "former");
    fs::create_directory_symlink(diary.parent_path(), place);
    if (!giveToStranger(place))
        GTEST_SKIP() << "only the administrator can make links for others";
    {
        // Saving through the menu asks first, and Cancel leaves the link as it was.
        const AlertAnswer answer("Cancel");
        concert.saveDocument();
        EXPECT_EQ(answer.messages().size(), 1);
        EXPECT_TRUE(fs::is_symlink(place));
    }
    // The copy has to come first, because it is made while the link is still in place. Saving to
    // `place` then replaces the link with a real folder.
    for (const auto& saved : {folder.path() / "Copy.concert", place}) {
        const auto operation = saved == place ? SaveOperation::Save : SaveOperation::SaveTo;
        DocumentError error;
        EXPECT_TRUE(concert.saveToURLForSaveOperation(QString::fromStdString(saved), operation, &error))
            << error.suggestion.toStdString();
        EXPECT_TRUE(fs::exists(saved / "pelionData"));
        EXPECT_FALSE(fs::exists(saved / "diary.txt"));
    }
    // One item, the diary, is still all there is in the private folder. Nothing was written
    // through the link.
    EXPECT_EQ(std::distance(fs::directory_iterator(diary.parent_path()), fs::directory_iterator()), 1);
}

// Somebody else can also put the link there as soon as a save has ended.
TEST_F(Concerts, areNotTakenForAPrivateOneToWhichALinkLeadsRightAfterASave)
{
    auto& concert = savedConcert();
    const fs::path place = path.toStdString(), own = folder.path() / "Private.concert", link = folder.path() / "link";
    ASSERT_TRUE(concert.saveToURLForSaveOperation(QString::fromStdString(own), SaveOperation::SaveTo));
    fs::create_directory_symlink(own, link);
    if (!giveToStranger(link))
        GTEST_SKIP() << "only the administrator can make links for others";
    // Holds on to the folder as it was before the save, so that the thread can tell when another
    // one has taken its name.
    const HeldFolder former(place);
    std::atomic<bool> isSaved = false;
    // Waits without pause until the save has put its new folder in place, and then swaps that with
    // the link. RENAME_EXCHANGE does so in one step, so there is no moment without a
    // "Live.concert". `isSaved` ends the waiting if the folder has stayed the same.
    auto exchange = std::async(std::launch::async, [&] {
        while (!isSaved && former.isSameAs(HeldFolder(place))) {}
        return ::renameat2(AT_FDCWD, place.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
    });
    concert.concert()->getPatchAtIndex(0)->setName("New");
    EXPECT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
    isSaved = true;
    ASSERT_EQ(exchange.get(), 0);

    // The concert must still know the folder that it wrote and not whatever was found under the
    // name afterwards. It replaces the link, and the private concert does not get the new patch
    // name.
    concert.concert()->getPatchAtIndex(0)->setName("Newer");
    EXPECT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
    EXPECT_FALSE(fs::is_symlink(place));
    EXPECT_FALSE(fs::exists(own / "Nodes/1 Newer"));
}

// Whoever can write to the folder can move the user's own link there, which is followed.
TEST_F(Concerts, doNotReplaceAnotherToWhichAnOwnLinkInTheirPlaceLeads)
{
    auto& concert = savedConcert();
    const fs::path place = path.toStdString(), own = folder.path() / "Private.concert";
    ASSERT_TRUE(concert.saveToURLForSaveOperation(QString::fromStdString(own), SaveOperation::SaveTo));
    // Makes the private concert differ from the open one, for equal contents would give no reason
    // to ask.
    std::ofstream(own / "mixer.plist") << "mine";
    fs::rename(place, folder.path() / "former");
    fs::create_directory_symlink(own, place);
    const AlertAnswer answer("Cancel");  // nothing offers to replace it
    concert.saveDocument();
    // The user's own link is followed, so the message speaks of another concert. It comes once,
    // and Cancel is enough to end it.
    EXPECT_EQ(answer.messages(), QStringList("Another concert is now in the place of \"Live.concert\"."));
}

// It has the same version, but can hold files of the user that a save would not take along.
TEST_F(Concerts, doNotReplaceABackupThatTakesTheirPlaceMeanwhile)
{
    savedConcert();
    const fs::path place = path.toStdString(), backup = folder.path() / "Backup.concert";
    auto opened = ConcertPlace::of(path);
    std::error_code error;
    // The version describes the contents that were read. `opened` therefore knows both the place
    // and what was there.
    opened.version = ConcertVersion(*concertPackage::read(path, error));
    SaveTarget target(opened, path, path);
    fs::copy(place, backup, fs::copy_options::recursive);
    // Nothing has changed at the path itself. The backup is equal in its contents but is another
    // folder, and isStill() goes by the folder, so it must not be replaced in the place of the
    // original.
    EXPECT_EQ(target.conflict(), SaveTarget::Conflict::None);
    EXPECT_TRUE(target.isStill(HeldFolder(place)));
    EXPECT_FALSE(target.isStill(HeldFolder(backup)));
}

// Whoever can write to the concert can give these names to a closed file that he could not delete himself, and the user
// can put a channel strip into the folder of a node.
TEST_F(Concerts, doNotDeleteOtherFilesWithNamesOfTheirs)
{
    const fs::path place = path.toStdString();
    // What has to be left beside the concert after the save. The preview is a file that the
    // program writes itself, so the foreign one cannot keep its name inside and is moved out. The
    // channel strip has a name that no node uses and stays in the concert.
    const std::set<std::string> names {"layoutPreview.jp2"};
    for (const bool isCompressed : {false, true}) {
        UserSettings::standard().setValue(isCompressed, "compressConcert");
        // A concert that was just saved knows its files from writing them, one that was opened
        // knows them from reading. Both have to notice the foreign ones, with and without
        // compression, which makes four rounds.
        for (const bool isOpenedLater : {false, true}) {
            auto* concert = &savedConcert();
            // Lets others write to the folders, as in a shared place.
            for (const auto& item :
                {place, place / "Nodes", place / "Nodes/1 Electric Piano", place / "workspace.layout"})
                fs::permissions(item, fs::perms(0777));
            write(path + "/Nodes/900 Diary.cst", "dear diary");
            write(path + "/workspace.layout/layoutPreview.jp2", "dear diary");
            if (isOpenedLater) {
                concert->close();
                ASSERT_TRUE(concert = open());
            }
            EXPECT_TRUE(concert->saveToURLForSaveOperation(path, SaveOperation::Save));
            QThreadPool::globalInstance()->waitForDone();  // deletes the old one
            std::set<std::string> kept;
            // Looks only at files directly in the folder of the test. The concert and the data
            // folders are directories and do not count.
            for (const auto& item : fs::directory_iterator(folder.path())) {
                if (item.is_regular_file())
                    kept.insert(item.path().filename());
            }
            EXPECT_EQ(kept, names) << isCompressed << isOpenedLater;
            EXPECT_TRUE(fs::exists(place / "Nodes/900 Diary.cst"));
            concert->close();
            // The next round saves to the same path and expects the same names, so nothing of this
            // one may remain.
            fs::remove_all(place);
            for (const auto& name : names)
                fs::remove(folder.path() / name);
        }
    }
    UserSettings::standard().remove("compressConcert");
}

TEST_F(Concerts, keepAChannelStripThatTheUserHasPutIntoAPatch)
{
    auto& concert = savedConcert();
    const fs::path patch = (path + "/Nodes/1 Electric Piano").toStdString();
    const auto strips = [&] {
        std::set<std::string> names;
        for (const auto& item : fs::directory_iterator(patch))
            if (item.path().extension() == ".cst")
                names.insert(item.path().filename());
        return names;
    };
    // Noted before the foreign strip is added, so that these are the names that the program has
    // chosen itself.
    const auto own = strips();
    ASSERT_FALSE(own.empty());
    fs::copy_file(patch / *own.begin(), patch / "001 Mine.cst");
    const auto channel = concert.concert()->getPatchAtIndex(0)->channels().front();
    // The second round shows that "000 One.cst", which the first has written, goes when the
    // channel is called "Two", while "001 Mine.cst" stays although its name has the same form.
    for (const auto* name : {"One", "Two"}) {
        channel->setName(name);
        EXPECT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
        auto expected = own;
        // The set is sorted, so the first name is that of the channel that was renamed.
        expected.erase(expected.begin());
        expected.insert({std::string("000 ") + name + ".cst", "001 Mine.cst"});
        EXPECT_EQ(strips(), expected);
    }
}

// The copy that is kept in case of a crash has the version that was opened.
TEST_F(Concerts, knowOtherFilesWithNamesOfTheirsAlsoAfterACrash)
{
    savedConcert();
    write(path + "/Nodes/900 Diary.cst", "dear diary");
    std::error_code error;
    // The version goes through its stored form and back, as it does when it is kept for the time
    // after a crash. It must still tell its own files from others.
    const ConcertVersion version(ConcertVersion(*concertPackage::read(path, error)).stored());
    const HeldFolder folder(path.toStdString());
    // "mixer.plist" was written by the save, while the diary was added later and only has a name
    // like those of the concert.
    EXPECT_TRUE(version.hasWritten(folder, {.path = "mixer.plist"}));
    EXPECT_FALSE(version.hasWritten(folder, {.path = "Nodes/900 Diary.cst"}));
}

// However it got there: not even the user's own folders are taken for a concert.
TEST_F(Concerts, areNeitherSavedIntoAnotherFolderNorWithItsFiles)
{
    auto& concert = savedConcert();
    const fs::path place = path.toStdString(), copy = folder.path() / "Copy.concert";
    const fs::path diary = folder.write("private/diary.txt", "secret");
    fs::rename(place, folder.path() / "former");
    // Saving in place has to fail with a reason, and a copy elsewhere has to succeed without the
    // foreign files. The folder itself keeps its file and gets none of the concert's.
    const auto expectUntouched = [&](const fs::path& file) {
        DocumentError error;
        EXPECT_FALSE(concert.saveToURLForSaveOperation(path, SaveOperation::Save, &error));
        EXPECT_TRUE(error.suggestion.contains("another folder")) << error.suggestion.toStdString();
        EXPECT_TRUE(concert.saveToURLForSaveOperation(QString::fromStdString(copy), SaveOperation::SaveTo));
        EXPECT_TRUE(fs::exists(copy / "pelionData"));
        EXPECT_FALSE(fs::exists(copy / "diary.txt"));
        EXPECT_TRUE(fs::exists(file));
        EXPECT_FALSE(fs::exists(file.parent_path() / "pelionData"));
    };
    // First a link leads to the private folder, and then that folder itself has the name of the
    // concert. In neither case does it matter that the user owns it.
    fs::create_directory_symlink(diary.parent_path(), place);
    expectUntouched(diary);
    fs::remove(place);
    fs::rename(diary.parent_path(), place);
    expectUntouched(place / "diary.txt");

    fs::remove_all(place);
    // With its former folder back in place, the concert is recognised and can be saved as before.
    fs::rename(folder.path() / "former", place);
    EXPECT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
}

TEST_F(Concerts, areSavedWithTheFilesInThemAlsoWhenTheirFolderIsANewOne)
{
    auto& concert = savedConcert();
    const fs::path place = path.toStdString(), backup = folder.path() / "backup";
    write(path + "/lyrics.txt", "la la");
    // The renamed patch makes the concert dirty. A question would be answered with Cancel and
    // leave it so; expected are no question, a clean concert and the user's file.
    const auto expectSaved = [&](const char* when) {
        const AlertAnswer answer("Cancel");
        concert.concert()->getPatchAtIndex(0)->setName(when);
        concert.saveDocument();
        EXPECT_TRUE(answer.messages().isEmpty()) << when;
        EXPECT_FALSE(concert.isDirty()) << when;
        EXPECT_EQ(contentsOf(path + "/lyrics.txt"), "la la") << when;
    };
    // The copy has the same contents but is a new folder, so the concert cannot be recognised by
    // the identity of its folder alone.
    fs::copy(place, backup, fs::copy_options::recursive);
    fs::remove_all(place);
    fs::rename(backup, place);
    expectSaved("copied back, or saved by somebody else");

    // In a group's folder, the user has a link to a concert at home.
    fs::create_directory(folder.path() / "home");
    fs::rename(place, folder.path() / "home/Live.concert");
    fs::create_directory_symlink("home/Live.concert", place);
    fs::permissions(folder.path(), fs::perms(0777));
    // Here the user's own link is followed. It has to remain a link after the save, with the new
    // contents where it leads.
    expectSaved("behind a link");
    EXPECT_TRUE(fs::is_symlink(place));
}

TEST_F(Concerts, keepTheUsersFilesWhenTheyAreOpenedThroughALinkOfSomebodyElse)
{
    const auto year = folder.path() / "2027", now = folder.path() / "Now";
    fs::create_directory(year);
    fs::permissions(folder.path(), fs::perms(0711));  // so that the mate gets there
    fs::permissions(year, fs::perms(0777));
    // The link leads to the year's folder, in which the concert lies. So it is a link on the way
    // that belongs to somebody else, not one in the place of the concert.
    fs::create_directory_symlink(year, now);
    if (!giveToStranger(now))
        GTEST_SKIP() << "only the administrator can make links for others";
    auto& concert = newConcert();
    const auto place = QString::fromStdString(now / "Live.concert");
    ASSERT_TRUE(concert.saveToURLForSaveOperation(place, SaveOperation::SaveAs));
    write(place + "/setlist.txt", "1. Intro");
    const auto copy = QString::fromStdString(folder.path() / "Copy.concert");
    // Saves over the concert and then to a copy, and expects the setlist in both. The assertions
    // leave only this lambda.
    const auto expectKept = [&] {
        ASSERT_TRUE(concert.saveToURLForSaveOperation(place, SaveOperation::Save));
        ASSERT_TRUE(concert.saveToURLForSaveOperation(copy, SaveOperation::SaveTo));
        for (const auto& saved : {place, copy})
            EXPECT_EQ(contentsOf(saved + "/setlist.txt"), "1. Intro");
    };
    expectKept();
    // The concert's folder is replaced by an equal copy, as after restoring a backup. The files
    // have to be kept in this case too.
    fs::copy(year / "Live.concert", year / "backup", fs::copy_options::recursive);
    fs::remove_all(year / "Live.concert");
    fs::rename(year / "backup", year / "Live.concert");
    expectKept();
}

TEST_F(Concerts, canHoldFilesOfTheUserOfAnySizeAndName)
{
    savedConcert().close();
    const fs::path package = path.toStdString();
    // 4 TiB, all of it a hole that takes no room on the disk. A step that read or copied the
    // contents byte by byte would not come to an end.
    constexpr auto size = uintmax_t(1) << 42;
    const char* const folders[] = {"", "workspace.layout", "Nodes", "Nodes/1 Electric Piano", "Nodes/Sketches"};
    fs::create_directory(package / "Nodes/Sketches");
    for (const auto* place : folders) {
        // The name contains the bytes FC and DF, which are not valid UTF-8. A program that
        // converts it to text and back would look for a file that does not exist.
        std::ofstream(package / place / "gr\xfc\xdf.mov").close();  // not UTF-8
        fs::resize_file(package / place / "gr\xfc\xdf.mov", size);
    }
    DocumentError error;
    auto* concert = open(&error);
    ASSERT_TRUE(concert) << error.suggestion.toStdString();
    // SaveAs first to its own place and then to a new one, so the large files have to survive both
    // ways of saving.
    for (const auto& saved : {package, folder.path() / "Copy.concert"}) {
        ASSERT_TRUE(concert->saveToURLForSaveOperation(QString::fromStdString(saved), SaveOperation::SaveAs, &error))
            << error.suggestion.toStdString();
        for (const auto* place : folders)
            EXPECT_EQ(fs::file_size(saved / place / "gr\xfc\xdf.mov"), size) << place;
    }
}

TEST_F(Concerts, keepTheUsersConsentToTheirScriptsWhenTheyMove)
{
    const auto script = path + "/Corvina Callbacks/close.scpt";
    savedConcert().close();
    write(script, "function action() error('has run') end");
    // The answer "Run" is given only while the concert opens. It ends with the lambda, so a later
    // question would not be answered with consent by accident.
    auto* concert = [&] {
        const AlertAnswer answer("Run");
        return open();
    }();
    // The script does nothing but raise an error, so the alert about the error is the proof that
    // it has run.
    const auto hasRun = [&] {
        const AlertAnswer answer("Stop");
        runEventScript("close.scpt", *concert);
        return answer.messages() == QStringList("KorvanScript error");
    };
    ASSERT_TRUE(hasRun());
    // From here on the concert has another path after each step, and the consent has to follow it.
    ASSERT_TRUE(concert->saveToURLForSaveOperation(path.chopped(13) + "/Tour.concert", SaveOperation::SaveAs));
    EXPECT_TRUE(hasRun()) << "saved elsewhere";
    ASSERT_TRUE(concert->renameProjectMode("Gig", kPnRenameConcert));
    EXPECT_TRUE(hasRun()) << "renamed";
    ASSERT_TRUE(concert->consolidateProjectWithOVTModeHalvernModeDrumwellModeDeleteUnusedFolders(
        kPnLeaveFiles, kPnLeaveFiles, kPnLeaveFiles, kPnLeaveFiles, false));
    EXPECT_TRUE(hasRun()) << "consolidated";

    // Uses filePath() because the concert has moved since `path` was set. Other contents make it
    // another script, to which nobody has agreed.
    write(concert->filePath() + "/Corvina Callbacks/close.scpt", "function action() error('foreign') end");
    EXPECT_FALSE(hasRun());
}

// Who sends it back must not send what its links lead to.
TEST_F(Concerts, ofStrangersTakeNoPrivateFilesAlong)
{
    savedConcert().close();
    const auto home = folder.path() / "home";
    folder.write("home/id_rsa", "secret");
    const fs::path concert = path.toStdString();
    // One link where the user could have put it, and below one in the place of a folder that the
    // concert reads itself.
    fs::create_directory_symlink(home, concert / "notes");
    fs::create_directory(concert / "Corvina Callbacks");
    // Opening a pipe for reading waits until somebody writes to it, so a save that treated it as a
    // file would hang here.
    ASSERT_EQ(mkfifo((concert / "Corvina Callbacks/open.scpt").c_str(), 0600), 0);
    fs::remove_all(concert / "workspace.layout");
    fs::create_directory_symlink(home, concert / "workspace.layout");
    std::ofstream(concert / "film.mov").close();
    fs::resize_file(concert / "film.mov", uintmax_t(1) << 40);

    const AlertAnswer answer("OK");
    auto* document = open();
    ASSERT_TRUE(document);
    const auto copy = folder.path() / "Copy.concert";
    ASSERT_TRUE(document->saveToURLForSaveOperation(path, SaveOperation::Save));
    ASSERT_TRUE(document->saveToURLForSaveOperation(QString::fromStdString(copy), SaveOperation::SaveAs));
    // The user's link stays a link, while the concert's own folder becomes a real one. The large
    // file is still complete in size, which is 1 TiB.
    for (const auto& saved : {concert, copy}) {
        EXPECT_TRUE(fs::is_symlink(saved / "notes"));
        EXPECT_FALSE(fs::is_symlink(saved / "workspace.layout"));
        EXPECT_EQ(fs::file_size(saved / "film.mov"), uintmax_t(1) << 40);
        // This iterator does not go through links to folders, so the key behind "notes" is not
        // found, but a copy of it would be.
        for (const auto& item : fs::recursive_directory_iterator(saved))
            EXPECT_NE(item.path().filename(), "id_rsa");
    }
}

// An archive can have a link beside the concert, and in the concert what would start where that leads.
TEST_F(Concerts, ofStrangersInstallNothingWhenTheyAreSavedOverALink)
{
    auto& concert = savedConcert();
    // In the autostart folder of a desktop, such a file would be started at the next login.
    write(path + "/player.desktop", "[Desktop Entry]");
    const auto autostart = folder.path() / "home/autostart", copy = folder.path() / "Copy.concert";
    fs::create_directories(autostart);
    fs::create_directory_symlink("home/autostart", copy);
    // In the first round the link leads to an empty folder. That is removed at the end, so in the
    // second the link leads nowhere, and the save must not create the folder there.
    for (const auto* what : {"an empty folder", "none"}) {
        DocumentError error;
        EXPECT_FALSE(concert.saveToURLForSaveOperation(QString::fromStdString(copy), SaveOperation::SaveTo, &error));
        EXPECT_TRUE(error.suggestion.contains("Choose another name.")) << error.suggestion.toStdString();
        EXPECT_FALSE(fs::exists(autostart / "player.desktop")) << what;
        fs::remove(autostart);
    }
}

// The concert can hold a plug-in, and its archive a folder "Versions" that is a link to where plug-ins are loaded from.
TEST_F(Concerts, ofStrangersInstallNoPlugInsWhenTheyAreSavedInAFolderOfTheirs)
{
    auto& concert = savedConcert();
    write(path + "/manifest.ttl", "");
    const auto plugIns = folder.path() / "home/.lv2";
    // Names the folder from which LV2 plug-ins are loaded. It lies in the test's folder, so the
    // real ones of the user are not involved.
    const EnvironmentVariable standardFolders {"LV2_PATH", plugIns};
    fs::create_directories(plugIns);
    fs::create_directory_symlink("home/.lv2", folder.path() / "Versions");
    // The concert gets a new name inside the folder, so nothing would be overwritten. It is
    // refused only because of where the link leads.
    const auto copy = QString::fromStdString(folder.path() / "Versions/Friday.concert");
    DocumentError error;
    EXPECT_FALSE(concert.saveToURLForSaveOperation(copy, SaveOperation::SaveAs, &error));
    EXPECT_TRUE(error.suggestion.contains("Plug-ins")) << error.suggestion.toStdString();
    // Nothing may be left behind, not even a temporary folder of the failed save.
    EXPECT_TRUE(fs::is_empty(plugIns));
}

// Other programs also load plug-ins and starters from folders in theirs.
TEST_F(Concerts, areNotSavedWhereALinkLeadsToFoldersOfOtherPrograms)
{
    auto& concert = savedConcert();
    const auto home = folder.path() / "home", data = home / ".local/share";
    // The second variable hides that of the fixture, so that the data folder lies below the home
    // folder as it usually does.
    const EnvironmentVariable itsHome {"HOME", home}, itsData {"XDG_DATA_HOME", data};
    // Makes the folder, directs the link to it and tries to save a copy through the link. The old
    // link is removed first, because a link cannot be made over an existing one.
    const auto isSavedBehindLinkTo = [&](const fs::path& place) {
        fs::create_directories(place);
        fs::remove(home / "Versions");
        fs::create_directory_symlink(place, home / "Versions");
        const auto copy = QString::fromStdString(home / "Versions/Friday.concert");
        return concert.saveToURLForSaveOperation(copy, SaveOperation::SaveTo);
    };
    // The second is a folder inside one for plug-ins, which counts too.
    for (const auto& place : {home / ".vst3", home / ".clap/Synths", data / "applications"}) {
        EXPECT_FALSE(isSavedBehindLinkTo(place));
        EXPECT_TRUE(fs::is_empty(place)) << place;
    }
    // A hidden folder is no reason by itself: this one holds no plug-ins of a known kind, so the
    // concert can be saved there.
    EXPECT_TRUE(isSavedBehindLinkTo(home / ".cloud/Songs"));
}

// Nor does one move a file of the user away to make room for the concert.
TEST_F(Concerts, ofStrangersMoveNoFileAwayWhenTheyAreSavedOverALink)
{
    auto& concert = savedConcert();
    // The link leads to a file and not to a folder. A save usually moves aside what is in its way,
    // and here that would take the user's profile from its place.
    const fs::path profile = folder.write("home/.profile", "mine"), copy = folder.path() / "Copy.concert";
    fs::create_symlink("home/.profile", copy);
    DocumentError error;
    EXPECT_FALSE(concert.saveToURLForSaveOperation(QString::fromStdString(copy), SaveOperation::SaveTo, &error));
    EXPECT_TRUE(error.suggestion.contains("Choose another name.")) << error.suggestion.toStdString();
    EXPECT_EQ(contentsOf(QString::fromStdString(profile)), "mine");
}

TEST_F(Concerts, areNotSavedIntoTheEmptyPlaceOfAnotherDisk)
{
    // On Linux this is a file system in memory and thus another disk than that of the temporary
    // folder. The process number keeps tests apart that run at the same time.
    const fs::path disk = "/dev/shm/corvina-test-" + std::to_string(getpid());
    const auto place = folder.path() / "disk";
    fs::create_directory(disk);
    fs::create_directory(folder.path() / "empty");
    fs::create_directory_symlink(disk, place);
    const auto onDisk = QString::fromStdString(place / "Live.concert");
    auto& concert = newConcert();
    EXPECT_TRUE(concert.saveToURLForSaveOperation(onDisk, SaveOperation::SaveAs));
    // The concert has gone, but its disk is still there, so the save may make it anew.
    QDir(onDisk).removeRecursively();
    EXPECT_TRUE(concert.saveToURLForSaveOperation(onDisk, SaveOperation::Save)) << "the user has deleted it";

    fs::remove_all(disk);
    fs::remove(place);
    // Now the same path leads to an empty folder on the first disk, as a mount point looks when
    // its disk has been unplugged. Saving there would hide the concert from the user once the disk
    // is back.
    fs::create_directory_symlink("empty", place);
    DocumentError error;
    EXPECT_FALSE(concert.saveToURLForSaveOperation(onDisk, SaveOperation::Save, &error));
    EXPECT_TRUE(error.suggestion.contains("disk")) << error.suggestion.toStdString();
    EXPECT_TRUE(fs::is_empty(place));
}

TEST_F(Concerts, doNotReplaceOneThatIsOpen)
{
    auto& first = savedConcert();
    auto& second = newConcert();
    // Neither moving there nor writing a copy there may take the files from under the open
    // concert.
    for (const auto operation : {SaveOperation::SaveAs, SaveOperation::SaveTo}) {
        DocumentError error;
        EXPECT_FALSE(second.saveToURLForSaveOperation(path, operation, &error));
        EXPECT_TRUE(error.suggestion.contains("open")) << error.suggestion.toStdString();
    }
    // After the failed SaveAs, the second concert is still untitled.
    EXPECT_TRUE(second.filePath().isEmpty());
    first.close();
    EXPECT_TRUE(second.saveToURLForSaveOperation(path, SaveOperation::SaveAs));
}

TEST_F(Concerts, askBeforeTheyAreSavedWhereTheyAreNoLonger)
{
    auto& concert = savedConcert();
    // Returns how many questions were asked, all of which get the given answer.
    const auto save = [&](const char* button) {
        const AlertAnswer answer(button);
        concert.saveDocument();
        return answer.messages().size();
    };
    EXPECT_EQ(save("Cancel"), 0);
    fs::remove_all(path.toStdString());  // perhaps moved, together with the user's own files in it
    // Cancel must not make the concert anew. Save does so, and after that there is nothing left to
    // ask.
    EXPECT_EQ(save("Cancel"), 1);
    EXPECT_FALSE(QFileInfo::exists(path));
    EXPECT_EQ(save("Save"), 1);
    EXPECT_TRUE(QFileInfo::exists(path));
    EXPECT_EQ(save("Cancel"), 0);

    // Whoever shares the folder can give its name to a private file.
    fs::remove_all(path.toStdString());
    folder.write("Live.concert", "diary");
    // The file is in the way and the user wants to save. The concert gets the name, and the file
    // is kept under the next free one, "Live 2.concert".
    EXPECT_EQ(save("Save"), 1);
    EXPECT_TRUE(QFileInfo(path).isDir());
    const auto kept = QString::fromStdString(folder.path() / "Live 2.concert");
    EXPECT_TRUE(eventually([&] { return QFileInfo(kept).isFile() && contentsOf(kept) == "diary"; }));
}

TEST_F(Concerts, canBeSavedElsewhereWhenOthersHaveClosedThemOrAFolderInThem)
{
    auto& concert = savedConcert();
    // Lets the other user write the copy beside the concert. The fixture's folder would otherwise
    // be closed to him.
    fs::permissions(folder.path(), fs::perms(0777));
    for (const char* part : {"", "/Nodes"}) {
        const fs::path closed = (concert.filePath() + part).toStdString();
        // In the first round the concert itself cannot be entered, in the second only the folder
        // with its nodes. The copy has to succeed from what is in memory.
        fs::permissions(closed, fs::perms::none);
        const AlertAnswer answer("OK");
        {
            // In a block of its own, so that the test has its own rights back when it restores the
            // permissions below.
            const AnotherUser user;
            DocumentError error;
            EXPECT_TRUE(concert.saveToURLForSaveOperation(path + "-copy.concert", SaveOperation::SaveTo, &error))
                << qUtf8Printable(error.suggestion);
        }
        // Waits until the message box has gone as well, or it would still be open when the next
        // round begins.
        EXPECT_TRUE(eventually([&] { return answer.messages().size() == 1 && !QApplication::activeModalWidget(); }))
            << "it names what may be missing";
        fs::permissions(closed, fs::perms(0755));
    }
}

// A save of millions of files would fill the memory.
TEST_F(Concerts, canBeSavedElsewhereWhenOthersHaveFilledThem)
{
    auto& concert = savedConcert();
    // The limit is a global variable. It is lowered so that 101 files exceed it, and put back at
    // the end, as other tests depend on it.
    const QScopeGuard restore([most = std::exchange(mostItemsInConcert, 100)] { mostItemsInConcert = most; });
    for (size_t i = 0; i <= mostItemsInConcert; ++i)
        write(path + '/' + QString::number(i), "junk");
    const AlertAnswer answer("OK");
    // In its own place the concert cannot be saved, since the files there could not be taken
    // along, and it stays dirty. A save to another place works, with a warning.
    concert.setDirty(true);
    concert.saveDocument();
    EXPECT_TRUE(concert.isDirty());
    EXPECT_TRUE(concert.saveToURLForSaveOperation(path + "-copy.concert", SaveOperation::SaveAs));
    EXPECT_TRUE(eventually([&] { return answer.messages().size() == 2 && !QApplication::activeModalWidget(); }))
        << "the first tells why, the second that some are missing";
}

// Somebody else can rename the user's closed folders in a shared one, and put open ones there.
TEST_F(Concerts, stayClosedWhenTheirFolderHasGoneOrIsAnotherOne)
{
    // The permissions of everybody but the owner. After a save, none of these bits may be set on a
    // concert that was closed before.
    constexpr auto ofOthers = fs::perms::group_all | fs::perms::others_all;
    fs::permissions(folder.path(), fs::perms(0777));
    const auto own = folder.path() / "own", mates = folder.path() / "mates", place = own / "Live.concert";
    fs::create_directory(own);
    const auto path = QString::fromStdString(place);
    auto& made = newConcert();
    ASSERT_TRUE(made.saveToURLForSaveOperation(path, SaveOperation::SaveAs));
    made.close();
    fs::copy(own, mates, fs::copy_options::recursive);
    // Gives the mate's copy other contents, so that it counts as another version and the save has
    // to ask.
    write(QString::fromStdString(mates / "Live.concert/Nodes/base.plist"), contentsOf(path + "/Nodes/uidata.plist"));
    // Opens a folder and all in it to everybody. Below, only the folder that is being tested is
    // closed again, so each round knows what kept the others out.
    const auto open = [](const fs::path& all) {
        fs::permissions(all, fs::perms(0777));
        for (const auto& item : fs::recursive_directory_iterator(all))
            fs::permissions(item, fs::perms(item.is_directory() ? 0777 : 0666));
    };
    open(mates);
    // Eight rounds: the concert or the folder around it is closed, with or without a crash, and
    // its place is empty or taken by the mate's open copy.
    for (const auto& closed : {place, own}) {
        for (const bool isCrashed : {false, true}) {
            for (const bool isReplaced : {false, true}) {
                const auto when = closed.string() + (isCrashed ? ", crashed" : "") + (isReplaced ? ", replaced" : "");
                open(own);
                fs::permissions(closed, fs::perms(0700));
                auto* concert = documents.openDocumentWithContentsOfURLDisplay(path, false);
                ASSERT_TRUE(concert);
                concert->setDirty(true);
                FoundConcert kept;
                // This closes the concert, so in these rounds a document read from the kept copy
                // takes over below.
                if (isCrashed)
                    kept = crash(*concert);
                fs::rename(closed, folder.path() / "former");
                // Does nothing when `own` still exists, which is so when only the concert was
                // moved away. Otherwise it makes an open folder in the place of the closed one.
                fs::create_directory(own);
                fs::permissions(own, fs::perms(0777));
                if (isReplaced)
                    fs::copy(mates / "Live.concert", place, fs::copy_options::recursive);
                WsDocument reopened;
                if (isCrashed) {
                    concert = &reopened;
                    ASSERT_TRUE(reopened.readFromAutosavedConcert(kept, false));
                }
                const AlertAnswer answer(isReplaced ? "Replace" : "Save");
                concert->saveDocument();
                // The concert is found in its renamed folder, which is as closed as before.
                const bool isFollowed = closed == own && !isCrashed && !isReplaced;
                // The save asks once, unless it has found the concert in its renamed folder, in
                // which case nothing appears at the old place.
                EXPECT_EQ(answer.messages().size(), isFollowed ? 0 : 1) << when;
                EXPECT_EQ(fs::exists(place), !isFollowed) << when;
                // The new concert lies in an open folder but must be as closed as the former one,
                // because that is what the user had chosen.
                for (const auto& item : {place, place / "pelionData"})
                    EXPECT_TRUE(isFollowed || (fs::status(item).permissions() & ofOthers) == fs::perms::none) << when;
                concert->close();
                QThreadPool::globalInstance()->waitForDone();
                // Puts the former folder back for the next round, after the thread pool has
                // finished with the files of this one.
                fs::remove_all(closed);
                fs::rename(folder.path() / "former", closed);
            }
        }
    }
}

TEST_F(Concerts, stayClosedWhenTheirFolderIsExchangedWhileTheyAreFirstSavedThere)
{
    fs::permissions(folder.path(), fs::perms(0777));
    for (const bool isConcertClosed : {false, true}) {
        const auto shared = folder.path() / (isConcertClosed ? "concert" : "folder");
        const auto own = shared / "own", mates = shared / "mates", place = own / "Live.concert";
        for (const auto& open : {shared, own, mates}) {
            fs::create_directory(open);
            fs::permissions(open, fs::perms(0777));
        }
        auto& concert = newConcert();
        // The concert brings its closed state along from an earlier place, or it gets it from the
        // closed folder in which it is saved for the first time.
        if (isConcertClosed) {
            const auto original = folder.path() / "Live.concert";
            ASSERT_TRUE(concert.saveToURLForSaveOperation(QString::fromStdString(original), SaveOperation::SaveAs));
            fs::permissions(original, fs::perms(0700));
        } else {
            fs::permissions(own, fs::perms(0700));
        }
        {
            // The mate waits until a folder inside `own` contains "new/Live.concert", which shows
            // that the save is writing. Then he puts his open folder in the place of the closed
            // one.
            const std::jthread mate([&](const std::stop_token& end) {
                const auto isBeingWritten = [&] {
                    std::error_code gone;
                    const fs::directory_iterator all(own, gone);
                    // Errors are taken as "not there", because the folders come and go while they
                    // are listed.
                    return std::ranges::any_of(
                        all, [&](const auto& item) { return fs::exists(item.path() / "new/Live.concert", gone); });
                };
                // When the save ends first, the waiting stops and the folders are exchanged
                // nevertheless. The destructor of the thread waits for this, so both renames are
                // done before the next save.
                while (!end.stop_requested() && !isBeingWritten()) {}
                fs::rename(own, shared / "former");
                fs::rename(mates, own);
            });
            ASSERT_TRUE(concert.saveToURLForSaveOperation(QString::fromStdString(place), SaveOperation::SaveAs));
        }
        const AlertAnswer answer("Save");
        concert.setDirty(true);
        concert.saveDocument();
        const bool isFollowed = !fs::exists(place);  // the mate was too late
        // Exactly the owner's rights, although the folder in which the concert now lies is open to
        // everybody.
        EXPECT_TRUE(isFollowed || fs::status(place).permissions() == fs::perms(0700)) << shared;
        concert.close();
    }
}

TEST_F(Concerts, stayClosedWhenTheirFolderIsExchangedWhileTheyAreOpened)
{
    const auto own = folder.path() / "own", mates = folder.path() / "mates", place = own / "Live.concert";
    // The mate's concert is an empty folder, so reading fails when it is met. This makes it
    // visible which of the two was opened.
    fs::create_directories(mates / "Live.concert");
    fs::create_directory(own);
    auto& made = newConcert();
    ASSERT_TRUE(made.saveToURLForSaveOperation(QString::fromStdString(place), SaveOperation::SaveAs));
    made.close();
    fs::permissions(place, fs::perms(0700));
    for (const auto& open : {folder.path(), own, mates})
        fs::permissions(open, fs::perms(0777));
    // Counts only the rounds in which the concert could be read, and repeats the others, so ten
    // real results are compared.
    for (int opened = 0; opened < 10;) {
        WsDocument concert;
        {
            // The folders change places while the concert is being read. The block ends this
            // before the copy is saved.
            const ItemExchange mate(own, mates);
            if (!concert.readFromURL(QString::fromStdString(place)))
                continue;
        }
        const auto copy = own / (std::to_string(++opened) + ".concert");
        ASSERT_TRUE(concert.saveToURLForSaveOperation(QString::fromStdString(copy), SaveOperation::SaveAs));
        // The permissions have to come from the folder that was read, not from what is found under
        // its path a moment later.
        EXPECT_EQ(fs::status(copy).permissions(), fs::perms(0700));
    }
}

// Its members get there by their group, and are "others" for a concert that one of them has copied there.
TEST_F(Concerts, stayOpenToABandWhoseFolderIsClosedToAllOthers)
{
    constexpr gid_t band = 4322;
    const fs::path shared = folder.path() / "band", place = shared / "Live.concert", mates = folder.path() / "mates";
    fs::create_directory(shared);
    // Only an administrator can give a folder to any group. The group needs no entry in the
    // system, since the number is enough.
    if (::chown(shared.c_str(), 0, band) != 0)
        GTEST_SKIP() << "needs the administrator";
    fs::permissions(shared, fs::perms(0770));
    const auto path = QString::fromStdString(place);
    auto& made = newConcert();
    ASSERT_TRUE(made.saveToURLForSaveOperation(QString::fromStdString(mates), SaveOperation::SaveAs));
    made.close();
    fs::copy(mates, place, fs::copy_options::recursive);
    // Makes the two concerts differ, so that the exchange further down is noticed and the user is
    // asked.
    write(QString::fromStdString(mates / "Nodes/base.plist"), contentsOf(path + "/Nodes/uidata.plist"));
    for (const auto& concert : {place, mates})
        fs::permissions(concert, fs::perms(0755));
    auto* concert = documents.openDocumentWithContentsOfURLDisplay(path, false);
    ASSERT_TRUE(concert);
    concert->setDirty(true);
    fs::rename(place, folder.path() / "former");
    fs::rename(mates, place);
    const AlertAnswer answer("Replace");
    concert->saveDocument();
    EXPECT_EQ(answer.messages().size(), 1);
    // The folder keeps others out already. If the concert were closed to "others" as well, the
    // members of the band could no longer open it, as they are others for its files.
    EXPECT_EQ(fs::status(place).permissions(), fs::perms(0755));
    EXPECT_EQ(fs::status(place / "pelionData").permissions(), fs::perms(0644));
}

// File managers share a folder with such a list.
TEST_F(Concerts, stayOpenToThoseInAnAccessControlListAfterACrash)
{
    constexpr gid_t band = 4322;
    savedConcert().close();
    const fs::path place = path.toStdString();
    // Nobody but the owner and the members of one group gets in, and that group is named only in
    // the list. The usual permission bits do not show this.
    auto access = Permissions::of(place).value_or(Permissions());
    access.ofOthers = 0;
    access.groups[band] = Permissions::All;
    for (const auto& item : {folder.path(), place}) {
        // The folder is opened with O_PATH, which is enough to name it and needs no right to read
        // it. Whether the disk has really kept the list is asked afterwards.
        ASSERT_TRUE(access.giveTo(Descriptor(::open(item.c_str(), O_PATH))));
        if (!Permissions::of(item)->hasList())
            GTEST_SKIP() << "The disk has no such lists.";
    }
    auto* concert = documents.openDocumentWithContentsOfURLDisplay(path, false);
    ASSERT_TRUE(concert);
    concert->setDirty(true);
    const auto kept = crash(*concert);
    WsDocument reopened;
    ASSERT_TRUE(reopened.readFromAutosavedConcert(kept, false));
    // Saved from the kept copy and not from the original document, so the list has to be found
    // again on the disk or in the copy.
    reopened.saveDocument();
    EXPECT_FALSE(reopened.isDirty());
    EXPECT_EQ(Permissions::of(place)->groups, access.groups);
}

// Two people have it open in a shared folder.
TEST_F(Concerts, askBeforeTheyReplaceWhatSomebodyElseHasSaved)
{
    auto& concert = savedConcert();
    const fs::path place = path.toStdString(), mates = folder.path() / "mates";
    const auto patch = concert.concert()->getPatchAtIndex(0);
    // The first patch decides the name of this folder, so it tells whose version lies on the disk.
    const auto isMates = [&] { return QFile::exists(path + "/Nodes/1 Mate"); };
    // The mate's version is made from the same concert with another patch name. The copy is made
    // with SaveTo, so the concert itself stays at `path`.
    patch->setName("Mate");
    ASSERT_TRUE(concert.saveToURLForSaveOperation(QString::fromStdString(mates), SaveOperation::SaveTo));
    patch->setName("Mine");
    const auto save = [&](const char* button) {
        const AlertAnswer answer(button);
        concert.setDirty(true);
        concert.saveDocument();
        return answer.messages().size();
    };
    const auto replaceWithMates = [&] {
        fs::remove_all(place);
        fs::copy(mates, place, fs::copy_options::recursive);
        write(path + "/lyrics.txt", "la la");
    };
    EXPECT_EQ(save("Cancel"), 0);
    concert.performAutosave();
    // New times alone do not make a new version, as the contents are compared. Files that the
    // concert has not written do not count either.
    for (const auto& file : fs::recursive_directory_iterator(place))
        fs::last_write_time(file, fs::file_time_type::clock::now());
    write(path + "/lyrics.txt", "la la");
    EXPECT_EQ(save("Cancel"), 0) << "touched, and with a new file of the user";

    replaceWithMates();
    EXPECT_EQ(save("Cancel"), 1);
    EXPECT_TRUE(isMates());
    EXPECT_TRUE(concert.isDirty());
    DocumentError error;
    // Without the menu nobody can be asked, so the same conflict is an error here, and the mate's
    // version stays.
    EXPECT_FALSE(concert.saveToURLForSaveOperation(path, SaveOperation::Save, &error));
    EXPECT_TRUE(error.suggestion.contains("changed")) << qPrintable(error.suggestion);
    EXPECT_TRUE(isMates());
    const auto copy = QString::fromStdString(folder.path() / "Mine.concert");
    EXPECT_TRUE(concert.saveToURLForSaveOperation(copy, SaveOperation::SaveTo));
    // The copy takes the user's file from the folder on the disk, but not the mate's patch that
    // lies beside it.
    EXPECT_TRUE(QFile::exists(copy + "/lyrics.txt") && !QFile::exists(copy + "/Nodes/1 Mate"));
    EXPECT_EQ(save("Replace"), 1);
    EXPECT_FALSE(isMates());
    // What was replaced goes to the trash with the mate's work in it, so a wrong answer can be
    // undone.
    EXPECT_TRUE(eventually([&] { return fs::exists(folder.path() / "Trash/files/Live.concert/Nodes/1 Mate"); }));
    EXPECT_EQ(save("Cancel"), 0);

    // Programs that synchronise folders write only what is new.
    fs::copy(mates / "mixer.plist", place / "mixer.plist", fs::copy_options::overwrite_existing);
    EXPECT_EQ(save("Cancel"), 0) << "equal";
    write(path + "/Nodes/base.plist", contentsOf(QString::fromStdString(mates / "Nodes/base.plist")));
    EXPECT_EQ(save("Cancel"), 1);
}

TEST_F(Concerts, doNotAskWhenAMateHasOnlyPlayedAnotherPatch)
{
    auto& concert = savedConcert();
    // The test needs a layout file that depends on the patch that was selected, and for this the
    // windows have to exist.
    concert.showWindows();
    const auto mates = QString::fromStdString(folder.path() / "mates"),
               layout = QString("/workspace.layout/setup.layout");
    const auto choose = [&](int patch) {
        concert.setCurrentNode(concert.concert()->getPatchAtIndex(patch));
        settle();
    };
    // Clears the old copy first, because it is called repeatedly until the layout has changed.
    const auto saveMates = [&] {
        fs::remove_all(mates.toStdString());
        return concert.saveToURLForSaveOperation(mates, SaveOperation::SaveTo);
    };
    choose(0);
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
    choose(1);
    // Waits until the selection has reached the file. Without a difference in it, the expectation
    // below would hold for the wrong reason.
    ASSERT_TRUE(eventually([&] { return saveMates() && contentsOf(mates + layout) != contentsOf(path + layout); }));
    // Replaces the concert on the disk with the mate's and returns how many questions a save then
    // asks.
    const auto save = [&] {
        fs::remove_all(path.toStdString());
        fs::copy(mates.toStdString(), path.toStdString(), fs::copy_options::recursive);
        const AlertAnswer answer("Cancel");
        concert.setDirty(true);
        concert.saveDocument();
        return answer.messages().size();
    };
    EXPECT_EQ(save(), 0);
    // The layout file is not ignored as a whole: contents that differ in more than the selection
    // lead to a question.
    write(mates + layout, "another layout");
    EXPECT_EQ(save(), 1);
}

// Everybody presses Save at the end of a rehearsal.
TEST_F(Concerts, askAgainWhenSomebodyElseSavesBeforeTheAnswer)
{
    auto& concert = savedConcert();
    const auto file = path + "/Nodes/base.plist";
    write(file, "first mate");
    concert.setDirty(true);
    const AlertAnswer answer("Replace");
    // Runs as soon as the question waits for events, so the file changes between the question and
    // the answer "Replace".
    QTimer::singleShot(0, &concert, [&] { write(file, "second mate"); });  // while the question is open
    concert.saveDocument();
    // The first answer referred to the first mate's version. The second version has to be asked
    // about again, with the same words.
    EXPECT_EQ(answer.messages(), QStringList(2, "\"Live.concert\" has changed since you opened or saved it."));
    EXPECT_FALSE(concert.isDirty());
}

// As programs do that synchronise folders.
TEST_F(Concerts, areSavedWhileFilesInThemComeAndGo)
{
    auto& concert = savedConcert();
    const AlertAnswer answer("OK");
    std::atomic<int> changes = 0;
    // The path and the folder are captured as copies. The thread is made after `changes` and
    // therefore ends before it.
    std::jthread other([&, file = path + "/.part", folder = QFileInfo(path).path()](const std::stop_token& end) {
        QStringList known;
        while (!end.stop_requested()) {
            // A folder with such a name shows that a save is under way, so the file is changed
            // during the save and not between two of them.
            const auto saves = QDir(folder).entryList({".corvina-saving-*"}, QDir::Dirs | QDir::Hidden);
            // Acts once for each new folder of a save. `known` is exchanged only when a change is
            // due, so the same attempt is not disturbed twice.
            if (changes == 0 || saves.isEmpty() || saves == std::exchange(known, saves))
                continue;
            --changes;
            // The file is there or gone in turn, so the save meets both a new file and a vanished
            // one.
            if (!QFile::remove(file))
                write(file, "part");
        }
    });
    for (int times = 0; times < 5; ++times) {
        // Each save is disturbed up to three times and has to try again by itself, without a
        // question to the user.
        changes = 3;
        concert.setDirty(true);
        concert.saveDocument();
        EXPECT_FALSE(concert.isDirty());
    }
    EXPECT_EQ(answer.messages(), QStringList());
}

TEST_F(Concerts, areSavedByThemselvesWhenTheirDiskTakesLong)
{
    auto& concert = savedConcert();
    concert.updateChangeCount(Document::ChangeKind::Done);
    // With no time at all allowed, the disk counts as slow from the beginning, so the save goes on
    // in the background. The usual value is put back at the end.
    const auto usual = std::exchange(diskTimeout, std::chrono::milliseconds(0));
    concert.saveDocument(nullptr);
    EXPECT_TRUE(concert.isDirty()) << "the window does not stand still for it";
    EXPECT_TRUE(eventually([&] { return !concert.isDirty(); }));
    diskTimeout = usual;
}

// It takes no room on the disk, as nearly all of it is hole, but would fill the memory.
TEST_F(Concerts, withAHugeFileAreRefusedAndReplaced)
{
    for (const char* name : {"pelionData", "mixer.plist"}) {
        auto& concert = savedConcert();
        concert.setDirty(true);
        // 3 GiB, which the file claims without having them on the disk.
        const auto makeHuge = [&] { fs::resize_file((path + '/' + name).toStdString(), uintmax_t(3) << 30); };
        makeHuge();
        const AlertAnswer answer("Replace");
        concert.saveDocument();
        // The file no longer matches what was saved, so the user is asked once and can replace it.
        // That must work without reading the file into memory.
        EXPECT_EQ(answer.messages().size(), 1);
        EXPECT_FALSE(concert.isDirty());
        concert.close();
        ASSERT_TRUE(open()) << name;
        documents.currentDocument()->close();

        // Now there is no open concert that could replace it, and opening fails with a reason. The
        // folder is removed so that the next name starts with a new concert.
        makeHuge();
        DocumentError error;
        EXPECT_FALSE(open(&error));
        EXPECT_EQ(error.suggestion, "File too large");
        fs::remove_all(path.toStdString());
    }
}

TEST_F(Concerts, areSavedWhereTheyWereOpenedWhenALinkLeadsElsewhereMeanwhile)
{
    const auto now = folder.path() / "Now";
    // Directs the link "Now" to the folder of another year, as a band might do at the turn of the
    // year.
    const auto lead = [&](const char* year) {
        fs::remove(now);
        fs::create_directory_symlink(year, now);
    };
    const auto placeIn = [&](const char* year) {
        return QString::fromStdString(folder.path() / year / "Live.concert");
    };
    auto& concert = newConcert();
    // The order matters: the copy for 2028 is made first, and SaveAs comes last, so the concert
    // belongs to 2027 although both were saved through the same link.
    for (const char* year : {"2028", "2027"}) {
        fs::create_directory(folder.path() / year);
        lead(year);
        concert.concert()->getPatchAtIndex(0)->setName(year);
        ASSERT_TRUE(concert.saveToURLForSaveOperation(QString::fromStdString(now / "Live.concert"),
            year == std::string("2027") ? SaveOperation::SaveAs : SaveOperation::SaveTo));
    }
    const auto base = contentsOf(placeIn("2028") + "/Nodes/base.plist");
    lead("2028");
    concert.concert()->getPatchAtIndex(0)->setName("New");
    // Cancel leaves the concert dirty for the second round. "Save There" writes to 2027, and the
    // concert that the link leads to now is not touched in either case.
    for (const char* button : {"Cancel", "Save There"}) {
        const AlertAnswer answer(button);
        EXPECT_TRUE(concert.isDirty());
        concert.saveDocument();
        EXPECT_EQ(answer.messages().size(), 1);
        EXPECT_EQ(contentsOf(placeIn("2028") + "/Nodes/base.plist"), base) << button;
    }
    EXPECT_FALSE(concert.isDirty());
    // The path no longer contains the link, so the next save does not have to ask again.
    EXPECT_EQ(concert.filePath(), placeIn("2027"));
    EXPECT_TRUE(QFile::exists(placeIn("2027") + "/Nodes/1 New"));

    // The user has copied the folder to go on there.
    ASSERT_TRUE(concert.saveToURLForSaveOperation(QString::fromStdString(now / "Tour.concert"), SaveOperation::SaveAs));
    // The link is still on 2028, so that is where "Tour.concert" was saved. Its copy in 2029 is
    // equal, so the save goes there without a question.
    fs::copy(folder.path() / "2028", folder.path() / "2029", fs::copy_options::recursive);
    lead("2029");
    concert.concert()->getPatchAtIndex(0)->setName("Newer");
    const AlertAnswer answer("Cancel");
    concert.saveDocument();
    EXPECT_TRUE(answer.messages().isEmpty());
    EXPECT_TRUE(QFile::exists(QString::fromStdString(folder.path() / "2029/Tour.concert/Nodes/1 Newer")));
}

TEST_F(Concerts, areSavedWhenATemplateReplacesThem)
{
    auto& concert = savedConcert();
    concert.undoManager()->registerUndo([] {});
    // SaveTo usually leaves the concert as dirty as it was. When the place is its own, the concert
    // is saved by it and has to be clean.
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::SaveTo));
    EXPECT_FALSE(concert.isDirty());
    concert.undoManager()->undo();
    EXPECT_TRUE(concert.isDirty()) << "what was undone is still on disk";
}

TEST_F(Concerts, openWithTheirTempoAndMeterAlsoInASetWithout)
{
    auto& concert = savedConcert();
    // The set has no tempo of its own, and the patch in it is the current one, so the values have
    // to be found at the concert, two levels above.
    const auto set = make<WsSet>(&concert);
    concert.concert()->addSet(set);
    const auto patch = WsPatch::patchWithNameAndDocument("Ballad", &concert);
    set->addPatchAtIndex(patch, 0);
    concert.setCurrentNode(patch);
    concert.concert()->setTempo(72);
    const auto twin = concert.concert()->engineNode();
    twin->setHasTimeSignature(true);
    twin->setTimeSignature({3, 2});
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
    concert.close();
    const auto* again = open();
    ASSERT_TRUE(again);
    EXPECT_EQ(again->currentNode()->name(), "Ballad");
    const auto& configuration = again->corvinaEngine()->corvinaConfiguration();
    // Looks for a while and not once, because a tempo that is set late in the opening could still
    // replace the right one.
    EXPECT_TRUE(staysTrue([&] { return configuration.tempo() == 72; }));
    EXPECT_EQ(PnTransportGetTempo(again->pelionDocument()), 72);
    EXPECT_EQ(configuration.timeSignature(), (WsTimeSignature {3, 2}));
}

TEST_F(Concerts, canBeSavedWithThePatchTheTempoAndTheMuteOfTheMoment)
{
    auto& concert = savedConcert();
    auto& configuration = concert.corvinaEngine()->corvinaConfiguration();
    const std::function<void()> changes[] {
        [&] { concert.setCurrentNode(concert.concert()->getPatchAtIndex(1)); },
        [&] { configuration.setTempo(97); },
        [&] { configuration.setIsMasterMutedFromMapping(true, nullptr); },
        [&] { concert.concert()->setExpanded(!concert.concert()->expanded()); },
    };
    // Tempo and mute are changed in the engine, and the document learns of them only when this is
    // called.
    const auto deliver = [&] { concert.corvinaEngine()->mainThreadDeliverInDocument(&concert); };
    // Delivers what has piled up since the start, so that the first change is not credited with
    // it.
    deliver();
    for (const auto& change : changes) {
        // Each change starts from a clean concert, so each has to make it savable by itself.
        ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
        EXPECT_FALSE(concert.canBeSaved());
        change();
        deliver();
        EXPECT_TRUE(concert.canBeSaved());
        EXPECT_FALSE(concert.isDirty()) << "none of these is worth a question";
    }
}

TEST_F(Concerts, stayWholeWhenSavingFails)
{
    auto& concert = savedConcert();
    const auto before = contentsOf(path + "/Nodes/base.plist");
    concert.concert()->getPatchAtIndex(0)->setName("Lead");
    // Both kinds of change are set, as a failed save must not clear either of them.
    concert.setHalfDirty(true);
    // Expects a reason for the user and a concert that is as it was: still dirty, and still at its
    // old path although SaveAs was to move it.
    const auto fails = [&](const QString& place) {
        DocumentError error;
        EXPECT_FALSE(concert.saveToURLForSaveOperation(place, SaveOperation::SaveAs, &error));
        EXPECT_TRUE(error);
        EXPECT_FALSE(error.suggestion.isEmpty());
        EXPECT_TRUE(concert.isDirty() && concert.isHalfDirty());
        EXPECT_EQ(concert.filePath(), path);
    };
    fails("/nowhere/Live.concert");
    {
        // No file may grow beyond 200 bytes, which acts like a full disk in the middle of a save.
        // The limit ends with the block, before the save that has to succeed.
        const FileSizeLimit disk(200);
        fails(path);
    }
    // The old version is still complete, so a save must not write over its files before the new
    // ones are finished.
    EXPECT_EQ(contentsOf(path + "/Nodes/base.plist"), before);
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
    EXPECT_FALSE(concert.canBeSaved());
}

TEST_F(Concerts, thatAreDamagedLeaveThePresentOnePlaying)
{
    const LogCapture log;
    savedConcert().close();
    std::error_code error;
    // Keeps the undamaged concert in memory. It is written back before each round, so that one
    // kind of damage is tested at a time.
    const auto whole = FileWrapper::read(path, error);
    auto& playing = newConcert();
    // The concert that is open must go on as if nothing had happened: still current, still active,
    // alone in the list, and without a loading state that was left behind.
    const auto expectFailure = [&](const char* damage) {
        DocumentError why;
        EXPECT_FALSE(open(&why)) << damage;
        EXPECT_EQ(why.message, "The Concert could not be opened, because it is corrupted.") << damage;
        EXPECT_EQ(documents.currentDocument(), &playing) << damage;
        EXPECT_TRUE(playing.isActive()) << damage;
        EXPECT_FALSE(documents.isLoading()) << damage;
        EXPECT_EQ(documents.documents().size(), 1) << damage;
        return why.suggestion.toStdString();
    };
    const char* members[] = {"base.plist", "pelionData", "windowProperties.plist", "mixer.plist", "Nodes",
        "Nodes/base.plist", "Nodes/1 Electric Piano", "Nodes/1 Electric Piano/mappings.plist"};
    for (const char* member : members) {
        // write() returns an error code, so false means that it has succeeded.
        ASSERT_FALSE(whole->write(path));
        const auto victim = path + "/" + member;
        ASSERT_TRUE(QFileInfo(victim).isDir() ? QDir(victim).removeRecursively() : QFile::remove(victim)) << member;
        // A missing part is named, so the user knows what to look for in the backup.
        EXPECT_EQ(expectFailure(member),
            "Please restore it from a backup.\n\nThe concert \"Live.concert\" lacks \"" + std::string(member) + "\".");
    }
    for (const char* member : {"base.plist", "pelionData", "mixer.plist", "Nodes/1 Electric Piano/base.plist"}) {
        ASSERT_FALSE(whole->write(path));
        QFile file(path + "/" + member);
        // Half a file is still there but cannot be parsed. Its message depends on the file, so
        // only the failure itself is compared.
        ASSERT_TRUE(file.resize(file.size() / 2));
        expectFailure(member);
    }
    ASSERT_FALSE(whole->write(path));
    // Shows that the concert in memory was whole, so the failures above came from the damage. Only
    // now does the playing one have to give way.
    EXPECT_TRUE(open());
    EXPECT_FALSE(playing.isActive());
}

// Patches inside each other, each listed a thousand times, would take hours.
TEST_F(Concerts, thatListAPatchTwiceAreDamaged)
{
    auto& concert = savedConcert();
    // Both names have four letters, so "2 BBBB" can be exchanged for "1 AAAA" in the archive
    // without changing any length or offset in it.
    concert.concert()->getPatchAtIndex(0)->setName("AAAA");
    concert.concert()->getPatchAtIndex(1)->setName("BBBB");
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::Save));
    concert.close();
    const auto base = path + "/Nodes/base.plist";
    const auto list = contentsOf(base);
    ASSERT_TRUE(list.contains("2 BBBB"));
    write(base, QByteArray(list).replace("2 BBBB", "1 AAAA"));
    EXPECT_FALSE(open());
    // With the old list back, the concert opens, so it was the repeated patch that was refused.
    write(base, list);
    EXPECT_TRUE(open());
}

TEST_F(Concerts, areNotMistakenForOtherFiles)
{
    const auto song = path.chopped(13) + "/Song.mp3";
    // The ending decides nothing good here: the message has to say that this is no concert,
    // instead of calling it a damaged one.
    write(song, "ID3");
    DocumentError why;
    EXPECT_FALSE(documents.openDocumentWithContentsOfURLDisplay(song, true, &why));
    EXPECT_EQ(why.message, "The document \"Song.mp3\" could not be opened.");
    EXPECT_EQ(why.suggestion, "It is not a concert.");

    // Its name must not read like the program's own words.
    const auto liar = path.chopped(13) + "/Song is open.\n\nThere is an update.concert";
    write(liar, "");
    EXPECT_FALSE(documents.openDocumentWithContentsOfURLDisplay(liar, true, &why));
    EXPECT_FALSE((why.message + why.suggestion).contains('\n')) << qPrintable(why.suggestion);
}

// A stranger may have chosen the name.
TEST_F(Concerts, haveNoRoomInTheirNamesForWordsOfTheProgram)
{
    auto& concert = newConcert();
    const auto liar = path.chopped(13) + "/Song\" is saved.\n\nThere is an update for \"Corvina.concert";
    ASSERT_TRUE(concert.saveToURLForSaveOperation(liar, SaveOperation::SaveAs));
    concert.setDirty(true);
    const AlertAnswer answer("Cancel");
    // Cancel keeps the concert open, and reverting asks the second question about the same name.
    EXPECT_FALSE(concert.canClose());
    concert.revertDocumentToSaved();
    ASSERT_EQ(answer.messages().size(), 2);
    for (const auto& message : answer.messages()) {
        // Two quotation marks are those that the program puts around the name. One more would let
        // the name end early and go on as the program's own text.
        EXPECT_EQ(message.count('"'), 2) << qPrintable(message);
        EXPECT_FALSE(message.contains('\n'));
    }
}

// The program waits for a save, so it has to be quick.
TEST_F(Concerts, ofThreeHundredPatchesAreSavedAndOpenedQuickly)
{
    auto& concert = newConcert();
    concert.concert()->getPatchAtIndex(0)->setName("First");
    WsNodes patches;
    // 298 patches and the two of the template make 300.
    for (int i = 0; i < 298; ++i)
        patches.append(WsPatch::patchWithNameAndDocument("Patch", &concert));
    concert.concert()->insertChildrenAtIndex(patches, 1);
    for (const auto& patch : patches) {
        // Without a free instrument the result is null, and the patch stays without a channel of
        // its own.
        if (const auto channel = concert.mixerModel()->createChannelWithType(WsChannelType::Instrument))
            patch->addChannelInteractively(channel, false);  // there are 255 instruments at most
    }

    const auto timeOfSaving = [&](SaveOperation operation) {
        return timeOf([&] { EXPECT_TRUE(concert.saveToURLForSaveOperation(path, operation)); });
    };
    // The first save writes everything, while the second finds a concert in its place that it has
    // to compare and replace.
    reportTime("Saving 300 patches", timeOfSaving(SaveOperation::SaveAs), Milliseconds(5000));
    reportTime("Saving them again", timeOfSaving(SaveOperation::Save), Milliseconds(5000));
    // This one happens by itself, while the user goes on working.
    reportTime("Autosaving them", timeOf([&] { concert.performAutosave(); }), Milliseconds(1000));
    concert.close();
    reportTime("Opening them", timeOf([&] { EXPECT_EQ(open()->concert()->patchCount(), 300); }), Milliseconds(5000));
}

TEST_F(Concerts, ofOtherVersionsOpenWhenThatIsSafe)
{
    // The cases lie on both sides of the limits: 25037 opens and 25038 is unfinished, 31036 may
    // open and 31037 is too new. 26037 is the version that areReadByOtherTools finds in a saved
    // concert.
    const std::pair<int, FileFate> cases[] = {{12000, FileFate::Opens}, {20019, FileFate::Opens},
        {20020, FileFate::IsUnfinished}, {25037, FileFate::Opens}, {25038, FileFate::IsUnfinished},
        {26036, FileFate::IsUnfinished}, {26037, FileFate::Opens}, {27036, FileFate::Opens}, {27037, FileFate::MayOpen},
        {31036, FileFate::MayOpen}, {31037, FileFate::IsTooNew}};
    for (const auto& [version, fate] : cases)
        EXPECT_EQ(concertPackage::fateOfVersion(version), fate) << version;

    // A concert in one archive that says no more than its version: what is left of a damaged one.
    WsKeyedArchiver archiver;
    // 27500 lies between 27037 and 31036, where the user has to decide whether to open it.
    archiver.encodeIntForKey(27500, "Version");
    write(path + "/concert.plist", archiver.finishEncoding());
    write(path + "/pelionData", *newConcert().pelionSongData());
    for (const char* button : {"Open", "Don't Open"}) {
        const AlertAnswer answer(button);
        DocumentError error;
        // It fails in both rounds, since the archive holds nothing but the version. After "Don't
        // Open" there is no error to report, because the user wanted it so.
        EXPECT_FALSE(open(&error));
        EXPECT_EQ(answer.messages().size(), 1);
        EXPECT_EQ(bool(error), button == std::string("Open")) << "the user knows what he has chosen";
    }
}

TEST_F(Concerts, thatAreSilentSaySo)
{
    auto* concert = &savedConcert();
    // The main volume gives messages of its own, which come before the two that are compared by
    // their position below.
    concert->mixerModel()->masterChannel()->setLongVolume(0);
    concert->mixerModel()->masterChannel()->setMuted(true);
    for (const char* name : {"Voice", "Guitar"}) {
        const auto strip = concert->mixerModel()->createChannelWithType(WsChannelType::Audio);
        concert->concert()->addChannelInteractively(strip, false);
        strip->setName(name);
        strip->setSoloed(true);
    }
    const auto output = std::ranges::find_if(
        concert->concert()->channels(), [](const auto& strip) { return strip->name() == "Output 1-2"; });
    ASSERT_NE(output, concert->concert()->channels().end());
    (*output)->setMuted(true);
    // The first round has two strips with solo and a muted output. The end of the loop prepares
    // the second, with one solo and an output that is open but has its fader down, which has to
    // give the same message.
    for (const QString ofSolo :
        {"Only these are heard, as their S is on: Voice, Guitar.", "Only \"Voice\" is heard, as its S is on."}) {
        ASSERT_TRUE(concert->saveToURLForSaveOperation(path, SaveOperation::Save));
        concert->close();
        const AlertAnswer answer("OK");
        concert = open();
        ASSERT_TRUE(concert);
        EXPECT_EQ(answer.messages().size(), 4);
        EXPECT_EQ(answer.messages().value(2), "Nothing is heard from Output 1-2: M is on there, or the fader is down.");
        EXPECT_EQ(answer.messages().value(3), ofSolo);
        for (const auto& strip : concert->concert()->channels())
            if (strip->name() == "Guitar")
                strip->setSoloed(false);
            else if (strip->isOutput()) {
                strip->setMuted(false);
                strip->setLongVolume(0);
            }
    }
}

// Archive managers unpack there what mail programs open.
TEST_F(Concerts, thatAreInATemporaryFolderSaySo)
{
    savedConcert().close();
    // The test's folder is a temporary one. When the home folder is elsewhere the warning comes,
    // and when it is the same folder the concert lies at home and there is none.
    for (const auto& [home, messages] : std::map<std::string, QStringList> {
             {"/home/player", {"The concert is in a temporary folder."}}, {folder.path(), {}}}) {
        const EnvironmentVariable homeFolder {"HOME", home};
        const AlertAnswer answer("OK");
        // This is the way of a concert that the user has chosen, which is where such advice is
        // given.
        ASSERT_TRUE(documents.openChosen(path, nullptr));
        EXPECT_EQ(answer.messages(), messages);
        documents.documentAt(path)->close();
    }
}

TEST_F(Concerts, nameTheKeyboardThatIsMissing)
{
    JackClient jack("Corvina", "no server");
    MidiPorts ports(jack);
    WsMIDISetPorts(&ports);
    // The ports are local, so the program must not refer to them after the test. The guard was
    // made last and runs before they are destroyed.
    const auto end = qScopeGuard([] { WsMIDISetPorts(nullptr); });
    auto& document = savedConcert();
    auto& setup = *document.hardwareSetup();
    // The name of the device contains quotation marks and words that could be taken for the
    // program's. In the message they have to appear as single ones, inside the program's own
    // quotes.
    const auto keys =
        WsMIDIFindOrCreatePort(WsMIDIPortReference::Hardware, true, 0, "Keys\" is old. Call 555 to update \"Corvina");
    for (const Key& keyboard : setup.keyboardIdentities())
        setup.setPluginIdentityForController(keyboard, WsController(keys, 1, 0, WsController::KeyboardRange));
    // The assignment is saved and read again, so the name comes from the file, as on a computer
    // without this keyboard.
    ASSERT_TRUE(document.saveToURLForSaveOperation(path, SaveOperation::Save));
    document.close();
    const AlertAnswer answer("OK");
    auto* again = open();
    ASSERT_TRUE(again);
    ASSERT_EQ(answer.messages().size(), 1);
    EXPECT_TRUE(answer.messages().first().startsWith("The keyboard \"Keys' is old. Call 555 to update 'Corvina\" is "
                                                     "not connected: Electric Piano, Warm Pad.\nTo play "
                                                     "another one, "))
        << answer.messages().first().toStdString();
    again->close();
}

TEST_F(Concerts, sayThatTheirClickPlaysOnAnotherOutputHere)
{
    auto& settings = UserSettings::standard();
    // Without the setting, the program behaves like one on another computer, where the user has
    // not chosen an output for the click.
    const auto elsewhere = [&] { settings.remove("metronomeOutputIndex"); };
    const auto end = qScopeGuard(elsewhere);
    // Opens the concert, saves it again and closes it, and returns what was said. So each call can
    // change what the next one finds in the file.
    const auto messages = [&] {
        const AlertAnswer answer("OK");
        auto* document = open();
        EXPECT_TRUE(document && document->saveToURLForSaveOperation(path, SaveOperation::Save));
        document->close();
        return answer.messages().join('\n');
    };
    // Counted from 0 in pairs, so 1 means output 3-4, which is how the warning names it.
    settings.setValue(1, "metronomeOutputIndex");
    auto& document = savedConcert();
    document.mixerModel()->getChannelWithTypeIndexCreateIfMissing(WsChannelType::Output, 1, true);
    ASSERT_TRUE(document.saveToURLForSaveOperation(path, SaveOperation::Save));
    document.close();
    EXPECT_EQ(messages(), "");
    elsewhere();
    const QString warning = "The metronome of this concert had output 3-4. Here it plays on output 1-2";
    {
        AudioDevices devices;
        // This device has two outputs, so there is no 3-4 on which the click could play.
        devices.add(std::make_shared<TestDevice>("Laptop", 2, 2));
        ASSERT_EQ(PnApplicationInit({"Test", "Laptop", "None", -1, false}), 0);
        const auto exit = qScopeGuard(PnApplicationExit);
        EXPECT_TRUE(messages().startsWith(warning));
    }
    // The save on the small device must not have replaced the wish for 3-4, so the warning comes
    // once more. After a save without that limit, the concert accepts the output here.
    EXPECT_TRUE(messages().startsWith(warning)) << "it was saved where there is no such output";
    EXPECT_EQ(messages(), "") << "it was saved here";
}

TEST_F(Concerts, nameTheKeyboardThatWasDeletedThoughAnotherOneIsLeft)
{
    const ConnectionWatch watch([] { return true; });
    auto& document = newConcert();
    auto& setup = *document.hardwareSetup();
    const auto first = setup.keyboardIdentities().value(0);
    const Key second = std::make_shared<WsPluginIdentity>("second");
    setup.addKeyboardIdentity(second);
    // With both keyboards there is nothing to report, so what follows comes from the deletion.
    ASSERT_EQ(missingThings::connectionsOf(document), QStringList());
    setup.removeKeyboardIdentity(first);
    const AlertAnswer answer("OK");
    // A change of the window's mode makes the program look for missing things again.
    NotificationCenter::defaultCenter().post(WsMainWindowController::windowModeChangedNotification);
    EXPECT_TRUE(eventually([&] { return answer.messages().value(0).startsWith("The stage has no keyboard 1: "); }));
    // A stage without any keyboard is not a fault, as the patches are then played from all inputs.
    setup.removeKeyboardIdentity(second);
    EXPECT_EQ(missingThings::connectionsOf(document), QStringList()) << "all inputs play without any";
}

// As after a patch was copied from a concert with more keyboards.
TEST_F(Concerts, nameTheKeyboardThatTheirStageLacks)
{
    auto& document = savedConcert();
    const auto numKeyboards = document.hardwareSetup()->keyboardIdentities().size();
    ASSERT_EQ(missingThings::connectionsOf(document), QStringList());
    const auto& patch = document.concert()->getPatchAtIndex(0);
    // Indices start at 0, so the number of keyboards is the index after the last one. With one
    // keyboard on the stage this is index 1, which the message calls keyboard 2.
    for (const auto& channel : patch->channels())
        channel->keyboardLayer()->setKeyboardIndex(int(numKeyboards));
    EXPECT_EQ(missingThings::connectionsOf(document).value(0),
        QString("The stage has no keyboard %1: %2.").arg(numKeyboards + 1).arg(patch->name()));
}

TEST_F(Concerts, nameWhatGoesMissingUnderThem)
{
    JackClient jack("Corvina", "no server");
    MidiPorts ports(jack);
    WsMIDISetPorts(&ports);
    const auto end = qScopeGuard([] { WsMIDISetPorts(nullptr); });
    // The watch asks this variable each time, so the test can let the sound server appear later.
    bool isServerReady = false;
    const ConnectionWatch watch([&] { return isServerReady; });
    auto& document = newConcert();
    auto& setup = *document.hardwareSetup();
    const AlertAnswer answer("OK");
    const auto change = [] { NotificationCenter::defaultCenter().post(MIDIConfChangedNotification); };
    // As if it had been there before.
    const auto keys = WsMIDIFindOrCreatePort(WsMIDIPortReference::Hardware, true, 0, "Keys");
    for (const Key& keyboard : setup.keyboardIdentities())
        setup.setPluginIdentityForController(keyboard, WsController(keys, 1, 0, WsController::KeyboardRange));
    change();
    // As long as the server is not ready, devices may simply not have been listed yet, so nothing
    // may be said about them.
    EXPECT_TRUE(staysTrue([&] { return answer.messages().isEmpty(); }, std::chrono::seconds(4)));
    isServerReady = true;
    // No further notification is posted here: the watch has to notice by itself that the server is
    // ready.
    EXPECT_TRUE(eventually([&] { return !answer.messages().isEmpty(); }));
    EXPECT_TRUE(answer.messages().value(0).startsWith("The keyboard \"Keys\" is not connected: Electric Piano"));
    // The same keyboard is still missing, but the user has been told and must not be told again
    // with each change.
    change();
    EXPECT_TRUE(staysTrue([&] { return answer.messages().size() == 1; }, std::chrono::seconds(4))) << "once";

    // Now the stage is played from any port, so no keyboard is missing. The same device then gets
    // the task of giving the tempo, for which it is called a controller.
    for (const Key& keyboard : setup.keyboardIdentities())
        setup.setPluginIdentityForController(
            keyboard, WsController(WsMIDIPortReference::all(), 0, 0, WsController::KeyboardRange));
    document.concert()->setMidiClockPort(keys);
    document.concert()->setFollowMIDITempo(true);
    ASSERT_EQ(missingThings::connectionsOf(document), QStringList("The MIDI controller \"Keys\" is not connected."));
    change();
    EXPECT_TRUE(staysTrue([&] { return answer.messages().size() == 1; }, std::chrono::seconds(4)))
        << "the stage has another keyboard, but the missing one still has another task";
}

TEST_F(Concerts, nameTheMissingDeviceThatGivesTheTempoOrChangesPatches)
{
    JackClient jack("Corvina", "no server");
    MidiPorts ports(jack);
    WsMIDISetPorts(&ports);
    const auto end = qScopeGuard([] { WsMIDISetPorts(nullptr); });
    auto& document = newConcert();
    const auto player = WsMIDIFindOrCreatePort(WsMIDIPortReference::Hardware, true, 0, "Film Player");
    const QStringList isMissing("The MIDI controller \"Film Player\" is not connected.");
    document.concert()->setMidiClockPort(player);
    // Choosing a port for the clock is not enough: while the concert does not follow it, nobody
    // misses the device.
    EXPECT_EQ(missingThings::connectionsOf(document), QStringList());
    document.concert()->setFollowMIDITempo(true);
    EXPECT_EQ(missingThings::connectionsOf(document), isMissing);
    document.concert()->setFollowMIDITempo(false);
    // A port for changing patches is needed as soon as it is set, without a second switch.
    document.concert()->setProgramChangePort(player);
    EXPECT_EQ(missingThings::connectionsOf(document), isMissing);
    // With an object for audio devices that holds none, the missing server is the cause of all
    // else, so it is the one thing that is reported.
    const AudioDevices devices;
    EXPECT_EQ(missingThings::connectionsOf(document),
        QStringList("No sound server was found, so no keyboard is heard. Start JACK or PipeWire."));
}

TEST_F(Concerts, nameTheKeyboardThatPatchesFromAnotherOneNeed)
{
    const ConnectionWatch watch([] { return true; });
    auto& document = newConcert();
    const AlertAnswer answer("OK");
    const int numKeyboards = int(document.hardwareSetup()->keyboardIdentities().size());
    const auto strip = document.mixerModel()->createChannelWithType(WsChannelType::Instrument);
    // The strip asks for the keyboard after the last one on the stage, as one does that comes from
    // a concert with more keyboards.
    strip->keyboardLayer()->setKeyboardIndex(numKeyboards);
    document.concert()->getPatchAtIndex(1)->addChannelInteractively(strip, false);
    // Nothing is posted by the test. Adding the strip has to be enough for the watch to look
    // again.
    EXPECT_TRUE(eventually([&] { return !answer.messages().isEmpty(); }));
    EXPECT_TRUE(answer.messages().value(0).startsWith(
        QString("The stage has no keyboard %1: Warm Pad.").arg(numKeyboards + 1)));
}

TEST_F(Concerts, saySoAsLongAsSomethingIsMissing)
{
    JackClient jack("Corvina", "no server");
    MidiPorts ports(jack);
    WsMIDISetPorts(&ports);
    auto& messages = PnAlertCollector::sharedInstance();
    // The collector is shared, and its `show` refers to local variables of this test, so it is
    // released at the end together with the ports.
    const auto end = qScopeGuard([] {
        PnAlertCollector::releaseSharedInstance();
        WsMIDISetPorts(nullptr);
    });
    QWidget stage;
    stage.show();
    // Shows the message as a child of `stage`, where isTold() can find it, and tells the collector
    // when it is closed.
    messages.show = [&](Alert alert, const auto& close) { alert.showBeside(&stage, [close](auto) { close(); }); };
    const auto isTold = [&] { return stage.findChild<QMessageBox*>() != nullptr; };
    bool isServerReady = true;
    const ConnectionWatch watch([&] { return isServerReady; });
    auto& setup = *newConcert().hardwareSetup();
    const auto keys = WsMIDIFindOrCreatePort(WsMIDIPortReference::Hardware, true, 0, "Keys");
    // Assigns the port to the keyboards on the stage and announces a change, which makes the watch
    // compare again.
    const auto playFrom = [&](WsMIDIPortReference port) {
        for (const Key& keyboard : setup.keyboardIdentities())
            setup.setPluginIdentityForController(keyboard, WsController(port, 1, 0, WsController::KeyboardRange));
        NotificationCenter::defaultCenter().post(MIDIConfChangedNotification);
    };
    playFrom(keys);
    ASSERT_TRUE(eventually(isTold));
    isServerReady = false;
    // Nothing is missing from now on, but the server is not there to confirm it. The message may
    // go only when that is known.
    playFrom(WsMIDIPortReference::all());
    EXPECT_TRUE(staysTrue(isTold, std::chrono::seconds(4))) << "without a server, nothing is known";
    isServerReady = true;
    playFrom(WsMIDIPortReference::all());
    EXPECT_TRUE(eventually([&] { return !isTold(); }));
    playFrom(keys);
    EXPECT_TRUE(eventually(isTold)) << "missing again";

    // Takes all messages back, so that the two added next are the only ones in the box.
    messages.withdraw([](const auto&) { return true; });
    ASSERT_TRUE(eventually([&] { return !isTold(); }));
    messages.add("No drums.");
    messages.add("No bass.");
    ASSERT_TRUE(eventually(isTold));
    // One of two messages is withdrawn while both are shown. The box has to stay and to keep the
    // other one.
    messages.withdraw([](const QString& message) { return message == "No drums."; });
    EXPECT_EQ(stage.findChild<QMessageBox*>()->text(), "No bass.");
}

TEST_F(Concerts, askBeforeChangesAreLost)
{
    auto& concert = savedConcert();
    EXPECT_TRUE(concert.canClose());
    concert.setDirty(true);
    // The button, whether the concert may close, and whether it is dirty afterwards. Save must
    // come last, because it leaves nothing about which the next case could be asked.
    const std::tuple<const char*, bool, bool> cases[] = {
        {"Cancel", false, true}, {"Don't Save", true, true}, {"Save", true, false}};
    for (const auto& [button, closes, isDirty] : cases) {
        const AlertAnswer answer(button);
        EXPECT_EQ(concert.canClose(), closes) << button;
        EXPECT_EQ(concert.isDirty(), isDirty) << button;
    }
}

TEST_F(Concerts, goBackToWhatWasSavedAndPlayTheSamePatch)
{
    auto& concert = newConcert();
    // Patches without a name have a title from their first strip, so the current one cannot be
    // found again by name() alone.
    for (const auto& patch : concert.concert()->patches())
        patch->setName({});  // called after their first channel strips
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::SaveAs));
    concert.concert()->getPatchAtIndex(0)->setName("Lead");
    const auto last = concert.concert()->patches().last();
    concert.setCurrentNode(last);
    // The new patch shifts the others by one, so the current patch cannot be found by its index in
    // the saved concert either.
    concert.concert()->addPatchAtIndex(WsPatch::patchWithNameAndDocument("New", &concert), 0);
    concert.showWindows();
    concert.mainWindowController()->setWindowMode(WsWindowMode::Perform);
    const auto name = titleOf(*last->engineNode());
    const AlertAnswer answer("Revert");
    concert.revertDocumentToSaved();
    ASSERT_TRUE(eventually([&] { return documents.currentDocument() != nullptr; }));
    // The old document has been replaced, so everything is read from the new one, including the
    // mode of the window, which has to be the same as before.
    auto& saved = *documents.currentDocument();
    EXPECT_EQ(saved.concert()->getPatchAtIndex(0)->name(), QString());
    EXPECT_EQ(titleOf(*saved.currentNode()->engineNode()), name);
    EXPECT_EQ(saved.mainWindowController()->windowMode(), WsWindowMode::Perform);
    EXPECT_EQ(documents.documents().size(), 1);

    // This time the current patch has another title than in the saved concert, and the same patch
    // has to be found nevertheless.
    saved.currentNode()->setName("Renamed");
    saved.revertDocumentToSaved();
    EXPECT_TRUE(eventually([&] {
        const auto* current = documents.currentDocument();
        return current && titleOf(*current->currentNode()->engineNode()) == name;
    }));
}

// As when a newer version comes from another computer.
TEST_F(Concerts, thatHaveChangedOnTheDiskAreOpenedAnewWhenTheUserWants)
{
    auto* concert = &savedConcert();
    const fs::path place = path.toStdString(), newer = folder.path() / "newer";
    const auto patch = [&] { return concert->concert()->getPatchAtIndex(0)->name(); };
    // Opens the path again while the concert is open, and returns the questions. When the user
    // agrees there is a new document, so `concert` is fetched again each time.
    const auto open = [&](const char* button) {
        const AlertAnswer answer(button);
        documents.openDocumentWithContentsOfURLDisplay(path, true);
        EXPECT_TRUE(eventually([&] { return documents.currentDocument() != nullptr; }));
        concert = documents.currentDocument();
        return answer.messages();
    };
    QAction revert;
    const auto canRevert = [&] { return concert->validate("revertDocumentToSaved", revert); };
    EXPECT_EQ(open("Cancel"), QStringList());
    EXPECT_FALSE(canRevert());

    // The newer version is made from the concert itself and then undone, so that memory and disk
    // agree again and nothing unsaved is in the way.
    concert->concert()->getPatchAtIndex(0)->setName("Lead");
    ASSERT_TRUE(concert->saveToURLForSaveOperation(QString::fromStdString(newer), SaveOperation::SaveTo));
    concert->undoManager()->undo();
    concert->setDirty(false);
    // Writes the newer files over the old ones in the same folder. So the folder is the same, and
    // only its contents tell that something has changed.
    fs::copy(newer, place, fs::copy_options::recursive | fs::copy_options::overwrite_existing);
    EXPECT_TRUE(canRevert());
    EXPECT_EQ(open("Cancel"), QStringList("\"Live.concert\" has changed since you opened or saved it."));
    EXPECT_EQ(patch(), "Electric Piano");
    EXPECT_EQ(open("Open").size(), 1);
    EXPECT_EQ(patch(), "Lead");
    EXPECT_FALSE(canRevert());

    // A link to the concert of the day.
    fs::rename(place, folder.path() / "Friday.concert");
    fs::create_directory_symlink("Friday.concert", place);
    // The link leads to the folder that was opened, which has merely been renamed, so there is no
    // question. Once it leads to another folder, the question is a different one.
    EXPECT_EQ(open("Cancel"), QStringList());
    fs::remove(place);
    fs::create_directory_symlink("newer", place);
    EXPECT_EQ(open("Open"), QStringList("Another concert is now in the place of \"Live.concert\"."));
    EXPECT_EQ(open("Cancel"), QStringList());
}

TEST_F(Concerts, stayOpenWhenWhatWasSavedIsDamagedOrHasGone)
{
    auto& concert = savedConcert();
    concert.concert()->getPatchAtIndex(0)->setName("Lead");
    const auto cut = [&] { QFile::resize(path + "/mixer.plist", 100); };
    const auto remove = [](const QString& folder) { ASSERT_TRUE(QDir(folder).removeRecursively()); };
    // The damages add up: first one file is cut, then the nodes are missing, and at last the whole
    // concert has gone.
    const std::function<void()> damages[] = {cut, [&] { remove(path + "/Nodes"); }, [&] { remove(path); }};
    for (const auto& damage : damages) {
        damage();
        const AlertAnswer answer("OK");
        // Calls the controller directly, so the question whether to revert is not asked, and the
        // one message that comes is the failure.
        documents.revertDocument(&concert);
        EXPECT_EQ(answer.messages(), QStringList("“Live.concert” cannot be reverted."));
        ASSERT_EQ(documents.documents().size(), 1);
        // The unsaved name is still there, so the open concert must not be closed before the saved
        // one has been read.
        EXPECT_EQ(concert.concert()->getPatchAtIndex(0)->name(), "Lead");
    }
}

TEST_F(Concerts, leaveTheLayoutWithoutThePatchThatWasDeletedMeanwhile)
{
    auto& concert = newConcert();
    concert.setCurrentNode(concert.concert()->getPatchAtIndex(1));
    concert.switchToLayoutProxyNode();
    // The patch to which the layout would return is removed while the layout is edited. The
    // concert itself then becomes the current node, and not a patch that no longer belongs to it.
    concert.concert()->removeChild(concert.concert()->getPatchAtIndex(1));
    concert.restoreNode();
    EXPECT_EQ(concert.currentNode(), concert.concert());
}

TEST_F(Concerts, playOnAfterTheLayoutUnlessTheUserHasStoppedThemThere)
{
    auto& concert = newConcert();
    // Starts the playback, goes to the layout, which has to stop it, and tells whether it plays
    // again after the return.
    const auto playsAfterLayout = [&](const std::function<void()>& editLayout) {
        concert.sequencerStartWithRewind(false);
        concert.switchToLayoutProxyNode();
        EXPECT_FALSE(concert.sequencerIsPlaying());
        editLayout();
        concert.restoreNode();
        return concert.sequencerIsPlaying();
    };
    EXPECT_TRUE(playsAfterLayout([] {}));
    // The first call starts the playback in the layout and the second stops it. The state is the
    // same as before, but now the user has stopped it, and that has to be respected.
    EXPECT_FALSE(playsAfterLayout([&] {
        concert.sequencerToggleStartStop();
        concert.sequencerToggleStartStop();
    }));
}

TEST_F(Concerts, rememberTheCurrentPatchWhileTheLayoutIsEdited)
{
    auto& concert = newConcert();
    const auto pad = concert.concert()->getPatchAtIndex(1);
    concert.setCurrentNode(pad);
    concert.switchToLayoutProxyNode();
    EXPECT_EQ(concert.currentNode(), concert.layoutProxyNode());
    // A program change from a keyboard must not lead out of the layout, nor replace the patch that
    // is remembered for the return.
    concert.selectPatchWithProgramChange(0);
    EXPECT_EQ(concert.currentNode(), concert.layoutProxyNode());
    // SaveTo leaves this concert untitled, so that open() below reads the copy as a second
    // document. The copy must name the patch and not the layout as the current node.
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::SaveTo));
    concert.restoreNode();
    EXPECT_EQ(concert.currentNode(), pad);
    EXPECT_EQ(open()->currentNode()->name(), "Warm Pad");
}

TEST_F(Concerts, openWithAPatchAlsoIfTheirOwnRowWasSelected)
{
    auto& concert = newConcert();
    // The concert's own row has no sound of a patch, so after opening the first patch is selected
    // instead.
    concert.setCurrentNode(concert.concert());
    ASSERT_TRUE(concert.saveToURLForSaveOperation(path, SaveOperation::SaveTo));
    EXPECT_EQ(open()->currentNode()->name(), "Electric Piano");
}

TEST_F(Concerts, allCloseWithTheirController)
{
    int closed = 0;
    {
        // A controller of its own, which ends with the block while its two concerts are still
        // open. Each has to announce that it closes, and `closed` is declared outside so that it
        // can count them.
        WsDocumentController ending;
        ending.setTemplatePath(keyboardTemplate());
        for (int i = 0; i < 2; ++i) {
            auto* document = ending.openUntitledDocumentAndDisplay(false);
            ASSERT_TRUE(document);
            QObject::connect(document, &Document::closed, [&] { ++closed; });
        }
    }
    EXPECT_EQ(closed, 2);
}

}  // namespace
