// Copies a project's files into its folder before the concert is saved.
#include <algorithm>
#include <future>
#include <set>
#include <utility>

#include "kxfiles/Source/FileStatus.h"
#include "pelionpro/core/Files/FileCollector.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/Files/UsedFiles.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/Clock.h"
#include "platform/base/InOneLine.h"
#include "platform/base/MovedFiles.h"

namespace fs = std::filesystem;

struct pelion::SaveState {
    std::string path;
    FileCopies copies;
    std::shared_ptr<FileCollector> collector = {};  // keeps others from cleaning up until the concert is written
};

using namespace pelion;

namespace {

FileCollector::Kinds kindsToCopy(const PnProject& project, PnSaveKind kind)
{
    if (kind == kPnAutosave)
        return {};
    if (project.consolidates)
        return *project.consolidates;
    const auto has = [&](PnDocumentFlag flag) { return (project.song.flags >> flag & 1) != 0; };
    return has(kPnIsProject)
        ? FileCollector::Kinds {has(kPnCopiesInstruments), has(kPnCopiesSamples), has(kPnCopiesLoops)}
        : FileCollector::Kinds();
}

using Run = std::function<bool(const PnCopying&)>;

// Copies on a background thread, while the main thread keeps the engine running.
int32_t collect(
    PnProject& project, const std::shared_ptr<FileCollector>& collector, const UsedFiles& files, const Run& run)
{
    constexpr uint64_t moment = 200'000;
    const uint64_t start = microsecondsNow();
    const auto status = std::make_shared<int32_t>(kFileOk);
    const auto idle = [&] {
        PnApplicationIdle(nullptr);
        if (project.callbacks.progress && microsecondsNow() - start > moment)
            project.callbacks.progress({100 * collector->share(), collector->currentFile()});
    };
    const auto work = [=] { *status = collector->run(files); };
    if (run({work, idle, [&] { return collector->places(); }}))
        return *status == kFileUserCancelled ? int32_t(kFileFailed) : *status;  // some disks cancel work by themselves
    collector->leave();
    return kFileUserCancelled;
}

// The files of which the user has not been told with this text, which contains "%@" for their names.
std::vector<std::string> notYetTold(
    const std::string& text, const std::vector<std::string>& files, const std::set<std::string>& known)
{
    std::vector<std::string> news;
    std::ranges::copy_if(
        files, std::back_inserter(news), [&](const std::string& file) { return !known.contains(text + file); });
    return news;
}

constexpr const char* questionAboutClosedFiles =
    "Others can read this project, but not these files: %@. Do you want to copy them into it?";

// Tells of each file once, and not at every save: the user may have to live with it, or want it so, as with a folder
// that is a link to another disk.
void tellOfFilesNotCopied(const FileCollector& collector, std::set<std::string>& known)
{
    std::set<std::string> present;
    for (const auto& [file, state] : collector.closed) {
        if (known.contains(questionAboutClosedFiles + file))
            present.insert(questionAboutClosedFiles + file);
    }
    const auto tellOfNew = [&](const std::string& text, const std::vector<std::string>& files) {
        if (const auto news = notYetTold(text, files, known); !news.empty())
            showAlertAtOnce(text, {shortListOf(news)});
        for (const auto& file : files)
            present.insert(text + file);
    };
    tellOfNew("These files were not found, and are missing from the project: %@", collector.missing);
    tellOfNew("These files are neither sounds nor sampler instruments, and were not copied into the project: %@",
        collector.unreadable);
    tellOfNew(
        "These files could not be opened, as somebody else is using them or has closed them to you. They were not "
        "copied into the project: %@",
        collector.inUse);
    tellOfNew("There is not enough room on the disk for these files, so they were not copied into the project: %@",
        collector.tooLarge);
    tellOfNew("These folders of the project are links to other places, so no files were copied into them: %@",
        {collector.links.begin(), collector.links.end()});
    tellOfNew("You cannot write into these folders of the project, so no files were copied into them: %@",
        {collector.closedFolders.begin(), collector.closedFolders.end()});
    known = std::move(present);
}

// Adds the closed files that the user now wants to share, and returns whether there are any. Asks about each file once,
// and names them all: if there are too many for an alert, the others wait for the next question.
bool addSharedFiles(FileCollector::Files& shared, const FileCollector& collector, std::set<std::string>& known)
{
    constexpr size_t mostLetters = 2000;  // an alert leaves out what does not fit
    if (PnRuntime::shared().isLive)
        return false;  // nothing is asked in a performance, but at the next save
    std::vector<std::string> files;
    for (const auto& [file, state] : collector.closed)
        files.push_back(file);
    auto news = notYetTold(questionAboutClosedFiles, files, known);
    size_t letters = 0;
    std::erase_if(
        news, [&](const std::string& file) { return (letters += shortListOf({file}).size() + 2) > mostLetters; });
    for (const auto& file : news)
        known.insert(questionAboutClosedFiles + file);
    if (news.empty() || !showAlert(questionAboutClosedFiles, {shortListOf(news, news.size())}, "Don't Copy", "Copy"))
        return false;
    for (const auto& file : news)
        shared.insert(*collector.closed.find(file));
    return true;
}

// A concert that is saved elsewhere takes the files in its own folder along, and uses these copies from then on.
// Includes files that undo may restore.
void takeFilesInConcert(PnProject& project, const fs::path& path)
{
    const fs::path concert = project.path;
    for (const auto& used : {filesOf(project.data()), project.knownFiles}) {
        for (const auto* files : {&used.instruments, &used.sounds, &used.others}) {
            for (const auto& file : *files) {
                const auto present = project.storedPath(file);
                if (isWithin(present, concert))
                    project.copies[file].path = project.copies[present].path =
                        path / fs::path(present).lexically_relative(concert);
            }
        }
    }
}

}  // namespace

