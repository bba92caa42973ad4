/*
 * Writes FileWrapper trees to disk as package folders and checks what lies there afterwards: after
 * a normal save, a refused or killed one, and one during which somebody else renames or writes
 * things. Many tests build a package with numberedPackage(), write it, and ask numberOf() whether
 * one whole save can be read back. Former packages are cleared away on the global QThreadPool, so
 * numMembers() waits for that pool before it counts. A disk that lacks features is imitated by
 * forbid(), whose filter cannot be taken off again, so it is called on a thread or in a child
 * process that ends soon. The Band tests act as several users through fork() and setuid(), and are
 * skipped unless they start with the rights of the administrator. A returned std::error_code is
 * true when something failed, hence the many ASSERT_FALSE and EXPECT_FALSE around write().
 */
#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <QThreadPool>
#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstddef>
#include <functional>
#include <future>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <semaphore>
#include <set>
#include <thread>
#include <utility>
#include <vector>

#include "platform/base/CopyFile.h"
#include "platform/base/Descriptor.h"
#include "platform/base/Permissions.h"
#include "platform/base/ReadFile.h"
#include "platform/base/ReplaceFile.h"
#include "platform/base/WorkFolder.h"
#include "platform/model/files/FileContents.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/model/files/ReplaceFolder.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/TemporaryFolder.h"

namespace fs = std::filesystem;

namespace {

std::shared_ptr<FileWrapper> file(const QByteArray& contents)
{
    return std::make_shared<FileWrapper>(contents);
}

// An error is only recorded, since EXPECT does not end a test, and the pointer is handed on as
// read() gave it. A test that cannot go on without a package has to assert on the pointer itself.
std::shared_ptr<FileWrapper> readPackage(const fs::path& path)
{
    std::error_code error;
    auto package = FileWrapper::read(QString::fromStdString(path), error);
    EXPECT_FALSE(error) << error.message();
    return package;
}

// A package whose files all hold the number of the save.
FileWrapper numberedPackage(int number)
{
    // Makes five folders of five files, 25 in all, each 5000 bytes long: the number, with spaces
    // in front. numberOf() counts on exactly these figures, so both have to change together.
    FileWrapper package;
    for (int folder = 0; folder < 5; ++folder) {
        // All five folders are added as "folder", and add() makes the names differ: "folder",
        // "folder 2" and so on to "folder 5". Tests below use these names. The files in each are
        // called "0" to "4".
        auto members = std::make_shared<FileWrapper>();
        for (int i = 0; i < 5; ++i)
            members->add(QString::number(i), file(QByteArray::number(number).rightJustified(5000)));
        package.add("folder", members);
    }
    return package;
}

// The number that all files of the package hold, or none when the package is not whole.
std::optional<int> numberOf(const FileWrapper& package)
{
    // Equal numbers fall together in a set, so a package from a single save leaves exactly one
    // entry, and a mixture of saves 1 and 2 leaves two.
    std::set<int> numbers;
    size_t files = 0;
    for (const auto& [folder, members] : package.members())
        for (const auto& [name, member] : members->members()) {
            // A file of another length, such as one that was cut off, counts as -1. Beside whole
            // files of save 2 the set is then {-1, 2}, which is no longer a single number.
            numbers.insert(member->contents().size() == 5000 ? member->contents().trimmed().toInt() : -1);
            ++files;
        }
    // The count matters as much as the number: if one file is missing, the other 24 may all agree
    // and the package still is not whole.
    return files == 25 && numbers.size() == 1 ? std::optional(*numbers.begin()) : std::nullopt;
}

// Hidden ones too, once all that saving left behind is cleared away.
int numMembers(const fs::path& folder)
{
    // Waits for every task of the global pool, so this must not be called between the start of a
    // BusyBackground and its end(): the blocked task would never finish. Tests that count in that
    // state use the directory_iterator directly.
    QThreadPool::globalInstance()->waitForDone();
    return int(std::distance(fs::directory_iterator(folder), {}));
}

// While it lasts, no work is done in the background.
class BusyBackground {
public:
    // Blocks the pool with a task that waits for the semaphore. Tasks that are started afterwards
    // queue up behind it, which keeps former packages on the disk long enough to be counted or
    // moved.
    BusyBackground()
    {
        // With one thread allowed, a single blocked task is enough to hold back all later ones.
        m_pool.setMaxThreadCount(1);
        // The task gets its own share of the semaphore instead of a pointer to this object, so the
        // semaphore lives for as long as either of them needs it.
        m_pool.start([hasTime = m_hasTime] { hasTime->acquire(); });
    }
    ~BusyBackground()
    {
        // Needs end() to have been called, or it waits for ever. The former number of threads
        // comes back only after the queue has run empty.
        m_pool.waitForDone();
        m_pool.setMaxThreadCount(m_numThreads);
    }
    // Lets the blocked task finish. What has queued up then runs one after the other, as the limit
    // of one thread holds until the destructor.
    void end() { m_hasTime->release(); }

private:
    QThreadPool& m_pool = *QThreadPool::globalInstance();
    // Has to stay below m_pool, because members are initialised in the order of their declaration.
    // It is read before the constructor's body lowers the limit to 1, so it holds the number to go
    // back to.
    const int m_numThreads = m_pool.maxThreadCount();
    const std::shared_ptr<std::binary_semaphore> m_hasTime = std::make_shared<std::binary_semaphore>(0);
};

// Makes the system refuse these calls with that error, on this thread and those that it starts.
bool forbid(std::initializer_list<unsigned> calls, unsigned error)
{
    // The filter first loads the number of the system call, then compares it with each forbidden
    // one. Two forbidden calls give 1 + 2 * 2 + 1 = 6 instructions: the load, two pairs of
    // comparison and refusal, and the final permission.
    std::vector<sock_filter> rules {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
    for (const unsigned call : calls) {
        // On a match no instruction is skipped, so the refusal below comes next. Otherwise one is
        // skipped, which leads to the next comparison or to the permission at the end.
        rules.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1));
        // The kernel does not carry out the call and hands the low 16 bits of this value to the
        // caller as errno.
        rules.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | error));
    }
    // Calls that matched none of the comparisons end here. The kernel accepts no filter whose last
    // instruction is not a return.
    rules.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
    const sock_fprog program {.len = static_cast<unsigned short>(rules.size()), .filter = rules.data()};
    // A process without special rights may set a filter only after it has given up gaining new
    // ones, hence the order. Neither step can be undone, and the filter stays on the calling
    // thread until that ends. A test that called this on the main thread would pass the refusals
    // on to all tests after it.
    return prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 && prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
}

// Two folders cannot be exchanged at one stroke on many removable disks.
bool forbidExchange() { return forbid({SYS_renameat2}, EINVAL); }

// The name of a folder that a save of this computer has left behind; no process has that number.
std::string leftFolder() { return WorkFolder::prefix(std::numeric_limits<pid_t>::max()) + "abc"; }

void closeToOthers(const fs::path& folder) { fs::permissions(folder, fs::perms::owner_all); }

// Gives a folder the two signs by which a leftover of a save is known: the mark file inside, and
// access for its owner only. With the mode alone, as in
// aRenamedFolderIsNotTakenForOneOfAKilledSave, a folder has to stay. An existing mark is emptied.
void makeLikeThatOfASave(const fs::path& folder)
{
    std::ofstream(folder / WorkFolder::mark).flush();
    closeToOthers(folder);
}

// What a mate does while a save waits for the disk.
std::function<void()> g_duringFlush;

// The parameter tells whether two folders can be exchanged in one step. With false, the child
// process that saves calls forbidExchange() first.
class KilledSave : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(Packages, KilledSave, testing::Values(true, false),
    [](const auto& test) { return test.param ? "WithExchange" : "WithoutExchange"; });

}  // namespace

// Takes the place of the system's function.
extern "C" int syncfs(int item) noexcept
{
    // The hook is emptied before it is called, so it acts on one flush only, and a flush that it
    // causes itself does not start it again. As the function is noexcept, an exception from the
    // hook would end the program.
    if (const auto act = std::exchange(g_duringFlush, {}))
        act();
    // Asks the kernel directly, since a call of syncfs() would end up in this function again.
    return int(::syscall(SYS_syncfs, item));
}

TEST(Packages, aTreeReadsBackEqual)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path() / "Live.concert");
    FileWrapper package;
    package.add("empty", file(""));
    auto nodes = std::make_shared<FileWrapper>();
    // The name has a space and letters outside ASCII, so the test also covers the way from QString
    // to the bytes of a file name and back.
    nodes->add("S1 Grüße", file(QByteArray(100'000, 'x')));
    package.add("Nodes", nodes);
    ASSERT_FALSE(package.write(path));

    const auto read = readPackage(path.toStdString());
    ASSERT_EQ(read->members().size(), 2U);
    EXPECT_EQ(read->member("empty")->contents(), "");
    EXPECT_EQ(read->member("Nodes")->member("S1 Grüße")->contents(), QByteArray(100'000, 'x'));

    // The second package is smaller than the first. If write() filled the existing folder instead
    // of replacing it, "Nodes" would still be there and the number of members would be 2.
    FileWrapper next;
    next.add("empty", file("1"));
    ASSERT_FALSE(next.write(path));
    EXPECT_EQ(readPackage(path.toStdString())->members().size(), 1U) << "nothing stays of the old package";
    EXPECT_EQ(numMembers(folder.path()), 1) << "and nothing lies beside the new one";
}

TEST(Packages, theOldOneIsClearedAwayWhileTheUserGoesOn)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "Live.concert";
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(path)));
    EXPECT_EQ(numMembers(folder.path()), 1);

    BusyBackground background;
    EXPECT_FALSE(numberedPackage(2).write(QString::fromStdString(path)));
    EXPECT_FALSE(numberedPackage(3).write(QString::fromStdString(path))) << "nor does the next save wait";
    EXPECT_EQ(numberOf(*readPackage(path)), 3);
    // The new package and the two that were replaced. This counts without numMembers(), which
    // would wait for the pool that is still blocked.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 3);
    background.end();
    EXPECT_EQ(numMembers(folder.path()), 1);
}

TEST(Packages, theOldOneDoesNotComeBackWhenTheNewOneIsMoved)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "Live.concert";
    BusyBackground background;
    // The refusal of renameat2 sticks to the thread, so the saves run on one that ends with them.
    std::thread([&] {
        EXPECT_TRUE(forbidExchange());
        for (int number = 1; number <= 3; ++number)
            EXPECT_FALSE(numberedPackage(number).write(QString::fromStdString(path)));
    }).join();
    // The replaced packages still wait to be cleared away, and the name "Live.concert" is now
    // free. When the background work goes on, it must not take the empty place for the sign of a
    // broken save and put an old package back there.
    fs::rename(path, folder.path() / "Moved.concert");
    background.end();
    EXPECT_EQ(numMembers(folder.path()), 1);
    EXPECT_EQ(numberOf(*readPackage(folder.path() / "Moved.concert")), 3);
}

// The trash may be on a full disk, or unable to take what a mate has closed.
TEST(Packages, areKeptBesideTheNewOnesIfTheyCannotBeThrownAway)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "Piano.patch";
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(path)));
    // A file that the new package knows nothing about. It must not get lost together with the
    // former package.
    folder.write("Piano.patch/Takes/take.wav");
    // Its function for throwing away does nothing, which stands for a trash that has failed. The
    // save notices that the former package is still there and keeps it as "Piano 2.patch", with
    // the number before the ending.
    auto package = numberedPackage(2);
    package.setThrowAway([](const HeldFolder&, const fs::path&) {});
    EXPECT_FALSE(package.write(QString::fromStdString(path)));
    EXPECT_EQ(numMembers(folder.path()), 2);
    EXPECT_EQ(numberOf(*readPackage(path)), 2);
    EXPECT_TRUE(fs::exists(folder.path() / "Piano 2.patch/Takes/take.wav"));
    EXPECT_TRUE(fs::exists(folder.path() / "Piano 2.patch/folder/1"));

    package.setThrowAway([](const HeldFolder& former, const fs::path& name) { former.remove(name); });
    // Now the former package is really removed, so no "Piano 3.patch" appears. The two items are
    // the new package and the one kept from the save before.
    EXPECT_FALSE(package.write(QString::fromStdString(path)));
    EXPECT_EQ(numMembers(folder.path()), 2);
}

