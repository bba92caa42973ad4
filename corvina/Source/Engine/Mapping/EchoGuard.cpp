/*
 * Remembers the values sent as feedback, one bit for each, and counts the echoes still awaited; a
 * message is an echo if its bit is set. Each public call runs expire() first, so that outdated
 * state does not decide.
 */
#include "corvina/Source/Engine/Mapping/EchoGuard.h"

namespace mapping {

namespace {

constexpr uint64_t longestEcho = 250'000, fastestPresses = 100'000;

size_t coarseValue(const WsController& controller)
{
    return midi::dataByte(controller.value() >> (controller.controllerID() == WsController::PitchBend ? 7 : 0));
}

}  // namespace

void EchoGuard::willSend(const WsController& feedback, uint64_t now)
{
    expire(now);
    const size_t value = coarseValue(feedback);
    m_values[value / 64] |= uint64_t(1) << value % 64;
    if (m_awaited++ == 0)
        m_awaitedSince = now;
}

bool EchoGuard::takeEcho(const WsController& message, bool isButton, uint64_t now)
{
    expire(now);
    const size_t value = coarseValue(message);
    if (m_awaited <= 0 || !(m_values[value / 64] >> value % 64 & 1))
        return false;
    --m_awaited;
    m_awaitedSince = now;
    return !isButton || !m_isSilent;
}

void EchoGuard::forget(uint64_t now)
{
    expire(now);
    m_isSilent = false;
}

void EchoGuard::expire(uint64_t now)
{
    // After 100 ms without an echo, buttons are no longer filtered; after 250 ms, the bits are
    // dropped as well.
    if (m_awaited > 0 && now > m_awaitedSince + fastestPresses)
        m_isSilent = true;
    if (m_awaited > 0 && now <= m_awaitedSince + longestEcho)
        return;
    m_awaited = 0;
    for (auto& values : m_values)
        values = 0;
}

}  // namespace mapping
