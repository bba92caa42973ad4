#include "pelionloopbrowser/Library/SharedSearchEngine.h"

#include <memory>

static std::unique_ptr<DfSearchEngineWrapper> engine;

DfSearchEngineWrapper& sharedSEWrapper()
{
    if (!engine)
        engine = std::make_unique<DfSearchEngineWrapper>();
    return *engine;
}

void deleteSharedSEWrapper()
{
    engine.reset();
}