TEST(Packages, namesFitEveryDiskAndDiffer)
{
    FileWrapper folder;
    EXPECT_EQ(folder.add("Lead", file("")), "Lead");
    // Some disks do not tell capitals from small letters, so "lead" counts as taken once there is
    // "Lead". The number goes on across both spellings, which makes the next one "Lead 3".
    EXPECT_EQ(folder.add("lead", file("")), "lead 2");
    EXPECT_EQ(folder.add("Lead", file("")), "Lead 3");
    EXPECT_EQ(folder.add("..", file("")), "_");
    // With its slash replaced the name stays a single item inside the folder, instead of leading
    // to the one above.
    EXPECT_EQ(folder.add("../a", file("")), ".._a");
    // The slash, the colon, both quotes and the question mark each become "_", and the dots at the
    // end go together with the space before them.
    EXPECT_EQ(folder.add("AC/DC: \"Why?\" ...", file("")), "AC_DC_ _Why__") << "USB sticks refuse those signs";
    EXPECT_EQ(folder.add("2 ", file("")), "2") << "and a space at the end";
    const auto longName = folder.add(QString("ü").repeated(300), file(""));
    // The limit is 255 bytes, not letters. An "ü" takes two bytes in UTF-8 and must not be cut in
    // half, so 127 of them fit: 254 bytes.
    EXPECT_EQ(longName.toUtf8().size(), 254);
    const auto next = folder.add(QString("ü").repeated(300), file(""));
    // The same long name once more. The letters have to make room for the " 2", since a number
    // that was added and then cut off would leave two equal names.
    EXPECT_TRUE(next.endsWith("ü 2"));
    EXPECT_EQ(FileWrapper::fileName(QString("x").repeated(20'000'000)).size(), 255) << "at once";

    const TemporaryFolder disk;
    ASSERT_FALSE(folder.write(QString::fromStdString(disk.path() / "names")));
    // The nine calls of add() above must give nine files. Had the disk taken two of the names for
    // the same one, fewer would come back.
    EXPECT_EQ(readPackage(disk.path() / "names")->members().size(), 9U);
}

// Some file systems store "é" as "e" and an accent. Each of many patches looks for its folder.
TEST(Packages, findEachOfManyMembersByAnotherSpelling)
{
    constexpr int count = 30'000;
    FileWrapper package;
    for (int i = 0; i < count; ++i)
        package.insert(QString::fromUtf8("\u00e9%1").arg(i), file(QByteArray::number(i)));
    // The clock starts after the package has been filled, so that only the search counts.
    const auto start = std::chrono::steady_clock::now();
    int numFound = 0;
    for (int i = 0; i < count; ++i) {
        // The members were inserted with "é" as one character, and are sought as "e" followed by a
        // combining accent. Unicode treats both as equivalent, but their bytes differ.
        const auto member = package.memberWithEquivalentName(QString::fromUtf8("e\u0301%1").arg(i));
        // The contents show that it is the right member and not just one that begins alike, such
        // as "é10" for "é1".
        numFound += member && member->contents().toInt() == i;
    }
    EXPECT_EQ(numFound, count);
    // Comparing each of the 30,000 names with each member would take up to 900 million
    // comparisons. The generous limit tells that apart from an index without failing on a slow
    // computer.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20)) << "one by one takes minutes";
}

// It could be one of the user's own that a link leads to, whoever has made that.
TEST(Packages, doNotReplaceAFolderOfAnotherKind)
{
    const TemporaryFolder folder;
    const auto diary = folder.write("Documents/diary.txt", "secret");
    // Two ways in which a folder of another kind can have the name of a package: through a link,
    // and as a real folder.
    const auto link = folder.path() / "Live.concert", taken = folder.path() / "Taken.concert";
    fs::create_directory_symlink("Documents", link);
    fs::copy(fs::path(diary).parent_path(), taken);
    for (const auto& place : {link, taken})
        EXPECT_EQ(numberedPackage(1).write(QString::fromStdString(place)), std::errc::file_exists);
    // This package has a member called "diary.txt" too. One name in common must not be enough to
    // take the folder for an earlier save of the package.
    auto withFileOfSameName = numberedPackage(1);
    withFileOfSameName.addFromDisk(folder.write("Gig.concert/diary.txt", "a stranger's"));
    EXPECT_EQ(withFileOfSameName.write(QString::fromStdString(link)), std::errc::file_exists);
    EXPECT_TRUE(fs::exists(diary) && fs::exists(taken / "diary.txt"));
    // "Documents", the link, "Taken.concert" and "Gig.concert", so the refused saves have left
    // nothing of their own.
    EXPECT_EQ(numMembers(folder.path()), 4);
}

// Whoever shares the folder can have given it that name.
TEST(Packages, keepAFileOfTheUserThatHasTheirName)
{
    const TemporaryFolder folder;
    const auto diary = folder.write("Live.concert", "secret");
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(diary)));
    // The file has made way as "Live 2.concert", and the package has got the name that was asked
    // for.
    EXPECT_EQ(numMembers(folder.path()), 2);
    EXPECT_EQ(numberOf(*readPackage(diary)), 1);
    EXPECT_EQ(contentsOfFile(QString::fromStdString(folder.path() / "Live 2.concert")), "secret");
}

TEST(Packages, aFailedSaveSaysSoAndChangesNothing)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "a";
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(path)));

    EXPECT_TRUE(numberedPackage(2).write(QString::fromStdString(folder.path() / "missing" / "a")));
    // The administrator can write despite the mode, so for him this save would succeed.
    if (geteuid() != 0) {
        // In a folder with mode 0500 nothing can be created or renamed. The mode is set back right
        // after the save, as otherwise the temporary folder could not be emptied either.
        fs::permissions(folder.path(), fs::perms::owner_read | fs::perms::owner_exec);
        EXPECT_TRUE(numberedPackage(2).write(QString::fromStdString(path)));
        fs::permissions(folder.path(), fs::perms::owner_all);
    }
    EXPECT_EQ(numberOf(*readPackage(path)), 1);
    std::error_code error;
    EXPECT_FALSE(FileWrapper::read(QString::fromStdString(folder.path() / "none"), error));
    EXPECT_EQ(error, std::errc::no_such_file_or_directory);
}

// What the file system shows of an item without following a link.
struct stat itemAt(const fs::path& path)
{
    // The braces fill it with zeros, so a failed lstat() gives defined values besides the failed
    // expectation.
    struct stat item {};
    EXPECT_EQ(lstat(path.c_str(), &item), 0) << path;
    return item;
}

TEST(Packages, areNotReplacedWhenSomebodyElseHasJustSavedThem)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "Song.package";
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(path)));
    // The function given to setMayReplace() has the last word on the replacement. Here it refuses,
    // and the save has to undo what it did and report operation_canceled.
    auto package = numberedPackage(2);
    package.setMayReplace([](const HeldFolder&) { return false; });
    EXPECT_EQ(package.write(QString::fromStdString(path)), std::errc::operation_canceled);
    EXPECT_EQ(numberOf(*readPackage(path)), 1);
    // Counts without waiting for the pool: a cancelled save has to take its own folder away before
    // write() returns.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1) << "nothing is left behind";

    // The function returns the raised counter, which is 1 and thus counts as consent. It must be
    // asked just once in a save.
    int looks = 0;
    package.setMayReplace([&](const HeldFolder&) { return ++looks; });
    EXPECT_FALSE(package.write(QString::fromStdString(path)));
    EXPECT_EQ(looks, 1) << "each may read all files";

    package.setMayReplace([](const HeldFolder& former) { return former.isOpen(); });
    // Once the package is renamed, nothing lies at the path. The function is asked all the same,
    // gets a HeldFolder that is not open and so says no.
    const auto moved = folder.path() / "Moved.package";
    fs::rename(path, moved);
    EXPECT_EQ(package.write(QString::fromStdString(path)), std::errc::operation_canceled);
    EXPECT_EQ(numMembers(folder.path()), 1) << "nothing takes the place of one that has gone";
}

// In a shared folder, others can rename what they can neither read nor delete.
class ExchangedMeanwhile : public testing::TestWithParam<bool> {
protected:
    // Saves a package, and calls `exchange` when it is written, but not yet in its place.
    std::error_code save(const std::function<void()>& exchange)
    {
        std::error_code error;
        // Without exchange the filter has to be set, and it would stay on the main thread. The
        // references stay valid because join() comes before the return.
        std::thread([&] {
            if (!GetParam())
                EXPECT_TRUE(forbidExchange());
            const auto target = behindLinks(path, error);
            // The item that now lies at the target is looked up before the function runs, since
            // arguments are evaluated first. What exchange() does therefore happens between the
            // look at the former package and its replacement, which is the moment these tests are
            // about.
            error = replaceFolder(target, target.folder.item(target.name), [&](const fs::path& fresh, FormerItems&) {
                // The least that replaceFolder() can put in place: a folder with an empty file
                // "new", by which a test recognises it.
                fs::create_directory(fresh);
                std::ofstream(fresh / "new");
                exchange();
                return std::error_code();
            });
        }).join();
        return error;
    }

    // Has to stay above `path`, which is built from it.
    const TemporaryFolder folder;
    const fs::path path = folder.path() / "Live.concert";
};
INSTANTIATE_TEST_SUITE_P(Packages, ExchangedMeanwhile, testing::Values(true, false),
    [](const auto& test) { return test.param ? "WithExchange" : "WithoutExchange"; });

// The mate gives the package its name back, and then moves that folder into it.
TEST(Packages, theirFolderIsKeptThatHadTheNameOfAPackageForAMoment)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "Live.concert", takes = folder.path() / "Takes";
    folder.write("Takes/take.wav");
    fs::create_directory(path);
    fs::permissions(path, fs::perms(0777));
    // Swaps the two names in one step, so a second call restores the first state. It is called
    // once when the new package has been written and once from syncfs(), while the save waits for
    // the disk.
    const auto exchange = [&] { ::renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, takes.c_str(), RENAME_EXCHANGE); };
    std::error_code error;
    // The target is looked up while the name still belongs to the package, so the save begins with
    // the right folder in mind.
    const auto target = behindLinks(path, error);
    const auto write = [&](const fs::path& fresh, FormerItems&) {
        fs::create_directory(fresh);
        exchange();
        // Only set now, so that the first flush after the writing triggers it.
        g_duringFlush = exchange;
        return std::error_code();
    };
    // Plays the mate's last move: with the names back in order, "Takes" goes into the former
    // package, which is about to be cleared away. The function agrees to the replacement only if
    // that move worked.
    const auto moveTakes = [&](const HeldFolder& former) { return !target.folder.moveTo(former, "Takes"); };
    EXPECT_FALSE(replaceFolder(target, target.folder.item(target.name), write, moveTakes));
    // The new package and "Takes". The latter has to come out of the former package again instead
    // of vanishing with it.
    EXPECT_EQ(numMembers(folder.path()), 2);
    EXPECT_TRUE(fs::exists(takes / "take.wav"));
}

