/*
 * Runs file operations such as renaming, moving, trashing and searching against a real temporary
 * folder. The fixture writes small files, a test calls the functions on them, and then the tree, a
 * file or a returned reference is compared with what is expected. HOME and XDG_DATA_HOME point
 * into the same folder, so the user's trash and standard folders are part of that tree. What make
 * writes is derived from the name it was given, so the contents still tell where a file came from
 * after it has moved.
 */
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <set>

#include "kxfiles/Offered/Search/CFileUtilSearch.h"
#include "kxfiles/Offered/Search/LocateFile.h"
#include "kxfiles/Offered/Search/SearchEngine.h"
#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "kxfiles/Source/FileAttributes.h"
#include "kxfiles/tests/XStream/Streams.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Slowness.h"

using bytes::fourCC;
namespace fs = std::filesystem;

namespace {

using Names = std::set<std::string>;

// The temporary folder is the home folder too.
class MovingAndFinding : public testing::Test {
protected:
    CFileRef at(const std::string& name) const { return CFileRef((folder.path() / name).c_str()); }
    std::string read(const std::string& name) const { return contentsOf(folder.path() / name); }
    void make(const Names& names) const
    {
        for (const auto& name : names)
            folder.write(name, contentsFor(name));
    }
    // Sidecars are known by their first bytes.
    static std::string contentsFor(const fs::path& name)
    {
        using namespace std::string_literals;
        // The s literal keeps its length of four bytes; as a plain C string the leading zero byte
        // would make it empty.
        return (name.filename().native().starts_with("._") ? "\0\5\x16\7"s : "") + name.string();
    }
    // Paths are relative to the temporary folder. Directories are left out, so an empty folder
    // that an operation leaves behind does not show up in a comparison.
    Names allFiles() const
    {
        Names names;
        for (const auto& item : fs::recursive_directory_iterator(folder.path()))
            if (!item.is_directory())
                names.insert(item.path().lexically_relative(folder.path()));
        return names;
    }

    // Must stay ahead of the two variables below: members are initialised in the order of their
    // declaration, and both take its path.
    TemporaryFolder folder;
    const EnvironmentVariable home {"HOME", folder.path()};
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path() / "data"};
};

TEST_F(MovingAndFinding, movingAndRenamingNeverWriteOver)
{
    make({"a.aif", "._a.aif", "a.ovw", "b.aif", "in/a.aif"});
    const auto before = allFiles();
    EXPECT_EQ(CFileUtilRename(at("a.aif"), "b.aif"), kFileExists);
    // A new name with a slash in it is refused, so a rename cannot carry an item into another
    // folder.
    EXPECT_EQ(CFileUtilRename(at("a.aif"), "in/c.aif"), kFileBadName);
    // The first argument of CFileUtilMove is the destination. An existing folder takes the item
    // under its present name, while a path that does not exist yet, such as in/c.aif further down,
    // becomes the item's new path. So "in" is refused because it already holds an a.aif, and
    // gone/c.aif because there is no folder to put it in.
    EXPECT_EQ(CFileUtilMove(at("b.aif"), at("a.aif")), kFileExists);
    EXPECT_EQ(CFileUtilMove(at("in"), at("a.aif")), kFileExists);
    EXPECT_EQ(CFileUtilMove(at("gone/c.aif"), at("a.aif")), kFileNoFolder);
    EXPECT_EQ(CFileUtilMove(at("in"), at("gone")), kFileNotFound);
    // Moving an item into the folder where it already is succeeds and changes nothing; it must not
    // fail because the item meets itself there.
    EXPECT_EQ(CFileUtilMove(at(""), at("a.aif")), kFileOk);
    EXPECT_EQ(allFiles(), before);

    CFileRef moved;
    EXPECT_EQ(CFileUtilMove(at("in/c.aif"), at("a.aif"), &moved), kFileOk);
    EXPECT_EQ(CFileUtilRename(moved, "d.aif"), kFileOk);
    // The sidecar follows both new names and ends as in/._d.aif. The overview a.ovw goes along to
    // the new folder but keeps its name.
    EXPECT_EQ(allFiles(), (Names {"b.aif", "in/a.aif", "in/a.ovw", "in/d.aif", "in/._d.aif"}));
    uint32_t count = 0;
    // Given a file, the count is that of the folder around it. There are four entries by now,
    // a.aif, a.ovw, d.aif and ._d.aif; 3 is the number of those without a leading dot.
    EXPECT_EQ(CFileUtilDirItemCount(at("in/a.aif"), &count), kFileOk);
    EXPECT_EQ(count, 3U);
    EXPECT_EQ(CFileUtilDelete(at("in/d.aif")), kFileOk);
    EXPECT_FALSE(at("in/._d.aif").Exists());
}

