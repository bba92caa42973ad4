// Builds the table of installed libraries: built-in ones, those registered by installers, third-party folders, and
// folders of loops. Each function updates the table from one of these sources.
#pragma once

#include "pelionloopbrowser/Packs/LoopFolders.h"
#include "pelionloopbrowser/Packs/VelvoLibrary.h"

namespace velvo {

// The built-in libraries, all enabled. Does not access the disk.
VelvoLibraries factoryLibraries();

// Applies saved values, which override the built-in ones, except the user's name and the location of the user's own
// library.
void addStored(VelvoLibraries& libraries, const QVariantMap& stored);

// Adds libraries that installers have registered.
void addRegistered(VelvoLibraries& libraries);

// Adds other makers' libraries, which are in "Brimble Content", in a folder for each maker.
void addThirdParty(VelvoLibraries& libraries);

// Assigns each indexed folder of loops to its library, or makes it a library of its own. Removes folders without loops
// from the index.
void followLoopFolders(VelvoLibraries& libraries, LoopFolders& loops);

// Removes libraries that no longer exist on disk, and completes the names of the others.
void dropMissing(VelvoLibraries& libraries, const VelvoLibraries& factory, LoopFolders& loops);

}  // namespace velvo