// Who shares the folder could otherwise have the new one opened to himself.
TEST(Packages, stayClosedThoughAnOpenFolderHasTheirNameForAMoment)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "Live.concert", open = folder.path() / "Open";
    const auto exchange = [&] { ::renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, open.c_str(), RENAME_EXCHANGE); };
    const auto exchanging = [&] {
        // A deferred call runs on the thread that first asks for the result, which is when the
        // save comes to this file. That places the exchange exactly between the writing of two
        // members.
        auto contents = std::async(std::launch::deferred, [&] { return exchange(), QByteArray("written"); });
        return std::make_shared<FileWrapper>(contents.share());
    };
    // Both folders hold a file "solo": mode 0600 in the package and 0666 in "Open". The first
    // letter of the path decides which one it gets.
    for (const auto* file : {"Live.concert/solo", "Open/solo"})
        fs::permissions(folder.write(file), fs::perms(file[0] == 'L' ? 0600 : 0666));
    // The names sort in the order in which they are added. "first" swaps the folders, "solo" is
    // written while "Open" has the name of the package, and "then" swaps them back.
    FileWrapper package;
    package.add("first", exchanging());
    package.add("solo", file("secret"));
    package.add("then", exchanging());
    EXPECT_FALSE(package.write(QString::fromStdString(path)));
    EXPECT_EQ(contentsOfFile(QString::fromStdString(path / "solo")), "secret");
    // The mode has to come from the former package. 0666 would mean that it was read from the
    // folder that had its name for a moment.
    EXPECT_EQ(itemAt(path / "solo").st_mode & 0777, 0600U);
}

TEST_P(ExchangedMeanwhile, theFolderInThePlaceOfAPackageStays)
{
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(path)));
    const auto diary = fs::path(folder.write("Private/diary.txt", "secret")).parent_path();
    // During the first save "Private" takes the place of the package. The save finds another
    // folder than the one it had looked at and gives up.
    EXPECT_EQ(save([&] {
        fs::rename(path, folder.path() / "former");
        fs::rename(diary, path);
    }),
        std::errc::operation_canceled);
    // Now "Private" lies at the path from the start and is moved away during the save. A place
    // that has become empty counts as a change too.
    EXPECT_EQ(save([&] { fs::rename(path, diary); }), std::errc::operation_canceled);
    // The reverse: the path is empty when the save begins, and "Private" appears there before the
    // new package is put in place. Afterwards there are "former" and "Private" at the path, which
    // makes two items.
    EXPECT_EQ(save([&] { fs::rename(diary, path); }), std::errc::operation_canceled);
    EXPECT_EQ(numMembers(folder.path()), 2) << "nothing is left behind";
    EXPECT_TRUE(fs::exists(path / "diary.txt"));
}

// Many leftovers make a save slow that has already looked at the former package.
TEST(Packages, areReplacedOnlyIfTheyAreThoseThatWereLookedAt)
{
    constexpr int numLeft = 3000;
    const TemporaryFolder folder;
    const auto path = folder.path() / "Live.concert", diary = folder.path() / "Private";
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(path)));
    // Called for its wait only, so that no earlier task disturbs the counting below.
    numMembers(folder.path());
    folder.write("Private/diary.txt", "secret");
    for (int i = 0; i < numLeft; ++i) {
        const auto left = folder.path() / (leftFolder() + std::to_string(i));
        fs::create_directory(left);
        makeLikeThatOfASave(left);
    }
    std::jthread mate([&](const std::stop_token& end) {
        const auto numItems = [&] { return std::distance(fs::directory_iterator(folder.path()), {}); };
        // At first there are 3000 leftovers, the package and "Private", 3002 items. A lower number
        // shows that the save has begun to clear up, and so is under way. The stop request ends
        // the loop if the number never falls.
        while (!end.stop_requested() && numItems() >= numLeft + 2) {}
        fs::rename(path, folder.path() / "former");
        fs::rename(diary, path);
    });
    const auto error = numberedPackage(2).write(QString::fromStdString(path));
    mate.request_stop();
    mate.join();
    // The save had looked at the former package before the mate put "Private" in its place, so it
    // must not replace what it finds there now.
    EXPECT_EQ(error, std::errc::operation_canceled);
    numMembers(folder.path());
    EXPECT_TRUE(fs::exists(path / "diary.txt"));
}

TEST_P(ExchangedMeanwhile, theFolderWithTheNameOfASavesOwnStays)
{
    // "Private" has a folder "new" inside, as the save's own working folder has, so that its
    // layout does not give it away.
    const auto diary = folder.write("Private/new/diary.txt", "secret");
    fs::path work;
    EXPECT_FALSE(save([&] {
        // Finds the working folder of the running save by its prefix, moves it away and gives its
        // name to "Private".
        for (const auto& item : fs::directory_iterator(folder.path()))
            if (item.path().filename().native().starts_with(WorkFolder::prefix()))
                work = item.path();
        fs::rename(work, folder.path() / "away");
        fs::rename(folder.path() / "Private", work);
    }));
    // Clearing up in the background could still delete "Private" by its name, so the check waits
    // for it.
    numMembers(folder.path());
    EXPECT_TRUE(fs::exists(work / "new/diary.txt"));
    // The new package arrives nonetheless, which means that the save has followed the folder that
    // it made and not the name.
    EXPECT_TRUE(fs::exists(path / "new"));
}

TEST(Packages, ofStrangersAreReadOnlyIfTheyFitIntoTheMemory)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path() / "package");
    folder.write("package/Nodes/base.plist", "1");
    const auto video = folder.write("package/Nodes/video.mov");
    // 2^42 bytes are 4 TiB. The file system notes only the length, so this takes neither time nor
    // room.
    fs::resize_file(video, int64_t(1) << 42);  // all of it hole
    std::error_code error;
    EXPECT_FALSE(FileWrapper::read(path, error));
    EXPECT_EQ(error, std::errc::file_too_large);
    EXPECT_FALSE(FileWrapper::read(QString::fromStdString(video), error));

    // The function sees the path inside the package, with slashes. What it declines is left out
    // before the size is judged, so the rest can be read despite the huge file.
    const auto rest = FileWrapper::read(path, error, [](const QString& member) { return member != "Nodes/video.mov"; });
    ASSERT_TRUE(rest) << error.message();
    EXPECT_EQ(rest->member("Nodes")->members().size(), 1U);
}

TEST(Packages, areNotLostWhenTheirPlaceIsTakenBeforeTheyArePutBack)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "Live.concert";
    const fs::path diary = folder.write("Private/diary.txt", "secret");
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(path)));
    auto package = numberedPackage(2);
    package.setMayReplace([&](const HeldFolder&) {
        fs::rename(path, folder.path() / "new");
        fs::rename(diary.parent_path(), path);
        return false;
    });
    EXPECT_TRUE(package.write(QString::fromStdString(path)));
    // Looks at any depth, because the test does not care where the former package is kept, only
    // that it still is there.
    const auto isThere = [&](const char* name) {
        const fs::recursive_directory_iterator items(folder.path());
        return std::ranges::any_of(items, [&](const auto& item) { return item.path().filename() == name; });
    };
    EXPECT_TRUE(isThere("diary.txt"));
    // The new package has a "folder 5" too. Once it is gone, one that is found can only belong to
    // the former package.
    fs::remove_all(folder.path() / "new");
    EXPECT_TRUE(isThere("folder 5")) << "the package";
}

TEST(Packages, areWrittenOnlyIfTheyCanBeReadAgain)
{
    const TemporaryFolder folder;
    const auto save = [&](const FileWrapper& package) {
        return package.write(QString::fromStdString(folder.path() / "package"));
    };
    FileWrapper large;
    // 2^28 bytes are 256 MiB, so five parts make 1280 MiB together. The save has to refuse this
    // before somebody ends up with a package that cannot be opened again.
    const QByteArray part(1 << 28, 'x');
    for (int i = 0; i < 5; ++i)
        large.add("part", file(part));
    EXPECT_EQ(save(large), std::errc::file_too_large);

    for (const int depth : {64, 65}) {
        // Begins with an empty folder and wraps it `depth` times in another one. With 64 the save
        // succeeds, with 65 it fails.
        auto deep = std::make_shared<FileWrapper>();
        for (int i = 0; i < depth; ++i) {
            auto outer = std::make_shared<FileWrapper>();
            outer->add("set", deep);
            deep = outer;
        }
        EXPECT_EQ(bool(save(*deep)), depth > 64);
        std::error_code error;
        // In the second round this still reads the package with depth 64, which the refused save
        // must have left alone.
        EXPECT_TRUE(FileWrapper::read(folder.path() / "package", error)) << error.message();
    }
}

TEST(Packages, takeAlongWhatStaysOnTheDiskAsItIs)
{
    const TemporaryFolder folder;
    const auto package = folder.path() / "Live.concert";
    const auto secret = folder.write("secret", "key");
    folder.write("Live.concert/new", "0");
    const auto video = folder.write("Live.concert/Videos/intro.mov", "film");
    // The file holds "film" and then a hole up to 4 TiB. Copying it byte by byte would never end
    // within the test, and would fill the disk.
    fs::resize_file(video, int64_t(1) << 42);
    fs::permissions(video, fs::perms::owner_read);
    // 16 MiB of real data, so that a copy takes long enough to be reported.
    folder.write("Live.concert/Videos/song.wav", std::string(size_t(1) << 24, 'x'));
    fs::create_symlink("../secret", package / "Videos" / "link");
    ASSERT_EQ(mkfifo((package / "Videos" / "pipe").c_str(), 0600), 0);
    // Mode 0500 comes last, as nothing could be put into the folder by its owner afterwards. The
    // save has to cope with it and keep the mode.
    fs::permissions(package / "Videos", fs::perms::owner_read | fs::perms::owner_exec);

    FileWrapper next;
    next.add("new", file("1"));
    next.addFromDisk(package / "Videos");
    const auto former = itemAt(video).st_ino;
    // The first round replaces the package that the videos come from, and the second writes a copy
    // beside it. In its own place the files can go along as they are, elsewhere they have to be
    // copied.
    for (const auto* name : {"Live.concert", "Copy.concert"}) {
        const auto path = folder.path() / name;
        QStringList copied;
        ASSERT_FALSE(next.write(QString::fromStdString(path), nullptr,
            [&](const QString& file, int percent) { copied.append(QString("%1 %2 %").arg(file).arg(percent)); }));
        EXPECT_EQ(copied.isEmpty(), path == package);
        // For an empty list this asks for the item at -1, for which value() returns an empty
        // string instead of failing.
        EXPECT_EQ(copied.value(copied.size() - 1), path == package ? "" : "song.wav 100 %")
            << "the user may have to wait";
        EXPECT_EQ(itemAt(path / "Videos").st_mode & 07777, 0500U);
        const auto copy = itemAt(path / "Videos/intro.mov");
        EXPECT_EQ(copy.st_ino == former, path == package) << "two concerts that stay do not share a file";
        EXPECT_EQ(copy.st_mode & 07777, 0400U);
        EXPECT_EQ(copy.st_size, int64_t(1) << 42);
        // st_blocks counts units of 512 bytes, so the file may take up less than 50 KiB, although
        // its length is 4 TiB.
        EXPECT_LT(copy.st_blocks, 100) << "a hole takes no room";
        EXPECT_EQ(std::ifstream(path / "Videos/intro.mov").get(), 'f');
        EXPECT_EQ(fs::read_symlink(path / "Videos/link"), "../secret");
        EXPECT_TRUE(S_ISFIFO(itemAt(path / "Videos/pipe").st_mode));
    }
    // "secret", "Live.concert" and "Copy.concert".
    EXPECT_EQ(numMembers(folder.path()), 3);
}

