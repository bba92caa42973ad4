/*
 * Recognizes, removes and replaces the extensions of audio files, finds the partner of a
 * split-stereo file, looks for unused names, and converts between paths and specifications. The
 * extension functions rest on one constant table, whose rows give each pair of stereo extensions
 * its index: twice the row, plus one for the right side. Cutting and setting extensions work on
 * strings, and the functions for specifications apply them to the name with a limit of 31 bytes.
 * The searches for free names build one candidate after another and ask the file system about
 * each. Nothing here keeps state between calls.
 */
#include "kxfiles/Source/CFileUtilNames.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <charconv>
#include <filesystem>
#include <optional>

#include "kxfiles/Source/FileAttributes.h"
#include "kxfiles/Source/FileStatus.h"
#include "platform/base/Bytes.h"
#include "platform/base/TextEncoding.h"

namespace {

// The limit for names that get a new extension or number here. Names that come with a POSIX folder
// path may have up to kLongestSpecName bytes.
constexpr size_t kLongestNewSpecName = 31;
constexpr size_t kLongestSpecName = 63;
// Without the point, so comparisons with a whole extension add 1.
constexpr size_t kLongestExtension = 6;
constexpr std::string_view kDigits = "0123456789";

constexpr uint32_t kSoundDesigner2 = bytes::fourCC("Sd2f");
constexpr uint32_t kAIFF = bytes::fourCC("AIFF");
constexpr uint32_t kWAVE = bytes::fourCC("WAVE");
constexpr uint32_t kCAF = bytes::fourCC("caff");
constexpr uint32_t kMP3 = bytes::fourCC("MPG3");
constexpr uint32_t kMP4 = bytes::fourCC("mpg4");
constexpr uint32_t kM4A = bytes::fourCC("M4A ");
constexpr uint32_t kMovie = bytes::fourCC("MooV");

// The position of a row is part of the interface: ".R.aif" in row 4 has the stereo index 2 * 4 + 1
// = 9. A row inserted further up would shift the indices after it. For a type with several rows,
// the first is the one that a search by type finds.
constexpr std::array<AudioFileType, 13> kAudioFileTypes { {
    { kSoundDesigner2, 6, ".sd2", ".L.sd2", ".R.sd2", " SDII File" },
    { kSoundDesigner2, 3, "", "(L)", "(R)", " SDII File" },
    { kSoundDesigner2, 2, "", ".L", ".R", " SDII File" },
    { kSoundDesigner2, 2, "", "-L", "-R", " SDII File" },
    { kAIFF, 6, ".aif", ".L.aif", ".R.aif", " AIFF File" },
    { kAIFF, 4, ".aif", ".ail", ".air", " AIFF File" },
    { kAIFF, 5, ".aiff", "", "", " AIFF File" },
    { kWAVE, 6, ".wav", ".L.wav", ".R.wav", " Wave File PC" },
    { kWAVE, 4, ".wav", ".wal", ".war", " Wave File PC" },
    { kCAF, 6, ".caf", ".L.caf", ".R.caf", " CAF File" },
    { kMP3, 6, ".mp3", ".L.mp3", ".R.mp3", " MP3 File" },
    { kMP4, 4, ".mp4", "", "", " MP4 File" },
    { kM4A, 6, ".m4a", ".L.m4a", ".R.m4a", " AAC File" },
} };
// Stands in for types without a row, so that CFileUtilGetPointAudioFileType() can always return a
// reference.
constexpr AudioFileType kOtherType { 0, 0, "", "", "", " Original Type" };

struct TypeOfExtension {
    const char* extension;
    uint32_t fileType;
};

// The order matters: CFileRef::HasExtension() also accepts truncated extensions.
constexpr TypeOfExtension kTypesOfExtensions[] = {
    { ".sd2", kSoundDesigner2 },
    { ".aiff", kAIFF }, { ".aif", kAIFF }, { ".ail", kAIFF }, { ".air", kAIFF },
    { ".wave", kWAVE }, { ".wav", kWAVE }, { ".war", kWAVE }, { ".wal", kWAVE },
    { ".sd1", bytes::fourCC("SFIL") },
    { ".caf", kCAF },
    { ".aifc", kAIFF },
    { ".aac", bytes::fourCC("adts") },
    { ".au", bytes::fourCC("NeXT") },
    { ".ac3", bytes::fourCC("ac-3") },
    { ".rex", bytes::fourCC("REX ") }, { ".rx2", bytes::fourCC("REX2") }, { ".rcy", bytes::fourCC("RCSO") },
    { ".mp3", kMP3 },
    { ".mp4", kMP4 }, { ".m4v", kMP4 },
    { ".m4a", kM4A },
    { ".mov", kMovie }, { ".dv", kMovie }, { ".dvc", kMovie }, { ".avi", kMovie }, { ".mpg", kMovie },
    { ".mpeg", kMovie },
    { ".dws", bytes::fourCC(".dws") },
    { ".midi", bytes::fourCC("Midi") }, { ".mid", bytes::fourCC("Midi") },
    { ".mxf", bytes::fourCC("MXF ") },
};

bool equalsIgnoringCase(std::string_view a, std::string_view b)
{
    // The sizes are compared first because strncasecmp() reads up to that many bytes from both
    // texts, which need not end with a zero.
    return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

// Returns false if `end` is empty.
bool endsWith(std::string_view text, std::string_view end)
{
    // The size check keeps the subtraction from wrapping around. A text that consists of nothing
    // but `end` matches, too, so cutting can leave an empty name.
    return !end.empty() && text.size() >= end.size() && equalsIgnoringCase(text.substr(text.size() - end.size()), end);
}

bool isNumber(std::string_view text)
{
    return !text.empty() && text.find_first_not_of(kDigits) == std::string_view::npos;
}

// The text as a number; nullopt if it is not a number, or too large to be incremented.
std::optional<int> numberOf(std::string_view text)
{
    // Digits that do not fit into an int fail in from_chars(). INT32_MAX itself is also refused:
    // 2147483646 is the largest result, so callers can add 1.
    int number = 0;
    const bool isWhole = isNumber(text) && std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
    return isWhole && number < INT32_MAX ? std::optional(number) : std::nullopt;
}

bool isTaken(const std::string& path)
{
    return filesystem::itemAt(path).has_value();
}

bool isTaken(const FSSpec& spec)
{
    return filesystem::itemOf(spec).has_value();
}

// The position of the extension in a numbered name; for half of a stereo pair, the extension is ".L.aif".
size_t pairExtension(std::string_view name)
{
    const auto last = name.find_last_of('.');
    if (last == std::string_view::npos)
        return name.size();
    // Without the check, a point at position 0 would make last - 1 wrap around, and the search
    // would find the same point again.
    const auto before = last > 0 ? name.find_last_of('.', last - 1) : std::string_view::npos;
    const bool isPair = before != std::string_view::npos
        && (equalsIgnoringCase(name.substr(before, 2), ".L") || equalsIgnoringCase(name.substr(before, 2), ".R"));
    // "Take.L.aif" gives 4, so a number goes before ".L.aif" and the name still belongs to a pair.
    // "Take.1.aif" gives 6.
    return isPair ? before : last;
}

}  // namespace

const AudioFileType* CFileUtilAudioFileType(int row)
{
    return row >= 0 && size_t(row) < kAudioFileTypes.size() ? &kAudioFileTypes[size_t(row)] : nullptr;
}

const AudioFileType& CFileUtilGetPointAudioFileType(uint32_t fileType)
{
    const auto found = std::find_if(kAudioFileTypes.begin(), kAudioFileTypes.end(),
        [&](const auto& type) { return type.fileType == fileType; });
    return found == kAudioFileTypes.end() ? kOtherType : *found;
}

std::string_view CFileUtilGetStereoExtension(int stereoIndex)
{
    // Negative indices are caught before the division, since -1 / 2 is 0 and would select the
    // first row.
    const auto* type = stereoIndex < 0 ? nullptr : CFileUtilAudioFileType(stereoIndex / 2);
    if (!type)
        return {};
    return stereoIndex % 2 == 0 ? type->leftExtension : type->rightExtension;
}

uint32_t CFileUtilFileType(const CFileRef& file)
{
    if (!file.IsFile())
        return 0;
    // A stored type takes precedence over the extension; 0 means that none is stored.
    if (const auto type = readFinderInfo(std::string(file)).type)
        return type;
    const auto found = std::find_if(std::begin(kTypesOfExtensions), std::end(kTypesOfExtensions),
        [&](const auto& entry) { return file.HasExtension(entry.extension); });
    return found == std::end(kTypesOfExtensions) ? 0 : found->fileType;
}

int CFileUtilHasStereoExtension(std::string& name, uint32_t flags)
{
    // Leaves at least one byte of name in front of the shortest extensions, such as ".L".
    if (name.size() < 3)
        return -1;
    const int numIndexes = 2 * int(kAudioFileTypes.size());
    // Even indices are left extensions and odd ones right, and the first match wins. Rows without
    // stereo extensions yield empty texts, which endsWith() rejects.
    for (int index = 0; index < numIndexes; ++index) {
        const auto extension = CFileUtilGetStereoExtension(index);
        if (!endsWith(name, extension))
            continue;
        const auto position = name.size() - extension.size();
        if (flags & kCutExtension)
            name.resize(position);
        // "Take.R.aif" gives the index 9, or the position 4 with kAnswerPosition. The position
        // refers to the name before it was cut.
        return flags & kAnswerPosition ? int(position) : index;
    }
    // Reached only if no stereo extension matched. The plain extension is removed even without
    // kCutExtension, and -2 lets callers that test for negative results treat the name as not
    // belonging to a pair.
    if (flags & kAlsoPlainExtensions) {
        for (const auto& type : kAudioFileTypes) {
            if (endsWith(name, type.extension)) {
                name.resize(name.size() - type.extension.size());
                return -2;
            }
        }
    }
    return -1;
}

int CFileUtilHasStereoExtension(std::string_view name)
{
    // The other variant needs a string that it may change. Without flags it leaves the copy as it
    // is.
    std::string copy(name);
    return CFileUtilHasStereoExtension(copy, 0);
}

int CFileUtilGetPointExt(std::string_view name)
{
    std::string copy(name);
    return CFileUtilHasStereoExtension(copy, kAnswerPosition);
}

bool CFileUtilCutKnownAudioFileExtension(std::string& name)
{
    // Looks at `name` as it is at the moment of the call, so each call after a cut finds the next
    // extension.
    const auto knownExtension = [&]() -> std::string_view {
        for (const auto& type : kAudioFileTypes) {
            for (const auto extension : { type.extension, type.leftExtension, type.rightExtension }) {
                if (endsWith(name, extension))
                    return extension;
            }
        }
        return {};
    };
    bool hadPoint = false;
    // "Take.L.aif" first loses ".aif" and then ".L". Each round removes at least one byte, so the
    // loop ends, possibly with an empty name.
    for (auto extension = knownExtension(); !extension.empty(); extension = knownExtension()) {
        name.resize(name.size() - extension.size());
        hadPoint |= extension.find('.') != std::string_view::npos;
    }
    return hadPoint;
}

bool CFileUtilCutKnownAudioFileExtension(CFileRef* file)
{
    auto name = file->GetFileName();
    // The file is renamed only if an extension with a point was cut and something is left of the
    // name. "Take(L)" therefore leaves `file` unchanged.
    return CFileUtilCutKnownAudioFileExtension(name) && !name.empty() && file->ReplaceName(name.c_str(), false);
}

bool CFileUtilCutExtension(std::string& name, std::string_view extension)
{
    if (!extension.empty()) {
        // The name must be longer than the extension, so this branch never produces an empty name.
        const bool has = name.size() > extension.size() && endsWith(name, extension);
        if (has)
            name.resize(name.size() - extension.size());
        return has;
    }
    // Searching for the slash as well prevents a point in a folder's name from counting:
    // "/a.b/Take" has no extension, and neither has "Take." with nothing after its point.
    const auto point = name.find_last_of("./");
    if (point == std::string::npos || name[point] == '/' || point + 1 == name.size())
        return false;
    const auto own = std::string_view(name).substr(point);
    // "Take.12" keeps its end, because digits alone are more likely a number than an extension.
    // The size includes the point, so up to seven bytes pass.
    if (isNumber(own.substr(1)) || (own.size() > kLongestExtension + 1 && !equalsIgnoringCase(own, ".aupreset")))
        return false;
    name.resize(point);
    return true;
}

size_t CFileUtilSetExtension(std::string& name, std::string_view extension, size_t maxLength)
{
    // The general cut follows only if no known extension with a point was removed. "Mix.v2.aif"
    // thus becomes "Mix.v2" and does not lose ".v2" as well.
    if (!CFileUtilCutKnownAudioFileExtension(name))
        CFileUtilCutExtension(name);
    return CFileUtilSetNewExtension(name, extension, maxLength);
}

size_t CFileUtilSetNewExtension(std::string& name, std::string_view extension, size_t maxLength)
{
    // The extension is shortened first, so the subtraction below cannot wrap around, and the name
    // gets what is left. "LongName" with ".aif" and a limit of 8 becomes "Long.aif", and the
    // result is 4.
    extension = firstCharacters(extension, maxLength);
    const auto position = firstCharacters(name, maxLength - extension.size()).size();
    name.resize(position);
    name += extension;
    return position;
}

void CFileUtilCutFSSpecExtension(FSSpec* spec)
{
    CFileUtilCutExtension(spec->name);
}

void CFileUtilSetFSSpecExtension(FSSpec* spec, std::string_view extension)
{
    CFileUtilSetExtension(spec->name, extension, kLongestNewSpecName);
}

void CFileUtilSetNewFSSpecExtension(FSSpec* spec, std::string_view extension)
{
    CFileUtilSetNewExtension(spec->name, extension, kLongestNewSpecName);
}

void CFileUtilEnsureFSSpecExtension(FSSpec* spec, std::string_view extension)
{
    // Shortened before the comparison, because that may cut off an extension that the name had. An
    // extension without a point is set in any case.
    spec->name = firstCharacters(spec->name, kLongestNewSpecName);
    if (!extension.starts_with('.') || !endsWith(spec->name, extension))
        CFileUtilSetFSSpecExtension(spec, extension);
}

bool CFileUtilGetStereoPartnerFSSpec(const FSSpec& spec, FSSpec* partner)
{
    FSSpec other = spec;
    // Cuts only the copy; the letters of the old extension are still needed from `spec` below.
    const int index = CFileUtilHasStereoExtension(other.name, kCutExtension);
    if (index < 0)
        return false;
    // Each letter keeps its case: on this kind of disk "Kick.R.wav" is not the partner of "Kick.L.WAV".
    for (const char letter : CFileUtilGetStereoExtension(index ^ 1)) {
        // `other.name` grows with each letter, so its size is the position of the matching letter
        // in the old name. This relies on both extensions of a row having the same length. The
        // index ^ 1 above switches sides: 8 becomes 9 and 9 becomes 8.
        const bool isUpper = std::isupper(uint8_t(spec.name[other.name.size()]));
        other.name += char(isUpper ? std::toupper(letter) : std::tolower(letter));
    }
    *partner = std::move(other);
    return true;
}

bool CFileUtilCompareFSSpec(const FSSpec& a, const FSSpec& b)
{
    return a.vRefNum == b.vRefNum && a.parID == b.parID && equalsIgnoringCase(a.name, b.name);
}

std::string CFileUtilCreateUniqueFileName(const std::string& path)
{
    // A slash at the end would hide the extension. It is left out only for the numbered names; an
    // unused path is returned as it was given.
    const auto whole = filesystem::withoutSlashesAtEnd(path);
    const auto extension = std::filesystem::path(whole).extension().string();
    const auto base = whole.substr(0, whole.size() - extension.size());
    auto candidate = path;
    for (int number = 1; isTaken(candidate); ++number)
        candidate = base + "-" + std::to_string(number) + extension;
    return candidate;
}

CFileRef CFileUtilCreateUniqueFileName(
    const CFileRef& file, std::string_view separators, std::string_view suffix, size_t maxLength)
{
    const std::filesystem::path name(file.GetFileName());
    const auto extension = name.extension().string();
    auto base = name.stem().string();
    int counter = 1;
    bool isNumbered = false;
    const auto separator = base.find_last_of(separators);
    // With "-" as separator, "Take-4.aif" gives the base "Take" and the counter 4. The search then
    // starts with 4 itself, not with 5.
    if (const auto number = separator == std::string::npos ? std::nullopt : numberOf(base.substr(separator + 1))) {
        counter = *number;
        isNumbered = true;
        base.resize(separator);
    }
    // The suffix stands before the number, so it can be removed only after it. Otherwise it would
    // be doubled: with the suffix "_copy", "Take_copy-2.aif" is followed by "Take_copy-3.aif".
    if (base.ends_with(suffix))
        base.resize(base.size() - suffix.size());

    const auto folder = filesystem::parentPath(file.CopyFileSystemPath(kPathStylePOSIX));
    // A name that had no number is first tried without one; from the second round on, all are
    // numbered.
    for (;; isNumbered = true) {
        const auto number = isNumbered ? std::string(separators) + std::to_string(counter++) : std::string();
        const auto end = std::string(suffix) + number + extension;
        // Shortens the base, not the suffix, number or extension. The inner minimum keeps the
        // subtraction from going below 0. Without an extension, one byte less is used.
        const auto room = maxLength - std::min(maxLength, end.size() + (extension.empty() ? 1 : 0));
        const auto path = filesystem::join(folder, std::string(firstCharacters(base, room)) + end);
        if (!isTaken(path))
            return CFileRef(path.c_str());
    }
}

FSSpec CFileUtilCreateUniqueFileName(const FSSpec& spec, const FSSpec* exclude)
{
    // False for names that do not belong to a pair, so for them only the name itself has to be
    // free.
    const auto isPartnerTaken = [&](const FSSpec& candidate) {
        FSSpec partner;
        return CFileUtilGetStereoPartnerFSSpec(candidate, &partner) && isTaken(partner)
            && !(exclude && CFileUtilCompareFSSpec(partner, *exclude));
    };
    FSSpec candidate = spec;
    // Each round continues from the last candidate: "Take.L.aif" becomes "Take#1.L.aif", whose
    // number is then read back to make "Take#2.L.aif".
    for (int counter = 1; isPartnerTaken(candidate) || isTaken(candidate);) {
        const auto extension = candidate.name.substr(pairExtension(candidate.name));
        auto base = candidate.name.substr(0, candidate.name.size() - extension.size());
        // "Take#4" is followed by "Take#5".
        const auto hash = base.find_last_not_of(kDigits);
        // The position is npos if the base is empty or has nothing but digits, and must be checked
        // before it is used as an index.
        const auto number = hash != std::string::npos && base[hash] == '#' ? numberOf(base.substr(hash + 1)) : std::nullopt;
        if (number)
            base.resize(hash);
        const auto end = "#" + std::to_string(number ? *number + 1 : counter++) + extension;
        // The number and extension stay whole and the base gives way: "#12.L.aif" has 9 bytes,
        // which leaves 22 for the base.
        const auto room = kLongestNewSpecName - std::min(kLongestNewSpecName, end.size());
        candidate.name = std::string(firstCharacters(base, room)) + end;
    }
    return candidate;
}

bool CFileUtilGetOverviewFile(const CFileRef& audioFile, CFileRef* overview)
{
    CFileRef file = audioFile;
    // Existence is checked before the cut, after which `file` has another name. Both "Take.L.aif"
    // and "Take.R.aif" lead to "Take.ovw".
    if (!file.Exists() || !CFileUtilCutKnownAudioFileExtension(&file))
        return false;
    return overview->Set((std::string(file) + ".ovw").c_str());
}

std::string CFileUtilMakeFullPath(const CFileRef& file, size_t maxLength, bool withFolders)
{
    const std::string path(file);
    const auto folder = file.IsFolder() ? path : filesystem::parentPath(path);
    const auto full = filesystem::hfsPath(filesystem::realPath(folder).value_or(folder)) + ":";
    const auto colon = std::min(full.find(':'), full.size() - 1);
    const auto volume = full.substr(0, colon + 1);
    if (!withFolders)
        return std::string(firstCharacters(full.substr(0, colon), maxLength));

    constexpr std::string_view kLeftOut = "...";
    auto folders = full.substr(colon + 1);
    while (volume.size() + folders.size() > maxLength) {
        // Starting at 4 skips the colon of an earlier "...:", and what is replaced is longer than
        // the three points, so each round shortens the text. "Music:Kits:Old:" becomes
        // "...:Kits:Old:" and then "...:Old:". With no further colon to find, the end is cut off
        // instead.
        const auto next = folders.find(':', kLeftOut.size() + 1);
        if (next == std::string::npos)
            return std::string(firstCharacters(volume + folders, maxLength));
        folders.replace(0, next, kLeftOut);
    }
    return volume + folders;
}

bool CFileUtilMakeFSSpecFromPath(const char* folder, const char* name, FSSpec* spec)
{
    const auto item = folder ? filesystem::itemAt(filesystem::realPath(folder).value_or("")) : std::nullopt;
    if (!item || !item->isFolder || !name)
        return false;
    *spec = { filesystem::volumeOfPath(item->path).number, filesystem::numberOf(*item),
        std::string(firstCharacters(filesystem::exchangeSeparators(name), kLongestSpecName)) };
    return true;
}

bool CFileUtilMakeFSSpecFromPath(const char* path, FSSpec* spec)
{
    const auto item = path ? filesystem::itemAt(path) : std::nullopt;
    if (item)
        *spec = filesystem::specOf(*item);
    return item.has_value();
}

int32_t CFileUtilMakeFSSpecFromPath(FSSpec* spec, std::string_view folder, std::string_view name)
{
    std::string joined(folder);
    // Adds the colon only where it is missing, so that folders can be given with or without one at
    // the end.
    if (!joined.empty() && !joined.ends_with(':'))
        joined += ':';
    joined += name;
    const auto decoded = decodeLegacyText(joined);
    const auto path = decoded && !folder.empty() ? filesystem::pathOfHFSPath(*decoded) : std::string();
    if (!path.starts_with('/'))
        return kFileNoFolder;
    *spec = filesystem::specOfPath(path);
    // The folder is checked before the item. If only the item is missing, `spec` is already filled
    // in, along with the result kFileNotFound.
    if (spec->parID == FSSpec::kNoFolder)
        return kFileNoFolder;
    return isTaken(path) ? kFileOk : kFileNotFound;
}

int32_t CFileUtilGetDirName(int16_t volume, int32_t folder, std::string* name)
{
    // The number may also belong to a file, which is treated like a missing folder.
    const auto item = filesystem::itemWithNumber(volume, folder);
    if (!item || !item->isFolder)
        return kFileNotFound;
    *name = filesystem::specOf(*item).name;
    return kFileOk;
}
