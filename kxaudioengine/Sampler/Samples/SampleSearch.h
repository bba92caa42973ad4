// Finds missing samples of an instrument, for instance if they were copied with it or if the disk was renamed.
#pragma once

#include <optional>

#include "kxfiles/Source/CFileRef.h"

class CSamplerFile;

// Searches the folders around the instrument file. Of several files with the sample's name and size, returns the one
// whose path is most similar to the old one. Blocks on the disk, but for a limited time.
std::optional<CFileRef> findSampleNear(const CFileRef& instrument, const CSamplerFile& sample);