#ifdef __x86_64__  // others do not have all of these calls
// Such as USB sticks. File systems report a missing feature with different errors.
class DiskWithoutLinksAndPermissions : public testing::TestWithParam<unsigned> {
protected:
    static bool forbidWhatItLacks()
    {
        // Both the older calls and those ending in "at" are refused, since a library may use
        // either. The error comes from the test's parameter, and the save has to treat all three
        // alike.
        return forbid({SYS_chmod, SYS_fchmod, SYS_fchmodat, SYS_chown, SYS_fchown, SYS_fchownat, SYS_utimensat,
                          SYS_link, SYS_linkat, SYS_symlink, SYS_symlinkat, SYS_mknod, SYS_mknodat},
            GetParam());
    }
    const TemporaryFolder folder;
};
INSTANTIATE_TEST_SUITE_P(Packages, DiskWithoutLinksAndPermissions, testing::Values(EPERM, EOPNOTSUPP, ENOSYS));

TEST_P(DiskWithoutLinksAndPermissions, takesTheFilesOfAPackage)
{
    fs::permissions(folder.write("old/Videos/intro.mov", "film"), fs::perms::owner_read);
    fs::create_symlink("intro.mov", folder.path() / "old/Videos/link");
    FileWrapper next;
    next.addFromDisk(folder.path() / "old/Videos");
    std::thread([&] {
        EXPECT_TRUE(forbidWhatItLacks());
        EXPECT_FALSE(next.write(QString::fromStdString(folder.path() / "new")));
    }).join();
    const auto package = readPackage(folder.path() / "new");
    ASSERT_TRUE(package);
    const auto videos = package->member("Videos");
    // The link is left out, as this disk can hold none, and that does not make the save fail. The
    // video is there because it could be copied.
    ASSERT_EQ(videos->members().size(), 1U);
    EXPECT_EQ(videos->member("intro.mov")->contents(), "film");
}

// Somebody copies a video into the package, edits a text there, and has a third file open since long.
TEST(Packages, takeAlongWhatIsWrittenMeanwhileOnADiskWithoutHardLinks)
{
    const TemporaryFolder folder;
    const auto package = folder.path() / "Live.concert";
    const auto text = folder.write("Live.concert/set.txt", "old");
    // Stays open for the whole test. Whatever is written through it goes into this very file,
    // wherever the file is moved.
    std::ofstream video(folder.write("Live.concert/Videos/intro.mov", "film"), std::ios::app);
    const auto log = folder.write("Live.concert/log.txt", "1");
    std::ofstream laterInLog(log, std::ios::app);
    // The two files look as if nobody had touched them for an hour. That one of them is still open
    // cannot be seen from its time.
    for (const auto& item : {text, log})
        fs::last_write_time(item, fs::last_write_time(item) - std::chrono::hours(1));
    folder.write("Live.concert/0", "1");
    FileWrapper next;
    next.add("0", file("2"));
    next.addFromDisk(package / "Videos");
    next.addFromDisk(text);
    next.addFromDisk(log);
    // Called when the files have been taken along, which without hard links cannot be done by
    // giving them a second name. The text and the video change only now, and the new package still
    // has to get these changes.
    next.setMayReplace([&](const HeldFolder& former) {
        std::ofstream(former.path() / "set.txt") << "new";
        return bool(video << " goes on" << std::flush);
    });
    std::thread([&] {
        EXPECT_TRUE(forbid({SYS_link, SYS_linkat}, EPERM));
        EXPECT_FALSE(next.write(QString::fromStdString(package)));
    }).join();
    // Written after the save. The file in the package must be the one that the mate has open:
    // "film", " goes on" and " and ends" make 4 + 8 + 9 = 21 bytes.
    video << " and ends" << std::flush;
    EXPECT_EQ(fs::file_size(package / "Videos/intro.mov"), size_t(video.tellp()));
    EXPECT_EQ(std::ifstream(package / "set.txt").get(), 'n');
    // The same for the file that had been quiet for an hour: "1" and "2" make two bytes only if no
    // copy has taken its place.
    laterInLog << "2" << std::flush;
    EXPECT_EQ(fs::file_size(package / "log.txt"), 2U);
}

TEST(Packages, sayWhenTheDiskRefusesTheNameOfAFile)
{
    const TemporaryFolder folder;
    const auto errorFor = [&](const char* name) {
        // Made before the filter is set, as it would otherwise be refused as well.
        fs::create_directories(folder.path() / "from" / name);
        std::error_code error;
        std::thread([&] {
            EXPECT_TRUE(forbid({SYS_mkdirat}, ENOENT));
            error = copyItem(folder.path() / "from" / name, folder.path() / name);
        }).join();
        return error;
    };
    // Both names meet the same refusal, ENOENT. For a name with signs that some disks do not
    // accept, the error is turned into one about the name; for a plain name it stays what it was.
    EXPECT_EQ(errorFor("Set 1: Intro?"), std::errc::illegal_byte_sequence);
    EXPECT_EQ(errorFor("Set 1"), std::errc::no_such_file_or_directory);
}

// As on a disk that runs full: the save can make its first folder, but none inside it.
TEST(Packages, aSaveThatCanOnlyBeginSaysSo)
{
    const TemporaryFolder folder;
    std::thread([&] {
        EXPECT_TRUE(forbid({SYS_mkdirat}, ENOSPC));
        EXPECT_EQ(numberedPackage(1).write(QString::fromStdString(folder.path() / "a")), std::errc::no_space_on_device);
    }).join();
    // Counts hidden items too and does not wait for the pool, so the first folder has to be gone
    // by the time write() has returned.
    EXPECT_TRUE(fs::is_empty(folder.path()));
}

TEST_P(DiskWithoutLinksAndPermissions, takesANewFileInPlaceOfAnOldOne)
{
    const auto path = folder.write("song.mid", "old");
    for (const mode_t mode : {0700, 0777}) {
        fs::permissions(folder.path(), fs::perms(mode));
        // The mode as a decimal number, "448" for 0700 and "511" for 0777. As the texts differ,
        // the second round cannot pass with what the first one wrote.
        const auto text = QByteArray::number(mode);
        std::thread([&] {
            EXPECT_TRUE(forbidWhatItLacks());
            EXPECT_FALSE(replaceFile(path, text.toStdString()));
        }).join();
        EXPECT_EQ(readPackage(path)->contents(), text);
    }
}
#endif

TEST(Packages, takeFilesOfTheUserAlongUnderTheirOwnNames)
{
    const TemporaryFolder folder;
    // Two names differ only in their capitals, one has a sign that add() would replace, and two
    // hold bytes that are not valid UTF-8. These two differ in a single byte, so they would become
    // the same if unreadable bytes were simply replaced.
    const std::set<std::string> names {"Notes.txt", "notes.txt", "why?.txt", "gr\xfc\xdf.txt", "gr\xe4\xdf.txt"};
    FileWrapper next;
    next.add("lead", file(""));
    for (const auto& name : names)
        next.addFromDisk(folder.write("old/" + name, name));
    // "Lead" meets the "lead" of the package itself, and the file below has the name of one
    // already taken along. These two are the only ones that get a number.
    next.addFromDisk(folder.write("old/Lead", "the user's"));
    next.addFromDisk(folder.write("elsewhere/gr\xfc\xdf.txt", ""));
    const auto isNumbered = [](const auto& member) { return member.first.back().isDigit(); };
    EXPECT_EQ(std::ranges::count_if(next.members(), isNumbered), 2) << "thousands would take minutes";
    ASSERT_FALSE(next.write(QString::fromStdString(folder.path() / "new")));
    std::set<std::string> written;
    for (const auto& item : fs::directory_iterator(folder.path() / "new"))
        written.insert(item.path().filename());
    auto expected = names;
    // Five names of the user, the package's own "lead" and the two with a number. The numbered one
    // appears in UTF-8, unlike the file that it comes from.
    expected.insert({"lead", "Lead 2", "grüß.txt 2"});
    EXPECT_EQ(written, expected);
    std::error_code error;
    EXPECT_TRUE(FileWrapper::read(QString::fromStdString(folder.path() / "new"), error)) << error.message();
}

// Who shares the folder could otherwise keep the user from saving anywhere.
TEST(Packages, areSavedHoweverDeepTheFoldersInThemAre)
{
    const TemporaryFolder folder;
    const auto package = folder.path() / "Live.concert", copy = folder.path() / "Copy.concert";
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(package)));
    // The loop goes on to deepestFolder inclusive, so there is one level more than that number
    // below "Texts".
    auto deep = package / "Texts";
    for (int i = 0; i <= deepestFolder; ++i)
        deep /= "a";
    fs::create_directories(deep);
    for (const auto& path : {package, copy}) {
        auto next = numberedPackage(2);
        // Names the package from which this one derives. In this test and those below, a save
        // elsewhere after this call leaves out what it cannot take along instead of failing.
        next.copyPermissionsOf(package);
        next.addFromDisk(package / "Texts");
        FileWrapper::Untaken untaken;
        EXPECT_FALSE(next.write(QString::fromStdString(path), &untaken)) << path;
        // In its own place "Texts" can go along whole, however deep it is. For the copy its
        // folders have to be walked through, and what lies too deep is left out and reported as
        // one entry.
        EXPECT_EQ(untaken.leftOut.size(), path == copy ? 1 : 0);
        std::error_code error;
        // Reading "Texts" would fail because of its depth, so it is skipped and only the numbered
        // files are checked.
        const auto saved = FileWrapper::read(path, error, [](const QString& name) { return name != "Texts"; });
        ASSERT_TRUE(saved) << error.message();
        EXPECT_EQ(numberOf(*saved), 2);
    }
    EXPECT_TRUE(fs::exists(deep));
}

TEST(Packages, keepThePermissionsThatTheUserHasSet)
{
    // Makes the expected modes independent of the user's settings: new folders get 0777 less 022,
    // which is 0755, and files 0666 less 022, which is 0644.
    umask(022);
    const TemporaryFolder folder;
    const auto package = folder.path() / "Live.concert";
    // Takes the package by value, so each save starts from the same state of `next`.
    const auto save = [](FileWrapper next, const fs::path& path) {
        ASSERT_FALSE(next.write(QString::fromStdString(path)));
    };
    const auto expectModes = [](const fs::path& path, const std::vector<std::pair<const char*, unsigned>>& modes) {
        for (const auto& [name, mode] : modes)
            EXPECT_EQ(itemAt(path / name).st_mode & 07777, mode) << path / name;
    };
    save(numberedPackage(1), package);
    expectModes(package, {{"", 0755}, {"folder/0", 0644}});
    const std::pair<const char*, mode_t> modes[] = {
        {"", 0750}, {"folder", 0500}, {"folder/0", 0440}, {"folder 2", 0770}};
    for (const auto& [name, mode] : modes)
        ASSERT_EQ(chmod((package / name).c_str(), mode), 0);

    // Existing items keep their own modes. A new file gets what its folder allows, without the
    // right to execute: 0660 in "folder 2" with 0770, and 0640 in the package with 0750.
    auto next = numberedPackage(2);
    next.add("new", file(""));
    next.member("folder 2")->add("new", file(""));
    save(next, package);
    expectModes(package,
        {{"", 0750}, {"folder", 0500}, {"folder/0", 0440}, {"folder/1", 0644}, {"folder 2", 0770},
            {"folder 2/new", 0660}, {"new", 0640}});
    next.copyPermissionsOf(package);
    // An empty folder at the path is no obstacle, and the package may take its place.
    fs::create_directory(folder.path() / "Reserved.concert");
    for (const auto* copy : {"Copy.concert", "Reserved.concert"}) {
        save(next, folder.path() / copy);
        // In a copy the owner gets back the right to write: 0500 becomes 0700 and 0440 becomes
        // 0640. The rights of the group and of others are kept.
        expectModes(folder.path() / copy, {{"", 0750}, {"folder", 0700}, {"folder/0", 0640}, {"new", 0640}});
    }

    // As on a stick, or in a folder that all users share.
    for (const auto* each : {"", "folder", "folder/0"})
        ASSERT_EQ(chmod((package / each).c_str(), 0777), 0);
    const fs::path song = folder.write("Live.concert/Samples/song.wav");
    ASSERT_TRUE(chmod(song.c_str(), 0666) == 0 && chmod(song.parent_path().c_str(), 0777) == 0);
    next.addFromDisk(song.parent_path());
    save(next, folder.path() / "Home.concert");
    // Modes as open as 0777 are not taken over to another place. The umask of 022 applies again:
    // 0777 becomes 0755, and 0666 becomes 0644.
    expectModes(folder.path() / "Home.concert",
        {{"", 0755}, {"folder", 0755}, {"folder/0", 0755}, {"Samples", 0755}, {"Samples/song.wav", 0644}});
}

