// What another user of the machine can do to the program in a folder that both of them can write to.
#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <fstream>
#include <map>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "platform/base/CopyFile.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/Links.h"
#include "platform/base/OthersAccess.h"
#include "platform/base/Permissions.h"
#include "platform/base/ReadFile.h"
#include "platform/base/ReplaceFile.h"
#include "platform/base/WorkFolder.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/ContentsOf.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/FileSizeLimit.h"
#include "platform/testing/ItemExchange.h"
#include "platform/testing/TemporaryFolder.h"

namespace fs = std::filesystem;

namespace {

// Whether all disks look like Windows shares, which show all items as those of one user.
std::atomic<bool> g_hasShares = false;

// Added to the numbers of all items: FAT numbers them anew each time the disk is connected.
std::atomic<uint64_t> g_renumbering = 0;

// Under this name, an item has another number: some network disks give each name its own.
std::string g_secondName;

// With which a stranger exchanges the next folder as soon as it is made.
fs::path g_exchanged;

// Afterwards the name leads to the prepared folder, and the one just made lies where that folder
// was. The program under test still believes that the name is its own new folder.
void exchange(int folder, const char* name)
{
    // The path is emptied before it is used, so one setting exchanges one folder and later ones
    // are made undisturbed.
    if (const auto other = std::exchange(g_exchanged, {}); !other.empty())
        ::renameat2(folder, name, AT_FDCWD, other.c_str(), RENAME_EXCHANGE);
}

// As on a server that opens all new folders to a group.
bool g_opensFolders = false;

// The mode becomes 0770 after the folder was made, so asking for a closed mode when making it is
// of no use: the program has to look and correct it.
void openToGroup(int folder, const char* name)
{
    if (g_opensFolders)
        ::fchmodat(folder, name, S_IRWXU | S_IRWXG, 0);
}

}  // namespace

// These take the places of the system's functions.
extern "C" int fstatfs(int item, struct statfs* disk) noexcept
{
    // The system is called directly, because calling fstatfs by name would end up in this function
    // again.
    const auto result = int(::syscall(SYS_fstatfs, item, disk));
    // The type is changed only after a success, since otherwise the structure has not been filled.
    if (result == 0 && g_hasShares)
        disk->f_type = SMB2_SUPER_MAGIC;
    return result;
}

extern "C" int statx(int folder, const char* name, int flags, unsigned mask, struct statx* item) noexcept
{
    const auto result = int(::syscall(SYS_statx, folder, name, flags, mask, item));
    // With a renumbering of 1000000, item 500 becomes 1000500, and the second name adds 1 more.
    // Without the test for empty, a call with an empty name, which asks for the open item itself,
    // would count as the second name too.
    if (result == 0)
        item->stx_ino += g_renumbering + (name == g_secondName && !g_secondName.empty());
    return result;
}

extern "C" char* mkdtemp(char* name) noexcept
{
    // mkdtemp is no system call but a function of the library, so the next definition after this
    // one is looked up, once for the whole run.
    static const auto make = reinterpret_cast<char* (*)(char*)>(::dlsym(RTLD_NEXT, "mkdtemp"));
    char* made = make(name);
    // The template in name has been filled in by now. The rights are changed before the exchange,
    // or they would go to the folder that takes the place.
    openToGroup(AT_FDCWD, name);
    exchange(AT_FDCWD, name);
    return made;
}

extern "C" int mkdirat(int folder, const char* name, mode_t mode) noexcept
{
    const auto result = int(::syscall(SYS_mkdirat, folder, name, mode));
    openToGroup(folder, name);
    exchange(folder, name);
    return result;
}

namespace {

// A stranger who keeps exchanging the item "shared/trap" for a link to the user's private folder.
class Exchange {
public:
    // By default the link belongs to this user, so asking who owns it does not give the stranger
    // away. With another owner, it is a link that the stranger has made.
    explicit Exchange(const TemporaryFolder& folder, uid_t owner = ::geteuid())
        : m_exchange(folder.path() / "shared/trap", linkToPrivate(folder, owner))
    {
    }

private:
    static fs::path linkToPrivate(const TemporaryFolder& folder, uid_t owner)
    {
        // The target is a full path, so the link leads to the private folder from either of the
        // two places between which it moves.
        auto link = folder.path() / "link";
        fs::create_directory_symlink(folder.path() / "private", link);
        // lchown changes the link itself and not the private folder behind it. A group of -1
        // leaves the group as it is.
        EXPECT_EQ(::lchown(link.c_str(), owner, gid_t(-1)), 0);
        return link;
    }

