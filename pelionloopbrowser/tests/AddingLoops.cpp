/*
 * Tests how loops get into the user's library, and how they are removed from it. The first group
 * calls the copying controller directly, with a panel that answers questions from a member of the
 * fixture. The second group runs real jobs with their message boxes, which AlertAnswer or an event
 * filter answers, and waits for the end of the jobs before it checks the disk and the index.
 * Several tests use the cancel callback or the moment when a box appears to change files in the
 * middle of an operation. The last test covers what the drop view accepts.
 */
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <QDirIterator>
#include <QLabel>
#include <QMimeData>
#include <QPushButton>
#include <QStandardPaths>
#include <QTest>
#include <QTimer>
#include <QUrl>

#include "pelionloopbrowser/Browser/DfDropView.h"
#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/Library/AddLoops.h"
#include "pelionloopbrowser/Library/LibraryJobs.h"
#include "pelionloopbrowser/Library/LoopFiles.h"
#include "pelionloopbrowser/tests/LoopLibrary.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/FileSizeLimit.h"

// A disk can fail while it takes what the system has held back, long after each file was written.
static bool isDiskFailing = false;
// Takes the place of the C library's function in this program, so that code which flushes a disk
// ends up here.
int syncfs(int descriptor) noexcept
{
    // A call of syncfs() by its name would come back to this function, so the system is called
    // directly.
    if (!isDiskFailing)
        return int(syscall(SYS_syncfs, descriptor));
    errno = EIO;
    return -1;
}

namespace {

// Copies without a window: the questions are answered by the test.
struct Copying : testing::Test {
    // Runs one copy to its end and returns what was copied, relative to the library. The questions
    // are those of the last call only, but progress keeps its value from one call to the next.
    QStringList copy(const QStringList& files, bool moves = false)
    {
        // Tests that never cancel leave the member empty, and calling an empty std::function would
        // throw.
        const DfCopyFilesController::Panel panel {.isCanceled = [this] { return isCanceled && isCanceled(); },
            .showProgress = [this](int percent) { progress = percent; },
            .ask =
                [this](const auto& question) {
                    questions.append(question.title);
                    return answer;
                }};
        questions.clear();
        auto copied = DfCopyFilesController(
            panel, {.files = files, .destination = loops, .moves = moves, .isForAllUsers = isForAllUsers})
                          .copyFiles()
                          .copied;
        // Cuts off the library's path and the slash after it, which leaves for instance
        // "SingleFiles/Kick.wav".
        for (auto& path : copied)
            path.remove(0, loops.size() + 1);
        return copied;
    }
    QString write(const QString& name, const QByteArray& contents = "sound") const
    {
        return OwnHome::write(library.home.user() + '/' + name, contents);
    }
    // A file that cannot be opened reads as "none", which tells it from an empty one.
    // QDir::filePath() returns absolute paths as they are, so thrownAway() can use this for files
    // outside the library.
    QByteArray read(const QString& name) const
    {
        QFile file(QDir(loops).filePath(name));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray("none");
    }
    QByteArray thrownAway(const QString& name) const { return read(library.home.user() + "/Trash/files/" + name); }
    // All that there is in the library, hidden things too.
    QStringList contents() const
    {
        QStringList names;
        // QDir::System includes links that lead nowhere. Without FollowSymlinks the iterator does
        // not enter linked folders, so a link to a folder shows as a single name, while a copied
        // folder also shows its files.
        for (QDirIterator entry(loops, QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot,
                 QDirIterator::Subdirectories);
             entry.hasNext();)
            names.append(QDir(loops).relativeFilePath(entry.next()));
        // The disk lists names in no fixed order. This sorts by character code: capitals come
        // before small letters, and "SingleFiles 2" before "SingleFiles/Kick.wav", as a space is
        // less than a slash.
        names.sort();
        return names;
    }

