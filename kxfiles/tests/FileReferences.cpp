/*
 * Checks how a CFileRef is set from a path, a URL, an FSSpec, folder numbers or a stored property
 * list, and which location it gives back. Many cases are invented paths that are handled as text;
 * where links, numbers or moved files matter, the test builds real items in its own temporary
 * folder. Setting or copying a reference can follow a link and so change the path it holds, which
 * makes the order in which links and references are created part of several tests.
 */
#include "kxfiles/Source/CFileRef.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "kxfiles/Source/CFileIO.h"
#include "platform/base/Bytes.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/TemporaryFolder.h"

namespace fs = std::filesystem;

namespace {

CFileRef file(const std::string& path, bool isFolder = false) { return CFileRef(path.c_str(), isFolder); }

}  // namespace

TEST(FileReferences, aPathBecomesALocation)
{
    // The home folder is taken from the class itself, so the test holds for whoever runs it.
    const auto home = std::string(file("~"));
    EXPECT_TRUE(file("~").IsFolder());
    EXPECT_EQ(std::string(file("~/Music/a.aif")), home + "/Music/a.aif");
    EXPECT_FALSE(file("~nosuchuser/x").IsValid());
    EXPECT_FALSE(CFileRef(static_cast<const char*>(nullptr)).IsValid());

    EXPECT_STREQ(file("/nowhere/x/").GetPath(), "/nowhere/x");
    EXPECT_STREQ(file("/").GetPath(), "/");
    EXPECT_EQ(file("/").GetFileName(), "");
    EXPECT_TRUE(file("a/b").IsValid());
    // A relative path makes a valid reference, yet GetPath() has nothing to give for it. Callers
    // must check for null even after IsValid().
    EXPECT_EQ(file("a/b").GetPath(), nullptr);
}

TEST(FileReferences, theSameLocationInEveryStyle)
{
    const std::string path = "/nowhere/A: B/é.aif";
    const auto hfs = file(path).CopyFileSystemPath(kPathStyleHFS);
    // Colons separate the parts of an HFS path, so a colon within a name turns into a slash: "A:
    // B" becomes "A/ B". The path begins with the name of the start-up volume, which differs
    // between machines, so only the end is compared.
    EXPECT_TRUE(hfs.ends_with(":nowhere:A/ B:é.aif")) << hfs;
    CFileRef back;
    EXPECT_TRUE(back.SetFromHFSPath(hfs.c_str(), false));
    EXPECT_EQ(std::string(back), path);
    // The same name as older files hold it.
    EXPECT_TRUE(back.SetFromHFSPath((hfs.substr(0, hfs.find(':')) + ":Caf\x8E").c_str(), false));
    // In Mac OS Roman the byte 0x8E is é, and alone it is not valid UTF-8. The volume name was cut
    // from the path above, up to its first colon, and becomes the leading slash.
    EXPECT_EQ(std::string(back), "/Café");
    EXPECT_TRUE(back.SetFromHFSPath("Gone:a::b:", true));
    // A volume that is not there is placed below /media. The empty part between two colons means
    // the parent folder and stays in the path as "..", and the colon at the end is dropped.
    EXPECT_EQ(std::string(back), "/media/Gone/a/../b");

    // The drive becomes the first folder of the path, so that it survives the way there and back.
    EXPECT_EQ(file("/C:/a/b").CopyFileSystemPath(kPathStyleWindows), "C:\\a\\b");
    EXPECT_EQ(std::string(CFileRef("C:\\a\\b", kPathStyleWindows, false)), "/C:/a/b");
}

TEST(FileReferences, aURLNamesAFileHereOrNothing)
{
    CFileRef ref;
    EXPECT_TRUE(ref.SetFromURLString("file:///nowhere/a%20b%3F.aif"));
    EXPECT_EQ(std::string(ref), "/nowhere/a b?.aif");
    // The host "localhost" means the same as no host, and the slash at the end goes as it does for
    // paths.
    EXPECT_TRUE(ref.SetFromURLString("file://localhost/nowhere/"));
    EXPECT_EQ(std::string(ref), "/nowhere");
    // Another scheme, another host, an escape that is cut short and an encoded null byte are
    // refused. The reference was valid before the loop, so a failure must also clear the old
    // location.
    for (const auto* url : { "http://host/a", "file://server/share/a", "file:///a%0", "file:///a%00b", "" }) {
        EXPECT_FALSE(ref.SetFromURLString(url)) << url;
        EXPECT_FALSE(ref.IsValid()) << url;
    }
}

