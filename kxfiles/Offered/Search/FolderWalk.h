// Goes through everything below a folder, depth first, until a deadline. Symbolic links are not followed; backups and
// the system's own trees (/proc, /sys, /dev) are left out.
//     for (FolderWalk walk(root, deadline); const auto item = walk.next();) ...
#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

inline namespace kxfiles {

class FolderWalk {
public:
    using Deadline = std::chrono::steady_clock::time_point;
    static Deadline deadlineIn(double seconds);

    struct Item {
        std::string path;
        std::string name;
        std::filesystem::file_type type;

        bool isFolder() const { return type == std::filesystem::file_type::directory; }
        bool isFile() const { return type == std::filesystem::file_type::regular; }
        bool isHidden() const { return name.starts_with('.'); }
    };

    // The folders with the paths in `leftOut` are not visited either.
    FolderWalk(const std::string& root, Deadline deadline, std::vector<std::string> leftOut = {});

    // A folder comes before its contents. Nothing at the end and after the deadline.
    std::optional<Item> next();
    // Skips the contents of the folder that next() has just returned.
    void skipContents() { m_folderToEnter.clear(); }

private:
    Deadline m_deadline;
    std::vector<std::string> m_leftOut;
    std::string m_folderToEnter;
    std::vector<std::filesystem::directory_iterator> m_levels;
};

}  // namespace kxfiles

// The roots of all other mounted volumes.
std::vector<std::string> otherVolumeRoots(const std::string& root);
