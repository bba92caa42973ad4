#include "pelionloopbrowser/Packs/LoopFolders.h"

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
    bool isIndexing() override { return sharedSEWrapper().isBackgroundIndexingRunning(); }
    bool isOnTheWeb(const QString& folder) override { return sharedSEWrapper().isWebContent(enginePath(folder)); }
    bool isEnabled(const QString& folder) override { return sharedSEWrapper().isDirectoryEnabled(enginePath(folder)); }
    void setEnabled(const QString& folder, bool enabled) override
    {
        sharedSEWrapper().setDirectoryEnabled(enginePath(folder), enabled);
    }
    void forget(const QString& folder) override { sharedSEWrapper().deleteDirectory(enginePath(folder)); }
};

}  // namespace

std::unique_ptr<LoopFolders> LoopFolders::ofSearchEngine() { return std::make_unique<SearchedFolders>(); }
