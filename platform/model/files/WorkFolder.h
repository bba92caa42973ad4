// A hidden folder in which files and folders are made before they take their places beside it, so that each place
// always has a whole one: the old or the new. From any thread but those that play.
//
//     WorkFolder work("/home/ann/Concerts");
//     write(work.newPath("Tour.concert"));
//     if (work.flushDisk())
//         error = work.putInPlace("Tour.concert");
#pragma once

#include <filesystem>
#include <system_error>

class WorkFolder {
public:
    // It is not open when it cannot be made in that folder, and errno says why. Begins with clearing away what programs
    // that were killed left there, after putting back what stood nowhere else.
    explicit WorkFolder(const std::filesystem::path& parent);
    WorkFolder(WorkFolder&& other) noexcept;
    // Removes itself with all that was not put in place, and with what stood in those places before.
    ~WorkFolder();

    bool isOpen() const { return m_lock >= 0; }
    // Where to make what is to stand beside the work folder under that name.
    std::filesystem::path newPath(const std::filesystem::path& name) const { return m_path / "new" / name; }
    // Waits until all that was written to the disk has reached it.
    [[nodiscard]] bool flushDisk() const;
    // A symbolic link that stands there is itself replaced, not what it leads to.
    [[nodiscard]] std::error_code putInPlace(const std::filesystem::path& name) const;
    // As its destructor does, while the caller goes on. An old concert can take a second. The program ends after it.
    static void removeInBackground(WorkFolder work);

    static void recover(const std::filesystem::path& parent);

private:
    WorkFolder() = default;
    bool lock();
    bool putBack() const;

    std::filesystem::path m_path;
    int m_lock = -1;
};
