/*
 * Reads texts out one after another through a callback and holds back the waiting ones by
 * estimating how long each takes to speak. A waiting patch name goes before the other texts.
 */
#include "corvina/Source/Workspace/Standard/Window/SpokenTexts.h"

#include <QCoreApplication>
#include <QEvent>
#include <algorithm>
#include <utility>

using namespace std::chrono_literals;

SpokenTexts::SpokenTexts(std::function<void(const QString&)> say) : m_say(std::move(say))
{
    m_timer.setSingleShot(true);
    m_timer.callOnTimeout(this, &SpokenTexts::sayNext);
    QCoreApplication::instance()->installEventFilter(this);
}

void SpokenTexts::add(const QString& text, const QString& more)
{
    sayNow(text);
    if (!more.isEmpty())
        m_more.append(more);
    sayNext();
}

void SpokenTexts::addPatch(const QString& name)
{
    m_patch = name;
    sayNext();
}

void SpokenTexts::sayNow(const QString& text)
{
    m_say(text);
    // The estimate is half a second plus 50 ms a character, so 20 characters take 1.5 s. It is
    // added to any speech still running.
    m_end = std::max(m_end, Clock::now()) + 500ms + text.size() * 50ms;
}

void SpokenTexts::sayNext()
{
    if (m_patch.isEmpty() && m_more.isEmpty())
        return;
    if (Clock::now() >= m_end)
        sayNow(m_patch.isEmpty() ? m_more.takeFirst() : std::exchange(m_patch, {}));
    m_timer.start(std::chrono::ceil<std::chrono::milliseconds>(m_end - Clock::now()));
}

bool SpokenTexts::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::KeyPress) {
        // A key press drops what waits, except the patch name.
        m_end = {};
        m_more.clear();
        if (!m_patch.isEmpty())
            m_timer.start(0);  // after the key, which may choose another one
    }
    return false;
}
