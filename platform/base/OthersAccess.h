// What others would gain if a file or folder of this user got a copy in a folder that they can open. Not real-time
// safe.
#pragma once

#include "platform/base/HeldFolder.h"
#include "platform/base/Permissions.h"

// Those who can read what this user puts into the folder, as the permissions of a file there. It can be some more, as a
// file cannot say "the members of both groups". He himself does not count.
Permissions readersIn(const HeldFolder& folder);
// Whether all of them can read the item where it is. The name "." is the folder itself.
bool canAllRead(const Permissions& readers, const HeldPlace& item);
// Whether somebody could delete a copy in that folder who cannot delete the file.
bool canMoreDelete(const HeldPlace& file, const HeldFolder& folder);
// Whether others could read or delete what this user puts into the folder, who could not in one with these permissions
// (HeldFolder::limitsIfShared()).
bool isMoreOpen(const HeldFolder& folder, const std::vector<Permissions>& limits);
