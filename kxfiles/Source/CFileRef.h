// A reference to a file or folder, which need not exist. This library and the audio engine pass files only in this
// form.
//
// It converts between all representations of a location (paths, URLs, volume and folder numbers). When a reference is
// set or copied, symbolic links are resolved, which accesses the disk: prefer moving to copying, and never copy on a
// real-time thread. Paths and names are UTF-8. No exceptions are thrown: an invalid location gives an invalid
// reference, whose functions return false, an empty value or the values stated below. Concurrent reads are safe.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "kxfiles/Source/FileSystem.h"
#include "platform/base/plist/PropertyList.h"

// Path notations.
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

    // Each constructor corresponds to the `Set` with the same arguments.
    explicit CFileRef(const char* path, bool isFolder = false) { Set(path, isFolder); }
    CFileRef(const char* path, tPathStyle style, bool isFolder) { Set(path, style, isFolder); }
    CFileRef(const char* folder, const char* name) { Set(folder, name); }
    explicit CFileRef(const FSRef& item) { Set(item); }
    CFileRef(int16_t volume, int32_t node, std::string_view name = {}) { Set(volume, node, name); }
    CFileRef(const FSSpec& spec, bool searchOtherVolumes, bool isFolder) { Set(spec, searchOtherVolumes, isFolder); }
    // Like Set(), but follows symbolic links.
    CFileRef(const FSSpec* spec, bool searchOtherVolumes, bool isFolder);

    // These return whether the reference is now valid.

    // A POSIX path. "~" and "~name" at its start are users' home folders. Null fails.
    bool Set(const char* path, bool isFolder = false);
    bool Set(const char* path, tPathStyle style, bool isFolder);
    // Sets the item `name` in the folder; the folder itself if `name` is null.
    bool Set(const char* folder, const char* name);
    bool Set(const CFileRef& other, bool isFolder);
    bool Set(const FSRef& item);
    // Sets an item by its number on a volume or, if `name` is given, the item of that name in the folder with this
    // number. It must exist.
    bool Set(int16_t volume, int32_t node, std::string_view name = {});
    // Does not follow symbolic links. If the item does not exist, optionally searches other volumes; otherwise refers
    // to the missing item.
    bool Set(const FSSpec& spec, bool searchOtherVolumes, bool isFolder);
    // A path with ":" between its components, in UTF-8 or Mac Roman.
    bool SetFromHFSPath(const char* path, bool isFolder);

    void Invalidate();
    bool IsValid() const { return !m_path.empty(); }

    // The POSIX path without a trailing "/"; null for a relative path. Valid until the reference changes.
    const char* GetPath() const { return isAbsolute() ? m_path.c_str() : nullptr; }
    explicit operator const char*() const { return GetPath(); }
    // As GetPath; empty where that is null.
    explicit operator std::string() const { return isAbsolute() ? m_path : std::string(); }
    std::string CopyFileSystemPath(tPathStyle style) const;

    // The last component of the path; empty for "/".
    std::string GetFileName() const;
    // Like GetFileName(), but returns "/" for the root.
    std::string CopyFileName() const;

    // The part after the last "." of the name; nullopt if there is none.
    std::optional<std::string> GetExtension() const;
    // Compares case-insensitively, and only up to the length of the file's own extension: "a.ai" has the extension
    // "aif", as names were once cut to 31 characters. A "." before the extension is ignored.
    bool HasExtension(std::string_view extension) const;

    // A symbolic link exists when its target does.
    bool Exists() const;
    // Whether the item exists and is a file or a folder, respectively. Does not follow links.
    bool IsFile() const;
    bool IsFolder() const;
    // The root folder of a volume.
    bool IsRoot() const;

    // True if both refer to the same existing item or, if they do not exist, have the same path. Invalid references are
    // never equal.
    bool operator==(const CFileRef& other) const;

    // The volume of the item or, if it does not exist, of its folder; otherwise FSSpec::kNoVolume.
    int16_t GetVolumeRefNumber() const;
    // A number that identifies the item while this process is running; -1 if it does not exist.
    int32_t GetNodeID() const;
    int32_t GetParentID() const;
    // For a folder its own number, for a file that of its parent.
    int32_t GetDirectoryID() const;

    // False when the item does not exist.
    bool GetFSRef(FSRef* item) const;
    explicit operator FSRef() const;
    // Also works for items that do not exist; their names are truncated to 63 bytes.
    bool GetFSSpec(FSSpec* spec) const;
    explicit operator FSSpec() const;

    // These change the path, then follow symbolic links. They return whether the reference is now valid.

    bool AddToPath(const char* name, bool isFolder);
    // Appends the other's name.
    bool AddToPath(const CFileRef& other);
    // Appends a name in UTF-8 or Mac Roman in which "/" and ":" are exchanged. If the reference is a file, refers to
    // its sibling of that name instead. Does not follow symbolic links.
    bool AddHFSNameToPath(const char* name, bool isFolder);
    bool ReplaceName(const char* name, bool isFolder);
    bool ReplaceName(const CFileRef& other);
    bool SetToParent();
    // Follows a symbolic link, but none in a HeldFolder. Returns true if there was one with an existing target.
    bool ResolveAlias();

    // ---- Offered: Corvina does not call these ----

    // A "file:" URL, or a relative one.
    bool SetFromURLString(const std::string& url);
    bool HasValidName() const { return IsValid(); }
    // Whether `other` is this path or below it. Case-insensitive. "/" does not contain other volumes.
    bool PathContains(const CFileRef& other) const;
    // Returns true if `spec` refers to an existing item, on its own volume or, with `searchOtherVolumes`, on another.
    static bool CheckVRefNum(const FSSpec& spec, bool searchOtherVolumes);
    // Replaces or appends the extension, which may be given with or without ".". An empty extension removes the
    // existing one.
    bool ReplaceExtensionBy(std::string_view extension);

    // Serialises the reference: a property list with the location and, optionally, an alias record that can find the
    // item after it was moved.
    plist::Value CreatePList(bool withAlias) const;
    std::vector<uint8_t> CreateBinaryPList(bool withAlias) const;
    // With `useAlias`, tries the alias record first. Returns whether the reference is now valid.
    bool SetFromPList(const plist::Value& list, bool useAlias);
    bool SetFromBinaryPList(std::span<const uint8_t> data, bool useAlias);

    // Writes the path and whether the item exists to standard output.
    void Trace() const;
    // The name as returned by GetFSSpec.
    std::string GetHFSFileName() const;

private:
    bool isAbsolute() const { return m_path.starts_with('/'); }
    bool setLocation(std::string path, bool isFolder);
    bool setAndFollow(std::string path, bool isFolder);

    std::string m_path;  // without a trailing "/"; empty if the reference is invalid
    bool m_isFolder = false;
};
