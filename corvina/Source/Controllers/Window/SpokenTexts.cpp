/*
 * Passes texts to the screen reader and estimates when each has been read. Urgent texts go out at
 * once; a patch name and further texts wait for the timer, the patch name first. A key press makes
 * the estimate void and drops the further texts, but keeps the patch name.
 */
#include "corvina/Source/Controllers/Window/SpokenTexts.h"

#include <QAccessible>
#include <QCoreApplication>
#include <QEvent>
#include <QPointer>
#include <algorithm>
#include <utility>

#include "platform/ui/notifyScreenReader.h"

using namespace std::chrono_literals;

namespace {

// Null while no screen reader can listen.
SpokenTexts* textsOfProgram()
{
    static QPointer<SpokenTexts> texts;
    if (!texts && QAccessible::isActive()) {
        texts = new SpokenTexts(notifyScreenReader);
        texts->setParent(QCoreApplication::instance());
    }
    return QAccessible::isActive() ? texts.get() : nullptr;
}

}  // namespace

void announce(const QString& text, const QString& more)
{
    if (auto* texts = textsOfProgram())
        texts->add(text, more);
}

void announcePatch(const QString& name)
{
    if (auto* texts = textsOfProgram())
        texts->addPatch(name);
}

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
    // Texts add up while earlier ones are still being read: 20 characters take 500 + 20 * 50 =
    // 1500 ms after the former end.
    m_end = std::max(m_end, Clock::now()) + 500ms + text.size() * 50ms;
}

void SpokenTexts::sayNext()
{
    if (m_patch.isEmpty() && m_more.isEmpty())
        return;
    if (Clock::now() >= m_end)
        sayNow(m_patch.isEmpty() ? m_more.takeFirst() : std::exchange(m_patch, {}));
    // Rounded up, so that the timer does not fire just before m_end.
    m_timer.start(std::chrono::ceil<std::chrono::milliseconds>(m_end - Clock::now()));
}

bool SpokenTexts::eventFilter(QObject*, QEvent* event)
{
    if (event->type() == QEvent::KeyPress) {
        // The reader is silent now, so the next text need not wait.
        m_end = {};
        m_more.clear();
        if (!m_patch.isEmpty())
            m_timer.start(0);  // after the key, which may choose another one
    }
    return false;
}