// Where several people can write, somebody may have given a letter of the user that name.
TEST_F(MovingAndFinding, aFileThatIsOnlyNamedLikeResourcesStays)
{
    const Names letters {"._a.aif", "._b.aif", "._c.aif", "._d.aif"};
    make({"a.aif", "c.aif", "e.aif", "._e.aif"});
    // Written directly and not through make, which would give these names the first bytes of a
    // real sidecar.
    for (const auto& letter : letters)
        folder.write(letter, "Dear Ann, this is long enough to be read as something else.");
    // Each of these calls works on a file whose sidecar name is taken by a letter: the rename
    // meets ._a.aif and ._b.aif, the deletion ._b.aif, and both the trash and the new file
    // ._c.aif. None may move, remove or write over it.
    EXPECT_EQ(CFileUtilRename(at("a.aif"), "b.aif"), kFileOk);
    EXPECT_EQ(CFileUtilDelete(at("b.aif")), kFileOk);
    EXPECT_EQ(CFileUtilMoveToTrash(at("c.aif")), kFileOk);
    EXPECT_EQ(CFileUtilCreate(at("c.aif"), 0, 0, 0644), kFileOk);
    // e.aif has a real sidecar, which would need the name ._d.aif that a letter holds. The rename
    // then fails as a whole, and neither half of the pair moves.
    EXPECT_EQ(CFileUtilRename(at("e.aif"), "d.aif"), kFileExists);
    for (const auto& letter : letters)
        EXPECT_TRUE(read(letter).starts_with("Dear")) << letter;
    EXPECT_TRUE(at("e.aif").Exists() && at("._e.aif").Exists());
}

TEST_F(MovingAndFinding, itemsCrossVolumes)
{
    make({"a.aif", "._a.aif", "a.ovw", "set/deep/b.aif"});
    const auto before = allFiles();
    const auto date = fs::last_write_time(folder.path() / "a.aif");
    // /dev/shm is a file system in memory on Linux. Where the temporary folder lies on another
    // volume, a plain rename cannot reach it and a move has to copy and delete.
    const fs::path other = "/dev/shm" / folder.path().filename();
    ASSERT_EQ(CFileUtilCreateDir(CFileRef(other.c_str()), 0700), kFileOk);
    CFileRef file, set;
    EXPECT_EQ(CFileUtilMove(CFileRef(other.c_str()), at("a.aif"), &file), kFileOk);
    EXPECT_EQ(CFileUtilMove(CFileRef(other.c_str()), at("set"), &set), kFileOk);
    // Nothing is left behind: the sidecar and a.ovw went along although only a.aif was named.
    EXPECT_EQ(allFiles(), Names());
    EXPECT_EQ(CFileUtilMove(at(""), file), kFileOk);
    // Copied back and not moved, so that the other volume still has set/deep/b.aif for the
    // comparison below.
    EXPECT_EQ(CFileUtilCopyFolder(at(""), set), kFileOk);
    EXPECT_EQ(allFiles(), before);
    EXPECT_TRUE(fs::last_write_time(folder.path() / "a.aif") == date);
    EXPECT_TRUE(CFileUtilEquals(at("set/deep/b.aif"), CFileRef((other / "set/deep/b.aif").c_str())));
    EXPECT_FALSE(CFileUtilEquals(at("a.aif"), at("a.ovw")));
    // "set" is here again, and a copy neither merges with an existing folder nor replaces it.
    EXPECT_EQ(CFileUtilCopyFolder(at(""), set), kFileFailed);
    // A folder cannot go into its own subfolder; the copy would keep meeting what it has just
    // written.
    EXPECT_EQ(CFileUtilCopyFolder(at("set/deep"), at("set")), kFileFailed);
    EXPECT_EQ(allFiles(), before);
    // This folder lies outside the temporary one, so the test has to remove it itself.
    EXPECT_EQ(CFileUtilEmptyAndDeleteDir(CFileRef(other.c_str()), true), kFileOk);
    EXPECT_FALSE(fs::exists(other));
}

