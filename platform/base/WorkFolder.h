// A hidden temporary folder in which files and folders are written before they are moved into place beside it, so that
// there is always either the complete old one or the complete new one. Safe in folders to which others can write: see
// HeldFolder. Not real-time safe.
//
//     WorkFolder work("/home/ann/Concerts");
//     write(work.newPath("Tour.concert"));
//     if (work.flushDisk())
//         error = work.putInPlace("Tour.concert");
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <system_error>
#include <thread>
#include <vector>

#include "platform/base/HeldFolder.h"

// Receives the folder that is about to be replaced, which is not open if there is none.
using MayReplace = std::function<bool(const HeldFolder& former)>;

// Moves something out of the folder that is replaced, before that is deleted, into the new one. On failure nothing must
// have been moved.
using TakeAlong = std::function<std::error_code(const HeldFolder& former, const HeldFolder& fresh)>;

// An item that is moved so, with its paths in both folders. Its name stays.
struct MovingItem {
    std::filesystem::path item;
    std::filesystem::path place;
    [[nodiscard]] std::error_code move(const HeldFolder& former, const HeldFolder& fresh) const;
    [[nodiscard]] std::error_code moveBack(const HeldFolder& former, const HeldFolder& fresh) const;
};

class WorkFolder {
public:
    // First calls recover(). If the folder cannot be created, the object is not open and errno has the reason.
    explicit WorkFolder(const std::filesystem::path& parent);
    WorkFolder(WorkFolder&& other) noexcept;
    // Deletes the folder, with everything that was not put in place and the files that were replaced.
    ~WorkFolder();

    bool isOpen() const { return m_lock.isOpen(); }
    // Where to create the file or folder that putInPlace(name) will move.
    std::filesystem::path newPath(const std::filesystem::path& name) const { return m_new.path() / name; }
    // Waits until everything written has reached the disk.
    [[nodiscard]] bool flushDisk() const;
    // Puts the new item into its place. Replaces a symbolic link itself, not its target.
    [[nodiscard]] std::error_code putInPlace(const std::filesystem::path& name);
    // The same, but replaces only the item that `former` holds, or nothing if that is not open. If another item is in
    // the place, or if `mayReplace` returns false, that is put back, and the error is std::errc::operation_canceled. It
    // is also put back if `takeAlong` fails.
    [[nodiscard]] std::error_code putInPlace(const std::filesystem::path& name, const Descriptor& former,
        const MayReplace& mayReplace, const TakeAlong& takeAlong = {});
    // Call this before flushDisk() with what `takeAlong` is going to move: if the computer dies between the replacing
    // and the moving, recover() moves it. It would otherwise be deleted with the old folder.
    [[nodiscard]] std::error_code remember(
        const std::filesystem::path& name, const std::vector<MovingItem>& items) const;
    // Moves an item away from its place to where no other user can change or exchange it, until it is copied to another
    // disk. It is put back when this object is destroyed, or after a crash, unless deleteTaken() has been called.
    [[nodiscard]] std::error_code take(const std::filesystem::path& name);
    std::filesystem::path takenPath(const std::filesystem::path& name) const { return m_old.path() / name; }
    [[nodiscard]] std::error_code deleteTaken(const std::filesystem::path& name) const;
    // Cleans up after killed programs of this user: restores originals that had been moved away, and removes leftovers.
    // Of other computers, it only restores originals that have been away for some minutes.
    static void recover(const std::filesystem::path& parent);
    // Whether another program is just saving something there, on this computer or another one. What that leaves behind
    // if it is killed counts for a day.
    static bool isUsedByOthers(const HeldFolder& parent);
    // A file in each of these folders. Somebody else can give their names to a closed folder of this user, which may
    // have members of the same names, but cannot put this one into it.
    static constexpr const char* mark = "made while saving";
    // How the names of these folders begin if this computer, or that process of it, creates them.
    static const std::string& prefix();
    static std::string prefix(pid_t process);

private:
    WorkFolder() = default;
    bool open(const std::filesystem::path& name);
    bool openInside();
    bool isLeftover();
    bool putBack() const;
    bool moveRemembered() const;
    void clear() const;
    void giveBack(const std::filesystem::path& name, const Descriptor& fresh) const;

    HeldFolder m_parent;
    std::filesystem::path m_name;
    HeldFolder m_folder;
    HeldFolder m_new;
    HeldFolder m_old;
    // What was in the folders that were replaced or taken. Who has one of them open can still move something into it.
    std::map<std::filesystem::path, std::set<ino_t>> m_contents;
    Descriptor m_lock {-1};
    std::jthread m_signOfLife;  // while something is taken
};