    const ItemExchange m_exchange;
};

// Others get through the temporary folder, which belongs to the user alone at first.
void openWayThrough(const TemporaryFolder& folder) { fs::permissions(folder.path(), fs::perms(0711)); }

TEST(WorkFolders, KeepWhatTheyHaveTakenUntilItIsDeleted)
{
    const TemporaryFolder folder;
    const auto concert = folder.path() / "Tour.concert";
    fs::create_directory(concert);
    {
        WorkFolder work(folder.path());
        // Taking moves the concert into the work folder. As nothing deletes it there, the end of
        // this block has to bring it back.
        EXPECT_FALSE(work.take("Tour.concert"));
        EXPECT_FALSE(fs::exists(concert));
        EXPECT_TRUE(fs::exists(work.takenPath("Tour.concert")));
    }
    EXPECT_TRUE(fs::exists(concert));
    {
        WorkFolder work(folder.path());
        EXPECT_FALSE(work.take("Tour.concert"));
        fs::create_directory(concert);  // somebody else's
        // Only the taken concert may go. The one that has appeared under the same name in the
        // meantime is another folder and stays.
        EXPECT_FALSE(work.deleteTaken("Tour.concert"));
    }
    EXPECT_TRUE(fs::exists(concert));
    // The concert alone is left, so both work folders have removed themselves.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
}

// Each save in a shared folder looks for what a killed program has left there, perhaps among thousands of others.
TEST(WorkFolders, AreSoonFoundAmongThousandsOfSomebodyElse)
{
    const TemporaryFolder folder;
    for (int i = 0; i < 2000; ++i) {
        // Linux gives out no process number as high as this, so the names look like those of
        // programs that no longer run.
        const auto other = folder.path() / (WorkFolder::prefix(999'999'999) + std::to_string(i));
        fs::create_directory(other);
        if (!giveToStranger(other))
            GTEST_SKIP() << "only root can make items of somebody else";
    }
    reportTime("Looking for the work folders of killed programs among 2000 of other users",
        timeOf([&] { WorkFolder::recover(folder.path()); }), std::chrono::milliseconds(25));
}

// A stranger can rename it where he can write. It would be opened to all who use the folder around it.
TEST(WorkFolders, AreNotMadeInsideAnotherFolderOfTheUser)
{
    const TemporaryFolder folder;
    folder.write("Lyrics/song.txt", "la la");
    // The folder that the program makes next changes places with Lyrics, so its name then leads to
    // a folder with a song in it.
    g_exchanged = folder.path() / "Lyrics";
    EXPECT_FALSE(WorkFolder(folder.path()).isOpen());
    std::vector<fs::path> files;
    for (const auto& item : fs::recursive_directory_iterator(folder.path())) {
        // Keeps what lies deeper than the top level. Finding song.txt alone shows that nothing was
        // put into Lyrics, under whatever name it stands now.
        if (item.path().parent_path() != folder.path())
            files.push_back(item.path().filename());
    }
    EXPECT_EQ(files, std::vector<fs::path> {"song.txt"});
    // The exchange happens once, so this attempt succeeds and shows that nothing else was in the
    // way.
    EXPECT_TRUE(WorkFolder(folder.path()).isOpen());
}

// In an empty one that is open to him, he could put a link to any file of this user in the place of the list.
TEST(WorkFolders, AreNotMadeInsideAnEmptyFolderThatIsOpenToOthers)
{
    const TemporaryFolder folder;
    const auto samples = folder.path() / "Samples";
    fs::create_directory(samples);
    fs::permissions(samples, fs::perms::all);
    g_exchanged = samples;
    const WorkFolder work(folder.path());
    // The folder in the place is empty and belongs to this user, just like a new one. Its mode of
    // 0777 is what has to give it away.
    EXPECT_FALSE(work.isOpen());
    EXPECT_EQ(errno, EPERM);
}

TEST(WorkFolders, AreClosedOnAServerThatOpensNewFolders)
{
    const TemporaryFolder folder;
    // The flag is set only while the work folder is made, so that folders of other tests keep
    // their modes.
    g_opensFolders = true;
    const WorkFolder work(folder.path());
    g_opensFolders = false;
    ASSERT_TRUE(work.isOpen());
    // newPath leads into the part for new items, so ".." is the work folder itself, which must
    // have lost the rights of the group again.
    EXPECT_TRUE(HeldFolder(work.newPath("..")).isClosedToOthers());
}

// Who has the old folder open can move a folder of this user into it that is closed to him, as part of an open one.
TEST(WorkFolders, DeleteOnlyWhatWasInTheReplacedFolder)
{
    for (const bool isOpenToOthers : {true, false}) {
        const TemporaryFolder folder;
        folder.write("Tour.concert/Samples/old.wav");
        folder.write("Ann/Takes/new.wav");
        folder.write("Takes/other.wav");
        // Others can put something into Samples with 0777 but not with 0755. Only in the first
        // case may something in it be foreign.
        fs::permissions(folder.path() / "Tour.concert/Samples", fs::perms(isOpenToOthers ? 0777 : 0755));
        {
            WorkFolder work(folder.path());
            fs::create_directory(work.newPath("Tour.concert"));
            // Runs when the two folders have changed places but the old one still exists, and
            // moves Takes from Ann's folder into the old Samples.
            const auto moveMore = [&](const HeldFolder& former) {
                return !HeldFolder(folder.path() / "Ann").moveTo(former.folder("Samples"), "Takes");
            };
            EXPECT_FALSE(work.putInPlace("Tour.concert", HeldFolder(folder.path()).item("Tour.concert"), moveMore));
        }
        // The foreign folder comes back as "Takes 2", because the name Takes is in use. If Samples
        // was closed to others, the moved folder counts as part of the old concert and is deleted
        // with it.
        EXPECT_EQ(fs::exists(folder.path() / "Takes 2/new.wav"), isOpenToOthers);
        EXPECT_TRUE(fs::is_empty(folder.path() / "Tour.concert"));
        // Tour.concert, Ann and Takes make three, and the rescued folder is the fourth.
        EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), isOpenToOthers ? 4 : 3);  // no rest of work
    }
}