TEST_F(MovingAndFinding, copiesOfAReadOnlyFolderCanBeChanged)
{
    make({"set/deep/b.aif"});
    CFileRef into = at("copy");
    ASSERT_EQ(CFileUtilCreateDir(into, 0700), kFileOk);
    // Write permission goes at each level. A copied folder that got this mode before its contents
    // could not be filled by an ordinary user.
    for (const auto* item : {"set/deep/b.aif", "set/deep", "set"})
        fs::permissions(folder.path() / item, fs::perms::owner_write, fs::perm_options::remove);
    EXPECT_EQ(CFileUtilCopyFolder(into, at("set")), kFileOk);
    for (const auto* item : {"set", "set/deep", "set/deep/b.aif"}) {
        // Reads the mode bits, since a trial write would succeed for root whatever they are.
        const auto has = [&](const fs::path& place) {
            return (fs::status(place / item).permissions() & fs::perms::owner_write) != fs::perms::none;
        };
        EXPECT_TRUE(has(folder.path() / "copy")) << item;
        EXPECT_FALSE(has(folder.path())) << item;
    }
}

TEST_F(MovingAndFinding, theTrashKeepsAllAndTheirPlaces)
{
    make({"one/a b.aif", "two/a b.aif"});
    // The function passed in can stop the move: its -47 is handed back, and the item stays where
    // it is, as the next call still finds it.
    EXPECT_EQ(CFileUtilMoveToTrash(at("one/a b.aif"), [](auto&) { return int16_t(-47); }), -47);
    EXPECT_EQ(CFileUtilMoveToTrash(at("one/a b.aif")), kFileOk);
    EXPECT_EQ(CFileUtilMoveToTrash(at("two/a b.aif")), kFileOk);
    EXPECT_EQ(CFileUtilMoveToTrash(at("two/a b.aif")), kFileNoFolder);
    EXPECT_EQ(read("data/Trash/files/a b.aif"), "one/a b.aif");
    // The second item of a name gets a number ahead of its extension. The contents, which are the
    // original paths, tell the two apart.
    EXPECT_EQ(read("data/Trash/files/a b 2.aif"), "two/a b.aif");
    // The path in the note is percent-encoded except for its slashes, so "a b" becomes a%20b. Of
    // the date only the first digit of the year is compared.
    EXPECT_TRUE(read("data/Trash/info/a b 2.aif.trashinfo")
                    .starts_with("[Trash Info]\nPath=" + folder.path().string() + "/two/a%20b.aif\nDeletionDate=2"));

    // A sidecar can be thrown away by itself and then holds the name ._a.sd2 in the trash. When
    // a.sd2 follows with its own sidecar, that one has to become ._a 2.sd2 so as not to write over
    // the first.
    make({"one/._a.sd2", "two/a.sd2", "two/._a.sd2"});
    EXPECT_EQ(CFileUtilMoveToTrash(at("one/._a.sd2")), kFileOk);
    EXPECT_EQ(CFileUtilMoveToTrash(at("two/a.sd2")), kFileOk);
    EXPECT_EQ(read("data/Trash/files/._a.sd2"), contentsFor("one/._a.sd2"));
    EXPECT_EQ(read("data/Trash/files/._a 2.sd2"), contentsFor("two/._a.sd2"));

    const std::string sign = "\u00e9", most(NAME_MAX - 5, 'a');  // the note's name is longer than the item's
    // The sign takes two bytes in UTF-8, so these names have 255 and 254 bytes. The second is
    // nearly all extension, so shortening only the part ahead of the dot would not be enough.
    for (const auto& name : {most + sign + ".sd", "a." + most + sign}) {
        make({"one/" + name, "two/" + name});
        EXPECT_EQ(CFileUtilMoveToTrash(at("one/" + name)), kFileOk);
        EXPECT_EQ(CFileUtilMoveToTrash(at("two/" + name)), kFileOk);
    }
    // A note's name adds the 10 bytes of .trashinfo, which leaves 245 of the 255 for the item: 242
    // letters and ".sd", or 240 letters and " 2.sd".
    const std::string kept(242, 'a');
    EXPECT_EQ(read("data/Trash/files/" + kept + ".sd"), "one/" + most + sign + ".sd");
    EXPECT_EQ(read("data/Trash/files/" + kept.substr(2) + " 2.sd"), "two/" + most + sign + ".sd");
}