TEST(FileReferences, aLinkIsFollowedWhenALocationIsSet)
{
    const TemporaryFolder folder;
    const auto target = folder.write("target.aif");
    const auto link = folder.path() / "link.aif";
    // There is no link yet, so this reference keeps the path of the link itself and can show later
    // who follows it and when.
    auto early = file(link);
    fs::create_symlink("target.aif", link);
    EXPECT_EQ(std::string(file(link)), target);
    EXPECT_EQ(std::string(CFileRef(folder.path().c_str(), "link.aif")), target);

    EXPECT_EQ(std::string(early), link);
    const CFileRef copy(early);
    EXPECT_EQ(std::string(copy), target) << "a copy follows, too";
    EXPECT_TRUE(early.ResolveAlias());
    // The first call replaced the path by that of the target, so there is nothing left to follow.
    EXPECT_FALSE(early.ResolveAlias());

    // The target is in the same folder as the link, so its parent's number serves for both, and
    // only the name selects the link. Passing the specification by value keeps the link; passing
    // its address follows it.
    const FSSpec spec { copy.GetVolumeRefNumber(), copy.GetParentID(), "link.aif" };
    EXPECT_EQ(std::string(CFileRef(spec, false, false)), link) << "but a specification means the link";
    EXPECT_EQ(std::string(CFileRef(&spec, false, false)), target);

    fs::remove(target);
    // With its target gone the link still counts as a file, but not as something that exists. The
    // two answers must not be used for each other.
    EXPECT_TRUE(file(link).IsFile());
    EXPECT_FALSE(file(link).Exists());
}

// In a shared folder, somebody can put a link to a private file in the place of a song or an instrument, which is then
// written, or moved into a project.
TEST(FileReferences, aLinkOfSomebodyElseIsOnlyFollowedToWhatHeCanReadHimself)
{
    const TemporaryFolder folder;
    // Others must be able to pass through this folder, or the stranger could not reach the song
    // even before "home" is closed.
    fs::permissions(folder.path(), fs::perms(0755));
    const auto song = folder.write("home/Song.wav", "mine"), link = (folder.path() / "Link.wav").string();
    const CFileRef before = file(link);  // there was no link yet
    fs::create_symlink(song, link);
    if (!giveToStranger(link))
        GTEST_SKIP() << "only the administrator can make links for others";
    EXPECT_EQ(std::string(file(link)), fs::canonical(song));
    // The song keeps its own permissions, but the stranger cannot get through its folder any more,
    // and that is enough to stop the link from being followed.
    fs::permissions(folder.path() / "home", fs::perms(0700));
    EXPECT_EQ(std::string(file(link)), link);
    EXPECT_EQ(std::string(CFileRef(before)), link);
    // Keeping the link's path is not enough, since the system would follow it when opening. So
    // CFileIO has to refuse, too.
    EXPECT_FALSE(CFileIO(before, CFileIO::kReadWrite).isOpen());
    // lchown changes the owner of the link, not of the song, and a group of -1 stays as it was.
    // Whose link it is now decides, since "home" is still closed.
    ASSERT_EQ(::lchown(link.c_str(), ::geteuid(), gid_t(-1)), 0);
    EXPECT_EQ(std::string(file(link)), fs::canonical(song)) << "one's own";
}

// As when a concert has a link to a file in a folder that is not there yet, and a save has copied it.
TEST(FileReferences, aLinkOfOnesOwnDoesNotLeadThroughThoseOfOthersToWhatTheyCannotRead)
{
    const TemporaryFolder folder;
    fs::permissions(folder.path(), fs::perms(0755));
    const auto diary = folder.write("private/diary.wav", "mine");
    const auto show = folder.path() / "Show", song = show / "Song.wav", songs = show / "Songs";
    fs::create_directory(show);
    // Song.wav leads to Songs/diary.wav, and Songs leads to ../private, so the song ends at
    // private/diary.wav after two links. Only the second one is given away below, which is why
    // looking at the owner of the first is not enough.
    fs::create_symlink("Songs/diary.wav", song);
    fs::create_directory_symlink("../private", songs);
    EXPECT_EQ(std::string(file(song)), fs::canonical(diary)) << "all are the user's own";
    if (!giveToStranger(songs))
        GTEST_SKIP() << "only the administrator can make links for others";
    EXPECT_EQ(std::string(file(song)), fs::canonical(diary)) << "anybody can read it";
    fs::permissions(folder.path() / "private", fs::perms(0700));
    EXPECT_EQ(std::string(file(song)), song);
    EXPECT_FALSE(CFileIO(file(song), CFileIO::kReadOnly).isOpen());
    // The link of the stranger is in the middle of this path and not at its end, but opening is
    // refused all the same.
    EXPECT_FALSE(CFileIO(file(songs / "diary.wav"), CFileIO::kReadOnly).isOpen());
}

