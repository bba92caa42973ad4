/*
 * Carries out the project calls behind the handle, partly in PnProject and partly with what all
 * projects share in PnRuntime. Opening reads the bytes, falls back to original files where copies
 * are gone, looks for the plug-ins, tells of missing ones and then hands the data to
 * PnProject::setData(). Serialising goes the other way: it takes the project's data, puts in the
 * paths of copies and adds a table from each copy to its original, which a later opening needs for
 * that fallback. The runtime holds one active project at a time.
 */
#include "pelionpro/core/Project/PnDocument.h"

#include <algorithm>
#include <set>
#include <string>
#include <utility>

#include "frameworks/KxAudioUnitSupport/PlugInScanner.h"
#include "frameworks/KxAudioUnitSupport/Settings.h"
#include "kxfiles/Source/FileStatus.h"
#include "pelionpro/core/Engine/EngineMessages.h"
#include "pelionpro/core/Engine/PnApogee.h"
#include "pelionpro/core/Files/ProjectFile.h"
#include "pelionpro/core/Files/UsedFiles.h"
#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/LostFiles.h"

using namespace pelion;

PNDOCUMENT PnDocumentCreate() { return new PnProject; }

void PnDocumentClose(PNDOCUMENT document)
{
    if (!document)
        return;
    // Comes before the search below: this project stays in runtime.projects until it is deleted,
    // but without strips it adds nothing to `needed`.
    document->clear();
    auto& runtime = PnRuntime::shared();
    if (runtime.instruments.progress().numWaiting == 0)
        return;
    // Other open projects may still wait for instruments, so the files of all their slots are
    // collected, and only the rest is given up.
    std::set<std::string> needed;
    for (const PnProject* project : runtime.projects) {
        for (const auto& [instance, strip] : project->strips()) {
            for (const auto& slot : strip->plugInSlots) {
                if (slot)
                    needed.insert({slot->identity().instrumentPath, slot->instrumentPath()});
            }
        }
    }
    runtime.instruments.openOnly(needed);
}

void PnDocumentDelete(PNDOCUMENT document) { delete document; }

void PnDocumentSetActiveDocument(PNDOCUMENT document)
{
    auto& active = PnRuntime::shared().activeProject;
    if (document == active)
        return;
    // The old project is switched off before the pointer changes and the new one is switched on,
    // so two are never active at once. Either may be null.
    if (active)
        active->setActiveProject(false);
    active = document;
    if (active)
        active->setActiveProject(true);
    apogeeProjectChanged();
}

PNDOCUMENT PnDocumentGetActiveDocument() { return PnRuntime::shared().activeProject; }

std::vector<uint8_t> PnDocumentGetData(PNDOCUMENT document, bool isBackup)
{
    if (!document)
        return {};
    // Must precede data(), which copies the project's interfaceSettings.
    keepApogeeSettings(*document);
    auto data = document->data(isBackup);
    replaceFiles(data, [&](const auto& path) { return document->storedPath(path); });
    // The table is keyed by copy: if a.wav was copied to b.wav, b.wav leads back to a.wav.
    for (const auto& [original, copy] : document->copies)
        data.originals[copy.path] = original;
    // Runs second, to overwrite entries of the loop above. Say the project was opened with copy B
    // of A, and B has since been copied to C. The first loop notes C as a copy of B; this one, if
    // C is the stored path, changes that to A, so the chain does not grow with each save.
    for (const auto& [copy, original] : document->originals)  // as the project was opened with copies
        data.originals[document->storedPath(copy)] = original;
    const auto used = filesOf(data);
    // Drops entries for files that the data no longer use as an instrument or a sound.
    std::erase_if(data.originals, [&](const auto& entry) {
        return !used.instruments.contains(entry.first) && !used.sounds.contains(entry.first);
    });
    return writeProject(data, document->path);
}

