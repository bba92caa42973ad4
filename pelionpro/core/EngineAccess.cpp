#include "pelionpro/core/EngineAccess.h"

#include <atomic>

namespace pelion {

namespace {

std::atomic<CDriver*> s_engine = nullptr;

// Lives as long as the program: threads may end after everything else.
GracePeriod& passes()
{
    static auto& instance = *new GracePeriod;
    return instance;
}

// A thread's first pass allocates.
Reader& readerOfThread()
{
    thread_local Reader reader(passes());
    return reader;
}

}  // namespace

EnginePass::EnginePass() : m_pass(readerOfThread()), m_engine(s_engine) {}

void engineAccess::publish(CDriver* engine)
{
    s_engine = engine;
    waitForOthers();
}

void engineAccess::waitForOthers() { passes().wait(); }

}  // namespace pelion