TEST(FileReferences, equalMeansTheSameItemOrTheSameMissingPath)
{
    const TemporaryFolder folder;
    const auto path = folder.write("a/x.aif");
    fs::create_directory_symlink("a", folder.path() / "b");
    EXPECT_EQ(file(path), file(folder.path() / "b/x.aif"));
    EXPECT_EQ(file("/nowhere/x"), file("/nowhere/x/"));
    EXPECT_NE(file("/nowhere/x"), file("/nowhere/y"));
    // An invalid reference equals nothing, not even another invalid one. Use IsValid() to test for
    // it, not a comparison with CFileRef().
    EXPECT_NE(CFileRef(), CFileRef());
}

TEST(FileReferences, extensions)
{
    // Case does not matter, and the extension may be asked for with or without its dot. That of
    // the file may be shorter than the one asked for: "ai" and an empty one after the dot pass for
    // "aif", but "aiff" does not. A dot in a folder's name does not count, and the extension of
    // twenty characters is not found even though it is the same.
    struct Case { const char* path; const char* extension; bool has; };
    for (const auto& [path, extension, has] : { Case { "/x/a.AIF", "aif", true }, { "/x/a.ai", ".aif", true },
             { "/x/a.aiff", "aif", false }, { "/x/a", "aif", false }, { "/x/a.", "aif", true }, { "/x/a.aif", "", false },
             { "/x.aif/a", "aif", false }, { "/x/a.12345678901234567890", "12345678901234567890", false } })
        EXPECT_EQ(file(path).HasExtension(extension), has) << path << " " << extension;
    EXPECT_EQ(file("/dir.x/a").GetExtension(), std::nullopt);

    // An empty extension removes the dot as well. A name that ends in a dot stays as it is,
    // although the call still returns true.
    struct Replaced { const char* path; const char* extension; const char* result; };
    for (const auto& [path, extension, result] : { Replaced { "/x/a.aif", "wav", "/x/a.wav" },
             { "/x/a", ".wav", "/x/a.wav" }, { "/dir.x/a", "wav", "/dir.x/a.wav" }, { "/x/a.aif", "", "/x/a" },
             { "/x/a.", "wav", "/x/a." } }) {
        auto ref = file(path);
        EXPECT_TRUE(ref.ReplaceExtensionBy(extension));
        EXPECT_EQ(std::string(ref), result);
    }
}

TEST(FileReferences, foldersAndWhatTheyContain)
{
    // Whole names are compared without regard to case, so "/Library" contains "/library/x" and
    // itself, but not "/LibraryX". The root folder does not contain what is below /media/disk.
    struct Case { const char* folder; const char* path; bool contains; };
    for (const auto& [folder, path, contains] : { Case { "/Library", "/library/x", true },
             { "/Library", "/Library", true }, { "/Library", "/LibraryX", false }, { "/", "/Users", true },
             { "/", "/media/disk/x", false }, { "/a/b", "/a", false } })
        EXPECT_EQ(file(folder).PathContains(file(path)), contains) << folder << " " << path;

    auto ref = file("/nowhere/a");
    EXPECT_TRUE(ref.SetToParent());
    EXPECT_EQ(std::string(ref), "/nowhere");
    EXPECT_TRUE(ref.SetToParent());
    EXPECT_TRUE(ref.AddToPath("b", false));
    // The parent of /nowhere is the root, and a name added there gets one slash, not two.
    EXPECT_EQ(std::string(ref), "/b");
    ref = file("a");
    EXPECT_FALSE(ref.SetToParent());

    EXPECT_TRUE(file("/").IsRoot());
    // Any place where a file system is mounted is a root, and /proc is one; a folder within it is
    // not.
    EXPECT_TRUE(file("/proc").IsRoot());
    EXPECT_FALSE(file("/proc/self/fd").IsRoot());
}

TEST(FileReferences, olderNamesAreAddedAsTheDiskHasThem)
{
    const TemporaryFolder folder;
    const auto path = folder.write("Café: 1.aif");
    auto ref = file(folder.path());
    // The slash in an older name is a colon on the disk, and 0x8E is é, so this has to give "Café:
    // 1.aif".
    EXPECT_TRUE(ref.AddHFSNameToPath("Caf\x8E/ 1.aif", false));
    EXPECT_EQ(std::string(ref), path);
    ref = file(folder.path());
    EXPECT_TRUE(ref.AddHFSNameToPath("new/1.aif", false));
    // Nothing by that name exists, yet the slash is still part of the name and does not begin a
    // folder.
    EXPECT_EQ(std::string(ref), folder.path() / "new:1.aif");
    // The reference names a file this time, so the new name takes the place of "other.aif" in the
    // same folder.
    ref = file(folder.write("other.aif"));
    EXPECT_TRUE(ref.AddHFSNameToPath("Café/ 1.aif", false));
    EXPECT_EQ(std::string(ref), path);
    EXPECT_FALSE(ref.AddHFSNameToPath(nullptr, false));
}