TEST(Packages, keepTheTagsThatTheUserHasGivenThem)
{
    const TemporaryFolder folder;
    const auto package = folder.path() / "Live.concert";
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(package)));
    // Not every file system supports such attributes, and without them there is nothing to check.
    if (setxattr(package.c_str(), "user.xdg.tags", "tour", 4, 0) != 0)
        GTEST_SKIP() << "This disk has no tags.";
    ASSERT_FALSE(numberedPackage(2).write(QString::fromStdString(package)));
    // Filled with zeros, since getxattr() adds none after the four bytes and EXPECT_STREQ needs an
    // end.
    char tags[8] = "";
    EXPECT_EQ(getxattr(package.c_str(), "user.xdg.tags", tags, sizeof tags), 4);
    EXPECT_STREQ(tags, "tour");
}

TEST(Packages, nameWhatCannotBeTakenAlong)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString(folder.path() / "Live.concert");
    const auto gone = folder.path() / "gone";
    ASSERT_FALSE(numberedPackage(1).write(path));
    auto next = numberedPackage(2);
    // The file never existed, as if it had been removed between listing and saving.
    next.addFromDisk(gone);
    FileWrapper::Untaken untaken;
    // In the package's own place a missing file makes the save fail. Leaving it out there would
    // lose it without the user's knowledge.
    EXPECT_EQ(next.write(path, &untaken), std::errc::no_such_file_or_directory);
    EXPECT_EQ(untaken.failed.toStdString(), gone);
    EXPECT_EQ(numberOf(*readPackage(path.toStdString())), 1);
    EXPECT_EQ(numMembers(folder.path()), 1);

    // Somebody else who makes and removes files without end must not keep the user from saving elsewhere.
    const auto copy = folder.path() / "Copy.concert";
    // For a copy elsewhere the original is still there, so the save goes through and names what it
    // has left out.
    next.copyPermissionsOf(path.toStdString());
    EXPECT_FALSE(next.write(QString::fromStdString(copy), &untaken));
    EXPECT_EQ(untaken.leftOut, QStringList(QString::fromStdString(gone)));
    EXPECT_EQ(numberOf(*readPackage(copy)), 2);

    // A mate who saves the original meanwhile has all files in his package: the next attempt finds them there.
    const HeldFolder original(path.toStdString());
    next.copyPermissionsOf(original.path() / ".");
    // With the original gone, the files left out could not be found anywhere, so the same save
    // elsewhere has to fail again.
    fs::remove_all(path.toStdString());
    EXPECT_EQ(next.write(QString::fromStdString(folder.path() / "Other.concert"), &untaken),
        std::errc::no_such_file_or_directory);
    EXPECT_EQ(untaken.failed.toStdString(), gone);
    EXPECT_FALSE(fs::exists(folder.path() / "Other.concert"));
}

TEST(Packages, linksAndDevicesInAPackageAreNotFollowed)
{
    const TemporaryFolder folder;
    folder.write("package/folder/0", "1");
    // Leads to the folder around it. A reader that followed it would come back to "loop" again and
    // again.
    fs::create_symlink("..", folder.path() / "package" / "loop");
    ASSERT_EQ(mkfifo((folder.path() / "package" / "pipe").c_str(), 0600), 0);
    // Just "folder" is left: the link and the pipe are skipped. Opening the pipe for reading would
    // wait until somebody writes to it.
    EXPECT_EQ(readPackage(folder.path() / "package")->members().size(), 1U);

    // A package reached through a link is replaced where it really lies, and the link stays a
    // link. Afterwards the folder holds these two and nothing else.
    fs::create_directory_symlink("package", folder.path() / "link");
    ASSERT_FALSE(numberedPackage(3).write(QString::fromStdString(folder.path() / "link")));
    EXPECT_TRUE(fs::is_symlink(folder.path() / "link"));
    EXPECT_EQ(numberOf(*readPackage(folder.path() / "package")), 3);
    EXPECT_EQ(numMembers(folder.path()), 2);
}

TEST_P(KilledSave, leavesTheOldOrTheNewPackageWhole)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "Live.concert";
    const auto start = std::chrono::steady_clock::now();
    ASSERT_FALSE(numberedPackage(0).write(QString::fromStdString(path)));
    // The time of one undisturbed save serves as the measure for the moments of the kills.
    const std::chrono::duration<double> timeOfSave = std::chrono::steady_clock::now() - start;
    QThreadPool::globalInstance()->waitForDone();  // a child would inherit its locks

    // Until a good number of saves were cut off, and some were not.
    std::mt19937 random(1);
    std::uniform_real_distribution<> part(0, 3);
    int last = 0;
    // Goes on until there were at least 30 kills and at least five saves had come through. On a
    // slow computer the second condition can take longer.
    for (int kills = 0; kills < 30 || last < 5; ++kills) {
        const pid_t child = fork();
        ASSERT_GE(child, 0);
        if (child == 0) {
            if (!GetParam() && !forbidExchange())
                _exit(2);
            // The child saves without end, with a higher number each time. It leaves this loop
            // only when a save fails, or when it is killed.
            for (int number = last + 1;; ++number)
                if (numberedPackage(number).write(QString::fromStdString(path)))
                    _exit(1);
        }
        // Up to three times the duration of a save. The division is one of integers, so the factor
        // is 1 for the first 30 kills, 2 for the next 30, and so on; without it, slower saves
        // might never finish.
        std::this_thread::sleep_for(timeOfSave * part(random) * (1 + kills / 30)); // saves may have become slower
        kill(child, SIGKILL);
        int status = 0;
        waitpid(child, &status, 0);
        // A child that ended by itself has met an error: 1 for a save, 2 for the filter.
        ASSERT_TRUE(WIFSIGNALED(status)) << "a save failed: " << WEXITSTATUS(status);

        const auto package = readPackage(path);
        ASSERT_TRUE(package);
        const auto number = numberOf(*package);
        ASSERT_TRUE(number) << "the package is a mixture";
        // The number must never go back, or a save that was already complete would have been lost.
        ASSERT_GE(*number, last);
        last = *number;
    }
    // This one runs undisturbed and has to clear away what all the killed ones left behind.
    ASSERT_FALSE(numberedPackage(last).write(QString::fromStdString(path)));
    EXPECT_EQ(numMembers(folder.path()), 1) << "the next save clears up";
}

TEST(Packages, whatAKilledSaveTookAwayComesBack)
{
    // A second kind of name with this computer's prefix. Its folder is made ten years old below,
    // so it must date from before the last start, and whoever made it cannot be running any more.
    const auto beforeThisStart = WorkFolder::prefix() + "1-2-abc";
    for (const auto& left : {leftFolder(), beforeThisStart}) {
        const TemporaryFolder folder;
        // The layout of a working folder: "old" holds the package that was moved out of the way,
        // "new" the one that was to take its place. As nothing lies at "Live.concert", the save
        // died between the two moves.
        folder.write(left + "/old/Live.concert/file", "old");
        folder.write(left + "/new/Live.concert/file", "new");
        makeLikeThatOfASave(folder.path() / left);
        if (left == beforeThisStart)
            fs::last_write_time(folder.path() / left, fs::file_time_type::clock::now() - std::chrono::years(10));
        // Reading alone brings the old package back, without a save before it. The new one might
        // be unfinished, so the old one counts.
        EXPECT_EQ(readPackage(folder.path() / "Live.concert")->member("file")->contents(), "old");
        EXPECT_EQ(numMembers(folder.path()), 1);
    }
}

TEST(Packages, whatAnotherComputerTookAwayComesBackWhenItHasDied)
{
    const TemporaryFolder folder;
    const auto old = fs::path(folder.write(".corvina-saving-1-2-3-abc/old/Live.concert/file", "old"));
    folder.write(".corvina-saving-1-2-3-abc/new/Live.concert/file", "half");
    makeLikeThatOfASave(folder.path() / ".corvina-saving-1-2-3-abc");
    std::error_code error;
    const auto path = folder.path() / "Live.concert";
    // Whether a process on another computer still runs cannot be asked, so a recent folder has to
    // be left alone.
    EXPECT_FALSE(FileWrapper::read(path, error)) << "it may still be saving";
    // Two levels above the file is the folder "old". Its time, set ten minutes back, is the sign
    // that the other computer has given up.
    fs::last_write_time(old.parent_path().parent_path(), fs::file_time_type::clock::now() - std::chrono::minutes(10));
    EXPECT_EQ(readPackage(path)->member("file")->contents(), "old");
}

// In a network folder, nobody sees the locks of other computers, which can have the same users.
TEST(Packages, theFolderOfASaveThatStillRunsStays)
{
    const TemporaryFolder folder;
    // The parent of this process certainly exists while the test runs, so its number cannot be
    // taken for that of a dead save.
    const auto here = folder.write(WorkFolder::prefix(::getppid()) + "abc/new/Live.concert/file", "half");
    const auto elsewhere = folder.write(".corvina-saving-1-2-3-abc/new/Live.concert/file", "half");
    const auto onCloneOfThisComputer = folder.write(WorkFolder::prefix() + "1-2-abc/new/Live.concert/file", "half");
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(folder.path() / "Live.concert")));
    EXPECT_TRUE(fs::exists(here));
    EXPECT_TRUE(fs::exists(elsewhere));
    EXPECT_TRUE(fs::exists(onCloneOfThisComputer));
}

TEST(Packages, aStrangersFolderIsNotTakenForOneOfAKilledSave)
{
    const TemporaryFolder folder;
    // The folder has the name, the mark and the mode of a leftover, but what is in it does not
    // look like a package that was replaced. It must neither be moved out nor deleted.
    const auto strange = folder.write(leftFolder() + "/old/run me", "?");
    makeLikeThatOfASave(folder.path() / leftFolder());
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(folder.path() / "Live.concert")));
    EXPECT_TRUE(fs::exists(strange));
    EXPECT_EQ(numMembers(folder.path()), 2);
}

// Whoever can write to a shared folder can rename what he could not delete.
TEST(Packages, aRenamedFolderIsNotTakenForOneOfAKilledSave)
{
    for (const auto& name : {leftFolder(), std::string(".corvina-saving-1-2-3-abc")}) {
        const TemporaryFolder folder;
        const auto letter = folder.write(name + "/old/letter.txt", "dear"),
                   copy = folder.write(name + "/new/letter.txt");
        // Old enough for another computer's save to count as dead, so age does not protect the
        // folder.
        fs::last_write_time(folder.path() / name / "old", fs::file_time_type::clock::now() - std::chrono::minutes(10));
        // Only the mode is set and the mark is missing. That is what sets a renamed folder apart
        // from one made by a save.
        closeToOthers(folder.path() / name);
        ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(folder.path() / "Live.concert")));
        EXPECT_EQ(numMembers(folder.path()), 2);
        EXPECT_TRUE(fs::exists(letter) && fs::exists(copy)) << name;
    }
}

