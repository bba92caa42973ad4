// The names of audio files: their types and extensions, the two files of a split-stereo pair ("Take.L.aif" and
// "Take.R.aif"), names that are still free, and the ":" paths and specifications of older records.
//
// Letters' case does not count when extensions are compared. Names are UTF-8, and lengths are in bytes; no character is
// cut in two. Nothing throws. From any thread that may read folders.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "kxfiles/Source/CFileRef.h"

// ---- types and their extensions

struct AudioFileType {
    uint32_t fileType = 0;  // a four-character code
    uint8_t extLength = 0;  // of the longest extension here
    std::string_view extension;       // with its "."; empty when the type is told by the stereo extensions alone
    std::string_view leftExtension;   // of the left file of a split-stereo pair; empty for none
    std::string_view rightExtension;
    const char* typeName = "";
};

// The types are numbered from 0; a type may have several rows. Null for any other number.
const AudioFileType* CFileUtilAudioFileType(int row);
// The first row of that type, or one with the type 0 and the name " Original Type".
const AudioFileType& CFileUtilGetPointAudioFileType(uint32_t fileType);
// A stereo index numbers the extensions of split-stereo files: two for each row, the left one first. Empty for a number
// that has none.
std::string_view CFileUtilGetStereoExtension(int stereoIndex);
// The type that the file was marked with, or else the one that its extension means; 0 for folders, missing files and
// other extensions.
uint32_t CFileUtilFileType(const CFileRef& file);

// ---- extensions of names

inline namespace kxfiles {

enum StereoExtensionFlags : uint32_t {
    kCutExtension = 1,
    kAnswerPosition = 2,       // where the extension begins, in place of its stereo index
    kAlsoPlainExtensions = 4,  // cuts the extension of a file that is no half of a pair, too, and answers -2
};

}  // namespace kxfiles
// The stereo index of the name's extension, or -1.
int CFileUtilHasStereoExtension(std::string& name, uint32_t flags);
int CFileUtilHasStereoExtension(std::string_view name);
// Where the split-stereo extension begins, or -1.
int CFileUtilGetPointExt(std::string_view name);

// Cuts every extension that an audio file may have, one after another: "Take.L.aif" becomes "Take". True when one of
// them had a "."; "Take(L)" becomes "Take", too, but returns false.
bool CFileUtilCutKnownAudioFileExtension(std::string& name);
bool CFileUtilCutKnownAudioFileExtension(CFileRef* file);
// Cuts that extension, or with none given whatever looks like one: up to six characters that are not all digits, or
// ".aupreset". True when there was one.
bool CFileUtilCutExtension(std::string& name, std::string_view extension = {});
// Puts the extension in place of the name's own. The name is shortened so that both have at most `maxLength` bytes.
// Answers where the extension begins.
size_t CFileUtilSetExtension(std::string& name, std::string_view extension, size_t maxLength);
// As above, but keeps the name's own extension.
size_t CFileUtilSetNewExtension(std::string& name, std::string_view extension, size_t maxLength);

// ---- specifications: the same for their names, which get at most 31 bytes

void CFileUtilCutFSSpecExtension(FSSpec* spec);
void CFileUtilSetFSSpecExtension(FSSpec* spec, std::string_view extension);
void CFileUtilSetNewFSSpecExtension(FSSpec* spec, std::string_view extension);
// Leaves a name that has the extension, and else sets it.
void CFileUtilEnsureFSSpecExtension(FSSpec* spec, std::string_view extension);
// The other half of a split-stereo pair; false when the name is no half of one.
bool CFileUtilGetStereoPartnerFSSpec(const FSSpec& spec, FSSpec* partner);
bool CFileUtilCompareFSSpec(const FSSpec& a, const FSSpec& b);

// ---- free names

// The path, or when something is there the first free one of "Take-1.aif", "Take-2.aif" and so on.
std::string CFileUtilCreateUniqueFileName(const std::string& path);
// A free name in the same folder: the file's own with the suffix, then numbered from 1, with the separators before the
// number. A name that ends in a separator and a number counts on from there.
CFileRef CFileUtilCreateUniqueFileName(
    const CFileRef& file, std::string_view separators, std::string_view suffix, size_t maxLength);
// A free name of at most 31 bytes: that of `spec`, then "Take#1.aif" and so on. Half a split-stereo pair is only
// free when its partner is, too; `exclude` (or null) does not count as a partner.
FSSpec CFileUtilCreateUniqueFileName(const FSSpec& spec, const FSSpec* exclude);

// ---- paths and specifications

// The file that holds the audio file's waveform overview when the file itself cannot. False when the audio file does not
// exist or has no extension of one.
bool CFileUtilGetOverviewFile(const CFileRef& audioFile, CFileRef* overview);
// The ":" path of the file's folder, from the volume's name to a ":" at its end. While it is longer than `maxLength`, its
// outer folders give way to "...". Without folders: the volume's name alone.
std::string CFileUtilMakeFullPath(const CFileRef& file, size_t maxLength, bool withFolders);
// An item of that name, which need not exist, in the folder with that POSIX path. False when there is no such folder. The
// name is cut to 63 bytes.
bool CFileUtilMakeFSSpecFromPath(const char* folder, const char* name, FSSpec* spec);
// The item with that POSIX path; false when it does not exist.
bool CFileUtilMakeFSSpecFromPath(const char* path, FSSpec* spec);
// An item of that name in the folder with that ":" path. Returns 0, kFileNotFound when only the item is missing, and
// another FileStatus when its folder is.
int32_t CFileUtilMakeFSSpecFromPath(FSSpec* spec, std::string_view folder, std::string_view name);
// The name of the folder with that number.
int32_t CFileUtilGetDirName(int16_t volume, int32_t folder, std::string* name);
