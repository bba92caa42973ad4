// What another user of the machine can do to the program in a folder that both of them can write to.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>
#include <utility>
#include <vector>

#include "platform/base/CopyFile.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/ReadFile.h"
#include "platform/base/ReplaceFile.h"
#include "platform/testing/TemporaryFolder.h"

namespace fs = std::filesystem;

namespace {

constexpr uid_t stranger = 4321;

// A stranger who keeps exchanging the folder "shared/trap" for a link to the user's private folder.
class Exchange {
public:
    explicit Exchange(const TemporaryFolder& folder)
        : m_trap(folder.path() / "shared/trap"), m_link(folder.path() / "link")
    {
        fs::create_directory_symlink(folder.path() / "private", m_link);
        m_thread = std::thread([this] {
            while (!m_ends) {
                ::renameat2(AT_FDCWD, m_trap.c_str(), AT_FDCWD, m_link.c_str(), RENAME_EXCHANGE);
                std::this_thread::sleep_for(std::chrono::microseconds(10));  // the disk does one thing after the other
            }
        });
    }
    ~Exchange()
    {
        m_ends = true;
        m_thread.join();
    }

private:
    const fs::path m_trap;
    const fs::path m_link;
    std::atomic<bool> m_ends = false;
    std::thread m_thread;
};

}  // namespace

TEST(HeldFolders, areRemovedWithoutWhatALinkInTheirPlaceLeadsTo)
{
    const TemporaryFolder folder;
    const auto diary = folder.write("private/diary.txt", "secret");
    folder.write("shared/trap/diary.txt");
    const Exchange exchange(folder);
    for (int i = 0; i < 200 && fs::exists(diary); ++i) {
        removeItem(folder.path() / "shared");
        folder.write("shared/more/file");
        std::error_code ignored;
        fs::create_directory(folder.path() / "shared/trap", ignored);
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
        const auto contents = isCopied && !fs::is_symlink(copy / "trap") ? readFile(copy / file) : std::nullopt;
        removeItem(copy);
        return contents && std::string(contents->begin(), contents->end()) == "secret";
    };
    for (int i = 0; i < 200; ++i) {
        ASSERT_FALSE(leaks("shared", "trap/diary.txt"));
        ASSERT_FALSE(leaks("shared/trap/diary.txt", {}));
    }
}

// Whoever runs such a file has the rights of its owner, which the copy would give away.
TEST(HeldFolders, areCopiedWithoutTheRightsOfProgramsInThem)
{
    const TemporaryFolder folder;
    const fs::path program = folder.write("Show/intro.mp4");
    for (const bool unlocks : {false, true}) {
        const auto copy = folder.path() / (unlocks ? "Unlocked" : "Copy");
        ASSERT_EQ(::chmod(program.c_str(), 06755), 0);
        EXPECT_FALSE(copyItem(folder.path() / "Show", copy, {.unlocks = unlocks}));
        EXPECT_EQ(fs::status(copy / "intro.mp4").permissions(), fs::perms(0755));
    }
}

TEST(HeldFolders, areRemovedHoweverDeepTheyAre)
{
    const TemporaryFolder folder;
    fs::path deep = folder.path() / "a";
    for (int i = 0; i < deepestFolder - 1; ++i)
        deep /= "a";
    fs::create_directories(deep);
    fs::permissions(folder.path() / "a/a/a", fs::perms::none);
    removeItem(folder.path() / "a");
    EXPECT_FALSE(fs::exists(folder.path() / "a"));
}

TEST(HeldFolders, haveAnOwner)
{
    const TemporaryFolder folder;
    EXPECT_TRUE(HeldFolder(folder.path()).isOwn());
    if (::chown(folder.path().c_str(), stranger, gid_t(-1)) != 0)
        GTEST_SKIP() << "only the administrator can make folders for others";
    EXPECT_FALSE(HeldFolder(folder.path()).isOwn());
    EXPECT_TRUE(fs::is_empty(folder.path()));
}

