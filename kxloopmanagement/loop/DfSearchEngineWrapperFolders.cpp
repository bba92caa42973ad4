// The folders of loops that DfSearchEngineWrapper indexes.
#include "kxloopmanagement/loop/DfSearchEngineInnerWrapper.h"
#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/Log.h"
#include "platform/base/Notices.h"

using namespace loop;

namespace {

// Kept apart from the valid results, which are counts of files that could not be indexed and start
// at 0.
constexpr long kFailed = -1;

DfSearchEngineInnerWrapper& inner() { return DfSearchEngineInnerWrapper::sharedInnerWrapper(); }
CSearchEngine& engine() { return inner().engine(); }

// Returns the result of `run`, which may access the disk. If it throws, logs the error and returns `failed`.
auto attempt(auto failed, auto&& run)
{
    try {
        // The conversion gives both return statements the type of `failed`, which the deduced
        // return type requires. Callers therefore choose the result type with their first
        // argument.
        return decltype(failed)(run());
    } catch (const std::exception& problem) {
        logMessage("Loops: %s", problem.what());
        return failed;
    }
}

auto tellThatFinished(const std::string& path)
{
    // Captures a copy of the path: the function runs when indexing has ended, and by then the
    // caller's string may be gone.
    return [path] { notices::post(DfSearchEngineWrapper::indexingFinishedNotification, nullptr, {.directory = path}); };
}

long recordCount(const std::string& path)
{
    const auto index = engine().findIndexFile(path);
    // A folder without an index counts as 0 here, the same as an empty one. Callers that must tell
    // them apart look up the index themselves.
    return index ? long(index->header().recordCount) : 0;
}

}  // namespace

bool DfSearchEngineWrapper::startIndexingForDirectory(const std::string& path)
{
    return attempt(false, [&] {
        // True only means that indexing has begun. Its outcome is settled in
        // finishIndexingForDirectory(), which the caller runs after the notification.
        engine().startIndexing(engine().findOrCreateIndexFile(path), tellThatFinished(path));
        return true;
    });
}

bool DfSearchEngineWrapper::startNewIndexForDirectory(const std::string& path)
{
    return attempt(false, [&] {
        engine().startNewIndex(path, tellThatFinished(path));
        return true;
    });
}

long DfSearchEngineWrapper::finishIndexingForDirectory(const std::string& path)
{
    // What to return if the run did not complete: -1 after an error, 0 after a cancellation.
    const long unfinished = engine().hasIndexingFailed() ? kFailed : 0;
    // Asked first, because a folder that is being reindexed still has its old index too. That one
    // may well be complete and would hide that the new one is not.
    if (engine().hasNewIndex(path)) {
        if (!engine().finishNewIndex(path))
            return unfinished;
    } else if (const auto index = engine().findIndexFile(path); index && index->state() != IndexState::Complete) {
        // A first run that did not complete leaves only a partial index, which is removed so that
        // the folder does not pass for an indexed one.
        deleteDirectory(path);
        return unfinished;
    }
    inner().reloadKeywords();
    // Fetching the count also resets it and stores the number of added files, which
    // indexedFilesInLastIndexing() returns from then on.
    return inner().takeCounts();
}

long DfSearchEngineWrapper::index1Directory(const std::string& path)
{
    return attempt(kFailed, [&] {
        const auto index = engine().findOrCreateIndexFile(path);
        const bool succeeded = engine().indexNow(index);
        // Also done when indexing did not succeed: the keywords have to match what is in the index
        // now, and the count must not be carried over into the next run.
        inner().reloadKeywords();
        const long notIndexed = inner().takeCounts();
        return succeeded ? notIndexed : kFailed;
    });
}

long DfSearchEngineWrapper::indexedFilesInLastIndexing() const { return inner().indexedFilesInLastIndexing(); }
void DfSearchEngineWrapper::cancelIndexing() { engine().cancelIndexing(); }
bool DfSearchEngineWrapper::isBackgroundIndexingRunning() const { return engine().isIndexing(); }

