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
#include "platform/base/Folders.h"
#include "platform/base/PercentCodes.h"
#include "platform/base/ReplaceFile.h"
#include "platform/base/TextEncoding.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view noteExtension = ".trashinfo";

// A trash folder contains the items in "files" and, in "info", a file for each item with its original location.
int32_t makeTrash(const Volume& volume, fs::path* trash)
{
    *trash = volume.root == "/" ? applicationSupportFolder(Domain::User) / "Trash"
                                : fs::path(volume.root) / (".Trash-" + std::to_string(getuid()));
    std::error_code ignored;
    fs::create_directories(trash->parent_path(), ignored);
    for (const auto& folder : {*trash, *trash / "files", *trash / "info"}) {
        if (mkdir(folder.c_str(), S_IRWXU) != 0 && errno != EEXIST)
            return PosixErrorToOSErr();
        // On a volume that others can write to, a link could lead to a folder of another user.
        if (volume.root != "/" && fs::is_symlink(folder, ignored))
            return kFileAccessDenied;
    }
    return kFileOk;
}

std::string trashNote(const std::string& path)
{
    const auto now = std::time(nullptr);
    tm local {};
    char date[32] = {};
    std::strftime(date, sizeof(date), "%FT%T", localtime_r(&now, &local));
    return "[Trash Info]\nPath=" + withPercentCodes(path) + "\nDeletionDate=" + date + "\n";
}

// The name of an item in the trash, short enough for the name of its note.
std::string nameInTrash(const fs::path& name, int number)
{
    constexpr size_t longest = NAME_MAX - noteExtension.size();
    const auto end = (number == 1 ? "" : " " + std::to_string(number)) + name.extension().string();
    if (end.size() >= longest)
        return nameInTrash(firstCharacters(name.string(), longest / 2), number);
    return std::string(firstCharacters(name.stem().string(), longest - end.size())) + end;
}

bool throwAway(const std::string& path)
{
    const auto volume = filesystem::volumeOfPath(path);
    fs::path trash;
    if (!filesystem::itemAt(path) || makeTrash(volume, &trash) != kFileOk)
        return false;
    const fs::path name = filesystem::lastComponent(path);
    for (int number = 1;; ++number) {
        const auto freeName = nameInTrash(name, number);
        const auto place = trash / "files" / freeName;
        if (filesystem::itemAt(sidecarPath(place)))  // an item of its own, which the new one's would replace
            continue;
        const auto note = trash / "info" / (freeName + std::string(noteExtension));
        auto status = CFileUtilCreate(CFileRef(note.c_str()), 0, 0, S_IRUSR | S_IWUSR);  // claims the name
        if (status == kFileOk) {
            const auto error =
                replaceFile(note, trashNote(volume.root == "/" ? path : path.substr(volume.root.size() + 1)));
            status = error ? fileStatusFromErrno(error.value()) : moveItem(path, place);
            if (status != kFileOk)
                unlink(note.c_str());
        }
        if (status != kFileExists)
            return status == kFileOk;
    }
}

// Runs a program without a shell, and ignores its output. Returns true if it succeeds.
bool run(std::vector<std::string> words)
{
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
    fs::path folder;
    const auto status = makeTrash(*volume, &folder);
    if (status == kFileOk)
        trash->Set((folder / "files").c_str(), true);
    return status;
}

int32_t CFileUtilMoveToTrash(const CFileRef& item, const std::function<int16_t(const CFileRef&)>& isInUse)
{
    if (const int32_t refusal = isInUse ? isInUse(item) : 0)
        return refusal;
    return item.GetPath() && !item.IsRoot() && throwAway(item.GetPath()) ? kFileOk : kFileNoFolder;
}

int32_t CFileUtilEmptyAndDeleteDir(const CFileRef& folder, bool immediately)
{
    if (!immediately)
        return CFileUtilMoveToTrash(folder);
    if (!folder.GetPath())
        return kFileNoFolder;
    std::error_code error;
    return fs::remove_all(folder.GetPath(), error) > 0 && !error ? kFileOk : kFileFailed;
}

int32_t CFileUtilCopyComment(const CFileRef& item, std::optional<std::string>* comment)
{
    *comment = readComment(std::string(item));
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
    CFileIO file(CFileRef((resourceFolder() / (type.empty() ? name : name + "." + type)).c_str()), CFileIO::kReadOnly);
    std::vector<uint8_t> contents;
    return file.isOpen() && file.Read(&contents) == kFileOk ? std::optional(std::move(contents)) : std::nullopt;
}
