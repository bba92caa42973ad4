// The files that a stored project names: what its plug-ins play.
#pragma once

#include <functional>
#include <set>
#include <string>

#include "pelionpro/core/Project/ProjectData.h"

namespace pelion {

struct UsedFiles {
    std::set<std::string> instruments;  // of samplers
    std::set<std::string> sounds;       // of Playback and Loopback
    std::set<std::string> others;       // of other makers' plug-ins, and settings
    // There is something that cannot be read here, as of a plug-in that is not installed, and it may name further files.
    bool mayBeMore = false;
};

// Main thread.
UsedFiles filesOf(const ProjectData& project);
void addFilesOf(const PlugInData& plugIn, UsedFiles& files);

// Has the project's samplers, Playbacks and Loopbacks name the files that `present` returns for theirs.
void replaceFiles(ProjectData& project, const std::function<std::string(const std::string& path)>& present);

}  // namespace pelion