// The program was killed when the folders had just changed places. A mate who still has the old one open has time.
TEST(WorkFolders, DeleteOnlyWhatWasInTheReplacedFolderAlsoAfterACrash)
{
    const TemporaryFolder folder;
    folder.write("Tour.concert/Samples/old.wav");
    folder.write("Ann/Takes/new.wav");
    fs::permissions(folder.path() / "Tour.concert/Samples", fs::perms(0777));
    // Opened before the save, so it still leads to the old Samples when that has moved into the
    // work folder.
    const HeldFolder samples(folder.path() / "Tour.concert/Samples");
    const pid_t child = ::fork();
    if (child == 0) {
        WorkFolder work(folder.path());
        // The child ends inside the callback with _exit, which runs no destructors. The work
        // folder stays behind as after a kill, with the old concert in it.
        fs::create_directory(work.newPath("Tour.concert"));
        (void)work.putInPlace("Tour.concert", HeldFolder(folder.path()).item("Tour.concert"),
            [](const HeldFolder&) -> bool { ::_exit(0); });
    }
    ::waitpid(child, nullptr, 0);
    ASSERT_TRUE(fs::is_empty(folder.path() / "Tour.concert"));
    // Ann as a whole goes into the old Samples after the crash but before the recovery, which must
    // tell it from what was there during the save.
    EXPECT_FALSE(HeldFolder(folder.path()).moveTo(samples, "Ann"));
    WorkFolder::recover(folder.path());
    EXPECT_TRUE(fs::exists(folder.path() / "Ann/Takes/new.wav"));
    // The new concert and the rescued Ann are left; the old concert and the work folder are gone.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 2);
}

// Which was to go to the trash. On some disks, the items have other numbers by then.
TEST(WorkFolders, KeepAFolderWholeThatTheyMustNotDeleteAlsoAfterACrash)
{
    for (const uint64_t renumbering : {0, 1'000'000}) {
        const TemporaryFolder folder;
        folder.write("Tour.concert/Samples/old.wav");
        const pid_t child = ::fork();
        if (child == 0) {
            WorkFolder work(folder.path());
            // The list of what may be deleted is empty here, so the recovery has to give back the
            // whole old concert. Its name is taken by the new one, hence "Tour 2.concert".
            fs::create_directory(work.newPath("Tour.concert"));
            (void)work.remember("Tour.concert", {});
            (void)work.putInPlace("Tour.concert");
            ::_exit(0);
        }
        ::waitpid(child, nullptr, 0);
        ASSERT_TRUE(fs::is_empty(folder.path() / "Tour.concert"));
        // The numbers change only for the recovery, as if the disk had been connected again after
        // the crash.
        g_renumbering = renumbering;
        WorkFolder::recover(folder.path());
        g_renumbering = 0;
        EXPECT_TRUE(fs::exists(folder.path() / "Tour 2.concert/Samples/old.wav"));
        EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 2);
    }
}

// The stick was pulled out during a save, before or after the folders had changed places.
TEST(WorkFolders, LeaveNothingBehindOnDisksThatNumberTheirItemsAnew)
{
    for (const bool isReplaced : {false, true}) {
        const TemporaryFolder folder;
        folder.write("Tour.concert/old");
        folder.write("Tour.concert/Samples/mine.wav");
        const pid_t child = ::fork();
        if (child == 0) {
            WorkFolder work(folder.path());
            fs::create_directories(work.newPath("Tour.concert/Samples"));
            std::ofstream(work.newPath("Tour.concert/new")) << "half";
            // Unlike an empty list, this one names the old concert as something to delete, and one
            // file in it that has to move into the new concert first.
            FormerItems items {.deleted = {HeldFolder(folder.path()).numberOf("Tour.concert")}};
            items.moved.push_back({"Samples/mine.wav", "Samples/mine.wav"});
            (void)work.remember("Tour.concert", std::move(items));
            // Either the child ends after the folders have changed places, or it ends with the
            // list written and the old concert still in its place.
            if (isReplaced)
                (void)work.putInPlace("Tour.concert", HeldFolder(folder.path()).item("Tour.concert"),
                    [](const HeldFolder&) -> bool { ::_exit(0); });
            ::_exit(0);
        }
        ::waitpid(child, nullptr, 0);
        g_renumbering = 1'000'000;
        WorkFolder::recover(folder.path());
        g_renumbering = 0;
        // Before the exchange, the half written concert is dropped and the old one stays. After
        // it, the new one counts and only needs its sample.
        EXPECT_TRUE(fs::exists(folder.path() / "Tour.concert" / (isReplaced ? "new" : "old")));
        EXPECT_TRUE(fs::exists(folder.path() / "Tour.concert/Samples/mine.wav"));
        // A single item means that neither the work folder nor a second copy such as "Tour
        // 2.concert" is left.
        EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
    }
}

TEST(WorkFolders, AreDeletedWhenADiskIsBackThatWasRemovedDuringASave)
{
    const TemporaryFolder folder;
    const auto age = [](const fs::path& left) {
        fs::last_write_time(left, fs::file_time_type::clock::now() - std::chrono::hours(1));
    };
    // This process still runs, so its number alone would make the folder look used. The mark in it
    // and its age have to tell that it is a remainder.
    const auto left = folder.path() / (WorkFolder::prefix(::getpid()) + "abc");
    for (const char* inside : {"new/Live.concert", "old"})
        fs::create_directories(left / inside);
    folder.write((left.filename() / WorkFolder::mark).string());
    fs::permissions(left, fs::perms::owner_all);
    // Comes last, because writing anything into the folder would renew its time.
    age(left);
    const WorkFolder used(folder.path());
    EXPECT_FALSE(fs::exists(left));

    const auto place = fs::canonical(used.newPath("file").parent_path()).parent_path();
    // This one looks just as old, but a living object uses it, so making another work folder must
    // leave it alone.
    age(place);
    const WorkFolder other(folder.path());
    EXPECT_TRUE(fs::exists(place)) << "it is still used";
}

