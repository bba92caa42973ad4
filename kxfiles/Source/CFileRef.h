// Names a file or folder, which need not exist: the one way in which files are passed around in this library and in the
// audio engine.
//
// A reference is made from whatever form the caller has, and answers in any of them. Given a new location, it follows a
// symbolic link there and names the link's target; so do copies, which therefore touch the disk. Move a reference where
// that matters, and never copy one on a real-time thread. Paths and names are UTF-8. Nothing throws: a location that
// cannot be made leaves the reference invalid, and an invalid reference returns false, nothing or the values named
// below. One reference is changed by one thread at a time; several may read it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "kxfiles/Source/FileSystem.h"
#include "platform/base/plist/PropertyList.h"

// How the components of a path are written.
enum tPathStyle {
    kPathStylePOSIX = 0,    // /Users/x/a.aif
    kPathStyleHFS = 1,      // Disk:Users:x:a.aif
    kPathStyleWindows = 2,  // \Users\x\a.aif
};

class CFileRef {
public:
    CFileRef() = default;
    CFileRef(const CFileRef& other);
    CFileRef(CFileRef&& other) noexcept;
    CFileRef& operator=(const CFileRef& other);
    CFileRef& operator=(CFileRef&& other) noexcept;

    // Each does what the `Set` with the same arguments does.
    explicit CFileRef(const char* path, bool isFolder = false) { Set(path, isFolder); }
    CFileRef(const char* path, tPathStyle style, bool isFolder) { Set(path, style, isFolder); }
    CFileRef(const char* folder, const char* name) { Set(folder, name); }
    explicit CFileRef(const FSRef& item) { Set(item); }
    CFileRef(int16_t volume, int32_t node, std::string_view name = {}) { Set(volume, node, name); }
    CFileRef(const FSSpec& spec, bool searchOtherVolumes, bool isFolder) { Set(spec, searchOtherVolumes, isFolder); }
    // As above, but follows a symbolic link there.
    CFileRef(const FSSpec* spec, bool searchOtherVolumes, bool isFolder);

    // All answer whether the reference is valid now.

    // A POSIX path. "~" and "~name" at its start are users' home folders. Null fails.
    bool Set(const char* path, bool isFolder = false);
    bool Set(const char* path, tPathStyle style, bool isFolder);
    // The item of that name in the folder, or the folder itself when the name is null.
    bool Set(const char* folder, const char* name);
    bool Set(const CFileRef& other, bool isFolder);
    bool Set(const FSRef& item);
    // An item's number on a volume, or with a name the item of that name in the folder of that number. It must exist.
    bool Set(int16_t volume, int32_t node, std::string_view name = {});
    // Does not follow a symbolic link. When nothing is there, the other volumes are tried if the flag says so, and else
    // the reference names the missing item.
    bool Set(const FSSpec& spec, bool searchOtherVolumes, bool isFolder);
    // A path with ":" between its components, in UTF-8 or Mac Roman.
    bool SetFromHFSPath(const char* path, bool isFolder);
    // A "file:" URL, or a relative one.
    bool SetFromURLString(const std::string& url);

    void Invalidate();
    bool IsValid() const { return !m_path.empty(); }

    // The POSIX path without a "/" at its end; null for a relative path. It lives until the reference changes.
    const char* GetPath() const { return isAbsolute() ? m_path.c_str() : nullptr; }
    explicit operator const char*() const { return GetPath(); }
    // As GetPath; empty where that is null.
    explicit operator std::string() const { return isAbsolute() ? m_path : std::string(); }
    std::string CopyFileSystemPath(tPathStyle style) const;

    // The last component of the path; empty for "/".
    std::string GetFileName() const;
    // The same, but "/" for "/".
    std::string CopyFileName() const;
    bool HasValidName() const { return IsValid(); }
    // The name that GetFSSpec answers.
    std::string GetHFSFileName() const;

    // What follows the last "." of the name, or nothing when it has none.
    std::optional<std::string> GetExtension() const;
    // Compares without regard to case, and only as far as the file's own extension reaches: "a.ai" has the extension
    // "aif", as names were once cut to 31 characters. A "." before the extension is ignored.
    bool HasExtension(std::string_view extension) const;

    // A symbolic link exists when its target does.
    bool Exists() const;
    // The item itself, not a link's target, exists and is no folder; or is one.
    bool IsFile() const;
    bool IsFolder() const;
    // The root folder of a volume.
    bool IsRoot() const;
    // The other path is this one or lies below it. Letters' case does not count. "/" does not contain other volumes.
    bool PathContains(const CFileRef& other) const;

    // The same item when both exist, else the same path. An invalid reference equals none.
    bool operator==(const CFileRef& other) const;

    // The volume of the item, or of its folder when it does not exist; else FSSpec::kNoVolume.
    int16_t GetVolumeRefNumber() const;
    // Numbers that find items again while this process runs; -1 for an item that does not exist.
    int32_t GetNodeID() const;
    int32_t GetParentID() const;
    // A folder's own number, a file's parent's.
    int32_t GetDirectoryID() const;

    // False when the item does not exist.
    bool GetFSRef(FSRef* item) const;
    explicit operator FSRef() const;
    // Also for items that do not exist; their names are cut to 63 bytes.
    bool GetFSSpec(FSSpec* spec) const;
    explicit operator FSSpec() const;
    // True when `spec` names an item that exists, on its own volume or, with the flag, on another.
    static bool CheckVRefNum(const FSSpec& spec, bool searchOtherVolumes);

    // Each edits the path, then follows a symbolic link there. All answer whether the reference is valid now.

    bool AddToPath(const char* name, bool isFolder);
    // Appends the other's name.
    bool AddToPath(const CFileRef& other);
    // Appends a name that has "/" where the disk has ":", in UTF-8 or Mac Roman. An item of that name beside a file takes
    // the file's place. Does not follow a symbolic link that is there.
    bool AddHFSNameToPath(const char* name, bool isFolder);
    bool ReplaceName(const char* name, bool isFolder);
    bool ReplaceName(const CFileRef& other);
    // Puts the extension, with or without its ".", in place of the file's, or appends it. Empty: cuts the file's.
    bool ReplaceExtensionBy(std::string_view extension);
    bool SetToParent();
    // Follows a symbolic link; true when there was one with a target.
    bool ResolveAlias();

    // The stored form: a property list with the location and, on request, a record that finds the item after it moved.
    plist::Value CreatePList(bool withAlias) const;
    std::vector<uint8_t> CreateBinaryPList(bool withAlias) const;
    // With `useAlias` the record is asked first. Answer whether the reference is valid now.
    bool SetFromPList(const plist::Value& list, bool useAlias);
    bool SetFromBinaryPList(std::span<const uint8_t> data, bool useAlias);

    // Writes the path and whether the item exists to standard output.
    void Trace() const;

private:
    bool isAbsolute() const { return m_path.starts_with('/'); }
    bool setLocation(std::string path, bool isFolder);
    bool setAndFollow(std::string path, bool isFolder);

    std::string m_path;  // without a "/" at its end; empty when the reference is invalid
    bool m_isFolder = false;
};
