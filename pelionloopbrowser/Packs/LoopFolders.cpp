#include "pelionloopbrowser/Packs/LoopFolders.h"

#include <QFile>

#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"
#include "pelionloopbrowser/LBPreferences.h"

namespace {

std::string bytesOf(const QString& path) { return QFile::encodeName(path).toStdString(); }

class SearchedFolders : public LoopFolders {
public:
    QStringList folders() override
    {
        QStringList result;
        for (const auto& folder : m_engine.indexFiles())
            result.append(QFile::decodeName(folder.c_str()));
        return result;
    }
    bool isEmpty(const QString& folder) override
    {
        return m_engine.numberOfIndexFilesForDirectory(bytesOf(folder)) == 0;
    }
    bool isIndexing() override { return m_engine.isBackgroundIndexingRunning(); }
    bool isOnTheWeb(const QString& folder) override { return m_engine.isWebContent(bytesOf(folder)); }
    bool isEnabled(const QString& folder) override { return m_engine.isDirectoryEnabled(bytesOf(folder)); }
    void setEnabled(const QString& folder, bool enabled) override
    {
        m_engine.setDirectoryEnabled(bytesOf(folder), enabled);
    }
    void forget(const QString& folder) override { m_engine.deleteDirectory(bytesOf(folder)); }

private:
    DfSearchEngineWrapper m_engine;
};

}  // namespace

std::unique_ptr<LoopFolders> LoopFolders::ofSearchEngine()
{
    const auto& preferences = LBPreferences::sharedPreferences();
    DfSearchEngineWrapper::setIndexDirectory(bytesOf(preferences.factoryLoopIndexFolder()));
    DfSearchEngineWrapper::setOldIndexDirectory(bytesOf(preferences.oldFactoryLoopIndexFolder()));
    DfSearchEngineWrapper::setUserIndexDirectory(bytesOf(preferences.userLoopIndexFolder()));
    DfSearchEngineWrapper::setWebVelvosEnabled(false);
    return std::make_unique<SearchedFolders>();
}