bool DfSearchEngineWrapper::deleteDirectory(const std::string& path)
{
    return attempt(false, [&] {
        // A folder may have two indexes, one under construction and one in use, and both have to
        // go. A folder that has neither also gives true; false means that an exception was caught.
        engine().dropNewIndex(path);
        if (const auto index = engine().findIndexFile(path))
            engine().removeIndexFile(index);
        return true;
    });
}

DfSearchEngineWrapper::Paths DfSearchEngineWrapper::indexFiles() const
{
    Paths folders;
    for (const auto& [folder, index] : engine().indexFiles())
        if (!index->isWebContent())
            folders.push_back(folder);
    return folders;
}

DfSearchEngineWrapper::Paths DfSearchEngineWrapper::interruptedDirectories() const
{
    Paths folders;
    for (const auto& [folder, index] : engine().indexFiles())
        if (!index->isWebContent() && index->state() != IndexState::Complete)
            folders.push_back(folder);
    return folders;
}

bool DfSearchEngineWrapper::isIndexShared(const std::string& path) const
{
    const auto index = engine().findIndexFile(path);
    // Examines the folder that holds the index file, not the folder of loops. Any limit reported
    // for it counts as shared; without an index the answer is false.
    return index && !HeldFolder(std::filesystem::path(index->path()).parent_path()).limitsIfShared().empty();
}

int DfSearchEngineWrapper::numberOfIndexFiles() const { return int(engine().indexFiles().size()); }

long DfSearchEngineWrapper::totalNumberOfLoops() const
{
    long count = 0;
    // Neither isEnabled() nor isWebContent() is tested, so the total can exceed the number of
    // loops that a search can reach.
    for (const auto& [folder, index] : engine().indexFiles())
        count += recordCount(folder);
    return count;
}

long DfSearchEngineWrapper::numberOfLoopsInIndexFile(const std::string& path) const
{
    // Checks for the index itself, since recordCount() would give 0 for an unknown folder. An
    // index with 10 records yields 9.
    return engine().findIndexFile(path) ? recordCount(path) - 1 : kNotFound;
}

long DfSearchEngineWrapper::numberOfIndexFilesForDirectory(const std::string& path) const { return recordCount(path); }

bool DfSearchEngineWrapper::isDirectoryEnabled(const std::string& path) const
{
    const auto index = engine().findIndexFile(path);
    return index && index->isEnabled();
}

void DfSearchEngineWrapper::setDirectoryEnabled(const std::string& path, bool enabled)
{
    // The result is dropped on purpose: if the change fails, it is logged and the caller is not
    // told.
    attempt(false, [&] {
        if (const auto index = engine().findIndexFile(path))
            index->setEnabled(enabled);
        return true;
    });
}

void DfSearchEngineWrapper::setDirectoryMissing(const std::string& path, bool isMissing)
{
    if (const auto index = engine().findIndexFile(path))
        index->setMissing(isMissing);
}

bool DfSearchEngineWrapper::isWebContent(const std::string& path) const
{
    const auto index = engine().findIndexFile(path);
    return index && index->isWebContent();
}

void DfSearchEngineWrapper::setDeleteNotIndexableFiles(bool delete_)
{
    // Set on the shared indexer and thus for all instances. isFileIndexable() creates a separate
    // indexer, which this switch does not reach.
    engine().indexer().setDeleteNotIndexableFiles(delete_);
}
bool DfSearchEngineWrapper::deleteNotIndexableFiles() const { return engine().indexer().deleteNotIndexableFiles(); }

void DfSearchEngineWrapper::setIndexToUserDirectoryEnabled(bool on) { engine().setIndexToUserDirectoryEnabled(on); }
bool DfSearchEngineWrapper::indexToUserDirectoryEnabled() const { return engine().indexToUserDirectoryEnabled(); }
void DfSearchEngineWrapper::setIndexToOldIndexDirectoryEnabled(bool on)
{
    engine().setIndexToOldIndexDirectoryEnabled(on);
}
bool DfSearchEngineWrapper::indexToOldIndexDirectoryEnabled() const
{
    return engine().indexToOldIndexDirectoryEnabled();
}
