// Finds files and folders on a volume or below a folder, one result with each call, and lists the mounted volumes.
//     SearchEngine engine("UTF-8");
//     for (auto* file = engine.SearchFileExt(0, "*.aif", &folder, 10); file; file = engine.SearchNext()) ...
// Ignores hidden items, symbolic links and the trash. The type of an audio file is set if its extension and its header
// agree. Not real-time safe; use it from one thread at a time.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "kxfiles/Offered/Search/FolderWalk.h"
#include "kxfiles/Source/CFileRef.h"

inline namespace kxfiles {

class SearchEngine {
public:
    enum VolumeKind : int32_t { kLocalVolumes = 0, kNetworkVolumes = 1, kAllVolumes = 2 };

    // The encoding of the names that go in and out, as iconv calls it.
    explicit SearchEngine(const char* encoding) : m_encoding(encoding) {}

    // These start a search below the folder or, if that is null or missing, on the volume. They return the first
    // result, valid until the next call; null if there is none. Ignore the case of A to Z; a null name matches
    // everything. The search stops after `seconds`; 0: no limit.
    const CFileRef* SearchFile(int16_t volume, const char* name, const CFileRef* folder, double seconds);
    const CFileRef* SearchFolder(int16_t volume, const char* name, const CFileRef* folder, double seconds);
    // Names that end so; a "*" before the extension is ignored.
    const CFileRef* SearchFileExt(int16_t volume, const char* extension, const CFileRef* folder, double seconds);
    const CFileRef* SearchFileType(int16_t volume, uint32_t type, const CFileRef* folder, double seconds);
    const CFileRef* SearchNext();
    // Ends the search, and closes the folders that it has open.
    void ReleaseIterators() { m_walk.reset(); }

    // Of the last result.
    uint32_t FileType() const { return m_resultType; }
    int64_t FileLen() const { return m_resultLength; }

    // These return a volume's number, or 0. They do not affect a running search.
    int16_t SearchFirstVol(int32_t kind);
    int16_t SearchNextVol();
    int16_t SearchVol(const char* name);
    // The name of the last volume, until the next call; null when the encoding cannot express it.
    const char* VolName();

private:
    enum class Kind { File, Folder, Extension, Type };

    const CFileRef* begin(Kind kind, const char* name, int16_t volume, const CFileRef* folder, double seconds);
    void Init(const char* name, int16_t volume, const CFileRef* folder, double seconds);
    std::optional<FolderWalk::Item> OwnCatSearch();
    bool matches(const FolderWalk::Item& item) const;

    std::string m_encoding;

    Kind m_kind = Kind::File;
    std::string m_searchName;  // UTF-8
    uint32_t m_searchType = 0;
    std::string m_temporaryFolder;
    std::optional<FolderWalk> m_walk;

    CFileRef m_result;
    uint32_t m_resultType = 0;
    int64_t m_resultLength = 0;

    int32_t m_volumeKind = kAllVolumes;
    size_t m_volumeIndex = 0;
    std::string m_volumeName;
    std::optional<std::string> m_encodedVolumeName;
};

}  // namespace kxfiles

// Looks below the folder for a file of that name (UTF-8), and returns whether there is one. `result` names the first,
// or without `firstOnly` the last that was found in the time.
bool SearchSubfoldersOfFS(
    const std::string& name, const CFileRef& folder, CFileRef* result, double seconds, bool firstOnly);

inline namespace kxfiles {

// The engine for callers in C: searches have no folder and no time limit.
enum SearchSelector : uint32_t {
    kSearchFile = 0,
    kSearchFileType = 1,  // the argument's value is the type
    kSearchFileExt = 2,
    kSearchFolder = 3,
    kSearchNext = 4,
    kSearchFileLen = 5,  // its low 32 bits
    kSearchResultType = 6,
    kSearchFirstVol = 7,  // `volume` is the kind
    kSearchNextVol = 8,
    kSearchVol = 9,
    kSearchVolName = 10,
};

}  // namespace kxfiles
extern "C" {
SearchEngine* NewSearchEngine(const char* encoding);
void DeleteSearchEngine(SearchEngine* engine);
// Returns the function's result, a pointer or number; 0 without an engine and for unknown selectors.
intptr_t CallSearchEngine(SearchEngine* engine, uint32_t selector, int16_t volume, const char* argument);
}
