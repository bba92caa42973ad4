/*
 * Passes questions about indexed folders on to the search engine wrapper that the whole program
 * shares. The answers are not kept here, so a change to the index shows at the next call. Callers
 * use QString paths, which enginePath() converts on the way in and pathFromEngine() on the way
 * out.
 */
#include "pelionloopbrowser/Packs/LoopFolders.h"

#include <algorithm>

#include "pelionloopbrowser/Library/SharedSearchEngine.h"

namespace {

class SearchedFolders : public LoopFolders {
public:
    QStringList folders() override
    {
        QStringList result;
        for (const auto& folder : sharedSEWrapper().indexFiles())
            result.append(pathFromEngine(folder));
        return result;
    }
    bool isEmpty(const QString& folder) override
    {
        return sharedSEWrapper().numberOfIndexFilesForDirectory(enginePath(folder)) == 0;
    }
    bool isUnfinished(const QString& folder) override
    {
        const auto unfinished = sharedSEWrapper().interruptedDirectories();
        // Whole paths are compared, so a folder inside or above an interrupted one does not count.
        return std::ranges::find(unfinished, enginePath(folder)) != unfinished.end();
    }
    bool isOnTheWeb(const QString& folder) override { return sharedSEWrapper().isWebContent(enginePath(folder)); }
    bool isEnabled(const QString& folder) override { return sharedSEWrapper().isDirectoryEnabled(enginePath(folder)); }
    void setEnabled(const QString& folder, bool enabled) override
    {
        sharedSEWrapper().setDirectoryEnabled(enginePath(folder), enabled);
    }
    void setMissing(const QString& folder, bool isMissing) override
    {
        sharedSEWrapper().setDirectoryMissing(enginePath(folder), isMissing);
    }
    void forget(const QString& folder) override { sharedSEWrapper().deleteDirectory(enginePath(folder)); }
};

}  // namespace

// The object has no state of its own, so several can exist at once.
std::unique_ptr<LoopFolders> LoopFolders::ofSearchEngine() { return std::make_unique<SearchedFolders>(); }