// On a disk to which several people can write, one of them may have made the trash folder of another. Returns how much
// of it goes wrong; 0 also if the user may not mount a disk.
int misusesOfTheTrash()
{
    // Only has to differ from the id of the user who runs the test.
    constexpr uid_t stranger = 4321;
    // The namespace and the private propagation keep these mounts from the rest of the machine,
    // and they vanish with the process. The tmpfs over /mnt gives a place in which the folder can
    // be made, and mode 1777 lets everybody write to the disk, as in /tmp.
    if (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0
        || mount("disks", "/mnt", "tmpfs", 0, nullptr) != 0 || mkdir("/mnt/disk", 0777) != 0
        || mount("disk", "/mnt/disk", "tmpfs", 0, "mode=1777") != 0)
        return 0;
    const fs::path disk = "/mnt/disk", trash = disk / (".Trash-" + std::to_string(getuid()));
    std::ofstream(disk / "Song.wav") << "song";
    const CFileRef song((disk / "Song.wav").c_str());
    fs::create_directory(trash);
    const bool isStrange = chmod(trash.c_str(), 0777) == 0 && chown(trash.c_str(), stranger, stranger) == 0;
    const auto atHome = fs::path(std::getenv("XDG_DATA_HOME")) / "Trash/files/Song.wav";
    // While the trash folder on the disk belongs to the stranger, the song has to end up in the
    // trash at home, and the stranger's folder has to stay empty.
    const bool isAtHome = CFileUtilMoveToTrash(song) == kFileOk && contentsOf(atHome) == "song" && fs::is_empty(trash);
    std::ofstream(disk / "Song.wav") << "song";
    // The folder now belongs to the user but is still open to everybody with mode 0777. It may be
    // used, but has to be closed to 0700 in the process, which isClosed checks.
    const bool isOwn = chown(trash.c_str(), getuid(), getgid()) == 0;
    const bool isThrownAway = CFileUtilMoveToTrash(song) == kFileOk && contentsOf(trash / "files/Song.wav") == "song";
    const bool isClosed = fs::status(trash).permissions() == fs::perms::owner_all;
    return !isStrange + !isAtHome + !isOwn + !isThrownAway + !isClosed;
}

TEST_F(MovingAndFinding, theTrashOfSomebodyElseGetsNothing)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a process that does not know the mounted disks yet
    // Runs in a child process, as the new namespace and its mounts would otherwise hold for the
    // tests that follow. The number of failed conditions becomes the exit code.
    EXPECT_EXIT(_exit(misusesOfTheTrash()), testing::ExitedWithCode(0), "");
}

TEST_F(MovingAndFinding, theFileManagerGetsTheItemAsOneWord)
{
    make({"a, $(b).aif"});
    // A script stands in for dbus-send and writes down its seventh argument, in which the whole
    // item has to arrive. HOME is the temporary folder, so "asked" lands there.
    fs::permissions(folder.write("bin/dbus-send", "#!/bin/sh\necho \"$7\" >\"$HOME/asked\"\n"), fs::perms::owner_all);
    // With nothing else in PATH, no real dbus-send is found through it, even once the script is
    // removed. The script still runs, as it names /bin/sh in full and needs only the shell's own
    // echo.
    const EnvironmentVariable tools("PATH", folder.path() / "bin");
    EXPECT_EQ(CFileUtilShowInFinder(at("a, $(b).aif")), kFileOk);
    // dbus-send splits an array at its commas, so a bare comma in the name would turn one item
    // into two.
    EXPECT_EQ(read("asked"), "array:string:file://" + folder.path().string() + "/a%2C%20%24%28b%29.aif\n");
    fs::remove(folder.path() / "bin/dbus-send");
    EXPECT_EQ(CFileUtilShowInFinder(at("asked")), kFileFailed);
}