// A stranger's archive can contain links, and another user of a shared folder can prepare one for the next save there.
TEST(Packages, savingMovesNothingFromOutsideTheirFolder)
{
    const TemporaryFolder folder;
    const auto diary = folder.write("Documents/diary.txt", "secret");
    const auto strange = folder.path() / "Songs" / leftFolder();
    const auto save = [&] {
        return numberedPackage(1).write(QString::fromStdString(folder.path() / "Songs/Songs.concert"));
    };
    fs::create_directories(strange);
    makeLikeThatOfASave(strange);
    // From inside the leftover two steps up lead to the temporary folder, so both links point to
    // "Documents". Had the save followed them, it would have moved the diary or deleted it.
    fs::create_symlink("../../Documents", strange / "old");
    fs::create_symlink("../../Documents", strange / "new");
    ASSERT_FALSE(save());
    EXPECT_TRUE(fs::exists(diary));
    EXPECT_EQ(numMembers(folder.path() / "Songs"), 2) << "it stays as it is";
    fs::remove_all(strange);

    for (const auto* inside : {"old", "new"})
        fs::create_directories(strange / inside);
    // One level deeper, hence three steps up. Now "old" and "new" are real folders and only the
    // items in them are links.
    fs::create_symlink("../../../Documents", strange / "old/link");
    fs::create_symlink("../../../Songs", strange / "new/link");
    makeLikeThatOfASave(strange);
    using namespace std::string_literals;
    // The mark file itself now lists a path that leads through the link. The suffix s is needed
    // because the text holds null bytes, at the first of which a plain literal would end.
    std::ofstream(strange / WorkFolder::mark) << "0 0\0link/diary.txt\0"
                                                 "0 0\0\0\0"s;
    ASSERT_FALSE(save());
    EXPECT_TRUE(fs::exists(diary)) << "a list of what was replaced names it";
    fs::remove_all(strange);

    for (const auto* inside : {"old/Gig.concert", "new/Gig.concert"})
        fs::create_directories(strange / inside);
    makeLikeThatOfASave(strange);
    if (!giveToStranger(strange))
        return;  // only the administrator can make folders for others
    ASSERT_FALSE(save());
    // This time the layout is just right, but the folder belongs to somebody else. What it holds
    // must not appear in the user's folder under a name of that person's choice.
    EXPECT_FALSE(fs::exists(folder.path() / "Songs/Gig.concert"));
    EXPECT_TRUE(fs::exists(strange / "old/Gig.concert"));
}

// Two people with a folder that belongs to their group.
struct Band : testing::Test {
    // The numbers need not belong to any account, since the system checks only the numbers.
    static constexpr gid_t band = 2000;
    static constexpr uid_t ann = 1001, ben = 1002;

    Band()
    {
        fs::create_directory(shared);
        // The other users have to get through the temporary folder to reach the shared one in it.
        fs::permissions(folder.path(), fs::perms::all);
    }
    void SetUp() override
    {
        // Only the administrator can give files away, so this call also finds out whether the
        // tests can run. The mode 02775 below makes new items inherit the group of the folder.
        if (::chown(shared.c_str(), ann, band) != 0)
            GTEST_SKIP() << "only the administrator can act as others";
        ::chmod(shared.c_str(), 02775);
    }

    // Returns what `act` returns when that user does it. His new files belong to `group`.
    static bool isDoneAs(uid_t user, const std::function<bool()>& act, gid_t group = band)
    {
        QThreadPool::globalInstance()->waitForDone();  // the child would wait for its threads for ever
        const pid_t child = fork();
        if (child == 0) {
            // New files can be changed by the group. It applies in the child only, and an `act`
            // that needs the usual mask sets it again itself.
            umask(002);
            // The order matters: after setuid() the process has lost the right to change its
            // groups.
            const bool isUser = setgroups(1, &band) == 0 && setgid(group) == 0 && setuid(user) == 0;
            const bool isDone = isUser && act();
            // The end of the process would cut off the clearing up in the background, and leave
            // things behind that the tests count.
            QThreadPool::globalInstance()->waitForDone();
            // Ends the child at once, so that it does not go on with the tests itself. Only this
            // code reaches the parent: an EXPECT that fails in `act` does not fail the test, and
            // variables changed there stay as they were here.
            _exit(isDone ? 0 : 1);
        }
        // Begins with a value that means failure, so a failed fork() or waitpid() does not count
        // as done.
        int status = -1;
        waitpid(child, &status, 0);
        return status == 0;
    }
    // Takes these items of the former package along.
    static bool savesAs(uid_t user, const fs::path& path, int number, const std::vector<fs::path>& items = {})
    {
        return isDoneAs(user, [&] {
            auto package = numberedPackage(number);
            for (const auto& item : items)
                package.addFromDisk(item);
            return !package.write(QString::fromStdString(path));
        });
    }

    // Sets the access list for single users, with the bits as in a mode: 7 for reading, writing
    // and entering, 6 for reading and writing. The other permissions of the item are read first
    // and given back unchanged.
    static void giveList(const fs::path& item, const std::map<uid_t, uint8_t>& users)
    {
        auto permissions = Permissions::of(item);
        ASSERT_TRUE(permissions);
        permissions->users = users;
        ASSERT_TRUE(permissions->giveTo(Descriptor(::open(item.c_str(), O_RDONLY))));
    }

    const TemporaryFolder folder;
    const fs::path shared = folder.path() / "Band", tour = shared / "Tour.concert";
};

TEST_F(Band, savesOnePackageInTurns)
{
    for (int number = 1; number <= 4; ++number) {
        // Ann saves the odd numbers and Ben the even ones, so each save after the first replaces a
        // package that the other one owns.
        EXPECT_TRUE(savesAs(number % 2 ? ann : ben, tour, number)) << number;
        EXPECT_EQ(numberOf(*readPackage(tour)), number);
    }
}

TEST_F(Band, canReadWhatReplacesAClosedFileOfAMate)
{
    ASSERT_TRUE(savesAs(ben, tour, 1));
    ::chmod((tour / "folder/0").c_str(), 0);
    ASSERT_TRUE(savesAs(ann, tour, 2));
    // Ben had closed this file to everybody. Ann's new one is open to herself, as she must read it
    // again, but not to the group; its neighbour keeps the usual 0664.
    EXPECT_EQ(itemAt(tour / "folder/0").st_mode & 0777, 0600U);
    EXPECT_EQ(itemAt(tour / "folder/1").st_mode & 0777, 0664U);
}

TEST_F(Band, keepsItsGroupAlsoWhereNewFilesGetAnother)
{
    ::chown(shared.c_str(), ann, 0);
    ::chmod(shared.c_str(), 0777);
    ASSERT_TRUE(savesAs(ben, tour, 1));
    // The group gets its rights only after the first save, as with a folder that is handed over
    // later.
    const std::string grant = "chgrp -R 2000 '" + tour.string() + "' && chmod -R g+w '" + tour.string() + "'";
    ASSERT_EQ(std::system(grant.c_str()), 0);
    // Her primary group is now her own one, and the folder does not pass on its group. New files
    // would get 1001, so the save has to set the group of the former ones itself.
    ASSERT_TRUE(isDoneAs(
        ann, [&] { return !numberedPackage(2).write(QString::fromStdString(tour)); }, ann));
    EXPECT_EQ(itemAt(tour / "folder/0").st_gid, band);
}

// Only he can delete what is in it.
TEST_F(Band, leavesAFolderOfAMateBehindOnlyOnce)
{
    ASSERT_TRUE(savesAs(ben, tour, 1));
    ASSERT_TRUE(isDoneAs(ben, [&] {
        fs::create_directory(tour / "Videos");
        std::ofstream(tour / "Videos/intro.mov") << "film";
        // In a folder with mode 0755 Ann can neither add nor remove anything, so she cannot clear
        // away what belongs to Ben in there.
        return ::chmod((tour / "Videos").c_str(), 0755) == 0;
    }));
    for (int number = 2; number <= 5; ++number)
        ASSERT_TRUE(savesAs(number % 2 ? ben : ann, tour, number, {tour / "Videos"})) << number;
    EXPECT_TRUE(fs::exists(tour / "Videos/intro.mov"));
    // The package and a single leftover, although Ann has saved twice. Each of her saves could
    // have left another one.
    EXPECT_EQ(numMembers(shared), 2);
    EXPECT_TRUE(isDoneAs(ben, [&] {
        for (const auto& item : fs::directory_iterator(shared)) {
            if (item.path() != tour)
                fs::remove_all(item.path() / "new/Tour.concert/Videos");
        }
        return true;
    })) << "he can delete it";
    // Once Ben has removed his folder from the leftover, nothing in there is protected from Ann,
    // and her next save takes it away.
    ASSERT_TRUE(savesAs(ann, tour, 6, {tour / "Videos"}));
    EXPECT_EQ(numMembers(shared), 1);
}

// He can rename them where they lie, also to what a killed save would have left behind.
TEST_F(Band, keepsFoldersThatAMateMayNotChange)
{
    const auto left = shared / leftFolder();
    ASSERT_TRUE(isDoneAs(ann, [&] {
        for (const char* name : {"old", "new"}) {
            fs::create_directories(left / name);
            std::ofstream(left / name / "diary.txt") << "secret";
            ::chmod((left / name).c_str(), 0700);
        }
        // Open to the group, and without a mark, so it does not look like the folder of a save,
        // whatever its name says.
        return ::chmod(left.c_str(), 02775) == 0;
    }));
    ASSERT_TRUE(savesAs(ann, tour, 1));
    EXPECT_FALSE(fs::exists(shared / "diary.txt"));
    EXPECT_TRUE(fs::exists(left / "old/diary.txt") && fs::exists(left / "new/diary.txt"));
    makeLikeThatOfASave(left);
    ASSERT_TRUE(savesAs(ann, tour, 2));
    EXPECT_FALSE(fs::exists(left)) << "a closed one is from a save";
}

// With the permissions that a new file usually gets, and however the folder is shared.
TEST_F(Band, savesWhatAnyOfThemHasPutIntoTheirFolder)
{
    constexpr gid_t users = 100;
    const auto save = [&](int number, const fs::path& original) {
        // Takes the place of the 002 that isDoneAs() has set, so that new files would not be open
        // to the group by themselves.
        umask(022);
        auto package = numberedPackage(number);
        package.copyPermissionsOf(original);
        return !package.write(QString::fromStdString(tour));
    };
    // Made outside the shared folder with the rights of a private package. Ann's first save takes
    // it as the original, and Ben must be able to save over the result nevertheless.
    const auto own = folder.path() / "Own.concert";
    ASSERT_FALSE(numberedPackage(1).write(QString::fromStdString(own)));
    enum Sharing { Group, NewItemsForGroup, All, List };
    for (const auto sharing : {Group, NewItemsForGroup, All, List}) {
        // Each way of sharing begins without a package, so nothing is inherited from the round
        // before.
        removeItem(tour);
        ::chown(shared.c_str(), 0, sharing == All || sharing == List ? 0 : band);
        // 0777 lets everybody in, 0755 leaves it to the list, 0775 lets the group in without
        // passing it on, and 02775 also passes the group on to new items.
        const mode_t mode = sharing == All ? 0777 : sharing == List ? 0755 : sharing == Group ? 0775 : 02775;
        ::chmod(shared.c_str(), mode);
        if (sharing == List)
            giveList(shared, {{ann, 7}, {ben, 7}});
        EXPECT_TRUE(isDoneAs(
            ann, [&] { return save(1, own); }, users))
            << sharing;
        EXPECT_TRUE(isDoneAs(
            ben, [&] { return save(2, tour); }, users))
            << sharing;
        EXPECT_TRUE(isDoneAs(
            ann, [&] { return save(3, tour); }, users))
            << sharing;
        EXPECT_EQ(numMembers(shared), 1) << "nothing is left over";
    }
}