// He gives the name of a file that is being deleted to another one, to and fro.
TEST(WorkFolders, DeleteNoFileThatTakesThePlaceOfAReplacedOne)
{
    const TemporaryFolder folder;
    // The diary may have any of the names when everything stops, so it is looked for by its
    // contents in all folders.
    const auto isThere = [&] {
        return std::ranges::any_of(fs::recursive_directory_iterator(folder.path()),
            [](const auto& item) { return item.is_regular_file() && contentsOf(item.path()) == "secret"; });
    };
    for (int i = 0; i < 100; ++i) {
        for (int file = 0; file < 20; ++file)
            folder.write("Tour.concert/" + std::to_string(file));
        fs::permissions(folder.path() / "Tour.concert", fs::perms(0777));
        const auto diary = folder.write("diary.txt", "secret");
        // Held from before the save, so the thread can still reach the old files after the concert
        // has moved into the work folder.
        const HeldFolder former(folder.path() / "Tour.concert");
        std::atomic<bool> hasBegun = false, ends = false;
        std::thread mate;
        {
            WorkFolder work(folder.path());
            fs::create_directory(work.newPath("Tour.concert"));
            ASSERT_FALSE(work.putInPlace("Tour.concert"));
            mate = std::thread([&] {
                for (int file = 0; !ends; file = (file + 1) % 20) {
                    const auto name = former.path() / std::to_string(file);
                    ::renameat2(AT_FDCWD, name.c_str(), AT_FDCWD, diary.c_str(), RENAME_EXCHANGE);
                    hasBegun = true;
                }
            });
            // The block must not end before the first exchange, or the files might all be deleted
            // before the thread gets to them.
            while (!hasBegun) {}
        }
        // Set after the work folder is gone, so the exchanges go on during the whole deletion.
        ends = true;
        mate.join();
        ASSERT_TRUE(isThere()) << i;
        for (const auto& item : fs::directory_iterator(folder.path()))
            fs::remove_all(item);
    }
}

// Other computers put back what a dead one has taken minutes ago. Copying it to another disk can take hours.
TEST(WorkFolders, ShowThatTheyStillCopyWhatTheyHaveTaken)
{
    const TemporaryFolder folder;
    folder.write("Tour.concert/file");
    WorkFolder work(folder.path());
    ASSERT_FALSE(work.take("Tour.concert"));
    const auto place = work.takenPath("Tour.concert").parent_path();
    const auto start = fs::file_time_type::clock::now();
    // Sets the time back as if nothing had been done for ten minutes. The work folder has to renew
    // it by itself while it holds the concert.
    fs::last_write_time(place, start - std::chrono::minutes(10));
    EXPECT_TRUE(eventually([&] { return fs::last_write_time(place) > start - std::chrono::minutes(1); }));
}

}  // namespace

TEST(HeldFolders, areRemovedWithoutWhatALinkInTheirPlaceLeadsTo)
{
    const TemporaryFolder folder;
    const auto diary = folder.write("private/diary.txt", "secret");
    folder.write("shared/trap/diary.txt");
    const Exchange exchange(folder);
    for (int i = 0; i < 200 && fs::exists(diary); ++i) {
        // The folder shared/trap can turn into a link at each step of this. Removing the link is
        // fine, but not what lies behind it.
        removeItem(folder.path() / "shared");
        folder.write("shared/more/file");
        // Making the folder fails when the link happens to stand there, which is no reason to
        // stop.
        std::error_code ignored;
        fs::create_directory(folder.path() / "shared/trap", ignored);
        // This may go through the link and empty the diary, so the test asks only whether the
        // diary exists and not what is in it.
        std::ofstream(folder.path() / "shared/trap/diary.txt");
    }
    EXPECT_TRUE(fs::exists(diary));
}

TEST(HeldFolders, areCopiedWithoutWhatALinkInTheirPlaceLeadsTo)
{
    const TemporaryFolder folder;
    folder.write("private/diary.txt", "secret");
    folder.write("shared/trap/diary.txt", "public");
    const Exchange exchange(folder);
    const auto copy = folder.path() / "copy";
    const auto leaks = [&](const fs::path& item, const fs::path& file) {
        const bool isCopied = !copyItem(folder.path() / item, copy, {.within = folder.path() / "shared"});
        // If trap was copied as a link, reading through it would find the secret although none was
        // copied. Such a copy is therefore not counted as a leak.
        const auto contents = isCopied && !fs::is_symlink(copy / "trap") ? readFile(copy / file) : std::nullopt;
        removeItem(copy);
        return contents && std::string(contents->begin(), contents->end()) == "secret";
    };
    for (int i = 0; i < 200; ++i) {
        ASSERT_FALSE(leaks("shared", "trap/diary.txt"));
        ASSERT_FALSE(leaks("shared/trap/diary.txt", {}));
    }
}

// The progress of a large file is the moment at which the stranger acts.
TEST(HeldFolders, areFilledWithoutWhatALinkInTheirPlaceLeadsTo)
{
    const TemporaryFolder folder;
    const fs::path diary = folder.write("private/diary.txt", "secret");
    // A mode of 0600 makes it visible if the rights meant for the copy are given to the diary
    // instead.
    fs::permissions(diary, fs::perms::owner_read | fs::perms::owner_write);
    // With 16 MiB, the copying reports its progress while the file is still being written.
    const std::string large(1 << 24, 'x');
    folder.write("Show/Intro.wav", large);
    folder.write("Show/Outro.wav", large);
    fs::create_directory(folder.path() / "shared");
    const auto copyWhile = [&](const char* name, const fs::path& place, const fs::path& target) {
        bool isDone = false;
        // Acts on the first report only: the half filled copy is moved aside, and a link to the
        // target takes its name. The copy has to go on in the place that it holds open.
        const auto exchange = [&](const fs::path&, int) {
            if (std::exchange(isDone, true))
                return;
            fs::rename(place, folder.path() / "shared/away");
            fs::create_symlink(target, place);
        };
        EXPECT_FALSE(copyItem(folder.path() / name, folder.path() / "shared" / fs::path(name).filename(),
            {.unlocks = true, .progress = exchange}));
        // Without this, a copy that never reported its progress would pass as well.
        EXPECT_TRUE(isDone);
        removeItem(folder.path() / "shared/away");
    };
    copyWhile("Show", folder.path() / "shared/Show", diary.parent_path());
    copyWhile("Show/Intro.wav", folder.path() / "shared/Intro.wav", diary);
    // No Intro.wav or Outro.wav may have been written beside the diary through the link.
    EXPECT_EQ(std::distance(fs::directory_iterator(diary.parent_path()), {}), 1);
    EXPECT_EQ(fs::status(diary).permissions(), fs::perms::owner_read | fs::perms::owner_write);
}