    // Has to stay above "loops": members are initialized in the order of their declaration, and
    // the preferences are to be asked for the folder after the test's library is set up.
    const LoopLibrary library;
    const QString loops = LBPreferences::sharedPreferences().userLoopLibraryFolder();
    // Given to each question of a copy. For a taken name, Default replaces the old item, Alternate
    // leaves the new one out, and Other keeps both by numbering the new one.
    Alert::Answer answer = Alert::Default;
    bool isForAllUsers = false;
    std::function<bool()> isCanceled;
    QStringList questions;
    int progress = 0;
};

// A folder keeps its structure but loses what is not a loop, and loops given one by one go to
// "SingleFiles". A missing file among them neither stops the copy nor raises a question.
TEST_F(Copying, KeepsFoldersAndPutsSingleLoopsTogether)
{
    write("Drums/Deep/a.wav", "one");
    write("Drums/b.aif", "two");
    write("Drums/readme.txt");
    const auto single = write("c.CAF");  // its name tells a loop only after a look into it
    const auto kick = write("Kick.wav", "three");
    // The slash at the end of "Drums/" must not lead to an empty name for the copy.
    EXPECT_EQ(copy({library.home.user() + "/Drums/", kick, single, "/gone.wav"}),
        QStringList({"Drums", "SingleFiles/Kick.wav"}));
    EXPECT_EQ(contents(),
        QStringList({"Drums", "Drums/Deep", "Drums/Deep/a.wav", "Drums/b.aif", "SingleFiles", "SingleFiles/Kick.wav"}));
    EXPECT_EQ(read("Drums/Deep/a.wav"), "one");
    EXPECT_EQ(questions, QStringList());
    EXPECT_EQ(progress, 100);

    // Here nothing at all is a loop, and the user is told. Above, the text beside real loops was
    // left out silently.
    EXPECT_EQ(copy({write("text.txt"), write("Pictures/a.png")}), QStringList());
    EXPECT_EQ(questions, QStringList("Only files in Korvan Loops format will be shown in the loop browser."));
}

// Replacing first moves the old loop to the trash. If that fails, the old loop has to survive
// under another name, here "Kick 2.wav", while the new one gets the name that was asked for.
TEST_F(Copying, KeepsAReplacedLoopThatTheTrashDoesNotTake)
{
    copy({write("Kick.wav", "old")});
    // A file where the trash folder belongs prevents that folder from being created.
    write("Trash", "a file has its name");
    answer = Alert::Default;
    EXPECT_EQ(copy({write("other/Kick.wav", "new")}), QStringList("SingleFiles/Kick.wav"));
    EXPECT_EQ(contents(), QStringList({"SingleFiles", "SingleFiles/Kick 2.wav", "SingleFiles/Kick.wav"}));
    EXPECT_EQ(read("SingleFiles/Kick 2.wav"), "old");
}

// Its disk may be unplugged.
TEST_F(Copying, ReplacesALinkThatLeadsNowhere)
{
    // No copy has created the library yet, and the link needs a folder to lie in.
    QDir().mkpath(loops);
    QFile::link("/gone/Drums", loops + "/Drums");
    write("Drums/a.wav");
    EXPECT_EQ(copy({library.home.user() + "/Drums"}), QStringList("Drums"));
    EXPECT_EQ(contents(), QStringList({"Drums", "Drums/a.wav"}));
}

// Goes through the three answers in turn. The second leaves "Kick 2.wav" behind, which is why the
// third still finds it beside the replaced "Kick.wav".
TEST_F(Copying, AsksWhatToDoWithATakenName)
{
    copy({write("Kick.wav", "old")});
    const auto other = write("other/Kick.wav", "new");
    const QStringList question("Loop name already exists");
    answer = Alert::Alternate;
    EXPECT_EQ(copy({other}), QStringList());
    EXPECT_EQ(questions, question);
    answer = Alert::Other;
    EXPECT_EQ(copy({other}), QStringList("SingleFiles/Kick 2.wav"));
    EXPECT_EQ(read("SingleFiles/Kick.wav"), "old");
    answer = Alert::Default;
    EXPECT_EQ(copy({other}), QStringList("SingleFiles/Kick.wav"));
    EXPECT_EQ(read("SingleFiles/Kick.wav"), "new");
    EXPECT_EQ(thrownAway("Kick.wav"), "old");
    EXPECT_EQ(contents(), QStringList({"SingleFiles", "SingleFiles/Kick 2.wav", "SingleFiles/Kick.wav"}));

    // Counts the line breaks in two messages that contain the name. A name with a line break must
    // not add a line, or it could pass for text of the program.
    const auto lines = [](const QString& name) {
        return DfCopyFilesController::folderIsThere(name).message.count('\n')
            + DfCopyFilesController::noLoops({name}).message.count('\n');
    };
    EXPECT_EQ(lines("Two\nnames"), lines("Two names")) << "somebody else may have chosen it";

    answer = Alert::Other;
    // The code in the name has to stay as it is, and the number goes before the extension.
    copy({write("Funk%3A Slow.wav")});  // as some downloads are named
    EXPECT_EQ(copy({write("other/Funk%3A Slow.wav")}), QStringList("SingleFiles/Funk%3A Slow 2.wav"));
}

// Others who share the library can give the name to a closed folder of the user while he is asked.
TEST_F(Copying, ReplacesOnlyTheFolderThatTheQuestionWasAbout)
{
    // The folder itself is passed on, without the file in it.
    const auto drums = QFileInfo(write("Drums/a.wav")).path();
    copy({drums});
    OwnHome::write(loops + "/Takes/solo.wav", "private");
    // Serves as a hook that runs during the copy. Once the question has been asked, it puts
    // "Takes" in the place of "Drums". It then finds no "Takes" and does nothing more. If a
    // renaming fails it cancels, and the last check fails as "solo.wav" is not there.
    isCanceled = [&] {
        if (!questions.isEmpty() && QFile::exists(loops + "/Takes"))
            return !QFile::rename(loops + "/Drums", loops + "/Former")
                || !QFile::rename(loops + "/Takes", loops + "/Drums");
        return false;
    };
    // The answer was to replace, but it was given for the former folder, so the one that now has
    // the name is left alone and nothing is copied.
    EXPECT_EQ(copy({drums}), QStringList());
    EXPECT_EQ(read("Drums/solo.wav"), "private");
}

TEST_F(Copying, NumbersALoopWhoseNameHasAPercentSign)
{
    // QString::arg() takes "%1" and "%2" for places to fill. If the number were inserted into a
    // text that already contains this name, it would land in the middle of the name.
    const auto loop = write("Funk%2C 50%1.wav");
    copy({loop});
    answer = Alert::Other;
    EXPECT_EQ(copy({loop}), QStringList("SingleFiles/Funk%2C 50%1 2.wav"));
}

// A canceled search has found no loops either, but must not end with the message that only loops
// are shown.
TEST_F(Copying, AsksNothingWhenTheUserCancelsTheSearchForLoops)
{
    write("Drums/a.wav");
    isCanceled = [] { return true; };
    EXPECT_EQ(copy({library.home.user() + "/Drums"}), QStringList());
    EXPECT_EQ(questions, QStringList());
}

TEST_F(Copying, ReplacesALinkAndNotWhatItLeadsTo)
{
    const auto linked = write("elsewhere/Drums/a.wav", "linked");
    QDir().mkpath(loops);
    // Creates a link called "Drums" in the library, so the name is taken by a link and not by a
    // folder.
    DfCreateFolderAlias(library.home.user() + "/elsewhere/Drums", loops);
    write("Drums/a.wav", "new");
    EXPECT_EQ(copy({library.home.user() + "/Drums"}), QStringList("Drums"));
    EXPECT_EQ(questions, QStringList("Folder was already added"));
    EXPECT_EQ(read("Drums/a.wav"), "new");
    // A real folder has taken the place of the link. Writing through the link would have changed
    // the folder elsewhere instead.
    EXPECT_FALSE(DfIsAliasFile(loops + "/Drums"));
    EXPECT_TRUE(QFile::exists(linked));
}

// The source and the destination are one file under two paths. Moving normally ends with deleting
// the source, which would destroy the only copy here, so the loop has to be recognized and left in
// place without a question.
TEST_F(Copying, LeavesALoopThatIsReachedThroughALink)
{
    copy({write("Kick.wav", "only one")});
    // The link is named after the library's folder, so the library can also be reached through
    // "User Loops" in the home.
    DfCreateFolderAlias(loops, library.home.user());
    EXPECT_EQ(
        copy({library.home.user() + "/User Loops/SingleFiles/Kick.wav"}, true), QStringList("SingleFiles/Kick.wav"));
    EXPECT_EQ(questions, QStringList());
    EXPECT_EQ(read("SingleFiles/Kick.wav"), "only one");
}

// Canceling takes back also what is finished already. "Kick.wav" had been replaced by then, and
// yet the old one is there again, nothing of "Drums" remains, and the originals are not deleted
// although this is a move.
TEST_F(Copying, ChangesNothingWhenTheUserCancels)
{
    copy({write("Kick.wav", "old")});
    const auto other = write("other/Kick.wav", "new");
    write("Drums/a.wav");
    write("Drums/b.wav");
    // The first copy has left 100 here, which would cancel the second one before it begins.
    progress = 0;
    isCanceled = [&] { return progress > 50; };  // the single loop is copied by then, and half of the folder
    EXPECT_EQ(copy({other, library.home.user() + "/Drums"}, true), QStringList());
    EXPECT_GT(progress, 50);
    EXPECT_EQ(contents(), QStringList({"SingleFiles", "SingleFiles/Kick.wav"}));
    EXPECT_EQ(read("SingleFiles/Kick.wav"), "old");
    EXPECT_TRUE(QFile::exists(other));
}

// The new loop has 100,000 bytes and the limit is 50,000, so writing fails in the middle of the
// file. The old loop has to be back under its name, with no partial file beside it, and the source
// must survive the move.
TEST_F(Copying, KeepsTheOldLoopWhenTheNewOneCannotBeWritten)
{
    copy({write("Kick.wav", "old")});
    const auto other = write("other/Kick.wav", QByteArray(100'000, 'x'));
    {
        const FileSizeLimit limit(50'000);
        EXPECT_EQ(copy({other}, true), QStringList());
    }
    EXPECT_EQ(questions, QStringList({"Loop name already exists", "Some loops could not be copied"}));
    EXPECT_EQ(contents(), QStringList({"SingleFiles", "SingleFiles/Kick.wav"}));
    EXPECT_EQ(read("SingleFiles/Kick.wav"), "old");
    EXPECT_TRUE(QFile::exists(other));
}

// Writing succeeds here, and only the final flush reports an error. Originals may therefore be
// deleted, and the replaced loop given up, only after the flush has succeeded.
TEST_F(Copying, MovesNothingWhenTheDiskFailsInTheEnd)
{
    copy({write("Kick.wav", "old")});
    const auto other = write("other/Kick.wav", "new");
    isDiskFailing = true;
    EXPECT_EQ(copy({other}, true), QStringList());
    // The variable is static and would make later tests fail as well.
    isDiskFailing = false;
    EXPECT_EQ(questions, QStringList({"Loop name already exists", "Some loops could not be copied"}));
    EXPECT_TRUE(QFile::exists(other));
    EXPECT_EQ(read("SingleFiles/Kick.wav"), "old");
}

// "SingleFiles" is where the library puts single loops. A folder of the user with the same name
// gets a number without a question, as replacing would throw away the loops collected there.
TEST_F(Copying, NeverReplacesTheFolderOfSingleLoops)
{
    copy({write("Kick.wav", "only one")});
    write("SingleFiles/Snare.wav", "new");
    EXPECT_EQ(copy({write("Tom.wav"), library.home.user() + "/SingleFiles"}, true),
        QStringList({"SingleFiles/Tom.wav", "SingleFiles 2"}));
    EXPECT_EQ(questions, QStringList());
    EXPECT_EQ(contents(),
        QStringList({"SingleFiles", "SingleFiles 2", "SingleFiles 2/Snare.wav", "SingleFiles/Kick.wav",
            "SingleFiles/Tom.wav"}));
}

TEST_F(Copying, TellsWhenThereCanBeNoLibrary)
{
    const auto loop = write("Kick.wav");
    // With a file at this path, the library's folder cannot be created.
    OwnHome::write(loops);  // a file in its place
    copy({loop}, true);
    EXPECT_EQ(questions, QStringList("Some loops could not be copied"));
    EXPECT_TRUE(QFile::exists(loop));
}

// A move deletes only the loops that it has copied. The text is not copied, so it stays, and with
// it the original folder.
TEST_F(Copying, DeletesWhatItHasMoved)
{
    const auto loop = write("Drums/a.wav");
    const auto text = write("Drums/readme.txt");
    copy({library.home.user() + "/Drums"}, true);
    EXPECT_FALSE(QFile::exists(loop));
    EXPECT_TRUE(QFile::exists(text));
    EXPECT_EQ(contents(), QStringList({"Drums", "Drums/a.wav"}));
}

// As whoever shares the folder with the user can do while the loops are copied.
TEST_F(Copying, LeavesWhatALinkLeadsToThatTakesAFoldersPlace)
{
    const QDir home(library.home.user());
    write("Drums/A/1.wav");
    write("Drums/A/2.wav");
    for (const auto* take : {"Takes/1.wav", "Takes/2.wav"})
        write(take, "private");
    // Runs between two files. After the first progress it renames the folder being moved, and puts
    // a link to "Takes" in its place. This succeeds once only, since "B" exists from then on.
    isCanceled = [&] {
        if (progress > 0 && QFile::rename(home.filePath("Drums/A"), home.filePath("Drums/B")))
            QFile::link(home.filePath("Takes"), home.filePath("Drums/A"));
        return false;
    };
    // Deleting the originals by their paths would now follow the link: "Drums/A/1.wav" has become
    // "Takes/1.wav". Both private files must remain, and so must the link.
    copy({home.filePath("Drums")}, true);
    EXPECT_TRUE(QFileInfo(home.filePath("Drums/A")).isSymLink());
    EXPECT_EQ(QDir(home.filePath("Takes")).entryList(QDir::Files).size(), 2);
}

// Whoever shares a folder with the user can put a closed folder of his among its loops.
TEST_F(Copying, KeepsClosedWhatOthersCannotRead)
{
    // Fixes the permissions of new files, 0644, and of new folders, 0755, whatever the tester's
    // own setting is. The former value is restored at the end.
    const auto usual = ::umask(022);
    const auto permissionsOf = [&](const std::filesystem::path& item) {
        return std::filesystem::status(item).permissions();
    };
    const std::filesystem::path home = library.home.user().toStdString();
    for (const bool isForAll : {false, true}) {
        isForAllUsers = isForAll;
        // Written again in each round, as the first one has moved most of these files away.
        for (const auto* name : {"Drums/a.wav", "Drums/Ann/Takes/1.wav", "Private/Kick.wav", "Snare.wav"})
            write(name);
        // The folder above the home is opened too. If it were closed, others could read nothing
        // below it, and the open cases could not be told from the closed ones.
        for (const auto& [name, mode] :
            {std::pair("..", 0755), {"Drums", 0777}, {"Drums/Ann/Takes", 0700}, {"Private", 0700}})
            std::filesystem::permissions(home / name, std::filesystem::perms(mode));
        QStringList paths;
        for (const auto* name : {"Drums", "Private/Kick.wav", "Snare.wav"})
            paths.append(QString::fromStdString(home / name));
        copy(paths, true);
        // Expected permissions, for a library of the user's own and for one that all users share.
        // "Takes" was closed and only found inside "Drums", so it stays closed in both. "Kick.wav"
        // was named directly: its copy is closed in the user's own library, as its folder was, but
        // open in the shared one.
        const struct {
            const char* name;
            int own, forAll;
        } copies[] {{"Drums", 0755, 0777}, {"Drums/a.wav", 0644, 0666}, {"Drums/Ann", 0755, 0777},
            {"Drums/Ann/Takes", 0700, 0700}, {"SingleFiles/Kick.wav", 0600, 0666},
            {"SingleFiles/Snare.wav", 0644, 0666}};
        for (const auto& [name, own, forAll] : copies)
            EXPECT_EQ(permissionsOf(loops.toStdString() + '/' + name), std::filesystem::perms(isForAll ? forAll : own))
                << name << (isForAll ? " for all users" : "");
        // What was open or named directly has been moved. The loop in the closed folder keeps its
        // original.
        for (const auto* moved : {"Drums/a.wav", "Private/Kick.wav"})
            EXPECT_FALSE(std::filesystem::exists(home / moved)) << moved;
        EXPECT_TRUE(std::filesystem::exists(home / "Drums/Ann/Takes/1.wav")) << "somebody else has put it there";
    }
    ::umask(usual);
}

TEST_F(Copying, LeavesWhatAMovedLinkLeadsTo)
{
    const auto loop = write("elsewhere/Drums/a.wav");
    // Returns the path of the new link, which is then moved like a folder. The library gets a real
    // copy, and the loops that the link leads to are not deleted.
    const auto link = DfCreateFolderAlias(library.home.user() + "/elsewhere/Drums", library.home.user());
    EXPECT_EQ(copy({link}, true), QStringList("Drums"));
    EXPECT_EQ(read("Drums/a.wav"), "sound");
    EXPECT_TRUE(QFile::exists(loop));
}

TEST(LoopNames, AreCutOnlyToWhatADiskTakes)
{
    // Cuts off "/loops/", which has seven characters.
    const auto shortName = [](const QString& name) {
        return DfCopyFilesController::getShortName("/loops/" + name).mid(7);
    };
    const QString telling = "CYM_120_Am_Slow_Evening_Electric_Guitar_02.wav";
    EXPECT_EQ(shortName(telling), telling);
    const QString accents(125, QChar(0xE9));  // of two bytes each
    // Bytes are counted, not characters: 1 + 125 * 2 + 4 = 255 bytes become 1 + 123 * 2 + 4 = 251.
    // The end of the name is cut by whole characters and the extension stays. The name in the next
    // check has 246 + 4 = 250 bytes and is not changed.
    EXPECT_EQ(shortName('a' + accents + ".wav"), 'a' + accents.chopped(2) + ".wav");
    EXPECT_EQ(shortName(accents.chopped(2) + ".wav"), accents.chopped(2) + ".wav");
}

// ---- With the jobs and their questions -----------------------------------------------------------------------------

struct AddingLoops : Copying {
    // Adding runs as a job, so the wait is needed before a test can check the disk or the index.
    void add(const QString& path)
    {
        looplibrary::searchEngineAddDirectories({path}, nullptr);
        LibraryJobs::shared().waitForEnd();
    }
    // Folders in the index, relative to the home, without the root of the library. A folder that
    // is linked into the library appears where it really lies, for instance as "Mine".
    QStringList indexed() const
    {
        QStringList folders;
        for (const auto& folder : LoopBrowserController::indexFilesDictionaries())
            if (folder.path != library.root())
                folders.append(QDir(library.home.user()).relativeFilePath(folder.path));
        return folders;
    }
    // As if the program had ended while it indexed this folder of the user.
    void interrupt(const QString& name) const
    {
        auto& engine = DfSearchEngineInnerWrapper::sharedInnerWrapper().engine();
        engine.setIndexToUserDirectoryEnabled(true);
        engine.findOrCreateIndexFile(enginePath(library.home.user() + '/' + name))
            ->setState(loop::IndexState::FirstIndexing);
    }
    // Neither when the program starts nor when the user has the whole library indexed again.
    static void expectNeverIndexed(const QString& recording)
    {
        DfVelvoManager::sharedVelvoManager();
        looplibrary::indexUnfinished();
        LibraryJobs::shared().waitForEnd();
        EXPECT_FALSE(sharedSEWrapper().isFileIndexed(enginePath(recording)));
        looplibrary::searchEngineReIndexAll(nullptr);
        LibraryJobs::shared().waitForEnd();
        EXPECT_FALSE(sharedSEWrapper().isFileIndexed(enginePath(recording)));
    }
    // One that the index takes.
    QString writeLoop(const QString& name) const { return write(name, silentLoop()); }
};

TEST_F(AddingLoops, UsesAFolderOfTheSameDiskWhereItLies)
{
    writeLoop("Mine/Drums Funk 01.wav");
    add(library.home.user() + "/Mine");
    EXPECT_EQ(indexed(), QStringList("Mine"));
    // A single name shows that the folder was linked and its loops were not copied.
    EXPECT_EQ(contents(), QStringList("Mine"));
    EXPECT_TRUE(DfIsAliasFile(loops + "/Mine"));

    add(library.home.user() + "/Mine");
    EXPECT_EQ(contents(), QStringList("Mine")) << "it is there already";

    write("Empty/readme.txt");
    // Presses the button of this name in the boxes that appear while the object exists, and
    // collects their messages.
    const AlertAnswer answer("OK");
    add(library.home.user() + "/Empty");
    EXPECT_EQ(answer.messages().size(), 1) << "there is no loop in it";
    EXPECT_EQ(contents(), QStringList("Mine"));
    EXPECT_EQ(indexed(), QStringList("Mine"));
}

TEST_F(AddingLoops, TellsThatTheIndexCannotBeWritten)
{
    writeLoop("Mine/Drums Funk 01.wav");
    writeLoop("Mine/Drums Funk 02.wav");
    const AlertAnswer answer("OK");
    const QString message("The loops could not be added");
    {
        const FileSizeLimit fullDisk(2000);  // an index without loops would fit
        add(library.home.user() + "/Mine");
    }
    EXPECT_EQ(answer.messages(), QStringList(message));
    EXPECT_EQ(indexed(), QStringList());

    // Nothing can be created below a device, not even by the administrator, so here the index
    // fails before its first byte.
    DfSearchEngineWrapper::setUserIndexDirectory("/dev/null/index");
    looplibrary::addLoops({library.home.user() + "/Mine"}, false, nullptr);
    LibraryJobs::shared().waitForEnd();
    // The list contains the messages of both attempts, one for each.
    EXPECT_EQ(answer.messages(), QStringList({message, message}));
    EXPECT_EQ(indexed(), QStringList());
}

TEST_F(AddingLoops, WaitsForAnAnswerThatComesLater)
{
    std::function<void(Alert::Answer)> answer;
    // Replaces the function that shows questions by one that only stores the callback for the
    // answer and returns at once. The job has to wait in ask() until the test calls it.
    const auto modal = std::exchange(LibraryJobs::showMessage, [&](const Alert&, const auto& end) { answer = end; });
    auto given = Alert::Default;
    LibraryJobs::shared().add(nullptr, [&](LibraryJob& job) { given = job.ask({.title = "Replace?"}); });
    EXPECT_TRUE(eventually([&] { return bool(answer); }));
    // A question without an answer keeps the job, and so the queue, busy.
    EXPECT_TRUE(LibraryJobs::shared().isBusy());
    answer(Alert::Other);
    LibraryJobs::shared().waitForEnd();
    EXPECT_EQ(given, Alert::Other);
    // The function is shared by later tests, which need real boxes again.
    LibraryJobs::showMessage = modal;
}

// An exception that leaves a job must end only that job. The user gets a message, and the next job
// in the queue still runs.
TEST_F(AddingLoops, GoesOnAfterADiskThatFails)
{
    const AlertAnswer answer("OK");
    LibraryJobs::shared().add(nullptr, [](LibraryJob&) {
        throw std::filesystem::filesystem_error("read", std::make_error_code(std::errc::io_error));
    });
    bool isNextDone = false;
    LibraryJobs::shared().add(nullptr, [&](LibraryJob&) { isNextDone = true; });
    LibraryJobs::shared().waitForEnd();
    EXPECT_EQ(answer.messages(), QStringList("The loops could not be added"));
    EXPECT_TRUE(isNextDone);
}

TEST_F(AddingLoops, AsksBeforeAnotherFolderOfThatNameIsReplaced)
{
    writeLoop("Mine/Drums Funk 01.wav");
    add(library.home.user() + "/Mine");
    writeLoop("other/Mine/Drums Funk 02.wav");
    {
        // Lives only in this block, so that it does not compete with the other answer below.
        const AlertAnswer refuse("Do not add this folder");
        add(library.home.user() + "/other/Mine");
        EXPECT_EQ(refuse.messages(), QStringList("Folder was already added"));
    }
    EXPECT_EQ(indexed(), QStringList("Mine"));
    const AlertAnswer replace("Replace original with new folder");
    add(library.home.user() + "/other/Mine");
    // Only the link has been exchanged. The library shows the same name as before, but the index
    // now follows the other folder, and the first one keeps its files.
    EXPECT_EQ(indexed(), QStringList("other/Mine"));
    EXPECT_EQ(contents(), QStringList("Mine"));
    EXPECT_TRUE(QFile::exists(library.home.user() + "/Mine/Drums Funk 01.wav"));
}

TEST_F(AddingLoops, MovesTheUsersOwnFolderToTheTrashWhenAnotherReplacesIt)
{
    // Written straight into the library, so "Drums" is a real folder there. Unlike a link, it
    // holds the only copy of its loops, which is why it has to go to the trash.
    OwnHome::write(loops + "/Drums/Sunday.wav", silentLoop());
    writeLoop("Downloads/Drums/Drums Funk 01.wav");
    const AlertAnswer replace("Replace original with new folder");
    add(library.home.user() + "/Downloads/Drums");
    EXPECT_EQ(contents(), QStringList("Drums"));
    EXPECT_TRUE(DfIsAliasFile(loops + "/Drums"));
    EXPECT_EQ(thrownAway("Drums/Sunday.wav"), silentLoop());
}

TEST_F(AddingLoops, ReplacesByALinkOnlyTheFolderThatTheQuestionWasAbout)
{
    OwnHome::write(loops + "/Drums/Sunday.wav");
    OwnHome::write(loops + "/Takes/solo.wav", "private");
    writeLoop("Downloads/Drums/Drums Funk 01.wav");
    // Exchanges the folders when the question appears, before the base class gets the event and
    // can press a button. The answer thus comes after the exchange.
    struct : AlertAnswer {
        using AlertAnswer::AlertAnswer;
        bool eventFilter(QObject* receiver, QEvent* event) override
        {
            if (qobject_cast<QMessageBox*>(receiver) && event->type() == QEvent::Show)
                isExchanged = QFile::rename(loops + "/Drums", loops + "/Former")
                    && QFile::rename(loops + "/Takes", loops + "/Drums");
            return AlertAnswer::eventFilter(receiver, event);
        }
        // A local class cannot use the members of the test around it, so it asks for the folder
        // itself.
        const QString loops = LBPreferences::sharedPreferences().userLoopLibraryFolder();
        bool isExchanged = false;
    } replace("Replace original with new folder");
    add(library.home.user() + "/Downloads/Drums");
    EXPECT_TRUE(replace.isExchanged);
    EXPECT_EQ(read("Drums/solo.wav"), "private");
    // "Drums" is no longer the folder that the user agreed to replace, so the new link gets a
    // number instead.
    EXPECT_TRUE(DfIsAliasFile(loops + "/Drums 2"));
}

TEST_F(AddingLoops, AddsNothingWhenEscapeAnswersTheQuestionAboutOneOfThem)
{
    writeLoop("Drums Funk 01.wav");
    const auto present = library.home.user() + "/Drums Funk 01.wav";
    // Hides the copy() of the fixture: this one uses the panel of a real job, whose questions are
    // boxes on the screen.
    const auto copy = [&](const QStringList& paths) {
        LibraryJobs::shared().add(nullptr, [&](LibraryJob& job) {
            DfCopyFilesController(job.panel(), {.files = paths, .destination = loops}).copyFiles();
        });
        LibraryJobs::shared().waitForEnd();
    };
    copy({present});
    const auto before = contents();
    writeLoop("Drums Funk 02.wav");
    // Without an interval it fires again and again while events are handled, so it also meets a
    // box that opens late.
    QTimer escape;
    QObject::connect(&escape, &QTimer::timeout, [] {
        if (auto* question = QApplication::activeModalWidget())
            QTest::keyClick(question, Qt::Key_Escape);
    });
    escape.start();
    // The question concerns only the first loop. Escape cancels the whole operation, so the second
    // one, whose name is free, is not added either.
    copy({present, library.home.user() + "/Drums Funk 02.wav"});
    EXPECT_EQ(contents(), before);
}

TEST_F(AddingLoops, UsesAFolderBesideThatOfSingleLoops)
{
    writeLoop("SingleFiles/Drums Funk 01.wav");
    add(library.home.user() + "/SingleFiles");
    // The name itself is kept for the folder of single loops, which is there although no single
    // loop was added. The link for the user's folder gets the number.
    EXPECT_EQ(contents(), QStringList({"SingleFiles", "SingleFiles 2"}));
    EXPECT_TRUE(DfIsAliasFile(loops + "/SingleFiles 2"));
    EXPECT_FALSE(DfIsAliasFile(loops + "/SingleFiles"));
}

TEST_F(AddingLoops, OffersToMoveWhatLiesOnTheDesktop)
{
    const auto desktop = QStandardPaths::writableLocation(QStandardPaths::DesktopLocation);
    const auto loop = OwnHome::write(desktop + "/Drums/Funk Drums.wav", silentLoop());
    {
        const AlertAnswer cancel("Cancel");
        // A folder on the desktop is not linked without a question, unlike others on the same
        // disk. Canceling leaves it where it is.
        add(desktop + "/Drums");
        EXPECT_EQ(cancel.messages(), QStringList("Adding Loops to the Loop Browser"));
    }
    EXPECT_TRUE(QFile::exists(loop));
    const AlertAnswer move("Move to Loops Folder");
    add(desktop + "/Drums");
    EXPECT_FALSE(QFile::exists(loop));
    EXPECT_EQ(indexed().size(), 1);
    EXPECT_EQ(read("Drums/Funk Drums.wav"), silentLoop());
}

TEST_F(AddingLoops, IndexesEverythingAnew)
{
    writeLoop("Mine/Drums Funk 01.wav");
    add(library.home.user() + "/Mine");
    OwnHome::write(
        LBPreferences::sharedPreferences().factoryLoopLibraryFolder() + "/Pack/Bass/Bass 01.wav", silentLoop());
    // Forgotten by the index only. The link in the library remains, and indexing has to find the
    // folder again through it. The pack above was never added and has to be found as well.
    sharedSEWrapper().deleteDirectory(enginePath(library.home.user() + "/Mine"));
    looplibrary::searchEngineReIndexAll(nullptr);
    LibraryJobs::shared().waitForEnd();
    EXPECT_EQ(indexed().size(), 2);
    EXPECT_EQ(LoopBrowserController::indexFilesDictionaries().size(), 2u) << "what is not in the library is forgotten";
}

TEST_F(AddingLoops, KeepsTheLoopsOfAFolderWhenTheUserCancelsIndexingItAgain)
{
    writeLoop("Mine/Drums Funk 01.wav");
    add(library.home.user() + "/Mine");
    QWidget window;
    LibraryJobs::shared().add(&window, [&](LibraryJob& job) {
        // Widgets may be used only on the main thread, while the job runs on its own.
        job.onMainThread([] {
            for (auto* widget : QApplication::allWidgets())
                if (auto* button = qobject_cast<QPushButton*>(widget); button && button->text() == "Cancel")
                    button->click();
        });
        // On failure this leaves only the lambda, which ends the job, and the test goes on to the
        // wait.
        ASSERT_TRUE(job.isCanceled());
        // Starts a new run that is canceled from the beginning. The results of the former run may
        // be dropped only when the new one is complete, so "Mine" has to stay in the index.
        job.indexFolder(library.home.user() + "/Mine", true);
    });
    LibraryJobs::shared().waitForEnd();
    EXPECT_EQ(indexed(), QStringList("Mine"));
}

TEST_F(AddingLoops, ShowsACopiedLoopAlsoWhenTheUserCancelsItsIndexing)
{
    auto& jobs = LibraryJobs::shared();
    // The first loop creates and indexes "SingleFiles", so the second one joins a folder that the
    // index knows.
    looplibrary::addLoops({writeLoop("Drums Funk 01.wav")}, false, nullptr);
    jobs.waitForEnd();

    // Presses "Cancel" as soon as the loop is copied, and the panel says that it is indexed.
    struct Canceller : QObject {
        // Called for each event that the jobs object receives, and looks at the state of the panel
        // each time. It returns false so that the events still arrive.
        bool eventFilter(QObject*, QEvent*) override
        {
            QPushButton* cancel = nullptr;
            bool isIndexing = false;
            for (auto* widget : QApplication::allWidgets()) {
                if (auto* button = qobject_cast<QPushButton*>(widget); button && button->text() == "Cancel")
                    cancel = button;
                if (const auto* label = qobject_cast<QLabel*>(widget))
                    isIndexing |= label->text() == "Adding Loops to the Loop Browser";
            }
            if (!hasPressed && cancel && isIndexing && QFile::exists(loop)) {
                hasPressed = true;
                cancel->click();
            }
            return false;
        }
        QString loop;
        bool hasPressed = false;
    } canceller;
    canceller.loop = loops + "/SingleFiles/Drums Funk 02.wav";
    jobs.installEventFilter(&canceller);
    QWidget window;
    looplibrary::addLoops({writeLoop("Drums Funk 02.wav")}, false, &window);
    jobs.waitForEnd();
    EXPECT_TRUE(canceller.hasPressed);
    // The file is in the library by now. Without an entry in the index it would lie there and
    // never be shown.
    EXPECT_TRUE(sharedSEWrapper().isFileIndexed(enginePath(canceller.loop)));
}

// Three states that the end of the program can leave: "Added" lies outside the library and has no
// link yet, "Known" lies in the library with an unfinished index, and "Next" lies there without
// any index.
TEST_F(AddingLoops, GoesOnWhereTheProgramsEndHasInterruptedIt)
{
    writeLoop("Added/Drums Funk 01.wav");
    interrupt("Added");
    const auto known = QDir(library.home.user()).relativeFilePath(loops + "/Known");
    writeLoop(known + "/Drums Funk 02.wav");
    interrupt(known);
    const auto next = QDir(library.home.user()).relativeFilePath(loops + "/Next");
    writeLoop(next + "/Drums Funk 03.wav");
    DfVelvoManager::sharedVelvoManager();  // which the browser creates first
    looplibrary::indexUnfinished();
    LibraryJobs::shared().waitForEnd();
    for (const auto& path : {library.home.user() + "/Added/Drums Funk 01.wav", loops + "/Known/Drums Funk 02.wav",
             loops + "/Next/Drums Funk 03.wav"})
        EXPECT_TRUE(sharedSEWrapper().isFileIndexed(enginePath(path))) << path.toStdString();
    // The link that was still missing is created as well.
    EXPECT_TRUE(DfIsAliasFile(loops + "/Added"));
    EXPECT_EQ(sharedSEWrapper().interruptedDirectories(), DfSearchEngineWrapper::Paths());
}

// Somebody else can put such an index there, and would read in it what lies in a private folder.
TEST_F(AddingLoops, GoesOnWithNoFolderThatAnIndexForSeveralPeopleNames)
{
    const auto recording = writeLoop("Private/Drums Funk 01.wav");
    interrupt("Private");
    // With these permissions anybody can write into the folder of indexes, so an entry there does
    // not prove that the user has chosen the folder it names.
    std::filesystem::permissions(
        LBPreferences::sharedPreferences().userLoopIndexFolder().toStdString(), std::filesystem::perms::all);
    DfVelvoManager::sharedVelvoManager();
    looplibrary::indexUnfinished();
    LibraryJobs::shared().waitForEnd();
    EXPECT_FALSE(sharedSEWrapper().isFileIndexed(enginePath(recording)));
    // No link has been created either.
    EXPECT_FALSE(contents().contains("Private"));
}

// Somebody may have sent the library.
TEST_F(AddingLoops, LeavesOutALinkToAllThatTheUserHas)
{
    const auto recording = library.home.user() + "/Private/Drums Funk 01.wav";
    writeLoop("Private/Drums Funk 01.wav");
    // The link leads to the whole home, so following it would index the recording along with
    // everything else.
    ASSERT_TRUE(QDir().mkpath(loops) && QFile::link(library.home.user(), loops + "/Beats"));
    expectNeverIndexed(recording);
}

// A band may share the library.
TEST_F(AddingLoops, LeavesOutAMatesLinkToWhatOnlyTheUserCanRead)
{
    const auto recording = writeLoop("Private/Drums Funk 01.wav");
    QFile::setPermissions(QFileInfo(recording).path(), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    ASSERT_TRUE(QDir().mkpath(loops) && QFile::link(QFileInfo(recording).path(), loops + "/Beats"));
    // Giving the link to another user is what sets this case apart from a link that the user has
    // made himself.
    if (!giveToStranger((loops + "/Beats").toStdString()))
        GTEST_SKIP() << "only the administrator can make links for others";
    expectNeverIndexed(recording);
}

TEST_F(AddingLoops, NamesTheFilesThatAreNotShown)
{
    struct : AlertAnswer {
        using AlertAnswer::AlertAnswer;
        bool eventFilter(QObject* receiver, QEvent* event) override
        {
            if (const auto* box = qobject_cast<QMessageBox*>(receiver); box && event->type() == QEvent::Show) {
                // The text has to be read while the box is shown, as the box belongs to the job
                // and not to the test.
                details += box->informativeText();
                isLinked = DfIsAliasFile(LBPreferences::sharedPreferences().userLoopLibraryFolder() + "/Mine");
            }
            return AlertAnswer::eventFilter(receiver, event);
        }
        QString details;
        bool isLinked = false;
    } answer("OK");
    writeLoop("Mine/Drums Funk 01.wav");
    // A wave file that the index does not take. It must be named in the message while the loop
    // beside it is added.
    write("Mine/Drums Funk 02.wav",
        QByteArray::fromStdString(waveFile(waveFormat(0xFFFE, 1, 24, 44100) + waveChunk("data", zeros(300)))));
    add(library.home.user() + "/Mine");
    EXPECT_TRUE(answer.details.contains("Drums Funk 02.wav")) << answer.details.toStdString();
    EXPECT_FALSE(answer.details.contains("Drums Funk 01.wav"));
    EXPECT_TRUE(answer.isLinked) << "the program may be closed while this is on the screen";
    EXPECT_EQ(indexed(), QStringList("Mine"));

    // Cleared, so that the next check sees only what the second attempt reports.
    answer.details.clear();
    add(library.home.user() + "/Mine");
    EXPECT_TRUE(answer.details.contains("Drums Funk 02.wav")) << "whoever misses it later can ask again";
}

TEST_F(AddingLoops, DeletesALoopOnlyWhenTheUserSaysYes)
{
    copy({writeLoop("Jazz Drums.wav")});
    const auto loop = loops + "/SingleFiles/Jazz Drums.wav";
    const auto remove = [](const QString& path) {
        looplibrary::removeLoop(path, nullptr);
        LibraryJobs::shared().waitForEnd();
    };
    // Escape has to count as a refusal, since deleting is the answer that cannot be the default.
    QTimer::singleShot(0, qApp, [] { QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Escape); });
    remove(loop);
    EXPECT_TRUE(QFile::exists(loop));
    const AlertAnswer yes("Yes");
    // For a file outside the library there is not even a question.
    remove(writeLoop("Elsewhere.wav"));
    EXPECT_EQ(yes.messages(), QStringList()) << "it is none of the library";
    remove(loop);
    EXPECT_FALSE(QFile::exists(loop));
}

// Others may be able to write into the folder.
TEST_F(AddingLoops, DeletesNothingElseThatTakesTheNameOfTheLoopMeanwhile)
{
    copy({writeLoop("Jazz Drums.wav")});
    const auto loop = loops + "/SingleFiles/Jazz Drums.wav";
    // When the first box appears, moves the loop aside and puts another file under its name. It
    // then accepts that box and the message that follows.
    struct Exchange : QObject {
        explicit Exchange(const QString& loop) : loop(loop) { qApp->installEventFilter(this); }
        bool eventFilter(QObject* receiver, QEvent* event) override
        {
            auto* box = qobject_cast<QMessageBox*>(receiver);
            if (!box || event->type() != QEvent::Show)
                return false;
            if (numAlerts++ == 0) {
                QFile::rename(loop, loop + " 2");
                OwnHome::write(loop, "private");
            }
            // Waits until the box handles events, as it is only just being shown here. With the
            // box as context, the click is dropped if the box is gone by then. The first button
            // other than "No" fits both the question and the message.
            QTimer::singleShot(0, box, [box] {
                for (auto* button : box->buttons())
                    if (button->text() != "No")
                        return button->click();
            });
            return false;
        }
        const QString loop;
        int numAlerts = 0;
    } exchange(loop);
    looplibrary::removeLoop(loop, nullptr);
    LibraryJobs::shared().waitForEnd();
    EXPECT_EQ(exchange.numAlerts, 2) << "the user is told";
    // "private" has seven bytes, fewer than a wave file needs for its header.
    EXPECT_EQ(QFileInfo(loop).size(), 7) << "the private file";
}

TEST(Dropping, TakesLoopsAndFoldersButNoVolume)
{
    const LoopLibrary library;
    // Builds the data of a drop from local paths, as a file manager would deliver it.
    const auto takes = [](const QStringList& paths) {
        QMimeData data;
        QList<QUrl> urls;
        for (const auto& path : paths)
            urls.append(QUrl::fromLocalFile(path));
        data.setUrls(urls);
        return DfDropView::takes(data);
    };
    const auto loop = OwnHome::write(library.home.user() + "/Drums 01.wav", silentLoop());
    const auto text = OwnHome::write(library.home.user() + "/readme.txt");
    EXPECT_TRUE(takes({loop}));
    // One folder is enough, even with a text beside it. A text alone is refused, and so is a drop
    // with a missing file in it.
    EXPECT_TRUE(takes({text, library.home.user()}));
    EXPECT_FALSE(takes({text}));
    EXPECT_FALSE(takes({loop, "/gone.wav"}));
    EXPECT_FALSE(takes({"/"}));

    QByteArray chunks;
    // Each chunk is a name of four bytes and a length of zero, so a reader has to step over 60,000
    // headers in 480,000 bytes and finds no format. The size 8 is passed because the text would
    // otherwise end at its first zero.
    for (int i = 0; i < 60'000; ++i)
        chunks += QByteArray("junk\0\0\0\0", 8);
    const auto slow =
        OwnHome::write(library.home.user() + "/slow.wav", "RIFF" + QByteArray(4, '\x7F') + "WAVE" + chunks);
    // Reading the file 1,000 times would mean 60 million headers while the mouse is held. The drop
    // is accepted although no loop has been found.
    EXPECT_TRUE(takes(QStringList(1000, slow))) << "the mouse does not wait until all are read";
}

}  // namespace
