/*
 * Gathers the paths that a project's plug-ins refer to, and rewrites them. The walk goes from the
 * project through its strips to the filled plug-in slots, and each plug-in adds to one shared
 * UsedFiles, whose sets drop duplicates. Data that cannot be interpreted sets a flag there, which
 * later plug-ins never clear. Separate functions read the samples out of an instrument file, and
 * decide which folders count as chosen along with it.
 */
#include "pelionpro/core/Files/UsedFiles.h"

#include <algorithm>

#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"
#include "frameworks/KxAudioUnitSupport/Settings.h"
#include "frameworks/KxDSP/SettingsFiles.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxfiles/Source/FileStatus.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/PnRuntime.h"
#include "platform/base/HeldFolder.h"

namespace fs = std::filesystem;

namespace pelion {

namespace {

void addFilesOfLv2PlugIn(const PlugInData& plugIn, UsedFiles& files)
{
    const auto settings = lv2::readSettings(plugIn.settings);
    if (!settings) {
        // Empty settings hide nothing, so only unreadable bytes raise the flag.
        files.mayBeMore = files.mayBeMore || !plugIn.settings.empty();
        return;
    }
    for (const auto& file : settings->files)
        files.others.insert(file.path);
    // Some plug-ins store paths as plain texts.
    for (const auto& property : settings->state) {
        // The path ends at the first zero byte, or with the value if there is none: "/a/b.wav"
        // followed by a zero gives "/a/b.wav".
        if (!property.value.empty() && property.value.front() == '/')
            files.others.emplace(property.value.begin(), std::ranges::find(property.value, 0));
    }
}

}  // namespace

void addFilesOf(const PlugInData& plugIn, UsedFiles& files)
{
    addFilesOf(plugIn, PnRuntime::shared().catalogue, files);
}

void addFilesOf(const PlugInData& plugIn, const PlugInCatalogue& catalogue, UsedFiles& files)
{
    if (!plugIn.instrumentPath.empty())
        files.instruments.insert(plugIn.instrumentPath);
    if (!plugIn.settingPath.empty())
        files.others.insert(plugIn.settingPath);
    for (auto& sound : filesInSettings(plugIn.settings))
        files.sounds.insert(std::move(sound));
    files.mayBeMore = files.mayBeMore || !plugIn.unknown.empty();
    // LV2 plug-ins are judged by whether their settings can be read, and are not looked up in the
    // catalogue.
    if (plugIn.makerCode == lv2::kMaker)
        addFilesOfLv2PlugIn(plugIn, files);
    else if (catalogue.find(plugIn) < 0)
        files.mayBeMore = true;
}

UsedFiles filesOf(const ProjectData& project) { return filesOf(project, PnRuntime::shared().catalogue); }

UsedFiles filesOf(const ProjectData& project, const PlugInCatalogue& catalogue)
{
    UsedFiles files;
    files.mayBeMore = !project.unknown.empty();
    for (const auto& strip : project.strips) {
        files.mayBeMore = files.mayBeMore || !strip.unknown.empty();
        for (const auto& plugIn : strip.plugInSlots) {
            if (plugIn)
                addFilesOf(*plugIn, catalogue, files);
        }
    }
    return files;
}

std::vector<std::string> samplesOfInstrument(const std::string& path, bool* isRead)
{
    std::vector<std::string> samples;
    CSamplerInst instrument(false);
    const CFileRef folder(ProjectFolder::samplesOf(path).c_str());
    const bool isInstrument = instrument.Load(CFileRef(path.c_str()), folder.IsValid() ? &folder : nullptr) == kFileOk;
    if (isRead)
        *isRead = isInstrument;
    // Runs even if loading failed, so callers that must tell a failure from an instrument without
    // samples need `isRead`.
    for (CSamplerFile& sample : instrument.all<CSamplerFile>()) {
        if (CFileRef file; sample.embeddedAt == 0 && sample.GetFileRef(file))
            samples.emplace_back(file);
    }
    return samples;
}

std::vector<fs::path> foldersChosenWith(const fs::path& instrument)
{
    const HeldFolder folder(instrument.parent_path());
    if (!folder.limitsIfShared().empty())  // it may be another instrument by now
        return {};
    // The root contains every absolute path, so isInAny then accepts samples anywhere on the disk.
    if (isWithin(folder.place() / instrument.filename(), HeldFolder(instrumentLibrary(Domain::User)).place()))
        return {instrument.root_path()};
    // The second folder is empty outside a project, which does no harm, as isWithin is false for
    // an empty folder.
    return {instrument.parent_path(), ProjectFolder::samplesOf(instrument)};
}

bool isInAny(const std::vector<fs::path>& folders, const fs::path& file)
{
    // Without normalising, "/Show/Samples/../../Private/a.wav" would seem to be within "/Show",
    // because its relative path starts with "Samples".
    return std::ranges::any_of(
        folders, [file = file.lexically_normal()](const fs::path& folder) { return isWithin(file, folder); });
}

void replaceSounds(PlugInData& plugIn, const std::function<std::string(const std::string& path)>& present)
{
    auto sounds = filesInSettings(plugIn.settings);
    if (sounds.empty())
        return;
    // Keeps number and order, as the new paths are handed back as a list without the old ones.
    std::ranges::transform(sounds, sounds.begin(), present);
    plugIn.settings = settingsWithFiles(plugIn.settings, sounds);
}

void replaceFiles(ProjectData& project, const std::function<std::string(const std::string& path)>& present)
{
    for (auto& strip : project.strips) {
        for (auto& plugIn : strip.plugInSlots) {
            if (!plugIn)
                continue;
            // `present` is also called with an empty path if the plug-in has none, so it must cope
            // with that.
            plugIn->instrumentPath = present(plugIn->instrumentPath);
            plugIn->settingPath = present(plugIn->settingPath);
            replaceSounds(*plugIn, present);
        }
    }
}

}  // namespace pelion