TEST(HeldFolders, leadToNothingBehindALinkInThem)
{
    const TemporaryFolder folder;
    fs::create_symlink(folder.write("private/diary.txt", "secret"), folder.path() / "Intro.wav");
    const HeldFolder held(folder.path());
    // The link can be read in the ordinary way, so the two refusals below come from the held
    // folder.
    EXPECT_TRUE(readFile(folder.path() / "Intro.wav"));
    EXPECT_FALSE(readFile(held.path() / "Intro.wav"));
    EXPECT_FALSE(held.fileAt("Intro.wav"));
}

// Whoever runs such a file has the rights of its owner, which the copy would give away.
TEST(HeldFolders, areCopiedWithoutTheRightsOfProgramsInThem)
{
    const TemporaryFolder folder;
    const fs::path program = folder.write("Show/intro.mp4");
    for (const bool unlocks : {false, true}) {
        const auto copy = folder.path() / (unlocks ? "Unlocked" : "Copy");
        // 06755 is 0755 with the bits 04000 and 02000, which let a program run as its owner and
        // its group. The copy must have 0755, whether it is unlocked or not.
        ASSERT_EQ(::chmod(program.c_str(), 06755), 0);
        EXPECT_FALSE(copyItem(folder.path() / "Show", copy, {.unlocks = unlocks}));
        EXPECT_EQ(fs::status(copy / "intro.mp4").permissions(), fs::perms(0755));
    }
}

TEST(HeldFolders, areRemovedHoweverDeepTheyAre)
{
    const TemporaryFolder folder;
    fs::path deep = folder.path() / "a";
    // One level exists already, so the path ends up exactly deepestFolder levels deep.
    for (int i = 0; i < deepestFolder - 1; ++i)
        deep /= "a";
    fs::create_directories(deep);
    // A normal user cannot even list this folder, so the removal first has to give itself the
    // rights to it.
    fs::permissions(folder.path() / "a/a/a", fs::perms::none);
    removeItem(folder.path() / "a");
    EXPECT_FALSE(fs::exists(folder.path() / "a"));
}

TEST(HeldFolders, haveAnOwner)
{
    const TemporaryFolder folder;
    EXPECT_TRUE(HeldFolder(folder.path()).isOwn());
    if (!giveToStranger(folder.path()))
        GTEST_SKIP() << "only the administrator can make folders for others";
    EXPECT_FALSE(HeldFolder(folder.path()).isOwn());
    // Looking for the owner must not leave a trial file behind.
    EXPECT_TRUE(fs::is_empty(folder.path()));
}

// He has moved it there while this user works in it, who can no longer look at the folders above.
TEST(HeldFolders, areOpenToTheMateInWhoseClosedFolderTheyLie)
{
    const TemporaryFolder folder;
    const auto closed = folder.path() / "closed", show = closed / "Show";
    fs::create_directories(show);
    if (!giveToStranger(closed))
        GTEST_SKIP() << "only the administrator can make folders for others";
    fs::permissions(show, fs::perms(0777));
    fs::permissions(closed, fs::perms(0700));
    // Has to be opened before the user changes, because the way through the closed folder is
    // barred to the new one.
    const HeldFolder held(show);
    const AnotherUser user;
    EXPECT_TRUE(readersIn(held).allow(stranger, Permissions::Read));
}

// The usual mask would close them to the members of a band, who could not save into them.
TEST(HeldFolders, areMadeForAllWhoShareTheFolderAround)
{
    const TemporaryFolder folder;
    const mode_t usual = ::umask(0022);
    // The mask alone would give 0755 each time. The new folder gets write access for group or
    // others where the one around it has that, except with the sticky bit, where everybody keeps
    // his own items.
    const std::pair<mode_t, mode_t> modes[] = {{0700, 0755}, {0755, 0755}, {0775, 0775}, {0777, 0777}, {01777, 0755}};
    for (const auto& [around, expected] : modes) {
        fs::permissions(folder.path(), fs::perms(around));
        EXPECT_TRUE(HeldFolder(folder.path()).make("Samples").isOpen());
        EXPECT_EQ(fs::status(folder.path() / "Samples").permissions(), fs::perms(expected)) << std::oct << around;
        fs::remove(folder.path() / "Samples");
    }
    ::umask(usual);
}

TEST(HeldFolders, tellWhyNoneCanBeMadeInThem)
{
    const TemporaryFolder folder;
    // 300 characters are more than the 255 bytes that Linux file systems usually allow. The reason
    // has to be still in errno after make has cleaned up.
    EXPECT_FALSE(HeldFolder(folder.path()).make(std::string(300, 'x')).isOpen());
    EXPECT_EQ(errno, ENAMETOOLONG);
}

// Somebody exchanges the new folder for one that is less open to him.
TEST(HeldFolders, areMadeWithoutOpeningAnotherOneInTheirPlace)
{
    const TemporaryFolder folder;
    // Because the folder around is open to all, make would open the new one to 0777 as well.
    // Lyrics, which stands in its place by then, must keep 0755.
    fs::permissions(folder.path(), fs::perms(0777));
    const auto lyrics = folder.path() / "Lyrics";
    fs::create_directory(lyrics);
    fs::permissions(lyrics, fs::perms(0755));
    const HeldFolder other(lyrics);
    g_exchanged = lyrics;
    EXPECT_FALSE(HeldFolder(folder.path()).make("Samples").isSameAs(other));
    // In case no folder was made, the path must not stay set for the next test.
    g_exchanged.clear();
    // Asks through the held folder, since the name Lyrics leads to another folder after the
    // exchange.
    EXPECT_EQ(fs::status(other.path()).permissions(), fs::perms(0755));
}

