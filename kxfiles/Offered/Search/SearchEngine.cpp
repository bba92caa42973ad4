/*
 * Searches for files or folders by name, extension or type, and returns one result per call. The
 * Search methods store what is wanted and call begin(), where Init() sets up a walk and
 * SearchNext() fetches the first result. SearchNext() draws matching items from OwnCatSearch(),
 * passes over those that should not be shown, and fills the fields that describe the result. The
 * returned pointer refers to one member, which the next result overwrites. Volumes are listed in
 * the same manner, by SearchFirstVol() and SearchNextVol(). CallSearchEngine() makes all this
 * available through a single function with selectors.
 */
#include "kxfiles/Offered/Search/SearchEngine.h"

#include <algorithm>
#include <array>

#include "kxfiles/Source/CFileIO.h"
#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/FileAttributes.h"
#include "platform/base/Bytes.h"
#include "platform/base/Folders.h"
#include "platform/base/TextEncoding.h"

using bytes::fourCC;

namespace {

constexpr uint16_t kAliasFlag = 0x8000, kInvisibleFlag = 0x4000;

bool isSameName(std::string_view a, std::string_view b)
{
    // Only ASCII letters lose their case, so Kick.WAV equals kick.wav, while Ä and ä differ. The
    // bytes of other UTF-8 characters lie outside A to Z and stay intact.
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

bool endsWith(std::string_view name, std::string_view end)
{
    return name.size() >= end.size() && isSameName(name.substr(name.size() - end.size()), end);
}

// Gives a file the type that belongs to its extension, both on disk and in the caller's marks. A
// search can therefore change the attributes of the files it finds.
void repairType(const FolderWalk::Item& item, FinderInfo& marks)
{
    static constexpr struct {
        std::string_view extension;
        uint32_t start;
        uint32_t type;
    } kTypes[] = {
        {".wav", fourCC("RIFF"), fourCC("WAVE")},
        {".wal", fourCC("RIFF"), fourCC("WAVE")},
        {".war", fourCC("RIFF"), fourCC("WAVE")},
        {".aif", fourCC("FORM"), fourCC("AIFF")},
        {".ail", fourCC("FORM"), fourCC("AIFF")},
        {".air", fourCC("FORM"), fourCC("AIFF")},
        {".caf", fourCC("caff"), fourCC("caff")},
    };
    const auto* known = std::ranges::find_if(kTypes, [&](auto& row) { return endsWith(item.name, row.extension); });
    if (known == std::end(kTypes) || known->type == marks.type)
        return;
    CFileIO file(CFileRef(item.path.c_str()), CFileIO::kReadOnly);
    std::array<uint8_t, 4> start;
    // The extension alone does not decide: a text file named a.wav does not start with RIFF and
    // keeps its type.
    if (file.Read(start.data(), 0, int32_t(start.size())) != kFileOk
        || bytes::loadBig<uint32_t>(start.data()) != known->start)
        return;
    marks.type = known->type;
    writeFinderInfo(item.path, marks);
}

}  // namespace

const CFileRef* SearchEngine::SearchFile(int16_t volume, const char* name, const CFileRef* folder, double seconds)
{
    return begin(Kind::File, name, volume, folder, seconds);
}

const CFileRef* SearchEngine::SearchFolder(int16_t volume, const char* name, const CFileRef* folder, double seconds)
{
    return begin(Kind::Folder, name, volume, folder, seconds);
}

const CFileRef* SearchEngine::SearchFileExt(
    int16_t volume, const char* extension, const CFileRef* folder, double seconds)
{
    // Turns *.wav into .wav. Null becomes an empty name in Init(), and every file name ends with
    // that.
    return begin(Kind::Extension, extension && *extension == '*' ? extension + 1 : extension, volume, folder, seconds);
}

const CFileRef* SearchEngine::SearchFileType(int16_t volume, uint32_t type, const CFileRef* folder, double seconds)
{
    // Has to be set before begin(), which already looks for the first result.
    m_searchType = type;
    return begin(Kind::Type, nullptr, volume, folder, seconds);
}

const CFileRef* SearchEngine::begin(Kind kind, const char* name, int16_t volume, const CFileRef* folder, double seconds)
{
    m_kind = kind;
    Init(name, volume, folder, seconds);
    return SearchNext();
}

void SearchEngine::Init(const char* name, int16_t volumeNumber, const CFileRef* folder, double seconds)
{
    ReleaseIterators();
    const auto decoded = decodeText(name ? name : "", m_encoding.c_str());
    if (!decoded)
        return;
    m_searchName = *decoded;
    const auto volume = volumeNumber != 0 ? filesystem::volumeWithNumber(volumeNumber) : std::nullopt;
    std::error_code ignored;
    // Empty without a volume number, so that a search in a given folder can also return items that
    // lie directly in the temporary folder.
    m_temporaryFolder = volume ? filesystem::withoutSlashesAtEnd(std::filesystem::temp_directory_path(ignored)) : "";
    // An existing folder takes precedence over the volume, and a missing one falls back to it. The
    // roots of the other volumes are left out, since they can be mounted below this one, as with
    // "/".
    if (folder && folder->Exists())
        m_walk.emplace(std::string(*folder), FolderWalk::deadlineIn(seconds));
    else if (volume)
        m_walk.emplace(volume->root, FolderWalk::deadlineIn(seconds), otherVolumeRoots(volume->root));
}

bool SearchEngine::matches(const FolderWalk::Item& item) const
{
    // All kinds except Folder accept regular files only, so links and special files never match.
    if (m_kind == Kind::Folder ? !item.isFolder() : !item.isFile())
        return false;
    if (m_kind == Kind::Type)
        return readFinderInfo(item.path).type == m_searchType;
    if (m_kind == Kind::Extension)
        return endsWith(item.name, m_searchName);
    return m_searchName.empty() || isSameName(item.name, m_searchName);
}

std::optional<FolderWalk::Item> SearchEngine::OwnCatSearch()
{
    while (auto item = m_walk ? m_walk->next() : std::nullopt)
        if (matches(*item))
            return item;
    return std::nullopt;
}

const CFileRef* SearchEngine::SearchNext()
{
    while (const auto item = OwnCatSearch()) {
        auto marks = readFinderInfo(item->path);
        // Passing over a hidden folder does not keep the walk out of it: its contents are still
        // tested one by one.
        if (item->isHidden() || (marks.flags & (kAliasFlag | kInvisibleFlag)) || isInTrash(item->path)
            || filesystem::parentPath(item->path) == m_temporaryFolder)
            continue;
        // Has to precede the use of the type below, so that the result shows the repaired one.
        if (item->isFile())
            repairType(*item, marks);
        m_result.Set(item->path.c_str(), item->isFolder());
        m_resultType = marks.type;
        m_resultLength = item->isFile() ? CFileUtilFileSize(m_result, false) : 0;
        return &m_result;
    }
    return nullptr;
}

int16_t SearchEngine::SearchFirstVol(int32_t kind)
{
    m_volumeKind = kind;
    m_volumeIndex = 0;
    return SearchNextVol();
}

int16_t SearchEngine::SearchNextVol()
{
    // The list is fetched anew for each call, and only the index is kept. It moves on before the
    // test, so that the next call continues after the returned volume.
    for (const auto volumes = filesystem::mountedVolumes(); m_volumeIndex < volumes.size();) {
        const auto& volume = volumes[m_volumeIndex++];
        // Compares with the opposite kind: a network volume is skipped when local ones are wanted,
        // and the reverse. For all volumes neither applies.
        if (m_volumeKind == (volume.isNetwork ? kLocalVolumes : kNetworkVolumes))
            continue;
        m_volumeName = volume.name;
        return volume.number;
    }
    return 0;
}

int16_t SearchEngine::SearchVol(const char* name)
{
    const auto wanted = name ? decodeText(name, m_encoding.c_str()) : std::nullopt;
    auto volume = wanted ? SearchFirstVol(kAllVolumes) : int16_t(0);
    // The name is only read when there is a volume, which requires that it could be decoded. The
    // loop uses the same index as the listing, so SearchNextVol() continues after the volume found
    // here.
    while (volume != 0 && !isSameName(m_volumeName, *wanted))
        volume = SearchNextVol();
    return volume;
}

const char* SearchEngine::VolName()
{
    // Kept in a member because the caller gets a pointer into it, valid until the next call. Null
    // when the name cannot be expressed in the engine's encoding.
    m_encodedVolumeName = encodeText(m_volumeName, m_encoding.c_str());
    return m_encodedVolumeName ? m_encodedVolumeName->c_str() : nullptr;
}

bool SearchSubfoldersOfFS(
    const std::string& name, const CFileRef& folder, CFileRef* result, double seconds, bool firstOnly)
{
    if (!result || !folder.IsFolder())
        return false;
    SearchEngine engine("UTF-8");
    const auto* found = engine.SearchFile(0, name.c_str(), &folder, seconds);
    // Follows the start of the search, which has copied the folder's path by then, so the result
    // may be the same object as the folder.
    result->Invalidate();
    // Without firstOnly the search runs to its end, and the last match remains.
    for (; found; found = firstOnly ? nullptr : engine.SearchNext())
        *result = *found;
    return result->IsValid();
}

// The caller owns the engine and has to pass it to DeleteSearchEngine().
SearchEngine* NewSearchEngine(const char* encoding) { return new SearchEngine(encoding); }

void DeleteSearchEngine(SearchEngine* engine) { delete engine; }

intptr_t CallSearchEngine(SearchEngine* engine, uint32_t selector, int16_t volume, const char* argument)
{
    const auto number = [](const void* pointer) { return reinterpret_cast<intptr_t>(pointer); };
    if (!engine)
        return 0;
    // The arguments change their meaning with the selector: the type to search for comes as a
    // number in place of the pointer, and kSearchFirstVol takes the kind of volumes as `volume`.
    // The searches pass 0 seconds, which the walk turns into a week, and no folder, so they need a
    // valid volume number to find anything.
    switch (selector) {
    case kSearchFile: return number(engine->SearchFile(volume, argument, nullptr, 0));
    case kSearchFileType: return number(engine->SearchFileType(volume, uint32_t(number(argument)), nullptr, 0));
    case kSearchFileExt: return number(engine->SearchFileExt(volume, argument, nullptr, 0));
    case kSearchFolder: return number(engine->SearchFolder(volume, argument, nullptr, 0));
    case kSearchNext: return number(engine->SearchNext());
    case kSearchFileLen: return uint32_t(engine->FileLen());
    case kSearchResultType: return engine->FileType();
    case kSearchFirstVol: return engine->SearchFirstVol(volume);
    case kSearchNextVol: return engine->SearchNextVol();
    case kSearchVol: return engine->SearchVol(argument);
    case kSearchVolName: return number(engine->VolName());
    default: return 0;
    }
}