TEST_F(MovingAndFinding, theEngineFindsWhatAUserSees)
{
    // Besides the wanted files the tree holds what has to be passed over: a hidden file, a backup
    // folder, the trash, a folder with a file's name and, from the next line, a symbolic link.
    make({"take1.aif", "x/y/TAKE1.AIF", "xake1.aif", "a.aiff", ".hidden.aif", "Backups.backupdb/take1.aif",
        "data/Trash/files/take1.aif", "x/Take1.aif/in"});
    fs::create_symlink(folder.path() / "a.aiff", folder.path() / "x/take1.aif");
    const auto root = at("");
    SearchEngine engine("UTF-8");
    // Takes the first find from the call that began the search and the others from SearchNext,
    // until that gives null. The engine keeps the state of the search, so each one is read to its
    // end before the next begins.
    const auto all = [&](const CFileRef* found) {
        Names names;
        for (; found; found = engine.SearchNext())
            names.insert(fs::path(found->GetPath()).lexically_relative(folder.path()));
        return names;
    };
    EXPECT_EQ(all(engine.SearchFile(0, "take1.aif", &root, 0)), (Names {"take1.aif", "x/y/TAKE1.AIF"}));
    // The extension has to match as a whole, though not its case: a.aiff is not found.
    EXPECT_EQ(all(engine.SearchFileExt(0, "*.aif", &root, 0)), (Names {"take1.aif", "x/y/TAKE1.AIF", "xake1.aif"}));
    EXPECT_EQ(all(engine.SearchFolder(0, "take1.aif", &root, 0)), Names {"x/Take1.aif"});
    // 0 as the last argument sets no limit, while this tiny one ends the search before anything is
    // found.
    EXPECT_EQ(all(engine.SearchFile(0, nullptr, &root, 1e-9)), Names());
    EXPECT_EQ(all(engine.SearchFile(0, nullptr, nullptr, 0)), Names());

    // Both modes have to agree here. A failed search also clears the result, which still holds
    // xake1.aif from the call before.
    for (const bool firstOnly : {true, false}) {
        CFileRef result;
        EXPECT_TRUE(SearchSubfoldersOfFS("xake1.aif", root, &result, 3600, firstOnly));
        EXPECT_EQ(result, at("xake1.aif"));
        EXPECT_FALSE(SearchSubfoldersOfFS("none.aif", root, &result, 3600, firstOnly));
        EXPECT_FALSE(result.IsValid());
    }

    // The first local volume is the one of the root folder, and its name leads back to the same
    // number.
    const auto volume = CallSearchEngine(&engine, kSearchFirstVol, SearchEngine::kLocalVolumes, nullptr);
    EXPECT_EQ(volume, CFileRef("/").GetVolumeRefNumber());
    EXPECT_EQ(engine.SearchVol(std::string(engine.VolName()).c_str()), volume);
    EXPECT_EQ(CallSearchEngine(&engine, 11, 0, nullptr), 0);
}

