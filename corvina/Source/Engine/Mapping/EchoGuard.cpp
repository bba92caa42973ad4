#include "corvina/Source/Engine/Mapping/EchoGuard.h"

namespace mapping {

namespace {

constexpr uint64_t longestEcho = 250'000, longestPress = 2'000'000;

size_t coarseValue(const WsController& controller)
{
    return midi::dataByte(controller.value() >> (controller.controllerID() == WsController::PitchBend ? 7 : 0));
}

}  // namespace

void EchoGuard::willSend(const WsController& feedback, uint64_t now)
{
    expire(now);
    m_sentAt = now;
    const size_t value = coarseValue(feedback);
    m_values[value / 64] |= uint64_t(1) << value % 64;
    ++m_awaited;
}

bool EchoGuard::takeEcho(const WsController& message, bool isAbsolute, uint64_t now)
{
    const bool isEcho = takeAwaited(message, isAbsolute, now);
    const bool isPress = message.value() > 0;
    if (isPress)
        m_hiddenPressEnds = isEcho && !m_isDown ? now + longestPress : 0;
    m_isDown = isPress && (m_isDown || !isEcho);
    return isEcho;
}

bool EchoGuard::hidPress(uint64_t now)
{
    if (now >= m_hiddenPressEnds.exchange(0))
        return false;
    m_neverEchoes = true;
    return true;
}

bool EchoGuard::takeAwaited(const WsController& message, bool isAbsolute, uint64_t now)
{
    if (m_awaited <= 0)
        return false;
    expire(now);
    const size_t value = coarseValue(message);
    if (!(m_values[value / 64] >> value % 64 & 1))
        return false;
    // The device may have been off before. Its first echoes were then taken for presses.
    if (value == 0 && !m_isDown && m_neverEchoes.exchange(false))
        m_awaited = 1;
    if (m_neverEchoes && !isAbsolute)
        return false;
    --m_awaited;
    return true;
}

void EchoGuard::forget(uint64_t now)
{
    expire(now);
    m_neverEchoes = m_isDown = false;
}

void EchoGuard::expire(uint64_t now)
{
    if (now <= m_sentAt + longestEcho)
        return;
    if (m_awaited.exchange(0) > 0)
        m_neverEchoes = true;
    for (auto& values : m_values)
        values = 0;
}

}  // namespace mapping