namespace {

// Scans the plug-ins that the project needs first.
void findPlugInsOf(const ProjectData& project)
{
    auto& runtime = PnRuntime::shared();
    runtime.takeLv2PlugIns();
    for (const auto& strip : project.strips) {
        for (const auto& plugIn : strip.plugInSlots) {
            // Only LV2 plug-ins that the catalogue lacks are worth hurrying for, and only while
            // the scan still runs.
            if (!plugIn || plugIn->makerCode != lv2::kMaker || runtime.catalogue.find(*plugIn) >= 0
                || !runtime.lv2PlugIns.scanner.isScanning())
                continue;
            if (const auto settings = lv2::readSettings(plugIn->settings)) {
                runtime.lv2PlugIns.scanner.hurryFor(settings->uri);
                // Taken over at once, so that the next slot is looked up with this result.
                runtime.takeLv2PlugIns();
            }
        }
    }
}

void tellOfMissingPlugInsOf(const ProjectData& project)
{
    const auto installed = PnLv2PlugInRecords();
    const auto canBeUsed = [&](const std::string& uri) {
        // A plug-in that was found but has failed counts as missing, too.
        return std::ranges::any_of(
            installed, [&](const auto& plugIn) { return plugIn.uri == uri && plugIn.failure.empty(); });
    };
    // A set, so that a plug-in used in ten slots gives one alert.
    std::set<std::string> missing;
    for (const auto& strip : project.strips) {
        for (const auto& plugIn : strip.plugInSlots) {
            if (!plugIn || plugIn->makerCode != lv2::kMaker)
                continue;
            const auto settings = lv2::readSettings(plugIn->settings);
            if (settings && !canBeUsed(settings->uri))
                missing.insert(plugIn->name);
        }
    }
    for (const auto& name : missing)
        showAlertAbout(name, "The plug-in \"%@\" cannot be loaded.", {name});
    if (!missing.empty())
        showAlert("The concert plays without missing plug-ins, and keeps their settings.");
}

void useOriginalsOfLostCopies(ProjectData& project)
{
    replaceFiles(project, [&](const std::string& file) {
        const auto known = project.originals.find(file);
        // Changes the path only if the copy is gone and the original is there. If both are
        // missing, the copy's path stays in the project.
        const bool usesOriginal = known != project.originals.end() && !isThere(file) && isThere(known->second);
        return usesOriginal ? known->second : file;
    });
}

// Asks all disks with files of the project at once. Those that do not answer count as missing from then on.
void wakeDisksOf(std::span<const uint8_t> data)
{
    // Reads the paths as they are stored, without the concert's path. Data that cannot be read
    // give no files here; the caller reports the damage.
    const auto project = readProject(data, {}, StoredPaths::Keep);
    const auto used = project ? filesOf(*project) : UsedFiles();
    constexpr size_t kStepsForDisk = 20;
    std::set<std::filesystem::path> folders;
    for (const auto* files : {&used.instruments, &used.sounds, &used.others}) {
        for (const auto& file : *files) {
            // insert() tells whether the folder is new, so a hundred samples in one folder are
            // looked at once.
            if (folders.insert(std::filesystem::path(file).parent_path()).second && !mayLook(kStepsForDisk))
                break;
        }
    }
    filesThatHang({folders.begin(), folders.end()}, diskStart);
}

}  // namespace

// Nothing in the document is touched until the data have been read, so damaged data leave it as it
// was. The path is set before setData(), whose clear() keeps it.
int32_t PnDocumentOpen(std::span<const uint8_t> data, const std::string& path, PNDOCUMENT document,
    const std::function<bool()>& isCancelled)
{
    constexpr int32_t damaged = -39;
    if (!document)
        return kParamErr;
    lookAnew();
    wakeDisksOf(data);
    auto project = readProject(data, path);
    if (!project)
        return damaged;
    forgetShownMessages();
    useOriginalsOfLostCopies(*project);
    findPlugInsOf(*project);
    tellOfMissingPlugInsOf(*project);
    document->path = path;
    // Must live until setData() has returned, as that is where the plug-ins are loaded.
    const lv2::LoadingPlugIns loading;
    if (!document->setData(std::move(*project), isCancelled))
        return kFileUserCancelled;
    apogeeProjectChanged();
    return 0;
}

void PnDocumentTellOfMissingPlugIns(PNDOCUMENT document, std::span<const int32_t> instances)
{
    // A temporary project with just these strips lets the two functions for opening do the work.
    // Unknown strips are skipped, and a null document gives no alert.
    ProjectData project;
    for (const int32_t instance : instances)
        if (const auto* strip = document ? document->find(instance) : nullptr)
            project.strips.push_back(document->dataOf(*strip));
    findPlugInsOf(project);
    tellOfMissingPlugInsOf(project);
}

// The objects form a stack: with A outside and B inside, the runtime points to A, then B, then A
// again, then to what was there before A. They must therefore end in reverse order, as local
// variables do.
PnLoopsOfSave::PnLoopsOfSave() : m_outer(std::exchange(PnRuntime::shared().loopsOfSave, this)) {}
PnLoopsOfSave::~PnLoopsOfSave() { PnRuntime::shared().loopsOfSave = m_outer; }

void PnDocumentSetNSDocument(PNDOCUMENT document, void* object)
{
    if (document)
        document->nsDocument = object;
}

std::string PnDocumentGetPath(PNDOCUMENT document) { return document ? document->path : std::string(); }

void PnDocumentResetFileReference(PNDOCUMENT document)
{
    if (document)
        document->path.clear();
}

bool PnDocumentGetFlag(PNDOCUMENT document, PnDocumentFlag flag)
{
    // The shift binds tighter than the &: with flags 5 (binary 101), flag 2 gives 5 >> 2 = 1, thus
    // true, and flag 1 gives 2 & 1 = 0.
    return document && (document->song.flags >> flag & 1);
}

void PnDocumentSetFlag(PNDOCUMENT document, PnDocumentFlag flag, bool value)
{
    if (!document)
        return;
    // Flag 3 gives bit 8; the other bits stay as they are.
    const uint32_t bit = 1U << flag;
    value ? document->song.flags |= bit : document->song.flags &= ~bit;
}
