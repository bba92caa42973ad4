// The files that the plug-ins of a stored project use.
#pragma once

#include <filesystem>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "pelionpro/core/Project/ProjectData.h"

namespace pelion {

class PlugInCatalogue;

struct UsedFiles {
    std::set<std::string> instruments;  // sampler instruments
    std::set<std::string> sounds;       // files of Playback and Loopback
    std::set<std::string> others;       // files of LV2 plug-ins, and plug-in settings
    // True if some data could not be interpreted, as of a plug-in that is not installed, so there may be further files.
    bool mayBeMore = false;
};

// Main thread only.
UsedFiles filesOf(const ProjectData& project);
void addFilesOf(const PlugInData& plugIn, UsedFiles& files);
// The same on any thread, which needs a copy of the catalogue.
UsedFiles filesOf(const ProjectData& project, const PlugInCatalogue& catalogue);
void addFilesOf(const PlugInData& plugIn, const PlugInCatalogue& catalogue, UsedFiles& files);

// The samples to which an instrument file refers. `isRead` gets whether it could be read.
std::vector<std::string> samplesOfInstrument(const std::string& path, bool* isRead = nullptr);
// The folders of the samples that the user has chosen with the instrument. Somebody else can have made it, and named
// any private recording in it. So there are only those that lie with it, unless it is in the user's own library.
std::vector<std::filesystem::path> foldersChosenWith(const std::filesystem::path& instrument);
bool isInAny(const std::vector<std::filesystem::path>& folders, const std::filesystem::path& file);

// Replaces the paths in samplers, Playbacks and Loopbacks by the results of `present`.
void replaceFiles(ProjectData& project, const std::function<std::string(const std::string& path)>& present);
// The same for a single Playback or Loopback.
void replaceSounds(PlugInData& plugIn, const std::function<std::string(const std::string& path)>& present);

}  // namespace pelion
