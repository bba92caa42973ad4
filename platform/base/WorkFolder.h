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
#include <string>
#include <system_error>
#include <thread>
#include <vector>

#include "platform/base/HeldFolder.h"

// Receives the folder that is about to be replaced, which is not open if there is none.
using MayReplace = std::function<bool(const HeldFolder& former)>;

// Moves what was replaced, which lies in the given folder, elsewhere. If it is still there, it is kept beside the new
// item.
using ThrowAway = std::function<void(const HeldFolder& folder, const std::filesystem::path& name)>;

// An item in the folder that is replaced, and its place in the new one. Its name stays.
struct MovingItem {
    std::filesystem::path item;
    std::filesystem::path place;
};

// What becomes of the items in a folder that is replaced. All others are kept beside the new one, closed as they were:
// somebody else may have moved them there, also while the folder was already being deleted.
struct FormerItems {
    ItemNumbers deleted;  // if the folder itself is not among them, it is kept whole
    std::vector<MovingItem> moved;
    // The new folder has copies of these files. The originals take their places, as somebody may go on writing to one.
    std::vector<MovingItem> copied;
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
    // Call this before flushDisk() if a folder with items of the user is replaced, so that recover() can go on if the
    // computer dies. Otherwise the former item is deleted with what it holds when putInPlace() is called. With empty
    // `items`, it is kept beside the new one, unless the caller moves it elsewhere: see replaced().
    [[nodiscard]] std::error_code remember(const std::filesystem::path& name, FormerItems items);
    // Puts the new item into its place. Replaces a symbolic link itself, not its target.
    [[nodiscard]] std::error_code putInPlace(const std::filesystem::path& name);
    // The same, but replaces only the item that `former` holds, or nothing if that is not open. If another item is in
    // the place, or if `mayReplace` returns false, that is put back, and the error is std::errc::operation_canceled. It
    // is also put back if an item cannot be moved into the new folder, whose path `failed` receives.
    [[nodiscard]] std::error_code putInPlace(const std::filesystem::path& name, const Descriptor& former,
        const MayReplace& mayReplace = {}, std::filesystem::path* failed = nullptr);
    // Holds what was replaced, until this object is destroyed. Nobody else can exchange it there.
    const HeldFolder& replaced() const { return m_new; }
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
    // A file in each of these folders, which lists what is replaced. Somebody else can give their names to a closed
    // folder of this user, which may have members of the same names, but cannot put this one into it.
    static constexpr const char* mark = "made while saving";
    // How the names of these folders begin if this computer, or that process of it, creates them.
    static const std::string& prefix();
    static std::string prefix(pid_t process);

private:
    // An item that takes the place of another one.
    struct Replacement {
        std::filesystem::path name;
        Descriptor fresh;  // not open if a crash was long ago, and it is gone
        FormerItems former;
    };

    WorkFolder() = default;
    bool open(const std::filesystem::path& name);
    bool openInside();
    bool isLeftover();
    bool readReplacements();
    void finish(const Replacement& replacement) const;
    void clear() const;
    std::error_code exchange(const std::filesystem::path& name) const;
    void discard(const HeldFolder& folder, const std::filesystem::path& name, const ItemNumbers& deleted,
        bool isOpenToOthers, int depth = 0) const;
    void keep(const HeldFolder& folder, const std::filesystem::path& name) const;

    HeldFolder m_parent;
    std::filesystem::path m_name;
    HeldFolder m_folder;
    HeldFolder m_new;
    HeldFolder m_old;
    std::vector<Replacement> m_replacements;
    Descriptor m_lock {-1};
    std::jthread m_signOfLife;  // while something is taken
};
