#include "platform/model/application/DelayedCalls.h"

#include <QTimer>
#include <cmath>

void DelayedCalls::perform(const QString& operation, double seconds, std::function<void()> call)
{
    auto* timer = new QTimer(&m_timers);
    timer->setObjectName(operation);
    timer->setSingleShot(true);
    timer->setTimerType(Qt::PreciseTimer);
    // The call may cancel all calls or destroy their owner, so the timer must not depend on it.
    QObject::connect(timer, &QTimer::timeout, timer, [timer, call = std::move(call)] {
        timer->setParent(nullptr);
        timer->deleteLater();
        call();
    });
    timer->start(int(std::ceil(seconds * 1000)));
}

bool DelayedCalls::cancel(const QString& operation)
{
    const auto timers = m_timers.findChildren<QTimer*>(operation, Qt::FindDirectChildrenOnly);
    qDeleteAll(timers);
    return !timers.isEmpty();
}

void DelayedCalls::cancelAll()
{
    qDeleteAll(m_timers.findChildren<QTimer*>(Qt::FindDirectChildrenOnly));
}