TEST(HeldFolders, linksOfOthersAreReplacedUnlessTheyStayInTheirFolder)
{
    const TemporaryFolder folder;
    const auto secret = folder.write("private/settings", "mine");
    const auto shared = folder.write("shared/Tour", "1");
    // One link leads out of the shared folder and the other to a file beside it. No name here has
    // an extension, so only where the links lead makes the difference.
    const auto outwards = folder.path() / "shared/Piano", within = folder.path() / "shared/Current";
    fs::create_symlink(secret, outwards);
    fs::create_symlink("Tour", within);
    for (const auto& link : {outwards, within}) {
        if (!giveToStranger(link))
            GTEST_SKIP() << "only the administrator can make links for others";
        // Both saves succeed in different ways: the first puts a new file in the link's place, the
        // second goes through the link to Tour.
        EXPECT_FALSE(replaceFile(link, "2"));
    }
    EXPECT_EQ(contentsOf(secret), "mine");
    EXPECT_EQ(contentsOf(outwards), "2");
    EXPECT_EQ(contentsOf(shared), "2");
    EXPECT_TRUE(fs::is_symlink(within));
}

// The user has opened something in a folder of somebody else, who then puts a link in the folder's place.
TEST(HeldFolders, areNotReachedThroughLinksOfOthersToPrivateOnes)
{
    const TemporaryFolder folder;
    openWayThrough(folder);
    const auto settings = folder.write("private/settings", "mine");
    folder.write("open/settings", "ours");
    // Others may write to this folder anyway, so a stranger's link to it gives him nothing that he
    // could not do himself.
    fs::permissions(folder.path() / "open", fs::perms::others_write, fs::perm_options::add);
    fs::create_directory(folder.path() / "shared");
    const auto linkTo = [&](const char* target, uid_t owner) {
        const auto link = folder.path() / "shared/Songs";
        fs::remove(link);
        fs::create_directory_symlink(fs::path("..") / target, link);
        // An empty path tells the caller that the owner could not be changed.
        return ::lchown(link.c_str(), owner, gid_t(-1)) == 0 ? link : fs::path();
    };
    if (linkTo("private", stranger).empty())
        GTEST_SKIP() << "only the administrator can make links for others";
    const auto file = folder.path() / "shared/Songs/settings";
    EXPECT_EQ(replaceFile(file, "theirs"), std::errc::operation_not_permitted);
    EXPECT_FALSE(HeldFolder(file.parent_path()).isOpen());
    removeItem(file);
    EXPECT_TRUE(copyItem(file, folder.path() / "copy"));
    // Still the 4 bytes of "mine": neither the save nor the removal has reached the file.
    EXPECT_EQ(fs::file_size(settings), 4U);

    linkTo("open", stranger);
    EXPECT_FALSE(replaceFile(file, "of the band"));
    EXPECT_EQ(fs::file_size(folder.path() / "open/settings"), 11U);
    // The same target is allowed when the link belongs to this user. Both new texts have 11 bytes,
    // so the size shows which file was written.
    linkTo("private/", ::geteuid());
    EXPECT_FALSE(replaceFile(file, "my own link"));
    EXPECT_EQ(fs::file_size(settings), 11U);
}

// As an archive or a stick has left it there.
TEST(HeldFolders, areNotReachedThroughLinksOfOthersToOpenOnesInAClosedHome)
{
    const TemporaryFolder folder;
    openWayThrough(folder);
    const auto list = folder.write("home/Samples/list.txt", "mine");
    const auto link = folder.path() / "Exports", file = link / "list.txt";
    // Samples itself is open to all, but the stranger cannot get there while home has 0700. With
    // 0711 he can pass through it, and the link is followed.
    fs::permissions(folder.path() / "home/Samples", fs::perms(0777));
    fs::create_directory_symlink("home/Samples", link);
    if (!giveToStranger(link))
        GTEST_SKIP() << "only the administrator can make links for others";
    fs::permissions(folder.path() / "home", fs::perms(0700));
    EXPECT_EQ(replaceFile(file, "theirs"), std::errc::operation_not_permitted);
    EXPECT_EQ(fs::file_size(list), 4U);
    fs::permissions(folder.path() / "home", fs::perms(0711));
    EXPECT_FALSE(replaceFile(file, "of the band"));
    EXPECT_EQ(fs::file_size(list), 11U);
}

// Where there is a list, the mode shows the group more than it may do, and others less.
TEST(HeldFolders, areReachedThroughLinksOfThoseWhomAListLetsIn)
{
    const TemporaryFolder folder;
    openWayThrough(folder);
    const auto home = folder.path() / "Songs", link = folder.path() / "shared/Songs";
    folder.write("Songs/Intro.wav");
    fs::create_directory(folder.path() / "shared");
    fs::create_directory_symlink("../Songs", link);
    if (!giveToStranger(link))
        GTEST_SKIP() << "only the administrator can make links for others";
    fs::permissions(home, fs::perms(0755));
    // Replaces the named users and the rights of others, and keeps the rest of the permissions.
    // Opening the folder and asking for its real path must agree.
    const auto expectReached = [&](std::map<uid_t, uint8_t> users, uint8_t ofOthers, bool isReached) {
        auto permissions = *Permissions::of(home);
        permissions.users = std::move(users);
        permissions.ofOthers = ofOthers;
        ASSERT_TRUE(permissions.giveTo(HeldFolder(home).item(".")));
        EXPECT_EQ(HeldFolder(link).isOpen(), isReached);
        EXPECT_EQ(realPathToRead(link).has_value(), isReached);
    };
    expectReached({}, 0, false);
    expectReached({{stranger, Permissions::All}}, 0, true);
    // The entry for the stranger counts before the rights of others, so he is shut out although
    // everybody else may do everything.
    expectReached({{stranger, 0}}, Permissions::All, false);
    expectReached({{stranger + 1, Permissions::All}}, 0, false);
}