TEST_F(MovingAndFinding, typesAreRepairedWhereNameAndContentsAgree)
{
    // Doubles as a probe: where the file system cannot store the type, nothing below could hold.
    if (!writeFinderInfo(folder.write("a.WAV", "RIFF.."), {.type = fourCC("TEXT")}))
        GTEST_SKIP() << "This file system keeps no attributes.";
    // The name says WAV, but FORM begins an AIFF file. As the two disagree, the type TEXT has to
    // stay.
    writeFinderInfo(folder.write("b.wav", "FORM.."), {.type = fourCC("TEXT")});
    const auto root = at("");
    SearchEngine engine("UTF-8");
    // Runs through the files without using them, so that each has been visited before its type is
    // checked.
    for (auto* found = engine.SearchFile(0, nullptr, &root, 0); found;)
        found = engine.SearchNext();
    EXPECT_EQ(readFinderInfo(folder.path() / "b.wav").type, fourCC("TEXT"));
    // a.WAV was stored as TEXT, so finding it as WAVE shows that its type was repaired. The
    // capitals of its extension do not prevent that.
    const auto* found = engine.SearchFileType(0, fourCC("WAVE"), &root, 0);
    EXPECT_TRUE(found && *found == at("a.WAV"));
    EXPECT_EQ(engine.FileLen(), 6);

    std::optional<std::string> comment;
    CFileRef copy = at("c.wav");
    EXPECT_EQ(CFileUtilSetComment(at("a.WAV"), "Take 3"), kFileOk);
    CFileUtilCopyFile(&copy, at("a.WAV"));
    EXPECT_EQ(CFileUtilCopyComment(copy, &comment), kFileOk);
    EXPECT_EQ(comment, "Take 3");
}

TEST_F(MovingAndFinding, missingFilesAreFoundByNameOrPath)
{
    // Only a and b count: c/it's.aif is a folder, and .cache is hidden.
    make({"a/it's.aif", "b/it's.aif", "c/it's.aif/in", ".cache/it's.aif", "Flöte.aif", "ピアノ.aif"});
    std::vector<CFileRef> results(5);
    EXPECT_EQ(CFileUtilSpotlightSearch("it's.aif", results, at("")), 2);
    // The length of the span limits the count: two files match, but only one is reported.
    const auto one = std::span(results).first(1);
    EXPECT_EQ(CFileUtilSpotlightSearch("it's.aif", one, nullptr), 1);
    // The name is in Mac OS Roman, where the byte 9A is the letter ö.
    EXPECT_EQ(CFileUtilSpotlightSearchForHFSFileName("Fl\x9Ate.aif", one), 1);
    EXPECT_EQ(results[0], at("Flöte.aif"));
    // Here the bytes are Shift JIS, two for each character: 83 73, 83 41 and 83 6D are ピアノ.
    EXPECT_EQ(CFileUtilSpotlightSearchForHFSFileName("\x83\x73\x83\x41\x83\x6D.aif", one, 2), 1);
    EXPECT_EQ(results[0], at("ピアノ.aif"));

    const std::string path(at("Flöte.aif"));
    // The mount folder and the volume's name are dropped and the remaining path is looked for on
    // the volumes there are. Below /media and /run/media a user's name comes in between, so one
    // more part has to go.
    for (const std::string volume : {"/Volumes/Old", "/mnt/Old", "/media/player/Old", "/run/media/player/Old"})
        EXPECT_EQ(CFileUtilFindPathOnOtherVolumes(CFileRef((volume + path).c_str())), at("Flöte.aif")) << volume;
    // With the volume dropped no path is left, which gives an invalid reference and not the root
    // of some volume.
    EXPECT_FALSE(CFileUtilFindPathOnOtherVolumes(CFileRef("/mnt/Old")).IsValid());
}

TEST_F(MovingAndFinding, theFamilysFoldersAreFound)
{
    const EnvironmentVariable dataOfAll("XDG_DATA_DIRS", folder.path() / "machine");
    make({"data/Loops/x", "data/Quillon/Loops/x", "machine/Pelion/Loops/x", "machine/Quillon/Loops/x", "Korvan/Loops/x",
        "Loops/x", "Korvan/Sounds/x"});
    // The rows fix the order of preference. In the support folder data/Quillon/Loops wins over
    // data/Loops, which lies there directly; in the user's own folder it is the reverse, and Loops
    // wins over Korvan/Loops. On the machine, Pelion comes ahead of Quillon.
    const struct {
        Domain domain;
        const char* name;
        uint32_t type;
        int32_t status;
        const char* found;
    } cases[] = {
        {Domain::User, "Loops", kApplicationSupportFolder, kFileOk, "data/Quillon/Loops"},
        {Domain::Machine, "Loops", kApplicationSupportFolder, kFileOk, "machine/Pelion/Loops"},
        {Domain::User, "Loops", kCurrentUserFolder, kFileOk, "Loops"},
        {Domain::User, "Sounds", kCurrentUserFolder, kFileOk, "Korvan/Sounds"},
        {Domain::User, "Sounds", kApplicationSupportFolder, kFileNotFound, "old"},
        {Domain::Machine, "Loops", kCurrentUserFolder, kFileNotFound, nullptr},
    };
    for (const auto& c : cases) {
        // Starts with a path so that the rows can tell a reference that is left alone, as for the
        // missing Sounds, from one that is cleared, as in the last row.
        CFileRef found = at("old");
        EXPECT_EQ(StandardFolder(c.domain, c.name, &found, c.type), c.status) << c.name;
        EXPECT_EQ(std::string(found), c.found ? std::string(at(c.found)) : "");
    }
}

