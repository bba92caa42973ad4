#include "pelionloopbrowser/Library/SharedSearchEngine.h"

#include <memory>

#include "kxloopmanagement/loop/LocalizedString.h"
#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/LBResourceProvider.h"

static std::unique_ptr<DfSearchEngineWrapper> engine;

DfSearchEngineWrapper& sharedSEWrapper()
{
    if (engine)
        return *engine;
    const auto& preferences = LBPreferences::sharedPreferences();
    DfSearchEngineWrapper::setIndexDirectory(enginePath(preferences.factoryLoopIndexFolder()));
    DfSearchEngineWrapper::setOldIndexDirectory(enginePath(preferences.oldFactoryLoopIndexFolder()));
    DfSearchEngineWrapper::setUserIndexDirectory(enginePath(preferences.userLoopIndexFolder()));
    DfSearchEngineWrapper::setWebVelvosEnabled(false);
    LocalizedString::setTranslator([](const std::string& keyword) {
        return LBResourceProvider::localizedString(QString::fromStdString(keyword)).toStdString();
    });
    engine = std::make_unique<DfSearchEngineWrapper>();
    return *engine;
}

void deleteSharedSEWrapper() { engine.reset(); }