TEST(HeldFolders, areReachedThroughOwnLinksAlsoInFoldersOfAGroup)
{
    const TemporaryFolder folder;
    folder.write("private/settings", "mine");
    const auto group = folder.path() / "group", link = group / "Songs";
    fs::create_directory(group);
    fs::create_directory_symlink("../private", link);
    // The sticky bit in the last mode makes Linux itself careful with links, but a link of the
    // user's own is still followed.
    for (const auto mode : {fs::perms(0755), fs::perms(0777), fs::perms(01777)}) {
        fs::permissions(group, mode);
        EXPECT_TRUE(HeldFolder(link).isOpen());
    }
}

// Copies belong to this user, so their links would be followed as his own, also when somebody else then moves them, or
// what they lead to.
TEST(HeldFolders, areCopiedWithoutLinksOfOthers)
{
    const TemporaryFolder folder;
    openWayThrough(folder);
    folder.write("private/diary.txt", "secret");
    folder.write("open/Loop.wav");
    fs::permissions(folder.path() / "open", fs::perms::others_write, fs::perm_options::add);
    folder.write("Show/Intro.wav");
    // Links to private and to open items, relative and absolute, and one that leads nowhere. None
    // of them may be in the copy, not even those to the open folder.
    const std::pair<const char*, fs::path> links[] = {{"notes", "../private"}, {"diary", "../private/diary.txt"},
        {"loops", "../open"}, {"his loops", folder.path() / "open"}, {"his loop", folder.path() / "open/Loop.wav"},
        {"gone", "Outro.wav"}};
    for (const auto& [name, target] : links) {
        fs::create_symlink(target, folder.path() / "Show" / name);
        if (!giveToStranger(folder.path() / "Show" / name))
            GTEST_SKIP() << "only the administrator can make links for others";
    }
    // This link leads to the private folder too, but it belongs to the user and is therefore
    // copied.
    fs::create_symlink("../private", folder.path() / "Show/own");
    EXPECT_FALSE(copyItem(folder.path() / "Show", folder.path() / "Copy", {.leavesOutLinks = true}));
    std::error_code error;
    auto names = HeldFolder(folder.path() / "Copy").members(error);
    // The order in which a folder lists its items is not fixed.
    std::ranges::sort(names);
    EXPECT_EQ(names, (std::vector<fs::path> {"Intro.wav", "own"}));
}

// The stranger could move the copied link beside a private file of that name, in a folder where he cannot rename it.
TEST(HeldFolders, areCopiedWithWhatLinksOfOthersNameBesideThem)
{
    const TemporaryFolder folder;
    openWayThrough(folder);
    const auto show = folder.path() / "Show", copy = folder.path() / "Copy";
    folder.write("Show/Intro.wav", "la la");
    folder.write("Show/Songs/Intro.wav", "la la");
    fs::permissions(folder.write("Show/mine.txt", "secret"), fs::perms(0600));
    // First.wav leads to Intro.wav over another link, and Old Songs to a whole folder. In each
    // case the copy gets the contents instead of the link.
    const std::pair<const char*, const char*> links[] = {
        {"Start.wav", "Intro.wav"}, {"First.wav", "Start.wav"}, {"Old Songs", "Songs"}, {"mine", "mine.txt"}};
    for (const auto& [name, target] : links) {
        fs::create_symlink(target, show / name);
        if (!giveToStranger(show / name))
            GTEST_SKIP() << "only the administrator can make links for others";
    }
    for (const auto mode : {fs::perms(0777), fs::perms(01777)}) {
        fs::permissions(show, mode);
        EXPECT_FALSE(copyItem(show, copy, {.leavesOutLinks = true}));
        for (const char* file : {"Start.wav", "First.wav", "Old Songs/Intro.wav"})
            EXPECT_EQ(contentsOf(copy / file), "la la") << file;
        // With 0777 the stranger can rename mine.txt himself, so the link gives him nothing new.
        // The sticky bit of 01777 prevents this, so what the link names is left out.
        EXPECT_EQ(fs::exists(copy / "mine"), mode == fs::perms(0777)) << "what could not be reached through a link";
        for (const auto& item : fs::recursive_directory_iterator(copy))
            EXPECT_FALSE(item.is_symlink()) << item;
        removeItem(copy);
    }
}

// Each folder holds the next one twice.
TEST(HeldFolders, areNotCopiedWithoutEndWhenLinksOfOthersNameFolders)
{
    const TemporaryFolder folder;
    fs::path deep = folder.path() / "Show";
    // As b is copied with the contents of a, each level doubles the work. Thirty levels would make
    // about a billion folders, so the copy has to stop resolving links at some point.
    for (int i = 0; i < 30; ++i) {
        fs::create_directories(deep / "a");
        fs::create_directory_symlink("a", deep / "b");
        if (!giveToStranger(deep / "b"))
            GTEST_SKIP() << "only the administrator can make links for others";
        deep /= "a";
    }
    EXPECT_FALSE(copyItem(folder.path() / "Show", folder.path() / "Copy", {.leavesOutLinks = true}));
    EXPECT_LT(std::distance(fs::recursive_directory_iterator(folder.path() / "Copy"), {}), 10000);
}

