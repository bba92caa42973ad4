#include "pelionpro/core/Engine/EngineAccess.h"

#include <atomic>

namespace pelion {

namespace {

std::atomic<CDriver*> s_engine = nullptr;

// The first pass of each thread allocates memory.
Reader& readerOfThread()
{
    thread_local Reader reader(engineAccess::passes());
    return reader;
}

}  // namespace

// Never destroyed, as threads may end after all other objects.
GracePeriod& engineAccess::passes()
{
    static auto& instance = *new GracePeriod;
    return instance;
}

EnginePass::EnginePass() : m_pass(readerOfThread()), m_engine(s_engine) {}

void engineAccess::publish(CDriver* engine)
{
    s_engine = engine;
    waitForOthers();
}

void engineAccess::waitForOthers() { passes().wait(); }

}  // namespace pelion
