/*
 * Moves items to a trash folder, and also handles file comments, the file manager and program
 * resources. The move functions meet in throwAway(), which opens the trash, claims a free name by
 * creating a note, and then moves the item to that name. They differ in how they reach the item:
 * by its path, through a held folder, or by taking it into a work folder and comparing it with an
 * open descriptor. The note has to come before the item, because it both reserves the name and
 * records where the item came from.
 */
#include "kxfiles/Source/CFileUtilDesktop.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <ctime>

#include "kxfiles/Source/CFileIO.h"
#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/FileAttributes.h"
#include "kxfiles/Source/ResourceFork.h"
#include "platform/base/Descriptor.h"
#include "platform/base/Folders.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/PercentCodes.h"
#include "platform/base/TextEncoding.h"
#include "platform/base/WorkFolder.h"

namespace fs = std::filesystem;

namespace {

// The note is named like the item with this at the end, so nameInTrash() takes its length off the
// longest permitted name.
constexpr std::string_view noteExtension = ".trashinfo";

// Contains the items in "files" and, in "info", a file for each item with its original location.
struct Trash {
    // The folder around the two others. openTrash() sets it first, so it has a value even after a
    // failure.
    fs::path path;
    HeldFolder files;
    HeldFolder info;
};

// Goes from the outer folder to "files" to "info", each step only if the previous folder is open.
// That is why testing `info` alone at the end covers all three.
int32_t openTrash(const Volume& volume, Trash& trash)
{
    const bool isAtHome = volume.root == "/";
    // The disk at "/" uses the user's application support folder. Another volume gets a folder at
    // its top that carries the user's number, such as ".Trash-1000" for user 1000.
    trash.path = isAtHome ? applicationSupportFolder(Domain::User) / "Trash"
                          : fs::path(volume.root) / (".Trash-" + std::to_string(getuid()));
    // A failure to create the folders needs no check of its own: the folder then does not open
    // below.
    std::error_code ignored;
    if (isAtHome)
        fs::create_directories(trash.path, ignored);
    // Other users may be able to write to the volume. They must not get to see what is thrown away.
    const auto folder = isAtHome ? HeldFolder(trash.path) : HeldFolder(volume.root).ownFolder(trash.path.filename());
    if (folder.isOpen())
        trash.files = folder.ownFolder("files");
    if (trash.files.isOpen())
        trash.info = folder.ownFolder("info");
    return trash.info.isOpen() ? int32_t(kFileOk) : PosixErrorToOSErr();
}

std::string trashNote(const std::string& path)
{
    const auto now = std::time(nullptr);
    tm local {};
    char date[32] = {};
    // Local time without a zone. The text has 19 characters, so the buffer of 32 bytes has room to
    // spare.
    std::strftime(date, sizeof(date), "%FT%T", localtime_r(&now, &local));
    return "[Trash Info]\nPath=" + withPercentCodes(path) + "\nDeletionDate=" + date + "\n";
}

// The name of an item in the trash, short enough for the name of its note.
std::string nameInTrash(const fs::path& name, int number)
{
    // With a NAME_MAX of 255 this is 245 bytes, which leaves ten for ".trashinfo".
    constexpr size_t longest = NAME_MAX - noteExtension.size();
    // The first attempt keeps the name. Later ones put the number before the extension: "Take.aif"
    // becomes "Take 2.aif".
    const auto end = (number == 1 ? "" : " " + std::to_string(number)) + name.extension().string();
    // An extension this long would leave no room for the stem. Cutting the whole name to half the
    // limit first makes any extension short enough, so the function calls itself just once.
    if (end.size() >= longest)
        return nameInTrash(firstCharacters(name.string(), longest / 2), number);
    return std::string(firstCharacters(name.stem().string(), longest - end.size())) + end;
}

// Claims the name of the note, so that the item's name in the trash is free, too.
int32_t writeNote(const fs::path& note, const std::string& text)
{
    // O_EXCL makes this fail if the note exists, even when two programs try at the same moment.
    // Only the owner may read the note, as it reveals a path.
    Descriptor file(open(note.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR));
    if (!file.isOpen())
        return PosixErrorToOSErr();
    const auto error = writeAll(file.get(), {reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    // Closing counts as part of writing, since some file systems report a failed write only then.
    if (!error && file.close())
        return kFileOk;
    // Determined before unlink(), which may change errno.
    const auto status = error ? fileStatusFromErrno(error.value()) : PosixErrorToOSErr();
    unlink(note.c_str());
    return status;
}

// `path` is where the user knows the item, `item` leads to it.
int32_t throwAway(const std::string& path, const std::string& item)
{
    auto volume = filesystem::volumeOfPath(path);
    // Checked before the trash is opened, so that a missing item creates neither folders nor a
    // note.
    if (!filesystem::itemAt(item))
        return kFileNotFound;
    Trash trash;
    auto status = openTrash(volume, trash);
    // Only an administrator may be able to write to the top of the disk, or somebody else has taken the name there.
    if (status != kFileOk && volume.root != "/") {
        // From here on `volume` is the disk at "/", which also makes the note below record the
        // whole path.
        volume = filesystem::volumeOfPath("/");
        status = openTrash(volume, trash);
    }
    if (status != kFileOk)
        return status;
    const fs::path name = filesystem::lastComponent(path);
    // Tries numbers until a name is free. Any status other than kFileExists, success included,
    // ends the loop.
    for (int number = 1;; ++number) {
        const auto freeName = nameInTrash(name, number);
        const auto place = trash.files.path() / freeName;
        if (filesystem::itemAt(sidecarPath(place)))  // an item of its own, which the new one's would replace
            continue;
        const auto note = trash.info.path() / (freeName + std::string(noteExtension));
        // On another volume the note holds the path relative to its top: with the root
        // "/media/usb", "/media/usb/a/Take.wav" is recorded as "a/Take.wav". The 1 added skips the
        // slash.
        status = writeNote(note, trashNote(volume.root == "/" ? path : path.substr(volume.root.size() + 1)));
        // A note without its item would be left over, so it goes again if the move fails. If the
        // move reports kFileExists, the next number gets its turn.
        if (status == kFileOk && (status = moveItem(item, place)) != kFileOk)
            unlink(note.c_str());
        if (status != kFileExists)
            return status;
    }
}

// Runs a program without a shell, and ignores its output. Returns true if it succeeds.
bool run(std::vector<std::string> words)
{
    // These pointers lead into `words`, which must stay unchanged until the program has started.
    // The list has to end with a null pointer.
    std::vector<char*> arguments;
    for (auto& word : words)
        arguments.push_back(word.data());
    arguments.push_back(nullptr);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    pid_t child = 0;
    const int error = posix_spawnp(&child, arguments[0], &actions, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    // Stays -1 if the program cannot be started or waited for, so that this counts as failure. A
    // signal that interrupts the wait merely repeats it; 0 means a normal exit with code 0.
    int status = -1;
    while (error == 0 && waitpid(child, &status, 0) < 0 && errno == EINTR) {}
    return status == 0;
}

}  // namespace

int32_t CFileUtilGetTrashRef(int16_t volumeNumber, CFileRef* trash)
{
    const auto volume = filesystem::volumeWithNumber(volumeNumber);
    if (!volume || !trash)
        return kFileBadParameter;
    Trash folder;
    const auto status = openTrash(*volume, folder);
    if (status == kFileOk)
        trash->Set((folder.path / "files").c_str(), true);
    return status;
}

int32_t CFileUtilMoveToTrash(const CFileRef& item, const std::function<int16_t(const CFileRef&)>& isInUse)
{
    // An empty function counts as 0, which means not in use.
    if (const int32_t refusal = isInUse ? isInUse(item) : 0)
        return refusal;
    if (!item.GetPath() || item.IsRoot())
        return kFileNoFolder;
    const fs::path path(item.GetPath());
    // Callers of this variant get one code for every failed move; the variant with a held folder
    // returns the precise reason.
    return CFileUtilMoveToTrash(HeldFolder(path.parent_path()), path) == kFileOk ? kFileOk : kFileNoFolder;
}

int32_t CFileUtilMoveToTrash(const HeldFolder& folder, const fs::path& item)
{
    // Only the last component of `item` is used to find it, within the held folder. The full path
    // supplies the volume, the name in the trash and the place for the note.
    return folder.isOpen() ? throwAway(item, folder.path() / item.filename()) : int32_t(kFileNoFolder);
}

bool CFileUtilMoveToTrash(const fs::path& path, const Descriptor& item)
{
    const auto name = path.filename();
    WorkFolder work(path.parent_path());
    // The item is taken first and compared afterwards. In the opposite order it could be exchanged
    // between the comparison and the move.
    if (!work.isOpen() || work.take(name))
        return false;
    const HeldFolder taken(work.takenPath(name).parent_path());
    // Passes the original path, so that the note does not name the work folder.
    return taken.has(name, item) && CFileUtilMoveToTrash(taken, path) == kFileOk;
}

ThrowAway toTrash(const fs::path& path)
{
    std::error_code error;
    // Worked out now, before anything is replaced, and captured by value because the returned
    // function runs later. If no place is found, the parent folder of `path` serves instead.
    const auto place = behindLinks(path, error).folder.place();  // where it can be restored
    return [folder = place.empty() ? path.parent_path() : place](
               const HeldFolder& replaced, const fs::path& name) { CFileUtilMoveToTrash(replaced, folder / name); };
}

std::error_code replaceChosenFile(const fs::path& path, std::span<const uint8_t> data, NewFile kind)
{
    return replaceFile(path, data, kind, toTrash(path));
}
std::error_code replaceChosenFile(const fs::path& path, std::string_view text, NewFile kind)
{
    return replaceFile(path, text, kind, toTrash(path));
}

int32_t CFileUtilEmptyAndDeleteDir(const CFileRef& folder, bool immediately)
{
    if (!immediately)
        return CFileUtilMoveToTrash(folder);
    if (!folder.GetPath())
        return kFileNoFolder;
    std::error_code error;
    // remove_all() returns the number of deleted items, so a folder that did not exist counts as a
    // failure. On an error it returns the largest number, which is why `error` is checked as well.
    return fs::remove_all(folder.GetPath(), error) > 0 && !error ? kFileOk : kFileFailed;
}

int32_t CFileUtilCopyComment(const CFileRef& item, std::optional<std::string>* comment)
{
    *comment = readComment(std::string(item));
    // The result tells whether the item exists, not whether it has a comment.
    return item.Exists() ? kFileOk : kFileNotFound;
}

int32_t CFileUtilSetComment(const CFileRef& item, std::string_view comment)
{
    return writeComment(std::string(item), comment) ? kFileOk : kFileNotFound;
}

int32_t CFileUtilShowInFinder(const CFileRef& item)
{
    if (!item.Exists())
        return kFileNotFound;
    // With --print-reply, dbus-send waits for the answer, at most 5000 milliseconds, and its exit
    // code then tells whether the call succeeded.
    const bool isShown =
        run({"dbus-send", "--session", "--print-reply", "--reply-timeout=5000", "--dest=org.freedesktop.FileManager1",
            "/org/freedesktop/FileManager1", "org.freedesktop.FileManager1.ShowItems",
            "array:string:file://" + withPercentCodes(std::string(item)), "string:"});
    return isShown ? kFileOk : kFileFailed;
}

bool CFileUtilIsInLocalLibraryFolder(const CFileRef& item)
{
    const CFileRef library(applicationSupportFolder(Domain::Machine).c_str(), true);
    return library.Exists() && library.PathContains(item);
}

std::optional<std::vector<uint8_t>> CFileUtilLoadResData(const std::string& name, const std::string& type)
{
    // "Click" with the type "wav" opens "Click.wav"; an empty type leaves out the point, too.
    CFileIO file(CFileRef((resourceFolder() / (type.empty() ? name : name + "." + type)).c_str()), CFileIO::kReadOnly);
    std::vector<uint8_t> contents;
    return file.isOpen() && file.Read(&contents) == kFileOk ? std::optional(std::move(contents)) : std::nullopt;
}
