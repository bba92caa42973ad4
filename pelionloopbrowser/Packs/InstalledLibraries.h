// Finds out which libraries there are: those that the program knows, those that installers have registered, folders of
// other makers, and folders of loops. Each step brings the table up to date with one of these sources.
#pragma once

#include "pelionloopbrowser/Packs/LoopFolders.h"
#include "pelionloopbrowser/Packs/VelvoLibrary.h"

namespace velvo {

// What the program knows without looking at the disk, all switched on.
VelvoLibraries factoryLibraries();

// What was stored holds over what the program knows, but for the user's name and where his own library lies.
void addStored(VelvoLibraries& libraries, const QVariantMap& stored);

// The list to which installers add what they have installed, and where.
void addRegistered(VelvoLibraries& libraries);

// Other makers' libraries lie in "Brimble Content", in a folder of their maker.
void addThirdParty(VelvoLibraries& libraries);

// Each indexed folder of loops belongs to a library, or is one itself. Folders without a loop are no longer searched.
void followLoopFolders(VelvoLibraries& libraries, LoopFolders& loops);

// Drops the libraries that have gone from the disk, and completes the names of those that stay.
void dropMissing(VelvoLibraries& libraries, const VelvoLibraries& factory, LoopFolders& loops);

}  // namespace velvo
