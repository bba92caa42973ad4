// Finds samples that are not where an instrument says: those that were copied with it, or whose disk has another name
// now.
#pragma once

#include <optional>

#include "kxfiles/Source/CFileRef.h"

class CSamplerFile;

// Looks in the folders around the instrument file. Of several files with the sample's name, takes the one of the same
// size whose folders are named most like the old ones. Waits for the disk, but not for long.
std::optional<CFileRef> findSampleNear(const CFileRef& instrument, const CSamplerFile& sample);
