/*
 * Remembers the last key and the time of its release, and answers a press of the same key at that
 * same time with a copy that is marked as a repeat.
 */
#include "corvina/Source/Controllers/Window/KeyRepeats.h"

#include <utility>

namespace {

struct Repeat : QKeyEvent {
    explicit Repeat(const QKeyEvent& press) : QKeyEvent(press) { m_autoRepeat = true; }
};

}  // namespace

std::unique_ptr<QKeyEvent> KeyRepeats::correctionOf(const QEvent& event)
{
    if (event.type() == QEvent::FocusOut)
        m_key = 0;
    if (event.type() != QEvent::KeyPress && event.type() != QEvent::KeyRelease)
        return nullptr;
    const auto& key = static_cast<const QKeyEvent&>(event);
    const auto last = std::exchange(m_key, key.nativeScanCode());
    if (event.type() == QEvent::KeyRelease) {
        m_releaseTime = key.timestamp();
        return nullptr;
    }
    const auto releaseTime = std::exchange(m_releaseTime, std::nullopt);
    // Without a release since the last press, the times count as equal, so a second press is a
    // repeat too.
    const bool isRepeat = last != 0 && last == m_key && releaseTime.value_or(key.timestamp()) == key.timestamp();
    return isRepeat && !key.isAutoRepeat() ? std::make_unique<Repeat>(key) : nullptr;
}