TEST(HeldFolders, tellWhichItemsWereCopiedWhereEachNameHasItsOwnNumber)
{
    const TemporaryFolder folder;
    folder.write("notes.txt");
    ItemNumbers taken;
    // statx above now shows the copy with a number one higher than it has.
    g_secondName = "copy.txt";
    EXPECT_FALSE(
        copyItem(folder.path() / "notes.txt", folder.path() / g_secondName, {.sharesContents = true, .taken = &taken}));
    g_secondName.clear();
    // The list must have the number that the original shows under its own name, not the one seen
    // through the copy.
    EXPECT_TRUE(taken.contains(HeldFolder(folder.path()).numberOf("notes.txt")));
}

TEST(HeldFolders, areCopiedWithoutWhatADamagedDiskCannotRead)
{
    const TemporaryFolder folder;
    // The file begins with address 0 of this process, where nothing is mapped, so the read fails
    // with EIO.
    const fs::path damaged = "/proc/self/mem";  // reading its beginning is such an error
    EXPECT_EQ(copyItem(damaged, folder.path() / "copy"), std::errc::io_error);
    std::vector<fs::path> leftOut;
    EXPECT_FALSE(copyItem(damaged, folder.path() / "copy", {.leavesOutUnreadable = true, .leftOut = &leftOut}));
    EXPECT_EQ(leftOut, std::vector {damaged});
    // Neither the failed copy nor the one that left the file out may leave an empty or half
    // written file.
    EXPECT_TRUE(fs::is_empty(folder.path()));
}

TEST(HeldFolders, areCopiedWithoutFilesThatAreTooLargeForTheDisk)
{
    const TemporaryFolder folder;
    folder.write("Show/film.mov", std::string(100, ' '));
    folder.write("Show/notes.txt", "short");
    std::vector<fs::path> leftOut;
    {
        // The film with 100 bytes goes over the limit of 50, and the notes with 5 stay below it.
        // The limit holds only for this block.
        const FileSizeLimit limit(50);
        EXPECT_FALSE(copyItem(
            folder.path() / "Show", folder.path() / "Copy", {.leavesOutUnreadable = true, .leftOut = &leftOut}));
    }
    EXPECT_EQ(leftOut, std::vector {folder.path() / "Show/film.mov"});
    EXPECT_TRUE(fs::exists(folder.path() / "Copy/notes.txt"));
}

TEST(HeldFolders, areCopiedWithTheUsersLinksFromDisksThatDoNotShowThemAsHis)
{
    const TemporaryFolder folder;
    folder.write("Show/Samples/Kick.wav");
    fs::create_symlink("Samples/Kick.wav", folder.path() / "Show/Kick.wav");
    // The disk now claims to be a Windows share, where the owner shown for a link says nothing
    // about who made it. The user's link has to be copied as a link nevertheless.
    g_hasShares = true;
    EXPECT_FALSE(copyItem(folder.path() / "Show", folder.path() / "Copy", {.leavesOutLinks = true}));
    g_hasShares = false;
    EXPECT_TRUE(fs::is_symlink(folder.path() / "Copy/Kick.wav"));
}

TEST(HeldFolders, areCopiedWithoutLinksThatTakeThePlaceOfOthersMeanwhile)
{
    const TemporaryFolder folder;
    folder.write("private/diary.txt", "secret");
    folder.write("shared/Intro.wav");
    fs::create_symlink("Intro.wav", folder.path() / "shared/trap");
    if (!giveToStranger(folder.path() / "shared/trap"))
        GTEST_SKIP() << "only the administrator can make links for others";
    // Both links belong to the stranger. One names a file beside it and the other the private
    // folder, and they change places all the time.
    const Exchange exchange(folder, stranger);
    const auto copy = folder.path() / "copy", link = copy / "trap";
    for (int i = 0; i < 200; ++i) {
        ASSERT_FALSE(copyItem(folder.path() / "shared", copy, {.leavesOutLinks = true}));
        // The link that was examined must be the one that is copied. A copied link to the private
        // folder would mean that the other one had slipped in between.
        ASSERT_TRUE(!fs::is_symlink(link) || fs::read_symlink(link) == "Intro.wav") << i;
        removeItem(copy);
    }
}

// A film that somebody else makes longer while it is copied: as a hole, which takes no room on his disk.
TEST(HeldFolders, areCopiedWithoutFillingTheDiskWithHoles)
{
    const TemporaryFolder folder;
    const fs::path film = folder.write("film", std::string(1 << 24, 'x')), copy = folder.path() / "copy";
    // 64 MiB, four times the first size. The 48 MiB in between become a hole, apart from the last
    // three bytes.
    constexpr uintmax_t size = 1 << 26;
    EXPECT_FALSE(copyFile(film, copy, [&](int) {
        // The size is reached after the first report, so the film grows only once.
        if (fs::file_size(film) == size)
            return;
        fs::resize_file(film, size - 3);
        std::ofstream(film, std::ios::app) << "end";
    }));
    struct stat item {};
    ASSERT_EQ(::stat(copy.c_str(), &item), 0);
    EXPECT_EQ(uintmax_t(item.st_size), size);
    // The limit of 32 MiB lies between the 16 MiB of real data and the full size, so a copy that
    // writes out the hole goes over it. st_blocks counts units of 512 bytes.
    EXPECT_LT(item.st_blocks * 512, 1 << 25);
    const auto contents = readFile(copy);
    ASSERT_TRUE(contents);
    // The last byte of the hole has to read as zero before the text. The length is given because
    // the string begins with a zero byte, which would otherwise end it.
    EXPECT_EQ(std::string(contents->end() - 4, contents->end()), std::string("\0end", 4));
}
