// Finds missing files of a document: below the folders in which the product family keeps its contents, or anywhere.
// Each search ends after ten seconds. Thread-safe, but not real-time safe.
#pragma once

#include <cstdint>
#include <string>

#include "kxfiles/Offered/Search/CFileUtilSearch.h"
#include "kxfiles/Source/CFileRef.h"
#include "platform/base/Bytes.h"
#include "platform/base/Folders.h"

inline namespace kxfiles {

// Where StandardFolder() looks. Others do not exist here.
enum FolderType : uint32_t {
    kApplicationSupportFolder = bytes::fourCC("asup"),
    kCurrentUserFolder = bytes::fourCC("cusr"),  // the home folder; there is none for the machine
};

}  // namespace kxfiles

// Finds the product family's folder of that name: below "Korvan", "Pelion" or "Quillon" in the standard folder or
// (except for application support) directly in it. Returns kFileNotFound if there is none.
int32_t StandardFolder(Domain domain, const std::string& name, CFileRef* folder, uint32_t folderType);

// Points the reference to a file of the same name: in the folder where the last one was found, else anywhere below
// StandardFolder() for all users and then for this one. True when it names a file now, or did before; else it stays.
bool ResolveFile(CFileRef* file, const std::string& folderName, uint32_t folderType);

// Like ResolveFile(), but searches the whole machine for `name` (UTF-8; default: the reference's name). Of several
// files, selects the one whose path is most similar to the reference's; files in the trash only if there are no others.
bool TrySpotlight(CFileRef* file, const std::string& name = {}, double seconds = kFileSearchSeconds);
