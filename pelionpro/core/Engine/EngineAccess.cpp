#include "pelionpro/core/Engine/EngineAccess.h"

#include <atomic>

namespace pelion {

namespace {

std::atomic<CDriver*> s_engine = nullptr;

// A thread's first pass allocates.
Reader& readerOfThread()
{
    thread_local Reader reader(engineAccess::passes());
    return reader;
}

}  // namespace

// Lives as long as the program: threads may end after everything else.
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