TEST(HeldFolders, linksOfOthersAreReplacedUnlessTheyStayInTheirFolder)
{
    const TemporaryFolder folder;
    const auto secret = folder.write("private/settings", "mine");
    const auto shared = folder.write("shared/Tour", "1");
    const auto outwards = folder.path() / "shared/Piano", within = folder.path() / "shared/Current";
    fs::create_symlink(secret, outwards);
    fs::create_symlink("Tour", within);
    for (const auto& link : {outwards, within}) {
        if (::lchown(link.c_str(), stranger, gid_t(-1)) != 0)
            GTEST_SKIP() << "only the administrator can make links for others";
        EXPECT_FALSE(replaceFile(link, "2"));
    }
    const auto textOf = [](const fs::path& path) {
        const auto contents = readFile(path);
        return contents ? std::string(contents->begin(), contents->end()) : std::string();
    };
    EXPECT_EQ(textOf(secret), "mine");
    EXPECT_EQ(textOf(outwards), "2");
    EXPECT_EQ(textOf(shared), "2");
    EXPECT_TRUE(fs::is_symlink(within));
}

// The user has opened something in a folder of somebody else, who then puts a link in the folder's place.
TEST(HeldFolders, areNotReachedThroughLinksOfOthersToPrivateOnes)
{
    const TemporaryFolder folder;
    const auto settings = folder.write("private/settings", "mine");
    folder.write("open/settings", "ours");
    fs::permissions(folder.path() / "open", fs::perms::others_write, fs::perm_options::add);
    fs::create_directory(folder.path() / "shared");
    const auto linkTo = [&](const char* target, uid_t owner) {
        const auto link = folder.path() / "shared/Songs";
        fs::remove(link);
        fs::create_directory_symlink(fs::path("..") / target, link);
        return ::lchown(link.c_str(), owner, gid_t(-1)) == 0 ? link : fs::path();
    };
    if (linkTo("private", stranger).empty())
        GTEST_SKIP() << "only the administrator can make links for others";
    const auto file = folder.path() / "shared/Songs/settings";
    EXPECT_EQ(replaceFile(file, "theirs"), std::errc::operation_not_permitted);
    EXPECT_FALSE(HeldFolder(file.parent_path()).isOpen());
    removeItem(file);
    EXPECT_TRUE(copyItem(file, folder.path() / "copy"));
    EXPECT_EQ(fs::file_size(settings), 4U);

    linkTo("open", stranger);
    EXPECT_FALSE(replaceFile(file, "of the band"));
    EXPECT_EQ(fs::file_size(folder.path() / "open/settings"), 11U);
    linkTo("private/", ::geteuid());
    EXPECT_FALSE(replaceFile(file, "my own link"));
    EXPECT_EQ(fs::file_size(settings), 11U);
}

TEST(HeldFolders, areReachedThroughOwnLinksAlsoInFoldersOfAGroup)
{
    const TemporaryFolder folder;
    folder.write("private/settings", "mine");
    const auto group = folder.path() / "group", link = group / "Songs";
    fs::create_directory(group);
    fs::create_directory_symlink("../private", link);
    for (const auto mode : {fs::perms(0755), fs::perms(0777), fs::perms(01777)}) {
        fs::permissions(group, mode);
        EXPECT_TRUE(HeldFolder(link).isOpen());
    }
}

// Copies belong to this user, so their links would be followed as his own.
TEST(HeldFolders, areCopiedWithoutLinksOfOthersToPrivateFiles)
{
    const TemporaryFolder folder;
    folder.write("private/diary.txt", "secret");
    folder.write("open/Loop.wav");
    fs::permissions(folder.path() / "open", fs::perms::others_write, fs::perm_options::add);
    folder.write("Show/Intro.wav");
    const std::pair<const char*, const char*> links[] = {
        {"notes", "../private"}, {"diary", "../private/diary.txt"}, {"loops", "../open"}, {"start", "Intro.wav"}};
    for (const auto& [name, target] : links) {
        fs::create_symlink(target, folder.path() / "Show" / name);
        if (::lchown((folder.path() / "Show" / name).c_str(), stranger, gid_t(-1)) != 0)
            GTEST_SKIP() << "only the administrator can make links for others";
    }
    fs::create_symlink("../private", folder.path() / "Show/own");
    EXPECT_FALSE(copyItem(folder.path() / "Show", folder.path() / "Copy", {.leavesOutLinks = true}));
    std::error_code error;
    auto names = HeldFolder(folder.path() / "Copy").members(error);
    std::ranges::sort(names);
    EXPECT_EQ(names, (std::vector<fs::path> {"Intro.wav", "loops", "own", "start"}));
}