// Ben gets in by a list only. With one, the mode shows the group more than it may do.
TEST_F(Band, keepsOutWhomItHasNotLetIn)
{
    // Carl is in the group as well, since isDoneAs() puts every user into it. He is the one who
    // would get in if a save took the mode at its word.
    constexpr uid_t carl = 1003;
    ASSERT_TRUE(savesAs(ann, tour, 1));
    const auto file = shared / "set.txt";
    ASSERT_TRUE(isDoneAs(ann, [&] { return !replaceFile(file, "1"); }));
    // The group has no rights at all here. With a list, however, the group's place in the mode
    // shows the upper limit for all entries: a file with 0600 and a 6 for Ben appears as 0660.
    for (const auto& item : {tour, tour / "folder", tour / "folder/0", tour / "folder/1", file}) {
        ::chmod(item.c_str(), fs::is_directory(item) ? 0700 : 0600);
        giveList(item, {{ben, fs::is_directory(item) ? 7 : 6}});
    }
    const auto canUse = [&](uid_t user) {
        return isDoneAs(user, [&] {
            return ::access((tour / "folder/0").c_str(), R_OK) == 0 && ::access((tour / "folder").c_str(), W_OK) == 0
                && ::access(file.c_str(), R_OK | W_OK) == 0;
        });
    };
    // Both take turns twice, so the list has to survive a save by its owner as well as one by the
    // person it names. Only then does the next one still get in.
    for (const uid_t user : {ann, ben, ann, ben}) {
        ASSERT_TRUE(savesAs(user, tour, 2, {tour / "folder/1"}));
        ASSERT_TRUE(isDoneAs(user, [&] { return !replaceFile(file, "2"); }));
        EXPECT_TRUE(canUse(ann)) << user;
        EXPECT_TRUE(canUse(ben)) << user;
        EXPECT_FALSE(canUse(carl)) << user;
    }
}

// The usual mask would let only its owner change it.
TEST_F(Band, replacesAFileThatAMateHasPutIntoTheirFolder)
{
    // The first round creates the file, and the later ones replace a file that belongs to the
    // other.
    for (const uid_t user : {ann, ben, ann}) {
        EXPECT_TRUE(isDoneAs(user, [&] {
            umask(022);
            return !replaceFile(shared / "set.txt", "new");
        })) << user;
    }
}

// Everybody can read the file, so that only the right to write is at stake.
TEST_F(Band, replacesAFileThatAListLetsAMateChange)
{
    const auto file = shared / "set.txt";
    const auto replaces = [&](uid_t user) { return isDoneAs(user, [&] { return !replaceFile(file, "new"); }); };
    ASSERT_TRUE(replaces(ann));
    ::chmod(file.c_str(), 0644);
    giveList(file, {{ben, 6}});
    // After Ben's turn the file is his, and Ann has to be let in by what the new file has taken
    // over from the old one.
    for (const uid_t user : {ben, ann, ben})
        EXPECT_TRUE(replaces(user)) << user;
}

TEST_F(Band, keepsWhatAMateHasClosed)
{
    ASSERT_TRUE(savesAs(ben, tour, 1));
    const auto closes = [&](const fs::path& item, mode_t mode) {
        return isDoneAs(ben, [&] { return ::chmod(item.c_str(), mode) == 0; });
    };
    ASSERT_TRUE(isDoneAs(ben, [&] {
        fs::create_directory(tour / "Notes");
        std::ofstream(tour / "Notes/mine.txt") << "secret";
        std::ofstream(tour / "mine.txt") << "secret";
        return true;
    }));
    // These two belong to Ben alone. Ann can move them, as their folders are open to the group,
    // but she cannot read and so cannot copy them.
    ASSERT_TRUE(closes(tour / "Notes/mine.txt", 0600) && closes(tour / "mine.txt", 0600));
    for (int number = 2; number <= 4; ++number) {
        ASSERT_TRUE(savesAs(number % 2 ? ben : ann, tour, number, {tour / "Notes", tour / "mine.txt"})) << number;
        EXPECT_TRUE(isDoneAs(ben, [&] { return readFile(tour / "Notes/mine.txt") && readFile(tour / "mine.txt"); }));
        EXPECT_EQ(numMembers(shared), 1);
    }
    // Nobody else can move such a folder.
    ASSERT_TRUE(closes(tour / "Notes", 0700));
    // To move a folder into another one, the system wants the right to write in that folder
    // itself. Ann has none in "Notes" any more, so her save has to fail as a whole.
    EXPECT_FALSE(savesAs(ann, tour, 5, {tour / "Notes", tour / "mine.txt"}));
    EXPECT_TRUE(fs::exists(tour / "Notes/mine.txt") && fs::exists(tour / "mine.txt"));
    // Nothing of the failed save 5 may be seen: the package is that of save 4.
    EXPECT_EQ(readPackage(tour)->member("folder")->member("0")->contents().trimmed(), "4");
}

// The system lets her make no hard link to it. A copy would need as much room again at each save, and time.
TEST_F(Band, movesALargeFileOfAMateIntoTheNewPackage)
{
    ASSERT_TRUE(savesAs(ben, tour, 1));
    ASSERT_TRUE(isDoneAs(ben, [&] {
        std::ofstream(tour / "jam.wav") << std::string(size_t(1) << 24, 'x');
        return ::chmod((tour / "jam.wav").c_str(), 0644) == 0;
    }));
    EXPECT_TRUE(isDoneAs(ann, [&] {
        auto package = numberedPackage(2);
        package.addFromDisk(tour / "jam.wav");
        // Set by the function that reports progress. A file of 16 MiB is large enough for that:
        // takeAlongWhatStaysOnTheDiskAsItIs gets reports on one of the same size when it is
        // copied.
        bool isCopied = false;
        return !package.write(QString::fromStdString(tour), nullptr, [&](const QString&, int) { isCopied = true; })
            && !isCopied;
    }));
    // A copy made by Ann would belong to her, so this shows that it is the same file.
    EXPECT_EQ(itemAt(tour / "jam.wav").st_uid, ben);
    EXPECT_EQ(fs::file_size(tour / "jam.wav"), uintmax_t(1) << 24);
    EXPECT_EQ(numMembers(shared), 1);
}

// Nobody else can open a file while its owner has a lease on it.
TEST_F(Band, savesThoughAMateHasALeaseOnHisFile)
{
    ASSERT_TRUE(savesAs(ben, tour, 1));
    const auto notes = tour / "notes.txt", copy = shared / "Copy.concert";
    ASSERT_TRUE(isDoneAs(ben, [&] { return std::ofstream(notes) << "la la" && ::chmod(notes.c_str(), 0644) == 0; }));
    // The system tells the holder of a lease by SIGIO that somebody wants the file. By default
    // that signal would end the test program.
    const auto before = std::signal(SIGIO, SIG_IGN);
    {
        // The lease lasts as long as this descriptor, and the braces end both before the signal
        // gets its former handling back.
        const Descriptor leased(::open(notes.c_str(), O_RDWR | O_CLOEXEC));
        ASSERT_EQ(::fcntl(leased.get(), F_SETLEASE, F_WRLCK), 0);
        EXPECT_TRUE(isDoneAs(ann, [&] {
            auto package = numberedPackage(2);
            package.copyPermissionsOf(tour);
            package.addFromDisk(notes);
            FileWrapper::Untaken untaken;
            return !package.write(QString::fromStdString(copy), &untaken)
                && untaken.leftOut == QStringList(QString::fromStdString(notes));
        }));
        // In the package's own place the file does not have to be opened, as it can be moved. The
        // checks below find it there, and still Ben's.
        EXPECT_TRUE(savesAs(ann, tour, 2, {notes}));
    }
    std::signal(SIGIO, before);
    EXPECT_FALSE(fs::exists(copy / "notes.txt"));
    EXPECT_EQ(numberOf(*readPackage(tour)), 2);
    EXPECT_EQ(itemAt(notes).st_uid, ben);
    EXPECT_TRUE(readFile(notes));
}

// A mate can mount a disk in the concert that only he may look at, as each user can with network folders.
TEST_F(Band, copiesAConcertWithoutWhatNobodyElseMayLookAt)
{
    ASSERT_TRUE(savesAs(ben, tour, 1));
    const auto inside = tour / "mounted", item = inside / "jam", copy = shared / "Copy.concert";
    ASSERT_TRUE(isDoneAs(
        ben,
        [&] {
            return fs::create_directories(item) && ::chmod(inside.c_str(), 0744) == 0;  // its items can only be listed
        },
        ben));
    ASSERT_TRUE(isDoneAs(ann, [&] {
        auto package = numberedPackage(2);
        package.copyPermissionsOf(tour);
        package.addFromDisk(inside);
        FileWrapper::Untaken untaken;
        return !package.write(QString::fromStdString(copy), &untaken)
            && untaken.leftOut == QStringList(QString::fromStdString(item));
    }));
    EXPECT_EQ(numberOf(*readPackage(copy)), 2);
}

// A save that copies a link makes it this user's own. The mate could then move it to where it leads to her private
// files, or give its target's name to them.
TEST_F(Band, keepsTheLinksOfAMateAsHis)
{
    ASSERT_TRUE(savesAs(ben, tour, 1));
    const auto link = tour / "Old Songs", inside = tour / "Notes/songs", beside = tour / "Notes/Ann",
               his = tour / "Notes/Demos";
    // Four kinds of links: one leads out of the package, one to a folder inside "Notes", one to
    // the folder around that, and one with a full path to somewhere else in the shared folder.
    ASSERT_TRUE(isDoneAs(ben, [&] {
        fs::create_directories(tour / "Notes/home/ann");
        fs::create_directory_symlink("../Songs", link);
        fs::create_directory_symlink("home/ann", inside);
        fs::create_directory_symlink("home", beside);
        fs::create_directory(shared / "Demos");
        fs::create_directory_symlink(shared / "Demos", his);
        return true;
    }));
    for (int number = 2; number <= 4; ++number) {
        ASSERT_TRUE(savesAs(number % 2 ? ben : ann, tour, number, {link, tour / "Notes"})) << number;
        for (const auto& item : {link, inside, beside, his}) {
            EXPECT_TRUE(fs::is_symlink(item)) << item;
            // A new link would belong to the user who saves. That it stays Ben's shows that the
            // links were moved and not made anew.
            EXPECT_EQ(itemAt(item).st_uid, ben) << item;
        }
    }
    // Without the right to write in "Notes", Ann can no longer move the folder or its items, and
    // her save has to copy it.
    EXPECT_TRUE(isDoneAs(ben, [&] { return ::chmod((tour / "Notes").c_str(), 0755) == 0; }));
    EXPECT_TRUE(isDoneAs(ann, [&] {
        auto package = numberedPackage(5);
        package.addFromDisk(tour / "Notes");
        FileWrapper::Untaken untaken;
        const bool isSaved = !package.write(QString::fromStdString(tour), &untaken);
        // The test does not depend on the order in which items are left out. Sorted, "Demos" comes
        // before "songs", as capitals come first.
        untaken.leftOut.sort();
        return isSaved
            && untaken.leftOut == QStringList({QString::fromStdString(his), QString::fromStdString(inside)});
    })) << "she cannot move his folder";
    // symlink_status() does not follow links, so "Ann" is a real folder now, with the contents
    // that the link led to.
    EXPECT_TRUE(fs::is_directory(fs::symlink_status(beside)) && fs::exists(beside / "ann"));
}

