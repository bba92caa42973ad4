/*
 * Runs a CSearchEngine over a temporary tree of plain-text loops and checks what the index holds
 * afterwards. A test adds or changes files, then indexes them with indexNow, which returns when
 * the run is over, or with startIndexing, which calls back at the end. The outcome is read through
 * names, filesWith, the counts and the state of the index file. Where a restart of the program
 * matters, a second engine is built over the same folders and has to cope with the files it finds
 * there. Record numbers begin at 1.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "kxloopmanagement/loop/CSearchEngine.h"
#include "kxloopmanagement/tests/PlainLoops.h"
#include "platform/base/Descriptor.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/FileSizeLimit.h"

using namespace loop;

namespace {

class Indexing : public testing::Test {
protected:
    // Looks the index up anew on each call, so once finishNewIndex has succeeded this gives the
    // replacement and not the former file.
    CIndexFileRef index() { return engine.findOrCreateIndexFile(loops.root()); }

    // The names of all loops in the index, with "-" before those that are gone.
    std::string names()
    {
        std::string text;
        // The "+ 1" also cuts off the slash after the root, which leaves "deep/er/b.wav" for a
        // file two folders down.
        for (const auto& record : CIndexFile::Reading(*index()).records())
            text += (text.empty() ? "" : " ") + std::string(record->isDeleted() ? "-" : "")
                + std::string(record->fileName.view().substr(loops.root().size() + 1));
        return text;
    }
    std::vector<uint32_t> filesWith(const char* keyword)
    {
        return CIndexFile::Reading(*index()).filesWithKeyword(SearchKey(keyword));
    }
    // Makes the file look changed after it was indexed.
    static void touch(const std::string& path)
    {
        // An hour ahead differs from the time noted at indexing for certain, while a file
        // rewritten within one tick of the clock could keep its old time and pass as unchanged.
        std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    }

    // Has to stand before the engine: its constructor sets the folders for index files, and
    // members are constructed in this order and destroyed in reverse.
    PlainLoops loops;
    CSearchEngine engine {PlainLoops::read};
};

}  // namespace

TEST_F(Indexing, FindsLoopsInAllFoldersAndCountsTheOthers)
{
    loops.add("a.aif", "Drums");
    loops.add("deep/er/b.wav", "Bass\nDry");
    loops.add("broken.caf", "");
    loops.add("letter.txt", "Drums");
    loops.add(".hidden/c.aif", "Drums");
    loops.add(".d.aif", "Drums");
    EXPECT_TRUE(engine.indexNow(index()));
    EXPECT_EQ(names(), "a.aif deep/er/b.wav");
    EXPECT_EQ(engine.counts().indexed, 2);
    // This is broken.caf: its extension is that of a loop, but PlainLoops::read throws for an
    // empty file. The text file and whatever begins with a dot, or lies in such a folder, are
    // passed over without being counted.
    EXPECT_EQ(engine.counts().notIndexed, 1);
    EXPECT_EQ(index()->state(), IndexState::Complete);
    EXPECT_EQ(filesWith("Dry"), (std::vector<uint32_t> {2}));
}

TEST_F(Indexing, FollowsWhatHappensToTheFiles)
{
    loops.add("a.aif", "Drums");
    const auto changing = loops.add("b.aif", "Drums");
    loops.add("c.aif", "Drums");
    engine.indexNow(index());

    loops.remove("a.aif");
    loops.add("b.aif", "Bass");
    // Without a new time the second run could take b.aif for unchanged and keep its old keyword.
    touch(changing);
    loops.add("d.aif", "Bass");
    engine.indexNow(index());
    EXPECT_EQ(names(), "-a.aif b.aif c.aif d.aif");
    EXPECT_EQ(filesWith("Bass"), (std::vector<uint32_t> {2, 4}));
    // Record 1 is still listed though a.aif is gone. A deleted record keeps its number and its
    // keywords, so whoever uses these lists must look at isDeleted as well.
    EXPECT_EQ(filesWith("Drums"), (std::vector<uint32_t> {1, 3}));

    loops.add("a.aif", "Drums");
    engine.indexNow(index());
    // The file that came back takes up its old record again; a new one would have stood fifth,
    // after d.aif.
    EXPECT_EQ(names(), "a.aif b.aif c.aif d.aif");
}

TEST_F(Indexing, KeepsTheRecordOfAFileThatCanNoLongerBeRead)
{
    const auto path = loops.add("a.aif", "Drums");
    engine.indexNow(index());
    // Empty now, so the second run tries to read it and fails. What the first run learned must
    // outlast that.
    loops.add("a.aif", "");
    touch(path);
    engine.indexNow(index());
    EXPECT_EQ(filesWith("Drums"), (std::vector<uint32_t> {1}));
    EXPECT_EQ(CIndexFile::Reading(*index()).record(1)->instrumentKeyword.view(), "Drums");
}

TEST_F(Indexing, LooksIntoEachFolderOnceThoughLinksLeadBack)
{
    loops.add("inner/a.aif", "Drums");
    // The target is resolved from inner, so this leads back to the root, and following it blindly
    // would go round without end.
    std::filesystem::create_directory_symlink("..", loops.root() + "/inner/back");
    // A second way into the same folder. Its loop must not appear again as alias/a.aif.
    std::filesystem::create_directory_symlink("inner", loops.root() + "/alias");
    std::filesystem::create_symlink("nowhere", loops.root() + "/gone.aif");
    // Opening a pipe to read it waits for someone who writes, so an indexer that tried this file
    // would hang.
    ASSERT_EQ(::mkfifo((loops.root() + "/pipe.aif").c_str(), 0600), 0);
    engine.indexNow(index());
    EXPECT_EQ(names(), "inner/a.aif");
    EXPECT_EQ(engine.counts().notIndexed, 1);
}

// In a pack of loops, a link to "/" would lead through the whole computer.
TEST_F(Indexing, SearchesNoFolderThatContainsTheLoops)
{
    loops.add("inner/a.aif", "Drums");
    loops.folder.write("private/b.aif", "Drums");
    // Leads to the parent of the root. If it were followed, private/b.aif would turn up among the
    // loops.
    std::filesystem::create_directory_symlink(loops.folder.path(), loops.root() + "/inner/more");
    std::filesystem::create_directory_symlink("/proc/self/fd", loops.root() + "/inner/open");
    // While this is open, /proc/self/fd has an entry that leads to the private folder, a way there
    // that passes through no parent of the loops. It must stay open until indexNow has returned.
    const Descriptor opened(::open((loops.folder.path() / "private").c_str(), O_PATH | O_CLOEXEC));
    engine.indexNow(index());
    EXPECT_EQ(names(), "inner/a.aif");
}

TEST_F(Indexing, DeletesOnlyWhatIsNoLoopAndOnlyWhenAsked)
{
    loops.add("broken.aif", "");
    engine.indexNow(index());
    EXPECT_TRUE(std::filesystem::exists(loops.root() + "/broken.aif"));
    engine.indexer().setDeleteNotIndexableFiles(true);
    // Trying a single file deletes nothing even with the setting on; the file goes only in the
    // next run over the folder.
    EXPECT_FALSE(engine.indexer().entryFor(loops.root() + "/broken.aif"));
    EXPECT_TRUE(std::filesystem::exists(loops.root() + "/broken.aif"));
    engine.indexNow(index());
    EXPECT_FALSE(std::filesystem::exists(loops.root() + "/broken.aif"));
}

TEST_F(Indexing, StartsADamagedIndexOver)
{
    loops.add("a.aif", "Drums");
    const auto file = index();
    engine.indexNow(file);
    {
        // As if the program had ended in the middle.
        std::fstream bytes(file->path(), std::ios::in | std::ios::out | std::ios::binary);
        // Leaves the first four bytes as they are and clears the next four, which is enough for
        // another engine to call the index damaged.
        bytes.seekp(4);
        bytes.write("\0\0\0\0", 4);
    }
    // The first engine already knows this index, so a new one is needed to judge the file by its
    // bytes, as after a restart.
    CSearchEngine later(PlainLoops::read);
    const auto damaged = later.findIndexFile(loops.root());
    ASSERT_TRUE(damaged);
    EXPECT_EQ(damaged->state(), IndexState::Damaged);
    // Indexing a damaged file builds it up again in place: the same reference becomes searchable
    // and holds a.aif once, not twice.
    EXPECT_TRUE(later.indexNow(damaged));
    EXPECT_TRUE(damaged->isSearched());
    EXPECT_EQ(CIndexFile::Reading(*damaged).records().size(), 1u);
}

TEST_F(Indexing, EndsInTheBackgroundWithANoticeHoweverItGoes)
{
    loops.add("a.aif", "Drums");
    // Atomic, since the notice can come from the indexing thread while the test is polling.
    std::atomic<int> notices = 0;
    engine.startIndexing(index(), [&] { ++notices; });
    EXPECT_TRUE(eventually([&] { return notices == 1; }));
    // Asked right after the notice, so the engine must have left its running state before it calls
    // back.
    EXPECT_FALSE(engine.isIndexing());
    EXPECT_FALSE(engine.hasIndexingFailed());
    EXPECT_EQ(index()->state(), IndexState::Complete);

    // Written before the limit begins, which could otherwise stop the test's own file too.
    loops.add("b.aif", "Drums");
    const FileSizeLimit fullDisk(0);
    engine.startIndexing(index(), [&] { ++notices; });
    EXPECT_TRUE(eventually([&] { return notices == 2; }));
    EXPECT_TRUE(engine.hasIndexingFailed());
    EXPECT_EQ(index()->state(), IndexState::Incomplete);
}

TEST_F(Indexing, PutsANewIndexInThePlaceOfTheOldOneOnlyWhenItIsComplete)
{
    loops.add("a.aif", "Drums");
    engine.indexNow(index());
    // A setting of the old index that the new one has to take over, as is checked at the end.
    index()->setEnabled(false);
    const auto former = index()->path();
    loops.add("b.aif", "Drums");
    const auto indexAnew = [&] {
        std::atomic<bool> hasEnded = false;
        engine.startNewIndex(loops.root(), [&] { hasEnded = true; });
        EXPECT_EQ(names(), "a.aif") << "as long as it is not finished";
        // The callback holds a reference to hasEnded, so the lambda must not return before it has
        // been called.
        EXPECT_TRUE(eventually([&] { return hasEnded.load(); }));
        return engine.finishNewIndex(loops.root());
    };
    {
        // The new index cannot be completed within 3000 bytes. finishNewIndex then returns false
        // and the old index stays in use.
        const FileSizeLimit fullDisk(3000);
        EXPECT_FALSE(indexAnew());
    }
    EXPECT_EQ(names(), "a.aif");
    EXPECT_TRUE(indexAnew());
    EXPECT_EQ(names(), "a.aif b.aif");
    EXPECT_FALSE(index()->isEnabled());
    EXPECT_FALSE(std::filesystem::exists(former));
    // One file is left: neither the failed attempt nor the replaced index may remain in the
    // folder.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(loops.folder.path() / "index"), {}), 1);
}

TEST_F(Indexing, PrefersTheOldIndexToANewOneThatTheProgramsEndHasInterrupted)
{
    engine.setIndexToUserDirectoryEnabled(true);
    loops.add("a.aif", "Drums");
    engine.indexNow(index());
    // One name sorts early and the other late, so the right index cannot win merely by its place
    // in the listing.
    for (const char* name : {"user/Search Index 0.txt", "user/Search Index Z.txt"}) {
        const auto interrupted = CIndexFile::create(loops.folder.path() / name, loops.root());
        interrupted->setState(IndexState::FirstIndexing);
    }
    CSearchEngine later(PlainLoops::read);
    EXPECT_EQ(later.findIndexFile(loops.root())->path(), index()->path());
    // The new engine has also removed the two interrupted files.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(loops.folder.path() / "user"), {}), 1);
}

TEST_F(Indexing, PassesOverAFileWhateverIsWrongWithIt)
{
    loops.add("a.aif", "Drums");
    loops.add("b.aif", "Drums");
    CSearchEngine other([](const std::string& path) {
        // A bad_alloc is no CException, yet it too must cost only this one file and not the run.
        // The throw leaves the whole expression with the type of its other branch.
        return path.ends_with("a.aif") ? throw std::bad_alloc() : PlainLoops::read(path);
    });
    const auto file = other.findOrCreateIndexFile(loops.root());
    EXPECT_TRUE(other.indexNow(file));
    EXPECT_EQ(other.counts().notIndexed, 1);
    EXPECT_EQ(CIndexFile::Reading(*file).records().size(), 1u);
    EXPECT_FALSE(other.indexer().entryFor(loops.root() + "/a.aif"));
}

TEST_F(Indexing, StopsWhenTheFolderIsRemoved)
{
    std::atomic<int> reads = 0;
    CSearchEngine slow([&](const std::string& path) {
        ++reads;
        // Holds the first read until the count leaves 1. The release thread raises it to 2, so a
        // later read would count 3 and go straight through.
        while (reads == 1)
            std::this_thread::yield();
        return PlainLoops::read(path);
    });
    for (int i = 0; i < 100; ++i)
        loops.add(std::to_string(i) + ".aif", "Drums");
    const auto file = slow.findOrCreateIndexFile(loops.root());
    slow.startIndexing(file, [] {});
    ASSERT_TRUE(eventually([&] { return reads == 1; }));
    // Needs a thread of its own: removeIndexFile may wait for the read that hangs, and then this
    // thread could not let it go.
    std::thread release([&] { ++reads; });
    slow.removeIndexFile(file);
    release.join();
    EXPECT_FALSE(slow.isIndexing());
    EXPECT_FALSE(std::filesystem::exists(file->path()));
    EXPECT_FALSE(slow.findIndexFile(loops.root()));
}

TEST_F(Indexing, FindsItsFilesAgainTheUsersOwnFirst)
{
    engine.setIndexToUserDirectoryEnabled(true);
    index()->setEnabled(false);
    engine.indexNow(index());
    // The name becomes "x Search Index 1.txt.bak", which contains that of an index file but has
    // more before and after it. It must not be taken for one, though its content names the right
    // folder.
    CIndexFile::create(loops.folder.write("index/x", "") + " Search Index 1.txt.bak", loops.root());
    CIndexFile::create(loops.folder.path() / "index/Search Index 2.txt", "/elsewhere");
    const auto other =
        loops.folder.write("index/Search Index 3.txt", std::string("\0\0\0\3", 4) + std::string(1060, 0));
    loops.folder.write("index/Search Index 4.txt", "short");

    CSearchEngine again(PlainLoops::read);
    // The user's own index and the one for /elsewhere, which counts although nothing was ever
    // indexed there.
    EXPECT_EQ(again.indexFiles().size(), 2u);
    EXPECT_EQ(again.findIndexFile(loops.root())->path(), index()->path());
    EXPECT_FALSE(again.findIndexFile(loops.root())->isEnabled());
    EXPECT_FALSE(std::filesystem::exists(other));
}
