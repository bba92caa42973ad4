/*
 * Derives the desktop's folders from the environment, with fixed places or the account's entry as
 * fallbacks, and tests paths against them. The variables are read anew on each call, while the
 * account's home and the resource folder are found once and kept. The tests compare text, and some
 * make the path absolute or resolve its links first.
 */
#include "platform/base/Folders.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <string>
#include <string_view>

using std::filesystem::path;

namespace {

// The folder that a variable of the environment names; only absolute paths count.
path folderIn(const char* variable)
{
    const char* value = std::getenv(variable);
    return value && value[0] == '/' ? path(value) : path();
}

path userSupportFolder()
{
    const auto named = folderIn("XDG_DATA_HOME");
    return named.empty() ? homeFolder() / ".local/share" : named;
}

// The desktop's list often begins with folders of package managers and single users. The administrator's own is better.
path machineSupportFolder()
{
    constexpr std::string_view administrators = "/usr/local/share";
    const char* list = std::getenv("XDG_DATA_DIRS");
    path first;
    // The administrator's folder wins wherever it stands in the list; otherwise the first absolute
    // entry is taken. Relative and empty entries are skipped.
    for (std::string_view rest = list ? list : ""; !rest.empty();) {
        const auto folder = rest.substr(0, rest.find(':'));
        if (folder == administrators || folder == "/usr/local/share/")
            return administrators;
        if (first.empty() && folder.starts_with('/'))
            first = folder;
        // No colon follows the last entry, so its size plus one would be past the end.
        rest.remove_prefix(std::min(folder.size() + 1, rest.size()));
    }
    return first.empty() ? administrators : first;
}

path homeOfAccount()
{
    const auto* account = getpwuid(getuid());
    return account && account->pw_dir ? account->pw_dir : "/";
}

}  // namespace

path applicationSupportFolder(Domain domain)
{
    return domain == Domain::User ? userSupportFolder() : machineSupportFolder();
}

path cacheFolder()
{
    const auto named = folderIn("XDG_CACHE_HOME");
    return named.empty() ? homeFolder() / ".cache" : named;
}

path homeFolder()
{
    const auto named = folderIn("HOME");
    if (!named.empty())
        return named;
    // getpwuid() may overwrite its result in a later call, so one thread asks once and the path is
    // copied.
    static const path account = homeOfAccount();
    return account;
}

bool isInFolder(std::string_view path, std::string_view folder)
{
    // The next character must be a slash: "/home/ann" contains "/home/ann/x" but not "/home/anna".
    // The folder must therefore come without a last slash, except for the root.
    return folder == "/" || (path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/'));
}

path resourceFolder()
{
    // Beside the program's folder, as /usr/share is beside /usr/bin, or further up, as in the build's folder.
    static const path found = [] {
        std::error_code error;
        // From /usr/bin/x this tries /usr/bin, /usr and then the root, where no relative part is
        // left. If the link cannot be read, the path is empty and the loop does not start.
        for (auto folder = std::filesystem::read_symlink("/proc/self/exe", error); folder.has_relative_path();) {
            folder = folder.parent_path();
            if (const auto resources = folder / "share/corvina"; std::filesystem::is_directory(resources, error))
                return resources;
        }
        return path();
    }();
    return found;
}

bool isOfInstallation(const path& path)
{
    std::error_code error;
    const auto real = std::filesystem::weakly_canonical(std::filesystem::absolute(path, error), error);
    const auto given = std::filesystem::absolute(path, error).lexically_normal();
    const auto isInside = [](const std::filesystem::path& place) {
        return place.native().find("/share/corvina/") != std::string::npos;
    };
    // The given path counts too, as a link inside an installation can lead out of it.
    return isInside(given) || isInside(real);
}

bool isInTrash(const path& path)
{
    // The added slash lets the trash's own folder match as well.
    const auto place = std::filesystem::absolute(path).lexically_normal().string() + "/";
    const auto user = std::to_string(getuid());
    const auto ownTrash = (applicationSupportFolder(Domain::User) / "Trash/files/").string();
    // On other volumes, user 1000 has .Trash-1000 or .Trash/1000 at the top.
    return place.starts_with(ownTrash) || place.find("/.Trash-" + user + "/files/") != std::string::npos
        || place.find("/.Trash/" + user + "/files/") != std::string::npos;
}

bool isEmptiedLater(const path& path)
{
    std::error_code error;
    const auto temporary = (std::filesystem::temp_directory_path(error) / ".").parent_path();  // without a last slash
    // After an error the folder is empty, and every absolute path would count as being in it.
    const bool isTemporary = !error && isInFolder(path.native(), temporary.native())
        && !isInFolder(path.native(), homeFolder().native());  // a guest's home is temporary as a whole
    return isTemporary || isInFolder(path.native(), cacheFolder().native()) || isInTrash(path);
}