TEST(FileReferences, specificationsFindItemsAgain)
{
    const TemporaryFolder folder;
    // These are 79 characters in 80 bytes, more than the name in a specification can hold. An
    // existing file has to be found again by its full name nevertheless.
    const std::string longName = std::string(78, 'x') + "é";
    for (const std::string name : { "Take 1.aif", "a:b.aif", "日本.wav", longName.c_str() }) {
        const auto path = folder.write("samples/" + name);
        const FSSpec spec(file(path));
        EXPECT_EQ(std::string(CFileRef(spec, false, false)), path);
        EXPECT_EQ(file(path).GetHFSFileName(), spec.name);
    }

    const auto missing = file(folder.path() / "samples" / ("a:" + longName));
    const FSSpec spec(missing);
    EXPECT_EQ(spec.vRefNum, file(folder.path()).GetVolumeRefNumber());
    EXPECT_EQ(spec.parID, file(folder.path() / "samples").GetNodeID());
    // A missing file has no full name to go back to, so its name is cut to 63 characters: "a/" and
    // 61 of the 78 x. The path made from it below is shortened in the same way.
    EXPECT_EQ(spec.name, "a/" + std::string(61, 'x'));
    EXPECT_EQ(std::string(CFileRef(spec, false, false)), folder.path() / "samples" / ("a:" + std::string(61, 'x')));

    const FSSpec unknown(file("/nowhere/else/a.aif"));
    // The folder is missing as well, so there is no number for either the volume or the parent.
    EXPECT_EQ(unknown.vRefNum, FSSpec::kNoVolume);
    EXPECT_EQ(unknown.parID, FSSpec::kNoFolder);
}

TEST(FileReferences, aNumberNeverNamesAnotherFolder)
{
    const TemporaryFolder folder;
    const auto path = folder.path() / "a";
    fs::create_directory(path);
    const auto volume = file(path).GetVolumeRefNumber();
    const auto number = file(path).GetNodeID();
    EXPECT_EQ(CFileRef(volume, number), file(path));
    EXPECT_FALSE(CFileRef(volume, number + 1).IsValid());
    EXPECT_FALSE(CFileRef(volume + 1, number).IsValid());
    EXPECT_FALSE(CFileRef(volume, number, "missing").IsValid());

    // The new folder may get the old one's inode.
    fs::remove(path);
    fs::create_directory(path);
    // A number belongs to the folder it was given for. It stays invalid after that folder is gone,
    // even when the new one has the same path and perhaps the same inode.
    EXPECT_FALSE(CFileRef(volume, number).IsValid());

    EXPECT_EQ(file("/").GetNodeID(), filesystem::kRoot);
    EXPECT_EQ(std::string(CFileRef(FSSpec(file("/")), false, false)), "/");
}

TEST(FileReferences, theStoredFormFindsAFileThatMoved)
{
    const TemporaryFolder folder;
    const auto path = folder.write("a b/Take é.aif");
    const auto plain = file(path).CreateBinaryPList(false);
    const auto withAlias = file(path).CreateBinaryPList(true);
    CFileRef ref;
    EXPECT_TRUE(ref.SetFromBinaryPList(plain, true));
    EXPECT_EQ(std::string(ref), path);

    const auto moved = folder.path() / "elsewhere/deep/New.aif";
    fs::create_directories(moved.parent_path());
    fs::rename(path, moved);
    // The alias finds the file under its new name and in its new folder. With false, the stored
    // path is taken, even though nothing is there any more.
    EXPECT_TRUE(ref.SetFromBinaryPList(withAlias, true));
    EXPECT_EQ(std::string(ref), moved);
    EXPECT_TRUE(ref.SetFromBinaryPList(withAlias, false));
    EXPECT_EQ(std::string(ref), path);
    fs::remove(moved);
    // When the search finds nothing, the stored path is the answer and the call still succeeds. A
    // result of true does not mean that the file exists.
    EXPECT_TRUE(ref.SetFromBinaryPList(withAlias, true));
    EXPECT_EQ(std::string(ref), path);

    const std::string xml = "<plist><dict><key>CFileRef_URL</key><string>file:///nowhere/x</string></dict></plist>";
    EXPECT_TRUE(ref.SetFromBinaryPList(std::span(reinterpret_cast<const uint8_t*>(xml.data()), xml.size()), true));
    EXPECT_EQ(std::string(ref), "/nowhere/x");
    EXPECT_FALSE(ref.SetFromBinaryPList({}, true));
    // Data cut off at any length must be survived. The results are not compared, as the point is
    // only that reading stays within the span.
    for (size_t size = 0; size < withAlias.size(); ++size)
        ref.SetFromBinaryPList(std::span(withAlias).first(size), true);
}

