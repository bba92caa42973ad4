// In a separate file, so that the dynamic linker resolves calls of these functions.
#include "frameworks/KxAudioUnitSupport/tools/SameNames.h"

Semaphore::Semaphore(unsigned count) : m_count(count) {}
void Semaphore::post() { ++m_count; }
void Semaphore::wait() { --m_count; }

Observable::~Observable() = default;
int Observable::value() { return 1; }

void Document::close() { ++m_timesClosed; }