bool runToTheEnd(const PnCopying& copying)
{
    constexpr auto idleInterval = std::chrono::milliseconds(40);
    const auto work = std::async(std::launch::async, copying.work);
    while (work.wait_for(idleInterval) != std::future_status::ready)
        copying.idle();
    return true;
}

AutosavedSounds& PnDocumentAutosavedSounds(PNDOCUMENT document) { return document->autosavedSounds; }

void PnDocumentDidChooseFile(PNDOCUMENT document, const std::string& path)
{
    if (document)
        document->chosenFiles.insert(path);
}

int32_t PnDocumentPrepareSave(PNDOCUMENT document, PnSaveKind kind, const std::string& path, PnSaveToken& token)
{
    return PnDocumentPrepareSave(document, kind, path, token, runToTheEnd);
}

int32_t PnDocumentPrepareSave(PNDOCUMENT document, PnSaveKind kind, const std::string& path, PnSaveToken& token,
    const Run& run, const std::vector<Permissions>& limits)
{
    if (!document)
        return kParamErr;
    auto before = std::make_shared<SaveState>(SaveState {document->path, document->copies});
    if (path != document->path)
        takeFilesInConcert(*document, path);
    // Until all is copied, the project keeps its files: it can be autosaved meanwhile, and the copying can fail.
    auto copies = std::exchange(document->copies, before->copies);
    if (const auto kinds = kindsToCopy(*document, kind); kinds.any()) {
        std::shared_ptr<FileCollector> collector;
        FileCollector::Files shared;
        // Counts only if the copying succeeds. Save As and Consolidate are there to copy files, so these ask again.
        const bool isPlainSave = kind == kPnSave && !document->consolidates;
        auto told = isPlainSave ? document->filesNotCopied : std::set<std::string>();
        do {
            collector = std::make_shared<FileCollector>(ProjectFolder(path), kinds, std::move(copies));
            collector->chosen = document->chosenFiles;
            collector->limits = limits;
            collector->shared = shared;
            const int32_t status = collect(*document, collector, filesOf(document->data()), run);
            if (status == kFileUserCancelled)
                return status;  // the collector may still be running
            if (status != kFileOk) {
                token.failedFile = collector->failedFile;
                return status;
            }
            copies = collector->copies;
        } while (addSharedFiles(shared, *collector, told));
        tellOfFilesNotCopied(*collector, told);
        document->filesNotCopied = std::move(told);
        before->collector = collector;
    }
    document->copies = std::move(copies);
    document->path = path;
    token = {kind, {}, std::move(before)};
    return 0;
}

bool PnSaveLacksFiles(const PnSaveToken& token)
{
    const auto collector = token.before ? token.before->collector : nullptr;
    return collector && !(collector->missing.empty() && collector->tooLarge.empty());
}

int32_t PnDocumentConcludeSave(PNDOCUMENT document, bool wasWritten, const PnSaveToken& token)
{
    if (!document || !token.before)
        return kParamErr;
    const auto& before = *token.before;
    const bool hasNewPlace = token.kind == kPnSave || token.kind == kPnSaveAs;
    if (!wasWritten || !hasNewPlace) {
        document->path = before.path;
        document->copies = before.copies;
        return 0;
    }
    if (!before.path.empty() && before.path != document->path)
        rememberMovedFile(before.path, document->path);  // in case the user deletes the old concert
    for (const auto& [original, copy] : document->copies)
        rememberCopy(original, copy.path);
    PnDocumentFindMovedFiles(document);  // their places are saved now
    return 0;
}

bool PnDocumentFindMovedFiles(PNDOCUMENT document)
{
    if (!document)
        return false;
    bool hasMoved = false;
    for (const auto* files : {&document->knownFiles.sounds, &document->knownFiles.others}) {
        for (const auto& file : *files) {
            const auto place = document->storedPath(file);
            auto& before = document->foundPlaces.try_emplace(file, file).first->second;
            hasMoved = std::exchange(before, place) != place || hasMoved;
        }
    }
    return hasMoved;
}

PnFileCheck PnDocumentCheckFiles(PNDOCUMENT document)
{
    if (!document || document->copies.empty())
        return {};
    const auto changes = std::make_shared<ChangedOriginals>(document->copies);
    return {[=] { changes->find(); }, [=](PNDOCUMENT project) { return project && changes->markIn(project->copies); }};
}