TEST_F(MovingAndFinding, aMissingFileIsResolvedAndThenItsNeighbours)
{
    const EnvironmentVariable dataOfAll("XDG_DATA_DIRS", folder.path() / "machine");
    make({"data/Pelion/Drums/New/kick.aif", "data/Pelion/Drums/New/snare.aif", "machine/Korvan/Drums/hat.aif"});
    const auto resolved = [this](const std::string& name, const char* folderName) {
        auto file = at(name);
        return ResolveFile(&file, folderName, kApplicationSupportFolder) ? fs::relative(std::string(file), folder.path()).string()
                                                                        : "";
    };
    // The order of these calls matters, as ResolveFile remembers. snare.aif is not found at first,
    // since None is no folder. Once kick.aif has been found in data/Pelion/Drums/New, the same
    // request succeeds, because its neighbour from "old" was found there.
    EXPECT_EQ(resolved("old/hat.aif", "Drums"), "machine/Korvan/Drums/hat.aif");
    EXPECT_EQ(resolved("old/snare.aif", "None"), "");
    EXPECT_EQ(resolved("old/kick.aif", "Drums"), "data/Pelion/Drums/New/kick.aif");
    EXPECT_EQ(resolved("old/snare.aif", "None"), "data/Pelion/Drums/New/snare.aif") << "without a search";
    // A file that exists is kept as it is, whatever folder is named.
    EXPECT_EQ(resolved("machine/Korvan/Drums/hat.aif", "None"), "machine/Korvan/Drums/hat.aif");
    EXPECT_FALSE(ResolveFile(nullptr, "Drums", kApplicationSupportFolder));
}

TEST_F(MovingAndFinding, ofFilesWithOneNameTheOneInTheLikeliestFolderIsTaken)
{
    // Others may test at the same time, and the whole machine is searched.
    const auto mark = folder.path().filename().string();
    const auto impulse = "it's \"" + mark + "\".HALV", trashed = "trashed " + mark;
    make({"A/Impulses/Large Hall/" + impulse, "B/Other/" + impulse, "data/Korvan/Plate/" + impulse,
        "data/Trash/files/" + impulse, "data/Trash/files/" + trashed});
    // Without a name, that of the missing file itself is searched for.
    const auto found = [&](const CFileRef& missing, const std::string& name = {}) {
        auto file = missing;
        return TrySpotlight(&file, name, slowness) ? fs::relative(std::string(file), folder.path()).string() : "";
    };
    // Four files have this name. The missing one lay in Hall, and Large Hall is the folder most
    // like it.
    EXPECT_EQ(found(at("Gone/Hall/" + impulse)), "A/Impulses/Large Hall/" + impulse);
    // The name replaces the x of the path, but the folder Plate still guides the choice.
    EXPECT_EQ(found(at("Gone/Plate/x"), impulse), "data/Korvan/Plate/" + impulse);
    // The trash is only a last resort: it is accepted here, where no other place has the file.
    EXPECT_EQ(found(CFileRef(), trashed), "data/Trash/files/" + trashed);
    EXPECT_EQ(found(CFileRef()), "");
    EXPECT_FALSE(TrySpotlight(nullptr, impulse));
}

}  // namespace
