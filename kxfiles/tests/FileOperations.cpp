/*
 * Runs the CFileUtil functions on real files and compares both the code they return and what the
 * disk holds afterwards. Each test makes its own temporary folder, so the tests share no state and
 * do not depend on their order. Paths reach the functions through file(), and sidecar() makes the
 * resource fork that the copying test puts beside its source.
 */
#include "kxfiles/Source/CFileUtil.h"

#include <gtest/gtest.h>

#include <sys/stat.h>

#include "kxfiles/Source/CFileUtilNames.h"
#include "kxfiles/Source/FileAttributes.h"
#include "kxfiles/Source/ResourceFork.h"
#include "platform/base/Bytes.h"
#include "platform/testing/ContentsOf.h"
#include "platform/testing/TemporaryFolder.h"

namespace fs = std::filesystem;

namespace {

CFileRef file(const std::string& path) { return CFileRef(path.c_str()); }

// The sidecar of a file whose resource fork holds `size` bytes.
std::string sidecar(uint32_t size)
{
    // The three fields of the single entry end at 4 + 4 + 16 + 2 + 12 = 38 bytes, which is why 38
    // is the offset given for the fork's data. A further field or entry would move that offset.
    ByteWriter writer;
    writer.write<uint32_t>(0x00051607);
    writer.write<uint32_t>(0x00020000);
    writer.writeZeros(16);
    writer.write<uint16_t>(1);
    for (const uint32_t field : { 2U, 38U, size })
        writer.write<uint32_t>(field);
    writer.writeZeros(size);
    return { writer.data().begin(), writer.data().end() };
}

}  // namespace

TEST(FileOperations, creatingNeverWritesOver)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "new.ovt";
    EXPECT_EQ(CFileUtilCreate(file(path), bytes::fourCC("QULN"), bytes::fourCC(".ovt"), 0640), kFileOk);
    struct stat entry {};
    EXPECT_EQ(stat(path.c_str(), &entry), 0);
    EXPECT_EQ(entry.st_mode & 0777, 0640U);
    // The second call differs in type and mode, but the name is taken, and that alone decides.
    EXPECT_EQ(CFileUtilCreate(file(path), 0, 0, 0644), kFileExists);
    // A missing parent folder is kFileNotFound here, while CFileUtilCopyFile answers kFileNoFolder
    // for it.
    EXPECT_EQ(CFileUtilCreate(file(folder.path() / "gone/new"), 0, 0, 0644), kFileNotFound);
    EXPECT_EQ(CFileUtilCreate(CFileRef(), 0, 0, 0644), kFileBadParameter);
}

TEST(FileOperations, deletingAsksFirstAndTellsAfterwards)
{
    const TemporaryFolder folder;
    const auto path = folder.write("a");
    int numAsked = 0, numTold = 0;
    // Both callbacks hold references to these variables, so changing the answer later changes what
    // isInUse says. An answer other than 0 stops the deletion and becomes its result.
    int16_t answer = -1;
    const auto isInUse = [&](const CFileRef&) { ++numAsked; return answer; };
    const auto wasDeleted = [&](const CFileRef&) { ++numTold; };
    EXPECT_EQ(CFileUtilDelete(file(path), isInUse, wasDeleted), -1);
    EXPECT_TRUE(fs::exists(path));
    answer = 0;
    EXPECT_EQ(CFileUtilDelete(file(path), isInUse, wasDeleted), kFileOk);
    EXPECT_FALSE(fs::exists(path));
    EXPECT_EQ(CFileUtilDelete(file(path), isInUse, wasDeleted), kFileOk) << "nothing is there";
    // The third call found nothing, so it neither asked nor told: two questions, from the refused
    // and the successful call, and one notice.
    EXPECT_EQ(numAsked, 2);
    EXPECT_EQ(numTold, 1);
    EXPECT_EQ(CFileUtilDelete(CFileRef()), kFileBadParameter);
    folder.write("full/a");
    // A folder with something in it is kFileBusy here, not kFileFolderNotEmpty as in
    // CFileUtilDeleteDirIfEmpty.
    EXPECT_EQ(CFileUtilDelete(file(folder.path() / "full")), kFileBusy);
}

TEST(FileOperations, onlyEmptyFoldersGo)
{
    const TemporaryFolder folder;
    const auto flat = folder.path() / "flat", deep = folder.path() / "deep";
    fs::create_directories(flat / "empty");
    fs::create_directories(deep / "a/b");
    EXPECT_EQ(CFileUtilDeleteDirIfEmpty(file(flat), false), kFileFolderNotEmpty);
    // With true, folders that hold nothing but an empty folder count as empty and go together with
    // it.
    EXPECT_EQ(CFileUtilDeleteDirIfEmpty(file(flat), true), kFileOk);
    EXPECT_FALSE(fs::exists(flat));
    EXPECT_EQ(CFileUtilDeleteDirIfEmpty(file(deep), true), kFileFolderNotEmpty);
    // One level more is too deep, and the refusal must come before the innermost folder is
    // removed, although that one is empty.
    EXPECT_TRUE(fs::exists(deep / "a/b"));
    // A plain file is no error, but it stays.
    EXPECT_EQ(CFileUtilDeleteDirIfEmpty(file(folder.write("file")), true), kFileOk);
    EXPECT_TRUE(fs::exists(folder.path() / "file"));
}

