// The names of audio files: their types and extensions, the two files of a split-stereo pair ("Take.L.aif" and
// "Take.R.aif"), names that are still free, and the ":" paths and specifications of older records.
//
// Extensions are compared case-insensitively. Names are UTF-8; lengths are in bytes, and names are never truncated
// within a character. No exceptions are thrown. Thread-safe, but not real-time safe.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "kxfiles/Source/CFileRef.h"

// ---- types and their extensions

struct AudioFileType {
    uint32_t fileType = 0;  // a four-character code
    uint8_t extLength = 0;  // length of the longest extension in this row
    std::string_view extension;       // with its "."; empty if only the stereo extensions identify the type
    std::string_view leftExtension;   // of the left file of a split-stereo pair; empty for none
    std::string_view rightExtension;
    const char* typeName = "";
};

// The types are numbered from 0; a type may have several rows. Null for any other number.
const AudioFileType* CFileUtilAudioFileType(int row);
// Returns a split-stereo extension by its stereo index: two per row, the left one first. Empty for unused indices.
std::string_view CFileUtilGetStereoExtension(int stereoIndex);
// The file's stored type or, without one, the type for its extension; 0 for folders, missing files and unknown
// extensions.
uint32_t CFileUtilFileType(const CFileRef& file);

// ---- extensions of names

inline namespace kxfiles {

enum StereoExtensionFlags : uint32_t {
    kCutExtension = 1,
    kAnswerPosition = 2,       // return the position of the extension instead of its stereo index
    kAlsoPlainExtensions = 4,  // also remove the extension of files that do not belong to a pair, and return -2
};

}  // namespace kxfiles
// The stereo index of the name's extension, or -1.
int CFileUtilHasStereoExtension(std::string& name, uint32_t flags);
int CFileUtilHasStereoExtension(std::string_view name);

// Removes all extensions that an audio file can have, one after another: "Take.L.aif" becomes "Take". True when one of
// them had a "."; "Take(L)" becomes "Take", too, but returns false.
bool CFileUtilCutKnownAudioFileExtension(std::string& name);
bool CFileUtilCutKnownAudioFileExtension(CFileRef* file);

// ---- specifications: the same for their names, which get at most 31 bytes

// Finds the other file of a split-stereo pair; returns false if the name does not belong to a pair.
bool CFileUtilGetStereoPartnerFSSpec(const FSSpec& spec, FSSpec* partner);
bool CFileUtilCompareFSSpec(const FSSpec& a, const FSSpec& b);

// ---- free names

// Returns the path if it is unused, otherwise the first unused one of "Take-1.aif", "Take-2.aif" and so on.
std::string CFileUtilCreateUniqueFileName(const std::string& path);
// Returns an unused name in the same folder: the file's name with the suffix, otherwise with a separator and a number
// from 1 on. If the name already ends with a separator and a number, continues from there.
CFileRef CFileUtilCreateUniqueFileName(
    const CFileRef& file, std::string_view separators, std::string_view suffix, size_t maxLength);
// A free name of at most 31 bytes: that of `spec`, then "Take#1.aif" and so on. Half a split-stereo pair is only
// free when its partner is, too; `exclude` (or null) does not count as a partner.
FSSpec CFileUtilCreateUniqueFileName(const FSSpec& spec, const FSSpec* exclude);

// ---- paths and specifications

// The side file for an audio file's waveform overview, for formats that cannot contain it. Returns false if the audio
// file does not exist or has no audio file extension.
bool CFileUtilGetOverviewFile(const CFileRef& audioFile, CFileRef* overview);

// ---- Offered: Corvina does not call these ----

// The first row of that type, or one with the type 0 and the name " Original Type".
const AudioFileType& CFileUtilGetPointAudioFileType(uint32_t fileType);
// Where the split-stereo extension begins, or -1.
int CFileUtilGetPointExt(std::string_view name);
// Removes this extension or, by default, anything that looks like one: up to six characters that are not all digits, or
// ".aupreset". Returns true if there was one.
bool CFileUtilCutExtension(std::string& name, std::string_view extension = {});
// Replaces the name's extension. Truncates the name so that the result has at most `maxLength` bytes. Returns the
// position of the extension.
size_t CFileUtilSetExtension(std::string& name, std::string_view extension, size_t maxLength);
// Appends the extension without removing an existing one.
size_t CFileUtilSetNewExtension(std::string& name, std::string_view extension, size_t maxLength);

void CFileUtilCutFSSpecExtension(FSSpec* spec);
void CFileUtilSetFSSpecExtension(FSSpec* spec, std::string_view extension);
void CFileUtilSetNewFSSpecExtension(FSSpec* spec, std::string_view extension);
// Sets the extension unless the name already has it.
void CFileUtilEnsureFSSpecExtension(FSSpec* spec, std::string_view extension);
// The ":" path of the file's folder, from the volume's name to a ":" at its end. If it is longer than `maxLength`,
// outer folders are replaced by "...". Without folders: the volume's name alone.
std::string CFileUtilMakeFullPath(const CFileRef& file, size_t maxLength, bool withFolders);
// Sets `spec` to the item `name`, which need not exist, in the folder with that POSIX path. Truncates the name to 63
// bytes. Returns false if the folder does not exist.
bool CFileUtilMakeFSSpecFromPath(const char* folder, const char* name, FSSpec* spec);
// Sets `spec` to the item with that POSIX path; returns false if it does not exist.
bool CFileUtilMakeFSSpecFromPath(const char* path, FSSpec* spec);
// Sets `spec` to the item `name` in the folder with that ":" path. Returns 0, kFileNotFound if only the item is
// missing, or another FileStatus if its folder is.
int32_t CFileUtilMakeFSSpecFromPath(FSSpec* spec, std::string_view folder, std::string_view name);
// The name of the folder with that number.
int32_t CFileUtilGetDirName(int16_t volume, int32_t folder, std::string* name);