// Some archives have such items.
TEST_F(Band, copiesWhatIsClosedEvenToItsOwner)
{
    ASSERT_TRUE(savesAs(ann, tour, 1));
    const auto closed = tour / "Closed", copy = shared / "Copy.concert";
    ASSERT_TRUE(isDoneAs(ann, [&] {
        fs::create_directory(closed);
        std::ofstream(closed / "song.txt") << "la la";
        // The file is closed first, as nothing in the folder can be reached once that has mode 0.
        return ::chmod((closed / "song.txt").c_str(), 0) == 0 && ::chmod(closed.c_str(), 0) == 0;
    }));
    EXPECT_TRUE(savesAs(ann, copy, 2, {closed}));
    // To copy the folder the save needs access to it, but afterwards the original must be as
    // closed as before.
    EXPECT_EQ(itemAt(closed).st_mode & 0777, 0U) << "the original stays as it is";
    EXPECT_TRUE(savesAs(ann, tour, 2, {closed}));
    for (const auto& package : {copy, tour})
        EXPECT_TRUE(readFile(package / "Closed/song.txt")) << package;
}

// The computer dies when the packages have just changed places.
TEST_F(Band, keepsWhatAMateHasClosedAlsoAfterACrash)
{
    ASSERT_TRUE(savesAs(ben, tour, 1));
    ASSERT_TRUE(isDoneAs(ben, [&] {
        fs::create_directory(tour / "Notes");
        std::ofstream(tour / "Notes/mine.txt") << "secret";
        return ::chmod((tour / "Notes/mine.txt").c_str(), 0600) == 0;
    }));
    const auto dies = [&](bool canExchange) {
        // True if the child did not succeed. The function for setMayReplace() ends it with 1 at
        // the moment when the new package lies in place and the former one has not been given up
        // yet.
        return !isDoneAs(ann, [&] {
            auto package = numberedPackage(2);
            package.addFromDisk(tour / "Notes");
            package.setMayReplace([](const HeldFolder&) -> bool { _exit(1); });
            return (canExchange || forbidExchange()) && !package.write(QString::fromStdString(tour));
        });
    };
    for (const bool canExchange : {true, false}) {
        EXPECT_TRUE(dies(canExchange));
        // Called as Ann, whose save was cut off. It has to put things in order so that her next
        // save finds Ben's "Notes" again.
        ASSERT_TRUE(isDoneAs(ann, [&] { return recoverReplacedFolders(shared), true; }));
        ASSERT_TRUE(savesAs(ann, tour, 3, {tour / "Notes"})) << canExchange;
        EXPECT_TRUE(isDoneAs(ben, [&] { return bool(readFile(tour / "Notes/mine.txt")); })) << canExchange;
        EXPECT_EQ(numMembers(shared), 1);
    }

    // Somebody else saves before she does.
    EXPECT_TRUE(dies(true));
    ASSERT_TRUE(savesAs(ben, tour, 4));
    // After Ben's save "Live" leftovers of Ann's dead one no longer match what lies at the path.
    // Two more saves give clearing up every chance to delete his file wrongly.
    ASSERT_TRUE(savesAs(ann, tour, 5) && savesAs(ann, tour, 6));
    EXPECT_TRUE(std::ranges::any_of(fs::recursive_directory_iterator(shared),
        [](const auto& item) { return item.path().filename() == "mine.txt"; }));
}

// There is already an item of that name in the new package.
TEST_F(Band, isNotSavedWhenAClosedFileOfAMateWouldGetLost)
{
    ASSERT_TRUE(savesAs(ben, tour, 1));
    const auto addClosed = [&](const char* name) {
        std::ofstream(tour / name) << "secret";
        return ::chmod((tour / name).c_str(), 0600) == 0;
    };
    ASSERT_TRUE(isDoneAs(ben, [&] { return addClosed("lyrics.txt") && addClosed("mine.txt"); }));
    for (const bool canExchange : {true, false}) {
        EXPECT_TRUE(isDoneAs(ann, [&] {
            auto package = numberedPackage(2);
            package.addFromDisk(tour / "lyrics.txt");
            package.addFromDisk(tour / "mine.txt");
            package.setMayReplace([&](const HeldFolder&) {
                // Puts an empty "mine.txt" into the new package. When the save then wants to move
                // Ben's closed file there, the name is taken, and neither of the two files may
                // replace the other.
                for (const auto& item : fs::recursive_directory_iterator(shared)) {
                    // The former package still has its "mine.txt" at this moment, so a
                    // "Tour.concert" without one is the new package.
                    const bool isNew =
                        item.path().filename() == "Tour.concert" && !fs::exists(item.path() / "mine.txt");
                    if (isNew)
                        std::ofstream(item.path() / "mine.txt");
                }
                return true;
            });
            FileWrapper::Untaken untaken;
            return (canExchange || forbidExchange())
                && package.write(QString::fromStdString(tour), &untaken) == std::errc::file_exists
                && untaken.failed.endsWith("/Tour.concert/mine.txt");
        })) << canExchange;
        // Ben's package is back in its place, and so are both closed files, including the one
        // whose name was not taken.
        EXPECT_EQ(readPackage(tour)->member("folder")->member("0")->contents().trimmed(), "1");
        EXPECT_TRUE(isDoneAs(ben, [&] { return readFile(tour / "lyrics.txt") && readFile(tour / "mine.txt"); }));
        EXPECT_EQ(numMembers(shared), 1);
    }
}

TEST_F(Band, savesElsewhereWithoutWhatAMateHasClosed)
{
    ASSERT_TRUE(savesAs(ben, tour, 1));
    ASSERT_TRUE(isDoneAs(ben, [&] {
        fs::create_directories(tour / "Notes/private");
        std::ofstream(tour / "Notes/mine.txt") << "secret";
        std::ofstream(tour / "Notes/lyrics.txt") << "la la";
        return ::chmod((tour / "Notes/mine.txt").c_str(), 0600) == 0
            && ::chmod((tour / "Notes/private").c_str(), 0700) == 0;
    }));
    const auto copy = shared / "Copy.concert";
    ASSERT_TRUE(isDoneAs(ann, [&] {
        auto package = numberedPackage(2);
        package.copyPermissionsOf(tour);
        package.addFromDisk(tour / "Notes");
        FileWrapper::Untaken untaken;
        // The two are "mine.txt" and "private", both closed by Ben. In a copy elsewhere that is no
        // reason to fail, as he still has them in the original.
        return !package.write(QString::fromStdString(copy), &untaken) && untaken.leftOut.size() == 2
            && untaken.leftOut.contains(QString::fromStdString(tour / "Notes/mine.txt"));
    }));
    EXPECT_EQ(numMembers(copy / "Notes"), 1);
    // The copy keeps the group's rights and the bit that passes the group on, so the others can go
    // on working with it.
    EXPECT_EQ(itemAt(copy).st_mode & 07777, 02775U) << "it is still the band's";
}

// Their folder has a list for all that is created in it, and nothing for its group.
TEST_F(Band, canUseAMatesCopyWhereAListLetsThemIn)
{
    ::chmod(shared.c_str(), 0700);
    giveList(shared, {{ann, 7}, {ben, 7}});
    // Reads the list of the folder as raw bytes and sets the same bytes as the default list, which
    // the system gives to all that is created in there.
    std::vector<char> list(1000);
    const auto size = ::getxattr(shared.c_str(), "system.posix_acl_access", list.data(), list.size());
    ASSERT_EQ(::setxattr(shared.c_str(), "system.posix_acl_default", list.data(), size_t(size), 0), 0);
    ASSERT_TRUE(savesAs(ben, tour, 1));
    const auto add = [&](const char* name) {
        // Does nothing if the folder is already there, so Ben makes it and Ann uses the same one.
        fs::create_directory(tour / "Notes");
        return bool(std::ofstream(tour / "Notes" / name) << "la la");
    };
    ASSERT_TRUE(isDoneAs(ben, [&] { return add("lyrics.txt"); }));
    // For a file with a list, the group's part of the mode limits all entries. Mode 0600 therefore
    // shuts out Ben too, although the list still names him.
    ASSERT_TRUE(
        isDoneAs(ann, [&] { return add("mine.txt") && ::chmod((tour / "Notes/mine.txt").c_str(), 0600) == 0; }));
    const auto copy = shared / "Copy.concert";
    ASSERT_TRUE(isDoneAs(ann, [&] {
        auto package = numberedPackage(2);
        package.copyPermissionsOf(tour);
        package.addFromDisk(tour / "Notes");
        return !package.write(QString::fromStdString(copy));
    }));
    EXPECT_TRUE(isDoneAs(ben, [&] {
        return ::access((copy / "Notes").c_str(), R_OK | W_OK | X_OK) == 0
            && ::access((copy / "Notes/lyrics.txt").c_str(), R_OK | W_OK) == 0;
    }));
    EXPECT_FALSE(isDoneAs(ben, [&] { return ::access((copy / "Notes/mine.txt").c_str(), R_OK) == 0; }))
        << "what she has closed stays closed";
}

TEST(Packages, aFailedSaveOfAProtectedOneLeavesNothingBehind)
{
    const TemporaryFolder folder;
    fs::permissions(folder.path(), fs::perms::all);
    const auto path = folder.path() / "Live.concert";
    QThreadPool::globalInstance()->waitForDone();  // the child would wait for its threads for ever
    const pid_t child = fork();
    if (child == 0) {
        constexpr uid_t nobody = 65534;  // nothing is protected from the administrator
        // Code 2 means that the test could not be set up, 1 that the second save went through
        // against expectation, and 0 that it failed as it should.
        if ((getuid() == 0 && setuid(nobody) != 0) || numberedPackage(1).write(QString::fromStdString(path)))
            _exit(2);
        // Takes the right to write in the package from its owner too, so it cannot be replaced.
        fs::permissions(path, fs::perms::owner_read | fs::perms::owner_exec);
        _exit(numberedPackage(2).write(QString::fromStdString(path)) ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    // Needed before the checks, and for the temporary folder to be emptied later.
    fs::permissions(path, fs::perms::owner_all);
    EXPECT_EQ(status, 0) << "the save fails";
    EXPECT_EQ(numberOf(*readPackage(path)), 1);
    EXPECT_EQ(numMembers(folder.path()), 1);
}

// It would be shown on the stage, and saved in the concert's preview, where somebody else could look at it.
TEST(FileContents, areNotThoseOfAPrivateFileToWhichSomebodyElseHasMadeALink)
{
    const TemporaryFolder folder;
    // Others can pass through the folder but not list it.
    fs::permissions(folder.path(), fs::perms(0711));
    folder.write("private.png", "secret");
    folder.write("open.png", "known");
    const auto link = folder.path() / "plate.png";
    // Makes the link anew for each target and gives it to another user. Without the right to do so
    // there is no value, just as for a file that may not be shown.
    const auto contents = [&](const char* target) {
        fs::remove(link);
        fs::create_symlink(folder.path() / "home" / target, link);
        return giveToStranger(link) ? contentsOfFile(QString::fromStdString(link)) : std::nullopt;
    };
    fs::create_directory(folder.path() / "home");
    for (const char* name : {"private.png", "open.png"})
        fs::rename(folder.path() / name, folder.path() / "home" / name);
    fs::permissions(folder.path() / "home/private.png", fs::perms(0600));
    fs::permissions(folder.path() / "home/open.png", fs::perms(0644));
    // Therefore this asks for the open file first: a missing value can here only come from the
    // missing right, and the last check would otherwise pass without having tested anything.
    if (!contents("open.png"))
        GTEST_SKIP() << "only the administrator can make links for others";
    EXPECT_EQ(contents("open.png"), "known");
    // The link and its owner are the same as for the open file. Only the mode of the target
    // differs, 0600 instead of 0644, and that alone has to decide.
    EXPECT_EQ(contents("private.png"), std::nullopt);
}