TEST(FileOperations, aCopyHasEverythingAndItsOwnPlace)
{
    const TemporaryFolder folder;
    std::string megabyte(1 << 20, '\0');
    // The second term breaks the period of 256 that i * 7 has by itself. Bytes 0 and 1024 would
    // both be 0, but byte 1024 becomes 1, so a block copied to the wrong place is noticed.
    for (size_t i = 0; i < megabyte.size(); ++i)
        megabyte[i] = char(i * 7 + i / 999);
    const auto path = folder.write("from/Take.aif", megabyte);
    folder.write("from/._Take.aif", sidecar(5));
    folder.write("from/Take.ovw", "overview");
    fs::create_directory(folder.path() / "to");
    fs::permissions(path, fs::perms(0440));
    EXPECT_EQ(CFileUtilFileSize(file(path), false), 1 << 20);
    // Only the 5 bytes of the fork are added, not the 38 bytes before them in the sidecar.
    EXPECT_EQ(CFileUtilFileSize(file(path), true), (1 << 20) + 5);

    std::vector<int> percents;
    // The reference is both input and output: it goes in as the target folder and comes back as
    // the copied file.
    auto copy = file(folder.path() / "to");
    EXPECT_EQ(CFileUtilCopyFile(&copy, file(path), [&](int percent) { percents.push_back(percent); }), kFileOk);
    EXPECT_EQ(std::string(copy), folder.path() / "to/Take.aif");
    EXPECT_EQ(contentsOf(copy.GetPath()), megabyte);
    EXPECT_EQ(contentsOf(folder.path() / "to/Take.ovw"), "overview");
    EXPECT_EQ(CFileUtilFileSize(copy, true), (1 << 20) + 5);
    EXPECT_EQ(fs::last_write_time(std::string(copy)), fs::last_write_time(path));
    // The source is read-only (0440), but its copy gets the owner's write permission.
    EXPECT_EQ(fs::status(std::string(copy)).permissions(), fs::perms(0640));
    ASSERT_FALSE(percents.empty());
    EXPECT_EQ(percents.back(), 100);
    // Progress comes in steps of at least 5 percent, the last step to 100 included.
    for (size_t i = 1; i < percents.size(); ++i)
        EXPECT_GE(percents[i], percents[i - 1] + 5);

    // Copying a file onto itself must succeed without opening it for writing first, which would
    // empty it.
    auto itself = file(path);
    EXPECT_EQ(CFileUtilCopyFile(&itself, file(path)), kFileOk);
    EXPECT_EQ(contentsOf(path), megabyte);
    auto again = file(folder.path() / "to");
    EXPECT_EQ(CFileUtilCopyFile(&again, file(path)), kFileExists);
    // After a failure the reference still names the folder, not the file that was in the way.
    EXPECT_EQ(again, file(folder.path() / "to"));
    auto nowhere = file(folder.path() / "gone/Take.aif");
    EXPECT_EQ(CFileUtilCopyFile(&nowhere, file(path)), kFileNoFolder);
    auto fromNothing = file(folder.path() / "to/new.aif");
    EXPECT_EQ(CFileUtilCopyFile(&fromNothing, file(folder.path() / "missing")), kFileNotFound);
    EXPECT_FALSE(fromNothing.Exists());
    EXPECT_EQ(CFileUtilCopyFile(nullptr, file(path)), kFileBadParameter);
}

TEST(FileOperations, aFailedCopyLeavesNothing)
{
    // Reading this file begins well and fails: its contents cannot be seeked to or read as data.
    const TemporaryFolder folder;
    auto copy = file(folder.path() / "copy");
    EXPECT_NE(CFileUtilCopyFile(&copy, CFileRef("/proc/self/mem")), kFileOk);
    // An empty folder rules out a partial target as well as any temporary file under another name.
    EXPECT_TRUE(fs::is_empty(folder.path()));
}

TEST(FileOperations, lockedFilesCanBeUnlocked)
{
    const TemporaryFolder folder;
    const auto path = folder.write("a");
    // The result tells whether anything was unlocked, so a file that was writable gives false.
    EXPECT_FALSE(CFileUtilUnLock(file(path)));
    EXPECT_EQ(CFileUtilLock(file(path)), kFileOk);
    EXPECT_EQ(fs::status(path).permissions() & fs::perms(0222), fs::perms::none);
    EXPECT_TRUE(CFileUtilUnLock(file(path)));
    // Locking takes the write permission from everybody, but only the owner's has to come back.
    EXPECT_EQ(fs::status(path).permissions() & fs::perms(0200), fs::perms(0200));
    EXPECT_EQ(CFileUtilLock(file(folder.path() / "missing")), kFileNotFound);
}