TEST(FileReferences, aStoredFormCannotGrowOutOfProportion)
{
    // Thirty lists, each of which holds the next one ten times.
    ByteWriter writer;
    writer.writeText("bplist00");
    for (uint8_t i = 0; i < 30; ++i) {
        // 0xAA is an array of ten items, and each item is the one-byte number of the next list.
        // Written out, the lists would have 10^30 items, though the data has fewer than 500 bytes.
        writer.write<uint8_t>(0xAA);
        for (int reference = 0; reference < 10; ++reference)
            writer.write<uint8_t>(uint8_t(i + 1));
    }
    writer.write<uint8_t>(0xA0);
    const auto table = writer.size();
    // The lists begin after the 8 bytes of "bplist00" and take 1 + 10 = 11 bytes each, so list i
    // is at 8 + 11 * i. The empty array 0xA0 is object 30, at 338.
    for (int i = 0; i <= 30; ++i)
        writer.write<uint16_t>(uint16_t(8 + 11 * i));
    // The trailer has 32 bytes: 6 zeros, the sizes of an offset (2) and of a reference (1), then
    // the number of objects, the top object and the place of the offset table.
    writer.writeZeros(6);
    writer.write<uint8_t>(2);
    writer.write<uint8_t>(1);
    for (const uint64_t field : { uint64_t(31), uint64_t(0), uint64_t(table) })
        writer.write<uint64_t>(field);
    CFileRef ref;
    EXPECT_FALSE(ref.SetFromBinaryPList(writer.data(), true));
}

TEST(FileReferences, volumesAreTheStartUpVolumeAndWhatIsMountedForUsers)
{
    const auto volumes = filesystem::volumesOf(
        mountsIn("32 2 254:0 / / rw,relatime - ext4 /dev/vda rw\n"
                 "40 32 0:24 / /proc rw - proc proc rw\n"
                 "41 32 8:1 / /media/me/My\\040Disk ro,nosuid shared:7 master:1 - vfat /dev/sda1 rw\n"
                 "42 32 0:50 / /mnt/nas rw - nfs4 host:/music rw\n"
                 "43 32 broken\n"));
    // Of the five lines, /proc is left out because it is no volume for users, and the broken one
    // is skipped without spoiling the others.
    ASSERT_EQ(volumes.size(), 3U);
    EXPECT_EQ(volumes[0].root, "/");
    // Blanks are written as \040 in this table, and the name of the volume is the last part of its
    // folder.
    EXPECT_EQ(volumes[1].name, "My Disk");
    EXPECT_EQ(volumes[1].root, "/media/me/My Disk");
    // "ro" is in the options of the mount, while those of the file system at the end say "rw": the
    // mount decides. The fields before the dash vary in number, so the type has to be looked for
    // after it.
    EXPECT_TRUE(volumes[1].isReadOnly && !volumes[1].isNetwork);
    EXPECT_TRUE(volumes[2].isNetwork && !volumes[2].isReadOnly);
    EXPECT_NE(volumes[1].number, volumes[2].number);
}

TEST(FileReferences, aRecordOfAnUnknownFolderIsNotLookedUpInTheWorkingFolder)
{
    const TemporaryFolder folder;
    FSSpec spec;
    ASSERT_TRUE(file(folder.write("Kick.wav")).GetFSSpec(&spec));
    // The working folder belongs to the whole process. It is changed after the ASSERT above, which
    // could leave the test early, and set back before the temporary folder goes.
    const auto workingFolder = fs::current_path();
    fs::current_path(folder.path());
    EXPECT_TRUE(CFileRef::CheckVRefNum(spec, false));
    // With an unknown parent only "Kick.wav" is left, and as a relative path that would be found
    // in the working folder.
    spec.parID = 0x7654321;
    EXPECT_FALSE(CFileRef::CheckVRefNum(spec, false));
    EXPECT_FALSE(CFileRef::CheckVRefNum(spec, true));
    fs::current_path(workingFolder);
}
